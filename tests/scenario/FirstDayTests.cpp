// The service and the networks around `application/main.cpp`, which tells the story.

#include "peer/ApiService.h"
#include "scenario/world/World.h"

#include "coding/Json.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

struct User {
    std::string email, password, id, vpnName, vpnPassword;
};
const User users[] = {{"ann@home.example", "ann's own password", "0F3C5A6E-0000-4000-8000-00000000000A", "vpn-ann",
                       "a password for VPN servers"},
                      {"ben@home.example", "ben's own password", "0F3C5A6E-0000-4000-8000-00000000000B", "vpn-ben",
                       "another password for VPN servers"}};

// `number` has to be a single digit: the text before it has 35 characters, and the digit completes
// the 36 of a UUID.
coding::Json location(int number, const char* countryCode, const char* country, const char* city, const char* host,
                      int load) {
    return {{"id", "0F3C5A6E-0000-4000-8000-00000000000" + std::to_string(number)},
            {"type", "generic"},
            {"regionCode", "EU"},
            {"region", "Europe"},
            {"countryCode", countryCode},
            {"country", country},
            {"location", city},
            {"connectionName", host},
            {"load", load},
            {"tags", coding::Json::array()}};
}

using Answers = std::map<std::string, std::string>;

/// What the service answers to each operation of the story.
Answers answersFor(const User& user) {
    // A key is the method, a space and the target, exactly as the handler in the test puts them
    // together. An empty value is a 200 with an empty body, while a missing key ends in a 404.
    return {
        {"POST /v1/auth/login",
         coding::textOf(coding::Json{{"token", peer::regularToken}, {"renewToken", peer::refreshToken}})},
        {"GET /v1/account/users/me",
         coding::textOf(coding::Json{{"id", user.id}, {"email", user.email}, {"allowPromotion", 1}})},
        {"GET /v1/account/users/" + user.id + "/services/credentials",
         coding::textOf(coding::Json{{"username", user.vpnName}, {"password", user.vpnPassword}})},
        {"GET /v1/identity/email",
         R"([{"id":"1","status":"active","newLeaksCount":0,"totalLeaks":0,"createdAt":"2026-01-01T00:00:00Z",)"
         R"("updatedAt":"2026-01-01T00:00:00Z","email":")" +
             user.email + R"("}])"},
        {"GET /v4/server/clusters/all",
         coding::textOf(coding::Json::array({location(1, "DE", "Allemagne", "Frankfurt", "de-fra.example", 80),
                                             location(2, "FR", "France", "Paris", "fr-par.example", 5),
                                             location(3, "DE", "Allemagne", "Berlin", "vpn.tellun.example", 20)}))},
        {"POST /v1/proposal/connection", ""},
        {"POST /vpnstats", ""},
    };
}

/// The files below `folder` that hold `text`.
std::string filesWith(const std::string& text, const std::filesystem::path& folder) {
    std::string found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        // Leaves out folders, and also sockets and pipes, which can't be read to an end like a
        // file.
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        // Reads the whole file as bytes, so that a text in a binary file or across lines is found
        // too.
        const std::string content((std::istreambuf_iterator<char>(file)), {});
        if (content.find(text) != content.npos) found += entry.path().string() + "\n";
    }
    return found;
}

} // namespace

// Runs the application twice on one World, so the second user meets whatever the first one left
// behind. The handler plays the service for both; `answers` selects whose replies it gives.
TEST(FirstDay, FromSigningInToSigningOut) {
    RIG_OR_SKIP();
    World world;
    std::filesystem::create_directories(world.root() / "etc/tellun");
    std::ofstream(world.root() / "etc/tellun/deployment.conf") << "valLorinDnsServers = 192.0.2.1\n";
    std::atomic<int> statistics = 0;
    const Answers answersForEach[] = {answersFor(users[0]), answersFor(users[1])};
    // Atomic because the handler may read it on another thread. It has to be set before the first
    // request, so the loop sets it before it starts the application.
    std::atomic<const Answers*> answers;
    world.serveApi([&](const peer::http::Request& request, const rig::Host& leftAt) {
        const std::string target = request.url.requestUri();
        if (target == "/v1/server/user") // the user's address, as the service sees it
            return peer::respond(200, coding::textOf(coding::Json{{"ip", "192.0.2.1"},
                                                                  {"secured", &leftAt == &world.serverHost},
                                                                  {"torrent", false},
                                                                  {"restricted", false}}));
        // Refuses the first, the third and so on with 503, before the table is asked. One report
        // for each user, repeated once after its refusal, makes the 4 that are expected at the
        // end.
        if (target == "/vpnstats" && ++statistics % 2 == 1) return peer::respond(503);
        const bool isSignedIn = request.headers.get("Authorization") == "Bearer " + std::string(peer::regularToken);
        if (target.starts_with("/v1/account/") && !isSignedIn) return peer::respond(401);
        const std::string_view body = request.body ? platform::textOf(*request.body) : "";
        // Both users' own passwords contain these words and their VPN passwords don't, so signing
        // in with the wrong kind fails.
        if (target == "/v1/auth/login" && !body.contains("own password")) return peer::respond(401);
        const auto answer = answers.load()->find(request.method + " " + target);
        return answer == answers.load()->end() ? peer::respond(404) : peer::respond(200, answer->second);
    });

    // One signs in after the other, on the same machine, and the VPN takes nobody else.
    for (const User& user : users) {
        // The distance from the start of the array is the user's index, 0 or 1.
        answers = &answersForEach[&user - users];
        auto sessions = world.server->sessionSettings.get();
        // Replaces the list rather than adding to it, so the first user's VPN account no longer
        // works in the second round.
        sessions.accounts = {{user.vpnName, user.vpnPassword}};
        world.server->sessionSettings.set(sessions);
        rig::Process application(world.client, APPLICATION, {user.email, user.password},
                                 {{"TELLUN_ROOT", world.root()}, {"LANGUAGE", "tlh:en"}}, world.root() / "output");
        ASSERT_EQ(application.wait(), 0) << user.email << ": " << application.output() << world.story();
    }
    EXPECT_EQ(statistics, 4);
    // Looks in the files below the root, the application's output included, for these five texts
    // in the clear. The id and the VPN name are unpacked only because a structured binding needs a
    // name for each field; they aren't searched for.
    for (const auto& [email, password, id, vpnName, vpnPassword] : users)
        for (const std::string& secret :
             {email, password, vpnPassword, std::string(peer::regularToken), std::string(peer::refreshToken)})
            EXPECT_EQ(filesWith(secret, world.root()), "") << secret;
}
