// Settings files as data: every element with its settings object, its accessors and its comment. Reader and
// writer both walk the same tree, so a key is written down once.
#pragma once

#include <wx/string.h>

#include <functional>
#include <memory>
#include <stdexcept>
#include <typeindex>
#include <vector>

#include "core/src/config/Keywords.h"
#include "core/src/config/Numbers.h"

class wxXmlNode;
namespace cordelapi::core {
class CXMLWriter;
}

namespace Quillmark::Configuration {

// A settings object under the types by which its elements ask for it: its own and, where a class names its
// `Base`, that of the settings it shares with others.
struct SettingsObject {
    struct View {
        std::type_index type;
        void* object;
    };
    std::vector<View> views;
    std::shared_ptr<void> owner;  // of an object that the reader has just made

    SettingsObject() = default;
    template <class T>
    explicit SettingsObject(T* object) {
        add(object);
    }

private:
    template <class T>
    void add(T* object) {
        views.push_back({typeid(T), object});
        if constexpr (requires { typename T::Base; }) add<typename T::Base>(object);
    }
};

// The settings objects of the elements that are open, outermost first.
class SettingsPath {
public:
    void push(SettingsObject object) { m_objects.push_back(std::move(object)); }
    void pop() { m_objects.pop_back(); }

    // The innermost object of this type.
    template <class T>
    T& get() const {
        for (auto object = m_objects.rbegin(); object != m_objects.rend(); ++object)
            for (const SettingsObject::View& view : object->views)
                if (view.type == typeid(T)) return *static_cast<T*>(view.object);
        throw std::logic_error(std::string("no settings of type ") + typeid(T).name());
    }

private:
    std::vector<SettingsObject> m_objects;
};

struct Element {
    const char* name;
    wxString comment;

    // A setting. One without `get` is only read, one without `set` only written.
    std::function<wxString(const SettingsPath&)> get{};
    std::function<void(const SettingsPath&, const wxString&)> set{};
    bool password = false;
    bool attribute = false;  // of its container, not an element of its own; names in exact case

    // A container. `held` are the objects that it is written for. The reader fills a new object where there
    // is a `create` and hands it to `keep` at the end of the element; else it fills the one that is held.
    std::vector<Element> children{};
    std::function<std::vector<SettingsObject>(const SettingsPath&)> held{};
    std::function<SettingsObject()> create{};
    std::function<void(const SettingsPath&, const SettingsObject&)> keep{};
    bool optional = false;    // its children are also read where the container itself could stand
    bool endsParent = false;  // nothing that follows it in its container is read

    std::function<bool(const SettingsPath&)> writtenWhen{};
};

// Reads a file with this root element into an object; false when it is no such file.
//
// Files that people edited are read generously: a setting counts anywhere inside the container that it
// belongs to, names and keywords in any case, and what is unknown is skipped.
bool ReadXmlSettings(const wxString& file, const Element& root, SettingsObject object,
                     const std::function<void(const wxXmlNode& root)>& readRoot = {});

// Appends the children of an element to a document. The attributes of that element are the caller's business.
void WriteXmlSettings(cordelapi::core::CXMLWriter& xml, const Element& container, SettingsPath& path,
                      int passwordEncoding);

// Tells the operator in the log of a value that is none for this setting: `known` is what would be.
void WarnOfValue(const char* setting, const wxString& value, const wxString& known);

// What the tables are written with.
namespace schema {

template <class V>
wxString toText(V value) {
    if constexpr (std::is_same_v<V, wxString>)
        return value;
    else if constexpr (std::is_same_v<V, bool>)
        return value ? "true" : "false";
    else
        return wxString::Format("%d", value);
}

template <class V>
V fromText(const wxString& text) {
    if constexpr (std::is_same_v<V, wxString>)
        return text;
    else if constexpr (std::is_same_v<V, bool>)
        return text.IsSameAs("true", false);
    else
        return LeadingNumber(text);
}

// Empty settings are usual, and mean the default.
template <class V>
void check(const char* setting, const wxString& text) {
    if (text.empty()) return;
    if constexpr (std::is_same_v<V, bool>) {
        if (!text.IsSameAs("true", false) && !text.IsSameAs("false", false))
            WarnOfValue(setting, text, "true, false");
    } else if constexpr (!std::is_same_v<V, wxString>) {
        if (text.find_first_of("0123456789") == wxString::npos) WarnOfValue(setting, text, "numbers");
    }
}

template <class V, class C, class A>
Element value(const char* name, V (C::*get)() const, void (C::*set)(A), const char* comment = "") {
    Element element{name, comment};
    element.get = [get](const SettingsPath& path) { return toText<V>((path.get<C>().*get)()); };
    if (set)
        element.set = [set, name](const SettingsPath& path, const wxString& text) {
            check<V>(name, text);
            (path.get<C>().*set)(fromText<V>(text));
        };
    return element;
}

// A comment that ends in a colon gets the words behind it.
template <class C>
Element keyword(const char* name, int (C::*get)() const, void (C::*set)(int), const Keywords& words,
                const wxString& comment = "") {
    Element element{name, comment.EndsWith(":") ? comment + " " + words.list() : comment};
    element.get = [get, &words](const SettingsPath& path) { return words.encode((path.get<C>().*get)()); };
    element.set = [set, name, &words](const SettingsPath& path, const wxString& text) {
        if (!text.empty() && !words.isKnown(text)) WarnOfValue(name, text, words.list());
        (path.get<C>().*set)(words.decode(text));
    };
    return element;
}

template <class C, class A>
Element password(const char* name, wxString (C::*get)() const, void (C::*set)(A), const char* comment = "") {
    Element element = value(name, get, set, comment);
    element.password = true;
    return element;
}

inline Element attribute(Element setting) {
    setting.attribute = true;
    return setting;
}

inline Element group(const char* name, const char* comment, std::vector<Element> children) {
    Element element{name, comment};
    element.children = std::move(children);
    return element;
}

// A section that is replaced as a whole: what its element lacks gets the initial value.
template <class S, class C, class A>
Element section(const char* name, S* (C::*get)(), void (C::*set)(A), const char* comment,
                std::vector<Element> children) {
    Element element = group(name, comment, std::move(children));
    element.held = [get](const SettingsPath& path) {
        return std::vector{SettingsObject((path.get<C>().*get)())};
    };
    element.create = [] {
        auto fresh = std::make_shared<S>();
        SettingsObject object(fresh.get());
        object.owner = std::move(fresh);
        return object;
    };
    element.keep = [set](const SettingsPath& path, const SettingsObject& object) {
        (path.get<C>().*set)(*static_cast<S*>(object.owner.get()));
    };
    return element;
}

// A part of a section, replaced together with it.
template <class S, class C>
Element part(const char* name, S* (C::*get)(), const char* comment, std::vector<Element> children) {
    Element element = group(name, comment, std::move(children));
    element.held = [get](const SettingsPath& path) {
        return std::vector{SettingsObject((path.get<C>().*get)())};
    };
    return element;
}

// One element for each entry of a list.
template <class S, class C, class R, class A>
Element entries(const char* name, std::vector<S>& (C::*get)(), R (C::*add)(A), const char* comment,
                std::vector<Element> children) {
    Element element = section<S, C, S>(name, nullptr, nullptr, comment, std::move(children));
    element.held = [get](const SettingsPath& path) {
        std::vector<SettingsObject> objects;
        for (S& entry : (path.get<C>().*get)()) objects.emplace_back(&entry);
        return objects;
    };
    element.keep = [add](const SettingsPath& path, const SettingsObject& object) {
        (path.get<C>().*add)(*static_cast<S*>(object.owner.get()));
    };
    return element;
}

}

}
