#pragma once

#include <wx/string.h>

#include <cstdint>

#include "platform/Files.h"

// What a prepared PDF needs to get its signature later, maybe from another process: where the value belongs
// and how much room there is for it. Kept in a small file beside the document.
class CSignParams {
public:
    explicit CSignParams(uint64_t position = 0, uint64_t contentSize = 0)
        : m_position(position), m_contentSize(contentSize) {}

    static wxString getFileExtension() { return ".pam"; }
    // True also when the document has no such file. A document that only has its name stays.
    static bool deleteParamFileExists(const wxString& document);

    // It lies among documents. Those that only have its extension are documents, too.
    static bool isParamFile(const platform::Path& file);

    // On two lines, or on one with a bar between the numbers. A file that exists is not replaced.
    bool saveToFile(const wxString& file, bool oneLine = false) const;
    // After a failure the numbers are as before.
    bool loadFromFile(const wxString& file, bool oneLine = false);

    uint64_t getPdfSignPosition() const { return m_position; }
    uint64_t getPdfSignContentSize() const { return m_contentSize; }

private:
    uint64_t m_position;
    uint64_t m_contentSize;
};
