/*
 * Asks until when a digest or key algorithm counts as suitable, with and without a policy file. A
 * CAlgorithmSuitability reads the XML file, and an AlgoSuitabilityChecker answers from it by use
 * and model, or from built-in dates where the policy has no entry. The checker is given a pointer
 * to the policy, so the policy has to be initialized first and to outlive it. The last test holds
 * the shipped policy and the built-in dates against each other.
 */
#include <gtest/gtest.h>

#include "apiext/src/AlgoSuitabilityChecker.h"
#include "platform/Algorithms.h"
#include "tests/lab/Lab.h"

using namespace cordelapi::core;

namespace {

// The last test compares this text by its address and not by its characters, so the table there
// has to use this very array and not a literal with the same digits.
const char rsa[] = "1.2.840.113549.1.1.1";
const char ellipticKey[] = "1.2.840.10045.2.1";

wxString policyFile(const std::string& name, const std::string& content) {
    lab::writeFile(lab::get().file(name), platform::bytesOf(content));
    return wxString(lab::get().file(name).string());
}

// Makes dates comparable as text. An invalid date, the answer for an unknown algorithm, becomes
// "none", which differs from the far date 9999-12-31 that stands for no end.
wxString day(const wxDateTime& date) {
    return date.IsValid() ? date.FormatISODate() : wxString("none");
}

}

TEST(Suitability, EachModelAndUseHasItsDate) {
    // The policy mixes what a reader has to cope with: comments before and inside the root
    // element, an escaped character, dates in two notations, a model in small letters, an end of
    // "none", entries for all uses or models, and an algorithm without any validity.
    const wxString file = policyFile("policy.xml", R"(<?xml version="1.0" encoding="UTF-8"?>
<!-- first --><SecuritySuitabilityPolicy><!-- second -->
<PolicyInfo><Name>Prüfung &amp; Co</Name><Version>7</Version></PolicyInfo>
<Publisher><Name>Amt</Name></Publisher><PolicyIssueDate>1.4.2030</PolicyIssueDate>
<Algorithm>
  <AlgorithmIdentifier><Name>SHA-256</Name><ObjectIdentifier>2.16.840.1.101.3.4.2.1</ObjectIdentifier>
    <Type>digest</Type></AlgorithmIdentifier>
  <Validity><Type>SIGNATURE</Type><Model>BNETZA</Model><End>1.4.2030</End></Validity>
  <Validity><Type>VERIFICATION</Type><Model>BNETZA</Model><End>2040-12-31</End></Validity>
  <Validity><Type>ALL</Type><Model>sogis</Model><End>none</End></Validity>
</Algorithm>
<Algorithm>
  <AlgorithmIdentifier><Name>RSA 2048</Name><ObjectIdentifier>1.2.840.113549.1.1.1</ObjectIdentifier>
    <Type>CIPHER</Type></AlgorithmIdentifier>
  <Parameter><Moduluslength>2048</Moduluslength></Parameter>
  <Validity><Type>ALL</Type><Model>ALL</Model><End>2031-01-02</End></Validity>
</Algorithm>
<Algorithm><AlgorithmIdentifier><Name>without validity</Name></AlgorithmIdentifier></Algorithm>
</SecuritySuitabilityPolicy>)");
    CAlgorithmSuitability policy;
    ASSERT_TRUE(policy.Initialize(file)) << policy.getParseMsg();
    // The count matches the Validity elements and not the three algorithms: three for SHA-256, one
    // for RSA and none for the last.
    EXPECT_EQ(policy.getAlgorithmDescCount(), 4u);
    EXPECT_EQ(policy.getPolicyname(), wxString::FromUTF8("Prüfung & Co"));
    EXPECT_EQ(policy.getPublischer(), "Amt");

    using Checker = AlgoSuitabilityChecker;
    // The first two rows differ in the use, the first and the third in the model. The entry for
    // sogis covers all uses and has no end, which comes out as 9999-12-31.
    const struct {
        int type, model;
        const char* sha256;
    } cases[] = {
        {Checker::SIGNING, Checker::BNETZA, "2030-04-01"},
        {Checker::VERIFICATION, Checker::BNETZA, "2040-12-31"},
        {Checker::SIGNING, Checker::SOGIS, "9999-12-31"},
    };
    for (const auto& row : cases) {
        AlgoSuitabilityChecker checker(&policy, row.type);
        checker.setModel(row.model);
        EXPECT_EQ(day(checker.getDigestAlgoSuitability(HashNumber::sha256)), row.sha256);
        EXPECT_EQ(day(checker.getDigestAlgoSuitability("SHA512")), "2029-12-31");  // its own date
        // The entry for RSA holds for all uses and models, so it gives the same date in each row.
        // It covers 2048 bits; a key of 3072 bits is not in the policy and gets the built-in date.
        EXPECT_EQ(day(checker.getCipherAlgoSuitability(2048, rsa, false)), "2031-01-02");
        EXPECT_EQ(day(checker.getCipherAlgoSuitability(3072, rsa, false)), "2029-12-31");
        const auto info = checker.getDigestAlgoSuitabilityInfo(HashNumber::sha256);
        // A far date alone does not tell whether the policy set no end or a very late one, so this
        // has a flag of its own, expected in the row for SOGIS and not in the others.
        EXPECT_TRUE(info.fromCatalogue);
        EXPECT_EQ(info.noEnd, row.model == Checker::SOGIS);
    }
    policy.setModel(0);  // the policy's own choice wins
    EXPECT_EQ(day(AlgoSuitabilityChecker(&policy).getDigestAlgoSuitability(HashNumber::sha256)),
              "2030-04-01");
}

TEST(Suitability, WithoutAPolicyTheDatesAreBuiltIn) {
    const AlgoSuitabilityChecker checker;
    // Name and date are found separately: 2047 bits have no name but still a date, and an unknown
    // identifier has neither. The same RSA identifier gets another name when the flag for PSS is
    // set. With elliptic keys the name is the same for 192 and 256 bits while the dates differ.
    const struct {
        int bits;
        const char* oid;
        bool pss;
        const char* name;
        const char* end;
    } keys[] = {
        {1024, rsa, false, "RSA1024", "2008-04-01"},       {2047, rsa, false, "unknown", "2008-07-01"},
        {2048, rsa, true, "RSASSA-PSS2048", "2029-12-31"}, {256, ellipticKey, false, "ECDSA", "9999-12-31"},
        {192, ellipticKey, false, "ECDSA", "2008-07-01"},  {2048, "1.2.3", false, "unknown", "none"},
    };
    for (const auto& key : keys) {
        EXPECT_EQ(AlgoSuitabilityChecker::getCipherAlgoName(key.bits, key.oid, key.pss), key.name);
        EXPECT_EQ(day(checker.getCipherAlgoSuitability(key.bits, key.oid, key.pss)), key.end) << key.oid;
    }
    EXPECT_EQ(checker.getSignAlgoName(256, "1.2.840.10045.4.3.2"), "ECDSA with SHA256");
    // The spelling has to fit exactly: with a hyphen the name is not recognized and gives 0.
    EXPECT_EQ(AlgoSuitabilityChecker::getDigestAlgoID("sha256"), HashNumber::sha256);
    EXPECT_EQ(AlgoSuitabilityChecker::getDigestAlgoID("SHA-256"), 0);
}

TEST(Suitability, UnusablePoliciesAreRefused) {
    CAlgorithmSuitability policy;
    // The last row is well-formed and has the right root element, so its message speaks of
    // success. Initialize() still returns false because there is no algorithm in it. Callers must
    // go by the return value and not by the message.
    const struct {
        const char* content;
        const char* message;
    } cases[] = {
        {"<SecuritySuitabilityPolicy", "XML parse error"},
        {"<securitysuitabilitypolicy/>", "XML parse error"},
        {"<SecuritySuitabilityPolicy/>", "AlgorithmSuitability parsing succeeded"},
    };
    for (const auto& row : cases) {
        // The same object is used for all rows, so each attempt also has to replace the message of
        // the one before.
        EXPECT_FALSE(policy.Initialize(policyFile("bad.xml", row.content)));
        EXPECT_EQ(policy.getParseMsg(), row.message);
    }
    EXPECT_FALSE(policy.Initialize("/missing.xml"));
    EXPECT_EQ(policy.getParseMsg(), "File does not exist");
}

// Whoever changes one of them has to change the other.
TEST(Suitability, TheShippedPolicyHasTheBuiltInDates) {
    CAlgorithmSuitability policy;
    // The path is relative, so the test program has to be started in the directory that contains
    // resources.
    ASSERT_TRUE(policy.Initialize("resources/AlgorithmSuitabilityPolicy.xml")) << policy.getParseMsg();
    const AlgoSuitabilityChecker builtIn, shipped(&policy);
    for (const int digest : {HashNumber::sha1, HashNumber::ripemd160, HashNumber::sha256, HashNumber::sha384,
                             HashNumber::sha512}) {
        const auto info = shipped.getDigestAlgoSuitabilityInfo(digest);
        // Without this the comparison below could prove nothing: an algorithm missing from the
        // file would get the built-in date, which would then be compared with itself.
        EXPECT_TRUE(info.fromCatalogue) << info.name;
        EXPECT_EQ(day(info.end), day(builtIn.getDigestAlgoSuitability(digest))) << info.name;
    }
    const struct {
        const char* oid;
        std::vector<int> bits;
    } keys[] = {{rsa, {2048, 3072, 4096}},
                {"1.2.840.113549.1.1.10", {2048, 3072, 4096}},
                {ellipticKey, {224, 256, 320, 384, 512, 521}}};
    // A policy has one date for each key, but the built-in answers are split. For an elliptic key
    // of 256 bits the one for the key alone is 9999-12-31, as the test above shows.
    for (const auto& key : keys) {
        for (const int bits : key.bits) {
            const auto info = shipped.getCipherAlgoSuitabilityInfo(bits, key.oid, false);
            EXPECT_TRUE(info.fromCatalogue) << info.name;
            // For other keys the built-in answers differ; that for whole signatures counts.
            const auto expected = key.oid == rsa ? builtIn.getCipherAlgoSuitability(bits, key.oid, false)
                                                 : builtIn.getSignAlgoSuitability(bits, key.oid);
            EXPECT_EQ(day(info.end), day(expected)) << info.name << " " << bits;
        }
    }
}
