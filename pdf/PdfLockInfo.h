#pragma once

#include <string>
#include <utility>

enum class transform_methods { DocMDP = 1, UR = 2, FieldMDP = 3, Identity = 4 };
enum class digest_method { MD5 = 1, SHA1 = 2 };
enum class action_type { All = 1, Include = 2, Exclude = 3 };
enum class access_permission { NoChanges = 1, FillForms = 2, Annotate = 3 };

// How a new signature locks its document.
class CPdfLockInfo {
public:
    bool get_use_locking() const { return m_useLocking; }
    void set_use_locking(bool use) { m_useLocking = use; }
    transform_methods get_transformmethod() const { return m_transformMethod; }
    void set_transformmethod(transform_methods method) { m_transformMethod = method; }
    int get_transformparamsobjid() const { return m_transformParamsObjId; }
    void set_transformparamsobjid(int objNum) { m_transformParamsObjId = objNum; }
    digest_method get_digestalgo() const { return m_digestAlgo; }
    void set_digestalgo(digest_method method) { m_digestAlgo = method; }
    const std::string& get_digestvalue() const { return m_digestValue; }
    void set_digestvalue(std::string value) { m_digestValue = std::move(value); }
    int get_objid_data() const { return m_objIdData; }
    void set_objid_data(int objNum) { m_objIdData = objNum; }
    action_type get_actionvalue() const { return m_action; }
    void set_actionvalue(action_type action) { m_action = action; }
    access_permission get_pvalue() const { return m_permission; }
    void set_pvalue(access_permission permission) { m_permission = permission; }

private:
    bool m_useLocking = false;
    transform_methods m_transformMethod = transform_methods::FieldMDP;
    int m_transformParamsObjId = 0;
    digest_method m_digestAlgo = digest_method::MD5;
    std::string m_digestValue;
    int m_objIdData = 0;
    action_type m_action = action_type::All;
    access_permission m_permission = access_permission::NoChanges;
};
