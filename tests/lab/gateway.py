"""gateway.py LAB LOG [TOKEN]: the gateway to a remote signing service, in both dialects. Signs with the key "rsa" of
LAB and appends each request to LOG. Says its port and process number, and goes on in the background.

The task token of a document, else TOKEN, says what its signer does. None: signs at once. "wait": confirms when asked
for the second time. "tan": enters the TAN 1234. "latetan": the same, after an attempt to confirm. "cancel". And what the service does: "garbage", "hangup", "late" (hangs
up when the signature is fetched for the first time), "losttan" (takes the TAN, hangs up, and takes no other), "other"
(signs something else), "stranger" (signs with another certificate than it names), "silent" (never answers), "flood" (nothing but small elements), "slow" (answers when
the signer has confirmed, after 20 seconds), "once" (signs at once, and has no processes that could be asked for later)."""
import base64, hashlib, os, re, socket, subprocess, sys, time
from xml.etree import ElementTree
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import padding, utils

lab, log, default_token = (sys.argv[1:] + [""])[:3]
polls = {}
url = "<signprocessurl>https://signer.example/</signprocessurl>"
key = serialization.load_pem_private_key(open(f"{lab}/rsa.key", "rb").read(), None)


def elements(der, start, end):
    """The DER elements between two places: tag, begin, begin of the content, end."""
    while start < end:
        content, length = start + 2, der[start + 1]
        if length & 0x80:
            content += length & 0x7F
            length = int.from_bytes(der[start + 2:content], "big")
        yield der[start], start, content, content + length
        start = content + length


def inside(der, element):
    return list(elements(der, element[2], element[3]))


def sign(digest):
    """A CMS message over a digest. openssl signs documents only, so its digest and its signature are replaced."""
    algorithm = {32: "sha256", 48: "sha384", 64: "sha512"}[len(digest)]
    cms = bytearray(subprocess.run(
        ["openssl", "cms", "-sign", "-binary", "-cades", "-nosmimecap", "-md", algorithm, "-outform", "DER",
         "-signer", f"{lab}/rsa.pem", "-inkey", f"{lab}/rsa.key", "-certfile", f"{lab}/ca.pem"],
        input=b"x", capture_output=True, check=True).stdout)
    cms = cms.replace(hashlib.new(algorithm, b"x").digest(), digest)
    message = next(elements(cms, 0, len(cms)))
    signed_data = inside(cms, inside(cms, message)[1])[0]
    signer = inside(cms, inside(cms, signed_data)[-1])[0]
    parts = inside(cms, signer)
    attributes = next(part for part in parts if part[0] == 0xA0)
    value = [part for part in parts if part[0] == 0x04][-1]
    content = b"\x31" + cms[attributes[1] + 1:attributes[3]]
    cms[value[2]:value[3]] = key.sign(content, padding.PKCS1v15(), getattr(hashes, algorithm.upper())())
    return bytes(cms)


def b64(data):
    return base64.b64encode(data).decode()


def pem(name):
    return base64.b64decode("".join(re.findall(r"^[A-Za-z0-9+/=]+$", open(f"{lab}/{name}.pem").read(), re.M)))


certificate = (f"<certid>C1</certid><certtype>QUALFIED</certtype><subject>J&#252;rgen M\xfcller</subject>"
               f"<serialnum>4711</serialnum><validfrom>2020-01-01T00:00:00</validfrom>"
               f"<validto>2030-12-31T00:00:00</validto>"
               f"<fingerprint_sha1>{hashlib.sha1(pem('rsa')).hexdigest()}</fingerprint_sha1><rawdata>{b64(pem('rsa'))}</rawdata>")
proven = certificate + f"<x509crldata>{b64(open(f'{lab}/ca.crl', 'rb').read())}</x509crldata>"


def signature(digests, is_batch):
    if is_batch:
        items = "".join(f"<item><itemsuccess>true</itemsuccess><itemsigndata>{b64(sign(d)).rstrip('=')}</itemsigndata></item>"
                        for d in digests)
        return f"<signature><signcert>{proven}</signcert></signature><batch>{items}</batch>"
    return f"<signature><signdata>{b64(sign(digests[0]))}</signdata><signcert>{proven}</signcert></signature>"


def answer(request):
    """What follows <success>, or None to hang up."""
    def text(path):
        return request.findtext(path) or ""

    def reply(kind, state="", more=""):
        return (f"<resulttype>{kind}</resulttype><signprocessid>{process}</signprocessid>"
                f"<signprocessstate>{state}</signprocessstate>{more}")

    sign_me = request.tag == "signmerequest"
    action, token, process = text("action"), text("tasktoken") or default_token, text("signprocessid")
    if action == "VERSION":
        return reply("VERSION", more="<information><data>Lab 1.0</data></information><synchronrequest>false"
                                     "</synchronrequest><batchsigningsupported>true</batchsigningsupported>")
    if action in ("TEST_LOGIN", "GET_CERTS", "GET_SIGNCERT", "CREATE_SIGN_PROCESS"):
        if text("login/pwdata") != "secret":
            return "<errorcode>-303</errorcode>"
        if action == "TEST_LOGIN":
            return reply("LOGINTEST")
        if token == "silent":
            time.sleep(600)
        if token == "stranger":
            other = certificate.replace(b64(pem("rsa")), b64(pem("p256")))
            return reply("CERTINFOS", more=f"<certificates><certificate>{other}</certificate></certificates>")
        return reply("CERTINFOS", more=f"<certificates><certificate>{certificate}</certificate></certificates>")

    if action == "SIGN_DOCU":
        return reply("SIGNFILE", more=f"<signature><signfile>signed/{text('document/name')}</signfile></signature>")

    if action in ("SIGN_HASH", "UPDATE_SIGN_PROCESS"):
        if token == "hangup":
            return None
        if token == "flood":
            return "<batch>" + "<item/>" * 100_000 + "</batch>"
        items = request.findall("batch/item")
        digests = [item.findtext("hashvalue") for item in items] or [text("hash/value")]
        if token == "slow":
            time.sleep(20)
        if token == "other":
            digests = [b64(bytes(32))]
        # The process number remembers all that the next requests need.
        process = "-".join([token, "batch" if items else "one"] + [base64.b64decode(d).hex() for d in digests])
        if token in ("wait", "latetan", "cancel"):
            return reply("PROCESSID", "WAITING", "<use2faapp>true</use2faapp>" + url)
        if token in ("tan", "losttan"):
            return reply("PROCESSID", "SEND_TAN", "<usersessionsalt>S</usersessionsalt>")
        if token == "once":
            signed = signature([base64.b64decode(d) for d in digests], False)
            return "<resulttype>SIGNDATA</resulttype><signprocessstate>FINISHED</signprocessstate>" + signed
        if sign_me:
            return reply("PROCESSID", "FINISHED")

    if not process:
        return "<errorcode>-400</errorcode>"
    token, kind, *digests = process.split("-")
    signed = signature([bytes.fromhex(d) for d in digests], kind == "batch")
    if action == "GET_STATE":
        if token == "cancel":
            return reply("PROCESSSTATE", "CANCELLED")
        if token == "losttan":
            return reply("PROCESSSTATE", "FINISHED" if process in polls else "SEND_TAN")
        if token in ("tan", "latetan"):
            return reply("PROCESSSTATE", "WRONG_TAN" if process in polls else "SEND_TAN")
        polls[process] = polls.get(process, 0) + 1
        if polls[process] < 2:
            return ("<resulttype>PROCESSSTATE</resulttype><signprocessstate>WAITING</signprocessstate>"
                    "<usersessionsalt>not asked for</usersessionsalt>" + url)
        if not sign_me:
            return reply("SIGNDATA", "FINISHED", signed)
        # The certificate comes with the state, the signature later.
        return reply("PROCESSSTATE", "FINISHED", f"<signature><signcert>{proven}</signcert></signature>")
    if action == "SEND_TAN" and token == "losttan":
        if process in polls:
            return "<errorcode>-400</errorcode>"
        polls[process] = "confirmed"
        return None
    if action == "SEND_TAN":
        if text("signtan") == "1234":
            return reply("PROCESSSTATE", "FINISHED")
        polls[process] = "wrong TAN"
        return reply("PROCESSSTATE", "WRONG_TAN")
    if action == "REQUEST_TAN":
        polls.pop(process, None)
        return reply("PROCESSSTATE", "SEND_TAN")
    if token == "late" and process not in polls:
        polls[process] = 1
        return None
    if token == "wait":
        signed = signed.replace(f"<signcert>{proven}</signcert>", "")
    return reply("SIGNDATA", "FINISHED", signed)


def serve(connection):
    data = b""
    while not data.rstrip().endswith((b"</signmerequest>", b"</swisscomrequest>")):
        block = connection.recv(65536)
        if not block:
            return
        data += block
    with open(log, "ab") as file:
        file.write(data)
    request = ElementTree.fromstring(data)
    if request.findtext("tasktoken") == "garbage" and request.findtext("action") in ("SIGN_HASH", "UPDATE_SIGN_PROCESS"):
        connection.sendall(b"<html>502 Bad gateway")
        return
    body = answer(request)
    if body is not None:
        root = "signmeresponse" if request.tag == "signmerequest" else "Swisscomresponse"
        success = "false" if "<errorcode>" in body else "true"
        connection.sendall(f'<?xml version="1.0" encoding="ISO-8859-1"?>\n<{root}><success>{success}</success>{body}'
                           f"</{root}>".encode("latin-1"))


listener = socket.create_server(("127.0.0.1", 0))
process = os.fork()
if process:
    print(listener.getsockname()[1], process, flush=True)
    os._exit(0)
os.setsid()
while True:
    client = listener.accept()[0]
    with client:
        serve(client)
