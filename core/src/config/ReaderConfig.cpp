#include "core/src/config/ReaderConfig.h"

#include <algorithm>

#include "apiext/src/SignatureProvider.h"
#include "apiext/src/XMLWriter.h"
#include "core/src/config/XmlSettings.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace Quillmark::Configuration {

namespace {

const platform::Logger logger("Quillmark.ReaderConfig");

struct ReaderFile {
    std::vector<ReaderEntry> readers;
    std::vector<ReaderEntry>& list() { return readers; }
    void add(const ReaderEntry& reader) { readers.push_back(reader); }
};

const Element& fileSchema() {
    using namespace schema;
    using Reader = ReaderEntry;
    static const Element root = group("readers", "",
                                      {entries("reader", &ReaderFile::list, &ReaderFile::add, "",
                                               {value("id", &Reader::getId, &Reader::setId),
                                                value("alias", &Reader::getAlias, &Reader::setAlias),
                                                value("name", &Reader::getName, &Reader::setName)})});
    return root;
}

}

ReaderConfig::ReaderConfig(const cordelapi::core::CSignatureProvider& provider, const wxString& file)
    : m_provider(provider), m_file(file) {
    if (readCfgFile()) return;
    refresh();
    // An empty file would hide the reader that is plugged in later.
    if (!m_readers.empty()) storeCfgFile();
}

bool ReaderConfig::readCfgFile() {
    ReaderFile file;
    if (!ReadXmlSettings(m_file, fileSchema(), SettingsObject(&file))) return false;
    m_readers = std::move(file.readers);
    return true;
}

bool ReaderConfig::storeCfgFile() {
    ReaderFile file{m_readers};
    SettingsPath path;
    path.push(SettingsObject(&file));
    cordelapi::core::CXMLWriter xml;
    xml.addOpenTag(fileSchema().name);
    WriteXmlSettings(xml, fileSchema(), path, 0);
    xml.addCloseTag();

    const platform::Path target = SettingPath(m_file);
    const bool written = (!target.has_parent_path() || platform::makeFolders(target.parent_path())) &&
                         platform::writeFile(target, platform::bytesOf(xml.encodedXML()));
    if (!written) logger.error("unable to write the readers file ", target.native());
    return written;
}

void ReaderConfig::refresh() {
    m_readers.clear();
    for (int id = 0, count = m_provider.getNumReaders(); id < count; ++id) {
        ReaderEntry& reader = m_readers.emplace_back();
        reader.setId(id);
        reader.setName(m_provider.getReaderName(id));
        reader.setAlias(reader.getName());
    }
}

const ReaderEntry* ReaderConfig::getReaderForIdx(int index) const {
    return index >= 0 && index < getReaderCount() ? &m_readers[index] : nullptr;
}

const ReaderEntry* ReaderConfig::getReaderForAlias(const wxString& alias) const {
    const auto found = std::ranges::find(m_readers.rbegin(), m_readers.rend(), alias, &ReaderEntry::getAlias);
    return found == m_readers.rend() ? nullptr : &*found;
}

int ReaderConfig::findDevice(const ReaderEntry& reader) const {
    if (reader.getName().empty() || m_provider.getReaderName(reader.getId()) == reader.getName())
        return reader.getId();
    // "Reader 00 00" is perhaps "Reader 01 00" by now: the system numbers them as they come.
    const auto unnumbered = [](const wxString& name) {
        return name.BeforeLast(' ').BeforeLast(' ') + name.AfterLast(' ');
    };
    std::vector<int> alike;
    for (int id = 0, count = m_provider.getNumReaders(); id < count; ++id) {
        const wxString name = m_provider.getReaderName(id);
        if (name == reader.getName()) return id;
        if (unnumbered(name) == unnumbered(reader.getName())) alike.push_back(id);
    }
    return alike.size() == 1 ? alike[0] : -1;
}

}
