#include "core/src/config/Configuration.h"

#include <wx/datetime.h>

#include "apiext/src/Text.h"
#include "apiext/src/XMLPasswordCoder.h"
#include "core/src/config/ConfigurationFile.h"
#include "core/src/vocabulary/ApplicationContext.h"
#include "core/src/vocabulary/Texts.h"
#include "platform/Files.h"
#include "platform/Log.h"

namespace Quillmark::Configuration {

namespace {

const platform::Logger logger("Quillmark.CConfiguration");

wxString below(const wxString& folder, const char* name) {
    return wxString::FromUTF8(platform::joinPath(cordelapi::text::path(folder), name));
}

}

CConfiguration::CConfiguration(ApplicationContext* context)
    : CConfiguration(context, context->GetConfigfile()) {
    platform::LogScope scope(logger, "CConfiguration::CConfiguration");
    if (!Restore()) CreateDefaultCfg();
}

std::shared_ptr<CConfiguration> CConfiguration::Read(ApplicationContext* context) {
    const std::shared_ptr<CConfiguration> fresh(new CConfiguration(context, context->GetConfigfile()));
    return fresh->Restore() ? fresh : nullptr;
}

wxString CConfiguration::GetAppname() const {
    return m_context->GetApplicationName();
}

bool CConfiguration::Restore() {
    platform::LogScope scope(logger, "CConfiguration::Restore");
    if (!ReadConfiguration(m_file, *this)) return false;
    GetConfigSC()->readLMConfigSC();
    GetConfigSC()->readLUConfigSC();
    SetAdvancedMode(GetConfigSC()->keyboardPIN);
    return true;
}

bool CConfiguration::Store() {
    return WriteConfiguration(m_file, *this);
}

void CConfiguration::CreateDefaultCfg() {
    InitializeDefaultValues();

    const platform::Path file = SettingPath(m_file);
    std::error_code away;  // a share that is; then the file isn't missing
    if (std::filesystem::symlink_status(file, away).type() == std::filesystem::file_type::not_found) {
        addShippedConsole();
    } else {
        // An operator's file with a typing error is worth more than our defaults.
        platform::Path kept = file;
        kept += wxDateTime::Now().Format(".invalid-%Y%m%d-%H%M%S").utf8_string();
        if (!platform::readFile(file) || !platform::moveNoReplace(file, kept)) {
            logger.error("unable to read config file ", file.native(), ", using default settings");
            return;
        }
        logger.error("invalid config file kept as ", kept.native(),
                     " (xmllint --noout shows the place), using default settings");
    }
    Store();
}

void CConfiguration::InitializeDefaultValues() {
    const wxString home = m_context->GetApplicationHome();
    SetMinimizeToTray(true);
    SetCSPMode(VORLUND_CSP);
    SetLogLocation(below(home, "log"));
    SetSignatureSessionConstraint(CSignatureSessionConstraint(CSignatureSessionConstraint::ASK_AT_STARTUP));
    SetStoreXMLComments(true);
    SetPasswordEncoding(cordelapi::core::CXMLPasswordCoder::APPKEY);

    CSignatureModeDescriptor& mode = *GetSignatureMode();
    mode.SetPDFMode(CSignatureModeDescriptor::PDF_SIG);
    mode.SetImageMode(CSignatureModeDescriptor::CONVERT_IMAGE);
    mode.SetXMLMode(CSignatureModeDescriptor::SMIME_DETACHED);
    mode.SetBinaryMode(CSignatureModeDescriptor::SMIME_DETACHED);

    CFilestoreProperties& filestore = *GetFilestoreProperties();
    filestore.SetInputdir(below(home, "in"));
    filestore.SetOutputdir(below(home, "out"));
    filestore.SetErrordir(below(home, "error"));
    filestore.SetBackupdir(below(home, "backup"));
    filestore.SetBackupDocuments(true);
    CDocTypeDscr pdf;
    pdf.SetName("PDF Documents");
    pdf.SetExtension("pdf");
    pdf.SetOpenMode(CDocTypeDscr::OPEN);
    filestore.AddDoctype(pdf);

    CheckDefaultSignaturePosition();
}

// The console with its first account comes from a file of the installation, so no program has a password
// built in. Only a new installation gets it: a broken file must not open a login that had been changed.
void CConfiguration::addShippedConsole() {
    CConfiguration shipped(*this);
    if (ReadConfiguration(below(m_context->GetRessourcePath(), "console.xml"), shipped))
        SetRemoteConnDescriptor(*shipped.GetRemoteConnDescriptor());
}

CSignaturePosition* CConfiguration::GetDefaultSignaturePosition() {
    for (auto position = m_positions.rbegin(); position != m_positions.rend(); ++position)
        if (position->getDefault()) return &*position;
    return nullptr;
}

// Visible signatures need a place and a look, also where nobody has chosen them.
void CConfiguration::CheckDefaultSignaturePosition() {
    if (m_positions.empty()) {
        CSignaturePosition shipped;
        shipped.setName("Signiert mit Quillmark");
        shipped.setAnchor(CSignaturePosition::ABS_BOTTOM_LEFT);
        shipped.setXPosition(50);
        shipped.setYPosition(50);
        shipped.setPagePosition(CSignaturePosition::FIRST_PAGE);
        AddPosition(shipped);
    }
    for (CSignaturePosition& position : m_positions)
        if (position.getDefinition().empty())
            position.setDefinition(below(m_context->GetRessourcePath(), "qmlogo.xml"));
    if (!GetDefaultSignaturePosition()) m_positions.front().setDefault(true);
}

wxString CConfiguration::encodeLanguageCode(int language) {
    switch (language) {
        case ENGLISH:
            return "EN";
        case POLISH:
            return "PL";
        default:
            return "DE";
    }
}

}
