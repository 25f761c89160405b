/*
 * Asks chainStatus about certificates at chosen moments and compares the flags it returns, 0
 * meaning no complaint. The answer depends on three things that the tests vary: the moment, the
 * revocation lists handed over, and the certificates and lists in the store folders. Further lists
 * come from openssl run on a changed copy of the authority's database, or are put together with
 * the OpenSSL library where `openssl ca` can't make them. Tests that change the stores put them
 * back at the end, since the others read the same ones.
 */
#include "platform/Chain.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cstdlib>

#include "platform/Certificates.h"
#include "platform/Files.h"
#include "platform/Ssl.h"
#include "tests/lab/Lab.h"

using namespace platform;

namespace {

constexpr int64_t day = 24 * 3600;
// The way through seconds is needed because day is counted in seconds and FileTime has a unit of
// its own.
FileTime daysAgo(int64_t days) {
    return toFileTime(toSeconds(fileTimeNow()) - days * day);
}

}

TEST(Chain, JudgesTimeAndRevocationAtAMoment) {
    lab::Lab& lab = lab::get();
    std::vector<Bytes> lists = {readFile(lab.file("ca.crl")).value(), readFile(lab.file("root.crl")).value()};
    Bytes good = lab.der("rsa"), expired = lab.der("expired"), revoked = lab.der("revoked");
    EXPECT_EQ(chainStatus(good, daysAgo(0), lists), 0u);
    EXPECT_EQ(chainStatus(good, daysAgo(0)), chainRevocationUnknown);
    // Before the certificate became valid only the time is reported, although the lists are there.
    EXPECT_EQ(chainStatus(good, daysAgo(40), lists), chainNotTimeValid);
    EXPECT_EQ(chainStatus(expired, daysAgo(0), lists), chainNotTimeValid);
    EXPECT_EQ(chainStatus(expired, daysAgo(6), lists), 0u);
    EXPECT_EQ(chainStatus(revoked, daysAgo(9), lists), chainRevoked);
    // Revocation counts from its date, which lies between eleven and nine days ago. For an earlier
    // moment the same list leaves the certificate valid.
    EXPECT_EQ(chainStatus(revoked, daysAgo(11), lists), 0u);
    EXPECT_FALSE(chainStatus(bytesOf("nothing"), daysAgo(0)));

    // One flipped bit, and the list says nothing about anybody.
    lists[0].back() ^= 1;
    // The last byte of a list belongs to its signature. A list that fails there can't accuse the
    // certificate, so its revocation is unknown, and the forgery is reported beside that.
    EXPECT_EQ(chainStatus(revoked, daysAgo(9), lists), unsigned{chainRevocationUnknown} | chainForgedList);
}

TEST(Chain, DependsOnTheStores) {
    lab::Lab& lab = lab::get();
    Path store = lab.file("stores");
    makeFolders(store / "CA");
    makeFolders(store / "ROOT");
    // From here on the stores are these two empty folders. Each step below adds one file and
    // removes one complaint at most.
    setenv("QUILLMARK_STORE", store.c_str(), 1);
    Bytes signer = lab.der("p256");
    unsigned unknown = chainRevocationUnknown;
    // Without an issuer the question of revocation doesn't arise, so only the missing chain is
    // reported.
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), chainPartial);
    copyFile(lab.file("ca.pem"), store / "CA" / "ca.pem");
    // With the issuer known two things are missing: its root, and a list.
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unknown | chainPartial);
    copyFile(lab.file("root.pem"), store / "CA" / "root.pem");
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unknown | chainPartial) << "anybody can make a root";
    copyFile(lab.file("root.pem"), store / "ROOT" / "root.pem");
    // The same root ends the chain once it lies in ROOT; the copy in CA didn't count.
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), unknown);
    copyFile(lab.file("ca.crl"), store / "CA" / "ca.crl");
    copyFile(lab.file("root.crl"), store / "CA" / "root.crl");
    // Lists are also found in the store itself, so none has to be handed over.
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), 0u);

    // Somebody else's authority of the same name.
    lab::run({"openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
              "-subj", "/C=DE/O=Test Lab/CN=Test Ca", "-keyout", lab.file("false.key"), "-out",
              store / "CA" / "ca.pem"});
    // The new certificate has replaced ca.pem and has the right name but another key. As it hasn't
    // signed the signer's certificate, the result is the same as with no issuer at all.
    EXPECT_EQ(chainStatus(signer, daysAgo(0)), chainPartial);
    // The expectations above let the test go on after a failure, so that it gets here; the tests
    // that follow need the lab's stores.
    setenv("QUILLMARK_STORE", lab.store().c_str(), 1);
}

namespace {

// Runs `openssl ca -gencrl` for the authority "ca" with a copy of its database that `edit` has changed.
// $1 in `edit` is the database, $2 the configuration.
Bytes makeList(const std::string& edit, const std::string& options = "") {
    // Each call gets a folder and files of its own, made1, made2 and so on, so a changed database
    // doesn't reach the next list or the lab itself.
    static int count = 0;
    const std::string name = "made" + std::to_string(++count);
    // For the first call the database is made1/index.txt and the configuration made1.cnf, which
    // differs from openssl.cnf in naming made1 instead of ca.db. `set --` makes these two $1 and
    // $2 before `edit` runs. Options pass through the shell as well, so they may contain $(...).
    const auto made = lab::run({"bash", "-ec",
                                "cd " + lab::get().file("").string() + "; mkdir " + name + "; cp ca.db/* " +
                                    name + "; sed 's/ca.db/" + name + "/' openssl.cnf > " + name +
                                    ".cnf; set -- " + name + "/index.txt " + name + ".cnf; " + edit +
                                    "; openssl ca -config " + name + ".cnf -name ca -gencrl " + options +
                                    " | openssl crl -outform DER -out " + name + ".crl"});
    EXPECT_EQ(made.code, 0) << made.text;
    return readFile(lab::get().file(name + ".crl")).value_or(Bytes());
}

}

TEST(Chain, TheNewestListForTheCertificateDecides) {
    lab::Lab& lab = lab::get();
    const Bytes revoked = lab.der("revoked"), root = readFile(lab.file("root.crl")).value();
    // Lines that begin with R are the revoked certificates in openssl's database. Without them the
    // list is valid but names nobody.
    const std::string released = "sed -i '/^R/d' $1";
    const auto status = [&](const std::vector<Bytes>& lists) {
        std::vector<Bytes> all = lists;
        all.push_back(root);
        const auto found = chainStatus(revoked, daysAgo(0), all);
        // Asked again with the lists in reverse: the answer must come from their dates and
        // contents, not from their order.
        std::ranges::reverse(all);
        EXPECT_EQ(chainStatus(revoked, daysAgo(0), all), found);
        return found;
    };
    // ":" does nothing in the shell, so the old list has the database as it is. Its fixed date
    // makes it the older one of the two, provided that the clock is past it.
    const Bytes old = makeList(":", "-crl_lastupdate 20260101000000Z"), current = makeList(released);
    EXPECT_EQ(status({old}), chainRevoked);
    EXPECT_EQ(status({old, current}), 0u);
    // A list dated one day ahead doesn't count yet, so the old one still decides.
    EXPECT_EQ(status({old, makeList(released, "-crl_lastupdate $(date -u -d '1 day' +%Y%m%d%H%M%SZ)")}),
              chainRevoked)
        << "written ahead";

    // Newer lists that leave the certificate out because they aren't about it.
    for (const char* extension :
         {"issuingDistributionPoint=critical,onlyCA:TRUE", "issuingDistributionPoint=critical,onlyAA:TRUE",
          "issuingDistributionPoint=critical,fullname:URI:http://elsewhere/x.crl",
          "2.5.29.27=critical,DER:020107", "2.5.29.27=DER:020107"}) {
        const Bytes part =
            makeList(released + "; printf '[part]\n" + extension + "\n' >> $2", "-crlexts part");
        EXPECT_EQ(status({old, part}), chainRevoked) << extension;
        // Alone, such a list must not clear the certificate either: not being named in it says
        // nothing.
        EXPECT_EQ(status({part}), chainRevocationUnknown) << extension;
    }
    // Also limited, but to user certificates and to the address that the lab's certificates name.
    // This one is about the certificate, so as the newest it clears it.
    EXPECT_EQ(status({old, makeList(released +
                                        "; printf '[part]\nissuingDistributionPoint=critical,onlyuser:TRUE," +
                                        "fullname:URI:" + lab.crlUrl() + "\n' >> $2",
                                    "-crlexts part")}),
              0u);
}

// An authority that has changed its key may have a list for each, or one for all.
TEST(Chain, ListsOfBothKeysOfAnAuthority) {
    lab::Lab& lab = lab::get();
    const std::string byNewKey = "-cert other.pem -keyfile other.key", empty = "sed -i '/^R/d' $1";
    // Makes a second certificate for the authority: same name, new key, signed by the same root.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
openssl req -config /dev/null -new -nodes -subj '/C=DE/O=Test Lab/CN=Test Ca' -newkey ec \
  -pkeyopt ec_paramgen_curve:P-256 -keyout other.key -out other.csr
openssl ca -batch -notext -config openssl.cnf -name root -extensions authority -in other.csr -out other.pem \
  -days 9)"});
    ASSERT_EQ(made.code, 0) << made.text;
    // Once it is in the store, lists by the new key can be checked as well. It is taken out at the
    // end, so that other tests find one key for this name.
    copyFile(lab.file("other.pem"), lab.store() / "CA" / "other.pem");
    // "own" lists are signed with the first key and dated earlier, "other" ones with the new key
    // and dated now. Those with Empty in their names revoke nobody.
    const Bytes own = makeList(":", "-crl_lastupdate 20260101000000Z"),
                ownEmpty = makeList(empty, "-crl_lastupdate 20260101000000Z"),
                otherEmpty = makeList(empty, byNewKey), other = makeList(":", byNewKey),
                root = readFile(lab.file("root.crl")).value();
    const auto status = [&](const std::vector<Bytes>& lists) {
        return chainStatus(lab.der("revoked"), daysAgo(0), lists);
    };
    // Between lists of the same key the newest decides, but a newer list of the other key doesn't
    // cancel a revocation. Whichever list has it, and in whichever order they come, the
    // certificate is revoked.
    EXPECT_EQ(status({root, own, otherEmpty}), chainRevoked);
    EXPECT_EQ(status({root, otherEmpty, own}), chainRevoked);
    EXPECT_EQ(status({root, ownEmpty, other}), chainRevoked);
    EXPECT_EQ(status({root, otherEmpty}), 0u);
    // The first time in an R line is the end of validity, the second the revocation. Only the
    // second is changed, to 2035, so this list alone would revoke nothing yet.
    const Bytes late = makeList("sed -i -E '/^R/s/[0-9]+Z/350101000000Z/2' $1", byNewKey);
    EXPECT_EQ(status({root, own, late}), chainRevoked) << "the earliest time counts";

    // Whoever stole the other key can clear nobody once it has been revoked.
    const auto stolen = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
cp -r root.db stolen; sed 's/root.db/stolen/' openssl.cnf > stolen.cnf
openssl ca -config stolen.cnf -name root -revoke other.pem
openssl ca -config stolen.cnf -name root -gencrl | openssl crl -outform DER -out stolen.crl)"});
    ASSERT_EQ(stolen.code, 0) << stolen.text;
    const Bytes newRoot = readFile(lab.file("stolen.crl")).value();
    // The new root list revokes other.pem, so a list by its key counts as forged and the question
    // stays open.
    EXPECT_EQ(status({newRoot, otherEmpty}), unsigned{chainRevocationUnknown} | chainForgedList);
    // Such a list can still accuse, even with a date in 2035, though it can't clear.
    EXPECT_EQ(status({newRoot, late}), chainRevoked);
    // The list of the first key is enough to clear the certificate, whatever the revoked key has
    // signed.
    EXPECT_EQ(status({newRoot, otherEmpty, ownEmpty}), 0u);
    std::filesystem::remove(lab.store() / "CA" / "other.pem");
}

namespace {

// A list by "lister" for several authorities, with a certificate of "ca" or without; `openssl ca` makes none.
Bytes makeIndirectList(const std::string& revoked, int64_t age) {
    lab::Lab& lab = lab::get();
    const auto lister = ssl::cert(lab.der("lister"));
    const ssl::Io file(BIO_new_file(lab.file("lister.key").c_str(), "r"));
    const ssl::Key key(PEM_read_bio_PrivateKey(file.get(), nullptr, nullptr, nullptr));
    const ssl::Owned<X509_CRL, X509_CRL_free> list(X509_CRL_new());
    // Serves as the date of the list and as the date of the revocation, so the entry takes effect
    // at once.
    const ssl::Owned<ASN1_TIME, ASN1_TIME_free> made(ASN1_TIME_set(nullptr, time(nullptr) - age * day));
    X509_CRL_set_version(list.get(), X509_CRL_VERSION_2);
    X509_CRL_set_issuer_name(list.get(), X509_get_subject_name(lister.get()));
    X509_CRL_set1_lastUpdate(list.get(), made.get());
    // Says that the list may hold certificates of other authorities. Without it the entry below
    // would not be allowed to name one.
    const ssl::Owned<X509_EXTENSION, X509_EXTENSION_free> scope(
        X509V3_EXT_conf_nid(nullptr, nullptr, NID_issuing_distribution_point, "critical,indirectCRL:TRUE"));
    X509_CRL_add_ext(list.get(), scope.get(), -1);
    if (!revoked.empty()) {
        const auto cert = ssl::cert(lab.der(revoked));
        // No owner is needed: X509_CRL_add0_revoked hands the entry to the list, just as the push
        // below hands `name` to `names`.
        X509_REVOKED* entry = X509_REVOKED_new();
        X509_REVOKED_set_serialNumber(entry, X509_get_serialNumber(cert.get()));
        X509_REVOKED_set_revocationDate(entry, made.get());
        const ssl::Owned<GENERAL_NAMES, GENERAL_NAMES_free> names(GENERAL_NAMES_new());
        GENERAL_NAME* name = GENERAL_NAME_new();
        GENERAL_NAME_set0_value(name, GEN_DIRNAME, X509_NAME_dup(X509_get_issuer_name(cert.get())));
        sk_GENERAL_NAME_push(names.get(), name);
        // An entry has only a serial number, which by default belongs to the signer of the list.
        // This critical extension says that "ca" has given the number.
        X509_REVOKED_add1_ext_i2d(entry, NID_certificate_issuer, names.get(), 1, 0);
        X509_CRL_add0_revoked(list.get(), entry);
    }
    // The signature covers all that was set above, so it has to come last.
    X509_CRL_sign(list.get(), key.get(), EVP_sha256());
    return ssl::encode<i2d_X509_CRL>(list.get());
}

}

TEST(Chain, ListsBySomebodyWhomTheCertificateNames) {
    lab::Lab& lab = lab::get();
    // "lister" may sign lists and comes from the root; "delegating" comes from "ca" and names the
    // lister as the one who issues its lists. Both are signed as if nine days ago, so that they
    // were already valid when the lists of two days and one day ago were made.
    const auto made = lab::run({"bash", "-ec", "cd " + lab.file("").string() + R"(
printf 'keyUsage=cRLSign\n' > lister.ext
printf 'crlDistributionPoints=p\n[p]\nfullname=URI:http://x/\nCRLissuer=dirName:l\n[l]\nCN=Lister\n' > delegating.ext
sign() { openssl req -config /dev/null -new -nodes -subj "/CN=$2" -newkey ec -pkeyopt ec_paramgen_curve:P-256 \
    -keyout $1.key | faketime -f -9d openssl x509 -req -extfile $1.ext -CA $3.pem -CAkey $3.key -out $1.pem; }
sign lister Lister root
sign delegating Signer ca)"});
    ASSERT_EQ(made.code, 0) << made.text;
    copyFile(lab.file("lister.pem"), lab.store() / "CA" / "lister.pem");
    // The indirect lists need lister.key and the new certificates, so they can be made only after
    // the command above.
    const Bytes root = readFile(lab.file("root.crl")).value(), own = makeList(":"),
                old = makeIndirectList("delegating", 2), current = makeIndirectList("", 1);
    const auto status = [&](const std::vector<Bytes>& lists) {
        return chainStatus(lab.der("delegating"), daysAgo(0), lists);
    };
    EXPECT_EQ(status({root, old}), chainRevoked);
    EXPECT_EQ(status({root, own, old}), chainRevoked) << "the own list needn't know";
    // The newer list by the lister is empty and clears the certificate, as with an ordinary
    // authority.
    EXPECT_EQ(status({root, old, current}), 0u);
    std::filesystem::remove(lab.store() / "CA" / "lister.pem");
}

// Authorities write their own name in different types of text.
TEST(Chain, NamesOfListsAreComparedAsNames) {
    // The second certificate has the same key and name, but nombstr makes openssl write the name
    // as PrintableString. The list takes its issuer from there. Compared byte by byte it would
    // belong to nobody, and the revocation would be missed.
    const Bytes list = makeList(
        "printf '[req]\nstring_mask=nombstr\ndistinguished_name=name\n[name]\n' > printable.cnf; "
        "openssl req -config printable.cnf -x509 -key ca.key -subj '/C=DE/O=Test Lab/CN=Test Ca' -out "
        "printable.pem",
        "-cert printable.pem -keyfile ca.key");
    const Bytes root = readFile(lab::get().file("root.crl")).value();
    EXPECT_EQ(chainStatus(lab::get().der("revoked"), daysAgo(0), {list, root}), chainRevoked);
}
