/*
 * Follows messages from a KRLogger through the shared KRDDLogProxy to a file and to a captured
 * console. A logger's own levels, or else the global defaults, decide where a message goes; the
 * proxy then applies its filter, and secrets are taken out before the text is written. Further
 * tests replace the filter under load and check the banner and the layout of lines.
 */
#include "KRLog/KRLogger.h"

#include "BundleUtils/BundleUtils.h"
#include "KRLog/KRDDLogProxy.h"
#include "KRLog/KRLogFiles.h"
#include "LogFixture.h"
#include "platform/Queue.h"

#include <thread>

using namespace kestovane;

class KRLoggerTest : public LogFixture {
protected:
    // Runs after the members below are built, so settings and proxy are made while the earlier
    // program is still the main one. The temporary root is already in place by then, set by the
    // base class.
    KRLoggerTest() { play("com.kestovane.vpn"); }
    // The default levels are global, so they are turned off again for the tests that follow.
    ~KRLoggerTest() override {
        setDefaultFileLogLevel(LogLevel::off);
        setDefaultConsoleLogLevel(LogLevel::off);
    }
    // Declared before the proxy, whose callback appends to it, and therefore destroyed after it.
    std::string console;
    const platform::Bundle settings = BundleUtils::framework("Settings");
    std::shared_ptr<KRDDLogProxy> proxy = std::make_shared<KRDDLogProxy>(
        frameworkLogFiles("group", settings), [this](LogFlag, const std::string& line) { console += line + "\n"; },
        clock);
};

TEST_F(KRLoggerTest, WritesWhatTheLevelsLetThrough) {
    KRLogger follower(settings, proxy), own(settings, proxy, LogLevel::off, LogLevel::error);
    int evaluated = 0;
    // Counts how often the text is built. It must stay at 0 as long as neither the file nor the
    // console takes the message.
    auto text = [&] { return "password=hunter" + std::to_string(++evaluated); };
    follower.error(text);
    own.warning(text);
    EXPECT_EQ(evaluated, 0);

    setDefaultFileLogLevel(LogLevel::info);
    follower.verbose(text);
    EXPECT_EQ(evaluated, 0);
    // The last part of the queue's name, worker, appears in the file's line but not on the
    // console.
    platform::Queue("com.kestovane.worker").sync([&] { follower.error(text); });
    own.error(text);
    follower.flush();
    EXPECT_EQ(contentOf(proxy->currentLogFilePath().value()),
              "2025-03-01 10:15:00.123 +0100 [Settings] [Error] [worker] > password=[REDACTED]\n");
    EXPECT_EQ(console, "[Settings] [Error] > password=[REDACTED]\n");
    EXPECT_EQ(proxy->currentLogFilePath(), folder.path() / "var/lib/tellun/groups/group/Library/Caches/Diagnostics/" /
                                               "Settings/Settings-2025-03-01.log");
}

static_assert(std::constructible_from<KRLogger, platform::Bundle, std::nullptr_t>, "null takes the filter away");

TEST_F(KRLoggerTest, FilterCanBeReplacedWhileOthersLog) {
    struct Filter : KRLogFilterProtocol {
        explicit Filter(bool passes) : passes(passes) {}
        const bool passes;
        void prepare(std::string_view) override {}
        bool shouldLog(std::string_view) override { return passes; }
    };
    const KRLogger logger(settings, proxy, LogLevel::off, LogLevel::error);
    std::atomic<bool> isOver = false;
    std::thread other([&] {
        while (!isOver) logger.error("while they change", {.async = false});
    });
    // The last round has i = 999, which is odd, so the filter left in place lets nothing through
    // and "kept back" is dropped.
    for (int i = 0; i < 1000; ++i) proxy->setLogFilter(std::make_shared<Filter>(i % 2 == 0));
    isOver = true;
    // The other thread appends to console, so it has to end before the string is touched here.
    other.join();
    console.clear();
    logger.error("kept back");
    proxy->setLogFilter(nullptr);
    logger.error("written");
    EXPECT_EQ(console, "[Settings] [Error] > written\n");
}

TEST_F(KRLoggerTest, BannerNamesTheProgramAndItsFile) {
    setDefaultFileLogLevel(LogLevel::all);
    KRLogger logger(platform::Bundle::main(), proxy);
    logger.flush();
    std::string file = proxy->currentLogFilePath().value();
    EXPECT_EQ(contentOf(file), "2025-03-01 10:15:00.123 +0100 [Info] > New logger:\n\tBundle: Program \n\tFile: " +
                                   file + "\n\tLevels: File: All. Console: Off\n");
}

TEST_F(KRLoggerTest, LinesShowWhatTheirOptionsAsk) {
    using Options = KRLoggingOptions;
    struct {
        Options options;
        CallSite site;
        const char* line;
    } cases[] = {
        {Options::none, {"a/File.cpp", "run()", 7}, "> text"},
        {Options::fileName | Options::functionName, {"a/File.cpp", "run()", 7}, "[File.cpp] run() > text"},
        {Options::fileName | Options::lineNumber, {"a/File.cpp", "run()", 7}, "[File.cpp:7] > text"},
        {Options::fileName | Options::lineNumber | Options::functionName, {"", "", 7}, "[7] > text"},
        {Options::fileName | Options::lineNumber, {"", "", 0}, "> text"},
    };
    const KRLogger logger(settings, proxy);
    for (const auto& c : cases) {
        const KRDDLogMessage message{{.text = "text", .site = c.site}, logger, ""};
        EXPECT_EQ(frameworkLine(message, c.options), c.line);
    }
}
