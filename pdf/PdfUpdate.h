#pragma once

#include <map>
#include <string>
#include <string_view>

#include "pdf/Pdf.h"

// Collects the new and changed objects of one update and writes them behind the old file. Objects are
// changed in memory only, so an update that is given up leaves nothing behind.
class CPdfUpdate {
public:
    explicit CPdfUpdate(CPdf& pdf);

    int TakeObjNum() { return m_nextObjNum++; }
    // The body is what stands between "obj" and "endobj".
    CPdfObj& AddObject(int objNum, std::string_view body);
    CPdfObj& AddObject(std::string_view body) { return AddObject(TakeObjNum(), body); }
    // The object will be written.
    void Change(CPdfObj& obj) { m_changed[obj.GetObjNum()] = &obj; }
    // Adds or replaces a top-level entry. True when the object changed.
    bool SetEntry(CPdfObj& obj, std::string_view key, std::string_view value);
    CPdfObj& Catalog() { return m_catalog; }
    // The dictionary that an entry names. One that stands in the entry becomes an object, and so does one
    // whose number was used before, since updates don't change it. A missing one is made.
    CPdfObj& OpenDictionary(CPdfObj& parent, std::string_view key);

    // The document's date of modification, as "D:..."
    void SetInfoDate(std::string_view date);
    // Writes the XMP packet uncompressed under a new number, with the new date. Results here and below
    // are 0 or a code of PdfError.h.
    int RenewMetadata(std::string_view date);

    // Finds the interactive form or makes one.
    int OpenForm();
    // For a form that is open.
    int AddField(int objNum);
    void SetFormEntry(std::string_view key, std::string_view value);
    // Viewers draw the fields of such a form anew.
    bool NeedsAppearances() const { return m_pdf.ReadValue(m_form, "/NeedAppearances").starts_with("true"); }
    // A page may name annotations that the document lacks.
    int AddAnnotation(CPdfObj& page, int objNum, bool acceptsMissing = false);
    // "[1 0 R]" and 7 give "[1 0 R 7 0 R]".
    static std::string AppendToRefArray(std::string_view array, const std::vector<int>& objNums);

    // Into the document's output stream; afterwards each object's GetFromPos() is its place in the file.
    void Write(bool renewId);

private:
    struct Resources {
        int encoding, helvetica, dingbats;
    };
    void AddResources(const Resources& numbers);
    void SetArray(CPdfObj& obj, std::string_view array);
    // The file may leave out the numbers of deleted objects. From its size on they are given to new ones.
    bool MayLack(int objNum) const;

    CPdf& m_pdf;
    CPdfObj& m_catalog;
    int m_nextObjNum;
    std::map<int, CPdfObj*> m_changed;
    // A form that stands in the catalog is changed here and put back.
    CPdfObj m_directForm;
    CPdfObj* m_form = nullptr;
};
