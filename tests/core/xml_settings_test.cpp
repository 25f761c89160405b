/*
 * Reads a small XML document into plain objects through a schema and writes them back. Field and
 * Box hold the values, and Schema ties names to their getters and setters, so ReadXmlSettings and
 * WriteXmlSettings both work from the same description.
 */
#include "core/src/config/XmlSettings.h"

#include <gtest/gtest.h>

#include <fstream>

#include "apiext/src/Setting.h"
#include "apiext/src/XMLWriter.h"
#include "tests/lab/Lab.h"

using namespace Quillmark::Configuration;

namespace {

struct Field {
    CONFIG_SETTING(wxString, getId, setId);
    // A default other than 0 makes it visible whether a missing attribute leaves the value alone
    // or sets it.
    CONFIG_SETTING(int, getWidth, setWidth, 7);
};

struct Box {
    std::vector<Field>& getFields() { return m_fields; }
    void addField(Field field) { m_fields.push_back(field); }
    CONFIG_SETTING(int, getWidth, setWidth, 7);
    CONFIG_SETTING(wxString, getImage, setImage);

private:
    std::vector<Field> m_fields;
};

const Element& Schema() {
    using namespace schema;
    // Built once and kept for the whole run, so the returned reference stays valid.
    static const Element root =
        group("box", "",
              {attribute(value("width", &Box::getWidth, &Box::setWidth)),
               value("image", &Box::getImage, &Box::setImage),
               entries("field", &Box::getFields, &Box::addField, "",
                       {attribute(value("id", &Field::getId, &Field::setId)),
                        attribute(value("width", &Field::getWidth, &Field::setWidth))})});
    return root;
}

}

TEST(XmlSettings, AttributesAndListsAtAnyDepth) {
    const std::string file = lab::get().file("box.xml");
    // The input strays from the schema on purpose: tags in other case, a field inside a group the
    // schema doesn't name, a unit behind a number, and a width element where an attribute is
    // declared.
    std::ofstream(file) << "<Box width='300'><group><FIELD id='a&amp;b' width='12pt'/>"
                           "<width>1</width></group><image>logo.png</image><field Width='5'/></Box>";
    Box box;
    ASSERT_TRUE(ReadXmlSettings(file, Schema(), SettingsObject(&box)));
    // The element with 1 must not replace the attribute's 300.
    EXPECT_EQ(box.getWidth(), 300);
    EXPECT_EQ(box.getImage(), "logo.png");
    ASSERT_EQ(box.getFields().size(), 2u);
    EXPECT_EQ(box.getFields()[0].getId(), "a&b");
    EXPECT_EQ(box.getFields()[0].getWidth(), 12);
    EXPECT_EQ(box.getFields()[1].getWidth(), 0);  // attributes count in their exact case; a missing one is 0

    cordelapi::core::CXMLWriter xml;
    SettingsPath path;
    path.push(SettingsObject(&box));
    WriteXmlSettings(xml, Schema(), path, 0);
    // The ampersand is escaped again on the way out, and "12pt" has become the plain number 12.
    EXPECT_TRUE(xml.getXML().Contains("<field id=\"a&amp;b\" width=\"12\"/>")) << xml.getXML();
    EXPECT_FALSE(xml.getXML().Contains("<width>"));
}
