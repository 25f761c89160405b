#pragma once

#include "tiff/IFD.h"

#include <deque>
#include <istream>
#include <string>

// A TIFF file whose pages can carry a signature each. Only its directories are kept in memory. Opening never
// throws: a file that can't be read leaves an error. From then on calls do nothing but mark the error as
// followed up. Signatures count from 0 over the pages that have one.
class CTiff {
public:
    static constexpr int unreadable = -10001;  // damaged, or 4 GiB and more
    static constexpr int noStream = -10100;
    static constexpr int noTiff = -10201;  // or no file at all
    static constexpr int badSignature = -10401;

    explicit CTiff(const std::string& path);
    explicit CTiff(std::istream* stream);  // read from its beginning, and not needed afterwards
    CTiff(const CTiff&) = delete;
    CTiff& operator=(const CTiff&) = delete;

    bool isValid() const { return m_valid; }
    int getLastError() const { return m_lastError; }
    uint32_t GetPageCount() const { return static_cast<uint32_t>(m_pages.size()); }
    const CIFD* GetPage(uint32_t page);  // null when there is none

    // Whatever the owner wants to find the document by.
    void SetTag(std::string tag) { m_tag = std::move(tag); }
    const std::string& GetTag() const { return m_tag; }

    // These tell of the file as it was read, without new signatures. 0 or an error; nothing is appended when
    // there is no such signature.
    int getSignatureCount();
    int getSignature(uint32_t index, CPieces& signature);
    int getSignedData(uint32_t index, CPieces& data);

    void addSignature(platform::ByteView signature, uint32_t page);

    // Writes all pages anew, with their new signatures, also over the file that was read. Where a page has
    // pointers, only directories and signatures are new, behind all that was there. Throws, and changes
    // nothing, when it can't.
    void writeTo(const std::string& path) const;

private:
    void open();
    void init();
    bool SkipAfterError();
    const CIFD* GetSignedPage(uint32_t index) const;

    std::string m_tag;
    std::shared_ptr<CFileReader> m_file;
    std::deque<CIFD> m_pages;
    bool m_valid = false;
    int m_lastError = 0;
};
