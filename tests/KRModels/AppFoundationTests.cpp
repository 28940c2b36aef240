/*
 * Pins the exact results of the foundation helpers: names built from constants, notifications,
 * promises, strings and stored UUID lists. Related inputs stand in local tables that a loop runs
 * through, so a new case is often just another row. Tests about pauses and limits hand a
 * VirtualClock to the contexts, queues and promises they use, and advance it themselves instead of
 * sleeping. The notification tests register their observers or producers before they post.
 */
#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "KRModels/AppFoundation/NumberFormatters.h"
#include "KRModels/AppFoundation/PromiseHelpers.h"
#include "KRModels/AppFoundation/StringHelpers.h"
#include "KRModels/AppFoundation/UuidBridges.h"
#include "clock/VirtualClock.h"
#include "platform/SystemNotifications.h"

#include <gtest/gtest.h>
#include <set>

using namespace kestovane;
using namespace std::chrono_literals;
using platform::Error;
using platform::Result;

TEST(ConstantsTest, NamesOfProfiles) {
    using namespace Constants::VPN;
    // Prefix and whole name are separate choices: otherVpnKiller has the prefix "Manual OpenVPN"
    // but the name "OpenVPN (TCP)". An empty identifier means that bundleIdentifier returns an
    // empty text, without even the common beginning.
    const struct {
        Manager manager;
        std::string prefix, name, identifier;
    } cases[] = {
        {Manager::tellun, "Tellun", "Tellun", ".PacketTunnel-Tellun"},
        {Manager::openVpn, "OpenVPN", "OpenVPN (TCP)", ".PacketTunnel-OpenVPN"},
        {Manager::otherVpnKiller, "Manual OpenVPN", "OpenVPN (TCP)", ".PacketTunnel-OpenVPN"},
        {Manager::manualOpenVpn, "Manual OpenVPN", "Manual OpenVPN (TCP)", ".PacketTunnel-OpenVPN"},
        {Manager::manualIke, "Manual IKEv2", "Manual IKEv2", ""},
    };
    for (const auto& [manager, prefix, wholeName, identifier] : cases) {
        EXPECT_EQ(namePrefix(manager), "Kestovane. " + prefix);
        EXPECT_EQ(name(manager, KRVPNTransportLayer::tcp), "Kestovane. " + wholeName);
        // The + binds tighter than the ?:, so the common beginning belongs to the second branch
        // and is not put before an empty identifier.
        EXPECT_EQ(bundleIdentifier(manager), identifier.empty() ? "" : "com.kestovane.vpn.direct" + identifier);
    }
}

TEST(ConstantsTest, DomainSuffixesAreWhole) {
    const auto& suffixes = Constants::tldsConnectOnDemandConnection();
    EXPECT_EQ(suffixes.size(), 607u);
    // 607 entries with 573 different ones leave 34 repeats, so dropping duplicates from the list
    // would break the count above.
    EXPECT_EQ(std::set(suffixes.begin(), suffixes.end()).size(), 573u);
    EXPECT_EQ(suffixes.back(), ".বাংলা");
    EXPECT_EQ(Constants::DNSProxy::filterApiHost(), "filter.tellun.example");
}

TEST(NotificationNameTest, ReachesObserversUntilTheyAreRemoved) {
    // The log has two roles: it collects what arrives, and its address is the token under which
    // both observers are registered and later removed.
    std::string log;
    auto note = [&](const platform::Notification& n) { log += std::any_cast<std::string>(n.object); };
    Notification::observe(Notification::DARE::ipRotatorStatus, &log, note);
    Notification::observe(Notification::Network::networkGone, &log, note);
    // Posting by plain text reaches the observer registered through the constant, so the
    // constant's text is part of the contract.
    Notification::post("ipRotatorStatus", std::string("a"));
    // Removal is by name and token together: "b" is lost after this, while "c" still arrives under
    // the same token for the other name.
    Notification::remove(Notification::DARE::ipRotatorStatus, &log);
    Notification::post(Notification::DARE::ipRotatorStatus, std::string("b"));
    Notification::post(Notification::Network::networkGone, std::string("c"));
    Notification::remove(Notification::Network::networkGone, &log);
    EXPECT_EQ(log, "ac");
}

TEST(NotificationNameTest, SessionEventsAreToldApart) {
    platform::NotificationCenter workspace;
    auto active = sessionDidBecomeActiveProducer(workspace),
         launched = applicationDidFinishLaunchingProducer(workspace);
    workspace.post(platform::systemNotifications::sessionDidResignActive);
    // A timeout of zero asks without waiting. The resign event must not be taken for the opposite
    // one.
    EXPECT_FALSE(active.next(platform::Context().withTimeout(0s)));
    workspace.post(platform::systemNotifications::sessionDidBecomeActive);
    EXPECT_TRUE(active.next(platform::Context()));
    workspace.post(platform::systemNotifications::applicationDidFinishLaunching);
    EXPECT_TRUE(launched.next(platform::Context()));
    // The context has no deadline, so this returns because the producer has ended after its one
    // event; otherwise it would wait.
    EXPECT_FALSE(launched.next(platform::Context())); // ended
}

TEST(PromiseHelpersTest, RetriesWithPausesButNotWhenCancelled) {
    platform::VirtualClock clock;
    platform::Context context(clock);
    const Error broken("broken");
    // The first run is not counted in times: with 3 and no success there are 4 runs, with 0 there
    // is 1. Cancellation ends the work after the first run although 3 repeats are allowed.
    const struct {
        int times, succeedsAt, runs;
        const Error& error;
    } cases[] = {{3, 9, 4, broken}, {3, 3, 3, broken}, {0, 9, 1, broken}, {3, 9, 1, platform::ErrCanceled}};
    for (const auto& [times, succeedsAt, runs, error] : cases) {
        platform::Instant start = clock.now();
        int run = 0;
        platform::Task<int> task("retry", context, [&](const platform::Context& own) {
            return retry(own, times, 1s, [&]() -> Result<int> {
                if (++run == succeedsAt) return run;
                return platform::fail(error);
            });
        });
        // Virtual time moves on until the task is done, so the pauses cost no real time. The
        // checks on run come after this because the task writes to it.
        EXPECT_TRUE(clock.advanceUntil([&] { return task.isFinished(); }));
        EXPECT_EQ(task.wait().has_value(), run == succeedsAt);
        EXPECT_EQ(run, runs);
        // Pauses lie between runs, with none after the last: 4 runs take 3 s and a single run
        // takes 0 s.
        EXPECT_EQ(clock.now() - start, (runs - 1) * 1s);
    }
}

TEST(PromiseHelpersTest, TimesOutAndMapsErrors) {
    platform::VirtualClock clock;
    platform::Queue queue("test", clock);
    platform::Promise<int> slow(clock), failing(clock), cancelled(clock);
    auto limited = timeout(slow, queue, 5s);
    auto rename = [](const Error& error) { return platform::wrap("mapped", error); };
    // This policy maps "broken" but lets the cancellation through with its own text, as the last
    // two checks of this block show.
    auto mapped = mapError(failing, queue, CatchPolicy::allErrorsExceptCancellation, rename);
    auto passed = mapError(cancelled, queue, CatchPolicy::allErrorsExceptCancellation, rename);
    failing.reject(Error("broken"));
    cancelled.reject(platform::ErrCanceled);
    clock.advance(5s);
    EXPECT_TRUE(limited.wait().error().is(PromiseError::timeout));
    // The limit settles the promise that timeout returned and leaves the original one pending.
    EXPECT_FALSE(slow.isSettled());
    EXPECT_EQ(mapped.wait().error().text(), "mapped: broken");
    EXPECT_EQ(passed.wait().error().text(), platform::ErrCanceled.text());

    platform::NotificationCenter center;
    // The promise keeps the first post after the observation began; the second post does not
    // replace its value.
    auto next = Notification::observe(center, "name");
    center.post("name", 1);
    center.post("name", 2);
    EXPECT_EQ(std::any_cast<int>(next.wait()->object), 1);
}

TEST(StringHelpersTest, Tests) {
    const struct {
        bool (*test)(const std::string&);
        std::vector<std::string> yes, no;
    } cases[] = {
        {isIPv4, {"192.168.0.1"}, {"192.168.0.256", "1.2.3", "1.2.3.4 ", std::string("1.2.3.4\0", 8)}},
        {isIpAddress, {"::1", "2001:db8::1", "192.0.2.1"}, {"a.example", "", "fe80::1%eth0"}},
        {[](const std::string& s) { return containsControlCharacters(s); }, {"a\t", "\n", "a\u2028"}, {"ä b", ""}},
        {[](const std::string& s) { return isBlank(s); }, {"", " \t\u00a0"}, {"\n", " a"}},
    };
    for (const auto& [test, yes, no] : cases) {
        for (const auto& text : yes) EXPECT_TRUE(test(text)) << text;
        for (const auto& text : no) EXPECT_FALSE(test(text)) << text;
    }
}

TEST(StringHelpersTest, Transformations) {
    // Runs of spaces and tabs shrink to one space and vanish at the edges and after the line
    // break, but the line break itself stays.
    EXPECT_EQ(condensingWhitespaces("  one  \t two\n "), "one two\n");
    // Case, accents and character width are all folded: the half-width kana loses its voicing mark
    // and the full-width A becomes "a".
    EXPECT_EQ(normalized("ÉCOLE ｶﾞＡ"), "ecole カa");
    EXPECT_EQ(normalized("I", "tr_TR"), "ı");
    EXPECT_EQ(normalized("İstanbul", "tr"), "istanbul");
    // Lengths count visible characters, so the joined family emoji is one of the four in the
    // second piece and is never split.
    EXPECT_EQ(components("0123👩‍👩‍👧5678", 4),
              (std::vector<std::string>{"0123", "👩‍👩‍👧567", "8"}));
    EXPECT_EQ(components("", 4).size() + components("a", 0).size(), 0u);
    // "ü2" has two characters in three bytes, so three zeros are added, not two.
    EXPECT_EQ(leftPadding("ü2", 5, "0"), "000ü2");
    EXPECT_EQ(leftPadding("123456", 5, "0"), "123456");
    // Ranges count UTF-16 units: "a" takes 1 and the emoji 2, which makes 3. In the next check {1,
    // 2} is therefore the whole emoji.
    EXPECT_EQ(fullNSRange("a👩"), (TextRange{0, 3}));
    EXPECT_EQ(substring("a👩b", {1, 2}), "👩");
    // Position 1 plus length 2 ends at 3, past the two units of the text, and gives no result
    // instead of a shorter one.
    EXPECT_EQ(substring("ab", {1, 2}), std::nullopt);
    // The literal is split because "\xffc" would be read as one longer escape. The length 3 cuts
    // off the "c", and the invalid byte becomes U+FFFD.
    EXPECT_EQ(stringFrom("ab\xff"
                         "c",
                         3),
              "ab\ufffd");
    // -1.5 ms is cut toward zero. In the next check 1e17 s would be 1e20 ms, more than 64 bits
    // hold.
    EXPECT_EQ(toMilliseconds(-0.0015), -1);
    EXPECT_EQ(toMilliseconds(1e17), std::nullopt);
    EXPECT_EQ(formatted(percentsFormatter("de"), 1234.5), "1.235");
    // The same object comes back for the same language, so callers share one formatter.
    EXPECT_EQ(&percentsFormatter("de"), &percentsFormatter("de"));
}

TEST(UuidBridgeTest, ListsAreOneText) {
    std::vector values = {platform::Uuid::random(), platform::Uuid::random()};
    platform::Property stored = *DefaultsUUIDArrayBridge::save(values);
    EXPECT_EQ(DefaultsUUIDArrayBridge::load(stored), values);
    // A part that is no UUID is skipped and the others are kept. An empty text is an empty list,
    // whereas a value that is no text gives no list.
    EXPECT_EQ(DefaultsUUIDArrayBridge::load(values[0].text() + ",x," + values[1].text()), values);
    EXPECT_EQ(DefaultsUUIDArrayBridge::load(""), std::vector<platform::Uuid>());
    EXPECT_EQ(DefaultsUUIDArrayBridge::load(7), std::nullopt);
}
