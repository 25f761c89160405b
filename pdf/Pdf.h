#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "pdf/ByteStream.h"
#include "pdf/Numbers.h"
#include "pdf/PdfBudget.h"
#include "pdf/PdfObj.h"
#include "pdf/PdfTrailer.h"
#include "platform/Certificates.h"

// One PDF document in memory, for one operation. A document that was read never changes: updates go to the
// output stream and follow the old bytes. A document can also be built from nothing in its content.
// The members are grouped by subject, each group in a file of its own.
class CPdf {
public:
    using ObjectMap = std::map<int, std::unique_ptr<CPdfObj>>;

    CPdf() = default;
    virtual ~CPdf() = default;
    CPdf(const CPdf&) = delete;
    CPdf& operator=(const CPdf&) = delete;

    // --- Pdf.cpp: the document and its objects

    // The whole file, or what was built so far.
    std::string_view GetContent() const { return m_content; }
    // For who has no more use for the document, since its objects lie in there. A large file has room for an
    // update behind it.
    std::string TakeContent() { return std::move(m_content); }
    int GetPdfContentLen() const { return static_cast<int>(m_content.size()); }

    // Null when there is none.
    CPdfObj* get_pdf_obj_from_map(int objNum) const;
    // The object that "12 0 R" names; null when the text is no reference.
    CPdfObj* GetReferencedObj(std::string_view reference) const;
    // The object that an entry names; null without such an entry, or when its value stands in it.
    CPdfObj* GetEntryObj(const CPdfObj* obj, std::string_view key) const;
    // Objects whose number was used before have a generation above 0. Updates write generation 0 alone, so
    // these are kept apart, and are only read: for signatures, their proofs and attachments.
    enum Generation { FirstGeneration, AnyGeneration };
    // The object that a reference names, of any generation.
    const CPdfObj* FindObj(const numbers::Reference& id) const;
    // For a document that gets no update: from now on all are found alike.
    void IncludeReusedObjects() { m_objects.merge(m_reused); }
    // Keeps a present object and returns false.
    bool set_pdf_obj_to_map(int objNum, std::unique_ptr<CPdfObj> obj);
    // Replaces a present object; false when there is none.
    bool update_pdf_obj_to_map(int objNum, std::unique_ptr<CPdfObj> obj);
    int get_max_obj_num_from_map() const;
    // The file knows the number, though the object may have been deleted.
    bool IsListed(int objNum) const {
        return objNum >= 0 && static_cast<size_t>(objNum) < m_listed.size() && m_listed[objNum];
    }
    const ObjectMap& GetObjects() const { return m_objects; }

    // What a value stands for: any may be a reference to an object that holds it.
    std::string Resolve(std::string value, Generation generation = FirstGeneration) const;
    // The resolved value of an entry, empty without one.
    std::string ReadValue(const CPdfObj* obj, std::string_view key,
                          Generation generation = FirstGeneration) const;
    // Top-level entry, or at any depth; nothing for a null object.
    static std::optional<CPdfDictEntry> ReadDictionaryEntry(const CPdfObj* obj, std::string_view key);
    static std::optional<CPdfDictEntry> ReadDictionaryEntryWithInDict(const CPdfObj* obj,
                                                                      std::string_view key);

    CPdfTrailer* GetLastTrailer() { return &m_lastTrailer; }
    // The trailer that the next update writes: the last one's values, /Prev naming the last section.
    CPdfTrailer* GetNewLastTrailer() { return &m_newTrailer; }

    CByteStream& GetStream() { return m_stream; }
    std::string_view GetByteStream() const { return m_stream.data(); }
    size_t GetByteStreamLen() const { return m_stream.tell(); }
    void ResetByteStream(size_t oldContentSize) { m_stream.init(oldContentSize); }

    // Highest object number given out by the operation that is writing.
    int GetObjNum() const { return m_objNum; }
    void SetObjNum(int n) { m_objNum = n; }
    const std::string& GetFileName() const { return m_fileName; }
    void set_pdf_file_name(std::string name) { m_fileName = std::move(name); }

    bool isUserETSISubFilter() const { return m_etsiSubFilter; }
    void setUserETSISubFilter(bool etsi) { m_etsiSubFilter = etsi; }

    // Building a file: objects are numbered from 1 and stored under their number less one.
    void SetHeader(std::string_view text) { m_content.insert(0, text); }
    // With an object, its position is recorded.
    void AppendToContent(std::string_view bytes, CPdfObj* obj = nullptr);
    void CreateIdent() { m_ident = "<123456>"; }
    const std::string& GetIdent() const { return m_ident; }

    // --- PdfReader.cpp: reading a file

    static constexpr size_t maxFileSize = 1'000'000'000;
    // Results here and below are 0 or a code of PdfError.h.
    int Open(const std::string& path);
    // Reads bytes without the checks of Open; -1 when there are none.
    int ParseContent(std::string bytes);

    enum LineEnd { CrLf = 0, Lf = 1, Cr = 2, NoLineEnd = -1 };
    static LineEnd check_line_end_type(std::string_view text);
    LineEnd GetLineEndType() const { return m_lineEnd; }
    float GetPDFVersion() const { return m_version; }
    bool get_IsLinearized() const { return m_linearized; }
    // Some section of the file names an encryption.
    bool PdfIsEncrypted() const { return m_encrypted; }

    // --- PdfObjects.cpp: objects of the file and their streams

    static bool IsFlateDecode(std::string_view filter);
    // The data of a stream, inflated if need be; with any other filter as they stand. Nothing when damaged.
    std::optional<std::string> ReadStream(const CPdfObj& obj) const;
    void DebugShowObjectInfo() const;
    // To be called before bytes of the file are copied that it may name thousands of times.
    void Spend(size_t bytes) const { m_budget.Spend(bytes); }

    // --- PdfPages.cpp: catalog, page tree, new objects

    struct Page {
        CPdfObj* obj = nullptr;
        std::array<int, 4> mediaBox{};  // left, bottom, right, top
        std::array<int, 4> cropBox{};   // the part of it that is shown
        int rotation = 0;               // 0 to 359
    };
    std::vector<CPdfObj*> GetPages(const CPdfObj* pages) const;
    // The page with this index from 0 below a /Pages object.
    std::optional<Page> GetPdfPageObject(const CPdfObj* pages, int index) const;
    // What the page draws, which may be spread over several streams. Nothing when one of them is damaged.
    std::optional<std::string> ReadPageContent(const CPdfObj& page) const;
    // From 1; 0 when the object is no page, or an error.
    int GetPageNoFromObjRef(int objNum, int genNumber);
    CPdfObj* GetCatalog() const;
    CPdfObj* GetPageTree() const;  // null when there is none
    // Null when there is no form, or when it stands in the catalog.
    CPdfObj* GetAcroFormObj() const;
    // The object that holds /Fields: the AcroForm, or the catalog when the form stands in it.
    CPdfObj* GetObjWithFieldsEntry() const;

    // The first default appearance that any object has, such as "(/Helv 0 Tf 0 g)".
    std::string get_pdf_da_attribute() const;

    // Adds an object to a file that is built.
    CPdfObj* CreateObject(std::string_view comment, std::string_view content, CPdfObj::ContentType type);
    struct RootEntries {
        std::string openAction{};
        std::string names{};
        std::string pages{};
        std::string collection{};
        std::string metadata{};
        std::string pageLabels{};
        std::string outputIntents{};
    };
    CPdfObj* CreateRoot(const RootEntries& entries);
    int GetRootObjNum() const { return m_rootObjNum; }
    // Makes the object a plain array of the references in the text.
    static void CreateAcroFieldObj(CPdfObj& obj, std::string_view arrayText);

    // --- PdfSignatures.cpp: signatures that the document carries. Indexes count from 0.

    enum SignatureField {
        REASON = 1,
        LOCATION,
        DATE,
        NAME,
        FILTER,
        SUBFILTER,
        BYTERANGE,
        CONTENTS,
        FORMTAG,
        CERT,
        TYPE,
        R,
        CONTACTINFO
    };

    int PdfGetNumSignatures();
    // A missing entry is an empty value. Texts that name their character set come in Windows-1252, which
    // lacks many letters, or in UTF-8.
    int GetSignatureField(int index, SignatureField field, std::string& value, bool utf8 = false);
    // The signed bytes.
    int GetSignatureBlob(int index, std::array<std::string_view, 2>& ranges);
    // Digests of the signed bytes of all signatures, made in one pass; empty where the ranges are wrong.
    const std::vector<platform::Bytes>& GetSignedDigests(platform::HashAlg algorithm);
    // The raw signature value of /adbe.x509.rsa_sha1, an OCTET STRING.
    int GetSignaturePKCS1(int index, std::string& der);
    // Its certificates in DER.
    std::vector<std::string> GetSignatureCertificates(int index);
    int GetSignaturePKCS1Cert(int index, int certIndex, std::string& der);
    // The CMS object in /Contents.
    int GetSignaturePKCS7(int index, std::string& der);
    struct SignaturePosition {
        std::array<int, 4> rect{};  // lower left x and y, upper right x and y
        int page = 0;               // from 1, 0 unknown
    };
    std::optional<SignaturePosition> GetSignaturePositions(int index);
    // Names of all signature fields that don't lie below others, signed or not, as their strings stand in the
    // file.
    std::vector<std::string> create_vectorlist_of_signatures() const;
    // Names of all fields as plain texts; empty without a form.
    std::set<std::string> GetFieldNames() const;
    // The signature's field.
    const CPdfObj* GetPdfObjBySigIndex(int index);
    // The signature itself, which several fields may name; null when it is damaged.
    const CPdfObj* GetSignatureDictionary(int index);
    // Some programs show a signature on every page and have a field for each place. Whoever reads all of them
    // takes what the first one said: its index, which is this one for a signature not seen before.
    int GetFirstWithSameSignature(int index) { return GetSignatures()[index].first; }
    void check_lockstate();
    // A signature forbids any change.
    bool IsLocked() const { return m_locked; }

    // --- PdfWriter.cpp: writing an update

    // Puts the old file into the output stream, which then is the whole new file.
    void WriteOld2ByteStream();
    // Where the next byte of the output stream will lie in the file.
    int GetWriteOffset() const;
    // Notes where the object lies from now on.
    void WriteContent(CPdfObj& obj, CPdfXRefContainer& xrefs);
    // The end of an update as a table with its trailer. The caller sets the trailer's /Size and /Prev.
    void WriteTrailer(const CPdfXRefContainer& xrefs, CPdfTrailer& trailer, bool renewId);
    // The same as the stream object with this number.
    void WriteXRefStream(CPdfXRefContainer& xrefs, CPdfTrailer& trailer, int objNum);
    // Ends an update in the form that the file's last section has. nextObjNum: the first unused number.
    void FinishUpdate(CPdfXRefContainer& xrefs, int nextObjNum, bool renewId);
    // As the document ends its lines.
    std::string_view the_line_end() const;
    // Writes a file that was built, under its name.
    bool WriteNewFile();

private:
    // PdfSignatures.cpp
    struct Signature {
        const CPdfObj* field;
        int first;                        // the index of the first one with this dictionary
        const CPdfObj* dictionary;        // null when it is damaged
        std::unique_ptr<CPdfObj> direct;  // the dictionary, when it stands in the field
    };
    std::map<int, const CPdfObj*> GetSignatureFields() const;
    const std::vector<Signature>& GetSignatures();
    int ReadSignatureValue(int index, std::string& bytes);

    // PdfReader.cpp
    int Load();
    std::optional<size_t> FindLastSection() const;
    int ReadSections(size_t lastSection);
    void RetrievePdfTrailer(CPdfTrailer& trailer, size_t offset);
    size_t GotoNextId(std::string_view keyword, size_t from) const;
    bool CheckLinearization() const;

    // PdfPages.cpp
    bool ReadBox(const CPdfObj& obj, std::string_view key, std::array<int, 4>& box) const;

    // PdfSections.cpp
    struct XRefItem {
        int64_t objNum = 0;
        int64_t offset = 0;
        int64_t genNumber = 0;
        bool inUse = true;
        bool compressed = false;
        int streamObjNum = 0;
    };
    bool ExtractTrailer(const CPdfTrailer& trailer, std::vector<XRefItem>& freeItems);
    void ExtractTable(const CPdfTrailer& trailer, std::vector<XRefItem>& freeItems);
    bool ExtractXRefStream(const CPdfTrailer& trailer);
    void SetPdfObjArrayData(const XRefItem& item);

    // PdfObjects.cpp
    bool RetrieveObjects();
    void RetrieveReusedObjects();
    bool HoldsUnlistedObjects() const;
    bool NeedsLostObjects() const;
    size_t FindObjectEnd(size_t begin) const;
    std::optional<size_t> ReadLength(const CPdfObj& obj) const;
    bool UnpackObjectStream(const CPdfObj& stream);

    std::string m_content;
    std::string m_fileName;
    ObjectMap m_objects;
    ObjectMap m_reused;           // of generations above 0; no number stands in both
    std::vector<bool> m_listed;   // object numbers that a section of the file lists, in use or free
    std::set<int> m_lost;         // those whose entry can't be read or leads to another object
    bool m_isIncomplete = false;  // a section that another one names is missing
    mutable PdfBudget m_budget;
    std::vector<size_t> m_places;  // where objects begin, in their order in the file
    // Texts of the objects that lie in object streams.
    std::vector<std::unique_ptr<std::string>> m_unpacked;
    CPdfTrailer m_lastTrailer;
    CPdfTrailer m_newTrailer;
    CByteStream m_stream;
    std::optional<std::vector<Signature>> m_signatures;  // once counted
    std::map<platform::HashAlg, std::vector<platform::Bytes>> m_signedDigests;
    std::optional<std::unordered_map<int, int>> m_pageNumbers;  // of the page objects, once counted
    int m_objNum = 0;
    int m_rootObjNum = 0;
    std::string m_ident;
    float m_version = 0;
    LineEnd m_lineEnd = NoLineEnd;
    bool m_encrypted = false;
    bool m_linearized = false;
    bool m_locked = false;
    bool m_etsiSubFilter = false;
};
