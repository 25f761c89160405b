#include "apiext/src/XMLFile.h"

#include <expat.h>
#include <wx/strconv.h>
#include <wx/xml/xml.h>

#include <climits>
#include <vector>

#include "platform/Log.h"

namespace cordelapi::core {

namespace {

const platform::Logger logger("cordelapi.XMLFile");

// wxXmlDocument::Load takes quadratic time for many attributes or line breaks, and wx frees nested elements
// by recursion: a small file that a document brings along could hold up or end the server.
class TreeBuilder {
public:
    explicit TreeBuilder(size_t mostParts = SIZE_MAX) : m_mostParts(mostParts) {}

    // The file is for the log. Without an encoding the document itself says which it is.
    std::unique_ptr<wxXmlDocument> build(platform::ByteView content, const platform::Path& file = {},
                                         const char* encoding = nullptr) {
        if (content.size() > INT_MAX) return nullptr;
        const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(encoding),
                                                                                  XML_ParserFree);
        m_parser = parser.get();
        XML_SetUserData(m_parser, this);
        XML_SetElementHandler(m_parser, startElement, endElement);
        XML_SetCharacterDataHandler(m_parser, characters);
        XML_SetCdataSectionHandler(m_parser, startData, endData);
        XML_SetUnknownEncodingHandler(m_parser, findEncoding, nullptr);
        XML_SetXmlDeclHandler(m_parser, [](void* self, const char*, const char* named, int) {
            static_cast<TreeBuilder*>(self)->m_namesEncoding = named;
        });
        XML_SetDefaultHandler(m_parser, [](void*, const char*, int) {});  // entities of the file stay closed
        const auto* text = reinterpret_cast<const char*>(content.data());
        if (XML_Parse(m_parser, text, int(content.size()), true) == XML_STATUS_OK)
            return std::move(m_document);
        // Simple programs and editors write umlauts as they have them, and say nothing about it.
        if (!encoding && !m_namesEncoding && XML_GetErrorCode(m_parser) == XML_ERROR_INVALID_TOKEN)
            return TreeBuilder(m_mostParts).build(content, file, "ISO-8859-1");
        std::error_code unknown;  // that file may be a link to an opened one
        logger.warn("no XML: ", std::filesystem::canonical(file, unknown).native(), ", line ",
                    XML_GetCurrentLineNumber(m_parser), ", ", XML_ErrorString(XML_GetErrorCode(m_parser)));
        return nullptr;
    }

private:
    static constexpr size_t mostNested = 1000;
    static constexpr const char* blanks = " \t\r\n";

    struct Open {
        wxXmlNode* node;
        wxXmlNode* lastChild = nullptr;
    };

    static void startElement(void* self, const char* name, const char** attributes) {
        static_cast<TreeBuilder*>(self)->start(name, attributes);
    }
    static void endElement(void* self, const char*) {
        auto& builder = *static_cast<TreeBuilder*>(self);
        const bool isValue = !builder.m_open.back().lastChild;
        builder.endText(isValue ? "\r\n" : blanks);
        builder.m_open.pop_back();
    }
    static void characters(void* self, const char* text, int length) {
        static_cast<TreeBuilder*>(self)->m_text.append(text, size_t(length));
    }

    // What stands in CDATA is whole, and white space around it is layout.
    static void startData(void* self) {
        auto& builder = *static_cast<TreeBuilder*>(self);
        if (builder.m_dataEnd == 0 && builder.m_text.find_first_not_of(blanks) == std::string::npos)
            builder.m_text.clear();
    }
    static void endData(void* self) {
        auto& builder = *static_cast<TreeBuilder*>(self);
        builder.m_dataEnd = builder.m_text.size();
    }

    // Those beyond Unicode, ISO-8859-1 and ASCII.
    static int findEncoding(void*, const char* name, XML_Encoding* encoding) {
        const wxCSConv converter(wxString::FromUTF8(name));
        if (!converter.IsOk()) return XML_STATUS_ERROR;
        for (int i = 0; i < 256; ++i) {
            const char octet = char(i);
            wchar_t character = 0;
            encoding->map[i] = converter.ToWChar(&character, 1, &octet, 1) == 1 ? int(character) : -1;
        }
        encoding->data = nullptr;
        encoding->convert = nullptr;
        encoding->release = nullptr;
        return XML_STATUS_OK;
    }

    void start(const char* name, const char** attributes) {
        endText(blanks);
        ++m_parts;
        for (auto each = attributes; *each; each += 2) ++m_parts;
        if (m_open.size() >= mostNested || m_parts > m_mostParts) {
            XML_SetElementHandler(m_parser, nullptr, nullptr);  // the end of this one could still follow
            XML_StopParser(m_parser, false);
            return;
        }
        auto* node = new wxXmlNode(wxXML_ELEMENT_NODE, wxString::FromUTF8(name), {},
                                   int(XML_GetCurrentLineNumber(m_parser)));
        wxXmlAttribute* last = nullptr;
        for (; *attributes; attributes += 2) {
            auto* attribute =
                new wxXmlAttribute(wxString::FromUTF8(attributes[0]), wxString::FromUTF8(attributes[1]));
            last ? last->SetNext(attribute) : node->SetAttributes(attribute);
            last = attribute;
        }
        append(node);
        m_open.push_back({node});
    }

    // White space between elements is no content, but a password may consist of blanks.
    void endText(const char* ignored) {
        if (m_dataEnd != 0 && m_text.find_first_not_of(blanks, m_dataEnd) == std::string::npos)
            m_text.resize(m_dataEnd);
        m_dataEnd = 0;
        const bool isLayout = m_text.find_first_of("\r\n") != std::string::npos;
        if (m_text.find_first_not_of(isLayout ? blanks : ignored) != std::string::npos)
            append(new wxXmlNode(wxXML_TEXT_NODE, "text", wxString::FromUTF8(m_text)));
        m_text.clear();
    }

    void append(wxXmlNode* node) {
        if (m_open.empty()) {
            m_document->SetRoot(node);
            return;
        }
        Open& parent = m_open.back();
        node->SetParent(parent.node);
        parent.lastChild ? parent.lastChild->SetNext(node) : parent.node->SetChildren(node);
        parent.lastChild = node;
    }

    const size_t m_mostParts;
    size_t m_parts = 0;  // elements and attributes
    XML_Parser m_parser = nullptr;
    bool m_namesEncoding = false;
    std::unique_ptr<wxXmlDocument> m_document = std::make_unique<wxXmlDocument>();
    std::vector<Open> m_open;
    std::string m_text;
    size_t m_dataEnd = 0;  // of the last CDATA in it
};

}

std::unique_ptr<wxXmlDocument> LoadXmlFile(const platform::Path& file, size_t limit) {
    const auto content = platform::readFile(file, limit);
    return content ? TreeBuilder().build(*content, file) : nullptr;
}

std::unique_ptr<wxXmlDocument> ParseXml(platform::ByteView xml, size_t mostParts) {
    return TreeBuilder(mostParts).build(xml);
}

}
