/*
 * Brings the signing server up, runs its signing sessions and takes everything down again.
 * StartApp goes from configuration to logs, provider, key source and auto-start, and to the
 * console last; each step uses what the ones before it have set up. Starting, stopping, pausing
 * and resuming go through m_control, which several threads share and which hands out the engine of
 * the moment. Configuration and certificates are replaced as whole objects, so a method takes its
 * own pointer once and works with that one to its end.
 */
#include "core/src/core/QuillmarkCore.h"

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/SmartcardModule.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/IRemoteConnector.h"
#include "core/src/engines/EngineFactory.h"
#include "core/src/engines/ISignatureEngine.h"
#include "core/src/logging/LogTargetFactory.h"
#include "core/src/remotesign/RemoteSignRecords.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/Msg.h"
#include "platform/Activity.h"
#include "platform/Certificates.h"
#include "platform/Files.h"
#include "platform/Log.h"
#include "platform/OwnPlaces.h"

using Quillmark::Configuration::CConfiguration;

namespace {

const platform::Logger logger("Quillmark.QuillmarkCore");

// What nobody else may have signed, shown or replaced by naming it.
void KeepToOurselves(const ApplicationContext& context) {
    using cordelapi::text::path;
    const platform::Path certificates = platform::storeRoot(), user = platform::settingsHome() / "quillmark";
    for (const platform::Path& place : std::initializer_list<platform::Path>{
             certificates, "/etc/quillmark", user / "settings", user / "notes.key",
             path(context.GetConfigfile()), path(context.GetReaderConfigLocation())})
        platform::keepToOurselves(place);
    // Whoever may write to a folder can swap the files in it, whatever the mode of the files. The
    // mask 022 picks the write bits of group and others: 0775 gives 020 and a warning, 0755 gives
    // 0. Nothing is changed here, the administrator is only told.
    for (const platform::Path& folder :
         {platform::Path(path(context.GetConfigfile())).parent_path(), user.parent_path(), user})
        if (const auto facts = platform::fileFacts(folder); facts && (facts->mode & 022) != 0)
            logger.warn("others may replace the server's own settings: chmod go-w ", folder.native());
    const auto keys = platform::fileFacts(certificates / "MY");
    // Stricter than for the settings: the mask 077 covers reading and searching too, so 0750 gives
    // 050 and a warning, and only modes such as 0700 pass.
    if (keys && (keys->mode & 077) != 0)
        logger.warn("others may look into the folder of the signing keys: chmod 700 ",
                    (certificates / "MY").native());
}

// Only builds the path; whether such a file exists is for the caller to find out.
wxString ResourceFile(const ApplicationContext& context, const wxString& name) {
    namespace text = cordelapi::text;
    return text::fromUtf8(platform::joinPath(text::path(context.GetRessourcePath()), text::path(name)));
}

}

QuillmarkCore::QuillmarkCore(ApplicationContext* context) : m_context(context) {}

// The order matters. The session ends first, then the console is stopped and deleted while engine,
// provider and logs still exist for its last connections. Only then is the engine dropped. The
// closing event goes straight to the configured log, so the view's list, e-mail and registered
// targets don't get it.
QuillmarkCore::~QuillmarkCore() {
    platform::LogScope scope(logger, "QuillmarkCore::dtor()");
    m_control.Stop(EngineControl::Nobody);
    m_control.Settle();  // cuts short what connections of the console are waiting for
    if (m_remoteConnector) m_remoteConnector->Stop();
    m_remoteConnector.reset();
    m_control.Drop();
    m_configuredSlot.LogEvent(event::Success, event::BaseApplication, {}, CMsg::Text(msg::AppClosed));
}

// To be called after setCallerIsService and SetView, as the steps below already look at both.
void QuillmarkCore::StartApp(bool reloadConfig) {
    const platform::Activity atWork(platform::Activity::work);
    m_control.SetStatus(AppStarted);
    LoadConfig(reloadConfig);
    KeepToOurselves(*m_context);
    // Has to come before InitProvider, which picks the file of error texts by the language of the
    // context.
    if (m_callerIsService) ApplyLanguage();
    InitLoggers();

    LogEvent(event::Success, event::BaseApplication, CMsg::Text(msg::AppStarted));
    if (m_profileSelectionCanceled)
        LogEvent(event::Info, event::BaseApplication, CMsg::Text(msg::ProfileChoiceCancelled));
    LogEvent(event::Success, event::BaseApplication, CMsg::Format(msg::ProfileUsed, m_profileName));
    const wxString& configfile = m_context->GetConfigfile();
    LogEvent(event::Success, event::BaseApplication, configfile,
             CMsg::Format(msg::ConfigurationRead, configfile));

    const auto config = GetConfig();
    // Decides which key is used: with remote signing no local key source is opened below, and
    // StartEngine asks for a remote certificate instead of a local one.
    m_useRemoteSign = config->GetRemoteSignDescriptor()->IsActivated();

    InitProvider();
    if (m_view) m_view->SetStatusText(CMsg::Text(msg::Ready));
    if (!m_useRemoteSign) InitCSP();
    if (config->IsAutostart()) DoAutostart();
    StartRemoteConsole();
}

// Last of all: its connections use everything else.
void QuillmarkCore::StartRemoteConsole() {
    const auto config = GetConfig();
    const CRemoteConnDescriptor& console = *config->GetRemoteConnDescriptor();
    // m_remoteConnector then stays null, which is why the destructor and the console queries test
    // it.
    if (!console.IsActivated()) return;
    if (console.HasDeliveredPassword())
        logger.warn("the remote console still has an account with the delivered password: change it in ",
                    cordelapi::text::utf8(config->GetConfigFileName()));
    m_remoteConnector = MakeRemoteConnector();
    m_remoteConnector->Initialize(this);
    // The answer isn't used: without a console the core goes on signing, and
    // IsRemoteConsoleRunning shows how it stands.
    m_remoteConnector->Start();
}

// German is the fallback for any number but English and Polish. With Polish `german` is false, so
// CMsg::m_iLanguage becomes 0 and the texts are English, while the context still gets the code for
// Polish.
void QuillmarkCore::ApplyLanguage() {
    const int language = GetConfig()->GetLanguage();
    const bool german = language != CConfiguration::ENGLISH && language != CConfiguration::POLISH;
    CMsg::m_iLanguage = german;
    cordelapi::core::CSmartcardModule::SetLanguage(german);
    m_context->SetLanguage(CConfiguration::encodeLanguageCode(german ? CConfiguration::GERMAN : language));
}

// A slot only points to its target. It is emptied before the assignment deletes the old logger,
// and filled again only after Initialize, so other threads never log to a deleted or half-prepared
// target.
void QuillmarkCore::InitLoggers() {
    m_emailSlot.Set(nullptr);
    m_emailLogger = CLogTargetFactory::GetLogger(CConfiguration::EMAIL);
    m_emailLogger->Initialize(this);
    m_emailSlot.Set(m_emailLogger.get());
    m_configuredSlot.Set(nullptr);
    m_configuredLogger = CLogTargetFactory::GetLogger(GetConfig()->GetLoggerTypeId());
    if (m_configuredLogger)
        m_configuredLogger->Initialize(this);
    else
        logger.warn("events go to no log: there is no log target of type ", GetConfig()->GetLoggerTypeId());
    // May be null after an unknown type; the core runs on without this log.
    m_configuredSlot.Set(m_configuredLogger.get());
}

void QuillmarkCore::InitProvider() {
    // The new provider comes first: the old one borrows the resolver and the suitability list, and
    // must be gone before those are replaced below.
    SetSignatureProvider(std::make_unique<cordelapi::core::CSignatureProvider>());
    cordelapi::core::CSignatureProvider::SetLanguage(m_context->GetLanguage());

    const wxString codes =
        ResourceFile(*m_context, wxString::Format("ERRORCODES-%s.xml", m_context->GetLanguage()));
    logger.debug("Initialize errorcodes from file: ", cordelapi::text::utf8(codes));
    m_errorCodes = std::make_unique<cordelapi::core::XMLErrorCodeResolver>();
    if (m_errorCodes->Initialize(codes))
        m_provider->AttachErrorCodeResolver(m_errorCodes.get());
    else
        LogEvent(event::Error, event::BaseApplication, codes, CMsg::Format(msg::NoErrorTexts, codes));

    const wxString policy = ResourceFile(*m_context, m_context->GetAlgorithmSuitability());
    // A missing file is no error, the provider then works without a suitability list. One that
    // exists but can't be read is reported below.
    if (!platform::fileFacts(cordelapi::text::path(policy))) return;
    m_suitability = std::make_unique<cordelapi::core::CAlgorithmSuitability>();
    if (m_suitability->Initialize(policy)) {
        m_suitability->setModel(-1);
        m_provider->AttachAlgorithmSuitability(m_suitability.get());
    } else {
        LogEvent(event::Error, event::BaseApplication, policy, CMsg::Format(msg::BadSuitabilityFile, policy));
    }
}

void QuillmarkCore::SetSignatureProvider(std::unique_ptr<cordelapi::core::CSignatureProvider> provider) {
    m_control.Drop();  // it signs with the old one
    m_provider = std::move(provider);
}

// With `reload` false and a configuration present nothing is read, but the session limit is still
// set back to the configured one.
void QuillmarkCore::LoadConfig(bool reload) {
    if (reload || !GetConfig()) {
        // Only the first start may write defaults: a typing error must not replace what signs now.
        const std::shared_ptr<const CConfiguration> fresh =
            GetConfig() ? CConfiguration::Read(m_context) : std::make_shared<CConfiguration>(m_context);
        if (fresh) {
            // Threads that hold the old configuration keep it until they let go. For the texts,
            // Polish gives 0 (English) in a service and 1 (German) in a program with windows.
            m_config = fresh;
            // As when a service started: there is no Polish text.
            CMsg::m_iLanguage = fresh->GetLanguage() != CConfiguration::ENGLISH &&
                                !(m_callerIsService && fresh->GetLanguage() == CConfiguration::POLISH);
        } else {
            LogEvent(event::Error, event::BaseApplication, m_context->GetConfigfile(),
                     CMsg::Text(msg::NoConfiguration));
        }
    }
    CopySessionConstraint();
}

void QuillmarkCore::CopySessionConstraint() {
    const auto config = GetConfig();
    const auto* constraint = config->GetSignatureSessionConstraint();
    SetSessionConstraint(constraint->GetMode(), constraint->GetLimit());
}

// Holds until the next LoadConfig or UpdateConfig, which both copy the configured limit over it.
void QuillmarkCore::SetSessionConstraint(int mode, long limit) {
    m_constraintMode = mode;
    m_constraintLimit = limit;
}

// The new configuration is in force at once, even if it can't be stored. The result speaks of
// storing alone: without `store` it is true.
bool QuillmarkCore::UpdateConfig(std::shared_ptr<const CConfiguration> config, bool store) {
    m_config = config;
    CopySessionConstraint();
    // A card or key file may have changed although its kind has not. Before StartApp there is none to open.
    if (m_provider && (config->GetCSPMode() != m_cspMode || config->isCSPModeWithOpenSSL())) {
        LogEvent(event::Info, event::BaseApplication, CMsg::Text(msg::KeySourceChanged));
        InitCSP();
    }
    return !store || SaveConfig();
}

// Changes a copy, since other threads may be reading the present configuration. It doesn't go
// through UpdateConfig, which could open the key source again and would reset the session limit,
// and this is called while a card number is being entered.
void QuillmarkCore::SetPacePINCache(const Quillmark::Configuration::CPacePINCache& cache, bool store) {
    const auto changed = std::make_shared<CConfiguration>(*GetConfig());
    *changed->GetCSPModuleDescriptor()->GetPacePINCache() = cache;
    m_config = changed;
    if (store) SaveConfig();
}

bool QuillmarkCore::SaveConfig() {
    const auto config = GetConfig();
    if (!config) return false;
    const wxString file = config->GetConfigFileName();
    // Stores a copy, because the shared configuration is const.
    const bool stored = CConfiguration(*config).Store();
    if (stored)
        LogEvent(event::Success, event::BaseApplication, file, CMsg::Format(msg::ConfigurationSaved, file));
    else
        LogEvent(event::Error, event::BaseApplication, file, CMsg::Format(msg::ConfigurationNotSaved, file));
    return stored;
}

int QuillmarkCore::Start(bool silent) {
    return Start(silent, ConfiguredPin());
}

// In a paused core this is a resume: `silent` and `pin` are then ignored and the session goes on
// with its engine.
int QuillmarkCore::Start(bool silent, const wxString& pin) {
    return GetStatus() == Paused ? Resume() : StartEngine(EngineControl::Operator, silent, pin);
}

// Unlike Start it doesn't resume: what an operator has paused isn't continued by the core itself.
int QuillmarkCore::StartByItself(bool silent) {
    return StartEngine(EngineControl::Itself, silent, ConfiguredPin());
}

wxString QuillmarkCore::ConfiguredPin() const {
    const auto config = GetConfig();
    return config ? config->GetCSPModuleDescriptor()->GetAdvancedPin() : wxString();
}

// Checks what a session needs, brings up the engine and then shows the session in the title.
// Failure comes back when m_control refuses the start, something needed is missing, the engine has
// a problem or the start is no longer wanted.
int QuillmarkCore::StartEngine(EngineControl::Starter by, bool silent, const wxString& pin) {
    const platform::Activity atWork(platform::Activity::work);
    EngineControl::Start start(m_control, by);
    if (!start) return Failure;
    const auto config = GetConfig();
    const auto certificate = GetCertificate();
    const auto remoteCert = GetRemoteSignCertInfo();
    bool ready = true;
    // Doesn't return at the first problem, so the log names each missing thing in one attempt.
    const auto refuse = [&](unsigned key) {
        LogEvent(event::Error, event::SignatureSession, CMsg::Text(key));
        ready = false;
    };
    if (m_useRemoteSign && !remoteCert) refuse(msg::NoRemoteCertificate);
    // A local key needs both a selected certificate and an open key source. A core that only
    // time-stamps, or one that signs remotely, needs neither.
    const bool needsKey = !m_useRemoteSign && !m_timestampInstance;
    if (needsKey && (!certificate || !m_hasKeySource)) refuse(msg::CertificateUnusable);
    if (!config) refuse(msg::NoConfiguration);
    if (!ready) return Failure;

    const unsigned problem = BringUpEngine(start, silent, pin);
    // A start that was called off meanwhile still fails, but isn't logged as an error.
    if (problem && start.IsWanted()) refuse(problem);
    if (problem || !start.Succeed()) return Failure;

    unsigned title = 0;
    if (certificate) {
        writeSignCertInfoFile(certificate->getValidTo());
        title = certificate->isQualified() ? msg::TitleQualified : msg::TitleSigning;
    } else if (remoteCert) {
        writeSignCertInfoFile(remoteCert->validto);
        title = remoteCert->IsQualified() ? msg::TitleQualified : msg::TitleSigning;
    }
    // The later assignment wins: advanced mode goes before time-stamping, and that before the kind
    // of certificate. A qualified certificate in advanced mode therefore shows TitleAdvanced.
    if (m_timestampInstance) title = msg::TitleTimestamp;
    if (config->GetAdvancedMode()) title = msg::TitleAdvanced;
    SetTitle(CMsg::Text(title));
    return Success;
}

// Answers with the message that says what went wrong, or 0.
unsigned QuillmarkCore::BringUpEngine(EngineControl::Start& start, bool silent, const wxString& pin) try {
    const std::shared_ptr<ISignatureEngine> engine =
        CEngineFactory::GetEngine(GetConfig()->GetOperationMode());
    if (!engine) return msg::EngineNotInitialized;
    start.Use(engine);
    LogEvent(event::Success, event::BaseApplication,
             CMsg::Format(msg::EngineInitialized, engine->GetEngineName()));
    if (engine->Initialize(this) != EngineSuccess) return msg::EngineNotInitialized;
    // The 0 means only that there is nothing to report; start.Succeed() in StartEngine has the
    // last word.
    if (!start.IsWanted()) return 0;  // no PIN for a session that nobody wants
    const int answer = engine->Start(silent, pin);
    return answer == EngineSuccess         ? 0
           : answer == EngineMisconfigured ? msg::EngineNotInitialized  // it has said why
                                           : msg::SessionNotStarted;
} catch (const std::exception& error) {  // such as no thread left
    // An exception becomes an ordinary message here, so it doesn't reach the host or a console
    // connection that asked for the start.
    logger.error("the engine can't start: ", error.what());
    return msg::SessionNotStarted;
}

int QuillmarkCore::Stop() {
    return Stop(EngineControl::Itself);
}

int QuillmarkCore::StopForGood() {
    return Stop(EngineControl::Operator);
}

// `next` says who may start the core afterwards: Itself leaves it free to do so, Operator doesn't.
// The view is refreshed before Settle, which may wait, so the operator sees the change at once.
// The answer is Success even if no session was running.
int QuillmarkCore::Stop(EngineControl::Starter next) {
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::SessionClosed));
    m_control.Stop(next);
    if (m_view) m_view->RefreshState();
    m_control.Settle();
    SetTitle(CMsg::Text(msg::Ready));
    return Success;
}

// Fails unless the core is running.
int QuillmarkCore::Pause() {
    if (!m_control.Change(Running, Paused)) return Failure;
    m_control.Settle();
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::SessionPaused));
    if (const auto certificate = GetCertificate())
        SetTitle(CMsg::Text(certificate->isQualified() ? msg::TitleQualifiedPaused : msg::TitlePaused));
    // Set last, so that it replaces the title chosen by certificate.
    if (GetConfig()->GetAdvancedMode()) SetTitle(CMsg::Text(msg::TitleAdvancedPaused));
    return Success;
}

// The reverse of Pause, with the engine that is already there. Certificate, key source and PIN
// aren't looked at again, as StartEngine would do.
int QuillmarkCore::Resume() {
    if (!m_control.Change(Paused, Running)) return Failure;
    m_control.Settle();
    LogEvent(event::Info, event::SignatureSession, CMsg::Text(msg::SessionResumed));
    SetTitle(CMsg::Text(m_timestampInstance ? msg::TitleTimestamp : msg::TitleSigning));
    return Success;
}

// This and the getters below take their own pointer to the engine first, so a stop on another
// thread can't delete it between the test and the call. Without an engine they answer with a
// neutral value.
wxString QuillmarkCore::GetEngineName() const {
    const auto engine = m_control.GetEngine();
    return engine ? engine->GetEngineName() : wxString("<UNKNOWN>");
}

int QuillmarkCore::GetTotalProcessed() const {
    const auto engine = m_control.GetEngine();
    return engine ? engine->GetTotalProcessed() : 0;
}

int QuillmarkCore::GetSuccesfulProcessed() const {
    const auto engine = m_control.GetEngine();
    return engine ? engine->GetTotalSuccess() : 0;
}

int QuillmarkCore::GetErroneousProcessed() const {
    const auto engine = m_control.GetEngine();
    return engine ? engine->GetTotalFailed() : 0;
}

wxDateTime QuillmarkCore::GetSessionStart() const {
    const auto engine = m_control.GetEngine();
    // A default wxDateTime is invalid: test IsValid() before formatting it.
    return engine ? engine->GetSessionStart() : wxDateTime();
}

bool QuillmarkCore::IsRemoteSigningSupported() const {
    const auto engine = m_control.GetEngine();
    return m_remoteConnector && engine && engine->AcceptsConsoleDocuments();
}

bool QuillmarkCore::IsRemoteConsoleRunning() const {
    return m_remoteConnector && m_remoteConnector->GetStatus() == IRemoteConnector::Running;
}

int QuillmarkCore::RemoteUserSignDocument(const wxString& user, const wxString& document,
                                          SignResultDescriptor* result) {
    // The conditions of IsRemoteSigningSupported are tested again on this pointer, so the engine
    // that was asked is also the one that signs, even if the session changes in between.
    const auto engine = m_control.GetEngine();
    if (!m_remoteConnector || !engine || !engine->AcceptsConsoleDocuments()) return Failure;
    // Logged before signing: the event records the request, not its outcome.
    LogEvent(event::Success, event::RemoteConnector, CMsg::Format(msg::ConsoleSign, user, document));
    return engine->Sign(document, result);
}

// The flag also decides the handling of Polish, whether StartApp applies the language and whether
// a card access number may be asked for. The provider's copy is static, so this works before a
// provider exists.
void QuillmarkCore::setCallerIsService(bool service) {
    m_callerIsService = service;
    cordelapi::core::CSignatureProvider::SetCallerIsService(service);
}

wxString QuillmarkCore::GetVersion() const {
    return CMsg::Text(msg::Version) + " (Lib " + cordelapi::core::CSignatureProvider::getVersion() + ")";
}

wxString QuillmarkCore::GetInstanceName() const {
    return m_context->GetInstanceId();
}

void QuillmarkCore::SetView(std::unique_ptr<IBaseView> view) {
    m_view = std::move(view);
}

void QuillmarkCore::SetTitle(const wxString& title) {
    if (m_view) m_view->SetTitle(title);
}
