#pragma once

#include <string>

#include "pdf/PdfSign.h"
#include "pdf/PdfUpdate.h"
#include "pdf/Picture.h"

// Adds a signature field with an empty signature to a document. There is always a new field; an unsigned one
// that the document has is left alone.
class CPdfReservation {
public:
    CPdfReservation(CPdf& pdf, const CPdfSignature& signature)
        : m_pdf(pdf), m_signature(signature), m_update(pdf) {}

    // 0 or a code of PdfError.h.
    int Run();

    // The new file without the placeholder of the signature value, and where that stood.
    std::string TakePrepared() { return std::move(m_prepared); }
    size_t GetContentsPosition() const { return m_contentsPosition; }

private:
    int CheckTexts() const;
    int LoadBackground();
    int ChooseName();
    int FindPage();
    int PlaceWidget();
    void Lock();
    std::string SignatureDictionary();
    void Prepare(const CPdfObj& dictionary);

    CPdf& m_pdf;
    const CPdfSignature& m_signature;
    CPdfUpdate m_update;

    std::string m_fieldName;
    std::optional<Picture> m_background;
    CPdf::Page m_page;
    std::array<int, 4> m_rect{};
    int m_lockObjNum = 0;
    std::string m_lockReference;

    // Where the placeholders stand in the signature dictionary
    size_t m_contentsBegin = 0;
    size_t m_rangeBegin = 0;

    std::string m_prepared;
    size_t m_contentsPosition = 0;
};
