#include "core/src/config/XmlSettings.h"

#include <wx/xml/xml.h>

#include <algorithm>

#include "apiext/src/Text.h"
#include "apiext/src/XMLFile.h"
#include "apiext/src/XMLPasswordCoder.h"
#include "apiext/src/XMLWriter.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Log.h"

namespace Quillmark::Configuration {

namespace {

const platform::Logger logger("Quillmark.ConfigurationParser");

const Element* findIn(const Element& container, const wxString& name) {
    for (const Element& child : container.children) {
        if (!child.attribute && name.IsSameAs(child.name, false)) return &child;
        if (child.optional)
            if (const Element* found = findIn(child, name)) return found;
    }
    return nullptr;
}

class Reader {
public:
    Reader(const Element& root, SettingsObject object) : m_open{&root} { m_path.push(std::move(object)); }

    void readSiblings(const wxXmlNode* first) {
        for (const wxXmlNode* node = first; node; node = node->GetNext())
            if (node->GetType() == wxXML_ELEMENT_NODE) readElement(*node);
    }

    // A missing one reads as an empty text.
    void readAttributes(const Element& element, const wxXmlNode& node) {
        for (const Element& child : element.children)
            if (child.attribute && child.set) child.set(m_path, node.GetAttribute(child.name));
    }

private:
    // The element of this name that the innermost open container knows.
    const Element* find(const wxString& name) const {
        for (auto open = m_open.rbegin(); open != m_open.rend(); ++open)
            if (*open)
                if (const Element* found = findIn(**open, name)) return found;
        return nullptr;
    }

    void readElement(const wxXmlNode& node) {
        const Element* element = find(node.GetName());
        if (!element && m_open.back())
            logger.warn("unknown setting <", cordelapi::text::utf8(node.GetName()), "> in <",
                        m_open.back()->name, "> is left out");
        if (element && element->set) element->set(m_path, valueOf(node, element->password));

        SettingsObject object;
        const bool hasObject = element && element->held;
        if (hasObject) {
            object = element->create ? element->create() : element->held(m_path).front();
            m_path.push(object);
        }
        if (element) readAttributes(*element, node);
        m_open.push_back(element);
        const wxXmlNode* child = node.GetChildren();
        if (child && child->GetType() != wxXML_TEXT_NODE && m_open.size() < cMostNested) readSiblings(child);
        m_open.pop_back();
        if (hasObject) m_path.pop();

        if (element && element->keep) element->keep(m_path, object);
        if (element && element->endsParent) m_open.back() = nullptr;
    }

    static wxString valueOf(const wxXmlNode& node, bool password) {
        using cordelapi::core::CXMLPasswordCoder;
        const wxString text = node.GetNodeContent();
        if (!password) return text;
        const int encoding = CXMLPasswordCoder::decodePasswordEncoding(node.GetAttribute("type"));
        return CXMLPasswordCoder().DecodePassword(text, encoding);
    }

    static constexpr size_t cMostNested = 100;  // what lies deeper is nothing of ours

    std::vector<const Element*> m_open;  // null: unknown to us
    SettingsPath m_path;
};

bool isWritten(const Element& element, const SettingsPath& path) {
    const bool onlyRead = element.set && !element.get;
    return !onlyRead && (!element.writtenWhen || element.writtenWhen(path));
}

void writeElement(cordelapi::core::CXMLWriter& xml, const Element& element, SettingsPath& path,
                  int passwordEncoding) {
    if (!isWritten(element, path)) return;

    xml.addCommentTag(element.comment);
    if (element.password) {
        xml.addPasswdTag(element.name, element.get(path), passwordEncoding);
    } else if (element.get) {
        xml.addStrTag(element.name, element.get(path));
    } else {
        for (const Element& child : element.children)
            if (child.attribute && isWritten(child, path)) xml.addStrProperty(child.name, child.get(path));
        if (!element.children.empty() && std::ranges::all_of(element.children, &Element::attribute)) {
            xml.addTagVars(element.name);
            return;
        }
        xml.addOpenTagVars(element.name);
        WriteXmlSettings(xml, element, path, passwordEncoding);
        xml.addCloseTag();
    }
}

}

void WarnOfValue(const char* setting, const wxString& value, const wxString& known) {
    using cordelapi::text::utf8;
    logger.warn("<", setting, "> can't be \"", utf8(value), "\" (known: ", utf8(known),
                "), so it has its default");
}

bool ReadXmlSettings(const wxString& file, const Element& root, SettingsObject object,
                     const std::function<void(const wxXmlNode&)>& readRoot) {
    const auto document = cordelapi::core::LoadXmlFile(SettingPath(file));
    const wxXmlNode* top = document ? document->GetRoot() : nullptr;
    if (!top || !top->GetName().IsSameAs(root.name, false)) return false;
    if (readRoot) readRoot(*top);
    Reader reader(root, std::move(object));
    reader.readAttributes(root, *top);
    reader.readSiblings(top->GetChildren());
    return true;
}

void WriteXmlSettings(cordelapi::core::CXMLWriter& xml, const Element& container, SettingsPath& path,
                      int passwordEncoding) {
    for (const Element& child : container.children) {
        if (child.attribute) continue;
        if (!child.held) {
            writeElement(xml, child, path, passwordEncoding);
            continue;
        }
        for (SettingsObject& object : child.held(path)) {
            path.push(std::move(object));
            writeElement(xml, child, path, passwordEncoding);
            path.pop();
        }
    }
}

}
