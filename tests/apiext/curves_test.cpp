/*
 * Checks each entry of the curve table against OpenSSL's short name for its OID.
 */
#include <gtest/gtest.h>
#include <openssl/objects.h>

#include "apiext/src/ECpublicKey.h"

TEST(Curves, HaveTheNamesThatOpensslGivesThem) {
    for (const auto* curve = cordelapi::core::CECpublicKey::curveTab; curve->id != 0; ++curve)
        EXPECT_STREQ(OBJ_nid2sn(OBJ_txt2nid(curve->oid)), curve->name);
}
