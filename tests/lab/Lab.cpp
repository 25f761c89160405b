/*
 * Sets up the surroundings that a signing server needs and lets other programs judge its results.
 * The constructor has make-ca.sh fill a temporary folder, then registers handlers that answer with
 * revocation lists, time stamps and OCSP answers, the last two by running openssl for each
 * request. The checks at the end write signatures into files for openssl, pdfsig or qpdf, or use
 * openssl's library directly. They reach the folder through get(), which builds the Lab on first
 * use. Handlers run beside the tests, so mutex_ guards the numbering of replies and the making of
 * the NSS folder.
 */
#include "tests/lab/Lab.h"

#include <openssl/cms.h>
#include <openssl/err.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <memory>
#include <sstream>
#include <stdexcept>

#include "platform/Cms.h"

namespace lab {

namespace fs = std::filesystem;

namespace {

// The exit code alone decides. The whole command goes into the failure text, so that it can be
// repeated by hand.
AssertionResult judge(const std::vector<std::string>& command) {
    Output output = run(command);
    if (output.code == 0) return testing::AssertionSuccess();
    std::string line;
    for (const std::string& word : command) line += word + " ";
    return testing::AssertionFailure() << line << "ends with " << output.code << ":\n" << output.text;
}

// Turns "%2B" into "+". A plain "+" stays as it is, since Base64 uses it.
std::string unescaped(const std::string& text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); i++) {
        // Two characters must follow the percent sign: in "a%2" it stands at 1, 1 + 2 is not below
        // 3, and the text is copied unchanged.
        if (text[i] == '%' && i + 2 < text.size()) {
            plain += static_cast<char>(std::stoi(text.substr(i + 1, 2), nullptr, 16));
            i += 2;
        } else {
            plain += text[i];
        }
    }
    return plain;
}

}

Lab::Lab() {
    // mkdtemp writes the final name over the X's, so it needs a string that can be changed.
    std::string name = (fs::temp_directory_path() / "lab-XXXXXX").string();
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    folder_ = name;
    // The server is a member and exists by now, so the script can be told its port, which is known
    // only at run time.
    Output output = run({"tests/lab/make-ca.sh", folder_, server.url()});
    if (output.code != 0) {
        // The destructor doesn't run for an object whose constructor throws, so the folder must go
        // here.
        fs::remove_all(folder_);
        throw std::runtime_error("make-ca.sh: " + output.text);
    }

    for (std::string crl : {"root.crl", "ca.crl"}) {
        // The name is captured by value because the loop variable is gone when a request comes.
        // The list is read again for each request, so a replaced file takes effect at once.
        server.on("/" + crl, [this, crl](const Request&) {
            platform::Bytes bytes = readFile(file(crl));
            return Response{{bytes.begin(), bytes.end()}, 200, {"Content-Type: application/pkix-crl"}};
        });
    }
    server.on("/tsa", [this](const Request& request) {
        // Asked before the lock, so a refusal never waits for a running openssl.
        if (!tsaWorks) return Response{"", 503};
        // The authority counts its serial numbers in a file.
        std::lock_guard lock(mutex_);
        return Response{reply(request, {"openssl", "ts", "-reply", "-config", file("openssl.cnf"), "-section",
                                        "tsa", "-queryfile"}),
                        200,
                        {"Content-Type: application/timestamp-reply"}};
    });
    server.on("/ocsp", [this](const Request& request) {
        // Covers ocsp.b64 too, whose one name is shared by all GET requests.
        std::lock_guard lock(mutex_);
        Request query = request;
        if (query.method == "GET") {  // the request stands in the address, Base64 and escaped
            std::string text = unescaped(request.path.substr(std::string("/ocsp/").size()));
            // The unnamed stream closes at the end of this statement, so openssl finds the whole
            // text in the file.
            std::ofstream(file("ocsp.b64")) << text;
            query.body = run({"openssl", "base64", "-d", "-A", "-in", file("ocsp.b64")}).text;
        }
        // openssl reads index.txt anew each time, so a change of a certificate's state there shows
        // in the next answer. "-reqin" stands last because reply() adds the file name after it.
        return Response{
            reply(query, {"openssl", "ocsp", "-index", file("ca.db/index.txt"), "-CA", file("ca.pem"),
                          "-rsigner", file("ocsp.pem"), "-rkey", file("ocsp.key"), "-ndays", "1", "-reqin"}),
            200,
            {"Content-Type: application/ocsp-response"}};
    });
}

Lab::~Lab() {
    // With an error code remove_all doesn't throw for a file that can't be deleted, which would
    // end the program in a destructor.
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
}

// Passes the request and the answer through files of their own: the first call uses "reply-0" and
// "reply-0.out". The handlers above hold mutex_ around it, as replies_ is a plain number. The exit
// code isn't looked at: if openssl writes no file, the answer is empty.
std::string Lab::reply(const Request& request, const std::vector<std::string>& command) {
    fs::path base = file("reply-" + std::to_string(replies_++)), out = base.string() + ".out";
    writeFile(base, platform::Bytes(request.body.begin(), request.body.end()));
    std::vector<std::string> words = command;
    // The two openssl commands name their output option differently; the second word of the
    // command tells which one it is.
    words.insert(words.end(), {base, command[1] == "ts" ? "-out" : "-respout", out});
    run(words);
    platform::Bytes bytes = readFile(out);
    return {bytes.begin(), bytes.end()};
}

fs::path Lab::deMail(const std::string& name) {
    fs::path folder = file("demail");
    // True only for the call that creates the folder, so the script runs once and later calls just
    // name its files.
    if (fs::create_directory(folder)) {
        Output output =
            run({"/usr/bin/python3", "tests/lab/demail.py", folder, file("rsa.key"), file("rsa.pem")});
        if (output.code != 0) throw std::runtime_error("demail.py: " + output.text);
    }
    return folder / name;
}

platform::Bytes Lab::der(const std::string& name) const {
    std::string text = run({"openssl", "x509", "-in", file(name + ".pem"), "-outform", "DER"}).text;
    return {text.begin(), text.end()};
}

// Without newKey it packs the existing name.pem and name.key. With it, both are first written
// anew: a key and a request, then a certificate signed by "ca". The .p12 file is written again at
// each call.
fs::path Lab::pkcs12(const std::string& name, const std::vector<std::string>& newKey,
                     const std::vector<std::string>& more) {
    const fs::path certificate = file(name + ".pem"), key = file(name + ".key"),
                   keyFile = file(name + ".p12");
    // Options go to the end, so those in newKey directly follow "-newkey", for instance
    // "rsa:2048".
    const auto openssl = [](std::vector<std::string> command, const std::vector<std::string>& options) {
        command.insert(command.end(), options.begin(), options.end());
        const Output output = run(command);
        if (output.code != 0) throw std::runtime_error(output.text);
    };
    if (!newKey.empty()) {
        // The empty configuration keeps the machine's own openssl.cnf out. "-nodes" leaves the key
        // unencrypted, so the export below needs no password to read it.
        openssl({"openssl", "req", "-config", "/dev/null", "-new", "-nodes", "-subj",
                 "/O=Test Lab/CN=" + name, "-keyout", key, "-out", file("new.csr"), "-newkey"},
                newKey);
        openssl({"openssl", "x509", "-req", "-in", file("new.csr"), "-CA", file("ca.pem"), "-CAkey",
                 file("ca.key"), "-out", certificate},
                {});
    }
    openssl({"openssl", "pkcs12", "-export", "-in", certificate, "-inkey", key, "-certfile", file("ca.pem"),
             "-passout", std::string("pass:") + pkcs12Password, "-out", keyFile},
            more);
    return keyFile;
}

fs::path Lab::nssFolder() {
    // Held until the database is filled, so a second caller can't get a half-made one.
    std::lock_guard lock(mutex_);
    fs::path folder = file("nss");
    if (fs::create_directory(folder)) {
        run({"certutil", "-N", "-d", folder, "--empty-password"});
        for (std::string ca : {"root", "ca"})
            run({"certutil", "-A", "-d", folder, "-n", ca, "-t", "C,C,C", "-i", file(ca + ".pem")});
        // pk12util imports a key only from a PKCS#12 file, so the key and its certificate are
        // packed first.
        run({"openssl", "pkcs12", "-export", "-in", file("rsa.pem"), "-inkey", file("rsa.key"), "-name",
             "rsa", "-passout", "pass:rsa", "-out", file("rsa.p12")});
        run({"pk12util", "-d", folder, "-i", file("rsa.p12"), "-W", "rsa"});
    }
    return folder;
}

Lab& get() {
    static Lab lab;
    // Being static, it sets the variable once, and after the Lab, whose path it needs.
    static const bool pointed = setenv("QUILLMARK_STORE", lab.store().c_str(), 1) == 0;
    (void)pointed;
    return lab;
}

// A missing file gives no bytes and no error.
platform::Bytes readFile(const fs::path& path) {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

// Replaces what was there. The stream closes before the return, so a program started next sees all
// bytes.
void writeFile(const fs::path& path, platform::ByteView bytes) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
}

namespace {

// Finds the signature by searching the text of the file, not by parsing PDF. The last one in the
// file counts, since later revisions are appended. Without a signature the message stays empty and
// coversFile false.
struct LastSignature {
    platform::Bytes message;
    std::string content;      // what it says to cover
    bool coversFile = false;  // says the signature

    explicit LastSignature(const fs::path& pdf) {
        const platform::Bytes file = readFile(pdf);
        const std::string text(file.begin(), file.end());
        // begin is the place of "<" and end the one after ">". If nothing is found, npos + 10
        // wraps round to 9 and npos + 1 to 0, which the next line catches.
        const size_t begin = text.rfind("/Contents <") + 10, end = text.find('>', begin) + 1;
        if (begin < 10 || end == 0) return;
        for (size_t at = begin + 1; at + 2 < end; at += 2)
            message.push_back(uint8_t(std::stoi(text.substr(at, 2), nullptr, 16)));
        // Expects a DER header of four bytes with the length in the last two: 30 82 0B B8 means 11
        // * 256 + 184 = 3000, so 3004 bytes stay and the zeros behind them go.
        message.resize(message.size() > 4 ? 4 + message[2] * 256 + message[3] : 0);  // without unused room

        size_t from1 = 1, length1 = 0, from2 = 0, length2 = 0;
        std::istringstream(text.substr(text.find('[', text.rfind("/ByteRange")) + 1)) >> from1 >> length1 >>
            from2 >> length2;
        // substr throws for a start beyond the end, hence min; a length that is too great it cuts
        // by itself.
        content = text.substr(std::min(from1, text.size()), length1) +
                  text.substr(std::min(from2, text.size()), length2);
        // The two ranges must leave out just the hexadecimal string with its brackets. With begin
        // 840, end 960 and 2160 bytes in the file, that is [0 840 960 1200]. Anything appended
        // later makes it false.
        coversFile = from1 == 0 && length1 == begin && from2 == end && from2 + length2 == text.size();
    }
};

}

// An empty content means that the message carries its own. "-purpose any" is needed because
// openssl otherwise demands a certificate for S/MIME.
AssertionResult cmsVerifies(const fs::path& message, const fs::path& content,
                            const std::vector<std::string>& more) {
    std::vector<std::string> command = {"openssl",  "cms", "-verify", "-binary",  "-inform",
                                        "DER",      "-in", message,   "-CAfile",  get().file("trust.pem"),
                                        "-purpose", "any", "-out",    "/dev/null"};
    if (!content.empty()) command.insert(command.end(), {"-content", content});
    command.insert(command.end(), more.begin(), more.end());
    return judge(command);
}

AssertionResult tokenVerifies(const fs::path& token, const fs::path& data) {
    return judge({"openssl", "ts", "-verify", "-token_in", "-in", token, "-data", data, "-CAfile",
                  get().file("trust.pem")});
}

// Takes the last unsigned attribute of the first signer for the token, without looking at its
// type; openssl refuses anything else. The stamp must cover the signature's value, not the signed
// content.
AssertionResult isTimestamped(platform::ByteView message) {
    const auto read = platform::readCms(message);
    if (!read || read->signers.empty() || read->signers[0].unsignedAttributes.empty())
        return testing::AssertionFailure() << "no time stamp";
    const platform::CmsSigner& signer = read->signers[0];
    const fs::path token = get().file("stamp.token"), value = get().file("stamp.value");
    writeFile(token, signer.unsignedAttributes.back().values.at(0));
    writeFile(value, signer.signature);
    return tokenVerifies(token, value);
}

AssertionResult isPdfTimestamped(const fs::path& pdf) {
    return isTimestamped(LastSignature(pdf).message);
}

AssertionResult pdfWholeAndSigned(const fs::path& pdf) {
    const LastSignature signature(pdf);
    if (!signature.coversFile) return testing::AssertionFailure() << "not signed as a whole";
    // These BIOs only point into the memory of signature, which therefore is declared first and
    // destroyed last.
    const std::unique_ptr<BIO, decltype(&BIO_free)> message(
        BIO_new_mem_buf(signature.message.data(), int(signature.message.size())), BIO_free);
    const std::unique_ptr<BIO, decltype(&BIO_free)> content(
        BIO_new_mem_buf(signature.content.data(), int(signature.content.size())), BIO_free);
    const std::unique_ptr<CMS_ContentInfo, decltype(&CMS_ContentInfo_free)> cms(
        d2i_CMS_bio(message.get(), nullptr), CMS_ContentInfo_free);
    const std::unique_ptr<X509_STORE, decltype(&X509_STORE_free)> trusted(X509_STORE_new(), X509_STORE_free);
    X509_STORE_load_file(trusted.get(), get().file("trust.pem").c_str());
    X509_STORE_set_purpose(trusted.get(), X509_PURPOSE_ANY);
    // cms is null if the bytes are no CMS message. The signer's certificate comes from the message
    // itself, and CMS_BINARY keeps line ends as they are.
    if (cms && CMS_verify(cms.get(), nullptr, trusted.get(), content.get(), nullptr, CMS_BINARY) == 1)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << ERR_error_string(ERR_get_error(), nullptr);
}

// Doesn't ask for coversFile, so a file with a later addition can still pass.
AssertionResult pdfMessageVerifies(const fs::path& pdf) {
    const LastSignature signature(pdf);
    const fs::path message = get().file("pdf.message"), content = get().file("pdf.content");
    writeFile(message, signature.message);
    writeFile(content, platform::bytesOf(signature.content));
    return cmsVerifies(message, content);
}

// Both phrases must occur exactly as often as signatures are expected, so one that is valid but
// not trusted fails.
AssertionResult pdfSignaturesValid(const fs::path& pdf, int signatures) {
    Output output = run({"pdfsig", "-nssdir", get().nssFolder(), pdf});
    auto count = [&](const std::string& phrase) {
        int n = 0;
        for (size_t at = 0; (at = output.text.find(phrase, at)) != std::string::npos; at++) n++;
        return n;
    };
    if (output.code == 0 && count("Signature is Valid.") == signatures &&
        count("Certificate is Trusted.") == signatures)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "pdfsig ends with " << output.code << ":\n" << output.text;
}

// qpdf ends with 0 only if it has neither errors nor warnings, so a warning fails too.
AssertionResult pdfSound(const fs::path& pdf) {
    return judge({"qpdf", "--check", pdf});
}

}
