/*
 * Runs an engine that gets its work from database rows and keeps its own row there up to date.
 * Initialize opens the database, checks its version, finds the engine's row and only then makes
 * the worker, without which Start gives up. Running servers share a lock on a presence file in the
 * spool folder; one that can make its lock exclusive on leaving was the last, writes Stopped and
 * clears up. A status that can't be written is only logged, while a database or row that can't be
 * used ends the initialisation.
 */
#include "core/src/engines/queue/SOAPEngine.h"

#include <sys/file.h>
#include <unistd.h>

#include <thread>

#include "apiext/src/CertRaw.h"
#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/queue/SOAPEngineWorker.h"
#include "core/src/filing/Filing.h"
#include "core/src/remotesign/IRemoteSignConnector.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Certificates.h"
#include "platform/Log.h"

namespace text = cordelapi::text;
using cordelapi::core::CCertRaw;

namespace {

const platform::Logger logger("Quillmark.CSOAPEngine");

constexpr std::chrono::minutes lastRunPause{1};
constexpr const char* presenceFile = ".servers";

// A file that can't be read counts as no certificate, so SaveSignCertToFile doesn't overwrite it
// and DeleteSignCertFile leaves it where it is.
bool IsCertificate(const platform::Path& file) {
    const auto content = platform::readFile(file, 1 << 20);
    return content && platform::certFacts(*content);
}

}

CSOAPEngine::CSOAPEngine() = default;
// Members go in reverse order of declaration. Without the explicit reset m_unclaimed, declared
// after the worker, would be gone while the worker still exists.
CSOAPEngine::~CSOAPEngine() {
    m_worker.reset();  // it works with all the rest
}

wxString CSOAPEngine::GetEngineName() {
    return CMsg::Text(msg::QueueName);
}

int CSOAPEngine::Initialize(IEngineHost* core) {
    CBaseEngine::Initialize(core);
    // Files that hold a hash value get a plain signature of it.
    cordelapi::core::CSignatureDescriptor& digest = GetSignatureSettings().For(FileDigest);
    digest.setProperties(cordelapi::core::CSignatureDescriptor::DIGEST);
    digest.setTimestampURL({});
    digest.setRASSignatuePadding(0);

    m_settings = GetConfig()->GetSOAPDescriptor();
    m_database = std::make_unique<QueueDatabase>(*m_settings, IsRemoteSigning());
    if (!OpenDatabase() || !CheckDatabaseVersion()) {
        core->LogEvent(event::Error, event::Configuration, CMsg::Text(msg::QueueDatabaseNotConnected));
        return EngineMisconfigured;
    }
    core->LogEvent(event::Success, event::SoapConnector, CMsg::Text(msg::QueueDatabaseConnected));
    if (!RetrieveEngine()) {
        core->LogEvent(event::Error, event::Configuration, CMsg::Text(msg::QueueAccessIncomplete));
        return EngineMisconfigured;
    }
    // Made before the folder is checked: with the folder missing Initialize answers
    // EngineMisconfigured, yet a later Start finds a worker.
    m_worker = std::make_unique<CSOAPEngineWorker>(*this, *m_settings);
    core->LogEvent(event::Success, event::Configuration, CMsg::Text(msg::QueueInitialized));
    if (filing::IsWritableFolder(m_spool)) {
        // Before the first Start no presence is held, so this joins for a moment to see whether
        // another server runs. If none does, a status left by a killed server is replaced with
        // Stopped.
        Leave();
        return EngineSuccess;
    }
    const wxString folder = text::fromPath(m_spool.native());
    core->LogEvent(event::Fatal, event::Configuration, folder, CMsg::Format(msg::SpoolFolderMissing, folder));
    AwaitFolder(m_spool);
    // Other servers may see the folder and work there.
    if (!m_settings->IsMultiEngineModus()) UpdateEngineStatus(QueueDatabase::Stopped);
    return EngineMisconfigured;
}

// Takes a shared lock on the presence file, trying again every 20 ms while somebody holds it
// exclusively. Running out of time isn't an error: the engine then goes on without a presence.
void CSOAPEngine::Join() {
    const platform::Path file = m_spool / presenceFile;
    // One that is just clearing the row deletes the file soon. Any other lock was brought here by somebody.
    const auto end = Clock::now() + farewell + 5 * CSOAPEngineWorker::second;
    while (Clock::now() < end) {
        m_presence = platform::openOwnFile(file).opened;
        if (m_presence < 0) return;
        // Only EWOULDBLOCK means that somebody is in the way. Other errors, as on a file system
        // without locks, don't hold up the start.
        const bool isBusy = ::flock(m_presence, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
        // The last server unlinks the file while it holds the lock. We may have opened it just
        // before and locked it just after; no later server would find that nameless file, so the
        // locked one must still be the one with the name.
        const auto held = platform::fileFacts(m_presence), named = platform::fileFacts(file);
        if (!isBusy && held && named && held->isSameFile(*named)) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    m_presence = platform::Descriptor();
}

// Say A and B both run. A can't get the exclusive lock, as B shares it, and just closes its
// descriptor. When B leaves it gets the lock, writes Stopped, deletes the certificate file it
// saved and removes the presence file.
void CSOAPEngine::Leave() {
    const bool hasRun = m_presence >= 0;
    if (!hasRun) Join();
    // Without a descriptor, or where locks don't work, this server counts as the last. A failed
    // attempt may cost the shared lock too, but the descriptor is given up below anyway.
    const bool isLast = m_presence < 0 || ::flock(m_presence, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
    // Written while the exclusive lock is held: a server that starts now waits in Join and writes
    // its Running afterwards, so our Stopped doesn't replace it.
    if (isLast) UpdateEngineStatus(QueueDatabase::Stopped);
    if (isLast && hasRun && !DeleteSignCertFile())
        logger.warn("the file of the signing certificate could not be deleted");
    // Unlinked before the descriptor closes and frees the lock, so that those waiting in Join
    // notice the change and open a new file.
    if (isLast) ::unlink((m_spool / presenceFile).c_str());
    m_presence = platform::Descriptor();
}

bool CSOAPEngine::OpenDatabase() {
    try {
        m_database->Open();
        return true;
    } catch (const std::exception& error) {
        GetCore()->LogEvent(event::Error, event::Configuration,
                            CMsg::Format(msg::EventDatabaseError, text::fromBytes(StartFailure(error))));
        return false;
    }
}

bool CSOAPEngine::CheckDatabaseVersion() {
    int version = 0;
    try {
        version = m_database->ReadVersion();
    } catch (const std::exception& error) {
        logger.error("got ", StartFailure(error));
    }
    // When reading fails version is still 0, which goes through the same comparison and into the
    // same event.
    const bool known = version >= QueueDatabase::oldestVersion;
    GetCore()->LogEvent(known ? event::Info : event::Error, event::SoapConnector,
                        known ? CMsg::Format(msg::QueueVersion, version)
                              : CMsg::Format(msg::QueueVersionWrong, QueueDatabase::oldestVersion, version));
    return known;
}

bool CSOAPEngine::RetrieveEngine() {
    const auto log = [this](event::Severity severity, const wxString& file, const wxString& message) {
        GetCore()->LogEvent(severity, event::SoapConnector, file, message);
    };
    try {
        auto& create = *m_settings->GetSelfCreateEngineSetting();
        // The id must be set before UseEngine asks for it. An exception from finding or making the
        // row ends in the catch below, so Initialize fails.
        if (create.isActivated()) m_settings->SetEngineId(FindOrCreateEngine(create));
        const QueueDatabase::Engine engine = m_database->UseEngine(m_settings->GetEngineId());
        if (!engine.name || !engine.spoolFolder) {
            log(event::Fatal, {},
                CMsg::Text(msg::NoQueueConnector) +
                    wxString::Format(" (engine-id %d)", m_settings->GetEngineId()));
            return false;
        }
        log(event::Success, *engine.spoolFolder,
            CMsg::Format(msg::QueueConnected, *engine.name, *engine.spoolFolder));
        m_spool = platform::normalPath(filing::FolderOf(*engine.spoolFolder));
        m_certificateFile = engine.certificateFile;
        return true;
    } catch (const std::exception& error) {
        logger.error("got ", StartFailure(error));
        GetCore()->LogEvent(event::Error, event::BaseApplication, CMsg::Text(msg::QueueDatabaseNotConnected));
        return false;
    }
}

int CSOAPEngine::FindOrCreateEngine(Quillmark::Configuration::CSOAPSelfCreateEngineSettings& settings) {
    // Returned like an id: RetrieveEngine sets -999 and asks UseEngine for it as for any other.
    constexpr int none = -999;
    const wxString name = settings.getEngineNameEnv();
    const auto log = [this](event::Severity severity, const wxString& message) {
        GetCore()->LogEvent(severity, event::SoapConnector, message);
    };
    log(event::Warning, CMsg::Text(msg::QueueEngineIsMade));
    log(event::Info, CMsg::Format(msg::QueueEngineSearched, name));
    std::optional<int> id = m_database->FindEngine(name);
    unsigned found = msg::QueueEngineFound;
    if (!id) {
        log(event::Warning, CMsg::Format(msg::QueueEngineMissing, name));
        m_database->CreateEngine(settings);
        log(event::Info, CMsg::Format(msg::MakingQueueEngine, name));
        id = m_database->FindEngine(name);
        found = msg::QueueEngineMade;
    }
    if (!id) {
        log(event::Error, CMsg::Format(msg::QueueEngineNotMade, name));
        return none;
    }
    log(event::Success, CMsg::Format(found, name));
    log(event::Info, CMsg::Format(msg::QueueEngineUsed, *id));
    return *id;
}

int CSOAPEngine::Start(bool silent, const wxString& pin) {
    const int result = CBaseEngine::Start(silent, pin);
    if (result != EngineSuccess) return result;
    if (!m_worker) {
        CBaseEngine::Stop();
        Leave();
        return EngineUnsupported;
    }
    // Joined before Running is written. The other way round, a server just leaving as the last one
    // could write Stopped over it.
    Join();
    // The answer isn't looked at: without the certificate file the engine still signs, and the
    // reason has been logged.
    SaveSignCertToFile();
    UpdateEngineStatus(QueueDatabase::Running);
    m_worker->start();
    return result;
}

// The worker looks at the state of the engine before each task.
int CSOAPEngine::Pause() {
    const int result = CBaseEngine::Pause();
    UpdateEngineStatus(QueueDatabase::Paused);
    return result;
}

int CSOAPEngine::Resume() {
    const int result = CBaseEngine::Resume();
    UpdateEngineStatus(QueueDatabase::Running);
    return result;
}

int CSOAPEngine::Stop() {
    const int result = CBaseEngine::Stop();
    if (!m_worker) return result;
    m_database->EndWithin(farewell);
    m_worker->stop();
    // The presence lock is kept until the worker has been stopped, or another server could take
    // itself for the last one while we still sign.
    Leave();
    return result;
}

int CSOAPEngine::Abort(const wxString& reason) {
    GetCore()->LogEvent(event::Fatal, event::SignatureSession, CMsg::Format(msg::QueueError, reason));
    GetCore()->SetWaiting(true);
    GetCore()->Stop();
    return EngineNotRunning;
}

bool CSOAPEngine::SaveSignCertToFile() {
    const auto log = [this](event::Severity severity, const wxString& message) {
        GetCore()->LogEvent(severity, event::Configuration, m_certificateFile, message);
    };
    if (m_certificateFile.empty()) {
        log(event::Warning, CMsg::Text(msg::CertificateFileNotNamed));
        return false;
    }
    platform::Bytes content;
    if (IsRemoteSigning()) {
        if (const auto remote = GetCore()->GetRemoteSignCertInfo()) content = remote->certdata;
    } else if (const auto certificate = GetCore()->GetCertificate()) {
        content.assign(certificate->getCertblob(), certificate->getCertblob() + certificate->getCertsize());
    }
    if (content.empty()) {
        log(event::Info, CMsg::Text(msg::CertificateFileNotWanted));
        return false;
    }
    // Whoever may write to the database names the file, and it could be any.
    const platform::Path file = SettingPath(m_certificateFile);
    platform::TargetFile place(file.parent_path(), file);
    // An existing file is replaced only when it holds a certificate, such as one from an earlier
    // run. Anything else under that name stays, and a warning is logged.
    const bool isFree = place && (!platform::fileFacts(place.path()) || IsCertificate(place.path()));
    const bool saved = isFree && platform::writeFile(place.path(), content);
    if (saved) m_savedCertificate.emplace(std::move(place));
    log(saved ? event::Success : event::Warning,
        CMsg::Format(saved ? msg::CertificateFileWritten : msg::CertificateFileNotWritten,
                     m_certificateFile));
    return saved;
}

bool CSOAPEngine::DeleteSignCertFile() {
    if (!m_savedCertificate || !IsCertificate(m_savedCertificate->path())) return true;  // it isn't ours
    return ::unlink(m_savedCertificate->path().c_str()) == 0 || errno == ENOENT;
}

QueueDatabase::Server CSOAPEngine::DescribeServer() const {
    QueueDatabase::Server server;
    server.version = GetCore()->GetVersion();
    server.signsBatches = IsRemoteSigning() && GetCore()->IsRemoteSignBatchSigningSupported();
    // With a remote connector the text is its type, a dot and the level, so ADVANCED gives the
    // type, "." and the text for AESIG. Otherwise the local certificate decides, and with neither
    // the signature stays as Server initialises it.
    if (const auto* connector = GetRemoteSignConnector()) {
        const auto* settings = GetConfig()->GetRemoteSignDescriptor();
        const int type = settings->GetSignatureType();
        server.signsRemotely = true;
        server.signature =
            connector->GetConnectorTypeStr() + "." +
            (type == CRemoteSignDescriptor::ADVANCED ? CCertRaw::getEUQualificationLevelDesc(CCertRaw::AESIG)
             : type == CRemoteSignDescriptor::QUALIFIED
                 ? CCertRaw::getEUQualificationLevelDesc(CCertRaw::QESIG)
                 : settings->GetSignatureTypeStr());
    } else if (const auto certificate = GetCore()->GetCertificate()) {
        // Whether for a person or an organisation is not what the column tells.
        const int level = certificate->getEUQualificationLevel();
        server.signature = CCertRaw::getEUQualificationLevelDesc(level == CCertRaw::AES   ? CCertRaw::AESIG
                                                                 : level == CCertRaw::QES ? CCertRaw::QESIG
                                                                                          : level);
    }
    return server;
}

// The row tells the front end about us; signing goes on without that.
void CSOAPEngine::UpdateEngineStatus(QueueDatabase::EngineStatus status) {
    try {
        m_database->UpdateEngineStatus(status, DescribeServer());
    } catch (const std::exception& error) {
        logger.error("the engine's status was not written: ", database::ErrorText(error));
    }
}

void CSOAPEngine::UpdateEngineLastRunTimeIfDue() {
    const auto now = Clock::now();
    // With a last run at 10:00:30 a call at 10:01:29 returns here, and one at 10:01:30 goes on.
    if (now < m_lastRun + lastRunPause) return;
    // Set before the write, so a database that fails is tried once a minute and not at every call.
    m_lastRun = now;
    const int state = GetState();
    if (state == EngineStopped) return;  // others may go on
    try {
        m_database->UpdateEngineLastRunTime(state == EnginePaused ? QueueDatabase::Paused
                                                                  : QueueDatabase::Running);
    } catch (const std::exception& error) {
        logger.error("the engine's last run was not written: ", database::ErrorText(error));
    }
}
