#include "pdf/PdfDss.h"

#include <algorithm>
#include <array>

#include "der/MessageDigest.h"
#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/PdfUpdate.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.c_pdf_dss");

// The three kinds of material, and where the store lists them: for the document and for each signature.
struct Kind {
    std::string pdf_dss_struct::*base64;
    std::string_view documentKey;
    std::string_view signatureKey;
};
constexpr std::array kinds{Kind{&pdf_dss_struct::certificate, "/Certs", "/Cert"},
                           Kind{&pdf_dss_struct::ocspResponse, "/OCSPs", "/OCSP"},
                           Kind{&pdf_dss_struct::crl, "/CRLs", "/CRL"}};

using References = std::vector<int>;  // object numbers
using Material = std::array<References, kinds.size()>;

bool isEmpty(const Material& material) {
    return std::ranges::all_of(material, &References::empty);
}

class Store {
public:
    explicit Store(CPdf& pdf) : m_pdf(pdf), m_update(pdf) {}

    int Extend(std::span<const pdf_dss_struct> entries);

private:
    int Open(const std::vector<std::string>& signatureKeys);
    std::string List(const CPdfObj& dictionary, std::string_view key) const;
    void AddToList(CPdfObj& dictionary, std::string_view key, const References& added);
    void AddToSignature(const std::string& key, const Material& added);
    // Updates have CR LF, but the store ends its lines as the document does.
    void AdaptLineEnds(CPdfObj& obj) const {
        obj.SetContent(CTokHelp::replaceAll(obj.GetContent(), "\r\n", m_pdf.the_line_end()));
    }

    CPdf& m_pdf;
    CPdfUpdate m_update;
    CPdfObj* m_dss = nullptr;
    CPdfObj* m_vri = nullptr;  // a dictionary with an entry for each signature
};

// A signature is known by the digest of everything that its /Contents holds, padding included.
std::vector<std::string> signatureKeys(CPdf& pdf) {
    std::vector<std::string> keys;
    for (int i = 0; i < pdf.PdfGetNumSignatures(); ++i) {
        std::string digits;
        pdf.GetSignatureField(i, CPdf::CONTENTS, digits);
        const std::string contents = CPdfHelper::StringToHex(digits);
        keys.push_back("/" + hexDigest(HashNumber::sha1, platform::bytesOf(contents)));
        logger.debug("signature ", i, " has the key ", keys.back());
    }
    return keys;
}

// Finds the store, or makes what is missing.
int Store::Open(const std::vector<std::string>& signatureKeys) {
    CPdfObj& catalog = m_update.Catalog();
    const auto entry = catalog.ReadDictionaryEntry("/DSS");
    m_dss = entry ? m_pdf.GetReferencedObj(entry->value) : nullptr;
    if (!m_dss) {
        const std::string text = m_pdf.ReadValue(&catalog, "/DSS", CPdf::AnyGeneration);
        m_dss = &m_update.AddObject(text.starts_with("<<") ? std::string_view(text) : "<<\r\n>>");
        m_update.SetEntry(catalog, "/DSS", concat(m_dss->GetObjNum(), " 0 R"));
        m_update.Change(catalog);
    }
    m_update.Change(*m_dss);

    if (const auto vri = m_dss->ReadDictionaryEntry("/VRI")) {
        m_vri = m_pdf.GetReferencedObj(vri->value);
        const std::string text = m_pdf.ReadValue(m_dss, "/VRI", CPdf::AnyGeneration);
        if (!m_vri && text.starts_with("<<")) {
            m_vri = &m_update.AddObject(text);
            m_update.SetEntry(*m_dss, "/VRI", concat(m_vri->GetObjNum(), " 0 R"));
        }
        if (!m_vri) return PdfError::badStore;
        m_update.Change(*m_vri);
        return 0;
    }
    m_vri = &m_update.AddObject("<<\r\n>>");
    m_update.SetEntry(*m_dss, "/VRI", concat(m_vri->GetObjNum(), " 0 R"));
    // What the document has belongs to its first signature.
    Material present;
    for (size_t kind = 0; kind < kinds.size(); ++kind) {
        for (const auto& id : numbers::references(List(*m_dss, kinds[kind].documentKey))) {
            present[kind].push_back(id.objNum);
        }
    }
    if (!isEmpty(present) && !signatureKeys.empty()) AddToSignature(signatureKeys[0], present);
    return 0;
}

// The array of an entry, which may be an object of its own, or name one item without brackets.
std::string Store::List(const CPdfObj& dictionary, std::string_view key) const {
    const auto entry = dictionary.ReadDictionaryEntry(key);
    if (!entry) return "[]";
    std::string list = m_pdf.Resolve(entry->value, CPdf::AnyGeneration);
    return list.starts_with('[') ? list : concat("[", entry->value, "]");
}

void Store::AddToList(CPdfObj& dictionary, std::string_view key, const References& added) {
    const std::string list = List(dictionary, key);
    m_update.SetEntry(dictionary, key, added.empty() ? list : CPdfUpdate::AppendToRefArray(list, added));
}

void Store::AddToSignature(const std::string& key, const Material& added) {
    const auto entry = m_vri->ReadDictionaryEntry(key);
    CPdfObj* object = entry ? m_pdf.GetReferencedObj(entry->value) : nullptr;
    CPdfObj direct;
    if (object) {
        m_update.Change(*object);
    } else {
        direct.SetContent(entry ? m_pdf.Resolve(entry->value, CPdf::AnyGeneration) : "<<\r\n>>");
        object = &direct;
    }
    for (size_t kind = 0; kind < kinds.size(); ++kind) {
        AddToList(*object, kinds[kind].signatureKey, added[kind]);
    }
    if (object == &direct) m_update.SetEntry(*m_vri, key, direct.GetContent());
}

int Store::Extend(std::span<const pdf_dss_struct> entries) {
    const auto keys = signatureKeys(m_pdf);
    if (const int error = Open(keys)) return error;

    const int last = std::max(0, static_cast<int>(keys.size()) - 1);
    Material all;
    for (int signature = 0; signature < std::ssize(keys); ++signature) {
        Material added;
        for (const auto& entry : entries) {
            if ((entry.signatureIndex == -1 ? last : entry.signatureIndex) != signature) continue;
            for (size_t kind = 0; kind < kinds.size(); ++kind) {
                const std::string data = base64_decode(entry.*kinds[kind].base64);
                if (data.empty()) continue;
                CPdfObj& stream = m_update.AddObject(concat("<<\r\n/Length ", data.size(), "\r\n>>"));
                AdaptLineEnds(stream);
                stream.AddStream(data);
                added[kind].push_back(stream.GetObjNum());
                all[kind].push_back(stream.GetObjNum());
            }
        }
        if (!isEmpty(added)) AddToSignature(keys[signature], added);
    }
    for (size_t kind = 0; kind < kinds.size(); ++kind) AddToList(*m_dss, kinds[kind].documentKey, all[kind]);
    AdaptLineEnds(*m_dss);
    AdaptLineEnds(*m_vri);
    m_update.Write(false);
    return 0;
}
}

int c_pdf_dss::append_dss(const std::string& inputPath, const std::string& outputPath,
                          std::span<const pdf_dss_struct> entries, bool overwrite) {
    platform::LogScope scope(logger, "c_pdf_dss::append_dss");
    if (inputPath.empty()) return scope.result(PdfError::noInputPath);
    if (outputPath.empty()) return scope.result(PdfError::noOutputPath);
    if (!platform::isReadable(inputPath)) return scope.result(PdfError::unreadableInput);
    if (!overwrite && platform::isReadable(outputPath)) return scope.result(PdfError::outputExists);

    CPdf pdf;
    int error = pdf.Open(inputPath);
    if (!error) error = Store(pdf).Extend(entries);
    if (error) return scope.result(error);

    platform::PendingFile file(outputPath);
    file.write(pdf.GetContent());
    file.write(pdf.GetByteStream());
    return scope.result((overwrite ? file.commit() : file.commitNew()) ? 0 : PdfError::outputNotWritten);
}
