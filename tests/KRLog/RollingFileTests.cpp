/*
 * Writes numbered lines into a RollingFile and compares the files that result. A file is left for
 * a new one when it is full, a day old, gone or used by another log, and old files are removed
 * beyond three unless they are in use. Moving the virtual clock ages the files. A plain write() is
 * queued and needs flush() before reading; with false it is in the file on return.
 */
#include "KRLog/RollingFile.h"

#include "KRLog/LogWriter.h"
#include "LogFixture.h"

#include <future>
#include <gmock/gmock.h>

using namespace kestovane;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::EndsWith;
using testing::SizeIs;

class RollingFileTest : public LogFixture {
protected:
    // Four bytes hold two lines of one digit, as each takes a digit and a line break.
    RollingFile open() {
        return RollingFile({.directory = folder.path(), .postfix = "-a.log", .maximumFileSize = 4}, clock);
    }
    static std::vector<std::string> contents(const RollingFile& log) {
        std::vector<std::string> found;
        for (const auto& file : log.sortedFiles()) found.push_back(file.filename().native() + ": " + contentOf(file));
        return found;
    }
};

TEST_F(RollingFileTest, RollsBySizeAndAgeAndGoesOnAfterARestart) {
    for (const char* name : {"notes.log", "2020-01-01-000000-a.txt"}) std::ofstream(folder.path() / name) << "foreign";
    {
        RollingFile log = open();
        // Fills 1-2, 3-4 and 5-6 and starts a fourth file with 7. Three are kept, so the one with
        // 1 and 2 is gone.
        for (const char* line : {"1", "2", "3", "4", "5", "6", "7"}) log.write(line);
        log.flush();
        EXPECT_THAT(contents(log), ElementsAre("2025-03-01-101500-a 4.log: 7\n", "2025-03-01-101500-a 3.log: 5\n6\n",
                                               "2025-03-01-101500-a 2.log: 3\n4\n"));
    }
    clock.advance(23h);
    RollingFile log = open();
    log.write("8");
    log.flush();
    EXPECT_EQ(contents(log)[0], "2025-03-01-101500-a 4.log: 7\n8\n");
    log.write("9", false);
    clock.advance(24h);
    log.write("10", false);
    EXPECT_THAT(contents(log), ElementsAre("2025-03-03-091500-a.log: 10\n", "2025-03-02-091500-a.log: 9\n",
                                           "2025-03-01-101500-a 4.log: 7\n8\n"));
    EXPECT_EQ(contentOf(folder.path() / "notes.log") + contentOf(folder.path() / "2020-01-01-000000-a.txt"),
              "foreignforeign");
}

TEST_F(RollingFileTest, BeginsANewFileWhenItsOwnIsGoneOrAnothersIsInUse) {
    RollingFile log = open(), other = open();
    log.write("1", false);
    other.write("2", false);
    EXPECT_THAT(contents(log), ElementsAre("2025-03-01-101500-a 2.log: 2\n", "2025-03-01-101500-a.log: 1\n"));
    std::filesystem::remove(*log.currentFile());
    log.write("3", false);
    EXPECT_EQ(contentOf(*log.currentFile()), "3\n");
}

TEST_F(RollingFileTest, RemovesNoFileThatAnotherProgramWrites) {
    std::vector<RollingFile> programs;
    for (int i = 0; i < 5; ++i) programs.push_back(open());
    const auto writeAll = [&](const std::string& line) {
        for (RollingFile& program : programs) program.write(line, false);
    };
    writeAll("1");
    writeAll("2");
    EXPECT_THAT(contents(programs[0]), AllOf(SizeIs(5), Each(EndsWith(": 1\n2\n"))));
    writeAll("3"); // in new files, as these are full now: two of them stay
    EXPECT_THAT(contents(programs[0]), SizeIs(5 + 2));
}

TEST_F(RollingFileTest, AHungDiskHoldsNobodyUpForLong) {
    RollingFile log = open();
    std::promise<void> disk;
    // Blocks the writer's queue until the promise is kept. A shared future can be copied along
    // with the closure, which a plain one can't.
    logWriter().async([hung = disk.get_future().share()] { hung.wait(); });
    const auto begun = std::chrono::steady_clock::now();
    log.write("1", false);
    log.flush();
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 10s);
    // Lets the writer go on. The line whose wait was given up must still arrive, not be dropped.
    disk.set_value();
    log.flush();
    EXPECT_EQ(contentOf(*log.currentFile()), "1\n");
}
