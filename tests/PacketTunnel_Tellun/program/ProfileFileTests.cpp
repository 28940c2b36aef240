/*
 * Checks the way from a JSON profile on disk to an installed one. Written puts JSON into a file of
 * its own, ProfileFile::read() checks it, and install() returns a profile whose passwords have
 * moved to the keychain, with references in their place. The tests start from `good` and change
 * one thing at a time, so an error can come from that change alone.
 */
#include "PacketTunnel_Tellun/program/ProfileFile.h"

#include "KRModels/connection/VpnSettingsKey.h"
#include "TemporaryFolder.h"
#include "platform/store/Keychain.h"

#include <fstream>
#include <gmock/gmock.h>
#include <sys/stat.h>

using namespace kestovane;
using platform::Bytes;
using testing::HasSubstr;

namespace {

// `folder` must stay before `path`, which is made from it. The file goes when this object does.
struct Written {
    TemporaryFolder folder;
    std::filesystem::path path = folder.path() / "vpn.json";

    // The mode is 0600 by default because read() refuses a file that its group may read, as the
    // last check below shows.
    explicit Written(const coding::Json& profile, mode_t mode = 0600) {
        // The stream is a temporary, so it is flushed and closed at the end of this statement,
        // before anybody reads the file.
        std::ofstream(path) << profile.dump();
        ::chmod(path.c_str(), mode);
    }
    // Empty when the file is accepted, so a mistake that goes unnoticed fails the comparisons with
    // the expected text.
    std::string complaint() const {
        auto file = ProfileFile::read(path);
        return file ? "" : file.error().text();
    }
};

// Complete and valid. The two passwords differ, so that a mix-up of their references would show.
const coding::Json good = coding::Json::parse(R"({
    "username": "alice", "password": "s3cret",
    "providerConfiguration": {"server_hostname": "vpn.example", "server_timeout": 10, "worker_count": 2,
                              "tellun_control_transport": "quic"},
    "webContentBlockerAccount": {"username": "alice-filter", "password": "other"},
    "startOptions": {"is_wcb_enabled": true, "wcb_initial_categories": 12}})");

// Follows a persistent reference to the password. If nothing is found, the error's text is
// returned instead and shows up in the failed comparison.
std::string passwordBehind(const Bytes& reference) {
    auto items = platform::store::Keychain::standard()->find({.persistentReference = reference});
    return items ? std::string(platform::textOf(items->front().value)) : items.error().text();
}

TEST(ProfileFileTest, KeepsPasswordsInTheKeychain) {
    // The temporary Written removes its folder at the end of this statement, so install() below
    // has to work from what read() has already taken in.
    auto file = ProfileFile::read(Written(good).path);
    ASSERT_TRUE(file) << file.error().text();
    auto profile = file->install();
    ASSERT_TRUE(profile) << profile.error().text();
    // The profile has no name of its own in the file; it is called after server_hostname.
    EXPECT_EQ(profile->name, "vpn.example");
    EXPECT_EQ(profile->protocol.username, "alice");
    EXPECT_EQ(passwordBehind(*profile->protocol.passwordReference), "s3cret");
    const auto& configuration = *profile->protocol.providerConfiguration;
    EXPECT_EQ(configuration.at("server_timeout").number<int>(), 10);
    EXPECT_EQ(*configuration.at("tellun_control_transport").as<std::string>(), "quic");
    // The blocker's password comes from a section of its own, but its reference is put among the
    // provider's settings.
    EXPECT_EQ(passwordBehind(*configuration.at(VpnSettingsKey::webContentBlockerCredentialsRef).as<Bytes>()), "other");
    EXPECT_EQ(profile->startOptions->at("is_wcb_enabled"), platform::Property(true));
}

TEST(ProfileFileTest, TakesTheOptionsThatTheApplicationWrites) {
    // Of two numbers the first decides: "1,0" is on demand and "0,1" is not. One number alone will
    // do, and so will a longer form that begins with an identifier.
    const std::pair<const char*, bool> cases[] = {
        {"1,0", true}, {"0,1", false}, {"1", true}, {"6d1a3c1e-8f0b-4c53-9a55-0a5f7cdd4a1b,255,1", true}};
    for (const auto& [options, isOnDemand] : cases) {
        coding::Json profile = good;
        profile["providerConfiguration"]["vanto_options"] = options;
        const auto file = ProfileFile::read(Written(profile).path);
        ASSERT_TRUE(file) << file.error().text();
        EXPECT_EQ(file->isOnDemand(), isOnDemand) << options;
    }
}

TEST(ProfileFileTest, NamesAMistakeWithItsKeyItsValueAndWhatWasExpected) {
    struct Mistake {
        // In a merge patch null removes a key, other values replace it, and nested objects are
        // merged. So {"username": null} tests a missing key, and a patch to worker_count leaves
        // its neighbours alone.
        const char* patch; // a JSON merge patch
        const char* complaint;
    };
    // Besides single values there are rules between keys: the selfhealing settings belong
    // together, and so do the two start options. Removing the account is a mistake because
    // startOptions still asks for web content blocking. The count of 65 lies just above the limit
    // of 64.
    const Mistake mistakes[] = {
        {R"({"username": null})", "username: missing; expected a text"},
        {R"({"username": 5})", "username: 5; expected a text"},
        {R"({"usrname": "alice"})", "usrname: there is no such key; expected one of: username, password"},
        {R"({"password": 123456})", "password: its value is of another kind; expected a text"},
        {R"({"providerConfiguration": {"server_timeout": "ten"}})",
         "providerConfiguration.server_timeout: \"ten\"; expected a whole number above 0"},
        {R"({"providerConfiguration": {"worker_count": null}})", "providerConfiguration.worker_count: missing"},
        {R"({"providerConfiguration": {"worker_count": 65}})",
         "worker_count: 65; expected a whole number from 1 to 64"},
        {R"({"providerConfiguration": {"server_ip": "vpn.example"}})",
         "providerConfiguration.server_ip: \"vpn.example\"; expected an IPv4 address"},
        {R"({"providerConfiguration": {"tellun_control_transport": "QUIC"}})",
         "\"QUIC\"; expected one of \"tcp17000\" \"tcp443\" \"quic\""},
        {R"({"providerConfiguration": {"server_hostname": "https://vpn.example"}})",
         "server_hostname: \"https://vpn.example\"; expected a host name"},
        {R"({"providerConfiguration": {"tun_mtu": 0}})", "tun_mtu: 0; expected a whole number above 0"},
        {R"({"providerConfiguration": {"vanto_options": "yes"}})", "vanto_options: \"yes\"; expected two numbers"},
        {R"({"providerConfiguration": {"vanto_options": "1, 1"}})", "vanto_options: \"1, 1\"; expected two numbers"},
        {R"({"providerConfiguration": {"vanto_options": "3,0"}})", "vanto_options: \"3,0\"; expected two numbers"},
        {R"({"providerConfiguration": {"selfhealing_api_address": "192.0.2.40", "selfhealing_api_port": 51893}})",
         "providerConfiguration: expected selfhealing_api_address and selfhealing_api_hostname and selfhealing_api_"},
        {R"({"webContentBlockerAccount": {"password": ""}})", "webContentBlockerAccount.password: its value"},
        {R"({"startOptions": {"wcb_initial_categories": null}})", "startOptions: expected is_wcb_enabled and wcb_"},
        {R"({"webContentBlockerAccount": null})", "webContentBlockerAccount: missing; startOptions has web content"},
    };
    for (const auto& [patch, complaint] : mistakes) {
        // A fresh copy for each patch, or the mistakes would pile up and an earlier one might be
        // reported instead.
        coding::Json profile = good;
        profile.merge_patch(coding::Json::parse(patch));
        const Written file(profile);
        EXPECT_THAT(file.complaint(), testing::StartsWith(file.path.string() + ": "));
        EXPECT_THAT(file.complaint(), HasSubstr(complaint));
        // Other complaints quote the wrong value, as in "username: 5", but a password must not
        // appear in an error text. 123456 is the password in one of the patches.
        EXPECT_THAT(file.complaint(), testing::Not(HasSubstr("123456")));
    }
    EXPECT_THAT(Written(coding::Json::array()).complaint(), HasSubstr("expected an object"));
    // The content is valid here, so the mode is all there is to complain about.
    EXPECT_THAT(Written(good, 0640).complaint(), HasSubstr("chmod 600"));
}

} // namespace
