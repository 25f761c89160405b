#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "pdf/PdfBudget.h"

// A dictionary entry found in an object's text.
struct CPdfDictEntry {
    std::string value;    // with its delimiters: "/Page", "(text)", "[1 2]", "12 0 R"
    size_t keyPos = 0;    // offset of the key's solidus
    size_t valueEnd = 0;  // offset just past the value
};

struct CPdfNamedEntry : CPdfDictEntry {
    std::string key;  // with its solidus
};

// One indirect object, kept as its text from the object number to "endobj", stream data included.
// Values are read and changed in that text; no tree is ever built. An object read from a file only refers
// to the document's content, which must outlive it; a changed object owns its text.
class CPdfObj {
public:
    enum ContentType { NotSet = 0, Plain = 2, Array = 32, Dictionary = 64, Unknown = 256 };

    // Where a key may stand.
    enum Depth { TopLevel, AnyDepth };

    struct SearchOptions {
        Depth depth = TopLevel;
        bool names = true;  // false: a name where the value should stand gives an empty value
        size_t minPos = 0;  // the key's solidus stands here or later
        size_t maxLen = 0;  // 0: any; otherwise the longest entry taken, from its solidus to the value's end
    };

    CPdfObj() = default;
    CPdfObj(int objNum, int genNumber, int fromPos, int toPos)
        : m_objNum(objNum), m_genNumber(genNumber), m_fromPos(fromPos), m_toPos(toPos) {}
    virtual ~CPdfObj() = default;
    // Copies own their text, so that they may outlive the document.
    CPdfObj(const CPdfObj& other) { CopyFrom(other); }
    CPdfObj& operator=(const CPdfObj& other) {
        CopyFrom(other);
        return *this;
    }
    void CopyFrom(const CPdfObj& other);

    int GetObjNum() const { return m_objNum; }
    void SetObjNum(int n) { m_objNum = n; }
    int GetGenNumber() const { return m_genNumber; }
    void SetGenNumber(int n) { m_genNumber = n; }
    int GetFromPos() const { return m_fromPos; }
    void SetFromPos(int pos) { m_fromPos = pos; }
    int GetToPos() const { return m_toPos; }
    void SetToPos(int pos) { m_toPos = pos; }
    ContentType GetObjectType() const { return m_type; }
    void SetObjectType(ContentType type) { m_type = type; }
    bool IsInUse() const { return m_inUse; }
    void SetInUse(bool inUse) { m_inUse = inUse; }
    // The budget of the document, which pays for each look into this object. Copies are free.
    void ChargeTo(PdfBudget& budget) { m_budget = &budget; }

    // Objects that lie in an object stream, and its number.
    bool GetIsCompressed() const { return m_compressed; }
    void SetIsCompressed(bool compressed) { m_compressed = compressed; }
    int GetCompressStreamObjNr() const { return m_streamObjNum; }
    void SetCompressStreamObjNr(int n) { m_streamObjNum = n; }

    std::string_view GetContent() const;
    size_t GetContentLen() const { return GetContent().size(); }
    // What stands between the header and "endobj", without comments in front.
    std::string_view GetBody() const;
    // The object without its stream data, in which any byte may look like a key.
    std::string_view GetHead() const;
    // From the first byte of a stream's data to the object's end; empty for other objects.
    std::string_view GetStreamData() const;
    void SetContent(std::string text) { m_text = std::move(text); }
    // Refers to bytes of the document instead of copying them.
    void SetContentView(std::string_view text) { m_text = text; }

    // Values of the top-level /Type and /Subtype with their solidus, empty when absent.
    std::string get_dictionary_type() const;
    std::string get_dictionary_subtype() const;

    // Searches any text; the first key that matches counts.
    static std::optional<CPdfDictEntry> ReadDictionaryEntry2(std::string_view text, std::string_view key,
                                                             const SearchOptions& options);
    static std::optional<CPdfDictEntry> ReadDictionaryEntry2(std::string_view text, std::string_view key) {
        return ReadDictionaryEntry2(text, key, SearchOptions{});
    }
    // Behind the dictionary that a text or the text of an object begins with; npos without one that ends.
    static size_t GetDictionaryEnd(std::string_view text);
    // The entry that begins at the offset or behind it, of any key. To walk through a dictionary, go on at
    // valueEnd; nothing comes before its end.
    static std::optional<CPdfNamedEntry> ReadNextDictionaryEntry(std::string_view text, size_t from = 0);
    // Searches the object's own text; of two occurrences the later one counts.
    std::optional<CPdfDictEntry> ReadDictionaryEntry(std::string_view key, Depth depth = TopLevel,
                                                     bool names = true) const;

    // Inserts the entry before the object's last ">>"; false when there is none.
    bool AddDictionaryEntry(std::string_view entry);
    bool AddDictionaryEntry(std::string_view key, std::string_view value);
    bool DeleteDictionaryEntry(std::string_view key, bool names = true);
    // Replaces a top-level entry, or a nested one when the top level has none.
    bool ReplaceDictionaryEntry(std::string_view key, std::string_view value);

    // Puts the data between "stream" and "endstream" at the object's end; the caller adds /Length.
    void AddStream(std::string_view data);
    // Gives a stream other data, which are not compressed.
    void ReplaceStream(std::string_view data);
    // Sets /Length to the length of the stream's present data.
    void UpdateLengthTag();
    // The text from the first "[" to the first "]".
    std::optional<std::string> GetArrayContent() const;

    // "12 0 R" and "/Key 12 0 R" set this object's numbers; anything else changes nothing.
    void GetIdFromReference(std::string_view text);
    bool GetIdFromReferenceArray(std::string_view text, int index);
    static int GetNumberOfIDs(std::string_view text);

    static ContentType check_object_type(std::string_view text);

private:
    std::variant<std::string_view, std::string> m_text;
    PdfBudget* m_budget = nullptr;
    int m_objNum = -1;
    int m_genNumber = -1;
    int m_fromPos = -1;
    int m_toPos = -1;
    int m_streamObjNum = 0;
    ContentType m_type = NotSet;
    bool m_inUse = false;
    bool m_compressed = false;
};
