/*
 * Has the openssl command line sign a fixed text with a key of the lab and hands back the DER
 * message, so that tests get messages which the tested code did not make itself.
 */
#pragma once

#include "tests/lab/Lab.h"

inline platform::Bytes text(const std::string& s) {
    return {s.begin(), s.end()};
}

// "some text", signed by openssl with a key of the lab.
inline platform::Bytes sign(const std::string& signer, const std::vector<std::string>& more = {}) {
    auto& lab = lab::get();
    // Each call writes to the same two files, so the message is returned as bytes and not as a
    // path.
    auto content = lab.file("content.txt"), message = lab.file("message.p7s");
    lab::writeFile(content, text("some text"));
    std::vector<std::string> command = {"openssl",  "cms",
                                        "-sign",    "-binary",
                                        "-md",      "sha256",
                                        "-signer",  lab.file(signer + ".pem"),
                                        "-inkey",   lab.file(signer + ".key"),
                                        "-in",      content,
                                        "-outform", "DER",
                                        "-out",     message};
    // Without -nodetach among these options, openssl leaves the text out of the message.
    command.insert(command.end(), more.begin(), more.end());
    auto made = lab::run(command);
    EXPECT_EQ(made.code, 0) << made.text;
    return lab::readFile(message);
}
