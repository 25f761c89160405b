#include "core/src/remotesign/GatewayReply.h"

#include <wx/xml/xml.h>

#include "apiext/src/Base64Coder.h"
#include "apiext/src/XMLFile.h"
#include "core/src/config/Numbers.h"

namespace {

wxString TextOf(const wxXmlNode& element) {
    return element.GetNodeContent();
}

// A signature that lacks its end would be no signature, so a value may be broken into lines.
platform::Bytes BytesOf(const wxXmlNode& element) {
    wxString text;
    for (const wxUniChar c : TextOf(element))
        if (!wxString(" \t\r\n").Contains(c)) text += c;
    while (text.length() % 4 != 0) text += '=';  // some leave out the fill characters
    return cordelapi::core::Base64Coder::decodeBase64(text).value_or(platform::Bytes());
}

// Days come first where there are points.
wxDateTime DateOf(const wxXmlNode& element) {
    const wxString text = TextOf(element);
    wxDateTime date;
    wxString::const_iterator end;
    for (const char* format : {"%Y-%m-%dT%H:%M:%S", "%d.%m.%Y %H:%M:%S", "%d.%m.%Y"})
        if (date.ParseFormat(text, format, &end))
            return end != text.end() && *end == 'Z' ? date.FromTimezone(wxDateTime::UTC) : date;
    return date.ParseDateTime(text, &end) ? date : wxDateTime();
}

template <class Record>
using Words = std::vector<GatewayWord<Record>>;

template <class Record>
GatewayWord<Record> Text(const char* name, wxString Record::*field) {
    return {name, [field](Record& record, const wxXmlNode& element) { record.*field = TextOf(element); }};
}
template <class Record>
GatewayWord<Record> Flag(const char* name, bool Record::*field) {
    return {name, [field](Record& record, const wxXmlNode& element) {
                record.*field = TextOf(element).IsSameAs("true", false);
            }};
}
template <class Record>
GatewayWord<Record> Number(const char* name, int Record::*field) {
    return {name, [field](Record& record, const wxXmlNode& element) {
                record.*field = Quillmark::Configuration::LeadingNumber(TextOf(element));
            }};
}
template <class Record>
GatewayWord<Record> Date(const char* name, wxDateTime Record::*field) {
    return {name, [field](Record& record, const wxXmlNode& element) { record.*field = DateOf(element); }};
}
template <class Record>
GatewayWord<Record> Bytes(const char* name, platform::Bytes Record::*field) {
    return {name, [field](Record& record, const wxXmlNode& element) { record.*field = BytesOf(element); }};
}
template <class Record>
GatewayWord<Record> State(const char* name, int Record::*field) {
    return {name, [field](Record& record, const wxXmlNode& element) {
                record.*field = CRemoteSignProcessState::decode(TextOf(element));
            }};
}

template <class Record>
const GatewayWord<Record>* Find(const Words<Record>& words, const wxString& name) {
    for (const auto& word : words)
        if (name.IsSameAs(word.name, false)) return &word;
    return nullptr;
}

template <class Record>
void ReadChildren(const wxXmlNode& group, const Words<Record>& words, Record& record) {
    for (const wxXmlNode* child = group.GetChildren(); child; child = child->GetNext())
        if (const auto* word = Find(words, child->GetName())) word->read(record, *child);
}

template <class Record>
GatewayWord<Record> Group(const char* name, Words<Record> words) {
    return {name, [words = std::move(words)](Record& record, const wxXmlNode& element) {
                ReadChildren(element, words, record);
            }};
}

CRemoteSignCertInfo CertificateOf(const wxXmlNode& element) {
    using Cert = CRemoteSignCertInfo;
    static const Words<Cert> words{
        Text("certid", &Cert::certID),
        {"certtype",
         [](Cert& cert, const wxXmlNode& type) {
             cert.certType = CRemoteSignCertType::decode(TextOf(type));
         }},
        Text("serialnum", &Cert::serialnum),
        Text("subject", &Cert::subject),
        Text("issuer", &Cert::issuer),
        Date("validfrom", &Cert::validfrom),
        Date("validto", &Cert::validto),
        Text("subject_co", &Cert::subjectCountry),
        Text("subject_o", &Cert::subjectOrganisation),
        Text("subject_email", &Cert::subjectEmail),
        Text("issuer_co", &Cert::issuerCountry),
        Text("issuer_o", &Cert::issuerOrganisation),
        Text("issuer_email", &Cert::issuerEmail),
        Text("usage", &Cert::usage),
        Text("fingerprint_sha1", &Cert::fingerprintSha1),
        Bytes("rawdata", &Cert::certdata),
        Bytes("ocsprespdata", &Cert::ocspRespdata),
        Bytes("x509crldata", &Cert::x509CRLdata),
    };
    Cert certificate;
    ReadChildren(element, words, certificate);
    return certificate;
}

GatewayWord<GatewayReply> Certificate(const char* name,
                                      std::optional<CRemoteSignCertInfo> CRemoteSignResult::*field) {
    return {name, [field](GatewayReply& reply, const wxXmlNode& element) {
                reply.*field = CertificateOf(element);
            }};
}

// Entries of a list, each an element of this name.
template <class Read>
GatewayWord<GatewayReply> Entries(const char* list, const char* entry, Read read) {
    return Group<GatewayReply>(list, {{entry, read}});
}

using Reply = GatewayReply;

const GatewayWords commonWords{
    Flag<Reply>("success", &Reply::success),
    Number<Reply>("errorcode", &Reply::errorcode),
    Text<Reply>("errormsg", &Reply::errormessage),
    Text<Reply>("resulttype", &Reply::resultType),
    Group<Reply>("signature",
                 {Bytes<Reply>("signdata", &Reply::signdata), Certificate("signcert", &Reply::signcert),
                  Certificate("tscert", &Reply::signerTSCertificate),
                  Certificate("ocspcert", &Reply::signerOCSPCertificate)}),
    Group<Reply>("information", {Text<Reply>("data", &Reply::information)}),
    Entries("certificates", "certificate",
            [](Reply& reply, const wxXmlNode& entry) { reply.certificates.push_back(CertificateOf(entry)); }),
    Text<Reply>("signprocessid", &Reply::signProcessID),
    State<Reply>("signprocessstate", &Reply::signProcessState),
    Text<Reply>("signprocessurl", &Reply::signProcessURL),
    Text<Reply>("usersessionsalt", &Reply::userSessionSalt),
    Text<Reply>("usersessioncontent", &Reply::userSessionContent),
};

CRemoteSignResItem ItemOf(const wxXmlNode& element) {
    using Item = CRemoteSignResItem;
    static const Words<Item> words{
        Flag("itemsuccess", &Item::success),       Number("itemerrorcode", &Item::errorcode),
        Text("itemerrormsg", &Item::errormessage), State("itemprocessstate", &Item::state),
        Bytes("itemsigndata", &Item::signdata),    Text("itemsignfile", &Item::signfile),
    };
    Item item;
    ReadChildren(element, words, item);
    return item;
}

}

const GatewayWords signMeWords{
    Group<Reply>("signature", {Text<Reply>("signfile", &Reply::signfile)}),
    Flag<Reply>("use2faapp", &Reply::use2fapp),
    Flag<Reply>("batchsigningsupported", &Reply::batchSigningSupported),
    Entries("batch", "item",
            [](Reply& reply, const wxXmlNode& entry) { reply.batchItems.push_back(ItemOf(entry)); }),
};

const GatewayWords swisscomWords{
    Text<Reply>("errorminor", &Reply::errorMinor),
    Flag<Reply>("synchronrequest", &Reply::synchronRequest),
    Flag<Reply>("ondemandcertificate", &Reply::onDemandCertificate),
    Group<Reply>("staticcertinfo", {Text<Reply>("sci_subject", &Reply::staticSubject),
                                    Text<Reply>("sci_subject_co", &Reply::staticCountry),
                                    Text<Reply>("sci_subject_email", &Reply::staticEmail)}),
    {"signingtimeoffset",
     [](Reply& reply, const wxXmlNode& element) {
         // Half a number would date signatures wrongly.
         int seconds = 0;
         if (TextOf(element).ToInt(&seconds)) reply.signingTimeOffset = seconds;
     }},
};

bool ReadGatewayReply(std::string_view xml, const char* root, const GatewayWords& dialect, size_t documents,
                      GatewayReply& reply) {
    constexpr size_t octetsOfElement = 1000;  // usually: long ones and short ones
    const auto document =
        cordelapi::core::ParseXml(platform::bytesOf(xml), LargestGatewayReply(documents) / octetsOfElement);
    if (!document || !document->GetRoot()->GetName().IsSameAs(root, false)) return false;
    ReadChildren(*document->GetRoot(), commonWords, reply);
    ReadChildren(*document->GetRoot(), dialect, reply);
    return true;
}
