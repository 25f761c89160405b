// Where the signing key lies, and which certificate is used.
#include <algorithm>
#include <chrono>
#include <set>
#include <thread>

#include "apiext/src/AlgoSuitabilityChecker.h"
#include "apiext/src/HashAlgorithm.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/SmartcardModule.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/ReaderConfig.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/core/RemoteSignAccount.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Activity.h"
#include "platform/Certificates.h"
#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/OwnPlaces.h"

using cordelapi::core::CCertRaw;
using cordelapi::core::CSignatureProvider;
using cordelapi::core::CSmartcardModule;
using cordelapi::text::utf8;
using Quillmark::Configuration::CConfiguration;

namespace {

const platform::Logger logger("Quillmark.QuillmarkCore");

// An empty name counts as a missing file, so a setting that was never made can be passed in as it
// is.
bool Exists(const wxString& file) {
    return !file.empty() && platform::fileFacts(cordelapi::text::path(file)).has_value();
}

// The invalid date asserts when formatted.
wxString DateText(const wxDateTime& date) {
    return date.IsValid() ? date.Format("%d.%m.%Y") : wxString("?");
}

// One row for each search strategy: the message that announces it, whether a second fitting
// certificate is an error, and whether a qualified one is demanded (1), ruled out (0) or of no
// concern (-1).
struct SearchRule {
    unsigned announcement;
    bool single;    // the only one that fits, else the first
    int qualified;  // -1: either
};

// The rows are found by their distance from VALID_SINGLE_CERT, so they must keep the order of the
// strategies in CConfiguration. VALID_SINGLE_CERT + 3, for example, gives the fourth row,
// SearchFirst. A strategy outside the table gives null.
const SearchRule* FindRule(int strategy) {
    static constexpr SearchRule rules[] = {
        {msg::SearchSingle, true, -1},         {msg::SearchSingleAdvanced, true, 0},
        {msg::SearchSingleQualified, true, 1}, {msg::SearchFirst, false, -1},
        {msg::SearchFirstAdvanced, false, 0},  {msg::SearchFirstQualified, false, 1}};
    const int index = strategy - CConfiguration::VALID_SINGLE_CERT;
    return index >= 0 && index < int(std::size(rules)) ? &rules[index] : nullptr;
}

// Nobody accepts signatures by certificates for encryption, which often lie beside those for signatures.
bool Fits(const CCertRaw& cert, const SearchRule& rule) {
    // The period of validity is not looked at here. SearchAutoStartCert tests it separately,
    // because it also needs to find certificates that fit but are not valid yet.
    const auto facts = platform::certFacts(cert.der());
    return !cert.isCaCert() && facts && facts->signer &&
           (rule.qualified < 0 || cert.isQualified() == bool(rule.qualified));
}

// What isn't only time-stamped isn't signed at all. Converted images count as PDF files.
bool NeedsNoCertificate(const CSignatureModeDescriptor& modes) {
    using Mode = CSignatureModeDescriptor;
    const int kinds[] = {modes.GetPDFMode(), modes.GetImageMode(), modes.GetXMLMode(), modes.GetBinaryMode(),
                         modes.GetDigestMode()};
    const std::set<int> keyless{Mode::SMIME_TIMESTAMP, Mode::IGNORED,    Mode::MOVE, Mode::COPY,
                                Mode::CONVERT_IMAGE,   Mode::BINARY_MODE};
    // Both halves are needed. PDF time-stamped and the rest IGNORED gives true; all five IGNORED
    // gives false, since nothing is time-stamped; a single kind outside the keyless set gives
    // false as well.
    return std::ranges::count(kinds, Mode::SMIME_TIMESTAMP) > 0 &&
           std::ranges::all_of(kinds, [&](int mode) { return keyless.contains(mode); });
}

// Many who only want time stamps leave the other kinds of files as they are delivered.
bool CanDoWithoutCertificate(const CSignatureModeDescriptor& modes) {
    // Weaker than NeedsNoCertificate: other kinds may still be set to be signed. AutostartLocal
    // therefore asks this only together with an empty certificate store.
    return modes.GetPDFMode() == CSignatureModeDescriptor::SMIME_TIMESTAMP ||
           modes.GetBinaryMode() == CSignatureModeDescriptor::SMIME_TIMESTAMP;
}

// A key that can't be read is still meant to sign.
bool IsStoreEmpty() {
    const platform::Path signers = platform::storeRoot() / "MY";
    std::error_code error;
    const std::filesystem::directory_iterator opened(signers, error);
    // A folder that doesn't exist is an empty store. With any other error, such as a lack of
    // rights, the answer is no, so that the server doesn't go over to time stamps alone while
    // there may be keys.
    return error ? error == std::errc::no_such_file_or_directory
                 : platform::listFolder(signers, platform::Listing::all).empty();
}

}

// Runs once more from WaitForCard when a card turns up after a failed attempt. The lock keeps two
// threads from setting up the provider at the same time, and m_hasKeySource keeps the result for
// AutostartLocal.
bool QuillmarkCore::InitCSP() {
    const std::lock_guard lock(m_keySource);
    CSmartcardModule::SetLogLevel(0);
    const auto config = GetConfig();
    // Without the OpenSSL mode, the configured key source isn't consulted at all, and the
    // certificate store is used.
    m_hasKeySource = InitKeySource(config->isCSPModeWithOpenSSL() ? config->GetCSPMode()
                                                                  : CSignatureProvider::CERTIFICATE_STORE);
    return m_hasKeySource;
}

bool QuillmarkCore::InitKeySource(int wanted) {
    m_provider->SetSignCSPMode(wanted);
    // The mode is read back because the provider may not have taken the wanted one. From here on,
    // m_cspMode says what is really in use.
    m_cspMode = m_provider->GetSignCSPMode();
    if (m_cspMode != wanted) {
        // The provider has fallen back to the certificate store, whose keys nobody has chosen.
        const auto config = GetConfig();
        LogEvent(event::Error, event::SignatureSession,
                 wanted == CSignatureProvider::PKCS12_FILE
                     ? CMsg::Text(msg::BadKeyFileSettings)
                     : CMsg::Format(msg::ReaderNotAssigned, config->GetCSPModuleDescriptor()->GetName()));
        logger.error("this server has no module for the configured <cspmode>");
        return false;
    }
    if (m_cspMode == CSignatureProvider::SMARTCARD_MODULE) return InitSmartcardModule();
    if (m_cspMode == CSignatureProvider::PKCS12_FILE) return InitPKCS12File();
    LogEvent(event::Success, event::SignatureSession, CMsg::Text(msg::KeysInStore));
    return true;
}

bool QuillmarkCore::InitSmartcardModule() {
    const auto config = GetConfig();
    const auto* card = config->GetCSPModuleDescriptor();
    LogEvent(event::Success, event::SignatureSession, CMsg::Text(msg::KeysOnCard));
    CSmartcardModule::InitLogging(card->GetLogfile(), card->GetLogdetail());
    LogEvent(event::Success, event::SignatureSession, CMsg::Format(msg::ReaderUsed, card->GetName()));

    const wxString& file = m_context->GetReaderConfigLocation();
    LogEvent(event::Success, event::SignatureSession, file, CMsg::Format(msg::ReadingReaders, file));
    const auto reader = FindCardReader();
    // A negative id means that there is no usable reader. Returning false leaves m_hasKeySource
    // unset, which makes WaitForCard run InitCSP again once a card is there.
    if (reader.getId() < 0) {
        LogEvent(event::Error, event::SignatureSession, file, CMsg::Format(msg::ReaderNotAssigned, file));
        logger.error("no such card reader: is it connected, and does pcscd run?");
        return false;
    }
    LogEvent(event::Success, event::SignatureSession, file,
             CMsg::Format(msg::ReaderSelected, reader.getAlias(), reader.getId(), reader.getName()));
    m_provider->setSSLReaderID(reader.getId());
    m_provider->setSSLSlotID(card->GetSlotId());
    m_provider->setSSLCertID(card->GetCertId());
    return true;
}

// Reads the reader configuration anew at each call, so that WaitForCard and FindAgain notice a
// reader that was plugged in later. Without a configured name the first entry is taken, otherwise
// the one with that alias.
Quillmark::Configuration::ReaderEntry QuillmarkCore::FindCardReader() const {
    using namespace Quillmark::Configuration;
    const auto config = GetConfig();
    const wxString& alias = config->GetCSPModuleDescriptor()->GetName();
    const ReaderConfig readers(*m_provider, m_context->GetReaderConfigLocation());
    const ReaderEntry* found = alias.empty() ? readers.getReaderForIdx(0) : readers.getReaderForAlias(alias);
    // A copy, because the entry was reached through a local object that ends with this call.
    ReaderEntry reader = found ? *found : ReaderEntry();
    // The number of the device as it is now replaces the one in the entry.
    if (found) reader.setId(readers.findDevice(*found));
    return reader;
}

// The card service may start only when it is first asked, and then it takes a moment to find readers and
// cards.
bool QuillmarkCore::WaitForCard() {
    // Serves only to fetch the description for the log.
    constexpr int noCard = -1418;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    // The reader is looked up again in each round, since its number may not exist before the card
    // service is up. The card is asked for before the clock is looked at, so there is at least one
    // try, and with pauses of 100 ms at most about 50 in the 5 seconds.
    while (!CSmartcardModule::IsSmartCardPresent(FindCardReader().getId())) {
        if (std::chrono::steady_clock::now() > end) {
            LogEvent(event::Error, event::SignatureSession, m_provider->status(noCard).getErrorDescription());
            // Marks the start as still to come. TryToStart takes the mark back before it searches
            // anew, and it is set again here if the card is still missing.
            SetWaiting(true);
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    // The earlier set-up failed, so the provider may lack reader, slot and certificate. The result
    // isn't looked at here, because AutostartLocal tests m_hasKeySource right after this call.
    if (!m_hasKeySource) InitCSP();
    return true;
}

// When a machine starts, its clock may be far behind.
void QuillmarkCore::WaitIfNotYetValid(const CCertRaw& certificate) {
    // An expired certificate also returns here, as its first day is past: waiting would never make
    // it valid. Only one whose first day lies ahead of the clock is worth another try.
    if (certificate.getValidFrom() <= wxDateTime::Now()) return;
    logger.warn("the certificate ", utf8(certificate.getSignerCN()), " is valid from ",
                utf8(certificate.getValidFrom().Format("%d.%m.%Y %H:%M")), " on: is the clock right?");
    SetWaiting(true);
}

bool QuillmarkCore::InitPKCS12File() {
    const auto config = GetConfig();
    const auto* settings = config->GetPKCS12ModuleDescriptor();
    const wxString file = settings->GetFilename();
    platform::keepToOurselves(cordelapi::text::path(file));
    LogEvent(event::Success, event::SignatureSession, CMsg::Text(msg::KeysInFile));
    m_provider->setSoftcertP12File(file);
    m_provider->setSoftcertPassword(settings->GetPassword());
    // Only a warning at this point, as the check below decides whether the file can be opened.
    // AutostartLocal is stricter, and doesn't go on without a password.
    if (settings->GetPassword().empty())
        LogEvent(event::Warning, event::SignatureSession, file, CMsg::Text(msg::KeyFilePasswordEmpty));
    // The check takes no arguments and works with what the provider holds, so the file and the
    // password must have been set before.
    if (const auto status = m_provider->CheckP12File(); !status.wasSuccesful()) {
        LogEvent(event::Error, event::SignatureSession, file,
                 CMsg::Text(msg::BadKeyFileSettings) + " " + status.getErrorDescription());
        return false;
    }
    LogEvent(event::Success, event::SignatureSession, file, CMsg::Text(msg::KeyFileUsable));
    return true;
}

std::vector<std::unique_ptr<CCertRaw>> QuillmarkCore::GetCertificates() const {
    return m_provider->GetCertificates(false);
}

// Gives the certificate to sign with, or null. It is looked for either by its serial number or by
// a row of the rule table, and is moved out of the local list, so the caller owns it. The reason
// for a failure is logged here; only an unknown strategy gives null without a word.
std::unique_ptr<CCertRaw> QuillmarkCore::SearchAutoStartCert(int strategy) {
    auto certificates = GetCertificates();
    // Another program may have the card just now.
    if (certificates.empty() && m_provider->GetSignCSPMode() == CSignatureProvider::SMARTCARD_MODULE)
        SetWaiting(true);
    // Logs and yields a null pointer, so that each way out below is a single return.
    const auto fail = [&](const wxString& message) {
        LogEvent(event::Error, event::SignatureSession, message);
        return nullptr;
    };

    if (strategy == CConfiguration::CERT_SERIALNUMBER) {
        const wxString serial = GetConfig()->GetAutostartCertificate();
        LogEvent(event::Info, event::SignatureSession, CMsg::Format(msg::SearchBySerialNumber, serial));
        for (auto& cert : certificates) {
            // Upper and lower case count as the same, so 0a1f finds 0A1F. The first certificate
            // with this number decides: if it isn't valid, the search ends there.
            if (!cert->getSerialNum().IsSameAs(serial, false)) continue;
            if (cert->isValid()) return std::move(cert);
            WaitIfNotYetValid(*cert);
            return fail(CMsg::Format(msg::AutostartCertificateInvalid, serial));
        }
        return fail(CMsg::Format(msg::AutostartCertificateMissing, serial));
    }

    const SearchRule* rule = FindRule(strategy);
    if (!rule) return nullptr;
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(rule->announcement));
    // With a key file, the first certificate stands for the file. When it has expired, the message
    // names its serial number, which says more than the general one at the end.
    if (m_provider->GetSignCSPMode() == CSignatureProvider::PKCS12_FILE && !certificates.empty() &&
        certificates[0]->isExpired()) {
        WaitIfNotYetValid(*certificates[0]);
        return fail(CMsg::Format(msg::AutostartCertificateInvalid, certificates[0]->getSerialNum()));
    }
    std::unique_ptr<CCertRaw> found;
    for (auto& cert : certificates) {
        if (!cert->isValid() || !Fits(*cert, *rule)) continue;
        // Reached only when the rule wants a single one, as otherwise the loop has ended with the
        // first find. With two fitting certificates, SearchSingle stores the first, comes here
        // with the second and fails, while SearchFirst returns the first.
        if (found) {
            logger.error(
                "several certificates are valid: <searchstrategy>CERT_SERIALNUMBER and <certificate> "
                "select one");
            return fail(CMsg::Text(msg::NoValidAutostartCertificate));
        }
        found = std::move(cert);
        if (!rule->single) break;
    }
    if (found) return found;
    // Nothing was moved out of the list, since nothing was found, so all entries can still be
    // read. One that fits but isn't valid yet makes the server wait for its day instead of giving
    // up.
    for (const auto& cert : certificates)
        if (Fits(*cert, *rule)) WaitIfNotYetValid(*cert);
    const bool fromStore = m_provider->GetSignCSPMode() == CSignatureProvider::CERTIFICATE_STORE;
    logger.error("none of the ", certificates.size(), " certificates ",
                 fromStore ? "in " + (platform::storeRoot() / "MY").string() : "beside the configured key",
                 " is valid now, for signatures, and of the kind asked for");
    return fail(CMsg::Text(msg::NoValidAutostartCertificate));
}

void QuillmarkCore::DoAutostart() {
    if (GetConfig()->GetRemoteSignDescriptor()->IsActivated())
        AutostartRemote();
    else
        AutostartLocal();
}

// Sets and clears the mark around TryToStart, so that none of the early returns there has to take
// care of it.
void QuillmarkCore::TryAgain() {
    const platform::Activity atWork(platform::Activity::work);
    m_control.SetTrying(true);
    TryToStart();
    m_control.SetTrying(false);
}

// Continues from what is already known. A remote service without a certificate is asked again; a
// selected local certificate must be found again with its key; with neither a certificate nor time
// stamps, the local search begins anew. In the remaining cases, such as time stamps alone, the
// server starts at once.
void QuillmarkCore::TryToStart() {
    // Remembered before the slow search. If the server is started or stopped in the meantime, the
    // turn is another one, and this attempt must not interfere.
    const unsigned turn = m_control.GetTurn();
    // A signing service that was away has not told of its certificates yet.
    if (m_useRemoteSign && !GetRemoteSignCertInfo()) return AutostartRemote();
    if (auto selected = GetCertificate()) {
        const std::shared_ptr<const CCertRaw> found = FindAgain(*selected);
        if (m_control.IsOvertaken(turn)) return;
        // A renewed one takes its place, but another card is not to get the PIN.
        if (!found && m_provider->GetSignCSPMode() != CSignatureProvider::SMARTCARD_MODULE)
            return AutostartLocal();
        if (!found) return;
        // Swaps only while m_certificate still holds the pointer read above. Otherwise the
        // operator's choice stays, and the start below goes on with that one.
        m_certificate.compare_exchange_strong(selected, found);  // an operator may have selected another
    } else if (!m_timestampInstance && !m_useRemoteSign) {
        SetWaiting(false);  // for the card, or for the certificate to become valid; unless that goes on
        return AutostartLocal();
    }
    StartByItself(true);
}

std::unique_ptr<CCertRaw> QuillmarkCore::FindAgain(const CCertRaw& certificate) const {
    // The reader may have another number since it was last plugged in, so the provider must be
    // told before it lists the certificates.
    if (m_provider->GetSignCSPMode() == CSignatureProvider::SMARTCARD_MODULE)
        m_provider->setSSLReaderID(FindCardReader().getId());
    // The whole encoded certificate is compared. A renewed one with the same name and key is
    // therefore another one, and gives null.
    for (auto& found : GetCertificates())
        if (std::ranges::equal(found->der(), certificate.der())) return std::move(found);
    logger.error("the key of ", utf8(certificate.getSignerCN()), " is not there");
    return nullptr;
}

// Goes from the cheapest question to the dearest: whether a certificate is needed at all, whether
// the key source is ready, which certificate fits, and whether the operator agrees. Each step that
// fails returns without a start, and only the end selects a certificate.
void QuillmarkCore::AutostartLocal() {
    // The turn and the selection are kept for the comparison at the end, because waiting for the
    // card and asking the operator both take time.
    const unsigned turn = m_control.GetTurn();
    const auto selected = GetCertificate();
    const auto config = GetConfig();
    const auto* modes = config->GetSignatureMode();
    const auto hasNone = [this] {  // cards and key files may come late
        return m_provider->GetSignCSPMode() == CSignatureProvider::CERTIFICATE_STORE && IsStoreEmpty();
    };
    // Returns in either case: if this is no time stamp instance, nothing starts, and no
    // certificate is searched for.
    if (NeedsNoCertificate(*modes)) {
        if (m_timestampInstance) StartByItself(false);
        return;
    }
    // The store is looked at last, so the disk is read only when the settings allow a server
    // without certificate.
    if (m_timestampInstance && CanDoWithoutCertificate(*modes) && hasNone()) {
        logger.warn("there is no certificate: this server makes time stamps, and signs nothing");
        StartByItself(false);
        return;
    }

    // Cleared before the search, so that TryToStart after a failure searches again instead of
    // starting with time stamps alone.
    m_timestampInstance = false;
    if (m_provider->GetSignCSPMode() == CSignatureProvider::PKCS12_FILE) {
        const wxString file = m_provider->getSoftcertP12File();
        // The first problem wins: a missing password is reported only when the file is named and
        // exists. 0 stands for no problem, so none of these messages may have that number.
        const unsigned problem = file.empty()                                ? msg::NoKeyFileNamed
                                 : !Exists(file)                             ? msg::KeyFileMissing
                                 : m_provider->getSoftcertPassword().empty() ? msg::KeyFilePasswordEmpty
                                                                             : 0;
        if (problem) {
            LogEvent(event::Error, event::SignatureSession, file, CMsg::Text(problem));
            return;
        }
    }
    // Must come before the test of m_hasKeySource, because waiting for the card may set up the key
    // source after all.
    if (m_provider->GetSignCSPMode() == CSignatureProvider::SMARTCARD_MODULE && !WaitForCard()) return;
    if (!m_hasKeySource) {  // the provider would offer the keys of another one
        LogEvent(event::Error, event::SignatureSession, CMsg::Text(msg::CertificateUnusable));
        return;
    }
    const std::shared_ptr<const CCertRaw> cert =
        SearchAutoStartCert(config->GetAutostartCertificateSearchStrategy());
    if (!cert) return;

    LogEvent(event::Success, event::SignatureSession,
             CMsg::Format(msg::AutostartCertificate, cert->getDisplayname(), cert->getSerialNum()));
    // The question needs both the setting and a view. A server without a view goes on unasked.
    if (config->IsAutostartHint() && m_view && !m_view->ConfirmAutostartCert(*cert)) {
        LogEvent(event::Warning, event::SignatureSession, CMsg::Text(msg::AutostartCancelled));
        return;
    }
    // Pointers are compared, not contents. If nothing was selected at the beginning and the
    // operator picked a certificate during the search, the two differ, and that choice stands.
    if (m_control.IsOvertaken(turn) || GetCertificate() != selected) return;
    SelectCertificate(cert);
    StartByItself(true);
}

void QuillmarkCore::AutostartRemote() {
    const unsigned turn = m_control.GetTurn();
    const auto selected = GetRemoteSignCertInfo();
    const auto config = GetConfig();
    const auto* settings = config->GetRemoteSignDescriptor();
    m_timestampInstance = false;

    // Services that know the signer from the task need neither account nor certificate.
    const bool noSelection = remotesign::IsSignerNamedByTask(*config) ||
                             settings->GetConnectorType() == CRemoteSignDescriptor::SWISSCOM;
    // An empty login is not the same as none. Where nobody selects, the service is asked with
    // empty fields; without a configured account there is no login, and it isn't asked at all.
    const auto login = noSelection ? CRemoteSignLogin() : remotesign::ConfiguredLogin(*settings);
    const auto offer = login ? remotesign::AskService(*this, *login, !noSelection) : std::nullopt;
    // Tested before the waiting mark is touched, so that a late answer doesn't change the state of
    // a newer turn.
    if (m_control.IsOvertaken(turn) || GetRemoteSignCertInfo() != selected) return;
    // Only silence is worth another try. A service that answers, even with an error, takes the
    // mark back.
    m_control.SetWaiting(offer && offer->isAway);
    // Comes before the test of the offer, which is empty without a login too: the log would
    // otherwise blame the connector.
    if (!login) {
        logger.warn("no auto-start: the <account> in <remotesignature> leaves it to the operator to log on");
        return;
    }
    if (!offer) {
        logger.warn("no auto-start: nothing here speaks to a ", utf8(settings->GetConnectorTypeStr()));
        return;
    }

    const wxString wanted = config->GetAutostartCertificate();
    std::shared_ptr<const CRemoteSignCertInfo> cert;
    if (offer->available && noSelection)
        cert = std::make_shared<CRemoteSignCertInfo>(remotesign::AnyCertificate(*settings));
    // Here the setting is compared with the certID, while the local search takes the same setting
    // for a serial number. After an error the list is empty, so the message below reports the
    // certificate as missing.
    for (const CRemoteSignCertInfo& offered : offer->certificates)
        if (offered.certID.IsSameAs(wanted, false)) cert = std::make_shared<CRemoteSignCertInfo>(offered);
    if (!cert) {
        LogEvent(event::Error, event::SignatureSession,
                 CMsg::Format(msg::AutostartCertificateMissing, wanted));
        return;
    }

    // Unlike in AutostartLocal, the certificate and the login are stored before the operator is
    // asked. If the answer is no, they stay selected, and only the start is left out.
    SetRemoteSignCertInfo(cert);
    SetRemoteSignLogin(std::make_shared<CRemoteSignLogin>(*login));
    LogEvent(event::Success, event::SignatureSession,
             noSelection ? CMsg::Text(msg::NoAutostartCertificate)
                         : CMsg::Format(msg::AutostartCertificate, cert->subject, cert->serialnum));
    if (!noSelection && config->IsAutostartHint() && m_view && !m_view->ConfirmAutostartRemoteCert(*cert))
        LogEvent(event::Warning, event::SignatureSession, CMsg::Text(msg::AutostartCancelled));
    else if (!m_control.IsOvertaken(turn))
        StartByItself(false);
}

// Null takes the selection back and logs nothing more.
void QuillmarkCore::SelectCertificate(std::shared_ptr<const CCertRaw> cert) {
    m_certificate = cert;
    if (!cert) return;
    LogEvent(event::Success, event::SignatureSession,
             CMsg::Format(msg::CertificateSelected, cert->getSignerCN(), cert->getSerialNum()));
    // Only a warning: an operator may select such a certificate, whereas the automatic search
    // passes over it in Fits.
    if (const auto facts = platform::certFacts(cert->der()); !facts || !facts->signer)
        logger.warn("the certificate ", utf8(cert->getSignerCN()),
                    " is not for signatures: whoever checks them will refuse them");
    LogDigestAlgoInfos(cert->isQualified(), cert->isEU_QCT_eSign(), cert->isEU_QCT_eSeal());
}

void QuillmarkCore::SetRemoteSignCertInfo(std::shared_ptr<const CRemoteSignCertInfo> info) {
    m_remoteSignCert = info;
    if (!info) return;
    // When the tasks name their signer, there is no certificate to tell of. The lines about the
    // hash follow all the same.
    if (!remotesign::IsSignerNamedByTask(*GetConfig()))
        LogEvent(event::Success, event::SignatureSession,
                 CMsg::Format(msg::CertificateSelected, info->subject, info->serialnum));
    // Nothing is known here about seal or signature, so a qualified one is logged with the general
    // message.
    LogDigestAlgoInfos(info->IsQualified(), false, false);
}

void QuillmarkCore::LogDigestAlgoInfos(bool qualified, bool signatureCert, bool sealCert) {
    const int hash = GetConfig()->GetDigestAlgo();
    if (qualified) {
        // The two flags count only for qualified certificates, and the seal wins if both are set.
        LogEvent(event::Info, event::SignatureSession,
                 CMsg::Text(sealCert        ? msg::ModeQualifiedSeal
                            : signatureCert ? msg::ModeQualifiedSignature
                                            : msg::ModeQualifiedCertificate));
        // Only logged: the selection stands, and the configured hash remains in use.
        if (hash == CConfiguration::SHA1)
            LogEvent(event::Error, event::SignatureSession, CMsg::Text(msg::HashTooWeak));
    } else {
        LogEvent(event::Success, event::SignatureSession, CMsg::Text(msg::ModeAdvancedCertificate));
    }

    const auto& algorithm = cordelapi::core::hashAlgorithm(hash);
    const AlgoSuitabilityChecker checker(m_suitability.get());
    const AlgoSuitabilityInfo info = checker.getDigestAlgoSuitabilityInfo(algorithm.number);
    // An end that isn't known shows as a question mark. With a catalogue, its name follows in
    // brackets, as in "31.12.2027 (name)".
    wxString end = info.noEnd ? wxString("Ende der Zeit") : DateText(info.end);
    if (info.fromCatalogue) end += " (" + checker.getSuitabilityModelName() + ")";
    LogEvent(event::Success, event::SignatureSession,
             CMsg::Format(msg::HashUsed, info.name.empty() ? wxString(algorithm.name) : info.name, end));
}

// For monitors that warn before the certificate runs out.
void QuillmarkCore::writeSignCertInfoFile(const wxDateTime& validTo) {
    const wxString file = GetConfig()->GetSignCertInfoFile();
    if (file.empty()) return;
    // The file holds nothing but the date, such as 31.12.2027, or a question mark if it is
    // invalid. The mode lets other accounts read it, under which a monitor may run.
    platform::writeFile(cordelapi::text::path(file), platform::bytesOf(utf8(DateText(validTo))), 0644);
}
