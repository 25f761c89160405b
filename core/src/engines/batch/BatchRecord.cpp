#include "core/src/engines/batch/BatchRecord.h"

#include <charconv>
#include <stdexcept>

#include "apiext/src/Text.h"
#include "platform/Note.h"
#include "platform/Time.h"

namespace text = cordelapi::text;

namespace {

constexpr int64_t oldAge = 6 * 24 * 3600;  // other servers drop such copies after a week
constexpr const char* ending = ".unfinished";

// Fields that each end with a NUL, the one octet that no path holds.
class Writer {
public:
    void add(std::string_view field) { m_text.append(field).push_back('\0'); }
    void add(const wxString& field) { add(std::string_view(text::utf8(field))); }
    void add(int64_t number) { add(std::string_view(std::to_string(number))); }
    void add(const platform::FileFacts& facts) {
        add(int64_t(facts.inode));
        add(int64_t(facts.size));
        add(facts.modifiedNanoseconds);
    }
    std::string_view text() const { return m_text; }

private:
    std::string m_text;
};

class Reader {
public:
    explicit Reader(std::string_view text) : m_rest(text) {}

    std::string_view field() {
        const size_t end = m_rest.find('\0');
        if (end == m_rest.npos) throw std::runtime_error("the record of a batch is cut short");
        const std::string_view found = m_rest.substr(0, end);
        m_rest.remove_prefix(end + 1);
        return found;
    }
    bool isAtEnd() const { return m_rest.empty(); }
    int64_t number() {
        const std::string_view digits = field();
        int64_t value = 0;
        std::from_chars(digits.data(), digits.data() + digits.size(), value);
        return value;
    }
    // Of the file that has this name now, if it is still the same. The numbers of devices change with each
    // start of the machine.
    platform::FileFacts facts(const platform::Path& file) {
        platform::FileFacts facts{};
        auto now = platform::fileFacts(file);
        if (!now) now = platform::fileFacts(file.parent_path());  // it may be hidden for a moment
        if (now) facts.device = now->device;
        facts.inode = uint64_t(number());
        facts.size = uint64_t(number());
        facts.modifiedNanoseconds = number();
        return facts;
    }

private:
    std::string_view m_rest;
};

}

platform::Path batch_record::NewIn(const platform::Path& indexFolder) {
    return StagingPath(indexFolder).replace_extension(ending);
}

std::vector<platform::Path> batch_record::In(const platform::Path& indexFolder) {
    return platform::hiddenFiles(indexFolder, ending);
}

bool batch_record::Write(const platform::Path& file, const Batch& batch) {
    Writer out;
    const auto add = [&out](const auto&... fields) { (out.add(fields), ...); };
    const auto path = [](const platform::Path& file) { return std::string_view(file.native()); };
    add(path(batch.index), batch.indexFacts, batch.name, int64_t(batch.size), int64_t(batch.stored),
        batch.owner ? int64_t(*batch.owner) : -1, int64_t(batch.documents.size()));
    for (const BatchDocument& document : batch.documents) {
        const char fate = document.fate;
        add(path(document.file), std::string_view(&fate, 1), document.facts.value_or(platform::FileFacts{}),
            int64_t(document.signedOnce), int64_t(document.outputs.size()));
        for (const StagedDocument& output : document.outputs)
            add(path(output.copy), output.source, output.target);
    }
    out.add(batch.indexFacts.changedNanoseconds);
    return platform::writeNote(file, out.text());
}

std::optional<Batch> batch_record::Read(const platform::Path& file) {
    const auto content = platform::readNote(file);
    if (!content) return std::nullopt;
    const auto facts = platform::fileFacts(file);
    if (!facts) return std::nullopt;
    Reader in(*content);
    Batch batch;
    batch.record = file;
    batch.resumed = true;
    batch.index = in.field();
    batch.indexFacts = in.facts(batch.index);
    batch.name = text::fromUtf8(in.field());
    batch.size = int(in.number());
    batch.stored = in.number();
    if (const int64_t owner = in.number(); owner >= 0) batch.owner = uint32_t(owner);
    for (int64_t documents = in.number(); documents > 0; --documents) {
        BatchDocument& document = batch.documents.emplace_back(in.field());
        const std::string_view fate = in.field();
        document.fate = fate.empty() ? BatchDocument::Kept : BatchDocument::Fate(fate.front());
        document.facts = in.facts(document.file);
        document.signedOnce = in.number();
        for (int64_t outputs = in.number(); outputs > 0; --outputs) {
            StagedDocument& output = document.outputs.emplace_back();
            output.isPromised = true;
            output.copy = in.field();
            output.source = text::fromUtf8(in.field());
            output.target = text::fromUtf8(in.field());
        }
    }
    batch.indexFacts.changedNanoseconds = in.isAtEnd() ? 0 : in.number();  // older servers didn't write it
    const auto index = platform::fileFacts(batch.index);
    const int64_t then = batch.indexFacts.changedNanoseconds, now = index ? index->changedNanoseconds : 0;
    batch.isDoubtful = platform::now().time - facts->modified > oldAge || (then != 0 && now != then);
    return batch;
}
