/*
 * Checks how typed words become messages to the tunnel, and what a user reads when they don't.
 * Each case is a line that is split into words and given to parseAppCommand() with `input`, which
 * supplies what is not typed on the line, such as passwords. Good lines are compared by the JSON
 * of their message, bad ones by the start of the error text.
 */
#include "PacketTunnel_Tellun/program/AppCommands.h"

#include "coding/Json.h"

#include <gmock/gmock.h>
#include <sstream>

using namespace kestovane;

namespace {

// Splits at white space and knows no quotes. An empty line gives no words, which is the "no
// command" case.
std::vector<std::string> wordsOf(const std::string& line) {
    std::istringstream stream(line);
    return {std::istream_iterator<std::string>(stream), {}};
}

// Secrets and other input get different replies, so "s3cret" in a message shows that the password
// was asked for as a secret.
platform::Result<std::string> input(const std::string&, bool isSecret) { return isSecret ? "s3cret" : "{}"; }

TEST(AppCommandTest, MakesEveryMessageOfTypedWords) {
    // An optional word that is left out leaves its key out too: "route" gives an empty object, not
    // a null. A negative number is fine for update-blocker, while pause refuses one below.
    const std::pair<const char*, const char*> cases[] = {
        {"pause 300", R"({"pause":{"seconds":300}})"},
        {"resume", R"({"resume":{}})"},
        {"get-status", R"({"getStatus":{}})"},
        {"reconnect", R"({"reconnect":{}})"},
        {"get-session", R"({"getVpnSessionInfo":{}})"},
        {"complete-session", R"({"completeVpnSessionInfo":{}})"},
        {"route country-rotator", R"({"dareSettings":{"_0":{"dynamicIpUnit":"country-rotator"}}})"},
        {"route", R"({"dareSettings":{"_0":{}}})"},
        {"save-password", R"({"savePasswordRef":{"password":"s3cret"}})"},
        {"enable-blocker 12", R"({"enableWebContentBlocker":{"_0":12}})"},
        {"enable-blocker 12 192.0.2.5", R"({"enableWebContentBlocker":{"_0":12,"filterApiAddress":"192.0.2.5"}})"},
        {"update-blocker -1", R"({"updateWebContentBlockerCategories":{"_0":-1}})"},
        {"disable-blocker", R"({"disableWebContentBlocker":{}})"},
        {"save-blocker-account bob",
         R"({"saveWebContentBlockerCredentials":{"_0":{"username":"bob","password":"s3cret"}}})"},
    };
    for (const auto& [line, json] : cases) {
        auto message = parseAppCommand(wordsOf(line), input);
        ASSERT_TRUE(message) << line << ": " << message.error().text();
        EXPECT_EQ(coding::toJson(*message), json);
    }
}

TEST(AppCommandTest, SaysWhatItExpected) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "no command; expected one of: pause resume"},
        {"dance", "unknown command \"dance\"; expected one of: pause"},
        {"pause", "expected: pause SECONDS"},
        {"pause soon", "pause: \"soon\": expected a number of seconds"},
        {"pause -1", "pause: \"-1\": expected a number of seconds"},
        {"resume now", "expected: resume"},
        {"set-session", "set-session: "}, // the input above is no whole session
    };
    for (const auto& [line, expected] : cases) {
        auto message = parseAppCommand(wordsOf(line), input);
        ASSERT_FALSE(message) << line;
        // Comparing the start alone leaves the rest of the command list, and the parser's own
        // words after "set-session: ", free to change.
        EXPECT_THAT(message.error().text(), testing::StartsWith(expected));
    }
}

} // namespace
