/*
 * Puts a step into words, with its number behind.
 */
#include "core/src/remotesign/RemoteSignBatch.h"

wxString CRemoteSignTaskDescriptor::StepText(int step) {
    // Indexed by Step, so the order must match; 7 gives "UNKNOWN".
    static constexpr const char* names[] = {"PROCESS_SIGN", "TAN_RECIEVED", "WAITING_SIGN", "REQUEST_TAN"};
    const bool isKnown = step >= 0 && step < int(std::size(names));
    return wxString::Format("TASK_STEP_%s [%d]", isKnown ? names[step] : "UNKNOWN", step);
}
