// Host of the signing server: one core, run in the foreground until a signal ends it.

#include <getopt.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>
#include <wx/app.h>
#include <wx/init.h>
#include <wx/xml/xml.h>

#include <algorithm>
#include <chrono>
#include <clocale>
#include <cstring>
#include <iostream>
#include <utility>

#include "apiext/src/Text.h"
#include "apiext/src/XMLFile.h"
#include "apiext/src/XMLTools.h"
#include "core/src/config/Configuration.h"
#include "core/src/core/QuillmarkCore.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/Setup.h"
#include "platform/Files.h"
#include "platform/Http.h"
#include "platform/Log.h"
#include "platform/Prompt.h"
#include "service/ConsoleLogger.h"
#include "service/Watch.h"

namespace {

constexpr const char* usage = R"(Usage: QMService --run [OPTION...]
Signs the documents that arrive, until SIGTERM or SIGINT.

  -g, --run              run in the foreground
  -p, --apppath FOLDER   where the program is installed; its texts are in xml/ below
  -h, --svchome FOLDER   where config.xml is, and created when there is none
  -t, --instanceid NAME  tells several servers on one machine apart
  -v, --version          show the version
      --help             show this text

Exit status: 0 ended by a signal, 1 signing did not start or stopped by itself, 2 wrong options.
)";

// Seconds between two attempts to start. Each failure may send mails.
constexpr int shortestPause = 10, longestPause = 300;

enum ExitStatus { Ended = 0, NotSigning = 1, WrongOptions = 2 };

struct Options {
    bool run = false, version = false, help = false;
    platform::Path appPath = platform::programFolder().parent_path();
    platform::Path serviceHome = platform::settingsHome() / "quillmark";
    std::string instanceId;
};

bool ParseOptions(int argc, char** argv, Options& options) {
    static constexpr option known[] = {{"run", no_argument, nullptr, 'g'},
                                       {"version", no_argument, nullptr, 'v'},
                                       {"help", no_argument, nullptr, 'H'},
                                       {"apppath", required_argument, nullptr, 'p'},
                                       {"svchome", required_argument, nullptr, 'h'},
                                       {"instanceid", required_argument, nullptr, 't'},
                                       {}};
    std::error_code invalid;
    for (int found; (found = ::getopt_long(argc, argv, "gvp:h:t:", known, nullptr)) != -1;) switch (found) {
            case 'g':
                options.run = true;
                break;
            case 'v':
                options.version = true;
                break;
            case 'H':
                options.help = true;
                break;
            case 'p':
                options.appPath = std::filesystem::absolute(optarg, invalid);
                break;
            case 'h':
                options.serviceHome = std::filesystem::absolute(optarg, invalid);
                break;
            case 't':
                options.instanceId = optarg;
                break;
            default:
                return false;
        }
    if (options.appPath.empty() || options.serviceHome.empty()) {
        std::cerr << "QMService: a folder without a name\n";
        return false;
    }
    // It becomes part of file names.
    if (options.instanceId.find('/') != std::string::npos || options.instanceId.starts_with('.')) {
        std::cerr << "QMService: not an instance identifier: " << options.instanceId << "\n";
        return false;
    }
    return optind == argc;
}

// Nothing follows the environment: a systemd service has LANG=C, with a Turkish LC_CTYPE "TIF" isn't "tif",
// and with a German LC_NUMERIC numbers in documents would get commas.
void SetCharacterSet() {
    std::setlocale(LC_CTYPE, "C.UTF-8");
}

void LogAssert(const wxString& file, int line, const wxString& function, const wxString& condition,
               const wxString& message) {
    static const platform::Logger logger("QMService");
    using cordelapi::text::utf8;
    logger.error(utf8(file), ":", line, " ", utf8(function), ": ", utf8(condition), " ", utf8(message));
}

// A new home gets its folders and the delivered configuration, which signs what is dropped into "in".
bool FurnishHome(const Options& options, const platform::Path& config) {
    // Documents come from others, who are to reach nothing else until an operator lets them.
    constexpr std::pair<const char*, mode_t> folders[] = {
        {"in", 0777}, {"out", 0700}, {"error", 0700}, {"backup", 0700}, {"log", 0700}};
    // Who may write to the home itself could put another configuration there.
    if (!platform::makeFolders(options.serviceHome, 0755)) return false;
    for (const auto& [name, mode] : folders)
        if (!platform::makeFolders(options.serviceHome / name, mode)) return false;
    const auto delivered = platform::readFile(options.appPath / "xml/filestore.xml");
    if (!delivered) return false;
    wxString text = cordelapi::text::fromBytes(platform::textOf(*delivered));
    const wxString home = cordelapi::text::fromBytes(options.serviceHome.native());
    text.Replace("@HOME@", cordelapi::core::XMLTools::convertToXMLString(home));
    return platform::writeFile(config, platform::bytesOf(cordelapi::text::utf8(text)), 0600);
}

// A batch keeps each of its documents open, and the usual limit is far below what the system allows.
void AllowManyOpenFiles() {
    rlimit files{};
    if (::getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
}

int Run(const Options& options, Watch& watch) {
    using cordelapi::text::fromBytes;
    CSetup::APPLICATION_MODE = CSetup::Service;
    const platform::Path config = options.serviceHome / "config.xml";
    std::error_code away;  // a share that is; then the operator's file isn't missing
    if (std::filesystem::symlink_status(config, away).type() == std::filesystem::file_type::not_found &&
        !FurnishHome(options, config)) {
        const char* reason = std::strerror(errno);
        std::cerr << "QMService: cannot furnish " << options.serviceHome.string() << " from "
                  << options.appPath.string() << "/xml: " << reason << "\n";
        return NotSigning;
    }
    // The core would put its defaults in the place of an operator's file.
    if (!cordelapi::core::LoadXmlFile(config)) {
        std::cerr << "QMService: " << config.string() << " can't be read or is no XML\n";
        return NotSigning;
    }
    ApplicationContext context("QMService", CMsg::Text(msg::Version),
                               fromBytes(options.serviceHome.native()));
    context.SetConfigfile(fromBytes(config.native()));
    context.SetRessourcePath(fromBytes((options.appPath / "xml/").native()));
    context.SetInstanceId(fromBytes(options.instanceId));
    char host[256] = "";
    ::gethostname(host, sizeof host - 1);
    context.SetHostname(fromBytes(host));

    ConsoleLogger console([&watch] { watch.SignOfLife(); });
    QuillmarkCore core(&context);
    core.setCallerIsService(true);
    core.RegisterEventLogger(&console);
    // For a key that is encrypted.
    platform::setSecretPrompt([&core](const std::string&) -> std::optional<std::string> {
        const wxString pin = core.GetConfig()->GetCSPModuleDescriptor()->GetAdvancedPin();
        if (pin.empty()) return {};
        return cordelapi::text::utf8(pin);
    });
    // The signing service, for example, may be silent.
    const platform::EndRequestsWhen ending([&watch] { return watch.WaitForSignal(std::chrono::seconds(0)); });
    core.StartApp(true);

    if (!core.GetConfig()->IsAutostart())
        std::cerr << "QMService: auto-start is off in " << context.GetConfigfile().utf8_str()
                  << (core.IsRemoteConsoleRunning()
                          ? "; an operator can start signing at the remote console\n"
                          : "\n");
    // Without a console nobody can start it again, so a server that has stopped signing says so by ending.
    // Only while something is away that comes back, such as a folder, its database or card, it starts again
    // by itself.
    for (int pause = shortestPause, waited = 0;;) {
        const int status = core.GetStatus();
        const bool signs = status == QuillmarkCore::Running || status == QuillmarkCore::Paused;
        const bool waits = !signs && core.IsWaiting() && core.GetConfig()->IsAutostart();
        if (!signs && !waits && !core.IsRemoteConsoleRunning()) break;
        if (watch.WaitForSignal(std::chrono::seconds(1))) return Ended;
        if (waits && pause == shortestPause && waited == 0)
            std::cerr << "QMService: signing starts when what is missing is there\n";
        if (!waits) {
            pause = shortestPause;
            waited = 0;
        } else if (++waited >= pause) {
            pause = std::min(2 * pause, longestPause);
            waited = 0;
            core.TryAgain();
        }
    }
    std::cerr << "QMService: not signing; the events above say why\n";
    watch.End(NotSigning);
    return NotSigning;
}

}

int main(int argc, char** argv) {
    ::prctl(PR_SET_DUMPABLE, 0);  // a core file would hold PIN and key
    SetCharacterSet();
    Options options;
    if (!ParseOptions(argc, argv, options)) {
        std::cerr << "Try QMService --help\n";
        return WrongOptions;
    }
    if (options.help) {
        std::cout << usage;
        return Ended;
    }

    wxSetAssertHandler(LogAssert);
    wxInitializer wx;
    if (options.version) {
        ApplicationContext context("QMService", "", "");
        std::cout << QuillmarkCore(&context).GetVersion().utf8_str() << "\n";
        return Ended;
    }
    if (!options.run) {
        std::cerr << usage;
        return WrongOptions;
    }
    AllowManyOpenFiles();
    ::signal(SIGPIPE, SIG_IGN);
    Watch watch;
    platform::Path logging = options.serviceHome / "logging.properties";
    if (!platform::fileFacts(logging)) logging = options.appPath / "log4cxx.properties";
    if (!platform::fileFacts(logging)) logging = options.appPath / "xml/logging.properties";
    platform::configureLogging(logging);
    return Run(options, watch);
}
