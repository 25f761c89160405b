#pragma once

#include <wx/string.h>

#include <vector>

namespace cordelapi::core {

class CXMLWriter;

// The elements of a report. Who describes a thing does it once, for both forms of the report.
class CReportElements {
public:
    virtual ~CReportElements() = default;

    virtual void open(const wxString& name) = 0;
    virtual void close() = 0;
    virtual void add(const wxString& name, const wxString& value) = 0;  // escapes the value
    virtual void comment(const wxString& text) = 0;
    virtual void property(const wxString& name, const wxString& value) = 0;  // of the next element

    void add(const wxString& name, bool value) { add(name, wxString(value ? "true" : "false")); }
    void add(const wxString& name, const char* value) { add(name, wxString(value)); }
};

// As lines of text, indented with tabs.
class CTextElements : public CReportElements {
public:
    using CReportElements::add;
    explicit CTextElements(int tabs) : m_tabs(tabs) {}

    void open(const wxString& name) override;
    void close() override;
    void add(const wxString& name, const wxString& value) override;
    void comment(const wxString& text) override;
    void property(const wxString& name, const wxString& value) override;

    const wxString& text() const { return m_text; }

private:
    void line(const wxString& content);

    int m_tabs;
    wxString m_text;
    wxString m_properties;
    std::vector<wxString> m_open;
    bool m_justOpened = false;  // an element that stays empty becomes an empty-element tag
};

// Through the XML writer.
class CWriterElements : public CReportElements {
public:
    using CReportElements::add;
    explicit CWriterElements(CXMLWriter& writer) : m_writer(writer) {}

    void open(const wxString& name) override;
    void close() override;
    void add(const wxString& name, const wxString& value) override;
    void comment(const wxString& text) override;
    void property(const wxString& name, const wxString& value) override;

private:
    CXMLWriter& m_writer;
};

}
