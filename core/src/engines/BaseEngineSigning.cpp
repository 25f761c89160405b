#include "core/src/engines/BaseEngine.h"
#include "core/src/engines/TaskDescriptor.h"

int CBaseEngine::Sign(CTaskDescriptor*, cordelapi::core::CSignatureDescriptor*,
                      SignResultDescriptor* result) {
    result->result = Failed;
    return EngineNotRunning;
}

int CBaseEngine::Sign(CTaskDescriptor* task, SignResultDescriptor* result) {
    return Sign(task, &m_settings[KindOf(*task)], result);
}

int CBaseEngine::Sign(const wxString&, SignResultDescriptor* result) {
    result->result = Failed;
    return EngineUnsupported;
}
