#pragma once

#include <vector>

#include "apiext/src/Setting.h"

namespace cordelapi::core {
class CSignatureProvider;
}

namespace Quillmark::Configuration {

// A card reader, and the name by which operators know it.
class ReaderEntry {
public:
    CONFIG_SETTING(int, getId, setId, -1);  // its number at the smart-card module
    CONFIG_SETTING(wxString, getAlias, setAlias);
    CONFIG_SETTING(wxString, getName, setName);    // as the module reports it
    CONFIG_SETTING(wxString, getModel, setModel);  // not in the file
};

// The readers file. Where there is none, it gets the readers that are connected.
class ReaderConfig {
public:
    ReaderConfig(const cordelapi::core::CSignatureProvider& provider, const wxString& file);

    bool readCfgFile();  // false: the list stays as it is
    bool storeCfgFile();
    void refresh();  // from what is connected now; not written

    int getReaderCount() const { return static_cast<int>(m_readers.size()); }
    const ReaderEntry* getReaderForIdx(int index) const;                // in the list; null beyond its end
    const ReaderEntry* getReaderForAlias(const wxString& alias) const;  // the last one; null: none
    std::vector<ReaderEntry>& getReaderList() { return m_readers; }

    // Where this reader is now: others that came or went have changed its number. -1: it is not connected.
    int findDevice(const ReaderEntry& reader) const;

private:
    const cordelapi::core::CSignatureProvider& m_provider;
    const wxString m_file;
    std::vector<ReaderEntry> m_readers;
};

}
