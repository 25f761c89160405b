#pragma once

#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "der/MessageDigest.h"

// A De-Mail message, alone in its file or one of a mailbox. The provider that sent it has put digests of the
// body and of some headers, or a signature over these, into its integrity header.
class DeMail {
public:
    // Headers beyond this many octets are taken for the body.
    static constexpr int64_t MAX_SUPPORTED_HEADER_LENGTH = 50'000;

    // The message between two offsets; -1 stands for the beginning and the end of the stream.
    explicit DeMail(std::unique_ptr<std::istream> stream, int64_t begin = -1, int64_t end = -1);

    bool getIsDeMail() const { return !getHeaderValue("x-de-mail-integrity").empty(); }
    bool getIsSigned() const;

    // The headers as they stand in the message, with name and line breaks, by their names in lower case. Of
    // several with the same name the first counts.
    const std::map<std::string, std::string>& getHeaderMap() const { return m_headerMap; }
    std::string getHeader(const std::string& name) const;
    // Without its name and its line break; a folded value stays as it is.
    std::string getHeaderValue(const std::string& name) const;

    // All these are empty when the message lacks them.
    std::string getIntegrityToken(const std::string& tag) const;
    std::string getHashAlgorithm() const;  // lower case
    std::string getDeMailVersion() const;  // lower case
    std::string getDeMailDate() const { return getHeaderValue("date"); }
    std::string getBodyHash() const;  // octets, as the next two
    std::string getSignatureOrHeaderHash() const;
    std::string getSignerCertificate() const;
    const std::vector<std::string>& getHashedHeaderNames() const { return m_hashedHeaderNames; }

    const std::string& getHeaderDataToHash() const { return m_headerDataToHash; }
    void populateHeaderHash(IMessageDigest& digest) const;
    void populateBodyHash(IMessageDigest& digest) const;

private:
    int64_t readHeaders(int64_t begin, int64_t end);  // gives where the body begins
    void findBody(int64_t begin, int64_t end);
    void readIntegrity();
    std::string_view takeHeaders(std::string_view text);
    std::string read(int64_t begin, int64_t end) const;

    std::unique_ptr<std::istream> m_stream;
    std::map<std::string, std::string> m_headerMap;
    std::map<std::string, std::string> m_integrityTokens;
    std::vector<std::string> m_hashedHeaderNames;
    std::string m_headerDataToHash;
    int64_t m_bodyStart = 0;
    int64_t m_bodyEnd = 0;  // without the line breaks at the end
};
