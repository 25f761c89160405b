/*
 * Loads and saves the look of a visible signature as XML and builds the form field that shows it.
 * One table of elements, from appearanceElements, drives both directions, and
 * CFileSignPositionConfig builds its own schema on the same table. The helpers above it deal with
 * values that need a check or may be left out. m_file ties the calls together: loadConfig notes
 * it, saveConfig falls back on it, and findImage looks for the picture beside it.
 */
#include "core/src/appearance/LogoConfiguration.h"

#include <cmath>

#include "apiext/src/Text.h"
#include "apiext/src/XMLWriter.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Log.h"

using cordelapi::core::CSignatureFormField;
using Quillmark::Configuration::Element;
using Quillmark::Configuration::Keywords;
using Quillmark::Configuration::SettingsObject;
using Quillmark::Configuration::SettingsPath;
namespace schema = Quillmark::Configuration::schema;
namespace text = cordelapi::text;

namespace {

const platform::Logger logger("Quillmark.CLogoConfiguration");

constexpr int defaultFontSize = 8, smallestFontSize = 6, largestFontSize = 72;
constexpr double smallestOffset = 0.01;

// The words of the file; its misspellings are part of the format.
const Keywords& alignments() {
    // Two words share the number 2, so either spelling centres the text.
    static const Keywords words{{{0, "left"}, {1, "right"}, {2, "center"}, {2, "centter"}}, 0, "left"};
    return words;
}
const Keywords& fontStyles() {
    static const Keywords words{{{0, "normal"}, {1, "bold"}, {2, "italic"}, {3, "bolditalic"}}, 0, "normal"};
    return words;
}
const Keywords& fontTypes() {
    static const Keywords words{{{0, "helvetica"}, {1, "times-roman"}, {2, "courier"}}, 0, "helvetica"};
    return words;
}

Element fontSize() {
    Element size = schema::value("fontsize", &CLogoField::getTextSize, &CLogoField::setTextSize);
    // The text has to be the number and nothing more: 12 is taken, while 12pt, 012, 5 and 73 all
    // become 8.
    size.set = [](const SettingsPath& path, const wxString& value) {
        const int number = Quillmark::Configuration::LeadingNumber(value);
        const bool isKnown =
            value == std::to_string(number) && number >= smallestFontSize && number <= largestFontSize;
        path.get<CLogoField>().setTextSize(isKnown ? number : defaultFontSize);
    };
    return size;
}

Element timeOffset() {
    Element offset{"offset", ""};
    offset.get = [](const SettingsPath& path) {
        return wxString::FromCDouble(path.get<CLogoField>().getTimeOffset(), 1);
    };
    // Takes 1,5 and 1.5 alike, since the conversion knows only the point, whatever the locale.
    // Text that is no number counts as 0.
    offset.set = [](const SettingsPath& path, wxString value) {
        value.Replace(",", ".");
        double hours = 0;
        path.get<CLogoField>().setTimeOffset(value.ToCDouble(&hours) ? hours : 0);
    };
    return offset;
}

// An attribute that is left out where the field has the usual value.
Element unless(Element setting, bool (*isUsual)(const CLogoField&)) {
    // What counts as usual has to be what a fresh field holds, or a value left out on saving would
    // come back changed.
    setting.writtenWhen = [isUsual](const SettingsPath& path) { return !isUsual(path.get<CLogoField>()); };
    return setting;
}

Element root(std::vector<Element> elements) {
    return schema::group("signatureappearance", "", std::move(elements));
}

}

std::vector<Element> CLogoConfiguration::appearanceElements() {
    using Logo = CLogoConfiguration;
    using Field = CLogoField;
    std::vector<Element> field = {
        schema::value("id", &Field::getFieldId, &Field::setFieldId),
        schema::value("content", &Field::getContent, &Field::setContent),
        schema::value("width", &Field::getWidth, &Field::setWidth),
        schema::value("height", &Field::getHeight, &Field::setHeight),
        schema::value("x", &Field::getXPosition, &Field::setXPosition),
        schema::value("y", &Field::getYPosition, &Field::setYPosition),
        unless(schema::keyword("aligment", &Field::getTextPos, &Field::setTextPos, alignments()),
               [](const Field& f) { return f.getTextPos() == 0; }),
        unless(schema::keyword("fontstyle", &Field::getFontStyle, &Field::setFontStyle, fontStyles()),
               [](const Field& f) { return f.getFontStyle() == 0; }),
        unless(schema::keyword("fonttype", &Field::getFontName, &Field::setFontName, fontTypes()),
               [](const Field& f) { return f.getFontName() == 0; }),
        unless(fontSize(), [](const Field& f) { return f.getTextSize() == defaultFontSize; }),
        unless(schema::value("format", &Field::getFormatStr, &Field::setFormatStr),
               [](const Field& f) { return f.getFormatStr().empty(); }),
        unless(timeOffset(), [](const Field& f) { return std::fabs(f.getTimeOffset()) <= smallestOffset; }),
    };
    // Sets the flag on the finished list, so an element added above becomes an attribute by
    // itself.
    for (Element& attribute : field) attribute.attribute = true;
    return {schema::attribute(schema::value("width", &Logo::getWidth, &Logo::setWidth)),
            schema::attribute(schema::value("height", &Logo::getHeight, &Logo::setHeight)),
            schema::value("background", &Logo::getImage, &Logo::setImage),
            schema::entries("field", &Logo::getFieldList, &Logo::addField, "", std::move(field))};
}

bool CLogoConfiguration::loadConfig(const wxString& file) {
    static const Element schema = root(appearanceElements());
    *this = {};
    m_file = file;
    if (ReadXmlSettings(file, schema, SettingsObject(this))) return true;
    // The name of a file that doesn't exist yet is kept, so a later saveConfig without a name
    // creates it there.
    if (platform::fileFacts(SettingPath(file))) m_file.clear();  // not ours to replace
    return false;
}

bool CLogoConfiguration::saveConfig(const wxString& file) {
    static const Element schema = root(appearanceElements());
    // A new name is remembered as well: later saves and the search for the picture go by it.
    if (!file.empty()) m_file = file;

    cordelapi::core::CXMLWriter xml;
    // The two properties have to be gathered before addOpenTagVars, which puts them into the
    // root's tag; addCloseTag without a name then closes that root once WriteXmlSettings is
    // through.
    xml.addIntProperty("width", getWidth());
    xml.addIntProperty("height", getHeight());
    xml.addOpenTagVars(schema.name);
    SettingsPath path;
    path.push(SettingsObject(this));
    WriteXmlSettings(xml, schema, path, {});
    xml.addCloseTag();

    const platform::Path target = SettingPath(m_file);
    // A bare file name has no folder to make.
    if (target.has_parent_path() && !platform::makeFolders(target.parent_path())) {
        logger.error("no folder can be made for ", target.native());
        return false;
    }
    // A failed copy is logged and doesn't stop the save. For logo.xml the copy is logo.xml_bak.
    if (platform::fileFacts(target) && !platform::copyFile(target, target.native() + "_bak"))
        logger.warn(target.native(), " is replaced without a copy of the old one");
    return platform::writeFile(target, platform::bytesOf(xml.encodedXML()));
}

// Empty when there is none.
platform::Path CLogoConfiguration::findImage() const {
    const platform::Path image = SettingPath(getImage());
    if (image.empty()) return {};
    if (!image.has_parent_path()) {
        const platform::Path file = SettingPath(m_file);
        const platform::Path beside = file.parent_path() / image;
        if (platform::fileFacts(beside)) return beside;
    }
    if (platform::fileFacts(image)) return image;
    logger.error("imagefile not exists: ", image.native());
    return {};
}

CSignatureFormField CLogoConfiguration::buildSignatureFormField() const {
    CSignatureFormField box;
    CLogoField whole;
    // Background and signature both take the size of the whole appearance, so one field serves for
    // both in turn.
    whole.setWidth(getWidth());
    whole.setHeight(getHeight());
    if (const platform::Path image = findImage(); !image.empty()) {
        whole.setFieldId("bgimage");
        whole.setContent(text::fromBytes(image.native()));
        box.setBackground(&whole);
        // Keeps the picture's path out of the signature field that follows.
        whole.setContent({});
    }
    whole.setFieldId("signature");
    box.setSignature(&whole);
    // Fields keep the order of the list and come after the two that cover the whole box.
    for (const CLogoField& field : m_fields) box.addElement(&field);
    return box;
}
