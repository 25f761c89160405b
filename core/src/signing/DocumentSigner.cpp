/*
 * Takes a document from its settings to its signed place, keeping two phases apart. SignStaged
 * picks the settings, has the session sign into a copy and checks that copy; it hands the copy
 * over through `staged` after success alone. Place then moves the copy to the target's name and
 * reports. An outcome marked LeftInPlace leaves the document for another time, Failed gives it up,
 * and `stopsCore` says that the trouble reaches beyond this document. `m_progress` is shared by
 * both phases: it holds the counters and the stop request that cuts waiting short.
 */
#include "core/src/signing/DocumentSigner.h"

#include <algorithm>
#include <cstring>

#include "apiext/src/FileHash.h"
#include "apiext/src/HashAlgorithm.h"
#include "apiext/src/SignatureProvider.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/filing/Filing.h"
#include "core/src/signing/EngineProgress.h"
#include "core/src/signing/SigningSession.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/TaskDescriptor.h"
#include "platform/Log.h"

using cordelapi::core::CSignatureDescriptor;
using cordelapi::core::CSignatureStatus;
using cordelapi::core::hashAlgorithm;
using std::chrono::steady_clock;
using Modes = CSignatureModeDescriptor;
namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.DocumentSigner");

// TryAgain compares these with the code of the first refusal. The two card codes bring no second
// call; they decide whether one document ends or the whole run. The last one leads to another try
// without the visible field.
enum ProviderError {
    CardTakesOnlySha256 = -88,
    CardRefusesHash = -89,
    VisibleSignatureDoesNotFit = -1022,
};
enum { FatalSeverity = 4 };

// How often TryAgain reopens a lost card, and how many rounds MoveIntoPlace has, including those
// it spends waiting.
constexpr int cardAttempts = 4, moveAttempts = 5;

// The key is to blame, and the document as good as before: it is signed when the key is back.
constexpr SigningOutcome noKey{EngineNoSession, LeftInPlace, true};

// The order decides where several flags are set: a time stamp embedded in a PDF counts as
// SignedInPdf, since embedding is asked before the time stamp. Detached is what remains when
// nothing else applies.
int ProcessingModeOf(const CSignatureDescriptor& settings) {
    if (settings.isIgnore()) return Ignored;
    if (settings.isEmbeddedSignature()) return SignedInPdf;
    if (settings.isTiffEmbeddedSignature()) return SignedInTiff;
    if (settings.isTimestampedSignature()) return TimestampedApart;
    return settings.isEnvelopedSignature() ? SignedEnveloped : SignedDetached;
}

// Whether its share can't be reached now. A folder that somebody has deleted or closed doesn't come back by
// itself.
bool IsAway(const StagedDocument& staged) {
    const platform::TargetFile copy = staged.Open();
    if (copy && platform::fileFacts(copy.path())) return false;
    const int lasting[] = {ENOENT, ENOTDIR, EACCES, EPERM, ELOOP};
    // `errno` comes from whichever call above failed, so nothing that may change it can go between
    // them and this line. ENOENT gives false, a deleted folder; an error outside the list, such as
    // ETIMEDOUT, gives true.
    return std::ranges::find(lasting, errno) == std::end(lasting);
}

}

// `config` is empty once it has been moved, so the settings are built from `m_config`. This needs
// `m_config` to be declared before `m_settings` in the class, as members are initialised in that
// order. Host, progress and hooks are kept as references and must outlive the signer.
DocumentSigner::DocumentSigner(IEngineHost& core,
                               std::shared_ptr<Quillmark::Configuration::CConfiguration> config,
                               EngineProgress& progress, ISignatureHooks& hooks)
    : m_core(core),
      m_config(std::move(config)),
      m_progress(progress),
      m_hooks(hooks),
      m_settings(core, *m_config),
      m_converter(core, progress) {}

SigningOutcome DocumentSigner::Sign(SigningSession& session, CTaskDescriptor& task,
                                    const CSignatureDescriptor& prepared, SignResultDescriptor& result) {
    StagedDocument staged;
    const SigningOutcome outcome = SignStaged(session, task, prepared, result, staged);
    if (!staged) return outcome;
    const SigningOutcome placed = Place(staged, result);
    // A successful move answers with result 0, so the outcome of signing is returned instead,
    // which still knows whether the signature is a file of its own.
    return placed.answer == EngineSuccess ? outcome : placed;
}

SigningOutcome DocumentSigner::SignStaged(SigningSession& session, CTaskDescriptor& task,
                                          const CSignatureDescriptor& prepared, SignResultDescriptor& result,
                                          StagedDocument& staged) {
    const auto started = steady_clock::now();
    const int filetype = task.document.getFiletype(), mode = m_settings.ModeOf(filetype);
    const bool convert = mode == Modes::CONVERT_IMAGE && (filetype == FileImage || filetype == FileImage5);
    // A converted image gets the settings for PDF instead of `prepared`. Where the conversion
    // fails without a stop request, the image is signed as it is, with the settings for other
    // files.
    CSignatureDescriptor settings =
        convert ? m_settings.For(m_converter.Convert(task) ? FilePdf : FileOther) : prepared;
    // The conversion was cut short by that.
    if (convert && !task.converted && m_progress.IsStopped()) return {EngineNotRunning, LeftInPlace};
    settings.setSignatureHashAlgo(m_config->GetDigestAlgo());
    const bool hasOwnHash = settings.isDigestSignature() && task.getDigestAlgorithmId() != -1;
    if (hasOwnHash) settings.setSignatureHashAlgo(task.getDigestAlgorithmId());
    task.processingMode = ProcessingModeOf(settings);
    if (const auto passed = PassUnsigned(task.document, mode)) return *passed;

    const TaskDocumentDescriptor& document = task.document;
    const wxString& source = document.getSourcefile();
    // What was opened here is signed, whatever takes its name meanwhile.
    const platform::SourceFile& opened = document.getSource();
    const wxString content = text::fromBytes(opened.content().native());
    // Prepare has to stand on the left: it also logs the hash and applies the task to the
    // settings, and `||` would skip it whenever `hasOwnHash` is true.
    const bool hashFromTask = Prepare(task, content, settings) || hasOwnHash;

    wxString target = document.getDestfile();
    // An embedded signature keeps the document's name. Otherwise the extension is added to the
    // whole name: `a.txt` with the extension `p7s` becomes `a.txt.p7s`.
    if (!settings.isEmbeddedSignature() && !settings.isTiffEmbeddedSignature())
        target += "." + document.getSigfileExt(&settings);
    // A signature that lies beside its document gets a made-up name, which another document may
    // already have. This is asked before signing, so that neither the key nor a time stamp is used
    // for a file that can't be placed.
    if (IsBeside(task.processingMode) &&
        filing::HasSignature(filing::PlaceOf(document.getDestdir(), text::path(target)).path())) {
        logger.error(text::utf8(target), " is a document, which this signature would replace");
        m_core.LogEvent(event::Error, event::Signature, source, CMsg::Text(msg::CopyNotPlaced));
        ++m_progress.failed;
        return {EngineUnsupported, Failed};
    }
    // Stays local until signing and checking are through. The returns before the end therefore
    // leave `staged` empty, which tells Sign that there is nothing to place.
    StagedDocument copy(document, target);
    TidyDaily(document);
    // Where the folder goes away and comes back meanwhile, as network shares do, it is still the same one. In
    // the server's own places nothing can be signed, now or later.
    const platform::TargetFile place = copy.Open();
    if (!place && errno != EPERM) return {EngineNotRunning, LeftInPlace};

    if (session.WantsPinAgain() && !session.Reopen(SigningSession::GivePinAgain)) return noKey;
    CSignatureStatus status = session.Sign(content, place.path(), settings);
    // Its time stamp may have been cut short by that.
    if (!status.wasSuccesful() && m_progress.IsStopped()) return {EngineNotRunning, LeftInPlace};
    result.errorCode = status.getErrorCode();
    result.message = status.getErrorDescription();

    // TryAgain changes `status` and perhaps `settings` in place. That is why success is asked
    // again below, and why the check and the report see the settings that were really used.
    if (!status.wasSuccesful())
        if (const auto ended = TryAgain(session, content, place.path(), settings, hashFromTask, status))
            return *ended;
    if (!status.wasSuccesful()) return Refuse(source, status);
    if (const auto refused = Check(task, settings, content, copy, place)) {
        result.message = CMsg::Text(msg::CheckFailedUnknown);
        return *refused;
    }

    // The time is taken here, so it covers conversion, signing, repeated tries and the check, but
    // not the waiting for the target.
    copy.onPlaced = SuccessReport(source, settings, steady_clock::now() - started);
    staged = std::move(copy);
    return {EngineSuccess, task.processingMode == SignedDetached ? SignedWithFile : Signed};
}

// Counts the document as processed and calls the hook itself, because a refused document doesn't
// get as far as Check, which does both otherwise. Severity 4 leaves the document in place and
// stops the core; with another severity just this document has failed.
SigningOutcome DocumentSigner::Refuse(const wxString& source, const CSignatureStatus& status) {
    ++m_progress.processed;
    m_hooks.AfterSignature();
    ++m_progress.failed;
    m_core.LogEvent(
        event::Error, event::Signature, source,
        CMsg::Format(msg::TextWithErrorCode, status.getErrorDescription(), status.getErrorCode()));
    if (status.getSeverity() != FatalSeverity) return {EngineNotRunning, Failed};
    m_core.LogEvent(event::Fatal, event::Signature, source, CMsg::Text(msg::SessionBroken));
    return {EngineFatal, LeftInPlace, true};  // the certificate is to blame
}

std::optional<SigningOutcome> DocumentSigner::Check(const CTaskDescriptor& task,
                                                    const CSignatureDescriptor& settings,
                                                    const wxString& content, const StagedDocument& copy,
                                                    const platform::TargetFile& opened, bool checksTime) {
    ++m_progress.processed;
    // With checking switched off the copy counts as sound without being looked at, yet the counter
    // and the hook work as usual.
    const bool sound = !m_config->GetSignatureMode()->IsCheckSignature() ||
                       CheckSignedResult(task, settings, content, copy, opened, checksTime);
    m_hooks.AfterSignature();
    if (sound) return std::nullopt;
    // A check also fails when the copy has disappeared or the engine is stopping. Neither says
    // anything about the signature, so the document stays for later and isn't counted as failed.
    const bool hasGone = !platform::fileFacts(opened.path());  // some clients take hidden files, too
    if (hasGone || m_progress.IsStopped()) return SigningOutcome{EngineNotRunning, LeftInPlace};
    ++m_progress.failed;
    return SigningOutcome{EngineNoSession, Failed};
}

std::function<void()> DocumentSigner::SuccessReport(const wxString& source,
                                                    const CSignatureDescriptor& settings,
                                                    steady_clock::duration elapsed) const {
    const bool embedded = settings.isEmbeddedSignature() || settings.isTiffEmbeddedSignature();
    const unsigned done = !settings.isTimestampedSignature() ? msg::SignedIn
                          : embedded                         ? msg::SignedWithTimestampIn
                                                             : msg::TimestampedIn;
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count();
    const bool validated =
        settings.isEmbeddedSignature() && m_core.GetSignatureProvider()->IsAddDSSInformationToPDF();
    // Place runs this after the move, so success isn't logged for a document that didn't reach its
    // target. Text and numbers are captured by value because source and settings may be gone by
    // then; the host is a reference and must still exist.
    return [&core = m_core, source, done, milliseconds = int(milliseconds), validated] {
        if (validated) core.LogEvent(event::Success, event::Signature, source, CMsg::Text(msg::ProofAdded));
        core.LogEvent(event::Success, event::Signature, source, CMsg::Format(done, milliseconds));
    };
}

// Works at most once in 24 hours for a target folder. With `firstAfter` at zero a new folder is
// due at once: tidied at hour 0, it is passed over at hour 10 and due again at hour 24. A larger
// value puts off the first time, since `try_emplace` leaves an existing entry as it is.
void DocumentSigner::TidyDaily(const TaskDocumentDescriptor& document, std::chrono::hours firstAfter) {
    const platform::Path target = text::path(document.getDestfile());
    const auto now = steady_clock::now();
    if (now >= m_nextForgetting) {
        // Forgets folders whose turn passed longer than `abandoned` ago, so that the map doesn't
        // grow for ever. This must happen before `next` is taken, which refers into the map and
        // would dangle if its entry were erased.
        std::erase_if(m_nextTidying, [&](const auto& entry) { return entry.second + abandoned < now; });
        m_nextForgetting = now + std::chrono::hours(24);
    }
    steady_clock::time_point& next =
        m_nextTidying.try_emplace(target.parent_path(), now + firstAfter).first->second;
    if (now < next) return;
    const std::pair<wxString, wxString> written[] = {{document.getDestdir(), document.getDestfile()},
                                                     {document.getBackupdir(), document.getBackupfile()},
                                                     {document.getErrordir(), document.getErrorfile()}};
    for (const auto& [folder, file] : written)
        if (!folder.empty()) DropAbandoned(filing::PlaceOf(folder, text::path(file)).beside(""), abandoned);
    next = now + std::chrono::hours(24);
}

SigningOutcome DocumentSigner::Place(StagedDocument& staged, SignResultDescriptor& result) {
    const SigningOutcome moved = MoveIntoPlace(staged);
    if (moved.answer == EngineSuccess) {
        ++m_progress.succeeded;
        result.signedFile = staged.target;
        // SignStaged sets this function. Whoever fills `staged` in another way has to set it too,
        // as calling an empty `std::function` throws.
        staged.onPlaced();
        // The copy now bears the target's name. Its old name is cleared before Drop, which thus
        // finds one after a failed move alone.
        staged.copy.clear();
    } else {
        result.message = CMsg::Text(msg::CopyNotPlaced);
    }
    staged.Drop();
    return moved;
}

// Some failures pass when the provider is called once more. An outcome means that this document ends here.
std::optional<SigningOutcome> DocumentSigner::TryAgain(SigningSession& session, const wxString& source,
                                                       const platform::Path& copy,
                                                       CSignatureDescriptor& settings, bool hashFromTask,
                                                       CSignatureStatus& status) {
    const int refused = status.getErrorCode();
    // When the task chose the hash algorithm, another document may do better, so this one goes on
    // to be refused alone. When the configuration chose it, the run ends with the key to blame.
    if (refused == CardTakesOnlySha256 || refused == CardRefusesHash) {
        m_core.LogEvent(
            event::Error, event::SignatureSession,
            refused == CardTakesOnlySha256
                ? CMsg::Text(msg::CardTakesOnlySha256)
                : CMsg::Format(msg::CardRefusesHash, hashAlgorithm(settings.getSignatureHashAlgo()).name));
        // All documents would fare like this one.
        if (!hashFromTask) return noKey;
    }
    if (refused == SigningSession::connectionLost &&
        session.WantsPinAgain()) {  // nobody has told it, so trying again is no use
        m_core.LogEvent(event::Warning, event::SignatureSession, CMsg::Text(msg::CardSignsOnce));
        return noKey;
    }
    if (refused == SigningSession::connectionLost) {
        m_core.LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::ReaderLost));
        const int pause = m_config->GetCSPModuleDescriptor()->GetAdvancedPinAutoRestart();
        // Rounds 1 to 4 reopen the session and sign, with a pause after each failure; round 5
        // gives up. If the task chose the hash and the key is still there, the loop is left with
        // the failed status, and the caller refuses this document instead of stopping everything.
        // A pause of zero or less in the configuration becomes 2.
        for (int attempt = 1; !status.wasSuccesful(); ++attempt) {
            if (attempt > cardAttempts) {
                if (hashFromTask && session.HasKey()) break;  // which just doesn't sign this hash
                m_core.LogEvent(event::Error, event::SignatureSession, CMsg::Text(msg::CardLost));
                return noKey;
            }
            if (!session.Reopen(SigningSession::AfterLoss)) return noKey;
            status = session.Sign(source, copy, settings);
            if (!status.wasSuccesful() && !m_progress.WaitWhileRunning(pause > 0 ? pause : 2))
                return SigningOutcome{EngineNotRunning, LeftInPlace};
        }
    }
    if (refused == VisibleSignatureDoesNotFit) {
        m_core.LogEvent(event::Error, event::Signature, CMsg::Text(msg::UnknownPageLayout));
        m_core.LogEvent(event::Info, event::Signature, CMsg::Text(msg::SignedInvisiblyInstead));
        logger.warn(
            "the signature field doesn't fit on the page: <x-origin> and <y-origin> say how far its "
            "lower left corner is from the corner that <anchor> names");
        settings.setProperties(CSignatureDescriptor::PDF);
        status = session.Sign(source, copy, settings);
    }
    if (!status.wasSuccesful() && m_progress.IsStopped())
        return SigningOutcome{EngineNotRunning, LeftInPlace};
    return std::nullopt;
}

// No outcome means that the document is to be signed. A move or copy that doesn't work is logged,
// and the document still counts as skipped.
std::optional<SigningOutcome> DocumentSigner::PassUnsigned(const TaskDocumentDescriptor& document, int mode) {
    if (mode != Modes::IGNORED && mode != Modes::MOVE && mode != Modes::COPY) return std::nullopt;
    const wxString& source = document.getSourcefile();
    m_core.LogEvent(event::Success, event::Signature, source, CMsg::Text(msg::DocumentSkipped));
    if (mode != Modes::IGNORED) {
        const bool move = mode == Modes::MOVE;
        const platform::SourceFile& from = document.getSource();
        const platform::TargetFile to =
            filing::PlaceOf(document.getDestdir(), text::path(document.getDestfile()));
        const bool done = move ? filing::Move(from, to.path()) : filing::Copy(from, to.path());
        m_core.LogEvent(done ? event::Success : event::Error, event::Signature, source,
                        CMsg::Text(move ? (done ? msg::DocumentMoved : msg::DocumentNotMoved)
                                        : (done ? msg::DocumentCopied : msg::DocumentNotCopied)));
    }
    return SigningOutcome{EngineSkipped, Skipped};
}

bool DocumentSigner::Prepare(const CTaskDescriptor& task, const wxString& content,
                             CSignatureDescriptor& settings) {
    // The algorithm is read before ApplyTask runs, so the caller must have put the right one into
    // the settings already.
    const auto& algorithm = hashAlgorithm(settings.getSignatureHashAlgo());
    const cordelapi::hash::CFileHash hash;
    unsigned key = msg::DocumentHash;
    wxString value;
    // For such a signature the bytes of the file are themselves the hash to log. An empty or
    // unreadable file falls through to the digest of the source.
    if (settings.isDigestSignature()) {
        // The document is a hash value already.
        if (const auto data = platform::readFile(text::path(content)); data && !data->empty()) {
            key = msg::HashOfHashFile;
            value = hash.bin2Hex(data->data(), int(data->size()));
        }
    }
    if (value.empty()) {
        const platform::Bytes& digest = task.document.getSource().digest(algorithm.id);
        value = hash.bin2Hex(digest.data(), int(digest.size()));
    }
    m_core.LogEvent(event::Success, event::Signature, task.document.getSourcefile(),
                    CMsg::Format(key, algorithm.name, value));
    return m_settings.ApplyTask(task, settings, m_hooks);
}

SigningOutcome DocumentSigner::MoveIntoPlace(const StagedDocument& staged) {
    const wxString &source = staged.source, &target = staged.target;
    const std::string name = platform::Path(text::path(target)).filename();
    for (int attempt = 1;; ++attempt) {
        // Opened anew in each round, because the folder may have gone away and come back during
        // the wait.
        const platform::TargetFile copy = staged.Open();
        const platform::Path to = copy.beside(name);
        // Its share may have gone away when the old file was out of the way.
        if (attempt > 1) platform::putBackIfMissing(to);
        // Asked before each move, as the document may have changed during signing or waiting, and
        // a signature of its old content must not take the place.
        if (!staged.IsCurrent()) {
            m_core.LogEvent(event::Info, event::Signature, source, CMsg::Text(msg::DocumentLocked));
            return {EngineFatal, LeftInPlace};
        }
        m_core.LogEvent(event::Info, event::Signature, text::fromBytes(staged.copy.native()),
                        CMsg::Format(msg::PlacingCopy, attempt, moveAttempts));
        if (staged.Move(copy.path(), to)) return {};
        if (errno == ENOENT && copy && !platform::fileFacts(copy.path())) {
            logger.warn(staged.copy.native(), " was taken away before it had its place");
            return {EngineNotRunning, LeftInPlace};
        }
        // A name that is too long or already taken doesn't get better by waiting, so these errors
        // end the loop at once. Earlier rounds log warnings, the last one an error.
        const bool isLast = attempt == moveAttempts || errno == ENAMETOOLONG || errno == EEXIST;
        logger.warn(text::path(target), " can't be written: ", std::strerror(errno));
        const event::Severity severity = isLast ? event::Error : event::Warning;
        if (platform::fileFacts(to))
            m_core.LogEvent(severity, event::Signature, target, CMsg::Text(msg::OldTargetNotDeleted));
        m_core.LogEvent(severity, event::Signature, source, CMsg::Text(msg::CopyNotPlaced));
        if (isLast) break;
        // The waits grow with the round: 1, 2, 3, 4. While the share is away, the loop below uses
        // up rounds without trying to move. If it is away from round 1 on, `attempt` climbs to 4
        // there, and the `for` makes it 5: one last try is left, after the same total wait of 10
        // as with five tries.
        if (!m_progress.WaitWhileRunning(attempt)) return {EngineNotRunning, LeftInPlace};
        // Not for ever: documents in other places wait behind this one.
        while (attempt + 1 < moveAttempts && IsAway(staged))
            if (!m_progress.WaitWhileRunning(++attempt)) return {EngineNotRunning, LeftInPlace};
    }
    ++m_progress.failed;
    return {EngineUnsupported, Failed};
}
