#include "core/src/config/ConfigurationSchema.h"

#include "core/src/config/Configuration.h"

namespace Quillmark::Configuration {

namespace {

using namespace schema;
using Config = CConfiguration;

Element optional(Element container) {
    container.optional = true;
    return container;
}

Element when(std::function<bool(const SettingsPath&)> condition, Element element) {
    element.writtenWhen = std::move(condition);
    return element;
}

Element readOnly(Element element) {
    element.get = nullptr;
    return element;
}

Element writeOnly(Element element) {
    element.set = nullptr;
    return element;
}

// A mistyped port leads to none, not to the one that its first digits make.
Element onlyWhole(Element number) {
    number.set = [set = number.set](const SettingsPath& path, const wxString& text) {
        long value = 0;
        set(path, wxString(text).Trim().ToLong(&value) ? text : wxString());
    };
    return number;
}

Element remoteConsole() {
    using Console = CRemoteConnDescriptor;
    using User = RemoteConnUser;
    return section(
        "remoteconnector", &Config::GetRemoteConnDescriptor, &Config::SetRemoteConnDescriptor,
        "Remote connector configuration. Used from the web console",
        {value("activated", &Console::IsActivated, &Console::SetActivated,
               "Active the remote connector: false, true"),
         onlyWhole(value("port", &Console::GetPort, &Console::SetPortA,
                         "Remote connector user this port: default value is 7890")),
         value("interfacetype", &Console::GetInterfaceType, &Console::SetInterfaceType,
               "Remote connector interface type: 0 (default), 1 (extended)"),
         optional(group(
             "users", "List of users for the remote connector",
             {entries("user-account", &Console::GetUsers, &Console::AddUser, "Users for the remote connector",
                      {value("name", &User::getName, &User::setName, "Loginname"),
                       password("password", &User::getPassword, &User::setPassword, "Password")})}))});
}

Element emailSettings() {
    using Account = CEmailAccountDescriptor;
    Element element = section(
        "emailsettings", &Config::GetEmailAccount, &Config::SetEmailAccount, "EMail configuration",
        {value("sendername", &Account::GetSenderName, &Account::SetSenderName, "EMail sender display name"),
         value("senderaddr", &Account::GetSenderMail, &Account::SetSenderMail, "EMail sender"),
         value("recipient", &Account::GetRecipient, &Account::SetRecipient, "EMail recipient"),
         value("replyto", &Account::GetReplyto, &Account::SetReplyto, "EMail replyto"),
         value("server", &Account::GetServer, &Account::SetServer, "EMail server"),
         value("port", &Account::GetPort, &Account::SetServerPort, "EMail server port"),
         // Follows from user and password.
         writeOnly(value("authrequired", &Account::IsAuthentication, &Account::SetAuthentication,
                         "EMail server authentication required")),
         value("user", &Account::GetUser, &Account::SetUser, "EMail server user login"),
         password("passwd", &Account::GetPasswd, &Account::SetPasswd, "EMail server user password")});
    element.keep = [keep = element.keep](const SettingsPath& path, const SettingsObject& object) {
        Account& account = *static_cast<Account*>(object.owner.get());
        if (account.GetSenderMail().empty()) account.SetSenderMail(account.GetReplyto());
        keep(path, object);
    };
    return element;
}

Element logger() {
    auto type = [](int wanted) {
        return [wanted](const SettingsPath& path) { return path.get<Config>().GetLoggerTypeId() == wanted; };
    };
    auto file = type(Config::ROLLINGFILE), database = type(Config::DATABASE);
    Element element = section(
        "logger", &Config::GetLogDSN, &Config::SetLogDSN, "Logger configuration",
        {keyword("type", &Config::GetLoggerTypeId, &Config::SetLoggerTypeId, keywords::loggerType,
                 "Logger type:"),
         when(file,
              value("location", &Config::GetLogLocation, &Config::SetLogLocation, "Rollingfile location")),
         when(file, value("withoutts", &Config::GetCurrentLogFileWithoutTimestamp,
                          &Config::SetCurrentLogFileWithoutTimestamp,
                          "Current rolling filename without timestamp: false, true")),
         when(file, value("cleanupdeadlinedays", &Config::GetLogFileCleanUpDeadlineDays,
                          &Config::SetLogFileCleanUpDeadlineDays,
                          "Old rolling logfile cleanup deadline in days: 0 (default no cleanup)")),
         when(database, value("dsn", &CLogDSN::GetDSN, &CLogDSN::SetDSN, "Database dsn (OCBC datasource)")),
         when(database, value("user", &CLogDSN::GetUser, &CLogDSN::SetUser, "Database user login")),
         when(database,
              password("passwd", &CLogDSN::GetPassword, &CLogDSN::SetPassword, "Database user password"))});
    element.endsParent = true;
    return element;
}

Element logging() {
    return group("logging", "Logging configuration",
                 {group("threshold", "Logging threshold configuration",
                        {keyword("eventview", &Config::GetEvtViewThreshold, &Config::SetEvtViewThreshold,
                                 keywords::threshold, "Eventview threshold configuration:"),
                         keyword("email", &Config::GetEmailThreshold, &Config::SetEmailThreshold,
                                 keywords::threshold, "EMail threshold configuration:")}),
                  emailSettings(), logger()});
}

Element session() {
    using Constraint = CSignatureSessionConstraint;
    return group(
        "session", "Signature session configuration",
        {group("autostart", "Autostart configuration",
               {value("active", &Config::IsAutostart, &Config::SetAutostart, "Autostart active: false, true"),
                value("hint", &Config::IsAutostartHint, &Config::SetAutostartHint,
                      "Show autostart certificate information: false, true"),
                value("certificate", &Config::GetAutostartCertificate, &Config::SetAutostartCertificate,
                      "Serialnumber of the autostart certificate"),
                keyword("searchstrategy", &Config::GetAutostartCertificateSearchStrategy,
                        &Config::SetAutostartCertificateSearchStrategy, keywords::searchStrategy,
                        "certificate search strategy:")}),
         section("constraint", &Config::GetSignatureSessionConstraint, &Config::SetSignatureSessionConstraint,
                 "Signature constraint configuration",
                 {keyword("mode", &Constraint::GetMode, &Constraint::SetMode, keywords::sessionConstraint,
                          "Constraint mode:"),
                  value("limit", &Constraint::GetLimit, &Constraint::SetLimit,
                        "Constraint limitation: number of documents or minutes")})});
}

Element signatureField() {
    using Position = CSignaturePosition;
    return entries(
        "signaturefield", &Config::GetPositions, &Config::AddPosition,
        "Visible PDF signature appearances definitions",
        {value("name", &Position::getName, &Position::setName, "Name of the appearances definitions"),
         value("definition", &Position::getDefinition, &Position::setDefinition,
               "Path to the appearances definition file (XML)"),
         keyword("anchor", &Position::getAnchor, &Position::setAnchor, keywords::anchor,
                 "Visible signature anchor:"),
         optional(
             group("pagenumber", "Definition of the page for the visible signature",
                   {value("page", &Position::getPage, &Position::setPage,
                          "Definition of the page number for the visible signature (only available at "
                          "N_PAGE in pageposition)"),
                    keyword("pageposition", &Position::getPagePosition, &Position::setPagePosition,
                            keywords::pagePosition, "Definition of the page for the visible signature:")})),
         optional(group("coordinates", "Coordinates of the visible signature related to anchor",
                        {value("x-origin", &Position::getXPosition, &Position::setXPosition,
                               "X-coordinate of the visible signature related to anchor"),
                         value("y-origin", &Position::getYPosition, &Position::setYPosition,
                               "Y-coordinate of the visible signature related to anchor")})),
         value("default", &Position::getDefault, &Position::setDefault,
               "Is the appearances definitions the default: false, true")});
}

Element pdfSignature() {
    using Pdf = CPDFSignatureAttributes;
    return section(
        "pdfsignature", &Config::GetPDFSignatureAttributes, &Config::SetPDFSignatureAttributes,
        "Signature properties for PDF files",
        {value("reason", &Pdf::GetReason, &Pdf::SetReason, "PDF signature attribute reason"),
         value("location", &Pdf::GetLocation, &Pdf::SetLocation, "PDF signature attribute location"),
         value("contact", &Pdf::GetContact, &Pdf::SetContact, "PDF signature attribute contact"),
         value("tsa", &Pdf::GetTimestampURL, &Pdf::SetTimestampURL,
               "RCF3161 Timestamp URL for embedded timestamp"),
         value("adddssinfos", &Pdf::IsAddDSSInfos, &Pdf::SetAddDSSInfos,
               "Adding DSS (Document Security Store) to the signature: false, true"),
         keyword("addcacertdssinfos", &Pdf::GetAddCACertDSSInfos, &Pdf::SetAddCACertDSSInfos,
                 keywords::caCertificates,
                 "Adding Intermediate certificates to the DSS (Document Security Store) to the signature:"),
         value("dssinfosocspretrycount", &Pdf::GetDssInfosOCSPRetryCount, &Pdf::SetDssInfosOCSPRetryCount,
               "Number of attempts in case of communication errors with the OCSP Responder: default = 1, min "
               "= 1, max = 10"),
         value("lockaftersigning", &Pdf::IsLockAfterSign, &Pdf::SetLockAfterSign,
               "Lock PDF document after signing: false, true"),
         value("ignorepngtransparency", &Pdf::isIgnorePNGTransparency, &Pdf::SetIgnorePNGTransparency,
               "Ignore PNG transparency for visible PDF signatures: false, true"),
         optional(group("appearances", "List of visible PDF signature appearanc definitions",
                        {signatureField()}))});
}

Element remoteSignature() {
    using Remote = CRemoteSignDescriptor;
    return section(
        "remotesignature", &Config::GetRemoteSignDescriptor, &Config::SetRemoteSignDescriptor,
        "Configurations for the remote signature",
        {value("activated", &Remote::IsActivated, &Remote::SetActivated,
               "Is the remote signature activated: false, true"),
         keyword("connector", &Remote::GetConnectorType, &Remote::SetConnectorType, keywords::remoteConnector,
                 "The remote signature connector type: SIGNME, SWISSCOM"),
         keyword("signtype", &Remote::GetSignatureType, &Remote::SetSignatureType, keywords::remoteSignature,
                 "The remote signature certificate type:"),
         value("nocertselection", &Remote::IsNoCertSelection, &Remote::SetNoCertSelection,
               "Start the signature session without selected certifikcate (only with SOAP connector): false, "
               "true"),
         optional(group("serviceendpoint", "Remote signature connector service endpoint definition",
                        {value("host", &Remote::GetHost, &Remote::SetHost,
                               "Remote signature connector service endpoint host"),
                         value("port", &Remote::GetPort, &Remote::SetPortA,
                               "Remote signature connector service endpoint port")})),
         optional(group("account", "Remote signature service account definition",
                        {value("showlogindialog", &Remote::IsShowLoginDlg, &Remote::SetShowLoginDlg,
                               "Show logindialog: false, true"),
                         value("username", &Remote::GetUser, &Remote::SetUser,
                               "Username for the remote sigignature service"),
                         value("useremail", &Remote::GetEmail, &Remote::SetEmail,
                               "Email for the remote sigignature service"),
                         password("password", &Remote::GetPassword, &Remote::SetPassword,
                                  "Password for the remote sigignature service")}))});
}

Element signature() {
    using Mode = CSignatureModeDescriptor;
    auto mode = [](const char* name, int (Mode::*get)() const, void (Mode::*set)(int), const char* comment) {
        return keyword(name, get, set, keywords::signatureMode, comment);
    };
    return section(
        "signature", &Config::GetSignatureMode, &Config::SetSignatureMode, "Signature configuration",
        {value("checksignatures", &Mode::IsCheckSignature, &Mode::SetCheckSignature,
               "Check signature after signing: false, true"),
         value("checkonlylastsignature", &Mode::IsCheckOnlyLastSignature, &Mode::SetCheckOnlyLastSignature,
               "Check only the last signature after signing: false, true"),
         value("addcertchaintosignature", &Mode::IsAddCertChainToSignature, &Mode::SetAddCertChainToSignature,
               "Add certificate chain to signature: false, true"),
         value("sslcapath", &Mode::GetSSLCAPath, &Mode::SetSSLCAPath,
               "Path to the SSL certificate store for building the chertificate chain"),
         group("mapping", "Signature mode depending on the file type",
               {mode("pdf", &Mode::GetPDFMode, &Mode::SetPDFMode,
                     "Signature mode for pdf files: IGNORED, SMIME_DETACHED, SMIME_EMBEDDED, PDF_SIG, "
                     "PDF_VISIBLE_SIG, PDF_TIMESTAMP_SIG, PDF_VISIBLE_TIMESTAMP_SIG, SMIME_TIMESTAMP, MOVE, "
                     "COPY"),
                mode("image", &Mode::GetImageMode, &Mode::SetImageMode,
                     "Signature mode for image (TIFF, JPG) files: IGNORED, SMIME_DETACHED, SMIME_EMBEDDED, "
                     "CONVERT_IMAGE, SMIME_TIMESTAMP, MOVE, COPY, TIFF_EMBEDDED, TIFF_EMBEDDED_TIMESTAMP"),
                mode("xml", &Mode::GetXMLMode, &Mode::SetXMLMode,
                     "Signature mode for xml files: IGNORED, SMIME_DETACHED, SMIME_EMBEDDED, "
                     "SMIME_TIMESTAMP, MOVE, COPY"),
                mode("binary", &Mode::GetBinaryMode, &Mode::SetBinaryMode,
                     "Signature mode for other binary files: IGNORED, SMIME_DETACHED, SMIME_EMBEDDED, "
                     "SMIME_TIMESTAMP, MOVE, COPY"),
                mode("digest", &Mode::GetDigestMode, &Mode::SetDigestMode,
                     "Signature mode for digest files: IGNORED, SMIME_DETACHED, SMIME_EMBEDDED, "
                     "SMIME_TIMESTAMP, MOVE, COPY, DIGEST_PKCS1, BINARY_MODE")}),
         optional(group("properties", "Signature properties", {pdfSignature()})), remoteSignature()});
}

Element core() {
    return group(
        "core", "Quillmark core configuration",
        {keyword("operationmode", &Config::GetOperationMode, &Config::SetOperationMode,
                 keywords::operationMode, "Operation mode:"),
         keyword("cspmode", &Config::GetCSPMode, &Config::SetCSPMode, keywords::keySource, "CSP mode:"),
         keyword("digestalgo", &Config::GetDigestAlgo, &Config::SetDigestAlgo, keywords::hashAlgorithm,
                 "Hashalgorithm:"),
         keyword("language", &Config::GetLanguage, &Config::SetLanguage, keywords::language,
                 "Language: GERMAN, ENGLISH"),
         value("minimizetotray", &Config::IsMinimizeToTray, &Config::SetMinimizeToTray,
               "Minimize GUI to try: false, true"),
         value("showsplash", &Config::IsShowSplash, &Config::SetShowSplash,
               "Show splashscreen on GUI startup: false, true"),
         value("showtoolbar", &Config::IsShowToolBar, &Config::SetShowToolBar,
               "Show toolbar in GUI: false, true"),
         value("showstatusbar", &Config::IsShowStatusBar, &Config::SetShowStatusBar,
               "Show statusbar in GUI: false, true"),
         value("showlogwindow", &Config::IsShowLogWindow, &Config::SetShowLogWindow,
               "Show logwindow in GUI: false, true"),
         value("signcertinfofile", &Config::GetSignCertInfoFile, &Config::SetSignCertInfoFile,
               "Signature certificate information file location"),
         remoteConsole(), logging(), session(), signature(),
         group(
             "certificateselection", "Filter settings for the certificate selection",
             {value("displayqualifiedcertsonly", &Config::IsDisplayQualifiedCertsOnly,
                    &Config::SetDisplayQualifiedCertsOnly, "Show only qualified certificates: false, true"),
              value("enabletimestampfunction", &Config::IsEnableTimestampFunction,
                    &Config::SetEnableTimestampFunction, "Show timestamp button: false, true"),
              // Older files spell it so.
              readOnly(value("enbaletimestampfunction", &Config::IsEnableTimestampFunction,
                             &Config::SetEnableTimestampFunction, "")),
              value("autoselectsinglecert", &Config::IsAutoSelectSingleCert, &Config::SetAutoSelectSingleCert,
                    "Automatic selection of the certificate if only one is available: false, true")})});
}

Element documentTypes() {
    using Type = CDocTypeDscr;
    return group(
        "doctypes", "List of document type definitions",
        {entries("filetype", &CDocTypes::GetDoctypes, &CDocTypes::AddDoctype, "Document type definition",
                 {value("name", &Type::GetName, &Type::SetName, "Document type name"),
                  value("extension", &Type::GetExtension, &Type::SetExtension, "Document extension"),
                  keyword("mode", &Type::GetOpenMode, &Type::SetOpenMode, keywords::openMode,
                          "Document open mode:")})});
}

std::vector<Element> joined(std::vector<Element> elements, const std::vector<Element>& more) {
    elements.insert(elements.end(), more.begin(), more.end());
    return elements;
}

// What an operator gets to see before it is signed; `more` are the keys of one kind of engine.
template <class Engine>
Element review(const std::vector<Element>& more) {
    return group("review", "Sampling inspection settings",
                 joined(joined({value("reviewdocuments", &Engine::IsReviewEnabled, &Engine::SetReviewEnabled,
                                      "Sampling inspection activated: false, true"),
                                value("opendocuments", &Engine::IsOpenDocuments, &Engine::SetOpenDocuments,
                                      "Open documents automatically: false, true"),
                                value("probability", &Engine::GetProbability, &Engine::SetProbability,
                                      "Probability of selection of documents in percent")},
                               more),
                        {documentTypes()}));
}

template <class Engine>
Element checkEveryBatch() {
    return value("checkeverybatch", &Engine::IsCheckEveryBatch, &Engine::SetCheckEveryBatch,
                 "Check at least one document in the batch: false, true");
}

Element filestore() {
    using Engine = CFilestoreProperties;
    return section(
        "filestoreengine", &Config::GetFilestoreProperties, &Config::SetFilestoreProperties,
        "Filestore engine configuration",
        {group("folders", "Definition of the directories",
               {value("in", &Engine::GetInputdir, &Engine::SetInputdir,
                      "Input directory for the documents to be signed"),
                value("out", &Engine::GetOutputdir, &Engine::SetOutputdir,
                      "Output directory for the signed documents"),
                value("backup", &Engine::GetBackupdir, &Engine::SetBackupdir,
                      "Backup directory for the unsigned documents"),
                value("error", &Engine::GetErrordir, &Engine::SetErrordir,
                      "Error directory for the documents for which an error has occurred")}),
         group("extensions", "Definition of file extensions for non-PDF signatures",
               {value("smime-detached", &Engine::GetPKCS7DetachedExt, &Engine::SetPKCS7DetachedExt,
                      "File extension for SMIME detached signatures"),
                value("smime-embedded", &Engine::GetPKCS7EmbeddedExt, &Engine::SetPKCS7EmbeddedExt,
                      "File extension for SMIME embedded signatures"),
                value("smime-timestamp", &Engine::GetPKCS7TimestampExt, &Engine::SetPKCS7TimestampExt,
                      "File extension for SMIME timestamp signatures"),
                value("digest-signature", &Engine::GetDigestSignatureExt, &Engine::SetDigestSignatureExt,
                      "File extension for PKCS#1 signatures")}),
         group("behaviour", "Behaviour settings",
               {value("createbackup", &Engine::IsBackupDocuments, &Engine::SetBackupDocuments,
                      "Backup of documents before signature creation: false, true"),
                value("scansubfolders", &Engine::IsRecursiveSearch, &Engine::SetRecursiveSearch,
                      "Search subfolders in input directory: false, true")}),
         review<Engine>({}),
         value("priority", &Engine::GetPriority, &Engine::SetPriority, "Search every n seconds"),
         value("batchsize", &Engine::GetBatchsize, &Engine::SetBatchsize,
               "Maximum number of documents per search"),
         group("metafiles", "Definition for additional control files",
               {value("enabled", &Engine::IsUseMetafile, &Engine::SetUseMetafile,
                      "Enable additional control files: false, true"),
                value("extension", &Engine::GetMetaFileExt, &Engine::SetMetaFileExt,
                      "Additional control files extension"),
                keyword("format", &Engine::GetMetaFileFormat, &Engine::SetMetaFileFormat,
                        keywords::metaFileFormat, "Additional control files format: XML, CSV"),
                value("outdir", &Engine::GetMetaFileOutdir, &Engine::SetMetaFileOutdir,
                      "Ouput directory for additional control files"),
                value("mailer", &Engine::IsUseMailer, &Engine::SetUseMailer, "not used")})});
}

// The two Kofax engines share most of their keys; `more` are those that only the capture XML engine has.
std::vector<Element> kofaxContainers(const std::vector<Element>& moreIndex,
                                     const std::vector<Element>& moreBehaviour,
                                     const std::vector<Element>& moreReview) {
    using Engine = CKofaxEngineDescriptor;
    return {group("index", "Definition of the directories for indexfiles",
                  joined({value("in", &Engine::GetIdxSrcDir, &Engine::SetIdxSrcDir,
                                "Input directory for the indexfiles"),
                          value("out", &Engine::GetIdxOutDir, &Engine::SetIdxOutDir,
                                "Output directory for the indexfiles"),
                          value("error", &Engine::GetIdxErrDir, &Engine::SetIdxErrDir,
                                "Error directory for the indexfiles for which an error has occurred"),
                          value("spool", &Engine::GetIdxSpoolDir, &Engine::SetIdxSpoolDir,
                                "Working directory for the indexfiles"),
                          value("backup", &Engine::GetIdxBkupDir, &Engine::SetIdxBkupDir,
                                "Backup directory for the indexfiles")},
                         moreIndex)),
            group("documents", "Definition of the directories for documents",
                  {value("in", &Engine::GetDocSrcDir, &Engine::SetDocSrcDir,
                         "Input directory for the documents to be signed"),
                   value("out", &Engine::GetDocOutDir, &Engine::SetDocOutDir,
                         "Output directory for the signed documents"),
                   value("error", &Engine::GetDocErrDir, &Engine::SetDocErrDir,
                         "Error directory for the documents for which an error has occurred"),
                   value("backup", &Engine::GetDocBkupDir, &Engine::SetDocBkupDir,
                         "Backup directory for the unsigned documents")}),
            group("behaviour", "Behaviour settings",
                  joined({keyword("errorstrategy", &Engine::GetErrorStrategy, &Engine::SetErrorStrategy,
                                  keywords::errorStrategy, "Errorstrategy:"),
                          value("backupdoc", &Engine::IsBackupEnabled, &Engine::SetEnableBackup,
                                "Backup of documents before signature creation: false, true"),
                          value("backupidx", &Engine::IsBackupIndex, &Engine::SetBackupIndex,
                                "Backup of indexfile before signature creation: false, true"),
                          value("idxpriority", &Engine::GetIdxPriority, &Engine::SetIdxPriority,
                                "Search indexfile every n seconds"),
                          value("docpriority", &Engine::GetDocPriority, &Engine::SetDocPriority,
                                "Search document every n seconds")},
                         moreBehaviour)),
            review<Engine>(joined({checkEveryBatch<Engine>()}, moreReview))};
}

Element kofax() {
    return section("kofax", &Config::GetKofaxEngineDescriptor, &Config::SetKofaxEngineDescriptor,
                   "Kofax Textplus engine configuration", kofaxContainers({}, {}, {}));
}

Element kofaxXml() {
    using Engine = CKofaxXmlEngineDescriptor;
    return section(
        "kofax_xml", &Config::GetKofaxXmlEngineDescriptor, &Config::SetKofaxXmlEngineDescriptor,
        "Capture xml engine configuration",
        kofaxContainers(
            {value("xpath_batchid", &Engine::GetXpathBatch, &Engine::SetXpathBatch,
                   "XML path to the Batch-ID"),
             value("xpath_docid", &Engine::GetXpathDoc, &Engine::SetXpathDoc, "XML path to the Document-ID")},
            {value("stopafterindex", &Engine::IsStopAfterIndex, &Engine::SetStopAfterIndex,
                   "Stop signature session after processing the indexfile: false, true"),
             value("docsinsubdir", &Engine::IsDocsInBatchSubdir, &Engine::SetDocsInBatchSubdir,
                   "Documents are located in a subfolder (Batch-ID is the folder name): false, true"),
             value("subdirprefix", &Engine::GetBatchSubdirPrefix, &Engine::SetBatchSubdirPrefix,
                   "Prefix for subfolders"),
             value("subdirsuffix", &Engine::GetBatchSubdirSuffix, &Engine::SetBatchSubdirSuffix,
                   "Suffix for subfolders"),
             value("delemptysubdir", &Engine::IsRemoveEmptyBachtSubdir, &Engine::SetRemoveEmptyBachtSubdir,
                   "Delete empty input folders after batch processing: false, true"),
             value("delidxfilesbysuccess", &Engine::IsRemoveIdxFilesBySuccess,
                   &Engine::SetRemoveIdxFilesBySuccess,
                   "Delete indexfile after successful processing: false, true")},
            {value("reviewfirst", &Engine::IsReviewFirstDocEnabled, &Engine::SetReviewFirstEnabled,
                   "Check the first document of each batch: false, true"),
             value("reviewlast", &Engine::IsReviewLastDocEnabled, &Engine::SetReviewLastEnabled,
                   "Check the last document of each batch: false, true"),
             value("useinternalpdfpane", &Engine::IsUseInternalPdfPane, &Engine::SetUseInternalPdfPane,
                   "Use the internal viewer for PDF documents: false, true"),
             keyword("internalpdfpanetype", &Engine::GetInternalPdfPaneType, &Engine::SetInternalPdfPaneType,
                     keywords::pdfPane, "internal PDF viewer type:"),
             value("reviewbeforesign", &Engine::IsReviewBeforeSign, &Engine::SetReviewBeforeSign,
                   "Review documents before start signing batch: false, true")}));
}

Element kodak() {
    using Engine = CKodakEngineDescriptor;
    return section("kodak", &Config::GetKodakEngineDescriptor, &Config::SetKodakEngineDescriptor,
                   "Kodak Capture Pro engine configuration",
                   {group("documents", "Definition of the directories for documents",
                          {value("in", &Engine::GetDocInDir, &Engine::SetDocInDir,
                                 "Input directory for the documents to be signed"),
                           value("out", &Engine::GetDocOutDir, &Engine::SetDocOutDir,
                                 "Output directory for the signed documents"),
                           value("error", &Engine::GetDocErrorDir, &Engine::SetDocErrorDir,
                                 "Error directory for the documents for which an error has occurred"),
                           value("backup", &Engine::GetDocBackupDir, &Engine::SetDocBackupDir,
                                 "Backup directory for the unsigned documents")}),
                    group("behaviour", "Behaviour settings",
                          {keyword("errorstrategy", &Engine::GetErrorStrategy, &Engine::SetErrorStrategy,
                                   keywords::errorStrategy, "Errorstrategy:"),
                           value("backupdoc", &Engine::IsBackupEnabled, &Engine::SetEnableBackup,
                                 "Backup of documents before signature creation: false, true"),
                           value("priority", &Engine::GetPriority, &Engine::SetPriority,
                                 "Search document every n seconds")}),
                    review<Engine>({checkEveryBatch<Engine>()})});
}

Element network() {
    using Engine = NetworkConnectorEngineProperties;
    return section(
        "networkengine", &Config::GetNetworkConnectorEngineProperties,
        &Config::SetNetworkConnectorEngineProperties, "Network connector engine configuration",
        {value("basedir", &Engine::GetInputdir, &Engine::SetInputdir, "Working Directory for the documents"),
         value("backupdir", &Engine::GetBackupdir, &Engine::SetBackupdir,
               "Backup directory for the unsigned documents"),
         value("backupdoc", &Engine::IsBackupDocuments, &Engine::SetBackupDocuments,
               "Backup of documents before signature creation: false, true")});
}

Element taskQueue() {
    using Engine = CSOAPNodeDescriptor;
    using Create = CSOAPSelfCreateEngineSettings;
    return section(
        "soapengine", &Config::GetSOAPDescriptor, &Config::SetSOAPDescriptor, "SOAP engine configuration",
        {value("engine-id", &Engine::GetEngineId, &Engine::SetEngineId, "SOAP engine ID in the database"),
         group("queuedatabase", "SOAP database settings",
               {value("dsn", &Engine::GetDSN, &Engine::SetDSN, "SOAP database Data Source Name (dsn)"),
                value("user", &Engine::GetUser, &Engine::SetUser, "SOAP database username"),
                password("password", &Engine::GetPassword, &Engine::SetPassword, "SOAP database password")}),
         value("priority", &Engine::GetPriority, &Engine::SetPriority, "Search task every n seconds"),
         value("batchsize", &Engine::GetBatchSize, &Engine::SetBatchSize,
               "Select only first n rows from tasks"),
         value("multienginemodus", &Engine::IsMultiEngineModus, &Engine::SetMultiEngineModus,
               "multiple Quillmark engines use the same SOAP engineid"),
         part("selfcreateenginesetting", &Engine::GetSelfCreateEngineSetting,
              "Settings for self creating missing engine",
              {value("activated", &Create::isActivated, &Create::setActivated,
                     "Missing engine should be created by yourself: false, true"),
               value("engineid", &Create::getEngineIdEncoded, &Create::setEngineIdEncoded,
                     "Id of the engine to be created: -1 = database sequence (environment variables can be "
                     "used [%ENV_VARIABLE%])"),
               value("enginename", &Create::getEngineName, &Create::setEngineName,
                     "Unique name of the engine to be created (environment variables can be used "
                     "[%ENV_VARIABLE%])"),
               value("spoolfolder", &Create::getSpoolFolder, &Create::setSpoolFolder,
                     "Folder for the documents to be signed (environment variables can be used "
                     "[%ENV_VARIABLE%])"),
               value("errorfolder", &Create::getErrorFolder, &Create::setErrorFolder,
                     "Folder for incorrectly processed documents (environment variables can be used "
                     "[%ENV_VARIABLE%])"),
               value("signcertfile", &Create::getSignCertFile, &Create::setSignCertFile,
                     "File for the signature certificate (environment variables can be used "
                     "[%ENV_VARIABLE%])"),
               value("storagetype", &Create::getStorageTypeEncoded, &Create::setStorageTypeEncoded,
                     "Type of storage system: FS = filesystem, S3 = S3 objcet storage (environment variables "
                     "can be used [%ENV_VARIABLE%])"),
               value("s3endpoint", &Create::getS3Endpoint, &Create::setS3Endpoint,
                     "URL endpoint of the S3 storage (environment variables can be used [%ENV_VARIABLE%])"),
               password("s3accesskey", &Create::getS3Accesskey, &Create::setS3Accesskey,
                        "Access key of the S3 storage (environment variables can be used [%ENV_VARIABLE%])"),
               password("s3seckertkey", &Create::getS3Seckertkey, &Create::setS3Seckertkey,
                        "Secret key of the S3 storage (environment variables can be used [%ENV_VARIABLE%])"),
               value("s3bucket", &Create::getS3Bucket, &Create::setS3Bucket,
                     "Bucket of the S3 storage (environment variables can be used [%ENV_VARIABLE%])")})});
}

Element node() {
    using Engine = CQMProNodeDescriptor;
    return section(
        "quillmarkpro", &Config::GetQMProDescriptor, &Config::SetQMProDescriptor,
        "Quillmark Pro engine configuration",
        {value("site-id", &Engine::GetSiteId, &Engine::SetSiteId, "Site ID in the database"),
         value("node-id", &Engine::GetNodeId, &Engine::SetNodeId, "Node ID in the database"),
         group("queuedatabase", "Database settings",
               {value("dsn", &Engine::GetDSN, &Engine::SetDSN, "Database Data Source Name (dsn)"),
                value("user", &Engine::GetUser, &Engine::SetUser, "Database username"),
                password("password", &Engine::GetPassword, &Engine::SetPassword, "Database password")})});
}

Element smartCard() {
    using Module = CCSPModuleDescriptor;
    using Cache = CPacePINCache;
    using Item = CPacePINCacheItem;
    return section(
        "smartcardsupport", &Config::GetCSPModuleDescriptor, &Config::SetCSPModuleDescriptor,
        "Smartcard support",
        {group("reader", "Smartcard reader configuration",
               {value("id", &Module::GetReaderId, &Module::SetReaderId, "Smartcard reader ID"),
                value("name", &Module::GetName, &Module::SetName, "Smartcard reader name"),
                value("slot", &Module::GetSlotId, &Module::SetSlotId, "Smartcard reader slot"),
                value("cert", &Module::GetCertId, &Module::SetCertId, "Smartcard reader certificate"),
                password("advancedpin", &Module::GetAdvancedPin, &Module::SetAdvancedPin,
                         "Smartcard reader advanced pin"),
                value("restart", &Module::GetAdvancedPinAutoRestart, &Module::SetAdvancedPinAutoRestart,
                      "Smartcard reader advanced pin restart count"),
                value("logfile", &Module::GetLogfile, &Module::SetLogfile, "Smartcard module logfile"),
                value("logdetail", &Module::GetLogdetail, &Module::SetLogdetail,
                      "Smartcard module loglevel: 0, 1, 2, 3, 4, 5, 6, 7, 8, 9 (0 = no logging, 9 = detailed "
                      "logging")}),
         part(
             "pacepincache", &Module::GetPacePINCache, "PIN cache for smartcards with PACE support",
             {value("savepin", &Cache::isSavePIN, &Cache::setSavePIN,
                    "Save PACE PIN to configuration: false, true"),
              when([](const SettingsPath& path) { return path.get<Item>().isValid(); },
                   entries("pacepincacheitem", &Cache::getItemList, &Cache::appendItem, "PACE PIN cache item",
                           {value("cardserialnum", &Item::getCardSerialNum, &Item::setCardSerialNum,
                                  "Smartcard serial number"),
                            password("pacepin", &Item::getPacePIN, &Item::setPacePIN,
                                     "Smartcard PACE PIN")}))})});
}

Element proxy() {
    using Proxy = cordelapi::core::CProxySettings;
    return section(
        "proxy", &Config::GetProxySetting, &Config::SetProxySettings, "proxy settings",
        {value("activated", &Proxy::isActivated, &Proxy::setActivated, "proxy activated: false, true"),
         value("type", &Proxy::getProxyTypeEncoded, &Proxy::setProxyTypeDecoded,
               "proxy type: BOTH, OPENSSL, WINDOWS"),
         value("host", &Proxy::getHost, &Proxy::setHost, "proxy host (name or ip)"),
         value("port", &Proxy::getPort, &Proxy::setPort, "proxy port"),
         value("username", &Proxy::getUsername, &Proxy::setUsername, "proxy username"),
         password("password", &Proxy::getPassword, &Proxy::setPassword, "proxy password"),
         value("useragent", &Proxy::getUseragent, &Proxy::setUseragent, "proxy user agent")});
}

Element keyFile() {
    using Module = CPKCS12ModuleDescriptor;
    return section(
        "pkcs12settings", &Config::GetPKCS12ModuleDescriptor, &Config::SetPKCS12ModuleDescriptor,
        "pkcs#12 settings",
        {value("filename", &Module::GetFilename, &Module::SetFilename, "pkcs#12 filename (.p12)"),
         password("password", &Module::GetPassword, &Module::SetPassword, "pkcs#12 file password")});
}

}

const Element& ConfigurationSchema() {
    static const Element root = group("configuration", "",
                                      {core(), filestore(), kofax(), kofaxXml(), kodak(), network(),
                                       taskQueue(), node(), smartCard(), proxy(), keyFile()});
    return root;
}

}
