/*
 * Builds an XML document line by line in memory and turns it into bytes at the end. Opening and
 * closing tags move the depth that sets the indentation, and a stack of open names lets a closing
 * call omit its name. Attributes can be gathered beforehand for the next call whose name ends in
 * Vars. The header is put in front only when the text is fetched, but the encoding must be settled
 * before the first value is added, because escape() depends on it.
 */
#include "apiext/src/XMLWriter.h"

#include <wx/file.h>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/Text.h"
#include "apiext/src/XMLTools.h"
#include "platform/Files.h"

namespace cordelapi::core {

namespace {

const wxString& boolText(bool value) {
    static const wxString texts[] = {"false", "true"};
    return texts[value];
}

wxString reference(wxUniChar c) {
    return wxString::Format("&#%u;", unsigned(c.GetValue()));
}

wxString withAttributes(const wxString& name, const wxString& attributes) {
    return attributes.empty() ? name : name + " " + attributes;
}

}

CXMLWriter::CXMLWriter(const wxString& filename) : m_filename(filename) {}

void CXMLWriter::clear() {
    // Starts a new document with the same file name, version, encoding and password key. The
    // indentation falls back to the default step, and comments are left out until they are allowed
    // again.
    m_body.clear();
    m_depth = 0;
    m_attributes.clear();
    m_value.clear();
    m_indentSize = 0;
    m_allowComments = false;
    m_openElements.clear();
    m_stylesheet.clear();
}

// Characters beyond the file's own set become references, so that every reader sees the same text.
wxString CXMLWriter::escape(const wxString& text, bool attribute) const {
    // A UTF-8 file is kept to ASCII: ü (0xFC) becomes the reference 252 there, while under another
    // encoding it stays a character.
    const unsigned last = m_fileEncoding.IsSameAs("UTF-8", false) ? 0x7F : 0xFF;
    wxString escaped;
    escaped.reserve(text.length());
    for (const wxUniChar c : text::readable(text)) {
        switch (c.GetValue()) {
            case '&':
                escaped += "&amp;";
                break;
            case '"':
                escaped += "&quot;";
                break;
            case '\'':
                // Attribute values stand in double quotes, so an apostrophe can't end them.
                attribute ? escaped += c : escaped += "&apos;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            // Readers turn these into a line feed or a blank unless they are references.
            case '\r':
                escaped += "&#13;";
                break;
            case '\n':
            case '\t':
                attribute ? escaped += reference(c) : escaped += c;
                break;
            default:
                if (!XMLTools::isXMLChar(c)) break;
                c.GetValue() > last ? escaped += reference(c) : escaped += c;
        }
    }
    return escaped;
}

void CXMLWriter::addLine(const wxString& text) {
    // A size outside 1 to 49 means 4, so depth 2 with size 0 starts the line with 8 blanks.
    const int step = m_indentSize >= 1 && m_indentSize <= 49 ? m_indentSize : 4;
    if (m_depth > 0) m_body.append(size_t(m_depth * step), ' ');
    m_body += text;
    m_body += '\n';
}

void CXMLWriter::addOpenTag(const wxString& name, const wxString& attributes) {
    // The tag is written before the depth grows, so that it lines up with its closing tag.
    addLine(buildOpenTag(name, attributes));
    ++m_depth;
    m_openElements.push_back(name);
}

void CXMLWriter::addOpenTagVars(const wxString& name) {
    addOpenTag(name, m_attributes);
    m_attributes.clear();
}

void CXMLWriter::addCloseTag(const wxString& name) {
    wxString closing = name;
    // An empty name closes the innermost element. A given name is written without comparing it to
    // the stack, so elements must be closed in reverse order. With nothing open, a given name
    // still makes a line and an empty one makes none.
    if (!m_openElements.empty()) {
        if (closing.empty()) closing = m_openElements.back();
        m_openElements.pop_back();
        --m_depth;
    }
    if (!closing.empty()) addLine(buildCloseTag(closing));
}

void CXMLWriter::addPropTag(const wxString& name, const wxString& attributes, const wxString& value) {
    if (value.empty()) {
        // The attributes go in as they are, here and below, and must be escaped already; only the
        // value is escaped.
        addLine(buildOpenTag(name, attributes, true));
    } else {
        addLine(buildOpenTag(name, attributes) + escape(value, false) + buildCloseTag(name));
    }
}

void CXMLWriter::addStrTag(const wxString& name, const wxString& value) {
    addPropTag(name, "", value);
}

void CXMLWriter::addIntTag(const wxString& name, int value) {
    addLongTag(name, value);
}

void CXMLWriter::addLongTag(const wxString& name, long value) {
    addStrTag(name, std::to_string(value));
}

void CXMLWriter::addBoolTag(const wxString& name, bool value) {
    addStrTag(name, boolText(value));
}

void CXMLWriter::addB64Tag(const wxString& name, const void* data, int length) {
    addStrTag(name, Base64Coder::encodeBase64Byte(data, length));
}

void CXMLWriter::addTagVars(const wxString& name) {
    // Attributes and value are used up here, so that they don't show up again on the next tag.
    addPropTag(name, m_attributes, m_value);
    m_attributes.clear();
    m_value.clear();
}

void CXMLWriter::addCommentTag(const wxString& text) {
    if (m_allowComments) addLine(buildCommentTag(text));
}

void CXMLWriter::addPasswdTag(const wxString& name, const wxString& password, int encoding, bool) {
    // Without an encoding there is no type attribute, and gathered attributes wait for a later
    // tag. Otherwise type joins those already gathered, and a value set before is overwritten.
    if (encoding == CXMLPasswordCoder::NONE) {
        addStrTag(name, password);
        return;
    }
    addStrProperty("type", CXMLPasswordCoder::encodePasswordEncoding(encoding));
    m_value = m_passwordCoder.EncodePassword(password, encoding);
    addTagVars(name);
}

void CXMLWriter::addStrProperty(const wxString& name, const wxString& value) {
    if (!m_attributes.empty()) m_attributes += ' ';
    m_attributes += buildStrProperty(name, value);
}

void CXMLWriter::addIntProperty(const wxString& name, int value) {
    addStrProperty(name, std::to_string(value));
}

void CXMLWriter::addBoolProperty(const wxString& name, bool value) {
    addStrProperty(name, boolText(value));
}

void CXMLWriter::setIntValue(int value) {
    m_value = std::to_string(value);
}

void CXMLWriter::setLongValue(long value) {
    m_value = std::to_string(value);
}

void CXMLWriter::setBoolValue(bool value) {
    m_value = boolText(value);
}

wxString CXMLWriter::buildOpenTag(const wxString& name, const wxString& attributes, bool emptyElement) const {
    return "<" + withAttributes(name, attributes) + (emptyElement ? "/>" : ">");
}

wxString CXMLWriter::buildCloseTag(const wxString& name) const {
    return "</" + name + ">";
}

wxString CXMLWriter::buildCommentTag(const wxString& text) const {
    wxString escaped = escape(text, false);
    // One pass isn't enough: three hyphens become "- --" first and "- - -" in the second. The
    // blank before the end mark keeps a last hyphen apart from it.
    while (escaped.Replace("--", "- -") > 0) {
    }  // "--" would end the comment
    return "<!-- " + escaped + " -->";
}

wxString CXMLWriter::buildStrProperty(const wxString& name, const wxString& value) const {
    return name + "=\"" + escape(value, true) + "\"";
}

wxString CXMLWriter::buildIntProperty(const wxString& name, int value) const {
    return buildStrProperty(name, std::to_string(value));
}

wxString CXMLWriter::buildBoolProperty(const wxString& name, bool value) const {
    return buildStrProperty(name, boolText(value));
}

wxString CXMLWriter::getXMLHeader() const {
    wxString header =
        "<?xml version=\"" + m_version + "\" encoding=\"" + m_fileEncoding + "\" standalone=\"yes\"?>\n";
    if (!m_stylesheet.empty())
        header += "<?xml-stylesheet type=\"text/xsl\" href=\"" + m_stylesheet + "\"?>\n";
    return header;
}

wxString CXMLWriter::getXML() const {
    return getXMLHeader() + m_body;
}

std::string CXMLWriter::encodedXML() const {
    const wxString xml = getXML();
    // This test must agree with the one in escape(). Under any other name a character up to 0xFF
    // is one byte of the same value, and a euro sign (0x20AC) becomes the reference 8364.
    if (m_fileEncoding.IsSameAs("UTF-8", false)) return text::utf8(xml);
    std::string bytes;
    bytes.reserve(xml.length());
    for (const wxUniChar c : xml) {
        if (c.GetValue() <= 0xFF)
            bytes += char(c.GetValue());
        else  // ready attributes and lines haven't been through escape()
            bytes += text::latin1(reference(c));
    }
    return bytes;
}

bool CXMLWriter::writeXMLFile(wxFile& file) const {
    if (!file.IsOpened()) return false;
    const std::string bytes = encodedXML();
    // The bytes go to the current position of the file, which stays open; a short write counts as
    // failure.
    return file.Write(bytes.data(), bytes.size()) == bytes.size();
}

bool CXMLWriter::writeXMLFile() const {
    return platform::writeFile(text::path(m_filename), platform::bytesOf(encodedXML()));
}

}
