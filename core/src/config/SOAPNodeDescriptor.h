#pragma once

#include "apiext/src/Setting.h"

namespace Quillmark::Configuration {

// How the task-queue engine makes its own row in the queue database when that is missing.
//
// Every text may name an environment variable, as in %SPOOL%. The plain getters return the text as it stands
// in the file; those ending in Env resolve it, an unset variable giving an empty text.
class CSOAPSelfCreateEngineSettings {
public:
    enum StorageType { FILESYSTEM = 0, S3 = 1 };

    // -1 takes the next number of the database.
    int getEngineId() const;
    int getEngineIdEnv() const;
    void setEngineId(int id);
    wxString getEngineIdEncoded() const { return m_engineId; }
    void setEngineIdEncoded(const wxString& text) { m_engineId = text; }

    // A variable holds the number, not the keyword.
    int getStorageType() const { return m_storageType; }
    int getStorageTypeEnv() const;
    void setStorageType(int type) { m_storageType = type; }
    wxString getStorageTypeEncoded() const;  // "FS", "S3" or the variable
    void setStorageTypeEncoded(const wxString& text);
    static wxString encodeStorageType(int type) { return type == S3 ? "S3" : "FS"; }
    static int decodeStorageType(const wxString& text) {
        return text.IsSameAs("S3", false) ? S3 : FILESYSTEM;
    }

    wxString getEngineNameEnv() const { return resolve(getEngineName()); }
    wxString getSpoolFolderEnv() const { return resolve(getSpoolFolder()); }
    wxString getErrorFolderEnv() const { return resolve(getErrorFolder()); }
    wxString getSignCertFileEnv() const { return resolve(getSignCertFile()); }
    wxString getS3EndpointEnv() const { return resolve(getS3Endpoint()); }
    wxString getS3AccesskeyEnv() const { return resolve(getS3Accesskey()); }
    wxString getS3SeckertkeyEnv() const { return resolve(getS3Seckertkey()); }
    wxString getS3BucketEnv() const { return resolve(getS3Bucket()); }

    CONFIG_SETTING(bool, isActivated, setActivated, false);
    CONFIG_SETTING(wxString, getEngineName, setEngineName);
    CONFIG_SETTING(wxString, getSpoolFolder, setSpoolFolder);
    CONFIG_SETTING(wxString, getErrorFolder, setErrorFolder);
    CONFIG_SETTING(wxString, getSignCertFile, setSignCertFile);
    CONFIG_SETTING(wxString, getS3Endpoint, setS3Endpoint);
    CONFIG_SETTING(wxString, getS3Accesskey, setS3Accesskey);
    CONFIG_SETTING(wxString, getS3Seckertkey, setS3Seckertkey);
    CONFIG_SETTING(wxString, getS3Bucket, setS3Bucket);

private:
    static wxString resolve(const wxString& text);

    wxString m_engineId = "-1";
    int m_storageType = FILESYSTEM;
    wxString m_storageTypeText;
};

}

// Settings of the engine that takes its work from a task queue in a database.
class CSOAPNodeDescriptor {
public:
    static constexpr int cMinPriority = 1, cMaxPriority = 60, cDefPriority = 2;
    static constexpr int cMinBatchSize = 1, cMaxBatchSize = 100, cDefBatchSize = 10;

    static int DefaultPriorirty() { return cDefPriority; }
    static int DefaultBatchSize() { return cDefBatchSize; }
    static bool IsValidPriority(int seconds) { return seconds >= cMinPriority && seconds <= cMaxPriority; }
    static bool IsValidBatchSize(int tasks) { return tasks >= cMinBatchSize && tasks <= cMaxBatchSize; }
    // The setters see to it.
    bool HasValidPriority() const { return IsValidPriority(m_priority); }
    bool HasValidBatchSize() const { return IsValidBatchSize(m_batchSize); }

    // Seconds between two looks into the queue.
    int GetPriority() const { return m_priority; }
    void SetPriority(int seconds);
    // Tasks taken at a time.
    int GetBatchSize() const { return m_batchSize; }
    void SetBatchSize(int tasks);

    Quillmark::Configuration::CSOAPSelfCreateEngineSettings* GetSelfCreateEngineSetting() {
        return &m_selfCreate;
    }

    CONFIG_SETTING(wxString, GetDSN, SetDSN);
    CONFIG_SETTING(wxString, GetUser, SetUser);
    CONFIG_SETTING(wxString, GetPassword, SetPassword);
    CONFIG_SETTING(int, GetEngineId, SetEngineId, -1);
    CONFIG_SETTING(bool, IsMultiEngineModus, SetMultiEngineModus, false);

private:
    int m_priority = cDefPriority;
    int m_batchSize = cDefBatchSize;
    Quillmark::Configuration::CSOAPSelfCreateEngineSettings m_selfCreate;
};
