// The marks of a running server, and what one that was killed left behind.
#include <unistd.h>

#include <ctime>
#include <fstream>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/Filing.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/remotesign/SignParams.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

constexpr const char* runningIn = ".running.in";
constexpr const char* runningOut = ".running.out";

// Since the machine itself went down, files that nobody had synced may be damaged.
bool IsOfThisBoot(const platform::FileFacts& file) {
    timespec up;
    ::clock_gettime(CLOCK_BOOTTIME, &up);
    const time_t now = std::time(nullptr);
    return file.modified > now - up.tv_sec && file.modified <= now;
}

// A signed PDF begins with the whole document and ends like one. Between them no block may be missing.
bool IsSignedCopy(const Path& copy, uint64_t copySize, const Path& source, uint64_t sourceSize) {
    constexpr uint64_t mostAdded = 64 << 20;
    if (sourceSize == 0 || copySize <= sourceSize || copySize - sourceSize > mostAdded ||
        platform::commonStart(copy, source) != sourceSize)
        return false;
    std::string added(size_t(copySize - sourceSize), ' ');
    std::ifstream end(copy, std::ios::binary);
    end.seekg(std::streamoff(sourceSize));
    return end.read(added.data(), std::streamsize(added.size())) && added.ends_with("%%EOF\r\n") &&
           added.find("/ByteRange") != added.npos && added.find(std::string(512, '\0')) == added.npos;
}

}

// The markers tell other programs that documents are being processed.
void FilestoreEngine::CreateRunning() {
    if (m_running.exchange(true)) return;
    platform::createExclusive(m_input / runningIn);
    platform::createExclusive(m_output / runningOut);
}

void FilestoreEngine::DeleteRunning() {
    m_running = false;
    ::unlink((m_input / runningIn).c_str());
    ::unlink((m_output / runningOut).c_str());
}

// Whether all that signing makes of a document stands in the output folder since that time, and is younger
// than the document. Only enveloping signatures aren't recognised.
bool FilestoreEngine::IsDelivered(const Path& file, const platform::SourceFile& source, int64_t begun) const {
    const platform::FileFacts& facts = source.opened();
    const auto isOurs = [&](const std::optional<platform::FileFacts>& written) {
        return written && written->modifiedNanoseconds >= begun &&
               written->modifiedNanoseconds > facts.changedNanoseconds;
    };
    const CTaskDescriptor task = NewTask(file);
    const platform::TargetFile place =
        filing::PlaceOf(task.document.getDestdir(), text::path(task.document.getDestfile()));
    const Path& target = place.path();
    const auto written = platform::fileFacts(target);
    if (!isOurs(written)) return false;
    if (written->size != facts.size) return IsSignedCopy(target, written->size, source.content(), facts.size);
    const wxString& extension = task.document.getSigfileExt(&SettingsFor(task));
    return isOurs(platform::fileFacts(target.native() + "." + text::path(extension))) &&
           platform::commonStart(target, source.content()) == facts.size;
}

// A server that was killed leaves its markers behind, and perhaps sources of documents that had just reached
// the output folder. They are filed now instead of being signed again. What somebody is writing, or has
// written since, is a new version.
void FilestoreEngine::FinishInterrupted() {
    const auto begun = platform::fileFacts(m_input / runningIn);
    if (!begun || !IsOfThisBoot(*begun)) return;
    for (const Path& folder : FoldersToScan(m_input, m_settings->IsRecursiveSearch(), UnscannedFolders())) {
        const platform::FolderLock lock(folder);
        if (!lock.isOurs()) continue;
        struct Finished {
            Path file;
            platform::SourceFile source;
        };
        std::vector<Finished> finished;
        platform::SyncTogether together;
        for (const Path& file : platform::listFolder(folder, platform::Listing::files)) {
            platform::SourceFile source(m_input, file);
            const Path place = m_output / folder.lexically_relative(m_input);
            if (source && IsDelivered(file, source, begun->modifiedNanoseconds) &&
                source.writer() == platform::Writer::none && platform::SyncTogether::takesOver(place))
                finished.push_back({file, std::move(source)});
        }
        if (m_settings->IsUseMetafile())
            for (const Finished& document : finished) DeliverMetaFile(NewTask(document.file), document.file);
        if (!together.sync()) continue;
        for (const Finished& document : finished) {
            if (document.source.facts() != document.source.opened() || !document.source.remove()) continue;
            if (m_settings->IsUseMetafile()) OpenMetaFile(document.file).remove();
            if (IsRemoteSigning()) CSignParams::deleteParamFileExists(text::fromPath(document.file.native()));
        }
    }
}
