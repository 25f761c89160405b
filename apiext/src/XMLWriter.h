/*
 * Collects an XML document as text and gives it out as a string, as bytes or as a file. Attributes
 * and a value can be gathered first through the property and value setters, for a Vars call to put
 * into one tag; the other add calls take what they need as arguments. The build calls return a
 * piece of text and leave the document alone. CLogoConfiguration::saveConfig shows a typical
 * order: properties, addOpenTagVars, content, addCloseTag, encodedXML.
 */
#pragma once

#include <wx/string.h>

#include <string>
#include <vector>

#include "apiext/src/XMLPasswordCoder.h"

// A declaration is enough for the reference in writeXMLFile; a caller that passes a file includes
// wx/file.h itself.
class wxFile;

namespace cordelapi::core {

// Builds an XML document line by line in memory. Balanced opening and closing is the caller's business.
class CXMLWriter {
public:
    // The name may stay empty when the caller takes encodedXML and writes the file on its own, as
    // CLogoConfiguration::saveConfig does.
    explicit CXMLWriter(const wxString& filename = wxString());

    void clear();

    void setFilename(const wxString& filename) { m_filename = filename; }
    wxString getFilename() const { return m_filename; }
    void setIndentSize(int size) { m_indentSize = size; }  // blanks per level; 4 outside 1 to 49
    // Returns the number as it was set, so a new writer answers 0 although 4 blanks are in force.
    int getIndentSize() const { return m_indentSize; }
    void setAllowComments(bool allow) { m_allowComments = allow; }
    bool isAllowComments() const { return m_allowComments; }
    void setFileEncoding(const wxString& encoding) { m_fileEncoding = encoding; }
    wxString getFileEncoding() const { return m_fileEncoding; }
    void setVersion(const wxString& version) { m_version = version; }
    wxString getVersion() const { return m_version; }
    void setStylesheet(const wxString& stylesheet) { m_stylesheet = stylesheet; }
    wxString getStylesheet() const { return m_stylesheet; }
    void assignPasswordKey(const wxString& key) { m_passwordCoder.AssignPasswordKey(key); }

    // `attributes` is ready attribute text and written as it stands.
    void addOpenTag(const wxString& name, const wxString& attributes = wxString());
    void addOpenTagVars(const wxString& name);
    void addCloseTag(const wxString& name = wxString());  // empty: the innermost open element
    void addPropTag(const wxString& name, const wxString& attributes, const wxString& value);
    void addStrTag(const wxString& name, const wxString& value);
    void addIntTag(const wxString& name, int value);
    void addLongTag(const wxString& name, long value);
    void addBoolTag(const wxString& name, bool value);
    void addB64Tag(const wxString& name, const void* data, int length);
    void addTagVars(const wxString& name);
    void addCommentTag(const wxString& text);
    void addLine(const wxString& text);
    // The last argument once asked for a readable copy beside the encoded password; none is ever written.
    void addPasswdTag(const wxString& name, const wxString& password, int encoding, bool rawCopy = false);

    // Attributes and value of the next addOpenTagVars or addTagVars.
    void addStrProperty(const wxString& name, const wxString& value);
    void addIntProperty(const wxString& name, int value);
    void addBoolProperty(const wxString& name, bool value);
    wxString getPropertys() const { return m_attributes; }
    void clearPropertys() { m_attributes.clear(); }
    void setStrValue(const wxString& value) { m_value = value; }
    // The setters share one value field, so the last call before the tag counts, whatever its
    // type.
    void setIntValue(int value);
    void setLongValue(long value);
    void setBoolValue(bool value);
    wxString getValue() const { return m_value; }
    void clearValue() { m_value.clear(); }

    // Being const, these can't touch body, depth or open elements; whoever asks for a piece has to
    // place it.
    wxString buildOpenTag(const wxString& name, const wxString& attributes, bool emptyElement = false) const;
    wxString buildCloseTag(const wxString& name) const;
    wxString buildCommentTag(const wxString& text) const;
    wxString buildStrProperty(const wxString& name, const wxString& value) const;
    wxString buildIntProperty(const wxString& name, int value) const;
    wxString buildBoolProperty(const wxString& name, bool value) const;

    wxString getXMLHeader() const;
    wxString getXML() const;
    std::string encodedXML() const;  // the bytes of the file

    bool writeXMLFile(wxFile& file) const;  // stays open
    bool writeXMLFile() const;

private:
    // Inside an attribute a quote would end the value, in element text it wouldn't, hence the
    // flag.
    wxString escape(const wxString& text, bool attribute) const;

    wxString m_filename;
    wxString m_body;
    int m_depth = 0;
    wxString m_attributes;
    wxString m_value;
    int m_indentSize = 0;
    bool m_allowComments = false;
    // Names still open; addCloseTag without a name depends on them, since the caller gives it
    // nothing else to go by.
    std::vector<wxString> m_openElements;
    wxString m_stylesheet;
    wxString m_version = "1.0";
    wxString m_fileEncoding = "ISO-8859-1";
    CXMLPasswordCoder m_passwordCoder;
};

}
