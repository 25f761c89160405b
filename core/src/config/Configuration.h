#pragma once

#include <memory>
#include <vector>

#include "apiext/src/ProxySettings.h"
#include "core/src/config/CSPModuleDescriptor.h"
#include "core/src/config/EmailAccountDescriptor.h"
#include "core/src/config/FilestoreProperties.h"
#include "core/src/config/KodakEngineDescriptor.h"
#include "core/src/config/KofaxEngineDescriptor.h"
#include "core/src/config/KofaxXmlEngineDescriptor.h"
#include "core/src/config/LogDSN.h"
#include "core/src/config/NetworkConnectorEngineProperties.h"
#include "core/src/config/PDFSignatureAttributes.h"
#include "core/src/config/PKCS12ModuleDescriptor.h"
#include "core/src/config/QMProNodeDescriptor.h"
#include "core/src/config/RemoteConnDescriptor.h"
#include "core/src/config/RemoteSignDescriptor.h"
#include "core/src/config/SOAPNodeDescriptor.h"
#include "core/src/config/SignatureModeDescriptor.h"
#include "core/src/config/SignaturePosition.h"
#include "core/src/config/SignatureSessionConstraint.h"
#include "platform/ConfigSC.h"

class ApplicationContext;

// One section of the configuration. It lives as long as the configuration does: the setter replaces its
// values, not the object.
#define CONFIG_SECTION(type, getter, setter, ...) \
public:                                           \
    type* getter() {                              \
        return &m_##getter;                       \
    }                                             \
    const type* getter() const {                  \
        return &m_##getter;                       \
    }                                             \
    void setter(type section) {                   \
        m_##getter = std::move(section);          \
    }                                             \
                                                  \
private:                                          \
    type m_##getter {                             \
        __VA_ARGS__                               \
    }

namespace Quillmark::Configuration {

// Every setting of a signing server, as its configuration file holds them. A plain value: a copy shares
// nothing with its source but the application context.
class CConfiguration {
public:
    enum OperationMode {
        FILESTORE = 0,
        KOFAX = 1,
        SOAP = 2,
        SMTP = 3,
        QMPRO = 4,
        NETWORK = 5,
        KODAK = 6,
        KOFAX_XML = 7
    };
    // Key sources.
    enum CSPMode { WINDOWS_CERTSTORE = 0, VORLUND_CSP = 1, PKCS12 = 2 };
    enum DigestAlgo { SHA1 = 0, SHA256 = 1, SHA384 = 2, SHA512 = 3, RIPEMD160 = 4 };
    enum Language { GERMAN = 0, ENGLISH = 1, POLISH = 2 };
    enum LoggerType { ROLLINGFILE = 1, EMAIL = 2, DATABASE = 3, EVENTLOG = 4 };
    // How an automatic start finds its certificate.
    enum SearchStrategy {
        CERT_SERIALNUMBER = 0,
        VALID_SINGLE_CERT = 1,
        VALID_SINGLE_AESCERT = 2,
        VALID_SINGLE_QESCERT = 3,
        VALID_FIRST_CERT = 4,
        VALID_FIRST_AESCERT = 5,
        VALID_FIRST_QESCERT = 6
    };

    // Reads the context's configuration file, or writes one with default settings when there is none. The
    // context must outlive the configuration.
    explicit CConfiguration(ApplicationContext* context);
    explicit CConfiguration(const CConfiguration* source) : CConfiguration(*source) {}
    // Reads the file anew; null when that can't be done, and nothing is written then.
    static std::shared_ptr<CConfiguration> Read(ApplicationContext* context);

    bool Restore();
    bool Store();

    ApplicationContext* GetAppContext() const { return m_context; }
    wxString GetAppname() const;
    wxString GetConfigFileName() const { return m_file; }

    std::vector<CSignaturePosition>& GetPositions() { return m_positions; }
    const std::vector<CSignaturePosition>& GetPositions() const { return m_positions; }
    void AddPosition(CSignaturePosition position) { m_positions.push_back(std::move(position)); }
    // The last position that is marked as the default, or null.
    CSignaturePosition* GetDefaultSignaturePosition();
    // Marks the first position when none is marked.
    void CheckDefaultSignaturePosition();

    // These key sources need the SSL flavour of the flat signing functions.
    bool isCSPModeWithOpenSSL() const { return GetCSPMode() == VORLUND_CSP || GetCSPMode() == PKCS12; }
    bool UseSignCertInfoFile() const { return !GetSignCertInfoFile().empty(); }
    static wxString encodeLanguageCode(int language);  // "DE", "EN", "PL"

    // Engine and keys
    CONFIG_SETTING(int, GetOperationMode, SetOperationMode, FILESTORE);
    CONFIG_SETTING(int, GetCSPMode, SetCSPMode, WINDOWS_CERTSTORE);
    CONFIG_SETTING(int, GetDigestAlgo, SetDigestAlgo, SHA256);
    CONFIG_SETTING(int, GetLanguage, SetLanguage, GERMAN);
    // Not in the file: what the smart-card module keeps for itself, and whether the PIN is typed on the
    // computer's keyboard.
    CONFIG_SECTION(platform::ConfigSC, GetConfigSC, SetConfigSC);
    CONFIG_SETTING(bool, GetAdvancedMode, SetAdvancedMode, false);

    // Desktop program
    CONFIG_SETTING(bool, IsMinimizeToTray, SetMinimizeToTray, false);
    CONFIG_SETTING(bool, IsShowSplash, SetShowSplash, true);
    CONFIG_SETTING(bool, IsShowToolBar, SetShowToolBar, true);
    CONFIG_SETTING(bool, IsShowStatusBar, SetShowStatusBar, true);
    CONFIG_SETTING(bool, IsShowLogWindow, SetShowLogWindow, false);

    // Events; thresholds are the lowest severity that passes
    CONFIG_SETTING(int, GetEvtViewThreshold, SetEvtViewThreshold, 0);
    CONFIG_SETTING(int, GetEmailThreshold, SetEmailThreshold, 3);
    CONFIG_SETTING(int, GetLoggerTypeId, SetLoggerTypeId, ROLLINGFILE);
    CONFIG_SETTING(wxString, GetLogLocation, SetLogLocation);
    CONFIG_SETTING(bool, GetCurrentLogFileWithoutTimestamp, SetCurrentLogFileWithoutTimestamp, false);
    CONFIG_SETTING(int, GetLogFileCleanUpDeadlineDays, SetLogFileCleanUpDeadlineDays, 0);  // 0: never
    CONFIG_SECTION(CEmailAccountDescriptor, GetEmailAccount, SetEmailAccount);
    CONFIG_SECTION(CLogDSN, GetLogDSN, SetLogDSN);

    // Start and certificate
    CONFIG_SETTING(bool, IsAutostart, SetAutostart, false);
    CONFIG_SETTING(bool, IsAutostartHint, SetAutostartHint, false);
    CONFIG_SETTING(wxString, GetAutostartCertificate, SetAutostartCertificate);  // serial number
    CONFIG_SETTING(int, GetAutostartCertificateSearchStrategy, SetAutostartCertificateSearchStrategy,
                   CERT_SERIALNUMBER);
    CONFIG_SETTING(wxString, GetSignCertInfoFile, SetSignCertInfoFile);
    CONFIG_SETTING(bool, IsDisplayQualifiedCertsOnly, SetDisplayQualifiedCertsOnly, false);
    CONFIG_SETTING(bool, IsEnableTimestampFunction, SetEnableTimestampFunction, false);
    CONFIG_SETTING(bool, IsAutoSelectSingleCert, SetAutoSelectSingleCert, false);

    // The file itself
    CONFIG_SETTING(bool, IsStoreXMLComments, SetStoreXMLComments, false);
    CONFIG_SETTING(int, GetPasswordEncoding, SetPasswordEncoding, 0);  // of CXMLPasswordCoder

    CONFIG_SECTION(CSignatureSessionConstraint, GetSignatureSessionConstraint, SetSignatureSessionConstraint);
    CONFIG_SECTION(CSignatureModeDescriptor, GetSignatureMode, SetSignatureMode);
    CONFIG_SECTION(CPDFSignatureAttributes, GetPDFSignatureAttributes, SetPDFSignatureAttributes);
    CONFIG_SECTION(CRemoteSignDescriptor, GetRemoteSignDescriptor, SetRemoteSignDescriptor);
    CONFIG_SECTION(CRemoteConnDescriptor, GetRemoteConnDescriptor, SetRemoteConnDescriptor);
    CONFIG_SECTION(CFilestoreProperties, GetFilestoreProperties, SetFilestoreProperties);
    CONFIG_SECTION(CKofaxEngineDescriptor, GetKofaxEngineDescriptor, SetKofaxEngineDescriptor);
    CONFIG_SECTION(CKofaxXmlEngineDescriptor, GetKofaxXmlEngineDescriptor, SetKofaxXmlEngineDescriptor);
    CONFIG_SECTION(CKodakEngineDescriptor, GetKodakEngineDescriptor, SetKodakEngineDescriptor);
    CONFIG_SECTION(NetworkConnectorEngineProperties, GetNetworkConnectorEngineProperties,
                   SetNetworkConnectorEngineProperties);
    CONFIG_SECTION(CSOAPNodeDescriptor, GetSOAPDescriptor, SetSOAPDescriptor);
    CONFIG_SECTION(CQMProNodeDescriptor, GetQMProDescriptor, SetQMProDescriptor);
    CONFIG_SECTION(CCSPModuleDescriptor, GetCSPModuleDescriptor, SetCSPModuleDescriptor);
    CONFIG_SECTION(cordelapi::core::CProxySettings, GetProxySetting, SetProxySettings);
    CONFIG_SECTION(CPKCS12ModuleDescriptor, GetPKCS12ModuleDescriptor, SetPKCS12ModuleDescriptor);

private:
    CConfiguration(ApplicationContext* context, const wxString& file) : m_context(context), m_file(file) {}
    void CreateDefaultCfg();
    void InitializeDefaultValues();
    void addShippedConsole();

    ApplicationContext* m_context;
    wxString m_file;
    std::vector<CSignaturePosition> m_positions;
};

}
