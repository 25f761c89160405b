/*
 * Asks a reader through its link which features it has and keeps the request codes of those known
 * here, so that hasPinPad() and hasPACE() can answer later from the fields alone.
 */
#include "crypto-ssl/cards/ReaderFeatures.h"

#include <reader.h>
#include <winscard.h>

namespace CordelCryptoSSL {

// The reader lists its features as tag, length 4 and code, most significant octet first.
CSC_Pcsc::CSC_Pcsc(CardLink& link) {
    const CardTurn turn(&link);
    const auto list = link.control(CM_IOCTL_GET_FEATURE_REQUEST, {});
    // An answer that isn't made of whole entries, say 13 octets, is dropped entirely: all codes
    // stay 0, as if the reader had no features.
    if (!list || list->size() % 6 != 0) return;
    for (size_t at = 0; at < list->size(); at += 6) {
        const uint8_t* entry = list->data() + at;
        // 42 00 0D 48 becomes 0x42000D48. The first octet is widened before its shift, which could
        // reach the sign bit of an int.
        const uint32_t code = uint32_t{entry[2]} << 24 | entry[3] << 16 | entry[4] << 8 | entry[5];
        switch (entry[0]) {
            case FEATURE_VERIFY_PIN_START:
                verifyStart = code;
                break;
            case FEATURE_VERIFY_PIN_FINISH:
                verifyFinish = code;
                break;
            case FEATURE_MODIFY_PIN_START:
                modifyStart = code;
                break;
            case FEATURE_MODIFY_PIN_FINISH:
                modifyFinish = code;
                break;
            case FEATURE_GET_KEY_PRESSED:
                keyPressed = code;
                break;
            case FEATURE_VERIFY_PIN_DIRECT:
                verifyDirect = code;
                break;
            case FEATURE_MODIFY_PIN_DIRECT:
                modifyDirect = code;
                break;
            case FEATURE_EXECUTE_PACE:
                executePace = code;
                break;
        }
    }
}

}
