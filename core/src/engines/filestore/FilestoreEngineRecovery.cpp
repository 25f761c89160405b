// The marks of a running server, and what one that was killed left behind.
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <fstream>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
#include "core/src/remotesign/SignParams.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

constexpr const char* runningIn = ".running.in";
constexpr const char* runningOut = ".running.out";
constexpr const char* unfinished = ".unfinished";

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

// Two markers tell other programs that documents are being processed. The third, in the very folder, tells
// other servers, and us after a crash, whether what lies there may have been delivered.
void FilestoreEngine::CreateRunning(const Path& folder) {
    if (m_running.exchange(true)) return;
    platform::createExclusive(m_input / runningIn);
    platform::createExclusive(m_output / runningOut);
    platform::createExclusive(platform::TargetFile(m_input, folder / unfinished).path());
}

void FilestoreEngine::DeleteRunning() {
    m_running = false;
    ::unlink((m_input / runningIn).c_str());
    ::unlink((m_output / runningOut).c_str());
}

void FilestoreEngine::MarkFinished(const Path& folder) {
    ::unlink(platform::TargetFile(m_input, folder / unfinished).path().c_str());
}

bool FilestoreEngine::IsUnfinished(const Path& folder) {
    return platform::fileFacts(folder / unfinished).has_value();
}

// Whether all that signing makes of a document was written to the output folder since that time. Only
// enveloping signatures aren't recognised.
bool FilestoreEngine::IsDelivered(const CTaskDescriptor& task, const Path& target, int64_t since) const {
    const platform::SourceFile& source = task.document.getSource();
    const platform::FileFacts& facts = source.opened();
    const auto isOurs = [&](const std::optional<platform::FileFacts>& written) {
        return written && written->modifiedNanoseconds >= since;
    };
    const auto written = platform::fileFacts(target);
    if (!isOurs(written)) return false;
    if (written->size != facts.size) return IsSignedCopy(target, written->size, source.content(), facts.size);
    const wxString& extension = task.document.getSigfileExt(&GetSignatureSettings().For(task));
    return isOurs(platform::fileFacts(target.native() + "." + text::path(extension))) &&
           platform::commonStart(target, source.content()) == facts.size;
}

// A server that was killed leaves its marker behind, and perhaps sources of documents that had just reached
// the output folder. They are filed now instead of being signed again. What somebody is writing, or has
// written since, is a new version.
bool FilestoreEngine::FinishInterrupted(const Path& folder) {
    m_putBack.merge(platform::putBackHidden(platform::TargetFile(m_input, folder / unfinished).beside("")));
    const auto begun = platform::fileFacts(folder / unfinished);
    std::vector<CTaskDescriptor> finished;
    bool isClear = true;
    platform::SyncTogether together;
    if (begun && IsOfThisBoot(*begun))
        for (const Path& file : platform::listFolder(folder, platform::Listing::files)) {
            CTaskDescriptor task = NewTask(file);
            const platform::TargetFile place =
                filing::PlaceOf(task.document.getDestdir(), text::path(task.document.getDestfile()));
            const platform::SourceFile& source = task.document.getSource();
            if (!source) continue;
            // The copy is younger than its document; but what was just being deleted has changed since, by
            // its name.
            int64_t since = begun->modifiedNanoseconds;
            if (!m_putBack.contains(source.opened().inode))
                since = std::max(since, source.opened().changedNanoseconds + 1);
            if (!IsDelivered(task, place.path(), since)) continue;
            if (IsBusy(source))
                isClear &= source.writer() != platform::Writer::unknown;
            else if (platform::SyncTogether::takesOver(place.beside("")))
                finished.push_back(std::move(task));
        }
    if (!isClear) return false;
    m_putBack.clear();
    if (m_settings->IsUseMetafile())
        for (const CTaskDescriptor& task : finished) DeliverMetaFile(task, task.document.getSourcePath());
    if (!together.sync()) finished.clear();
    for (const CTaskDescriptor& task : finished) {
        const platform::SourceFile& source = task.document.getSource();
        if (source.facts() != source.opened() || !source.remove()) continue;
        if (m_settings->IsUseMetafile()) OpenMetaFile(task.document.getSourcePath()).remove();
        if (IsRemoteSigning()) CSignParams::deleteParamFileExists(task.document.getSourcefile());
    }
    MarkFinished(folder);
    return true;
}
