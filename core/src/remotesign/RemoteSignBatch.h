#pragma once

#include <algorithm>
#include <vector>

#include "apiext/src/SignatureDescriptor.h"
#include "core/src/vocabulary/TaskDescriptor.h"

// One step of a remote signature, and what earlier steps have left behind. Whoever keeps it between the steps
// fills it from the results of the last one.
class CRemoteSignTaskDescriptor {
public:
    enum Step { PROCESS_SIGN = 0, TAN_RECIEVED = 1, WAITING_SIGN = 2, REQUEST_TAN = 3 };
    static wxString StepText(int step);  // "TASK_STEP_WAITING_SIGN [2]"

    int step = PROCESS_SIGN;
    bool IsFirst() const { return step == PROCESS_SIGN; }
    // The account at the service; without a login the configured one.
    wxString login, email, passwordData, passwordSalt;
    wxString tan, tanSalt;
    wxString processId;
    int processMode = 0;  // of CRemoteSignProcessMode
    wxString userSessionSalt, userSessionContent;
    // Written by the first step.
    wxString hashAlgorithm, hashValue;  // "SHA-256", hexadecimal
};

class CRemoteSignBatchItem {
public:
    int taskID = -1;
    CTaskDescriptor task;  // names document and destination

    // Written while signing.
    int errorCode = 0;
    wxString errorDescr{};
    wxString signedFile{};  // as in SignResultDescriptor

    bool HasError() const { return errorCode != 0; }
};

// Documents that are signed with one request to the service.
class CRemoteSignBatch {
public:
    int taskID = -1;
    wxString inputFilename, outputFilename;  // for events
    CTaskDescriptor task;
    CRemoteSignTaskDescriptor remoteTask;
    std::vector<CRemoteSignBatchItem> items;

    int CountBatchItemErrors() const {
        return int(std::ranges::count_if(items, &CRemoteSignBatchItem::HasError));
    }
    bool HasBatchItemError() const { return CountBatchItemErrors() > 0; }
};
