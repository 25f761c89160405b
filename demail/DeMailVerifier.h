#pragma once

#include <istream>

#include "demail/DeMail.h"

// The rules that a message has to follow by its version and its type.
class DeMailVerifier {
public:
    // Bits of a result; any finding comes with the top one.
    enum Finding : int {
        badVersion = 0x40000001,
        badHashAlgorithm = 0x40000002,
        badIntegrityVersion = 0x40000004,
        badCanonicalisation = 0x40000008,
        otherBody = 0x40000020,
        otherHeaders = 0x40000040,
        badHashedHeaders = 0x40000080,
        badLineBreaks = 0x40000100,  // the message is usable all the same
        notSigned = 0x40000200,      // though it has to be
        fileFailed = 0x40000400,
        badHeaders = 0x40000800,
        otherSignedHeaders = 0x40001000,
        noDeMail = 0x40002000  // or a value of it is missing
    };

    static bool isVersionSupported(const DeMail& message);
    static bool shouldBeSigned(const DeMail& message);

    // What is wrong goes to the log.
    static bool validateHeadersForType(const DeMail& message);
    static bool validateIntegrityTokens(const DeMail& message);  // which headers the digest covers

    // Whether all line breaks up to the end of the stream are CR LF.
    static bool validateLinebreaks(std::istream& stream);
};
