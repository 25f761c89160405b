#pragma once

#include <wx/string.h>

#include <vector>

namespace Quillmark::Configuration {

// The words that stand for the values of a setting in the configuration file.
struct Keywords {
    struct Word {
        int value;
        const char* text;
    };
    std::vector<Word> words;
    int unknownText;           // the value of any other text
    const char* unknownValue;  // the word for any other value

    wxString encode(int value) const;
    int decode(const wxString& text) const;  // in any case
    bool isKnown(const wxString& text) const;
    wxString list() const;
};

namespace keywords {
extern const Keywords operationMode, keySource, hashAlgorithm, language, searchStrategy, sessionConstraint,
    errorStrategy, metaFileFormat, pdfPane, openMode, threshold, loggerType, signatureMode, caCertificates,
    anchor, pagePosition, remoteConnector, remoteSignature;
}

}
