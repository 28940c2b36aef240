/*
 * Checks that a DiagLog opens the log files that fit the running program, writes each event as one
 * line, and can list and remove files another program wrote. A test first calls play() to become a
 * program and then makes its log, because the identifier and the direct flag decide which files
 * are opened. Lines pass through the shared logWriter() queue, so tests wait with finish() or
 * flushLogFiles() before they read. The clock stands still at 10:15:00.123, which lets whole lines
 * and file names be compared.
 */
#include "KRLog/DiagLog.h"

#include "KRLog/CrashReportLogger.h"
#include "KRLog/JsonString.h"
#include "KRLog/LogWriter.h"
#include "KRLog/VPNStatsLogger.h"
#include "LogFixture.h"
#include "platform/store/Preferences.h"

#include <algorithm>

using namespace kestovane;

class DiagLogTest : public LogFixture {
protected:
    std::shared_ptr<DiagLog> log() { return std::make_shared<DiagLog>(clock); }
    // An empty job returns from sync() after the jobs queued before it, so what was logged until
    // here has reached the files.
    static void finish() {
        logWriter().sync([] {});
    }
};

TEST_F(DiagLogTest, OpensTheKindsOfTheProgram) {
    const DiagLog::FileLog DiagLog::* all[] = {&DiagLog::applicationFileLog, &DiagLog::apiFileLog,
                                               &DiagLog::appAntivirusLog,    &DiagLog::googleAnalyticsFileLog,
                                               &DiagLog::restrictedFileLog,  &DiagLog::wireguardFileLog,
                                               &DiagLog::dnsProxyFileLog,    &DiagLog::debugFileLog,
                                               &DiagLog::eventsFileLog,      &DiagLog::tellunFileLog};
    const std::string container = "/var/lib/tellun/groups/KSTVN7E4NE.com.kestovane.vpn/logs";
    struct {
        const char* program;
        bool direct;
        const DiagLog::FileLog DiagLog::* log;
        // Appended to the temporary root as plain text. A direct tunnel logs below /Library; with
        // the flag off it uses the group container.
        std::string directory;
        // How many of the ten logs must be open: a packet tunnel has its own and no other, the
        // application has all ten.
        int open;
    } cases[] = {
        {"com.kestovane.vpn.PacketTunnel-Tellun", true, &DiagLog::tellunFileLog, "/Library/Kestovane/logs//tellun", 1},
        {"com.kestovane.vpn.PacketTunnel-Tellun", false, &DiagLog::tellunFileLog, container + "/tellun", 1},
        {"com.kestovane.vpn.PacketTunnel-WireGuard", true, &DiagLog::wireguardFileLog,
         "/Library/Kestovane/logs//wireguard", 1},
        {"com.kestovane.vpn.PacketTunnel-DNSProxy", true, &DiagLog::dnsProxyFileLog,
         "/Library/Kestovane/logs//dnsProxy", 1},
        {"com.kestovane.vpn", true, &DiagLog::eventsFileLog, container + "/events", 10},
    };
    for (const auto& c : cases) {
        play(c.program, c.direct);
        auto opened = log();
        ASSERT_TRUE((*opened).*c.log) << c.program;
        // native() compares the exact characters; comparing paths would treat // and / as equal.
        EXPECT_EQ(((*opened).*c.log)->directory().native(), folder.path().native() + c.directory);
        EXPECT_EQ(std::ranges::count_if(all, [&](auto member) { return bool((*opened).*member); }), c.open);
    }

    play("com.kestovane.vpn.Antivirus");
    EXPECT_FALSE(log()->applicationFileLog);
    const auto preferences = platform::store::Preferences::suite("KSTVN7E4NE.com.kestovane.vpn.direct");
    // Until this is set, the antivirus program has no application log. With av/updates/ the logs
    // go to av, the folder around it, so the trailing slash doesn't count as a level.
    ASSERT_TRUE(
        preferences->set("avSysEx_updateFolderPath", platform::Property((folder.path() / "av/updates/").native())));
    EXPECT_EQ(log()->applicationFileLog->directory(), folder.path() / "av");
}

TEST_F(DiagLogTest, WritesLinesOfTheKnownForm) {
    play("com.kestovane.vpn");
    auto log = this->log();
    const CallSite site{"/src/TunnelManager.cpp", "start()", 42};
    const std::string head = "2025-03-01 10:15:00.123 [TunnelManager:42] ";
    const platform::Error error("domain", 5, "x");

    log->logInfo("Connected", "udp", site);
    log->logWarning("Empty", "", site);
    // A value of () counts as no value and is left out, unlike the empty text above, which still
    // gives [with value: ].
    log->logParameter("Unit", "()", site);
    log->logError("Failed", error, site);
    log->logEvent("Both", DiagLogFlag::analytics, 7, error, site);
    // An error given as the value, with no second one, takes the error's place. In the next call
    // both are there: the second is written as the error and the first just as its text, y.
    log->logEvent("Value", DiagLogFlag::error, error, {}, site);
    log->logEvent("Two", DiagLogFlag::error, platform::Error("y"), error, site);
    log->logAppAction("Plain", {}, {"", ""});
    log->logRestrictedEvent("never");
    log->logTunnelEvent("No tunnel", DiagLogFlag::api, std::nullopt, site);
    log->flushLogFiles();
    EXPECT_EQ(contentOf(log->applicationLogUrl().value()),
              head + "Infoℹ️|Connected [with value: udp]|\n" + //
                  head + "Warning🤲|Empty [with value: ]|\n" + //
                  head + "Parameter⚙️|Unit|\n" +               //
                  head + "Error⛔️|Failed.Code: 5. Error: x|\n" + head +
                  "Analytics📊|Both.Code: 5. Error: x [with value: 7]|\n" + //
                  head + "Error⛔️|Value.Code: 5. Error: x|\n" + //
                  head + "Error⛔️|Two.Code: 5. Error: x [with value: y]|\n" +
                  "2025-03-01 10:15:00.123 App action🎬|Plain|\n" + //
                  head + "API📩|No tunnel|\n");
    EXPECT_FALSE(log->restrictedLogUrl());
}

TEST_F(DiagLogTest, TextsFromOutsideMakeNoLinesOfTheirOwn) {
    play("com.kestovane.vpn.PacketTunnel-Tellun");
    auto log = this->log();
    const CallSite site{"", ""};
    // Control characters become visible escapes, so a text can't begin a line that looks like
    // another event.
    log->logTellunEvent("address: 1\r\n2", DiagLogFlag::info, "a\nb", site);
    log->logTellunEvent("Failed", DiagLogFlag::error, platform::Error("domain", 5, "x\ny\x1b"), site);
    finish();
    EXPECT_EQ(contentOf(log->tellunLogUrl().value()),
              "2025-03-01 10:15:00.123 Infoℹ️|address: 1\\x0d\\x0a2 [with value: a\\x0ab]|\n"
              "2025-03-01 10:15:00.123 Error⛔️|Failed.Code: 5. Error: x\\x0ay\\x1b|\n");
}

TEST_F(DiagLogTest, ShowsReportsUntilTheApplicationSendsThem) {
    play("com.kestovane.vpn");
    auto log = this->log();
    // Reports go to the shared log, so it must be this test's before the report is made. It is
    // taken back afterwards, since the folder it writes to ends with the test.
    DiagLog::setShared(log);
    // The keys are out of order here and come out sorted and indented, a before b.
    const std::string response = R"({"b":1,"a":2})";
    CrashReport::log.error(
        platform::Error("refused"), {{"area", "login"}},
        {{"cause", platform::Error("expired")}, {"response", jsonString(platform::bytesOf(response))}});
    DiagLog::setShared(nullptr);
    log->flushLogFiles();
    const std::string line = contentOf(log->applicationLogUrl().value());
    EXPECT_TRUE(line.ends_with("Error⛔️|Report: refused [with value: #area=login cause=expired "
                               "response={\n  \"a\": 2,\n  \"b\": 1\n}]|\n"))
        << line;
}

TEST_F(DiagLogTest, TheApplicationRemovesTheTunnelsLogsToo) {
    play("com.kestovane.vpn.direct.PacketTunnel-Tellun");
    auto tunnel = log();
    tunnel->logTellunEvent("blocked domain");
    finish();
    play("com.kestovane.vpn.direct");
    auto application = log();
    application->logInfo("here");
    finish();
    EXPECT_EQ(application->tellunLogFilePaths().size(), 1);
    application->removeAllLogFiles();
    EXPECT_TRUE(application->tellunLogFilePaths().empty());
    EXPECT_TRUE(application->applicationLogFilePaths().empty());
}

TEST_F(DiagLogTest, StatisticsAreBareLines) {
    auto log = std::make_shared<VPNStatsLogger>(clock);
    log->log("{\"a\":1}");
    log->flushLogFiles();
    ASSERT_EQ(log->logFilePaths().size(), 1);
    EXPECT_EQ(log->logFilePaths()[0].filename(), "2025-03-01-101500-vpnStats.log");
    EXPECT_EQ(contentOf(log->logFilePaths()[0]), "{\"a\":1}\n");
}

// The lines that tell why a tunnel ended are the last ones before exit(), called on any thread.
TEST(DiagLogExitTest, LastLinesSurviveTheProcess) {
    // The child starts the program anew and runs this test from its beginning, so it inherits no
    // half-used lock or thread state from the parent.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    // Runs in the child too, before it logs. The parent reads after the child has ended and so
    // finds the child's lines alone.
    DiagLog::shared()->removeAllLogFiles();
    EXPECT_EXIT(
        {
            platform::Queue queue("worker");
            queue.sync([] {
                for (int i = 1; i <= 300; ++i) DiagLog::shared()->logTunnelEvent("line " + std::to_string(i));
                DiagLog::shared()->logInfo("not written in a tunnel");
                // Ends the process from inside the queue's job, while lines may still wait to be
                // written.
                std::exit(0);
            });
        },
        testing::ExitedWithCode(0), "");
    std::string lines;
    for (const auto& file : DiagLog::shared()->tellunLogFilePaths()) lines += contentOf(file);
    // Exactly 300 means that no tunnel line was lost and that the logInfo() text isn't among them.
    EXPECT_EQ(std::ranges::count(lines, '\n'), 300);
    EXPECT_TRUE(lines.ends_with("Infoℹ️|line 300|\n")) << lines.substr(lines.size() > 200 ? lines.size() - 200 : 0);
}
