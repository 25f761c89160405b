/*
 * Reads the stored settings when config() is first called, through the constructor.
 */
#include "crypto-ssl/cards/ConfigSC.h"

namespace CordelCryptoSSL {

ConfigSC& config() {
    static ConfigSC settings;
    return settings;
}

}
