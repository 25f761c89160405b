/*
 * Turns the events of an XML reader into a filled trusted list. The place says which section the
 * reader is in and the element says whose text comes next; together they pick a table that maps
 * element names to setters. List data goes straight to the list, while a certificate is gathered
 * in an item of its own and handed over at its end tag.
 */
#include "apiext/src/TrustedCertListParser.h"

#include <cstdlib>

#include "apiext/src/Base64Coder.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using List = CTrustedCertList;
using Item = CTrustedCertListItem;

const platform::Logger logger("CordelAPIExt.CTrustedCertListParser");

// Case is ignored for "true", so "TRUE" counts as well; other text, such as "yes", gives false.
bool isTrue(const wxString& text) {
    return text.IsSameAs("true", false) || text == "1";
}

// An element's name and where its text goes.
template <class Target, class Value>
struct Field {
    const char* element;
    void (Target::*set)(Value);
};

const Field<List, wxString> informations[] = {
    {"timestamp", &List::setInfoTimestamp},
    {"hashalgo", &List::setInfoHashAlgo},
    {"countries", &List::setInfoCountries},
    {"filter", &List::setInfoFilter},
};
const Field<List, wxString> signatureTexts[] = {
    {"content", &List::setSignatureContent},
    {"digestalgo", &List::setSignatureDigestAlgo},
};
const Field<List, platform::Bytes> signatureBytes[] = {
    {"digestvalue", &List::setSignatureDigest},
    {"pkcs7data", &List::setSignaturePKCS7Data},
};
const Field<Item, wxString> itemTexts[] = {
    {"subject", &Item::setSubject},
    {"country", &Item::setCountry},
    {"type", &Item::setType},
    {"status", &Item::setStatus},
};
const Field<Item, platform::Bytes> itemBytes[] = {
    {"hash", &Item::setHash},
    {"subjecthash", &Item::setSubjectHash},
};
const Field<Item, bool> itemFlags[] = {
    {"fore_signatures", &Item::setForeSignatures},
    {"fore_seals", &Item::setForeSeals},
    {"rootcaqc", &Item::setRootCaQc},
};

// A name that isn't in the table stores nothing, so callers can try several tables in turn for the
// same text.
template <class Target, class Value, size_t count>
void store(Target& target, const Field<Target, Value> (&fields)[count], const wxString& element,
           const Value& value) {
    for (const auto& field : fields)
        if (element == field.element) (target.*field.set)(value);
}

}

bool CTrustedCertListParser::read(const wxString& file, CTrustedCertList* list, wxString& message) {
    m_list = list;
    message = readElements(file, "qestsl", logger, "trusted certificates file");
    // An empty message from the reader means success. After a failure the list keeps the entries
    // added so far.
    if (!message.empty()) return false;
    message = "Trusted certificate list parsing succeeded";
    return true;
}

void CTrustedCertListParser::startElement(const wxString& name) {
    m_element = name;
    if (name == "informations") {
        m_place = INFORMATIONS;
    } else if (name == "trustedlist") {
        m_place = LIST;
    } else if (name == "signature") {
        m_place = SIGNATURE;
    } else if (name == "certificate" && (m_place == LIST || m_place == CERTIFICATE)) {
        m_place = CERTIFICATE;
        // The item was moved from at the last end tag, and fields missing here must not come from
        // the entry before.
        m_item = {};
    }
}

void CTrustedCertListParser::characters(const wxString& text) {
    switch (m_place) {
        case INFORMATIONS:
            store(*m_list, informations, m_element, text);
            // Text that doesn't start with a number gives 0.
            if (m_element == "certificates") m_list->setInfoCertificates(std::atoi(text.utf8_str()));
            break;
        case SIGNATURE:
            store(*m_list, signatureTexts, m_element, text);
            store(*m_list, signatureBytes, m_element, Base64Coder::decodeBase64byte(text));
            break;
        case CERTIFICATE:
            store(m_item, itemTexts, m_element, text);
            store(m_item, itemBytes, m_element, Base64Coder::decodeBase64byte(text));
            store(m_item, itemFlags, m_element, isTrue(text));
            break;
        default:
            break;
    }
}

void CTrustedCertListParser::endElement(const wxString& name) {
    // Otherwise the white space before the next tag would go to the setter of the element just
    // closed.
    m_element.clear();
    if (m_place == CERTIFICATE && name == "certificate") {
        m_list->addTrustedCert(std::move(m_item));
        // Back in the list, so that the next certificate is accepted.
        m_place = LIST;
    } else if ((m_place == INFORMATIONS && name == "informations") ||
               (m_place == SIGNATURE && name == "signature") ||
               ((m_place == LIST || m_place == CERTIFICATE) && name == "trustedlist")) {
        m_place = NOWHERE;
    }
}

}
