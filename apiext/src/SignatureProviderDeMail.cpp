// Checks of De-Mail messages, alone in a file or in a mailbox.
#include <algorithm>

#include "apiext/src/FileHash.h"
#include "apiext/src/FlatApi.h"
#include "apiext/src/Messages.h"
#include "apiext/src/ProgressMonitor.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "demail/CordelDemail.h"
#include "platform/Log.h"

namespace cordelapi::core {

namespace {

using Error = CVerificationError;
using Settings = CVerificationDescriptor;

// Runs the formal check of the flat API over one message, verifies its signature where the message
// has to be signed, and gathers codes, hashes and headers in one result. A mailbox is first split
// into byte ranges, sorted and numbered, and each range then takes the same path as a message that
// fills a file of its own. The number of a part matters beyond its order, since the progress
// display is set up with number 0. A whole file is marked by -1 for both ends of the range.
const platform::Logger logger("CordelAPIExt.CSignatureProvider");

// What the flat signing API says about the form of a message.
struct FormalCheck {
    // The buffers start zeroed, so texts are empty strings and the hash length is 0 when the check
    // could not be called.
    char version[cordelapi_room::deMailVersion] = {};
    char date[cordelapi_room::deMailText] = {};
    char hashAlgorithm[cordelapi_room::deMailText] = {};
    unsigned char bodyHash[cordelapi_room::deMailHash] = {},
                  calculatedBodyHash[cordelapi_room::deMailHash] = {};
    unsigned char headerHash[cordelapi_room::deMailHash] = {},
                  calculatedHeaderHash[cordelapi_room::deMailHash] = {};
    uint32_t hashLength = 0;
    bool mustBeSigned = false;
    int signatureCode = 0;
    int code = 0;

    FormalCheck(const std::string& file, int64_t begin, int64_t end) {
        const auto check = api().checkDeMailInBoxWithInfos;
        if (!check) {
            // mustBeSigned stays false here, so CheckDeMail looks for no signature and reports
            // this code alone.
            code = CSignatureStatus::NOT_AVAILABLE;
            return;
        }
        code = check(file.c_str(), begin, end, 0, 0, nullptr, version, &mustBeSigned, date, hashAlgorithm,
                     bodyHash, calculatedBodyHash, headerHash, calculatedHeaderHash, &hashLength, nullptr,
                     &signatureCode);
        // The order of these steps counts. If line breaks are found in 0x40000100, the bit 0x100
        // goes first, the remaining 0x40000000 then becomes 0, and a message with a version ends
        // without an error. Without a version the 0 turns into NO_DEMAIL, so that something that
        // is no De-Mail does not pass for a good one.
        if (Error::hasCode(code, Error::DEMAIL_LINE_BREAKS)) code &= ~0x100;
        if (code == 0x40000000) code = 0;
        if (!*version && (code == 0 || Error::hasCode(code, 0x40000000))) code |= Error::NO_DEMAIL;
    }

    // One length serves all four hashes, as the flat API reports only one.
    wxString hex(const unsigned char* hash) const { return hash::CFileHash().bin2Hex(hash, int(hashLength)); }
};

}

std::unique_ptr<CDeMailVerificationResult> CSignatureProvider::CheckDeMail(const CInputDescriptor& input,
                                                                           const Settings& settings,
                                                                           const CMailBoxItem* part,
                                                                           IProgressMonitor* monitor) const {
    const platform::LogScope scope(logger, "CheckDeMail", platform::LogLevel::info);
    const std::string file = text::path(input.getFilename());
    // A part without a range is treated like no part at all: the whole file is checked, and
    // onFinish is called at the end.
    if (part && !part->isRange()) part = nullptr;
    const int64_t begin = part ? part->getPartBegin() : -1, end = part ? part->getPartEnd() : -1;
    const FormalCheck form(file, begin, end);
    int code = form.code;

    const int step = settings.getVerificationStepsStart() + 1;
    if (monitor) {
        // The count is set with the first item only; the further parts of a mailbox have higher
        // indexes and go on within the same count.
        if (settings.getCurrItemIdx() == 0) monitor->setStepCount(settings.getVerificationStepsCount());
        monitor->setStepText(step, I18N::CMsg::getMsgText(I18N::CMsg::CHECKING_INTEGRITY));
        monitor->onStart();
    }

    std::shared_ptr<const CSignatureInfoItem> signature;
    uint32_t signatureCode = uint32_t(form.signatureCode);
    if (form.mustBeSigned) {
        const CSignatureInfo found = CSignatureInfo::ofDeMail(input.getFilename(), part, settings);
        signature = found.getSignature(0);
        // A signature without the certificate of its signer counts as none. DEMAIL_NOT_SIGNED is
        // added only to a code that is 0 or has the bit 0x40000000; other errors of form stay as
        // they are.
        if (!signature || !signature->getSignerCert()) {
            signature = nullptr;
            if (code == 0 || code & 0x40000000) code |= Error::DEMAIL_NOT_SIGNED;
        } else {
            Settings checked = settings;
            // A message with an error of form has its integrity taken out of the check and marked
            // NOT_CHECKED, while the other requested checks of the signature still run. The
            // settings are copied for this, because the caller's are needed unchanged for the
            // report.
            if (code != 0) {
                signatureCode |= Error::NOT_CHECKED;
                checked.setVerificationObject(settings.getVerificationObject() & ~Settings::INTEGRITY);
            }
            // Joined by OR, so that the code from the formal check and NOT_CHECKED survive.
            signatureCode |= uint32_t(checkSignature(*signature, checked, monitor, step));
        }
    }

    auto result =
        std::make_unique<CDeMailVerificationResult>(input, int(signatureCode), code, std::move(signature));
    Settings reported = settings;
    // Without a mandatory signature only the form was looked at, so the result must not claim
    // checks of time or revocation.
    if (!form.mustBeSigned) reported.setVerificationObject(Settings::INTEGRITY);
    attachTo(*result, reported);
    if (part) result->setMailBoxItem(*part);
    result->setDeMailVersion(text::fromBytes(form.version));
    result->setDeMailDate(text::fromBytes(form.date));
    result->setDeMailMustBeSigned(form.mustBeSigned);
    result->setHashAlgo(text::fromBytes(form.hashAlgorithm));
    result->setBodyHash(form.hex(form.bodyHash));
    result->setCalculatedBodyHash(form.hex(form.calculatedBodyHash));
    result->setHeaderHash(form.hex(form.headerHash));
    result->setCalculatedHeaderHash(form.hex(form.calculatedHeaderHash));
    // The headers come from a second reading of the same range; if that yields no message, the
    // result simply has none.
    if (const auto message = CCordelDemail::LoadDeMail(file, begin, end).message) {
        for (const auto& [name, line] : message->getHeaderMap())
            result->appendDeMailHeader(text::fromBytes(name), text::fromBytes(message->getHeaderValue(name)));
    }
    if (monitor && !part) monitor->onFinish();  // of a mailbox the caller knows the last one
    return result;
}

std::unique_ptr<CMailBoxVerificationResult> CSignatureProvider::CheckMailBox(
    const CInputDescriptor& input, const Settings& settings, IProgressMonitor* monitor) const {
    const platform::LogScope scope(logger, "CheckMailBox", platform::LogLevel::info);
    auto result = std::make_unique<CMailBoxVerificationResult>(input);
    attachTo(*result, settings);
    const std::vector<CMailBoxItem> parts = GetMailBoxItemList(input.getFilename());
    // An unreadable file is flagged, since a mailbox without parts would otherwise look the same.
    if (!platform::isReadable(text::path(input.getFilename()))) result->setAppErrorOccured(true);
    // Count and index change from part to part, so they go into a copy of the caller's settings.
    Settings each = settings;
    each.setItemsCount(int(parts.size()));
    for (const CMailBoxItem& part : parts) {
        each.setCurrItemIdx(part.getIndex());
        result->addResultItem(CheckDeMail(input, each, &part, monitor));
    }
    return result;
}

std::vector<CMailBoxItem> CSignatureProvider::GetMailBoxItemList(const wxString& file) {
    std::vector<CMailBoxItem> parts;
    for (const auto& [range, separator] : CCordelDemail::getMailBoxItems(text::path(file))) {
        // A range is text such as "120:480". The first stoll stops at the colon and gives 120, the
        // second starts behind it and gives 480.
        const size_t colon = range.find(':');
        parts.emplace_back(std::stoll(range), std::stoll(range.substr(colon + 1)),
                           text::fromBytes(separator));
    }
    // Sorted as numbers, since as text "1000" would come before "200". The indexes are given
    // afterwards, so index 0 is the message that stands first in the file.
    std::ranges::sort(parts, {}, &CMailBoxItem::getPartBegin);
    for (int index = 0; CMailBoxItem & part : parts) part.setIndex(index++);
    return parts;
}

bool CSignatureProvider::SaveDeMailFromMailBox(const wxString& mailbox, const wxString& target,
                                               const CMailBoxItem& part) {
    return CCordelDemail::saveDeMailFromMailBox(text::path(mailbox), text::path(target), part.getPartBegin(),
                                                part.getPartEnd()) == 0;
}

}
