#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>

#include "apiext/src/SignatureStatus.h"
#include "core/src/filing/StagedDocument.h"
#include "core/src/signing/ImageConverter.h"
#include "core/src/signing/SignatureSettings.h"
#include "core/src/vocabulary/EngineResult.h"

class SigningSession;
class TaskDocumentDescriptor;
class SignResultDescriptor;
namespace cordelapi::core {
class CVerificationResult;
}

// What signing answers, and what its result descriptor says.
struct SigningOutcome {
    int answer = EngineSuccess;
    int result = 0;
    bool stopsCore = false;
};

// Signs one document after the other: into a copy beside its place, which is checked and takes the place at
// the end.
class DocumentSigner {
public:
    using Settings = cordelapi::core::CSignatureDescriptor;

    DocumentSigner(IEngineHost& core, std::shared_ptr<Quillmark::Configuration::CConfiguration> config,
                   EngineProgress& progress, ISignatureHooks& hooks);

    SignatureSettings& GetSettings() { return m_settings; }

    SigningOutcome Sign(SigningSession& session, CTaskDescriptor& task, const Settings& prepared,
                        SignResultDescriptor& result);
    // The same in two steps. `staged` remains empty when there is nothing to place.
    SigningOutcome SignStaged(SigningSession& session, CTaskDescriptor& task, const Settings& prepared,
                              SignResultDescriptor& result, StagedDocument& staged);
    SigningOutcome Place(StagedDocument& staged, SignResultDescriptor& result);
    // Replaces the target, also when its share goes away meanwhile for a moment. One that is signed in its
    // own place keeps its access rights. LeftInPlace: that document has changed since it was opened, or the
    // engine stops.
    SigningOutcome MoveIntoPlace(const StagedDocument& staged);

    // What signing consists of, for signatures that others make. An outcome means that the document ends
    // there; `content` leads to what is signed.

    // Does with a document what the mode of such files says when they aren't to be signed.
    std::optional<SigningOutcome> PassUnsigned(const TaskDocumentDescriptor& document, int mode);
    // Adds to the settings what the task wants. True when it chooses the hash algorithm.
    bool Prepare(const CTaskDescriptor& task, const wxString& content, Settings& settings);
    // Drops what others have left beside the document's place.
    void TidyDaily(const TaskDocumentDescriptor& document, std::chrono::hours firstAfter = {});
    // Looks at the signed copy, which `opened` leads to, if the configuration says so.
    std::optional<SigningOutcome> Check(const CTaskDescriptor& task, const Settings& settings,
                                        const wxString& content, const StagedDocument& copy,
                                        const platform::TargetFile& opened, bool checksTime = false);

private:
    std::optional<SigningOutcome> TryAgain(SigningSession& session, const wxString& source,
                                           const platform::Path& copy, Settings& settings, bool hashFromTask,
                                           cordelapi::core::CSignatureStatus& status);
    SigningOutcome Refuse(const wxString& source, const cordelapi::core::CSignatureStatus& status);
    std::function<void()> SuccessReport(const wxString& source, const Settings& settings,
                                        std::chrono::steady_clock::duration elapsed) const;
    bool CheckSignedResult(const CTaskDescriptor& task, const Settings& settings, const wxString& content,
                           const StagedDocument& copy, const platform::TargetFile& opened, bool checksTime);
    bool CheckDocument(const wxString& source, const cordelapi::core::CVerificationResult& answer);

    IEngineHost& m_core;
    const std::shared_ptr<Quillmark::Configuration::CConfiguration> m_config;
    EngineProgress& m_progress;
    ISignatureHooks& m_hooks;
    SignatureSettings m_settings;
    ImageConverter m_converter;
    std::map<platform::Path, std::chrono::steady_clock::time_point>
        m_nextTidying;                                         // of folders of signed documents
    std::chrono::steady_clock::time_point m_nextForgetting{};  // of those that had none for long
};
