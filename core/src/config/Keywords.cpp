#include "core/src/config/Keywords.h"

#include <algorithm>

#include "apiext/src/HashAlgorithm.h"
#include "core/src/config/Configuration.h"

namespace Quillmark::Configuration {

wxString Keywords::encode(int value) const {
    for (const Word& word : words)
        if (word.value == value) return word.text;
    return unknownValue;
}

int Keywords::decode(const wxString& text) const {
    for (const Word& word : words)
        if (text.IsSameAs(word.text, false)) return word.value;
    return unknownText;
}

bool Keywords::isKnown(const wxString& text) const {
    return text.IsSameAs(unknownValue, false) ||
           std::ranges::any_of(words, [&](const Word& word) { return text.IsSameAs(word.text, false); });
}

wxString Keywords::list() const {
    wxString list;
    for (const Word& word : words) list += (list.empty() ? "" : ", ") + wxString(word.text);
    return list;
}

namespace {

std::vector<Keywords::Word> HashWords() {
    std::vector<Keywords::Word> words;
    for (const auto& digest : cordelapi::core::hashAlgorithms())
        words.push_back({int(digest.id), digest.name});
    return words;
}

}

namespace keywords {

const Keywords operationMode{{{CConfiguration::FILESTORE, "FILESTORE"},
                              {CConfiguration::KOFAX, "KOFAX"},
                              {CConfiguration::SOAP, "SOAP"},
                              {CConfiguration::SMTP, "SMTP"},
                              {CConfiguration::QMPRO, "QMPRO"},
                              {CConfiguration::NETWORK, "NETWORK"},
                              {CConfiguration::KODAK, "KODAK"},
                              {CConfiguration::KOFAX_XML, "KOFAX_XML"}},
                             CConfiguration::FILESTORE,
                             "UNKNOWN"};

const Keywords keySource{{{CConfiguration::WINDOWS_CERTSTORE, "WINDOWS_CERTSTORE"},
                          {CConfiguration::VORLUND_CSP, "VORLUND_CSP"},
                          {CConfiguration::PKCS12, "PKCS#12"}},
                         CConfiguration::VORLUND_CSP,
                         "UNKNOWN"};

const Keywords hashAlgorithm{HashWords(), CConfiguration::SHA256, "SHA-256"};

const Keywords language{{{CConfiguration::GERMAN, "GERMAN"},
                         {CConfiguration::ENGLISH, "ENGLISH"},
                         {CConfiguration::POLISH, "POLISH"}},
                        CConfiguration::GERMAN,
                        "GERMAN"};

const Keywords searchStrategy{{{CConfiguration::CERT_SERIALNUMBER, "CERT_SERIALNUMBER"},
                               {CConfiguration::VALID_SINGLE_CERT, "VALID_SINGLE_CERT"},
                               {CConfiguration::VALID_SINGLE_AESCERT, "VALID_SINGLE_AESCERT"},
                               {CConfiguration::VALID_SINGLE_QESCERT, "VALID_SINGLE_QESCERT"},
                               {CConfiguration::VALID_FIRST_CERT, "VALID_FIRST_CERT"},
                               {CConfiguration::VALID_FIRST_AESCERT, "VALID_FIRST_AESCERT"},
                               {CConfiguration::VALID_FIRST_QESCERT, "VALID_FIRST_QESCERT"}},
                              CConfiguration::CERT_SERIALNUMBER,
                              "CERT_SERIALNUMBER"};

const Keywords sessionConstraint{{{CSignatureSessionConstraint::NONE, "NONE"},
                                  {CSignatureSessionConstraint::DOCUMENT_COUNT, "DOCUMENT_COUNT"},
                                  {CSignatureSessionConstraint::TIMESPAN, "TIMESPAN"},
                                  {CSignatureSessionConstraint::ENDDATE, "ENDDATE"},
                                  {CSignatureSessionConstraint::ASK_AT_STARTUP, "ASK_AT_STARTUP"}},
                                 CSignatureSessionConstraint::NONE,
                                 "NONE"};

const Keywords errorStrategy{{{CKofaxEngineDescriptor::REJECT_BATCH, "REJECT_BATCH"},
                              {CKofaxEngineDescriptor::REJECT_DOCUMENT, "REJECT_DOCUMENT"}},
                             CKofaxEngineDescriptor::REJECT_BATCH,
                             "REJECT_BATCH"};

// Files may also hold the bare number.
const Keywords metaFileFormat{{{CFilestoreProperties::CSV, "CSV"},
                               {CFilestoreProperties::XML, "XML"},
                               {CFilestoreProperties::CSV, "0"},
                               {CFilestoreProperties::XML, "1"}},
                              CFilestoreProperties::CSV,
                              "CSV"};

const Keywords pdfPane{{{CKofaxXmlEngineDescriptor::ADOBE_READER, "ADOBE_READER"},
                        {CKofaxXmlEngineDescriptor::QM_PDF_PANE, "QM_PDF_PANE"}},
                       CKofaxXmlEngineDescriptor::ADOBE_READER,
                       "ADOBE_READER"};

const Keywords openMode{
    {{CDocTypeDscr::DISABLED, "DISABLED"}, {CDocTypeDscr::OPEN, "OPEN"}}, CDocTypeDscr::DISABLED, "DISABLED"};

const Keywords threshold{
    {{0, "ALL"}, {1, "INFORMATION"}, {2, "CRITICAL"}, {3, "FAILURE"}, {4, "FATAL"}}, 0, "ALL"};

const Keywords loggerType{{{CConfiguration::ROLLINGFILE, "ROLLINGFILE"},
                           {CConfiguration::EMAIL, "EMAIL"},
                           {CConfiguration::DATABASE, "DATABASE"},
                           {CConfiguration::EVENTLOG, "EVENTLOG"}},
                          CConfiguration::ROLLINGFILE,
                          "UNKNOWN"};

const Keywords signatureMode{
    {{CSignatureModeDescriptor::IGNORED, "IGNORED"},
     {CSignatureModeDescriptor::SMIME_DETACHED, "SMIME_DETACHED"},
     {CSignatureModeDescriptor::SMIME_EMBEDDED, "SMIME_EMBEDDED"},
     {CSignatureModeDescriptor::PDF_SIG, "PDF_SIG"},
     {CSignatureModeDescriptor::PDF_TIMESTAMP_SIG, "PDF_TIMESTAMP_SIG"},
     {CSignatureModeDescriptor::PDF_VISIBLE_SIG, "PDF_VISIBLE_SIG"},
     {CSignatureModeDescriptor::PDF_VISIBLE_TIMESTAMP_SIG, "PDF_VISIBLE_TIMESTAMP_SIG"},
     {CSignatureModeDescriptor::XML_DETACHED, "XML_DETACHED"},
     {CSignatureModeDescriptor::XML_ENVELOPED, "XML_ENVELOPED"},
     {CSignatureModeDescriptor::XML_ENVELOPING, "XML_ENVELOPING"},
     {CSignatureModeDescriptor::CONVERT_IMAGE, "CONVERT_IMAGE"},
     {CSignatureModeDescriptor::CONVERT_XML, "CONVERT_XML"},
     {CSignatureModeDescriptor::SMIME_TIMESTAMP, "SMIME_TIMESTAMP"},
     {CSignatureModeDescriptor::MOVE, "MOVE"},
     {CSignatureModeDescriptor::COPY, "COPY"},
     {CSignatureModeDescriptor::TIFF_EMBEDDED, "TIFF_EMBEDDED"},
     {CSignatureModeDescriptor::TIFF_EMBEDDED_TIMESTAMP, "TIFF_EMBEDDED_TIMESTAMP"},
     {CSignatureModeDescriptor::DIGEST_PKCS1, "DIGEST_PKCS1"},
     {CSignatureModeDescriptor::BINARY_MODE, "BINARY_MODE"}},
    CSignatureModeDescriptor::IGNORED,
    "UNKNOWN"};

const Keywords caCertificates{{{CPDFSignatureAttributes::NONE, "NONE"},
                               {CPDFSignatureAttributes::ALWAYS, "ALWAYS"},
                               {CPDFSignatureAttributes::AES, "AES"},
                               {CPDFSignatureAttributes::QES, "QES"}},
                              CPDFSignatureAttributes::NONE,
                              "NONE"};

const Keywords anchor{{{CSignaturePosition::REL_BOTTOM_LEFT, "REL_BOTTOM_LEFT"},
                       {CSignaturePosition::ABS_TOP_LEFT, "ABS_TOP_LEFT"},
                       {CSignaturePosition::ABS_BOTTOM_LEFT, "ABS_BOTTOM_LEFT"},
                       {CSignaturePosition::ABS_TOP_RIGHT, "ABS_TOP_RIGHT"},
                       {CSignaturePosition::ABS_BOTTOM_RIGHT, "ABS_BOTTOM_RIGHT"}},
                      CSignaturePosition::ABS_TOP_RIGHT,
                      "UNKNOWN"};

const Keywords pagePosition{{{CSignaturePosition::FIRST_PAGE, "FIRST_PAGE"},
                             {CSignaturePosition::LAST_PAGE, "LAST_PAGE"},
                             {CSignaturePosition::N_PAGE, "N_PAGE"}},
                            CSignaturePosition::FIRST_PAGE,
                            "UNKNOWN"};

const Keywords remoteConnector{{{CRemoteSignDescriptor::SIGNME, "SIGNME"},
                                {CRemoteSignDescriptor::SWISSCOM, "SWISSCOM"},
                                {CRemoteSignDescriptor::VLSIGN, "VLSIGN"}},
                               CRemoteSignDescriptor::SIGNME,
                               "SIGNME"};

const Keywords remoteSignature{{{CRemoteSignDescriptor::CERTSELECTED, "CERTSELECTED"},
                                {CRemoteSignDescriptor::BASE, "BASE"},
                                {CRemoteSignDescriptor::ADVANCED, "ADVANCED"},
                                {CRemoteSignDescriptor::QUALIFIED, "QUALIFIED"}},
                               CRemoteSignDescriptor::CERTSELECTED,
                               "CERTSELECTED"};

}

}
