#include "pdf/PdfFieldContainer.h"

#include <algorithm>
#include <array>
#include <iostream>

#include "der/TokHelp.h"
#include "pdf/Concat.h"
#include "pdf/Numbers.h"
#include "pdf/PdfHelper.h"
#include "platform/Files.h"

namespace {
std::string entry(const CPdfObj& obj, std::string_view key) {
    auto found = obj.ReadDictionaryEntry(key);
    return found ? std::move(found->value) : std::string();
}

std::string unescaped(std::string_view escaped) {
    std::string text(escaped);
    CTokHelp::unescapeLiteralString(text);
    return text;
}

std::string literalText(std::string_view value) {
    return unescaped(CPdfHelper::StripBrackets(value));
}

// The name behind the first solidus: "Helv" of "/Helv 0 Tf 0 g".
std::string_view firstName(std::string_view text) {
    text.remove_prefix(std::min(text.find('/'), text.size()));
    if (text.empty()) return text;
    text.remove_prefix(1);
    return text.substr(0, text.find_first_of(" \t\r\n/<>[]()"));
}
}

bool CPdfField::IsText() const {
    return entry(*object, "/FT").starts_with("/Tx");
}

CPdfFieldContainer::CPdfFieldContainer(const CPdf& pdf) {
    ReadFonts(pdf);
    for (const auto& [objNum, obj] : pdf.GetObjects()) {
        const std::string name = entry(*obj, "/T");
        if (!name.starts_with('(')) continue;
        CPdfField field;
        field.object = obj.get();
        field.name = literalText(name);
        field.value = literalText(entry(*obj, "/V"));
        field.font = firstName(entry(*obj, "/DA"));
        const std::string appearances = entry(*obj, "/AP");
        for (const std::string_view key : {"/N", "/R", "/D"}) {
            const auto reference = CPdfObj::ReadDictionaryEntry2(appearances, key);
            CPdfObj* appearance = reference ? pdf.GetReferencedObj(reference->value) : nullptr;
            if (appearance) field.appearances.push_back(appearance);
        }
        m_fields.push_back(std::move(field));
    }
}

void CPdfFieldContainer::ReadFonts(const CPdf& pdf) {
    const CPdfObj* form = pdf.GetObjWithFieldsEntry();
    const auto resources = CPdf::ReadDictionaryEntryWithInDict(form, "/DR");
    if (!resources) return;
    if (const auto appearance = CPdf::ReadDictionaryEntryWithInDict(form, "/DA")) {
        m_defaultFont = firstName(appearance->value);
    }
    const CPdfObj* holder = pdf.GetReferencedObj(resources->value);
    const auto fonts = CPdfObj::ReadDictionaryEntry2(
        holder ? holder->GetContent() : std::string_view(resources->value), "/Font");
    if (!fonts) return;
    std::string_view rest = fonts->value;
    for (size_t pos = rest.find('/'); pos != rest.npos; pos = rest.find('/')) {
        rest.remove_prefix(pos);
        const std::string_view name = firstName(rest);
        rest.remove_prefix(name.size() + 1);
        if (const auto id = numbers::reference(rest)) {
            m_fonts.emplace(name, concat(id->objNum, " ", id->genNumber, " R"));
        }
    }
}

void CPdfFieldContainer::SetNewValue(std::string_view name, const std::string& value) {
    for (auto& field : m_fields) {
        if (field.name == name) field.newValue = CTokHelp::utf8ToLatin1(value);
    }
}

bool CPdfFieldContainer::IsChanged() const {
    return std::ranges::any_of(
        m_fields, [](const CPdfField& field) { return field.newValue && *field.newValue != field.value; });
}

// The font that a field names, that of the form, or any viewer's Helvetica.
std::string CPdfFieldContainer::FontResource(const CPdfField& field) const {
    for (const std::string& name : {field.font, m_defaultFont}) {
        const auto font = m_fonts.find(name);
        if (font != m_fonts.end()) return concat("/", font->first, " ", font->second);
    }
    return "/Helv <</Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding>>";
}

void CPdfFieldContainer::UpdateChangedFields(CPdfUpdate& update) const {
    for (const auto& field : m_fields) {
        if (!field.newValue || *field.newValue == field.value) continue;
        update.SetEntry(*field.object, "/V",
                        concat("(", CPdfHelper::CreateLiteralEscapeSeq(*field.newValue), ")"));
        update.Change(*field.object);
        const std::string font = FontResource(field);
        for (CPdfObj* appearance : field.appearances) {
            std::array<int, 4> box{};
            numbers::array(entry(*appearance, "/BBox"), box);
            appearance->ReplaceStream(CPdfHelper::DrawFieldText(box, firstName(font), *field.newValue));
            update.SetEntry(*appearance, "/Resources", concat("<</Font <<", font, ">>>>"));
            update.Change(*appearance);
        }
    }
}

std::string CPdfFieldContainer::ListTextFields() const {
    const auto onOneLine = [](std::string_view text) {
        const std::string escaped = CPdfHelper::CreateLiteralEscapeSeq(text);
        return CTokHelp::replaceAll(CTokHelp::replaceAll(escaped, "\r", "\\r"), "\n", "\\n");
    };
    int count = 0;
    std::string lines;
    for (const auto& field : m_fields) {
        if (!field.IsText()) continue;
        ++count;
        lines += concat(onOneLine(field.name), "=", onOneLine(field.value), "\r\n");
    }
    return concat("FieldCount=", count, "\r\n", lines);
}

bool CPdfFieldContainer::ExportTextFields(const std::string& path) const {
    return platform::writeFile(path, platform::bytesOf(ListTextFields()));
}

void CPdfFieldContainer::PrintTextFields() const {
    std::cout << ListTextFields() << std::flush;
}

bool CPdfFieldContainer::LoadValues(const std::string& path) {
    const auto file = platform::readFile(path);
    if (!file) return false;
    std::string_view rest = platform::textOf(*file);
    while (!rest.empty()) {
        std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        const size_t sign = line.find('=');
        if (sign != line.npos) SetNewValue(unescaped(line.substr(0, sign)), unescaped(line.substr(sign + 1)));
    }
    return true;
}
