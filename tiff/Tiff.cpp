/*
 * Opens a TIFF file, follows its chain of directories into m_pages, and from there answers for
 * signatures or writes the file anew. Both constructors set up a CFileReader for open and init to
 * work on, and each page is given that same reader. A failure while opening lands in m_lastError,
 * where SkipAfterError finds it and makes later calls return early. writeTo goes by m_valid
 * instead, which init sets only once the whole chain has passed.
 */
#include "tiff/Tiff.h"

#include "platform/Files.h"
#include "platform/Log.h"

#include <algorithm>
#include <unordered_set>

namespace {

const platform::Logger logger("CordelTiff.CTiff");

constexpr uint32_t headerLength = 8;
constexpr uint16_t magicNumber = 42;

}

CTiff::CTiff(const std::string& path) : m_file(std::make_shared<CFileReader>(path)) {
    open();
}

CTiff::CTiff(std::istream* stream) {
    if (!stream) {
        logger.warn("Provided stream is NULL!");
        m_lastError = noStream;
        return;
    }
    // Seeking fails on a stream whose fail flag is set, so the state is cleared first.
    stream->clear();
    stream->seekg(0);
    m_file = std::make_shared<CFileReader>(platform::Bytes(std::istreambuf_iterator<char>(*stream), {}));
    open();
}

void CTiff::open() {
    try {
        if (m_file->GetSize() > UINT32_MAX) throw std::runtime_error("the file is too large");
        init();
    } catch (const std::exception& error) {
        logger.warn("caught unexpected exception: ", error.what());
        m_lastError = unreadable;
    }
}

void CTiff::init() {
    // A file under 8 bytes gives a short header, which ends as noTiff below and not as an
    // exception.
    const platform::Bytes header = m_file->Read(0, std::min<uint64_t>(headerLength, m_file->GetSize()));
    const std::string_view mark = platform::textOf(header).substr(0, 2);
    if (header.size() < headerLength || (mark != "II" && mark != "MM")) {
        logger.warn("Provided File does not contain a valid tiff-file header!");
        m_lastError = noTiff;
        return;
    }
    const bool littleEndian = mark == "II";
    logger.debug("Provided File seems to be encoded in ", littleEndian ? "little" : "big", " endian format");
    const CConverter converter(littleEndian);
    m_file->SetConverter(converter);
    // Read in the order just found, 2A 00 after II and 00 2A after MM both give 42.
    if (converter.ReadUInt16(&header[2]) != magicNumber) {
        logger.warn("\"magic number\" not found");
        m_lastError = noTiff;
        return;
    }
    // Directories don't overlap, and no page comes twice.
    uint64_t directories = 0;
    std::unordered_set<uint32_t> seen;
    // Pages and fields may share some bytes. Thousands that share large ones make gigabytes of a small file.
    uint64_t data = 0;
    uint32_t next = converter.ReadUInt32(&header[4]);
    // The first directory is read before next is tested, so a valid file has at least one page.
    // writeTo counts on that for m_pages.back().
    do {
        const CIFD& page = m_pages.emplace_back(m_file, next);
        directories += page.getIfdLength();
        // In a chain 8, 200, 8 the second 8 is refused by insert. Directories that overlap at ever
        // new offsets run into the sum of lengths instead.
        if (!seen.insert(next).second || directories > m_file->GetSize())
            throw std::runtime_error("the chain of pages has no end");
        data += page.getDataLength();
        if (data > 10 * m_file->GetSize()) throw std::runtime_error("the pages hold more than the file");
        next = page.GetOffsetOfNextIFD();
    } while (next != 0);
    m_valid = true;
    logger.debug("Initialization finished. Found ", m_pages.size(), " pages");
}

bool CTiff::SkipAfterError() {
    constexpr int followUp = -10002;
    if (m_lastError == 0) return false;
    logger.warn("preceding error detected - skipping action");
    // The codes are negative, so the OR leaves them nonzero, and doing it again changes nothing
    // more. It can change the number, though: noStream, -10100, becomes -10002. Whoever needs the
    // first code asks getLastError before making another call.
    m_lastError |= followUp;
    return true;
}

const CIFD* CTiff::GetPage(uint32_t page) {
    return SkipAfterError() || page >= m_pages.size() ? nullptr : &m_pages[page];
}

// The index falls only on pages with a signature. If pages 1 and 3 have one, index 1 drops to 0 at
// page 1 and matches at page 3.
const CIFD* CTiff::GetSignedPage(uint32_t index) const {
    for (const CIFD& page : m_pages)
        if (page.GetSignatureEntry() && index-- == 0) return &page;
    return nullptr;
}

int CTiff::getSignatureCount() {
    if (SkipAfterError()) return m_lastError;
    return static_cast<int>(std::ranges::count_if(m_pages, &CIFD::GetSignatureEntry));
}

int CTiff::getSignature(uint32_t index, CPieces& signature) {
    if (SkipAfterError()) return m_lastError;
    try {
        if (const CIFD* page = GetSignedPage(index)) page->GetSignatureEntry()->AppendPayload(signature);
        return 0;
    } catch (const std::exception& error) {
        logger.warn("exception caught: ", error.what());
        // This goes to the caller alone. m_lastError stays 0, so other signatures can still be
        // asked for.
        return unreadable;
    }
}

int CTiff::getSignedData(uint32_t index, CPieces& data) {
    if (SkipAfterError()) return m_lastError;
    try {
        const CIFD* page = GetSignedPage(index);
        return page ? page->GetDataToSign(data) : 0;
    } catch (const std::exception& error) {
        logger.warn("exception caught: ", error.what());
        return unreadable;
    }
}

void CTiff::addSignature(platform::ByteView signature, uint32_t page) {
    if (SkipAfterError()) return;
    // A value of up to 4 bytes would stand in the entry itself, which no reader of signatures expects.
    const char* fault = signature.size() <= 4    ? "provided signature data-length is invalid"
                        : page >= m_pages.size() ? "provided signature pageNum is > pageCount"
                                                 : nullptr;
    if (fault) {
        logger.warn(fault);
        // Later calls are skipped from here on, but m_valid is untouched, so writeTo still works
        // with the signatures added before.
        m_lastError = badSignature;
        return;
    }
    m_pages[page].addSignature(signature);
}

void CTiff::writeTo(const std::string& path) const {
    if (!m_valid) throw std::runtime_error("nothing to write");
    const bool staysInPlace = std::ranges::any_of(m_pages, &CIFD::HasPointers);
    // One page with pointers decides for the whole file. New directories then start at the next
    // even offset, 1002 for a file of 1001 bytes; otherwise pages follow the header at 8.
    uint64_t position = staysInPlace ? m_file->GetSize() + m_file->GetSize() % 2 : headerLength;
    platform::Bytes header = m_file->Read(0, headerLength);
    m_file->GetConverter().WriteUInt32(&header[4], static_cast<uint32_t>(position));
    platform::PendingFile output(path);
    output.write(header);
    if (staysInPlace) {
        CPieces rest;
        rest.append(m_file, headerLength, m_file->GetSize() - headerLength);
        rest.read([&](platform::ByteView piece) { output.write(piece); });
        // One byte after an odd size, none after an even one, so that the output is as long as
        // position says.
        output.write(platform::Bytes(m_file->GetSize() % 2));
    }
    for (const CIFD& page : m_pages) {
        const bool last = &page == &m_pages.back();
        if (staysInPlace) {
            const platform::Bytes directory = page.GetNewDirectory(position, last);
            output.write(directory);
            position += directory.size();
        } else {
            page.writeTo(output, position, last);
            // Must match what the page has just written, as the next page is placed by it.
            position += page.getSize();
        }
    }
    if (!output.commit()) throw std::runtime_error("cannot write " + path);
}
