#include "demail/DeMail.h"

#include <algorithm>

#include "demail/LineBreaks.h"
#include "der/TokHelp.h"
#include "platform/Bytes.h"
#include "platform/Log.h"

namespace {

const platform::Logger logger("CordelDeMail.DeMail");

constexpr int64_t longestHeader = 1 << 20;  // what has no line break for so long is no header
constexpr std::string_view lineBreak = "\r\n";
constexpr std::string_view blanks = " \t\r\n";

std::string removeFoldingWS(std::string text) {
    std::erase_if(text, [](char c) { return blanks.find(c) != blanks.npos; });
    return text;
}

// An empty part counts, unless it is the last one.
std::vector<std::string> tokenize(std::string_view text, char separator) {
    std::vector<std::string> parts;
    while (!text.empty()) {
        const size_t end = std::min(text.find(separator), text.size());
        parts.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parts;
}

// The length of the first header: up to a line break that no blank follows, else all there is.
size_t headerLength(std::string_view text) {
    size_t length = 0;
    do {
        length = text.find('\n', length);
        if (length == text.npos) return text.size();
        ++length;
    } while (length < text.size() && (text[length] == ' ' || text[length] == '\t'));
    return length;
}

}

DeMail::DeMail(std::unique_ptr<std::istream> stream, int64_t begin, int64_t end)
    : m_stream(std::move(stream)) {
    m_stream->clear();  // it may have been read to its end
    m_stream->seekg(0, std::ios::end);
    const int64_t size = std::max<int64_t>(m_stream->tellg(), 0);
    begin = std::max<int64_t>(begin, 0);
    end = end < 0 ? size : std::min(end, size);
    logger.debug("message from ", begin, " to ", end);
    if (begin >= end) return;
    findBody(readHeaders(begin, end), end);
    readIntegrity();
}

int64_t DeMail::readHeaders(int64_t begin, int64_t end) {
    // The headers mostly take a few thousand octets, and the body is not to be read for them.
    constexpr int64_t usual = 1 << 14;
    const int64_t longest = std::min(end - begin, longestHeader);
    for (int64_t length = std::min(usual, longest);; length = longest) {
        const std::string block = read(begin, begin + length);
        std::string_view rest = takeHeaders(block);
        // Else the last header, or the empty line behind it, may go on behind the block.
        if (rest.size() < lineBreak.size() && length < longest) continue;
        if (rest.starts_with(lineBreak))
            rest.remove_prefix(2);
        else if (!rest.empty() && CTokHelp::isLineEnd(rest.front()))
            rest.remove_prefix(1);
        return begin + std::ssize(block) - std::ssize(rest);
    }
}

// Gives what follows them.
std::string_view DeMail::takeHeaders(std::string_view text) {
    m_headerMap.clear();
    std::string_view rest = text;
    do {
        const std::string_view header = rest.substr(0, headerLength(rest));
        rest.remove_prefix(header.size());
        char previous = '\r';
        std::string line = checkCRLF(header, previous);
        std::string name = CTokHelp::toLower(line.substr(0, line.find(':')));
        m_headerMap.emplace(std::move(name), std::move(line));
        // The header that crosses the limit still counts.
    } while (!rest.empty() && !CTokHelp::isLineEnd(rest.front()) &&
             std::ssize(text) - std::ssize(rest) <= MAX_SUPPORTED_HEADER_LENGTH);
    return rest;
}

void DeMail::findBody(int64_t begin, int64_t end) {
    constexpr int64_t step = 4096;
    m_bodyStart = begin;
    for (m_bodyEnd = end; m_bodyEnd > begin;) {
        const int64_t from = std::max(begin, m_bodyEnd - step);
        const size_t last = read(from, m_bodyEnd).find_last_not_of(lineBreak);
        m_bodyEnd = last == std::string::npos ? from : from + static_cast<int64_t>(last) + 1;
        if (last != std::string::npos) break;
    }
}

void DeMail::readIntegrity() {
    for (const std::string& token : tokenize(removeFoldingWS(getHeaderValue("x-de-mail-integrity")), ';')) {
        const size_t equals = token.find('=');
        if (equals != token.npos)
            m_integrityTokens.emplace(token.substr(0, equals), token.substr(equals + 1));
    }
    m_hashedHeaderNames = tokenize(getIntegrityToken("h"), ':');
    for (const std::string& name : m_hashedHeaderNames) {
        m_headerDataToHash += getHeader(name);
        // Only a list that names a large header again and again gets here, and would fill the memory.
        if (std::ssize(m_headerDataToHash) > 2 * longestHeader) break;
    }

    // The integrity header itself comes last, without the value that is made of all this.
    std::string line = getHeader("x-de-mail-integrity");
    const size_t tag = line.find("b=");
    const size_t end = line.find(';', tag);
    if (tag == line.npos || end == line.npos || end == tag + 2) return;
    line.erase(tag + 2, end - tag - 2);
    CTokHelp::trimRight(line, blanks);
    m_headerDataToHash += line;
}

std::string DeMail::getHeader(const std::string& name) const {
    const auto found = m_headerMap.find(name);
    return found == m_headerMap.end() ? std::string() : found->second;
}

std::string DeMail::getHeaderValue(const std::string& name) const {
    std::string value = getHeader(name);
    value.erase(0, value.find(':') + 1);
    if (value.starts_with(' ')) value.erase(0, 1);
    CTokHelp::trimRight(value, lineBreak);
    return value;
}

std::string DeMail::getIntegrityToken(const std::string& tag) const {
    const auto found = m_integrityTokens.find(tag);
    return found == m_integrityTokens.end() ? std::string() : found->second;
}

bool DeMail::getIsSigned() const {
    return getIntegrityToken("q") == "x-header/x-de-mail-signature-certificate";
}

std::string DeMail::getHashAlgorithm() const {
    const std::string algorithm = getIntegrityToken("a");  // such as sha256/rsa
    return CTokHelp::toLower(algorithm.substr(0, algorithm.find('/')));
}

std::string DeMail::getDeMailVersion() const {
    return CTokHelp::toLower(getHeaderValue("x-de-mail-version"));
}

std::string DeMail::getBodyHash() const {
    return base64_decode(getIntegrityToken("bh"));
}

std::string DeMail::getSignatureOrHeaderHash() const {
    return base64_decode(getIntegrityToken("b"));
}

std::string DeMail::getSignerCertificate() const {
    return base64_decode(removeFoldingWS(getHeaderValue("x-de-mail-signature-certificate")));
}

void DeMail::populateHeaderHash(IMessageDigest& digest) const {
    digest.Reset();
    digest.AddData(platform::bytesOf(m_headerDataToHash));
}

void DeMail::populateBodyHash(IMessageDigest& digest) const {
    constexpr int64_t step = 1 << 16;
    digest.Reset();
    char previous = 0;
    for (int64_t at = m_bodyStart; at < m_bodyEnd; at += step)
        digest.AddData(platform::bytesOf(checkCRLF(read(at, std::min(at + step, m_bodyEnd)), previous)));
    digest.AddData(platform::bytesOf(lineBreak));
}

std::string DeMail::read(int64_t begin, int64_t end) const {
    std::string bytes(static_cast<size_t>(end - begin), '\0');
    m_stream->clear();
    m_stream->seekg(begin);
    m_stream->read(bytes.data(), std::ssize(bytes));
    bytes.resize(static_cast<size_t>(m_stream->gcount()));
    return bytes;
}
