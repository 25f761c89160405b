#pragma once

#include "platform/Bytes.h"

namespace api {

/// What a signature (CMS) says of its first signer: HASHVALUE (of the content, in hexadecimal), HASHALGO
/// (OID) or a field of his certificate, as CCertRecord names them. Writes nothing when there is no such
/// field.
void copySignerField(platform::ByteView signature, const char* field, char* text, int* length);

}
