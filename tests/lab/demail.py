#!/usr/bin/env python3
"""demail.py FOLDER KEY CERTIFICATE: De-Mail messages as a provider sends them.

unsigned.eml, signed.eml, and authoritative.eml, which ought to be signed and is not; box, a mailbox of the three.
"""
import base64
import hashlib
import pathlib
import subprocess
import sys

folder, key, certificate = map(pathlib.Path, sys.argv[1:])

HEADERS = {
    "From": "Erika Muster <erika@provider.example>",
    "To": "Max Muster <max@provider.example>",
    "Date": "Mon, 5 Oct 2020 09:30:00 +0200",
    "Message-ID": "<1@provider.example>",
    "Subject": "A letter\r\n\tin two lines",
    "Reply-To": "erika@provider.example",
    "X-De-Mail-Version": "1.1",
    "X-De-Mail-Message-Type": "normal",
    "X-De-Mail-Authoritative": "no",
    "X-De-Mail-Private": "no",
    "X-De-Mail-Private-ID": "7",
    "X-De-Mail-Sender": "erika@provider.example",
    "X-De-Mail-Chosen-Recipient": "max@provider.example",
    "X-De-Mail-Auth-Mechanism": "password",
    "X-De-Mail-Auth-Level": "normal",
    "X-De-Mail-Originator-Provider": "provider.example",
    "X-De-Mail-Message-ID": "<1@provider.example>",
    "X-De-Mail-Confirmation-Of-Dispatch": "no",
    "X-De-Mail-Confirmation-Of-Receipt": "no",
    "X-De-Mail-Confirmation-Of-Retrieve": "no",
    "X-De-Mail-Account-Holder": "Erika Muster",
}
BODY = "Dear Max,\r\n\r\nall is well.\r\n"


def text(data):
    return base64.b64encode(data).decode()


def message(signed=False, **changes):
    headers = HEADERS | {name.replace("_", "-"): value for name, value in changes.items()}
    lines = [f"{name}: {value}\r\n" for name, value in headers.items()]
    names = [name.lower() for name in headers if name != "To"]
    body_hash = text(hashlib.sha256(BODY.encode()).digest())
    before = (f"X-De-Mail-Integrity: v=1; a=sha256/rsa; c=simple/simple;\r\n\th={':'.join(names)};\r\n"
              f"\tbh={body_hash};\r\n\tb=")
    after = "; q=" + ("x-header/x-de-mail-signature-certificate" if signed else "none")
    covered = ("".join(line for line in lines if not line.startswith("To:")) + before + after).encode()
    if signed:
        seal = subprocess.run(["openssl", "dgst", "-sha256", "-sign", key], input=covered,
                              capture_output=True, check=True).stdout
        der = subprocess.run(["openssl", "x509", "-in", certificate, "-outform", "DER"],
                             capture_output=True, check=True).stdout
        folded = [text(der)[at:at + 64] for at in range(0, len(text(der)), 64)]
        lines.append("X-De-Mail-Signature-Certificate: " + "\r\n\t".join(folded) + "\r\n")
    else:
        seal = hashlib.sha256(covered).digest()
    # Added on the way, so not covered.
    lines.append("X-De-Mail-Actual-Recipient: max@provider.example\r\n")
    return ("".join(lines) + before + text(seal) + after + "\r\n\r\n" + BODY).encode()


messages = {
    "unsigned": message(),
    "signed": message(signed=True),
    "authoritative": message(X_De_Mail_Authoritative="yes"),
}
for name, data in messages.items():
    (folder / f"{name}.eml").write_bytes(data)
(folder / "box").write_bytes(b"".join(f"From {name}@provider.example Mon Oct  5 09:30:00 2020\r\n".encode() + data + b"\r\n"
                                      for name, data in messages.items()))
