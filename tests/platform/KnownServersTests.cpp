/*
 * Checks in which order KnownServers hands out addresses to try. Each call of next() is told what
 * the server's name resolves to now and gives the address for one attempt; didConnect(), repeat()
 * and prefer() then report how that attempt went or which other server was advised. The tests play
 * such histories and compare the attempts that follow.
 */
#include "platform/tunnel/KnownServers.h"

#include <functional>
#include <gtest/gtest.h>
#include <map>

using platform::tunnel::KnownServers;

namespace {

// What the addresses stand for.
const std::string first = "192.0.2.1", moved = "192.0.2.2", other = "192.0.2.3";

TEST(KnownServers, GivesEachPlaceItsTurnTheLikeliestFirst) {
    struct Case {
        const char* situation;
        std::function<void(KnownServers&)> past;
        std::optional<std::string> named;
        std::vector<std::string> attempts;
    };
    // didConnect() names no address: it counts for the attempt under way, which next() began.
    const auto connect = [](KnownServers& servers, const std::string& named) {
        servers.next(named);
        servers.didConnect();
    };
    const Case cases[] = {
        {"the first start", [](auto&) {}, first, {first, first}},
        {"its name leads nowhere yet", [](auto&) {}, {}, {"nowhere", "nowhere"}},
        {"its name is blocked", [](auto&) {}, "0.0.0.0", {"nowhere", "nowhere"}},
        {"its name leads nowhere any more", [&](auto& servers) { connect(servers, first); }, {}, {first, first}},
        {"it moved, or its name leads astray",
         [&](auto& servers) { connect(servers, first); },
         moved,
         {moved, first, moved}},
        {"its name has led astray for long",
         [&](auto& servers) {
             // With `first` known to work, naming `moved` gives `moved` and then `first`, as in
             // the case above. The last didConnect() thus counts for `first`, which leads from
             // then on.
             connect(servers, first);
             servers.next(moved);
             connect(servers, moved);
         },
         moved,
         {first, moved, first}},
        {"an attempt without a network",
         [&](auto& servers) {
             // repeat() takes the attempt back: `moved` is tried again, where without it the turn
             // would be that of `first`.
             connect(servers, first);
             servers.next(moved);
             servers.repeat();
         },
         moved,
         {moved, first}},
        {"another server works in its place",
         [&](auto& servers) {
             // After prefer() a connection counts for the advised server, so `other` comes before
             // the address that the name gives.
             servers.next(first);
             servers.prefer(other);
             servers.didConnect();
         },
         first,
         {other, first, other}},
        {"each attempt is told of another server, which is dead too",
         [&](auto& servers) {
             // Three rounds bring three new pieces of advice. The next attempt must still go to
             // `first`, not to the latest advice.
             for (const char* dead : {"192.0.2.11", "192.0.2.12", "192.0.2.13"}) {
                 servers.next(first);
                 servers.prefer(dead);
             }
         },
         first,
         {first}},
    };
    for (const Case& c : cases) {
        KnownServers servers;
        c.past(servers);
        std::vector<std::string> attempts;
        for (std::size_t i = 0; i < c.attempts.size(); ++i)
            attempts.push_back(servers.next(c.named).value_or("nowhere"));
        EXPECT_EQ(attempts, c.attempts) << c.situation;
    }
}

TEST(KnownServers, NeitherNameNorAdviceKeepsAnyPlaceFromItsTurn) {
    const std::vector<std::string> dead{"192.0.2.11", "192.0.2.12", "192.0.2.13"};
    for (const bool isNameAstray : {true, false}) {
        KnownServers servers;
        servers.next(first);
        servers.didConnect();
        if (isNameAstray) servers.prefer(other);
        std::map<std::string, int> attempts;
        // Three kinds of place compete for nine attempts: `first`, a second steady address and a
        // dead one that changes each time. A fair turn is 9 / 3 = 3 for both steady ones, whether
        // the dead addresses come from the name or from advice.
        for (std::size_t i = 0; i < 9; ++i) {
            ++attempts[*servers.next(isNameAstray ? dead[i % 3] : moved)];
            if (!isNameAstray) servers.prefer(dead[i % 3]);
        }
        EXPECT_GE(attempts[first], 3);
        EXPECT_GE(attempts[isNameAstray ? other : moved], 3);
    }
}

TEST(KnownServers, AnAddressThatItsNameHadLatelyIsNoNews) {
    KnownServers servers;
    // The name has had both addresses, so its return to `first` is not a move. The server that
    // connected last goes first, whereas an address new to the name would.
    for (const std::string& named : {first, moved}) servers.next(named);
    servers.prefer(other);
    servers.didConnect();
    EXPECT_EQ(servers.next(first), other);
}

} // namespace
