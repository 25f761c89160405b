#include "core/src/config/ConfigurationFile.h"

#include <wx/datetime.h>
#include <wx/xml/xml.h>

#include "apiext/src/XMLWriter.h"
#include "core/src/config/Configuration.h"
#include "core/src/config/ConfigurationSchema.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace Quillmark::Configuration {

using cordelapi::core::CXMLPasswordCoder;
using cordelapi::core::CXMLWriter;

namespace {
const platform::Logger logger("Quillmark.XMLConfigWriter");
}

bool ReadConfiguration(const wxString& file, CConfiguration& configuration) {
    auto readRoot = [&](const wxXmlNode& root) {
        const wxString comments = root.GetAttribute("storecomments");
        configuration.SetStoreXMLComments(comments.empty() || comments.IsSameAs("true", false));
        const wxString encoding = root.GetAttribute("passwordencoding", "base64");
        configuration.SetPasswordEncoding(
            CXMLPasswordCoder::decodePasswordEncoding(encoding.empty() ? "base64" : encoding));
        configuration.GetPositions().clear();  // the file brings its own
    };
    if (!ReadXmlSettings(file, ConfigurationSchema(), SettingsObject(&configuration), readRoot)) return false;
    configuration.CheckDefaultSignaturePosition();
    return true;
}

bool WriteConfiguration(const wxString& file, CConfiguration& configuration) {
    configuration.CheckDefaultSignaturePosition();

    CXMLWriter xml;
    xml.setAllowComments(configuration.IsStoreXMLComments());
    xml.addCommentTag("Save comments in configuration: storecomments=\"true\" : true, false");
    xml.addCommentTag(
        "Save password encoded in configuration: passwordencoding=\"none\" : none, base64, appkey");
    xml.addStrProperty("product", configuration.GetAppContext()->GetApplicationName());
    xml.addStrProperty("version", configuration.GetAppContext()->GetVersion());
    xml.addStrProperty("timestamp", wxDateTime::Now().Format("%Y.%m.%d %H:%M:%S"));
    xml.addBoolProperty("storecomments", configuration.IsStoreXMLComments());
    xml.addStrProperty("passwordencoding",
                       CXMLPasswordCoder::encodePasswordEncoding(configuration.GetPasswordEncoding()));
    xml.addOpenTagVars(ConfigurationSchema().name);
    SettingsPath path;
    path.push(SettingsObject(&configuration));
    WriteXmlSettings(xml, ConfigurationSchema(), path, configuration.GetPasswordEncoding());
    xml.addCloseTag();

    const platform::Path target = SettingPath(file);
    if (target.has_parent_path() && !platform::makeFolders(target.parent_path())) {
        logger.error("unable to create config file at ", target.native());
        return false;
    }
    if (!platform::writeFile(target, platform::bytesOf(xml.encodedXML()), 0600)) {
        logger.error("unable to write config file ", target.native());
        return false;
    }
    return true;
}

}
