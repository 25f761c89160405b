// TCOS 3.0 cards sign only for a terminal whose key they hold.
#include "platform/TerminalKey.h"

#include <algorithm>

#include "api-ssl/cordelapissl.h"
#include "crypto-ssl/cards/Reader.h"
#include "flat/Border.h"

using CordelCryptoSSL::CardType;
using CordelCryptoSSL::CReader;

int SC_GetCardType(int reader) {
    return api::guarded("SC_GetCardType", 0, [&] { return static_cast<int>(CReader().GetCardType(reader)); });
}

bool SC_CheckTCOSIFDPubkey(int reader) {
    return api::guarded("SC_CheckTCOSIFDPubkey", 0, [&] {
        const platform::Bytes own = platform::terminalModulus();
        const auto profile = CReader().GetSCProfile(reader);
        // An empty modulus has to be refused here: two empty ranges are equal, so any record would
        // pass the comparison below.
        if (own.empty() || !profile) return 0;
        // Made before the first access to the card and kept to the end of the lambda, so it spans
        // both the select and the read.
        const CordelCryptoSSL::CardUse use(*profile);
        if (!profile->card().SelectPath("3F004500", CordelCryptoSSL::CSC_Profile_Base::force)) return 0;
        const auto record = profile->card().ReadRecord(5);
        // The size is checked first, because first() needs that many bytes. Extra bytes are
        // ignored: with a modulus of 256 bytes, a record of 260 is compared on its first 256 and
        // one of 200 fails.
        return int{record && record->size() >= own.size() &&
                   std::ranges::equal(own, platform::ByteView(*record).first(own.size()))};
    });
}
