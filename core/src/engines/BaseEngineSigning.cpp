// One document on its way through the signature provider: signed into a copy beside its place, which takes
// the place at the end.
#include <unistd.h>

#include <cstring>
#include <thread>

#include "apiext/src/FileHash.h"
#include "apiext/src/HashAlgorithm.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/SmartcardModule.h"
#include "apiext/src/Text.h"
#include "core/src/appearance/FileSignPositionConfig.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/FileSignSettings.h"
#include "core/src/core/ApplicationContext.h"
#include "core/src/core/IEngineHost.h"
#include "core/src/core/Msg.h"
#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/Filing.h"
#include "core/src/engines/SigningSession.h"
#include "core/src/engines/TaskDescriptor.h"
#include "platform/Http.h"
#include "platform/Log.h"

using cordelapi::core::CSignatureDescriptor;
using cordelapi::core::CSignatureProvider;
using cordelapi::core::CSignatureStatus;
using cordelapi::core::hashAlgorithm;
using Quillmark::Configuration::CFileSignPositionConfig;
using Quillmark::Configuration::CFileSignSettings;
using std::chrono::steady_clock;
using Modes = CSignatureModeDescriptor;
namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.CBaseEngine");

// Error codes of the provider for which TryAgain has an answer of its own.
enum ProviderError {
    CardTakesOnlySha256 = -88,
    CardRefusesHash = -89,
    VisibleSignatureDoesNotFit = -1022,
};
enum { FatalSeverity = 4 };

constexpr int cardAttempts = 4, moveAttempts = 5;
// Serves twice in TemporaryFolder: as the age from which files there are dropped, and as the time
// between two cleanings.
constexpr std::chrono::minutes leftOver{60};
// A batch may wait for long, and the server that signs it needn't be this one.
constexpr std::chrono::hours abandoned{24 * 7};

// The key is to blame, and the document as good as before: it is signed when the key is back.
constexpr SigningOutcome noKey{EngineNoSession, LeftInPlace, true};

// The order decides when several properties are set. A PDF signature with a time stamp is both
// embedded and timestamped and has to come out as SignedInPdf; TimestampedApart is left for time
// stamps in a file of their own.
int ProcessingModeOf(const CSignatureDescriptor& settings) {
    if (settings.isIgnore()) return Ignored;
    if (settings.isEmbeddedSignature()) return SignedInPdf;
    if (settings.isTiffEmbeddedSignature()) return SignedInTiff;
    if (settings.isTimestampedSignature()) return TimestampedApart;
    return settings.isEnvelopedSignature() ? SignedEnveloped : SignedDetached;
}

}

int CBaseEngine::Sign(CTaskDescriptor* task, SignResultDescriptor* result) {
    return Sign(task, &m_settings[KindOf(*task)], result);
}

int CBaseEngine::Sign(const wxString&, SignResultDescriptor* result) {
    result->result = Failed;
    return EngineUnsupported;
}

int CBaseEngine::Sign(CTaskDescriptor* task, CSignatureDescriptor* settings, SignResultDescriptor* result) {
    return SignAndPlace(*task, settings, *result, nullptr);
}

// Signs but doesn't place: the caller gets the copy in `staged` and completes it with Place. On
// any failure `staged` stays as it was.
int CBaseEngine::SignStaged(CTaskDescriptor* task, SignResultDescriptor* result, StagedDocument& staged) {
    return SignAndPlace(*task, &SettingsFor(*task), *result, &staged);
}

int CBaseEngine::Place(StagedDocument& staged, SignResultDescriptor* result) {
    const SigningOutcome outcome = PlaceDocument(staged, *result);
    // On success the result keeps what SignStaged entered, which may be Signed or SignedWithFile.
    // Place can't tell the two apart.
    if (outcome.answer != EngineSuccess) result->result = outcome.result;
    return outcome.answer;
}

// With `staged`, the caller places the document.
int CBaseEngine::SignAndPlace(CTaskDescriptor& task, const CSignatureDescriptor* settings,
                              SignResultDescriptor& result, StagedDocument* staged) {
    return InSession(result, [&]() -> SigningOutcome {
        // The overload that takes settings accepts null, and this is where it is caught.
        if (!settings) {
            m_core->LogEvent(event::Error, event::Signature, task.document.getSourcefile(),
                             CMsg::Text(msg::NotSignable));
            return {EngineMisconfigured, Failed};
        }
        StagedDocument own;
        const SigningOutcome outcome = SignDocument(task, *settings, result, staged ? *staged : own);
        // Empty in two cases: the caller has received the copy, or SignDocument ended before there
        // was one. Either way nothing is left to place.
        if (!own) return outcome;
        const SigningOutcome placed = PlaceDocument(own, result);
        // The outcome of signing is returned, not that of placing, since only the first knows
        // whether the source belongs with its signature.
        return placed.answer == EngineSuccess ? outcome : placed;
    });
}

// The frame for all signing: one piece of work at a time, and only while the engine runs, the
// session has documents left and files can be opened. If one of these fails, the work isn't begun
// and the document waits.
int CBaseEngine::InSession(SignResultDescriptor& result, const std::function<SigningOutcome()>& work) {
    SigningOutcome outcome{EngineNotRunning, LeftInPlace};
    {
        const std::lock_guard lock(m_signing);
        // Lives only as long as the lock. Requests that run meanwhile, as for a time stamp, end
        // when the engine is stopped instead of holding up the stop.
        const platform::EndRequestsWhen stopped([this] { return m_state == EngineStopped; });
        if (m_state == EngineRunning && !m_session->HasReachedLimit(m_processed) && HasRoomForFiles())
            outcome = work();
        const bool isFaulty = outcome.result == Failed || outcome.stopsCore;
        // The work may have failed just because no more files could be opened. The verdict is then
        // withdrawn, together with the wish to stop the core.
        if (isFaulty && !HasRoomForFiles()) outcome = {EngineNotRunning, LeftInPlace};
        // Asked again, because the work may have used up the last document of the session. Without
        // this the core would go on handing over documents that only wait.
        if (m_state == EngineRunning && !outcome.stopsCore && m_session->HasReachedLimit(m_processed)) {
            m_core->LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::SessionLimitReached));
            outcome.stopsCore = true;
        }
    }
    result.result = outcome.result;
    if (outcome.stopsCore) m_core->Stop();  // which stops this engine too, so not while it is locked
    return outcome.answer;
}

// Too many open files are no document's fault, nor the key's: both wait.
bool CBaseEngine::HasRoomForFiles() const {
    if (platform::canOpenFiles()) return true;
    // The error number has to be read before another call changes it.
    logger.error("documents wait: ", std::strerror(errno));
    // The callers try the same document again, so the pause keeps them from doing it without a
    // break. It ends early when the engine is stopped.
    WaitWhileRunning(1);
    return false;
}

SigningOutcome CBaseEngine::SignDocument(CTaskDescriptor& task, const CSignatureDescriptor& prepared,
                                         SignResultDescriptor& result, StagedDocument& staged) {
    const auto started = steady_clock::now();
    const int filetype = task.document.getFiletype(), mode = ModeOf(filetype);
    const bool convert = mode == Modes::CONVERT_IMAGE && (filetype == FileImage || filetype == FileImage5);
    // A copy, since all that follows changes it. An image that couldn't be converted is still
    // signed, as it is and with the settings for other files.
    CSignatureDescriptor settings = convert ? m_settings[ConvertImage(task) ? Pdf : Other] : prepared;
    // The conversion was cut short by that.
    if (convert && !task.converted && m_state == EngineStopped) return {EngineNotRunning, LeftInPlace};
    settings.setSignatureHashAlgo(m_config->GetDigestAlgo());
    // A hash value fits only the algorithm it was made with, so the task's choice goes before the
    // configured one; -1 means that the task names none. The parameter file may still replace it
    // in ApplyTask.
    if (settings.isDigestSignature() && task.getDigestAlgorithmId() != -1)
        settings.setSignatureHashAlgo(task.getDigestAlgorithmId());
    task.processingMode = ProcessingModeOf(settings);

    if (mode == Modes::IGNORED || mode == Modes::MOVE || mode == Modes::COPY)
        return PassUnsigned(task.document, mode);

    const TaskDocumentDescriptor& document = task.document;
    const wxString& source = document.getSourcefile();
    const auto log = [&](event::Severity severity, const wxString& message) {
        m_core->LogEvent(severity, event::Signature, source, message);
    };
    // What was opened here is signed, whatever takes its name meanwhile.
    const platform::SourceFile& opened = document.getSource();
    const wxString content = text::fromBytes(opened.content().native());
    LogDocumentHash(source, content, settings);
    // Follows the log entry, which thus names the algorithm from before the parameter file. It
    // must precede the name of the target, whose extension depends on the final settings.
    const bool hashFromTask = ApplyTask(task, settings);

    wxString target = document.getDestfile();
    if (!settings.isEmbeddedSignature() && !settings.isTiffEmbeddedSignature())
        target += "." + document.getSigfileExt(&settings);
    // Asked before the provider is called, so that no signature is made in vain. It matters only
    // for signatures that get a file beside the document.
    if (IsBeside(task.processingMode) &&
        filing::HasSignature(filing::PlaceOf(document.getDestdir(), text::path(target)).path())) {
        logger.error(text::utf8(target), " is a document, which this signature would replace");
        log(event::Error, CMsg::Text(msg::CopyNotPlaced));
        ++m_failed;
        return {EngineUnsupported, Failed};
    }
    StagedDocument copy(document, target);
    TidyDaily(document);
    // Where the folder goes away and comes back meanwhile, as network shares do, it is still the same one.
    const platform::TargetFile place = copy.Open();
    // Without a folder to write into, the document isn't to blame, and it is neither counted nor
    // failed.
    if (!place) return {EngineNotRunning, LeftInPlace};

    // Some cards want the PIN for each signature. If the session can't be opened again here, no
    // document could be signed, so the core stops and this one waits.
    if (m_session->WantsPinAgain() && !m_session->Reopen(SigningSession::GivePinAgain)) return noKey;
    CSignatureStatus status = m_session->Sign(content, place.path(), settings);
    // Its time stamp may have been cut short by that.
    if (!status.wasSuccesful() && m_state == EngineStopped) return {EngineNotRunning, LeftInPlace};
    result.errorCode = status.getErrorCode();
    result.message = status.getErrorDescription();

    // Repeats into the same copy and changes `status` and `settings` in place, so the steps below
    // see the last attempt. An outcome means that the document ends here, before it is counted.
    if (!status.wasSuccesful())
        if (const auto ended = TryAgain(content, place.path(), settings, hashFromTask, status)) return *ended;

    // Counted from here on, whether signed or failed, as the provider has done its work. Documents
    // that went back to wait before this don't use up the session's limit.
    ++m_processed;
    // A failed signature passes as sound, because there is no copy to check. It is dealt with
    // further down, where its error is logged.
    const bool sound = !status.wasSuccesful() || !m_config->GetSignatureMode()->IsCheckSignature() ||
                       CheckSignedResult(task, settings, content, copy, place);
    AfterSignature();
    // The check may ask other servers and is cut short by a stop; that must not mark the document
    // as failed.
    if (!sound && m_state == EngineStopped) return {EngineNotRunning, LeftInPlace};
    if (!sound) {
        ++m_failed;
        return {EngineNoSession, Failed};
    }
    if (!status.wasSuccesful()) {
        ++m_failed;
        log(event::Error,
            CMsg::Format(msg::TextWithErrorCode, status.getErrorDescription(), status.getErrorCode()));
        // An error below the fatal severity concerns this document alone, and the next one is
        // tried.
        if (status.getSeverity() != FatalSeverity) return {EngineNotRunning, Failed};
        log(event::Fatal, CMsg::Text(msg::SessionBroken));
        return {EngineFatal, LeftInPlace, true};  // the certificate is to blame
    }

    // Set before the copy is handed on, since PlaceDocument calls it without asking whether it is
    // there. The time ends here and doesn't include the move into place.
    copy.onPlaced = SuccessReport(source, settings, steady_clock::now() - started);
    // Only now does the caller hold a copy. All returns above leave `staged` untouched, which is
    // how SignAndPlace recognises them.
    staged = std::move(copy);
    return {EngineSuccess, task.processingMode == SignedDetached ? SignedWithFile : Signed};
}

// Words the success now and logs it later, when the file has its place. A signature that can't be
// placed thus leaves no entry of success.
std::function<void()> CBaseEngine::SuccessReport(const wxString& source, const CSignatureDescriptor& settings,
                                                 steady_clock::duration elapsed) const {
    const bool embedded = settings.isEmbeddedSignature() || settings.isTiffEmbeddedSignature();
    // A time stamp inside a PDF or TIFF file comes with a signature, and apart from the document
    // it stands alone. The two get different messages.
    const unsigned done = !settings.isTimestampedSignature() ? msg::SignedIn
                          : embedded                         ? msg::SignedWithTimestampIn
                                                             : msg::TimestampedIn;
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
    const bool validated = settings.isEmbeddedSignature() && m_provider->IsAddDSSInformationToPDF();
    // The source is captured as a copy, because with SignStaged the report may be called long
    // after the task is gone.
    return [this, source, done, milliseconds = int(milliseconds), validated] {
        if (validated)
            m_core->LogEvent(event::Success, event::Signature, source, CMsg::Text(msg::ProofAdded));
        m_core->LogEvent(event::Success, event::Signature, source, CMsg::Format(done, milliseconds));
    };
}

void CBaseEngine::TidyDaily(const TaskDocumentDescriptor& document) {
    const platform::Path target = text::path(document.getDestfile());
    // A folder seen for the first time gets the clock's zero, which is past, so it is tidied with
    // its first document. PrepareRemoteDocument enters a later time beforehand to avoid that.
    steady_clock::time_point& next = m_nextTidying[target.parent_path()];
    if (steady_clock::now() < next) return;
    DropAbandoned(filing::PlaceOf(document.getDestdir(), target).beside(""), abandoned);
    // Counted from the end of the tidying. Each output folder has its own time, so a busy one
    // doesn't put off the others.
    next = steady_clock::now() + std::chrono::hours(24);
}

// The common end for local, staged and remote signatures. signedFile is set only here and only
// after the move, so a caller may take it as proof that the file is in its place.
SigningOutcome CBaseEngine::PlaceDocument(StagedDocument& staged, SignResultDescriptor& result) {
    const SigningOutcome moved = MoveIntoPlace(staged);
    if (moved.answer == EngineSuccess) {
        ++m_succeeded;
        result.signedFile = staged.target;
        staged.onPlaced();
        // The copy now has the target's name. Its old path is emptied so that Drop, which runs in
        // both cases, finds nothing left to remove.
        staged.copy.clear();
    }
    staged.Drop();
    return moved;
}

// Lays the task's wishes over the configured settings, and what comes later wins: first the task's
// own fields, then the adjustment, the position, and last the parameter file. A reason in the
// parameter file therefore replaces task.reason.
bool CBaseEngine::ApplyTask(const CTaskDescriptor& task, CSignatureDescriptor& settings) {
    const auto log = [&](const wxString& message) {
        m_core->LogEvent(event::Info, event::Signature, task.document.getSourcefile(), message);
    };
    if (!task.reason.empty()) {
        log(CMsg::Format(msg::ReasonFromTask, task.reason));
        settings.setReason(task.reason);
    }
    if (!task.location.empty()) {
        log(CMsg::Format(msg::LocationFromTask, task.location));
        settings.setLocation(task.location);
    }
    AdjustSignatureSettings(&settings);
    ApplyPositions(task, settings);
    return ApplyParameterFile(task, settings);
}

// Some failures pass when the provider is called once more. An outcome means that this document ends here.
std::optional<SigningOutcome> CBaseEngine::TryAgain(const wxString& source, const platform::Path& copy,
                                                    CSignatureDescriptor& settings, bool hashFromTask,
                                                    CSignatureStatus& status) {
    // Kept apart from `status`, which the attempts below overwrite. The branches go by the first
    // error, not by what a repetition brings.
    const int refused = status.getErrorCode();
    if (refused == CardTakesOnlySha256 || refused == CardRefusesHash) {
        m_core->LogEvent(
            event::Error, event::SignatureSession,
            refused == CardTakesOnlySha256
                ? CMsg::Text(msg::CardTakesOnlySha256)
                : CMsg::Format(msg::CardRefusesHash, hashAlgorithm(settings.getSignatureHashAlgo()).name));
        // All documents would fare like this one.
        if (!hashFromTask) return noKey;
    }
    if (refused == SigningSession::connectionLost &&
        m_session->WantsPinAgain()) {  // nobody has told it, so trying again is no use
        m_core->LogEvent(event::Warning, event::SignatureSession, CMsg::Text(msg::CardSignsOnce));
        return noKey;
    }
    if (refused == SigningSession::connectionLost) {
        m_core->LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::ReaderLost));
        const int pause = m_config->GetCSPModuleDescriptor()->GetAdvancedPinAutoRestart();
        // Goes on until a signature succeeds, whatever error the repetition gives. With
        // cardAttempts at 4 there are four rounds of reopening and signing, and the fifth pass
        // gives up. Without a configured pause, two seconds follow each failed round, so that is
        // at least eight seconds.
        for (int attempt = 1; !status.wasSuccesful(); ++attempt) {
            if (attempt > cardAttempts) {
                m_core->LogEvent(event::Error, event::SignatureSession, CMsg::Text(msg::CardLost));
                return noKey;
            }
            // A session that can't be opened again ends the attempts at once, without using up the
            // rest.
            if (!m_session->Reopen(SigningSession::AfterLoss)) return noKey;
            status = m_session->Sign(source, copy, settings);
            if (!status.wasSuccesful() && !WaitWhileRunning(pause > 0 ? pause : 2))
                return SigningOutcome{EngineNotRunning, LeftInPlace};
        }
    }
    if (refused == VisibleSignatureDoesNotFit) {
        m_core->LogEvent(event::Error, event::Signature, CMsg::Text(msg::UnknownPageLayout));
        m_core->LogEvent(event::Info, event::Signature, CMsg::Text(msg::SignedInvisiblyInstead));
        logger.warn(
            "the signature field doesn't fit on the page: <x-origin> and <y-origin> say how far its "
            "lower left corner is from the corner that <anchor> names");
        // Replaces the properties in the caller's settings as well, so the check and the success
        // report go by the invisible signature. If this attempt fails too, the caller reports its
        // error.
        settings.setProperties(CSignatureDescriptor::PDF);
        status = m_session->Sign(source, copy, settings);
    }
    return std::nullopt;
}

// Into the private folder: in the image's own, a server that is killed would leave one document more.
bool CBaseEngine::ConvertImage(CTaskDescriptor& task) {
    const wxString image = task.document.getSourcefile();
    const platform::Path folder = TemporaryFolder();
    const platform::Path pdf = StagingPath(folder);
    // The converter goes by the extension, so the opened file gets a name that has it.
    const platform::SourceFile& opened = task.document.getSource();
    // A PDF of that name is a document of its own, with the same place in the output folder.
    const bool isFree = !platform::fileFacts(task.document.getSourcePath().native() + ".pdf");
    const platform::Path named = pdf.native() + text::path("." + task.document.getExtension());
    // The order keeps the provider from being called without an input: the link is made only when
    // there is a folder and an opened image, and the conversion starts only when the link stands.
    const bool converted =
        isFree && !folder.empty() && opened && ::symlink(opened.content().c_str(), named.c_str()) == 0 &&
        m_provider->ConvertImage(text::fromBytes(named.native()), text::fromBytes(pdf.native()));
    // The link has done its work once the converter returns, so it goes after a failure too. The
    // image it points to isn't touched.
    if (!folder.empty()) ::unlink(named.c_str());
    // Not logged, as nothing is known about the image. SignDocument sees that `converted` isn't
    // set and lets the document wait.
    if (!converted && m_state == EngineStopped) return false;
    m_core->LogEvent(converted ? event::Success : event::Error, event::Signature, image,
                     CMsg::Text(converted ? msg::ImageConverted : msg::ImageNotConverted));
    if (converted) {
        task.converted = true;
        // From here on the task's document stands for the PDF, which is why SignDocument fetches
        // the opened source only after the conversion.
        task.document.setConvertedFile(pdf);
    }
    return converted;
}

// For documents that the configuration leaves unsigned, also in SignRemote. They don't count as
// processed, so they use up nothing of the session's limit. The outcome is Skipped for IGNORED,
// MOVE and COPY alike, and what became of the file is in the log.
SigningOutcome CBaseEngine::PassUnsigned(const TaskDocumentDescriptor& document, int mode) {
    const wxString& source = document.getSourcefile();
    m_core->LogEvent(event::Success, event::Signature, source, CMsg::Text(msg::DocumentSkipped));
    if (mode != Modes::IGNORED) {
        const bool move = mode == Modes::MOVE;
        const platform::SourceFile& from = document.getSource();
        const platform::TargetFile to =
            filing::PlaceOf(document.getDestdir(), text::path(document.getDestfile()));
        const bool done = move ? filing::Move(from, to.path()) : filing::Copy(from, to.path());
        m_core->LogEvent(done ? event::Success : event::Error, event::Signature, source,
                         CMsg::Text(move ? (done ? msg::DocumentMoved : msg::DocumentNotMoved)
                                         : (done ? msg::DocumentCopied : msg::DocumentNotCopied)));
    }
    return {EngineSkipped, Skipped};
}

void CBaseEngine::LogDocumentHash(const wxString& source, const wxString& content,
                                  const CSignatureDescriptor& settings) {
    const auto& algorithm = hashAlgorithm(settings.getSignatureHashAlgo());
    const cordelapi::hash::CFileHash hash;
    unsigned key = msg::DocumentHash;
    wxString value;
    if (settings.isDigestSignature()) {
        // The document is a hash value already.
        if (const auto data = platform::readFile(text::path(content)); data && !data->empty()) {
            key = msg::HashOfHashFile;
            value = hash.bin2Hex(data->data(), int(data->size()));
        }
    }
    if (value.empty()) value = hash.getHashString(content, algorithm.fileHash);
    m_core->LogEvent(event::Success, event::Signature, source, CMsg::Format(key, algorithm.name, value));
}

// Only a signature inside a PDF file has a place on a page. The default page is set first, so a
// task without a position file, or with a bad one, still has it.
void CBaseEngine::ApplyPositions(const CTaskDescriptor& task, CSignatureDescriptor& settings) {
    if (!settings.isEmbeddedSignature()) return;
    if (auto* position = m_config->GetDefaultSignaturePosition())
        settings.setFormfieldPage(position->getPagePosition(), position->getPage());
    if (task.signaturePositionFile.empty()) return;
    CFileSignPositionConfig own;
    if (!own.loadConfig(task.signaturePositionFile)) {
        m_core->LogEvent(event::Error, event::Configuration, CMsg::Text(msg::BadAppearance));
        return;
    }
    m_core->LogEvent(event::Info, event::Signature, task.document.getSourcefile(),
                     CMsg::Format(msg::PositionFromTask, own.getName()));
    own.assignSignaturPosition(settings);
}

// True when the file chooses the hash algorithm.
bool CBaseEngine::ApplyParameterFile(const CTaskDescriptor& task, CSignatureDescriptor& settings) {
    CFileSignSettings own;
    const wxString& source = task.document.getSourcefile();
    // Without a file, or with one that can't be read, the settings stay as they are. False also
    // tells TryAgain that the hash algorithm is the configured one.
    if (task.parameterFile.empty() || !ReadFileSignSettings(task.parameterFile, own)) return false;
    m_core->LogEvent(event::Info, event::Signature, task.parameterFile, CMsg::Text(msg::TaskParametersRead));
    const auto overridden = [&](unsigned key, const wxString& value) {
        m_core->LogEvent(event::Info, event::Signature, source, CMsg::Format(key, value));
    };

    const wxString hash = own.getSignHashAlgo();
    // An unknown or empty name gives a negative number and is passed over, so the algorithm set
    // before stays in force.
    const bool choosesHash = CSignatureDescriptor::checkSignatureHashAlgo(hash) >= 0;
    if (choosesHash) {
        overridden(msg::HashFromTask, hash);
        settings.setSignatureHashAlgo(hash);
    }
    if (!own.getReason().empty()) {
        overridden(msg::ReasonFromTask, own.getReason());
        settings.setReason(own.getReason());
    }
    if (!own.getLocation().empty()) {
        overridden(msg::LocationFromTask, own.getLocation());
        settings.setLocation(own.getLocation());
    }
    // Has three values: the default leaves the configured setting alone, whereas a plain yes or no
    // couldn't express that the file says nothing. The transparency below works the same way.
    if (own.getLockAfterSign() != CFileSignSettings::LOCK_DEFAULT) {
        const bool lock = own.getLockAfterSign() == CFileSignSettings::LOCK_YES;
        overridden(msg::LockFromTask, CMsg::Text(lock ? msg::Lock : msg::NoLock));
        settings.setLockAfterSign(lock);
    }
    if (own.getIgnorePNGTransparency() != CFileSignSettings::PNG_DEFAULT) {
        const bool ignore = own.getIgnorePNGTransparency() == CFileSignSettings::PNG_YES;
        overridden(msg::TransparencyFromTask, CMsg::Text(ignore ? msg::Yes : msg::No));
        settings.setIgnorePNGTransparency(ignore);
    }
    if (!own.getContactInfo().empty()) {
        overridden(msg::ContactFromTask, own.getContactInfo());
        settings.setContactInfo(own.getContactInfo());
    }
    return choosesHash;
}

// Looked at again and again, since somebody may tidy up.
const platform::Path& CBaseEngine::TemporaryFolder() {
    const auto now = steady_clock::now();
    // A folder found within the last second is taken as still there. A failure isn't remembered:
    // with the path empty, the next call looks again.
    if (!m_temporaryFolder.empty() && now < m_temporaryFolderSeen + std::chrono::seconds(1))
        return m_temporaryFolder;
    // Emptied first, so that the early return below reports the failure and not the folder of an
    // earlier call.
    m_temporaryFolder.clear();
    m_temporaryFolderSeen = now;
    platform::Path folder = platform::privateTempFolder();
    const std::string instance = text::path(m_core->GetAppContext()->GetInstanceId());
    if (!folder.empty() && !instance.empty()) {
        // Each instance has a subfolder of its own, so the cleaning below doesn't reach the files
        // of another one.
        folder /= instance;
        if (!platform::makeFolders(folder)) {
            logger.error("Error on create instance TempDir: ", folder.native());
            return m_temporaryFolder;
        }
    }
    if (folder.empty()) logger.error("Error on create TempDir");
    // Runs at the first call that finds a folder and then at most once an hour. Files younger than
    // an hour stay, as they may still be in use.
    if (!folder.empty() && now >= m_nextCleaning) {
        DropAbandoned(folder, leftOver);
        m_nextCleaning = now + leftOver;
    }
    return m_temporaryFolder = folder;
}

// False when the engine was stopped meanwhile.
bool CBaseEngine::WaitWhileRunning(int seconds) const {
    // Measured with the steady clock, so setting the system time neither lengthens nor shortens
    // the wait. A stop is noticed after about 50 milliseconds.
    const auto end = steady_clock::now() + std::chrono::seconds(seconds);
    while (m_state != EngineStopped && steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return m_state != EngineStopped;
}

// Gives the signed copy its final name and tries again while the target can't be written, as when
// another program holds it. After attempts one to four it waits 1, 2, 3 and 4 seconds, ten in all,
// before the fifth and last.
SigningOutcome CBaseEngine::MoveIntoPlace(const StagedDocument& staged) {
    const wxString &source = staged.source, &target = staged.target;
    const std::string name = platform::Path(text::path(target)).filename();
    for (int attempt = 1;; ++attempt) {
        // Opened anew for each attempt, since the folder may have gone away and come back during
        // the wait. The target is named relative to it, which is why only the file name is needed.
        const platform::TargetFile copy = staged.Open();
        const platform::Path to = copy.beside(name);
        // When the document is signed in its own place, the copy takes over its access rights.
        // That has to happen before the move, which replaces the file that has them. If it fails,
        // the move goes on with a warning.
        if (attempt == 1 && platform::fileFacts(to) && platform::isSameFile(text::path(source), to) &&
            !platform::takeRights(copy.path(), to))
            logger.warn("not all access rights could be kept: ", text::path(target));
        m_core->LogEvent(event::Info, event::Signature, text::fromBytes(staged.copy.native()),
                         CMsg::Format(msg::PlacingCopy, attempt, moveAttempts));
        if (platform::moveFile(copy.path(), to)) return {};
        // The error number still belongs to the move here. A name that is too long stays too long,
        // so there is no waiting for it.
        const bool isLast = attempt == moveAttempts || errno == ENAMETOOLONG;
        logger.warn(text::path(target), " can't be written: ", std::strerror(errno));
        const event::Severity severity = isLast ? event::Error : event::Warning;
        if (platform::fileFacts(to))
            m_core->LogEvent(severity, event::Signature, target, CMsg::Text(msg::OldTargetNotDeleted));
        m_core->LogEvent(severity, event::Signature, source, CMsg::Text(msg::CopyNotPlaced));
        if (isLast) break;
        // A stop during the wait leaves the document for later and counts no failure, although a
        // move has failed already.
        if (!WaitWhileRunning(attempt)) return {EngineNotRunning, LeftInPlace};
    }
    // Counted once for the document, not for each attempt. m_processed was raised by the caller
    // before the copy came here.
    ++m_failed;
    return {EngineUnsupported, Failed};
}
