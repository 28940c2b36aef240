// The service and the networks around `application/main.cpp`, which tells the story.

#include "peer/ApiService.h"
#include "scenario/world/World.h"

#include "coding/Json.h"

#include <fstream>
#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

constexpr const char* email = "ann@home.example";
constexpr const char* password = "ann's own password";
constexpr const char* vpnPassword = "a password for VPN servers";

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

/// What the service answers to each operation of the story.
const std::map<std::string, std::string> answers = {
    {"POST /v1/auth/login",
     coding::textOf(coding::Json{{"token", peer::regularToken}, {"renewToken", peer::refreshToken}})},
    {"GET /v1/account/users/me",
     R"({"id":"0F3C5A6E-0000-4000-8000-00000000000A","email":"ann@home.example","allowPromotion":1})"},
    {"GET /v1/account/users/0F3C5A6E-0000-4000-8000-00000000000A/services/credentials",
     coding::textOf(coding::Json{{"username", "vpn-ann"}, {"password", vpnPassword}})},
    {"GET /v1/identity/email",
     R"([{"id":"1","status":"active","newLeaksCount":0,"totalLeaks":0,"createdAt":"2026-01-01T00:00:00Z",)"
     R"("updatedAt":"2026-01-01T00:00:00Z","email":"ann@home.example"}])"},
    {"GET /v4/server/clusters/all",
     coding::textOf(coding::Json::array({location(1, "DE", "Allemagne", "Frankfurt", "de-fra.example", 80),
                                         location(2, "FR", "France", "Paris", "fr-par.example", 5),
                                         location(3, "DE", "Allemagne", "Berlin", "vpn.tellun.example", 20)}))},
    {"POST /v1/proposal/connection", ""},
    {"POST /vpnstats", ""},
};

/// The files below `folder` that hold `text`.
std::string filesWith(const std::string& text, const std::filesystem::path& folder) {
    std::string found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (!entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string content((std::istreambuf_iterator<char>(file)), {});
        if (content.find(text) != content.npos) found += entry.path().string() + "\n";
    }
    return found;
}

} // namespace

TEST(FirstDay, FromSigningInToSigningOut) {
    RIG_OR_SKIP();
    World world;
    auto sessions = world.server->sessionSettings.get();
    sessions.accounts = {{"vpn-ann", vpnPassword}};
    world.server->sessionSettings.set(sessions);
    std::filesystem::create_directories(world.root() / "etc/tellun");
    std::ofstream(world.root() / "etc/tellun/deployment.conf") << "valLorinDnsServers = 192.0.2.1\n";
    std::atomic<int> statistics = 0;
    world.serveApi([&](const peer::http::Request& request, const rig::Host& leftAt) {
        const std::string target = request.url.requestUri();
        if (target == "/v1/server/user") // the user's address, as the service sees it
            return peer::respond(200, coding::textOf(coding::Json{{"ip", "192.0.2.1"},
                                                                  {"secured", &leftAt == &world.serverHost},
                                                                  {"torrent", false},
                                                                  {"restricted", false}}));
        if (target == "/vpnstats" && ++statistics == 1) return peer::respond(503);
        const bool isSignedIn = request.headers.get("Authorization") == "Bearer " + std::string(peer::regularToken);
        if (target.starts_with("/v1/account/") && !isSignedIn) return peer::respond(401);
        const auto answer = answers.find(request.method + " " + target);
        return answer == answers.end() ? peer::respond(404) : peer::respond(200, answer->second);
    });

    rig::Process application(world.client, APPLICATION, {email, password},
                             {{"TELLUN_ROOT", world.root()}, {"LANGUAGE", "tlh:en"}}, world.root() / "output");
    ASSERT_EQ(application.wait(), 0) << application.output() << world.story();
    EXPECT_EQ(statistics, 2);
    for (const std::string& secret : {std::string(email), std::string(password), std::string(vpnPassword),
                                      std::string(peer::regularToken), std::string(peer::refreshToken)})
        EXPECT_EQ(filesWith(secret, world.root()), "") << secret;
}
