// The marks of a running server, and how the next one goes on where it was killed.
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FilestoreEngine.h"
#include "core/src/filing/Filing.h"
#include "core/src/filing/NoteFields.h"
#include "platform/Log.h"
#include "platform/Time.h"

namespace text = cordelapi::text;
using platform::Path;

namespace {

const platform::Logger logger("Quillmark.FileStoreEngine");

constexpr const char *runningIn = ".running.in", *runningOut = ".running.out", *unfinished = ".unfinished";

// Since the machine itself went down, files that nobody had synced may be damaged or gone.
const std::string& ThisBoot() {
    static const std::string id = [] {
        std::string line;
        std::ifstream file("/proc/sys/kernel/random/boot_id");
        return std::getline(file, line), line;
    }();
    return id;
}

// One state of a file in the folder of the note.
struct NotedFile {
    std::string name;
    platform::FileFacts facts;

    explicit NotedFile(NoteReader& in) : name(in.field()), facts(in.facts()) {}
    // A killed server may have been deleting it.
    Path In(const Path& folder) const {
        const Path hidden = platform::hiddenName(folder / name, facts.inode);
        const auto now = platform::fileFacts(hidden);
        return now && now->inode == facts.inode ? hidden : folder / name;
    }
    bool Is(const platform::SourceFile& file) const {
        platform::FileFacts now = file.opened();
        now.device = facts.device;  // it lies in the same folder
        return file && now.isSameContent(facts);
    }
};

}

FilestoreBatch::FilestoreBatch(const Path& input, Path folder)
    : folder(std::move(folder)), place(input, this->folder / unfinished), note(place.path()) {}

uint32_t FilestoreBatch::CountDelivered() const {
    return uint32_t(std::ranges::count(unfiled, true, &Document::isDelivered));
}

bool FilestoreEngine::IsUnfinished(const Path& folder) {
    return platform::fileFacts(folder / unfinished).has_value();
}

std::string FilestoreEngine::NoteOf(const Document& document) {
    NoteWriter note;
    for (const platform::SourceFile* file : {&document.GetSource(), &document.metaFile}) {
        note.add(std::string_view(file->name()));
        note.add(file->opened());
    }
    note.add(int64_t(document.outputs.size()));
    for (const StagedDocument& output : document.outputs) {
        note.add(std::string_view(output.copy.native()));
        note.add(output.target);
    }
    return note.text();
}

void FilestoreEngine::Note(FilestoreBatch& batch) {
    NoteWriter head;
    head.add(std::string_view(ThisBoot()));
    head.add(platform::now().time);  // for older versions
    std::string note = head.text() + batch.undeleted;
    for (const Document& document : batch.unfiled)
        if (!document.outputs.empty()) note += NoteOf(document);
    if (!batch.note.write(note, batch.CountDelivered()))
        logger.debug(batch.folder.native(),
                     " has documents that would be signed again after a crash: ", std::strerror(errno));
}

// What has had its place was delivered, and what waits for it gets it now. All others are signed anew: one of
// which something has gone, all after a power failure, and what somebody has changed.
void FilestoreEngine::FinishInterrupted(FilestoreBatch& batch) {
    const std::string found = batch.note.found().value_or("");
    NoteReader note(found);
    const bool isOfThisBoot = !found.empty() && note.field() == ThisBoot();
    if (!found.empty()) note.number();  // when it was written
    const auto isStaged = [](const StagedDocument& output) {
        return platform::fileFacts(output.Open().path()).has_value();
    };
    uint32_t count = 0;
    while (!note.isAtEnd()) {
        const NotedFile source(note), metaFile(note);
        const Path file = source.In(batch.folder);
        Document document{.task = NewTask(file), .arrived = file, .result = Signed};
        platform::SourceFile companion(m_input, metaFile.In(batch.folder));
        if (metaFile.Is(companion)) document.metaFile = std::move(companion);
        for (int64_t outputs = note.number(); outputs > 0; --outputs) {
            StagedDocument& output = document.outputs.emplace_back();
            output.copy = note.field();
            output.target = text::fromPath(note.field());
            output.source = document.task.document.getSourcefile();
            // Those of a server with other folders lead nowhere.
            output.root = platform::isBelow(m_output, text::path(output.target)) ? m_output : MetaFolder();
        }
        if (!document.outputs.empty()) document.isDelivered = ++count <= batch.note.foundProgress();
        if (!source.Is(document.GetSource())) continue;
        if (document.outputs.empty()) {
            if (TurnOf(document.arrived) == Waiting)
                batch.undeleted += NoteOf(document);
            else
                DeleteSource(batch, document);
        } else if (isOfThisBoot &&
                   (document.isDelivered || std::ranges::all_of(document.outputs, isStaged))) {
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
