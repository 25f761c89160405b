/*
 * Puts objects into an output stream and closes an update with a cross-reference table or stream,
 * or writes a built document as a whole. An object's offset is noted just before its bytes are
 * appended, and the lists of offsets are made from these notes. So the objects go first and
 * FinishUpdate comes last; it picks the kind of cross-reference that the last trailer had.
 * WriteNewFile goes another way: it appends to m_content and uses no stream.
 */
#include <algorithm>
#include <array>

#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "platform/Files.h"

// Writes updates of a file, and files that were built. Lines end with CR LF whatever the document uses.

void CPdf::WriteOld2ByteStream() {
    m_stream.init(0);
    m_stream.append(m_content);
}

int CPdf::GetWriteOffset() const {
    // Offsets count from the start of the file, so the size of old content that the stream reports
    // is added to its position.
    return fileOffset(m_stream.getoldcontentsize() + m_stream.tell());
}

void CPdf::WriteContent(CPdfObj& obj, CPdfXRefContainer& xrefs) {
    constexpr std::string_view LineEnds = "\r\n";
    std::string_view text = obj.GetContent();
    // Trailing zero bytes and leading blanks go before the offset is taken, so that it hits the
    // object number itself. Text of nothing but zero bytes becomes empty, since npos + 1 is 0.
    text = text.substr(0, text.find_last_not_of('\0') + 1);
    text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));

    obj.SetFromPos(GetWriteOffset());
    xrefs.AddObject(obj.GetObjNum(), obj.GetFromPos());
    // Objects from object streams, and those of some writers, come without these line ends.
    const size_t end = text.rfind("endobj");
    // The last "endobj" counts, because the data of a stream may hold that word too. ">>endobj"
    // gets a CR LF after ">>".
    if (end != text.npos && end > 0 && text[end - 1] == '>') {
        m_stream.append(text.substr(0, end));
        m_stream.append(LineEnds);
        text.remove_prefix(end);
    }
    m_stream.append(text);
    if (text.empty() || LineEnds.find(text.back()) == LineEnds.npos) m_stream.append(LineEnds);
}

void CPdf::WriteTrailer(const CPdfXRefContainer& xrefs, CPdfTrailer& trailer, bool renewId) {
    // Taken before the table's text goes into the stream, as it has to be the place where "xref"
    // will stand.
    trailer.SetStartXRef(GetWriteOffset());
    std::string text = "xref\r\n";
    for (const auto& xref : xrefs.GetXRefs()) {
        text += concat(xref.GetStartObjNum(), " ", xref.GetCount(), " \r\n");
        for (const auto& entry : xref.GetEntries()) {
            // Readers calculate where an entry stands, so each takes 20 bytes: 10 + 1 + 5 + 1 + 1
            // and CR LF.
            text +=
                concat(numbers::padded(entry.GetOffset(), 10), " ", numbers::padded(entry.GetGenNumber(), 5),
                       entry.GetFreeFlag() ? " f\r\n" : " n\r\n");
        }
    }
    // The old file may stand in the stream too.
    if (renewId) trailer.UpdateID(m_stream.data().substr(m_content.size() - m_stream.getoldcontentsize()));
    text += concat("trailer\r\n<<\r\n/Size ", trailer.GetSize(), "\r\n");
    const std::pair<std::string_view, const std::string&> entries[] = {{"/Encrypt ", trailer.GetEncrypt()},
                                                                       {"/ID ", trailer.GetID()},
                                                                       {"/Info ", trailer.GetInfo()},
                                                                       {"/Root ", trailer.GetRoot()}};
    for (const auto& [key, value] : entries) {
        if (!value.empty()) text += concat(key, value, "\r\n");
    }
    text += concat("/Prev ", trailer.GetPrev(), "\r\n>>\r\nstartxref\r\n", trailer.GetStartXRef(),
                   "\r\n%%EOF\r\n");
    m_stream.append(text);
}

void CPdf::WriteXRefStream(CPdfXRefContainer& xrefs, CPdfTrailer& trailer, int objNum) {
    const int start = GetWriteOffset();
    trailer.SetStartXRef(start);
    // The stream lists itself too, so it is added before the sorting.
    xrefs.AddObject(objNum, start);
    xrefs.SortByObjNum();

    // The old stream's widths, but as many bytes for the offsets as the new ones need. They all lie before
    // this stream.
    std::array widths{1, 3, 1};
    if (const auto old = m_lastTrailer.ReadDictionaryEntry("/W")) numbers::array(old->value, widths);
    // For a start of 70000 the loop stops at 3 bytes, as 70000 >> 24 is 0. It needs 64 bits:
    // shifting an int of 32 bits by 32 is undefined.
    widths[1] = 1;
    while (int64_t{start} >> (8 * widths[1]) != 0) ++widths[1];
    if (widths[0] == 0 && widths[2] == 0) widths[0] = widths[2] = 1;

    std::string rows;
    const auto addField = [&](int64_t value, int width) {
        // Highest byte first: 70000 in three bytes is 01 11 70. The old file's widths may exceed 8
        // bytes; the places above get zeros, as a shift by 64 or more is undefined.
        for (int i = width - 1; i >= 0; --i) rows += static_cast<char>(i < 8 ? value >> (8 * i) : 0);
    };
    std::string index = "[ ";
    for (const auto& xref : xrefs.GetXRefs()) {
        // The rows are all of type 1, an object in use at an offset. A section from number 0,
        // where the free list begins, is left out of the rows and of /Index alike, since the two
        // must agree.
        if (xref.GetStartObjNum() == 0) continue;
        index += concat(xref.GetStartObjNum(), " ", xref.GetCount(), " ");
        for (const auto& entry : xref.GetEntries()) {
            addField(1, widths[0]);
            addField(entry.GetOffset(), widths[1]);
            addField(entry.GetGenNumber(), widths[2]);
        }
    }
    const std::string data = flate::encode(rows);

    const std::string& info = trailer.GetInfo();
    const std::string& id = trailer.GetID();
    m_stream.append(concat(
        objNum, " 0 obj\r\n<<\r\n/Type /XRef\r\n/Size ", trailer.GetSize(), info.empty() ? "" : "\r\n/Info ",
        info, "\r\n/Root ", trailer.GetRoot(), "\r\n/ID ", id.empty() ? "[(000)(000)]" : id, "\r\n/Index ",
        index, "]\r\n/Filter /FlateDecode\r\n/W [", widths[0], " ", widths[1], " ", widths[2],
        "]\r\n/Length ", data.size(), "\r\n/Prev ", trailer.GetPrev(), "\r\n>>\r\nstream\r\n", data,
        "\r\nendstream\r\nendobj\r\nstartxref\r\n", start, "\r\n%%EOF\r\n"));
}

void CPdf::FinishUpdate(CPdfXRefContainer& xrefs, int nextObjNum, bool renewId) {
    const bool asStream = m_lastTrailer.GetIsXRefStream();
    // /Size is one above the highest number. A cross-reference stream takes nextObjNum for itself,
    // so with 12 a table needs at least 12 and a stream 13.
    m_newTrailer.SetSize(std::max(m_newTrailer.GetSize(), nextObjNum + asStream));
    if (asStream) {
        WriteXRefStream(xrefs, m_newTrailer, nextObjNum);
    } else {
        WriteTrailer(xrefs, m_newTrailer, renewId);
    }
}

std::string_view CPdf::the_line_end() const {
    return m_lineEnd == Lf ? "\n" : m_lineEnd == Cr ? "\r" : "\r\n";
}

// The table is a single section from 0 in which an entry's place is its object number. So
// m_objects must hold the numbers from 1 on, in order and without gaps. The objects are appended
// first, as the table needs their places, and the size counts the free entry 0.
bool CPdf::WriteNewFile() {
    for (const auto& [key, obj] : m_objects) AppendToContent(obj->GetContent(), obj.get());
    const int start = GetPdfContentLen();
    const size_t size = m_objects.size() + 1;
    std::string text = concat("xref\r\n0 ", size, "\r\n0000000000 65535 f\r\n");
    for (const auto& [key, obj] : m_objects) {
        text += concat(numbers::padded(obj->GetFromPos(), 10), " 00000 n\r\n");
    }
    text += concat("trailer\r\n<<\r\n\t/Size ", size, " \r\n\t/Root ", m_rootObjNum, " 0 R\r\n\t/ID [",
                   m_ident, " ", m_ident, "]\r\n>>\r\nstartxref\r\n", start, "\r\n%%EOF\r\n");
    AppendToContent(text);
    return platform::writeFile(m_fileName, platform::bytesOf(m_content));
}
