#include <algorithm>
#include <cstring>
#include <set>

#include "der/TokHelp.h"
#include "pdf/Numbers.h"
#include "pdf/Pdf.h"

// What was added to a document after it had been signed.

namespace {
// One spelling for what means the same, since others write whole objects anew when they add a signature:
// entries in order, white space only where it parts two words.
std::string plainForm(std::string_view value, int depth = 0) {
    constexpr int deepest = 20;
    std::string plain;
    if (value.starts_with("<<") && depth < deepest) {
        std::vector<std::string> entries;
        size_t at = 2;
        while (const auto entry = CPdfObj::ReadNextDictionaryEntry(value, at)) {
            entries.push_back(entry->key + " " + plainForm(entry->value, depth + 1));
            at = entry->valueEnd;
        }
        std::ranges::sort(entries);
        for (const auto& entry : entries) plain += entry;
        return "<<" + plain + ">>";
    }
    const auto parts = [](char c) { return CTokHelp::isWhitespace(c) || std::strchr("[]<>()/", c); };
    for (size_t i = 0; i < value.size(); ++i) {
        if (!CTokHelp::isWhitespace(value[i]))
            plain += value[i];
        else if (!plain.empty() && !parts(plain.back()) && i + 1 < value.size() && !parts(value[i + 1]))
            plain += ' ';
    }
    return plain;
}

// The values that make up the look of a page, which may be inherited. Annotations are not among them: later
// signatures and filled-in forms add to those.
std::string lookOf(const CPdf& pdf, const CPdfObj* page) {
    constexpr int deepestTree = 100;
    std::string look;
    for (const char* key : {"/Contents", "/Resources", "/MediaBox", "/CropBox", "/Rotate"}) {
        const CPdfObj* node = page;
        for (int depth = 0; node && depth < deepestTree; ++depth, node = pdf.GetEntryObj(node, "/Parent")) {
            const auto entry = node->ReadDictionaryEntry(key);
            if (!entry) continue;
            look += key + (" " + plainForm(entry->value));
            break;
        }
    }
    return look;
}

void addReferences(std::string_view text, std::set<int>& objNums) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    for (size_t i = 0; i < text.size(); ++i) {
        if (!isDigit(text[i])) continue;
        if (const auto found = numbers::reference(text.substr(i))) objNums.insert(found->objNum);
        while (i < text.size() && isDigit(text[i])) ++i;
    }
}
}

bool CPdf::ShowsSignedPages(int index) {
    std::array<std::string_view, 2> ranges;
    if (GetSignatureBlob(index, ranges) != 0) return false;
    const std::string_view content = m_content;
    const size_t end = ranges[1].data() + ranges[1].size() - content.data();
    if (content.find_first_not_of(" \t\r\n", end) == content.npos) return true;

    CPdf signedOne;
    signedOne.ParseContent(std::string(content.substr(0, end)));
    const auto before = signedOne.GetPages(signedOne.GetPageTree()), now = GetPages(GetPageTree());
    std::set<int> open, seen;
    const auto looksSame = [&](const CPdfObj* a, const CPdfObj* b) {
        const std::string look = lookOf(signedOne, a);
        addReferences(look, open);
        return look == lookOf(*this, b);
    };
    if (!std::ranges::equal(before, now, looksSame)) return false;
    while (!open.empty()) {
        const int objNum = open.extract(open.begin()).value();
        if (!seen.insert(objNum).second) continue;
        const CPdfObj *a = signedOne.get_pdf_obj_from_map(objNum), *b = get_pdf_obj_from_map(objNum);
        if (!a && !b) continue;
        if (!a || !b || a->GetContent() != b->GetContent()) return false;
        const std::string_view text = a->GetContent();
        addReferences(text.substr(0, text.size() - a->GetStreamData().size()), open);
    }
    return true;
}
