/*
 * Turns an exported batch file into a batch of documents for the base engine. Configure sets the
 * folders and rules by which the base works; Read takes batch name, operator and location from the
 * batch file and collects the files of that folder. A location that Names does not find goes to
 * ReadElsewhere, which accepts it only if the folder belongs to the author of the batch file, and
 * otherwise refuses the batch or stops the server.
 */
#include "core/src/engines/kodak/KodakEngine.h"

#include <algorithm>

#include "apiext/src/Text.h"
#include "core/src/config/Configuration.h"
#include "core/src/engines/filestore/FolderScan.h"
#include "core/src/vocabulary/IEngineHost.h"
#include "core/src/vocabulary/Msg.h"
#include "core/src/vocabulary/Texts.h"

namespace text = cordelapi::text;
using filing::FolderOf;
using platform::Path;

namespace {

constexpr size_t mostBytes = 16 << 20;

// The text of   name = "text"   in a line.
std::string AttributeOf(std::string_view line, std::string_view name) {
    // One blank on either side of the = is required: name="x" gives an empty text. If the closing
    // quote is missing, the rest of the line is taken.
    const size_t found = line.find(std::string(name) + " = ");
    const size_t start = found == line.npos ? found : line.find('"', found);
    return start == line.npos ? ""
                              : std::string(line.substr(start + 1, line.find('"', start + 1) - start - 1));
}

// All files of a folder and of those below it.
void AddDocuments(Batch& batch, const Path& location) {
    // Links are left out because the file they lead to may lie outside the folder.
    const auto isReal = [](const std::filesystem::directory_entry& entry) {
        std::error_code gone;
        return !entry.is_symlink(gone);
    };
    for (const Path& folder : FoldersToScan(location, true, {}))
        for (const Path& file : platform::listFolder(folder, platform::Listing::files, 0, isReal))
            batch.documents.emplace_back(file);
    batch.size = int(batch.documents.size());
}

}

wxString CKodakEngine::GetEngineName() {
    return CMsg::Text(msg::KodakName);
}

CBatchEngine::Settings CKodakEngine::Configure(Quillmark::Configuration::CConfiguration& config) {
    CKodakEngineDescriptor& from = *config.GetKodakEngineDescriptor();
    Settings settings;
    TakeCommon(settings, from);
    settings.module = event::Kcp;
    settings.indexInput = FolderOf(from.GetDocInDir());
    settings.input = platform::normalPath(settings.indexInput);
    settings.output = settings.indexOutput = FolderOf(from.GetDocOutDir());
    settings.error = settings.indexError = FolderOf(from.GetDocErrorDir());
    settings.backup = FolderOf(from.GetDocBackupDir());
    settings.folders = {{settings.input, msg::KodakNoInputFolder},
                        {settings.error, msg::KodakNoErrorFolder},
                        {settings.output, msg::KodakNoOutputFolder}};
    // Listed only with backup switched on, so that an unused backup folder needs no message of its
    // own.
    if (from.IsBackupEnabled()) settings.folders.emplace_back(settings.backup, msg::KodakNoBackupFolder);
    settings.pause = std::chrono::seconds(from.GetPriority());
    settings.backsUpIndex = settings.removesEmptyFolders = true;
    settings.turnMessage = msg::KodakDocumentOfBatch;
    settings.lockedMessage = msg::KodakDocumentLocked;
    settings.sampling.onlyPdfs = settings.sampling.refusalStopsServer = true;
    settings.sampling.first = settings.sampling.last = from.IsCheckEveryBatch();
    return settings;
}

CBatchEngine::Index CKodakEngine::Read(const platform::SourceFile& index, Batch& batch) {
    const auto content = platform::readFile(index.content(), mostBytes);
    if (!content) return Index::Nothing;
    const std::string_view description = platform::textOf(*content);
    // Cut short within a value, "B12" may have become "B1", which is another batch.
    const std::string_view end = description.substr(description.rfind('\n') + 1);
    // An odd number of quotes means that the last line ends inside a value: name = "Batch name"
    // value = "B1 has three. After a final line break the last line is empty, and its count of 0
    // passes.
    if (std::count(end.begin(), end.end(), '"') % 2 == 1) return Index::Nothing;
    std::string name, user, location;
    const std::pair<const char*, std::string*> items[] = {
        {"Batch name", &name}, {"Output user ID", &user}, {"Batch Location", &location}};
    for (std::string_view rest = description; !rest.empty();) {
        const std::string_view line = TakeLine(rest);
        // The plain search comes first and spares the other lines the conversion to wxString. If
        // an item occurs twice, the later line wins.
        for (const auto& [item, value] : items)
            if (line.find(item) != line.npos &&
                text::fromBytes(AttributeOf(line, "name")).IsSameAs(item, false))
                *value = AttributeOf(line, "value");
    }
    batch.name = text::fromBytes(name);
    batch.operatorName = text::fromBytes(user);
    // Without a location there are no documents to look for, though name and operator are already
    // set in the batch.
    if (location.empty()) return Index::Nothing;
    const auto folder = Names().Find(platform::withSlashes(location));
    if (!folder) return ReadElsewhere(index, location, batch);
    AddDocuments(batch, *folder);
    return batch.documents.empty() ? Index::Nothing : Index::Whole;
}

// The batch file names a folder outside the input folder. Its writer gets signed, and taken away, only what
// is his own.
CBatchEngine::Index CKodakEngine::ReadElsewhere(const platform::SourceFile& index,
                                                const std::string& location, Batch& batch) {
    std::error_code error;
    // On failure canonical returns an empty path instead of throwing. Links and ".." are resolved
    // here, so the checks below see the real folder and not the way it was written.
    const Path folder = std::filesystem::canonical(platform::withSlashes(location), error);
    const auto facts = platform::fileFacts(folder);
    // A folder that contains the input folder would bring in the documents of other batches too:
    // with /data/in as input, /data is refused whoever owns it.
    const bool holdsInput =
        platform::isBelow(folder, std::filesystem::canonical(GetSettings().input, error)) ||
        platform::isSameFile(folder, GetSettings().input);
    batch.owner = AuthorOf(index);
    // With rejectsBatch set, no folder elsewhere is accepted, not even one of the writer's own.
    if (!GetSettings().rejectsBatch && facts && batch.owner == facts->owner && !holdsInput) {
        AddDocuments(batch, folder);
        return batch.documents.empty() ? Index::Nothing : Index::Whole;
    }
    const wxString name = text::fromBytes(location);
    batch.problem = CMsg::Format(msg::IndexNamesOtherFolder, name);
    // Otherwise the refusal concerns more than this batch: it is logged as fatal and the core is
    // told to stop.
    if (!GetSettings().rejectsBatch) return Index::Invalid;
    GetCore()->LogEvent(event::Fatal, event::Kcp, name, batch.problem);
    GetCore()->Stop();
    return Index::Nothing;
}
