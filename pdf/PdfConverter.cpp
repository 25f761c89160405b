/*
 * Turns a TIFF, JPEG or text file into a new PDF, and tells from the first bytes of a PDF whether
 * it was made here from a picture. The extension picks the converter. Each converter passes its
 * objects to a NewPdf, which notes where they begin and writes the page tree and the
 * cross-reference table in Finish(). Only Finish() commits the pending file, so a converter that
 * returns early with an error leaves it uncommitted.
 */
#include "pdf/PdfConverter.h"

#include <tiffio.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "der/TextEncoding.h"
#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Flate.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"
#include "pdf/Picture.h"
#include "pdf/TiffPage.h"
#include "platform/Files.h"
#include "platform/Http.h"
#include "platform/Log.h"

namespace {
const platform::Logger logger("CordelPDF.PdfConverter");

// Results of convert_image_to_pdf other than 0; a TIFF can also give PdfError::tooLarge.
constexpr int CannotRead = 1;
constexpr int CannotWrite = 2;
constexpr int Unsupported = 3;
constexpr int Stopped = 4;
constexpr int BadTiff = -601;

// Fixed numbers, since the catalog and the pages name the page tree long before Finish() writes
// it. The converters number their own objects from 4 on.
constexpr int Info = 1;
constexpr int Catalog = 2;
constexpr int PageTree = 3;

// Each new file begins and ends with these.
constexpr std::string_view Header = "%PDF-1.2\n%\xE2\xE3\xCF\xD3\n";
constexpr std::string_view Ids = "<4b36819ed116b6c689b6003bbae1cc53><4b36819ed116b6c689b6003bbae1cc53>";

// Writes the objects of a new file as they come, in any order.
class NewPdf {
public:
    NewPdf(const std::string& path, std::string_view producer) : m_file(path) {
        Write(Header);
        // This must stay the first object, with /Producer right after /Type: isMadeOfPicture()
        // compares these very bytes.
        Add(Info, concat("<<\n/Type /Info\n/Producer (", producer, ")\n/CreationDate (", CPdfHelper::NowPDF(),
                         ")\n/Creator (Cordel PDF Converter)\n>>"));
        Add(Catalog, concat("<<\n/Type /Catalog\n/Pages ", PageTree, " 0 R\n>>"));
    }

    size_t GetSize() const { return static_cast<size_t>(m_size); }

    // The body may come in pieces, so that nobody joins large ones.
    void Add(int objNum, std::initializer_list<std::string_view> body) {
        // Numbers that are skipped keep the offset 0, which Finish() takes as the mark of a free
        // entry.
        if (m_offsets.size() <= static_cast<size_t>(objNum)) m_offsets.resize(objNum + 1);
        m_offsets[objNum] = m_size;
        Write(concat(objNum, " 0 obj\n"));
        for (const std::string_view piece : body) Write(piece);
        Write("\nendobj\n");
    }
    void Add(int objNum, std::string_view body) { Add(objNum, {body}); }

    // The page gets this number and its content the given one.
    void AddPage(int objNum, int contentObjNum, std::string_view width, std::string_view height,
                 std::string_view resources, std::string_view content) {
        Add(objNum, concat("<<\n/Type /Page\n/Resources <<", resources, ">>\n/MediaBox [0 0 ", width, " ",
                           height, "]\n/Parent ", PageTree, " 0 R\n/Contents ", contentObjNum, " 0 R\n>>"));
        const std::string data = flate::encode(content);
        Add(contentObjNum,
            concat("<< /Filter [/FlateDecode] /Length ", data.size(), " >>\nstream\n", data, "\nendstream"));
        // The order of the calls is the order of the pages, whatever their numbers are.
        m_kids += concat(objNum, " 0 R ");
        ++m_pages;
    }

    // 0 when the file stands under its name.
    int Finish() {
        Add(PageTree, concat("<<\n/Type /Pages\n/Kids [", m_kids, "]\n/Count ", m_pages, "\n>>"));
        // Taken after the page tree is written, because startxref must give the place of the table
        // itself.
        const int64_t start = m_size;
        std::string table = concat("xref\n0 ", m_offsets.size(), "\n");
        for (const int64_t offset : m_offsets) {
            // No object begins at 0, as the header stands there; the first follows its 15 bytes
            // and is listed as 0000000015 00000 n. An entry must be exactly 20 bytes long, hence
            // the blank before the line feed.
            table += numbers::padded(offset, 10) + (offset == 0 ? " 65535 f \n" : " 00000 n \n");
        }
        Write(concat(table, "trailer\n<<\n/Size ", m_offsets.size(), "\n/Root ", Catalog, " 0 R\n/Info ",
                     Info, " 0 R\n/ID [", Ids, "]\n>>\nstartxref\n", start, "\n%%EOF\n"));
        return m_file.commit() ? 0 : CannotWrite;
    }

private:
    void Write(std::string_view bytes) {
        m_file.write(bytes);
        // Offsets come from this count, so nothing may reach m_file by another way.
        m_size += static_cast<int64_t>(bytes.size());
    }

    platform::PendingFile m_file;
    int64_t m_size = 0;
    // Indexed by object number. Entry 0 belongs to no object and heads the list of free ones.
    std::vector<int64_t> m_offsets = {0};
    std::string m_kids;
    int m_pages = 0;
};

// A page that shows one picture; image is the body of the picture's object, orientation that of TIFF.
void addPicturePage(NewPdf& pdf, int index, int width, int height,
                    std::initializer_list<std::string_view> image, int orientation = ORIENTATION_TOPLEFT) {
    // Three numbers for each picture, for the page, the image and the content: 4, 5 and 6 for the
    // first, 7, 8 and 9 for the second.
    const int page = PageTree + 1 + 3 * index;
    // From this value on the picture lies on its side, so the page is as wide as the picture is
    // high.
    if (orientation >= ORIENTATION_LEFTTOP) std::swap(width, height);
    // 0.24 points are 1/300 inch, so 2480 pixels make a page 595.2 points wide.
    const std::string w = numbers::real(width * 0.24, 2), h = numbers::real(height * 0.24, 2);
    const std::string name = concat("/I-", index);
    // In the order of TIFF's orientations, which count from 1 to 8 and must stay in that range to
    // index this. Each matrix lays the unit square of the image over the whole page; the third,
    // for a half turn, sends the corner 0, 0 to w, h and the corner 1, 1 to 0, 0.
    const std::string matrices[] = {
        concat(w, " 0 0 ", h, " 0 0"),
        concat("-", w, " 0 0 ", h, " ", w, " 0"),
        concat("-", w, " 0 0 -", h, " ", w, " ", h),
        concat(w, " 0 0 -", h, " 0 ", h),
        concat("0 -", h, " -", w, " 0 ", w, " ", h),
        concat("0 -", h, " ", w, " 0 0 ", h),
        concat("0 ", h, " ", w, " 0 0 0"),
        concat("0 ", h, " -", w, " 0 ", w, " 0"),
    };
    pdf.Add(page + 1, image);
    pdf.AddPage(page, page + 2, w, h,
                concat("/XObject <<", name, " ", page + 1, " 0 R>> /ProcSet [/PDF /ImageC]"),
                concat("q\n", matrices[orientation - 1], " cm\n", name, " Do\nQ\n"));
}

int convertJpeg(std::string_view file, const std::string& outputPath) {
    const auto header = ScanJPEGFileHead(file);
    // Decided before the NewPdf exists, so no output is begun for a picture that is refused.
    if (!header || !header->isShown || header->width == 0 || header->height == 0) return Unsupported;
    NewPdf pdf(outputPath, "cordeljpg V. 1.0");
    addPicturePage(pdf, 0, header->width, header->height, {JpegImage(*header, file)});
    return pdf.Finish();
}

int logTiffMessage(TIFF*, void*, const char* module, const char* format, va_list arguments) {
    if (logger.enabled(platform::LogLevel::debug)) {
        char text[500];
        vsnprintf(text, sizeof text, format, arguments);
        logger.debug(module ? module : "TIFF", ": ", text);
    }
    // Tells libtiff that the message is dealt with, so that its global handler is not called as
    // well.
    return 1;
}

struct TiffCloser {
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
    void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};

int convertTiff(const std::string& inputPath, const std::string& outputPath) {
    const std::unique_ptr<TIFFOpenOptions, TiffCloser> options(TIFFOpenOptionsAlloc());
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), logTiffMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), logTiffMessage, nullptr);
    constexpr tmsize_t largestStrip = 500'000'000;
    // A few bytes of a TIFF can claim a strip of any size; libtiff refuses single allocations
    // beyond this.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), largestStrip);
    const std::unique_ptr<TIFF, TiffCloser> tiff(TIFFOpenExt(inputPath.c_str(), "r", options.get()));
    if (!tiff) return BadTiff;

    // Nobody could sign a larger file, and its signature needs some room.
    constexpr size_t maxSize = CPdf::maxFileSize - 10'000'000;
    // A few bytes can stand for any number of pages. Blank ones take 5,000 nanoseconds for each.
    constexpr uint64_t smallFile = 1'000'000, effortForByte = 6'000;
    // Worked out once for the whole file and not for each page. Up to 1,000,000 bytes it is
    // 6,000,000,000, and a file of twice that size gets 12,000,000,000.
    uint64_t effort =
        effortForByte * std::max(smallFile, TIFFGetSizeProc(tiff.get())(TIFFClientdata(tiff.get())));
    NewPdf pdf(outputPath, "cordelimage v1.0.3");
    for (int index = 0;; ++index) {
        if (platform::areRequestsOver()) return Stopped;
        // The minimum keeps the unsigned difference from wrapping round when the file has already
        // passed the limit.
        const size_t room = maxSize - std::min(maxSize, pdf.GetSize());
        const TiffPage page = readTiffPage(tiff.get(), room, effort);
        // Asked again before the page is judged, so that an end during the reading gives Stopped
        // and not BadTiff.
        if (platform::areRequestsOver()) return Stopped;
        if (page.samples.empty()) return BadTiff;
        if (page.samples.size() > room) {
            logger.warn("page ", index + 1, " would make the PDF too large to be signed");
            return PdfError::tooLarge;
        }
        const std::string head =
            concat("<< /Type /XObject /Subtype /Image /Width ", page.width, " /Height ", page.height,
                   " /BitsPerComponent 8 /Filter /FlateDecode /ColorSpace /DeviceRGB /Length ",
                   page.samples.size(), " >>\nstream\n");
        addPicturePage(pdf, index, static_cast<int>(page.width), static_cast<int>(page.height),
                       {head, page.samples, "\nendstream"}, page.orientation);
        // The file is finished only after its last page. If a following one cannot be read, the
        // whole conversion fails, rather than giving a PDF that lacks pages.
        if (TIFFLastDirectory(tiff.get())) return pdf.Finish();
        if (!TIFFReadDirectory(tiff.get())) return BadTiff;
    }
}

// In the font's encoding. Text that is not UTF-8 may have the umlauts of code page 850.
std::string fontText(std::string_view text) {
    const bool isLittleEndian = text.starts_with("\xFF\xFE");
    if (isLittleEndian || text.starts_with("\xFE\xFF")) {
        std::u16string wide = utf16FromBytes(platform::bytesOf(text.substr(2)));
        // The units were put together with the high byte first, so the bytes 41 00 arrive as
        // 0x4100 and become 0x0041 here.
        if (isLittleEndian)
            for (char16_t& c : wide) c = static_cast<char16_t>(c << 8 | c >> 8);
        return utf16ToWindows1252(wide);
    }
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    // Comes before the guess between the two code pages, because text in either of them that has
    // umlauts is hardly ever valid UTF-8 by chance.
    if (CTokHelp::isValidUtf8(text)) return utf8ToWindows1252(text);
    // Signs and letters of Windows-1252 that are frames, signs and rare letters in code page 850. Where that
    // has the ü, Windows-1252 has nothing.
    constexpr std::string_view OnlyWindows =
        "\x80\x92\x93\x96\xC0\xC1\xC2\xC3\xC4\xC5\xC8\xC9\xCA\xCB\xCC\xCD\xCE\xCF\xD6\xD9\xDA\xDB\xDC\xDD\xDF"
        "\xE0\xE2\xE3\xE4\xE5\xE7\xE8\xE9\xEA\xEB\xEC\xED\xEE\xEF"
        "\xF0\xF1\xF2\xF3\xF4\xF5\xF6\xF8\xF9\xFA\xFB\xFC\xFD\xFE\xFF";
    if (text.find('\x81') == text.npos && text.find_first_of(OnlyWindows) != text.npos)
        return std::string(text);
    constexpr std::string_view CodePage850 = "\x81\x84\x8E\x94\x99\x9A\xE1";
    constexpr std::string_view Letters = "\xFC\xE4\xC4\xF6\xD6\xDC\xDF";
    std::string result(text);
    for (char& c : result) {
        // The two tables go together by position and must keep the same order and length: 0x84,
        // second in one, becomes 0xE4, second in the other.
        if (const size_t found = CodePage850.find(c); found != CodePage850.npos) c = Letters[found];
    }
    return result;
}

// Takes the next line off a text; tabs go to every eighth column.
std::string takeLine(std::string_view& text) {
    const size_t end = std::min(text.find_first_of("\r\n"), text.size());
    std::string line;
    for (const char c : text.substr(0, end)) {
        // Fills up to the next multiple of eight: five blanks after three characters, eight after
        // eight.
        c == '\t' ? void(line.append(8 - line.size() % 8, ' ')) : line.push_back(c);
    }
    text.remove_prefix(end);
    // A line ends with CR, LF or both together, which count as one end. At the end of the text
    // there is nothing left to take.
    text.remove_prefix(text.starts_with("\r\n") ? 2 : std::min<size_t>(text.size(), 1));
    return line;
}

// Takes what fits on a line of the page, up to a blank if there is one.
std::string_view takePiece(std::string_view& line) {
    // Courier at 12 points is 7.2 points wide, so 80 characters fill 576, the page's 612 less 18
    // on either side.
    constexpr size_t Width = 80;
    const bool fits = line.size() <= Width;
    const size_t blank = fits ? line.npos : line.substr(0, Width).rfind(' ');
    const std::string_view piece = line.substr(0, blank == line.npos ? Width : blank);
    // The blank at the break is dropped. Of 81 characters with their last blank at index 60, 60 go
    // on this line and 20 on the next. Even a blank at index 0 is taken off, so each call shortens
    // the line.
    line.remove_prefix(blank == line.npos ? piece.size() : blank + 1);
    return piece;
}

int convertText(std::string_view file, const std::string& outputPath) {
    constexpr int Font = 4;
    constexpr int FirstPage = 6;
    constexpr int FullPage = 54;  // a line of text that begins on the page may go on below
    // The ' operator goes down 12 points before it shows its text, so from 756 the first line
    // stands at 744 and the 62nd at 12, just above the edge.
    constexpr int LastPosition = 62;

    NewPdf pdf(outputPath, "Cordel PDF Converter");
    pdf.Add(Font,
            "<<\n/Type /Font\n/Subtype /Type1\n/Name /F1\n/BaseFont /Courier\n"
            "/Encoding /WinAnsiEncoding\n>>");
    std::string page;
    int lines = 0;
    int objNum = FirstPage;
    const auto finishPage = [&] {
        pdf.AddPage(objNum, objNum + 1, "612", "792",
                    concat("/ProcSet [/PDF /Text] /Font <</F1 ", Font, " 0 R>>"),
                    concat("BT\n/F1 12 Tf 12 TL 18 756 Td\n", page, "ET"));
        // A page and its content take two numbers: 6 and 7, then 8 and 9.
        objNum += 2;
        lines = 0;
        page.clear();
    };

    const std::string text = fontText(file);
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::string whole = takeLine(rest);
        // A view into whole, as rest is one into text; both strings must live until their loops
        // are done.
        std::string_view line = whole;
        do {
            if (lines == LastPosition) finishPage();
            // Escaped only after the cut, so that the width counts visible characters and no
            // escape sequence is torn apart.
            page += concat("(", CPdfHelper::CreateLiteralEscapeSeq(takePiece(line)), ") '\n");
            ++lines;
        } while (!line.empty());
        // Looked at only between lines of the text. After 54 lines another may begin; if it takes
        // five, the page closes with 59, and only at 62 is a long line split between pages.
        if (lines > FullPage) finishPage();
    }
    // Runs even when no line is waiting, so an empty file still gives a page.
    finishPage();
    return pdf.Finish();
}
}

int convert_image_to_pdf(const std::string& inputPath, const std::string& outputPath) {
    if (!platform::isReadable(inputPath)) return CannotRead;
    // A path without a dot gives an empty extension, and so Unsupported.
    const std::string extension =
        CTokHelp::toLower(inputPath.substr(std::min(inputPath.rfind('.'), inputPath.size())));
    // libtiff opens the file by its path and reads it piece by piece; the other converters get the
    // whole content in memory.
    if (extension == ".tif" || extension == ".tiff") return convertTiff(inputPath, outputPath);
    const auto convert = extension == ".jpg" || extension == ".jpeg" ? convertJpeg
                         : extension == ".txt"                       ? convertText
                                                                     : nullptr;
    if (!convert) return Unsupported;
    const auto file = platform::readFile(inputPath);
    return file ? convert(platform::textOf(*file), outputPath) : CannotRead;
}

bool isMadeOfPicture(const std::string& path) {
    // Both picture converters name a producer that begins with a small cordel. The one for text
    // has a capital there, so its files do not match.
    const std::string start = concat(Header, Info, " 0 obj\n<<\n/Type /Info\n/Producer (cordel");
    platform::Bytes first(start.size());
    return platform::RandomAccessFile(path).read(0, first) && platform::textOf(first) == start;
}
