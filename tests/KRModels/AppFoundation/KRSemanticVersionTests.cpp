/*
 * Checks how versions are read, written, compared and taken from bundles. Most of it goes through
 * parse, which gives either a version or nothing, so a text is accepted or refused as a whole.
 * Precedence ignores the metadata and the build, while isIdentical and isEarlierBuild look at
 * them. VersionedBundle joins both sides by making a version and a build number out of the entries
 * of a bundle.
 */
#include "KRModels/AppFoundation/KRSemanticVersion.h"

#include <gtest/gtest.h>

using namespace kestovane;

namespace {

// Reads a text and writes it out again. "none" marks a refusal and cannot be mistaken for a
// version.
std::string again(const std::string& text) {
    auto version = KRSemanticVersion::parse(text);
    return version ? version->description() : "none";
}

} // namespace

TEST(KRSemanticVersionTest, ReadsAndWrites) {
    // 9223372036854775807 is the largest signed 64-bit number and still fits. A number in the
    // pre-release part may be longer than that and keeps all its digits. Metadata may have leading
    // zeros.
    for (const char* text : {"1.2.3", "0.0.0", "1.2.3-beta.2+exp.sha", "1.0.0--", "1.0.0-0a", "1.0.0-a.00a", "2.0.0-1",
                             "1.0.0+01.a-b", "9223372036854775807.0.0", "1.0.0-99999999999999999999"})
        EXPECT_EQ(again(text), text);
    // A small leading v is dropped and does not come back in the description; a capital one is
    // refused below.
    EXPECT_EQ(again("v1.2.3"), "1.2.3");
    // Nothing around the version is tolerated, neither blanks nor a line break or a sign. The
    // number ending in 808 is one more than 64 bits with a sign can hold.
    for (const char* text :
         {"", "1.2", "1.2.3.4", "01.2.3", "1.2.3-", "1.2.3+", "1.2.3-01", "1.2.3-a..b", "1.0.0-0", "1.0.0-a.0a",
          "1.0.0-a.0a1", "1.0.0-ä", "V1.2.3", " 1.2.3", "1.2.3\n", "+1.2.3", "9223372036854775808.0.0", "1.2.3+a+b"})
        EXPECT_EQ(again(text), "none") << text;
}

TEST(KRSemanticVersionTest, AnyLengthHasAnAnswer) {
    // Two million digits overflow a version number and are refused, but are fine in the
    // pre-release part, which is not limited to the size of an integer.
    const std::string many(2'000'000, '1');
    EXPECT_EQ(again(many + ".0.0"), "none");
    EXPECT_EQ(again("1.0.0-" + many), "1.0.0-" + many);
    std::string parts = "1.0.0-a";
    // Half a million parts would exhaust the stack of a parser or a comparison that calls itself
    // for every part.
    for (int i = 0; i < 500'000; ++i) parts += ".a";
    EXPECT_EQ(again(parts), parts);
    EXPECT_EQ(again(parts + "."), "none");
    // When all shared parts are equal, the version with fewer parts comes first.
    EXPECT_LT(*KRSemanticVersion::parse(parts), *KRSemanticVersion::parse(parts + ".a"));
}

TEST(KRSemanticVersionTest, Precedence) {
    // Numbers are compared as numbers, so beta.2 comes before beta.11 and 2.1.1 before 2.1.10. A
    // numeric part comes before a word, and a release after its own pre-releases.
    const char* const ascending[] = {"1.0.0-alpha", "1.0.0-alpha.1", "1.0.0-alpha.beta",
                                     "1.0.0-beta",  "1.0.0-beta.2",  "1.0.0-beta.11",
                                     "1.0.0-rc.1",  "1.0.0",         "2.0.0",
                                     "2.1.0",       "2.1.1",         "2.1.10"};
    for (const auto& a : ascending)
        for (const auto& b : ascending) {
            auto left = *KRSemanticVersion::parse(a), right = *KRSemanticVersion::parse(b);
            // Both references point into the same array, so the order of their addresses is the
            // order of the list. Every pair is tried both ways, and each version with itself.
            EXPECT_EQ(left < right, &a < &b) << a << " and " << b;
            EXPECT_EQ(left == right, &a == &b) << a << " and " << b;
        }
}

TEST(KRSemanticVersionTest, BuildAndMetadataDontCountUnlessAskedFor) {
    const auto plain = "1.0.0+a"_version, other = "1.0.0+b"_version;
    EXPECT_EQ(plain, other);
    // Equal versions need equal hashes, or unordered containers would keep them as different keys.
    EXPECT_EQ(std::hash<KRSemanticVersion>()(plain), std::hash<KRSemanticVersion>()(other));
    EXPECT_FALSE(plain.isIdentical(other));
    // A build of 0 counts as unknown, so on either side it makes nothing earlier.
    const struct {
        int left, right;
        bool isEarlier;
    } builds[] = {{5, 7, true}, {7, 5, false}, {0, 7, false}, {7, 0, false}, {5, 5, false}};
    for (auto [left, right, isEarlier] : builds)
        EXPECT_EQ(plain.settingBuild(left).isEarlierBuild(other.settingBuild(right)), isEarlier)
            << left << ", " << right;
    // The version decides before the build does: 1.0.0 is earlier than 1.0.1 although 9 is greater
    // than 1.
    EXPECT_TRUE(plain.settingBuild(9).isEarlierBuild("1.0.1"_version.settingBuild(1)));
    EXPECT_EQ("1.2.3"_version.settingBuild(45).debugDescription(), "1.2.3+kr_build.45");
    // The build is written as metadata. It follows a "+" if there is none yet, and a "." after
    // existing metadata.
    EXPECT_EQ("1.2.3-beta+x"_version.settingBuild(45).debugDescription(), "1.2.3-beta+x.kr_build.45");
}

TEST(KRSemanticVersionTest, OfBundles) {
    platform::Bundle helper{"com.example.helper", {}, {}, {{"CFBundleShortVersionString", "3.4.0"}}, {}};
    // The whole entry has to be a number: "12a" gives 0, not 12, and the version itself stays
    // usable.
    const struct {
        const char* build;
        std::int64_t number;
    } cases[] = {{"1207", 1207}, {"12a", 0}, {"", 0}};
    for (const auto& [build, number] : cases) {
        helper.info["CFBundleVersion"] = build;
        EXPECT_TRUE(VersionedBundle(helper).semanticVersion()->isIdentical("3.4.0"_version.settingBuild(number)));
    }
    EXPECT_EQ(VersionedBundle(helper).semanticVersionIdentifier(), "com.example.helper");
    const VersionedBundle program(platform::Bundle::main()); // without a version, no step of an upgrade would run
    EXPECT_EQ(program.semanticVersionIdentifier(), "main");
    EXPECT_TRUE(program.semanticVersion());
    // Two numbers are not enough for parse, so the bundle has no version at all.
    helper.info["CFBundleShortVersionString"] = "3.4";
    EXPECT_FALSE(VersionedBundle(helper).semanticVersion());
}
