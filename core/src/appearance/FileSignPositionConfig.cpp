/*
 * Turns the XML file that comes with a document into the settings of its visible signature.
 * fileSchema ties the elements to getters and setters, loadConfig has the file read into a cleared
 * object, and assignSignaturPosition passes page, anchor, box and form fields on to the signature
 * descriptor. An object has to be loaded or set before it has anything useful to assign.
 */
#include "core/src/appearance/FileSignPositionConfig.h"

#include "apiext/src/SignatureDescriptor.h"
#include "core/src/config/SignaturePosition.h"

using cordelapi::core::CSignatureDescriptor;

namespace Quillmark::Configuration {

namespace {

using Place = CSignaturePosition;

// The words of the file; its misspellings are part of the format.
const Keywords& anchors() {
    static const Keywords words{{{Place::REL_BOTTOM_LEFT, "relative"},
                                 {Place::ABS_BOTTOM_LEFT, "buttomleft"},
                                 {Place::ABS_TOP_LEFT, "topleft"},
                                 {Place::ABS_BOTTOM_RIGHT, "buttomright"},
                                 {Place::ABS_TOP_RIGHT, "topright"}},
                                Place::REL_BOTTOM_LEFT,
                                "relative"};
    return words;
}
const Keywords& pages() {
    static const Keywords words{
        {{Place::FIRST_PAGE, "first"}, {Place::LAST_PAGE, "last"}, {Place::N_PAGE, "number"}},
        Place::FIRST_PAGE,
        "first"};
    return words;
}

}

Element CFileSignPositionConfig::fileSchema() {
    using namespace schema;
    using File = CFileSignPositionConfig;
    Element appearance = group("signatureappearance", "", appearanceElements());
    // Runs when the element is read; the flag lets loadConfig tell a file that has an appearance
    // from one that only gives a position.
    appearance.set = [](const SettingsPath& path, const wxString&) {
        path.get<File>().m_hasAppearance = true;
    };
    appearance.optional = true;
    // Width and height named with File:: are those of the box on the page; the picture's own come
    // in through appearanceElements.
    return group("signatureposition", "",
                 {value("name", &File::getName, &File::setName),
                  keyword("anchor", &File::getAnchor, &File::setAnchor, anchors()),
                  value("adobelayer", &File::getAdobeLayer, &File::setAdobeLayer),
                  group("page", "",
                        {attribute(keyword("id", &File::getPage, &File::setPage, pages())),
                         attribute(value("pagenumber", &File::getPageNumber, &File::setPageNumber))}),
                  group("coordinates", "",
                        {attribute(value("x", &File::getXPosition, &File::setXPosition)),
                         attribute(value("y", &File::getYPosition, &File::setYPosition)),
                         attribute(value("width", &File::getWidth, &File::setWidth)),
                         attribute(value("height", &File::getHeight, &File::setHeight))}),
                  std::move(appearance)});
}

bool CFileSignPositionConfig::loadConfig(const wxString& file) {
    static const Element root = fileSchema();
    *this = {};
    // Set after the reset, which would wipe it; findImage later looks for the picture beside this
    // file.
    m_file = file;
    // Reading comes first, since it is what sets the flag.
    return ReadXmlSettings(file, root, SettingsObject(this)) && m_hasAppearance;
}

void CFileSignPositionConfig::assignSignaturPosition(CSignatureDescriptor& settings) const {
    // Adds one flag and keeps the properties the descriptor already has.
    settings.setProperties(settings.getProperties() | CSignatureDescriptor::VISIBLE);
    settings.setFormfieldPage(getPage(), getPageNumber());
    settings.setShowAdobeLayer(getAdobeLayer());
    settings.setFormfieldOrigin(getAnchor(), getXPosition(), getYPosition(), getWidth(), getHeight());
    const auto fields = buildSignatureFormField();
    settings.setFormfields(&fields);
}

}
