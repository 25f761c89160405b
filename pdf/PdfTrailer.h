#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "pdf/PdfObj.h"

// One cross-reference section with the values of its trailer dictionary. The object's text is the trailer
// from "trailer" to "startxref", or the whole cross-reference stream object.
class CPdfTrailer : public CPdfObj {
public:
    CPdfTrailer() { SetObjectType(Dictionary); }

    // File offset of "xref" or of the cross-reference stream object.
    int GetStartXRef() const { return m_startXRef; }
    void SetStartXRef(int offset) { m_startXRef = offset; }
    int GetSize() const { return m_size; }
    void SetSize(int size) { m_size = size; }
    int GetPrev() const { return m_prev; }
    void SetPrev(int offset) { m_prev = offset; }
    int GetXRefStm() const { return m_xrefStm; }
    void SetXRefStm(int offset) { m_xrefStm = offset; }
    bool GetIsXRefStream() const { return m_isXRefStream; }
    void SetIsXRefStream(bool isStream) { m_isXRefStream = isStream; }

    // Value texts as they stand in the file, empty when absent; /ID with its brackets and maybe zero bytes.
    const std::string& GetEncrypt() const { return m_encrypt; }
    void SetEncrypt(std::string text) { m_encrypt = std::move(text); }
    const std::string& GetID() const { return m_id; }
    void SetID(std::string text) { m_id = std::move(text); }
    const std::string& GetInfo() const { return m_info; }
    void SetInfo(std::string text) { m_info = std::move(text); }
    const std::string& GetRoot() const { return m_root; }
    void SetRoot(std::string text) { m_root = std::move(text); }

    // Ranges of a cross-reference stream: first object number and count. Empty without /Index.
    struct IndexRange {
        int first;
        int count;
    };
    const std::vector<IndexRange>& GetIndex() const { return m_index; }
    void SetIndex(std::string_view arrayText);

    // Keeps the first identifier (as hex string) and makes a new second one from what the update says, so
    // that the same update gives the same file. An empty /ID stays empty.
    void UpdateID(std::string_view update);

private:
    int m_startXRef = 0;
    int m_size = 0;
    int m_prev = 0;
    int m_xrefStm = 0;
    bool m_isXRefStream = false;
    std::string m_encrypt;
    std::string m_id;
    std::string m_info;
    std::string m_root;
    std::vector<IndexRange> m_index;
};
