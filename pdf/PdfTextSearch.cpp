/*
 * Finds where a text is drawn on the pages of a PDF and marks the places that already have a
 * signature. SearchSigPos_PDFFile walks the pages in order; Fonts supplies a page's resources, and
 * PageReader follows the content, keeping its state as the operators change it. The characters go
 * one by one, with their positions, to a Matcher, so the drawing order decides which ones are
 * neighbours, not the layout. Fonts and Matcher serve the whole search, a PageReader just one
 * page.
 */
#include "pdf/PdfTextSearch.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>
#include <deque>
#include <map>

#include "der/TokHelp.h"
#include "pdf/Pdf.h"
#include "pdf/PdfError.h"
#include "pdf/PdfHelper.h"

namespace {
// [a b c d e f], as PDF has it.
using Matrix = std::array<double, 6>;
constexpr Matrix Identity{1, 0, 0, 1, 0, 0};

// The left matrix takes effect first, so a move goes on the left. {1,0,0,1,10,0} * {2,0,0,2,5,5}
// puts the origin at x = 10 * 2 + 5 = 25.
Matrix operator*(const Matrix& m, const Matrix& n) {
    return {m[0] * n[0] + m[1] * n[2], m[0] * n[1] + m[1] * n[3],        m[2] * n[0] + m[3] * n[2],
            m[2] * n[1] + m[3] * n[3], m[4] * n[0] + m[5] * n[2] + n[4], m[4] * n[1] + m[5] * n[3] + n[5]};
}

struct Glyph {
    char character;
    int page;
    int x;
    int y;
};

// Widths and depth in thousandths of the font size.
struct Font {
    std::array<double, 256> widths{};
    double descent = 0;
    bool isComposite = false;
};

// from_chars takes neither leading blanks nor a plus sign, so they are cut off: " +12.5" gives
// 12.5. Empty text, as from an absent entry, gives 0.
double number(std::string_view text) {
    double value = 0;
    text.remove_prefix(std::min(text.find_first_not_of("+ \r\n\t"), text.size()));
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

// An entry's value, or the content of the object that it names.
std::string value(const CPdf& pdf, const CPdfObj& obj, std::string_view key) {
    const auto entry = obj.ReadDictionaryEntry(key);
    if (!entry) return {};
    const CPdfObj* const referenced = pdf.GetReferencedObj(entry->value);
    if (!referenced) return entry->value;
    pdf.Spend(referenced->GetContentLen());
    return std::string(CPdfHelper::GetObjectContent(referenced->GetContent()).value_or(""));
}

CPdfObj dictionary(std::string text) {
    CPdfObj obj;
    obj.SetContent(std::move(text));
    return obj;
}

// The names of the standard fonts' widths.
std::string widthsName(std::string_view baseFont) {
    const auto has = [&](std::string_view word) { return baseFont.find(word) != baseFont.npos; };
    std::string name = has("Times") ? "Times" : has("Courier") ? "Courier" : "Helv";
    return name.append(has("Bold") ? "Bold" : "");
}

Font readFont(const CPdf& pdf, const CPdfObj& obj) {
    Font font;
    font.isComposite = obj.get_dictionary_subtype() == "/Type0";
    font.descent = number(value(pdf, dictionary(value(pdf, obj, "/FontDescriptor")), "/Descent"));
    const std::string widths = value(pdf, obj, "/Widths");
    if (widths.empty()) {
        const std::string name = widthsName(value(pdf, obj, "/BaseFont"));
        for (size_t i = 0; i < font.widths.size(); ++i) {
            font.widths[i] = CPdfHelper::StrWidthPDFFont(name, std::string(1, static_cast<char>(i)));
        }
        return font;
    }
    std::string_view rest = widths;
    // Without a bracket, find gives npos and the + 1 wraps to 0, so nothing is cut off.
    rest.remove_prefix(std::min(rest.find('[') + 1, rest.size()));
    const double first = number(value(pdf, obj, "/FirstChar"));
    // With /FirstChar 32 the first number is the width of code 32. A value outside the table
    // starts at 0, and codes that the list doesn't reach keep width 0.
    for (size_t i = first > 0 && first < 256 ? static_cast<size_t>(first) : 0; i < font.widths.size(); ++i) {
        const auto width = CPdfHelper::ReadNumber(rest);
        if (!width) break;
        font.widths[i] = width->isReal ? width->real : width->integer;
        rest.remove_prefix(width->consumed);
    }
    return font;
}

// Compares the text with the last characters that were drawn.
class Matcher {
public:
    Matcher(std::string_view text, size_t maxHits) : m_text(text), m_maxHits(maxHits) {}

    // Keeps a sliding window as long as the text. A mismatch drops the oldest character, so a
    // match can begin at the next one. A match empties the window, so hits don't overlap: "aa" in
    // "aaa" is found once.
    void Add(const Glyph& glyph) {
        m_last.push_back(glyph);
        if (m_last.size() < m_text.size()) return;
        if (!Matches()) {
            m_last.pop_front();
            return;
        }
        if (m_hits.size() < m_maxHits) AddHit(m_last.front());
        m_last.clear();
    }
    std::vector<SigPosStruct> TakeHits() { return std::move(m_hits); }

private:
    bool Matches() const {
        for (size_t i = 0; i < m_text.size(); ++i) {
            if (m_text[i] != m_last[i].character && (i == 0 || m_text[i] != '@')) return false;
        }
        return !m_text.empty();
    }
    void AddHit(const Glyph& first) {
        SigPosStruct& hit = m_hits.emplace_back();
        hit.number = static_cast<int32_t>(m_hits.size()) - 1;
        hit.page = first.page;
        hit.x = first.x;
        hit.y = first.y;
        std::strcpy(hit.label, "gef. Textfeld");
    }

    const std::string_view m_text;
    const size_t m_maxHits;
    std::deque<Glyph> m_last;  // never more than the text is long
    std::vector<SigPosStruct> m_hits;
};

// What the pages share: each is read once.
class Fonts {
public:
    explicit Fonts(const CPdf& pdf) : m_pdf(pdf) {}

    struct Resources {
        CPdfObj fonts;
        bool firstIsComposite = false;
        // Null for names that led to no font, so that they aren't searched for again.
        std::map<std::string, const Font*, std::less<>> known;
    };
    // Those of a page, which may stand at its parents.
    Resources& Of(const CPdfObj& page);
    // Null when the resources name no such font.
    const Font* Find(Resources& resources, std::string_view name);

private:
    Resources& Read(const CPdfObj& node, const std::string& entry);

    const CPdf& m_pdf;
    std::map<const CPdfObj*, Resources*> m_ofNodes;   // of the pages and their parents
    std::map<const CPdfObj*, Resources> m_resources;  // by the object that has them
    std::map<const CPdfObj*, Font> m_fonts;
    Resources m_none;
};

// Climbs over /Parent to the nearest node with /Resources or with a known answer, then notes the
// answer for the nodes on the way, so that sibling pages find it quickly. The depth limit also
// ends parents that form a circle.
Fonts::Resources& Fonts::Of(const CPdfObj& page) {
    constexpr size_t MaxDepth = 200;
    std::vector<const CPdfObj*> way;
    Resources* found = &m_none;
    for (const CPdfObj* node = &page; node && way.size() < MaxDepth;
         node = m_pdf.GetEntryObj(node, "/Parent")) {
        const auto known = m_ofNodes.find(node);
        if (known != m_ofNodes.end()) {
            found = known->second;
            break;
        }
        way.push_back(node);
        if (const auto entry = node->ReadDictionaryEntry("/Resources")) {
            found = &Read(*node, entry->value);
            break;
        }
    }
    for (const CPdfObj* node : way) m_ofNodes[node] = found;
    return *found;
}

Fonts::Resources& Fonts::Read(const CPdfObj& node, const std::string& entry) {
    const CPdfObj* const shared = m_pdf.GetReferencedObj(entry);
    // The key is the object that /Resources names, or the node itself if the dictionary stands
    // there directly. Pages that name the same object thus share one entry.
    const auto [place, isNew] = m_resources.try_emplace(shared ? shared : &node);
    Resources& resources = place->second;
    if (!isNew) return resources;
    const std::string fonts = value(m_pdf, dictionary(value(m_pdf, node, "/Resources")), "/Font");
    // Finds the text behind the first font's name: in "<< /F1 5 0 R >>" that is " 5 0 R >>".
    // Without a slash, begin is npos and there is no first font.
    const size_t begin = fonts.find_first_of(" \t\r\n", fonts.find('/'));
    const CPdfObj* first = begin == fonts.npos ? nullptr : m_pdf.GetReferencedObj(fonts.substr(begin));
    resources.firstIsComposite = first && first->get_dictionary_subtype() == "/Type0";
    resources.fonts = dictionary(fonts);
    return resources;
}

const Font* Fonts::Find(Resources& resources, std::string_view name) {
    const auto known = resources.known.find(name);
    if (known != resources.known.end()) return known->second;
    const Font* font = nullptr;
    // Thousands of names could be looked up in a list of as many fonts.
    m_pdf.Spend(resources.fonts.GetContentLen() + sizeof(Font));
    if (const CPdfObj* obj = m_pdf.GetEntryObj(&resources.fonts, name)) {
        // Keyed by the font object, so one font under different names or in different resources is
        // read once.
        const auto [place, isNew] = m_fonts.try_emplace(obj);
        if (isNew) place->second = readFont(m_pdf, *obj);
        font = &place->second;
    }
    resources.known.emplace(name, font);
    return font;
}

// Follows the operators of a page that place and draw text.
class PageReader {
public:
    PageReader(Fonts& fonts, Fonts::Resources& resources, int page, Matcher& matcher)
        : m_fonts(fonts), m_resources(resources), m_page(page), m_matcher(matcher) {}

    int Read(std::string_view content);

private:
    // What q saves and Q brings back. The text and line matrices stay outside, so Q leaves them
    // alone.
    struct State {
        Matrix page = Identity;
        const Font* font = nullptr;
        double size = 1;
        double leading = 0;
        double characterSpace = 0;
        double wordSpace = 0;
    };

    // Counts back from the last operand; a missing one gives 0. In "1 0 0 1 72 700 Tm", Operand(0)
    // is 700 and Operand(1) is 72.
    double Operand(size_t fromEnd) const {
        return fromEnd < m_operands.size() ? number(m_operands[m_operands.size() - 1 - fromEnd]) : 0;
    }
    Matrix MatrixOperand() const {
        return {Operand(5), Operand(4), Operand(3), Operand(2), Operand(1), Operand(0)};
    }
    void Run(std::string_view name);
    void NextLine(double x, double y) {
        m_line = Matrix{1, 0, 0, 1, x, y} * m_line;
        m_text = m_line;
    }
    void Show(std::string_view string);
    void Advance(double distance) { m_text = Matrix{1, 0, 0, 1, distance, 0} * m_text; }

    Fonts& m_fonts;
    Fonts::Resources& m_resources;
    const int m_page;
    Matcher& m_matcher;
    std::vector<std::string_view> m_operands;  // as they stand in the page
    State m_state;
    std::vector<State> m_saved;
    Matrix m_text = Identity;
    Matrix m_line = Identity;
    bool m_inText = false;
};

// The string as it stands in the page.
void PageReader::Show(std::string_view string) {
    const State& state = m_state;
    // Codes of a composite font may take several bytes, so they can't be compared as single
    // characters.
    if (!state.font || state.font->isComposite) return;
    std::string text;
    if (string.starts_with('<')) {
        text = CPdfHelper::StringToHex(string);
    } else {
        text = string.substr(1, string.size() - 2);
        CTokHelp::unescapeLiteralString(text);
    }
    for (const char c : text) {
        // Lowered by the descent, so that a hit marks the bottom of the letters, not the baseline:
        // -200 at size 10 gives 2 units down, before the matrices apply.
        const Matrix place =
            Matrix{1, 0, 0, 1, 0, state.font->descent / 1000 * state.size} * m_text * state.page;
        const auto whole = [](double value) { return static_cast<int>(std::clamp(value, -1e9, 1e9)); };
        m_matcher.Add({c, m_page, whole(place[4]), whole(place[5])});
        // A width of 500 at size 12 moves on by 6, plus spacing. The cast is needed because a char
        // from code 128 on may be negative.
        Advance(state.font->widths[static_cast<uint8_t>(c)] / 1000 * state.size + state.characterSpace +
                (c == ' ' ? state.wordSpace : 0));
    }
}

// Carries out one operator. Those that don't matter for text have no effect, but still use up the
// operands gathered before them.
void PageReader::Run(std::string_view name) {
    constexpr size_t MaxSaved = 100'000;
    if (name == "q" && m_saved.size() < MaxSaved) {
        m_saved.push_back(m_state);
    } else if (name == "Q" && !m_saved.empty()) {
        m_state = m_saved.back();
        m_saved.pop_back();
    } else if (name == "cm") {
        m_state.page = MatrixOperand() * m_state.page;
    } else if (name == "BT") {
        m_inText = true;
        m_text = m_line = Identity;
    } else if (name == "ET") {
        m_inText = false;
    } else if (name == "Tm") {
        m_text = m_line = MatrixOperand();
    } else if (name == "Td" || name == "TD") {
        // TD also sets the leading: after "0 -14 TD" it is 14, and a T* goes down by another 14.
        if (name == "TD") m_state.leading = -Operand(0);
        NextLine(Operand(1), Operand(0));
    } else if (name == "TL") {
        m_state.leading = Operand(0);
    } else if (name == "Tc") {
        m_state.characterSpace = Operand(0);
    } else if (name == "Tw") {
        m_state.wordSpace = Operand(0);
    } else if (name == "Tf" && m_operands.size() >= 2) {
        m_state.size = Operand(0);
        m_state.font = m_fonts.Find(m_resources, m_operands[m_operands.size() - 2]);
    } else if (name == "T*") {
        NextLine(0, -m_state.leading);
    } else if (name == "Tj" || name == "TJ" || name == "'" || name == "\"") {
        // The operands are word spacing, character spacing and string, in this order. The spacings
        // must be set before the string is drawn.
        if (name == "\"") {
            m_state.wordSpace = Operand(2);
            m_state.characterSpace = Operand(1);
        }
        if (name == "'" || name == "\"") NextLine(0, -m_state.leading);
        const bool isArray = name == "TJ";
        // Read passes over the brackets of an array, so the parts of a TJ are ordinary operands,
        // walked from the first. The others draw just the last operand.
        const size_t first = isArray || m_operands.empty() ? 0 : m_operands.size() - 1;
        for (size_t i = first; i < m_operands.size(); ++i) {
            if (m_operands[i].find_first_of("(<") == 0) {
                Show(m_operands[i]);
            } else {
                // Numbers in a TJ count against the writing direction: -250 at size 12 moves on by
                // 3.
                Advance(-number(m_operands[i]) / 1000 * m_state.size);
            }
        }
    }
    m_operands.clear();
}

// Behind the data of a small picture that stands in the page's content.
size_t pictureEnd(std::string_view content) {
    // Binary data may hold these letters by chance, so they count just with whitespace before and
    // whitespace or the end behind. The content starts with "ID", so pos is at least 2 and pos - 1
    // is valid. The result is where EI itself begins.
    for (size_t pos = content.find("EI"); pos != content.npos; pos = content.find("EI", pos + 1)) {
        const bool isAlone = pos + 2 == content.size() || CTokHelp::isWhitespace(content[pos + 2]);
        if (isAlone && CTokHelp::isWhitespace(content[pos - 1])) return pos;
    }
    return content.size();
}

int PageReader::Read(std::string_view content) {
    constexpr std::string_view Space = " \t\n\f\r";
    constexpr std::string_view Delimiters = "()<>[]{}/% \t\n\f\r";
    constexpr size_t MaxOperands = 100'000;
    while (true) {
        content.remove_prefix(std::min(content.find_first_not_of(Space), content.size()));
        // Content that ends between BT and ET counts as damaged.
        if (content.empty()) return m_inText ? PdfError::damagedPage : 0;
        if (m_operands.size() == MaxOperands) m_operands.clear();
        const char c = content[0];
        // Brackets and other lone delimiters match no branch below and are passed over by this one
        // character.
        size_t length = 1;
        if (c == '(') {
            const auto string = CPdfHelper::ReadString(content);
            if (!string) return PdfError::damagedPage;
            length = string->size();
            m_operands.push_back(*string);
        } else if (c == '<' && !content.starts_with("<<")) {
            // Without a closing bracket, npos is cut to size - 1 and the rest of the content is
            // taken.
            length = std::min(content.find('>'), content.size() - 1) + 1;
            m_operands.push_back(content.substr(0, length));
        } else if (c == '%') {
            length = std::min(content.find_first_of("\r\n"), content.size());
        } else if (c == '/' || Delimiters.find(c) == Delimiters.npos) {
            length = std::min(content.find_first_of(Delimiters, 1), content.size());
            const std::string_view word = content.substr(0, length);
            if (c == '/' || CTokHelp::isNumberChar(c)) {
                m_operands.push_back(word);
            } else if (word == "ID") {
                length = pictureEnd(content);
            } else {
                Run(word);
            }
        }
        content.remove_prefix(length);
    }
}

// A signature belongs to a hit on the same page if its lower left corner is less than 10 units
// away in both directions: x 100 fits a left edge of 109, not 110.
void markSignatures(CPdf& pdf, std::vector<SigPosStruct>& hits) {
    for (int i = 0; i < pdf.PdfGetNumSignatures(); ++i) {
        const auto signature = pdf.GetSignaturePositions(i);
        if (!signature) continue;
        const auto& [left, bottom, right, top] = signature->rect;
        for (SigPosStruct& hit : hits) {
            if (hit.page != signature->page || std::abs(hit.x - left) >= 10 || std::abs(hit.y - bottom) >= 10)
                continue;
            hit.widgetUpperX = right;
            hit.widgetUpperY = top;
            hit.hasSignature = 1;
        }
    }
}
}

int SearchSigPos_PDFFile(CPdf& pdf, const std::string& text, size_t maxHits,
                         std::vector<SigPosStruct>& hits) {
    hits.clear();
    const auto tree = CPdf::ReadDictionaryEntry(pdf.GetCatalog(), "/Pages");
    if (!tree) return PdfError::badStructure;
    // Drawn characters are single bytes, so the text is converted too. The matcher keeps a view of
    // this string, which has to outlive it.
    const std::string wanted = CTokHelp::utf8ToLatin1(text);
    Matcher matcher(wanted, maxHits);
    Fonts fonts(pdf);
    int result = 0;
    int number = 0;
    for (const CPdfObj* page : pdf.GetPages(pdf.GetReferencedObj(tree->value))) {
        // Counted before a page can be skipped, so that the numbers of later pages stay right.
        ++number;
        auto& resources = fonts.Of(*page);
        if (resources.firstIsComposite) {
            result = PdfError::compositeFont;
            break;
        }
        const auto content = pdf.ReadPageContent(*page);
        if (!content) continue;
        result = PageReader(fonts, resources, number, matcher).Read(*content);
        if (result) break;
    }
    hits = matcher.TakeHits();
    markSignatures(pdf, hits);
    return result;
}
