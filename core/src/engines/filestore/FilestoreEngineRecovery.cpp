// The marks of a running server, and how the next one goes on where it was killed.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
#include "platform/Log.h"
#include "platform/Time.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

constexpr const char *runningIn = ".running.in", *runningOut = ".running.out", *unfinished = ".unfinished";
constexpr int64_t oldAge = 6 * 24 * 3600;  // staged copies are dropped after a week

// Since the machine itself went down, files that nobody had synced may be damaged or gone.
const std::string& ThisBoot() {
    static const std::string id = [] {
        std::string line;
        std::ifstream file("/proc/sys/kernel/random/boot_id");
        return std::getline(file, line), line;
    }();
    return id;
}

// Fields that each end with a NUL, the one octet that no path holds.
void Put(std::string& note, const std::string& field) {
    note.append(field).push_back('\0');
}

// One state of a file in the folder of the note.
struct NotedFile {
    std::string name;
    uint64_t inode, size;
    int64_t modified;

    explicit NotedFile(const platform::SourceFile& file)
        : name(file.name()),
          inode(file.opened().inode),
          size(file.opened().size),
          modified(file.opened().modifiedNanoseconds) {}
    explicit NotedFile(const auto& next)
        : name(next()),
          inode(std::strtoull(next().c_str(), nullptr, 10)),
          size(std::strtoull(next().c_str(), nullptr, 10)),
          modified(std::atoll(next().c_str())) {}

    void PutInto(std::string& note) const {
        Put(note, name);
        for (const auto& number : {std::to_string(inode), std::to_string(size), std::to_string(modified)})
            Put(note, number);
    }
    // A killed server may have been deleting it.
    Path In(const Path& folder) const {
        const Path hidden = platform::hiddenName(folder / name, inode);
        const auto facts = platform::fileFacts(hidden);
        return facts && facts->inode == inode ? hidden : folder / name;
    }
    bool Is(const platform::SourceFile& file) const {
        const platform::FileFacts& facts = file.opened();
        return file && facts.inode == inode && facts.size == size && facts.modifiedNanoseconds == modified;
    }
};

}

FilestoreBatch::FilestoreBatch(const Path& input, Path folder)
    : folder(std::move(folder)), place(input, this->folder / unfinished), note(place.path()) {}

bool FilestoreEngine::IsUnfinished(const Path& folder) {
    return platform::fileFacts(folder / unfinished).has_value();
}

std::string FilestoreEngine::NoteOf(const Document& document) {
    std::string note;
    NotedFile(document.GetSource()).PutInto(note);
    NotedFile(document.metaFile).PutInto(note);
    Put(note, std::to_string(document.outputs.size()));
    for (const StagedDocument& output : document.outputs) {
        Put(note, output.copy.native());
        Put(note, text::path(output.target));
    }
    return note;
}

void FilestoreEngine::Note(FilestoreBatch& batch) {
    std::string note;
    Put(note, ThisBoot());
    Put(note, std::to_string(platform::now().time));
    note += batch.undeleted;
    for (const Document& document : batch.unfiled)
        if (!document.outputs.empty()) note += NoteOf(document);
    const bool isWritten = batch.note.write(note);
    if (!isWritten)
        logger.debug(batch.folder.native(),
                     " has documents that would be signed again after a crash: ", std::strerror(errno));
    for (Document& document : batch.unfiled)
        for (StagedDocument& output : document.outputs) output.isPromised = isWritten;
}

// A document whose copies were getting their places is as good as delivered. All others are signed anew:
// after a power failure, after a long time, and where somebody has changed the document.
void FilestoreEngine::FinishInterrupted(FilestoreBatch& batch) {
    std::istringstream note(batch.note.found().value_or(""));
    const auto next = [&note] {
        std::string field;
        std::getline(note, field, '\0');
        return field;
    };
    const bool isOfThisBoot = next() == ThisBoot();
    const bool isYoung = platform::now().time - std::atoll(next().c_str()) < oldAge;
    const auto hasFolder = [](const StagedDocument& output) { return bool(output.Open()); };
    while (note.peek() != EOF) {
        const NotedFile source(next), metaFile(next);
        const Path file = source.In(batch.folder);
        Document document{.task = NewTask(file), .arrived = file, .wasPlaced = true, .result = Signed};
        platform::SourceFile companion(m_input, metaFile.In(batch.folder));
        if (metaFile.Is(companion)) document.metaFile = std::move(companion);
        for (int outputs = std::atoi(next().c_str()); outputs > 0; --outputs) {
            StagedDocument& output = document.outputs.emplace_back();
            output.copy = next();
            output.target = text::fromPath(next());
            output.source = document.task.document.getSourcefile();
            // Those of a server with other folders lead nowhere.
            output.root = platform::isBelow(m_output, output.copy) ? m_output : MetaFolder();
        }
        if (!source.Is(document.GetSource())) continue;
        if (document.outputs.empty()) {
            if (TurnOf(document.arrived) == Waiting)
                batch.undeleted += NoteOf(document);
            else
                DeleteSource(batch, document);
        } else if (isOfThisBoot && isYoung && std::ranges::all_of(document.outputs, hasFolder)) {
            batch.unfiled.push_back(std::move(document));
        }
    }
    FileDocuments(batch);
    platform::putBackHidden(batch.place.beside(""));
}

void FilestoreEngine::Leave(FilestoreBatch& batch) {
    if (batch.undeleted.empty())
        batch.note.end();
    else
        Note(batch);
}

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
