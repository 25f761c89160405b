/*
 * Lets an operation log its result and return it in one statement, with the number beside the
 * name. Results that nameOf() doesn't list, such as SC_PIN_NOT_USABLE, appear as "unknown", so
 * only their number tells them apart.
 */
#include "crypto-ssl/cards/CardResult.h"

#include "crypto-ssl/cards/ModuleLog.h"

namespace CordelCryptoSSL {

namespace {

const char* nameOf(CardResult result) {
    switch (result) {
        case SC_OK:
            return "no Errors";
        case SC_CMD_COUNTERFAILED:
            return "SC_CMD_COUNTERFAILED";
        case SC_CMD_AUTH_FAILED:
            return "SC_CMD_AUTH_FAILED";
        case SC_CMD_PACE_INIT_FAILED:
            return "SC_CMD_PACE_INIT_FAILED";
        case SC_CMD_FAILED:
            return "SC_CMD_FAILED";
        default:
            return "unknown";
    }
}

}

CardResult LeaveWithResult(const char* operation, CardResult result) {
    WriteModuleLog(1, "-->leaving ", operation, " (", int{result}, ")(", nameOf(result), ")");
    return result;
}

}
