#include "apiext/src/ReportElements.h"

#include <utility>

#include "apiext/src/XMLTools.h"
#include "apiext/src/XMLWriter.h"

namespace cordelapi::core {

void CTextElements::line(const wxString& content) {
    m_text.append(size_t(m_tabs), '\t');
    m_text += content;
    m_text += '\n';
}

void CTextElements::open(const wxString& name) {
    line("<" + name + std::exchange(m_properties, {}) + ">");
    ++m_tabs;
    m_open.push_back(name);
    m_justOpened = true;
}

void CTextElements::close() {
    --m_tabs;
    if (m_justOpened) {
        m_text.replace(m_text.length() - 2, 2, "/>\n");
    } else {
        line("</" + m_open.back() + ">");
    }
    m_open.pop_back();
    m_justOpened = false;
}

void CTextElements::add(const wxString& name, const wxString& value) {
    line("<" + name + std::exchange(m_properties, {}) + ">" + XMLTools::replaceSpecialChars(value) + "</" +
         name + ">");
    m_justOpened = false;
}

void CTextElements::comment(const wxString& text) {
    line("<!-- " + text + " -->");
    m_justOpened = false;
}

void CTextElements::property(const wxString& name, const wxString& value) {
    m_properties += " " + name + "=\"" + XMLTools::replaceSpecialChars(value) + "\"";
}

void CWriterElements::open(const wxString& name) {
    m_writer.addOpenTagVars(name);
}

void CWriterElements::close() {
    m_writer.addCloseTag();
}

void CWriterElements::add(const wxString& name, const wxString& value) {
    m_writer.setStrValue(value);
    m_writer.addTagVars(name);
}

void CWriterElements::comment(const wxString& text) {
    m_writer.addCommentTag(text);
}

void CWriterElements::property(const wxString& name, const wxString& value) {
    m_writer.addStrProperty(name, value);
}

}
