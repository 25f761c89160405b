#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pdf/PdfUpdate.h"

// One field of an interactive form.
struct CPdfField {
    CPdfObj* object = nullptr;
    std::string name;
    std::string value;
    std::string font;                   // its name among the form's resources
    std::vector<CPdfObj*> appearances;  // what the page shows of it: normal, under the mouse, pressed
    std::optional<std::string> newValue;

    bool IsText() const;
};

// The fields of a document, to be read and to be filled in. Texts are ISO-8859-1 or UTF-8.
class CPdfFieldContainer {
public:
    explicit CPdfFieldContainer(const CPdf& pdf);

    const std::vector<CPdfField>& GetFields() const { return m_fields; }
    void SetNewValue(std::string_view name, const std::string& value);
    bool IsChanged() const;
    // Puts the new values into the fields and draws their texts anew.
    void UpdateChangedFields(CPdfUpdate& update) const;

    // Lines "name=value" of the text fields, behind a line with their number. The texts have the escapes of
    // PDF strings, so each fits on its line. False when the file fails.
    bool ExportTextFields(const std::string& path) const;
    void PrintTextFields() const;  // to the standard output
    bool LoadValues(const std::string& path);

private:
    void ReadFonts(const CPdf& pdf);
    std::string ListTextFields() const;
    std::string FontResource(const CPdfField& field) const;

    std::vector<CPdfField> m_fields;
    std::map<std::string, std::string, std::less<>> m_fonts;  // names and references
    std::string m_defaultFont;
};
