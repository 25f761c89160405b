#pragma once

#include "apiext/src/Setting.h"

// The node database that an engine of a larger installation works for; ids of -1 mean none.
class CQMProNodeDescriptor {
    CONFIG_SETTING(wxString, GetDSN, SetDSN);
    CONFIG_SETTING(wxString, GetUser, SetUser);
    CONFIG_SETTING(wxString, GetPassword, SetPassword);
    CONFIG_SETTING(int, GetSiteId, SetSiteId, -1);
    CONFIG_SETTING(int, GetNodeId, SetNodeId, -1);
};

// A site or engine of the node database, as a list shows it.
class CDatabaseNodeId {
public:
    CDatabaseNodeId(int itemId, int nodeId, const wxString& name)
        : m_itemId(itemId), m_nodeId(nodeId), m_name(name) {}

    int getItemId() const { return m_itemId; }  // its place in the list
    int getNodeId() const { return m_nodeId; }  // its number in the database
    const wxString& getNodeName() const { return m_name; }

private:
    int m_itemId, m_nodeId;
    wxString m_name;
};
