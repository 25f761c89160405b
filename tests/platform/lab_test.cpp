// The lab itself: its services answer and its judges tell good from bad.
#include "tests/lab/Lab.h"

#include <fstream>

TEST(Lab, SignsStampsAndAnswers) {
    lab::Lab& lab = lab::get();
    // The unnamed streams close at the end of each statement, so openssl finds the complete text.
    std::ofstream(lab.file("text")) << "some text";
    std::ofstream(lab.file("other")) << "other text";
    for (std::string signer : {"rsa", "p256", "p384", "p521"}) {
        // Each round overwrites text.p7s, so the check after the loop judges the p521 signature.
        // It is detached, which is why the same signature can be held against another text.
        lab::run({"openssl", "cms", "-sign", "-binary", "-in", lab.file("text"), "-signer",
                  lab.file(signer + ".pem"), "-inkey", lab.file(signer + ".key"), "-outform", "DER", "-out",
                  lab.file("text.p7s")});
        EXPECT_TRUE(lab::cmsVerifies(lab.file("text.p7s"), lab.file("text"))) << signer;
    }
    EXPECT_FALSE(lab::cmsVerifies(lab.file("text.p7s"), lab.file("other")));

    // With -cert the answer includes the signer's certificate.
    lab::run({"openssl", "ts", "-query", "-data", lab.file("text"), "-sha256", "-cert", "-out",
              lab.file("query")});
    lab::run({"curl", "-s", "--data-binary", "@" + lab.file("query").string(), "-o", lab.file("answer"),
              lab.tsaUrl()});
    // The service answers with a status around the token; -token_out leaves the bare token that
    // tokenVerifies is given.
    lab::run({"openssl", "ts", "-reply", "-in", lab.file("answer"), "-token_out", "-out", lab.file("token")});
    EXPECT_TRUE(lab::tokenVerifies(lab.file("token"), lab.file("text")));
    EXPECT_FALSE(lab::tokenVerifies(lab.file("token"), lab.file("other")));

    // openssl prints the certificate's file name and its state, which the checks search for.
    auto ask = [&](const std::string& name) {
        return lab::run({"openssl", "ocsp", "-issuer", lab.file("ca.pem"), "-cert", lab.file(name + ".pem"),
                         "-url", lab.ocspUrl(), "-CAfile", lab.file("root.pem")})
            .text;
    };
    EXPECT_NE(ask("rsa").find("rsa.pem: good"), std::string::npos) << ask("rsa");
    EXPECT_NE(ask("revoked").find("revoked.pem: revoked"), std::string::npos);
}
