/*
 * Tests the validity period, the building and proving of chains, and the reading of PEM texts.
 * Identities are issued on the spot by `peer::issue`, and `read` passes their PEM text through the
 * engine's own loader. Errors are mostly compared by their exact text, so rewording one in the
 * engine breaks a test.
 */
#include "engine/certificates/Chain.h"
#include "peer/authority/Authority.h"

#include <gtest/gtest.h>

using namespace engine::certificates;
using peer::KeyKind;

namespace {

constexpr platform::Date now{1'800'000'000};

Certificate read(const peer::Identity& identity) { return *LoadCertFromString(identity.pem()); }

} // namespace

TEST(CertificateTest, IsValidAtBothEndsOfItsTime) {
    Certificate certificate = read(*peer::issue({.commonName = "a", .notBefore = 1000, .notAfter = 2000}));
    // Both ends belong to the period: 1000 and 2000 pass, while a tenth of a second beyond either
    // fails.
    struct {
        double time;
        const char* error;
    } cases[] = {
        {999.9, "certificate validty period with future date"},
        {1000, ""},
        {2000, ""},
        {2000.1, "certificate validty period is over"},
    };
    for (const auto& c : cases) {
        auto valid = certificate.IsValid({c.time});
        EXPECT_EQ(valid ? "" : valid.error().text(), c.error) << c.time;
    }
    EXPECT_EQ(Certificate().IsValid(now).error().text(), "certificate not parsed");
}

TEST(ChainTest, EndsAtASelfSignedCertificateInTheSet) {
    // Being self-signed and in the set is enough for a root; a CA flag isn't needed.
    auto root = *peer::issue({.commonName = "root without a CA flag", .key = KeyKind::mlDsa87});
    auto leaf = *peer::issue({.commonName = "server", .key = KeyKind::mlDsa87}, &root);
    auto chains = BuildChains("server", {read(root), read(leaf)});
    ASSERT_TRUE(chains);
    // The chain includes the root itself, not just the server's certificate.
    EXPECT_EQ(chains->at(0).size(), 2u);
    auto proven = VerifyChain(read(root), chains->at(0), now);
    ASSERT_TRUE(proven) << proven.error().text();
    // Success hands back the server's certificate, not the root.
    EXPECT_EQ(proven->commonName(), "server");
}

TEST(ChainTest, OnlyAcceptsMlDsaLinks) {
    // The root has its CA flag and signs the leaf, but neither asks for an ML-DSA key, so the
    // refusal is about the keys.
    auto root = *peer::issue({.commonName = "root", .isAuthority = true});
    auto leaf = *peer::issue({.commonName = "server"}, &root);
    EXPECT_EQ(VerifyChain(read(root), {read(leaf)}, now).error().text(),
              "only support for ML-DSA 87 certificates in pqs setup");
}

TEST(PemTest, SaysWhatIsWrongWithAText) {
    EXPECT_EQ(LoadCertFromString("").error().text(), "no PEM block found");
    EXPECT_EQ(LoadCertFromString("-----BEGIN X-----\nAAAA\n-----END X-----\n").error().text(),
              "expected PEM type \"CERTIFICATE\", got \"X\"");
    // The type is right but the content is no certificate; only the failure counts here, not its
    // wording.
    EXPECT_FALSE(LoadCertFromString("-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n"));
    EXPECT_EQ(LoadCert("/nonexistent.pem").error().text(), "reading /nonexistent.pem: No such file or directory");
}
