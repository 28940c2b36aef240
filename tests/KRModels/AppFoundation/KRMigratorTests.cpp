/*
 * Checks which upgrade steps KRMigrator runs, over several runs of one application. Each run is a
 * list of calls in a process of its own, and what was done is remembered from one run to the next.
 * The runs in the test therefore build on each other and cannot be reordered or left out. A step
 * runs once the program has reached its version, and again after a failure, but not after it
 * succeeded.
 */
#include "KRModels/AppFoundation/KRMigrator.h"

#include "OnDisk.h"
#include "platform/store/Preferences.h"

#include <gtest/gtest.h>

using namespace kestovane;

namespace {

// A program as the migrator sees it: a name under which its progress is kept apart from that of
// others, and a version. The build is the same for all of them.
struct Program : KRSemanticVersionable {
    std::string name, version;
    Program(std::string name, std::string version) : name(std::move(name)), version(std::move(version)) {}
    std::string semanticVersionIdentifier() const override { return name; }
    std::optional<std::string> versionString() const override { return version; }
    std::optional<std::string> buildString() const override { return "100"; }
};

enum class Step { runs, fails, isLeftOut };
using enum Step;

struct Call {
    Program program;
    const char* to;
    Step expected;
};

/// One run of the application. The place of the first call that went otherwise than expected, from 1; 0 for none.
int run(const std::vector<Call>& calls) {
    // The calls are judged inside the other process and only a number comes back, since a failed
    // EXPECT over there would not count in this one.
    return inAnotherProcess([&] {
        for (std::size_t i = 0; i < calls.size(); ++i) {
            bool hasRun = false;
            auto done = KRMigrator::migrate(calls[i].program, *KRSemanticVersion::parse(calls[i].to),
                                            [&]() -> platform::Result<> {
                                                hasRun = true;
                                                if (calls[i].expected == fails) return platform::fail("no");
                                                return {};
                                            });
            // Two things must fit. The step ran unless it was to be left out, and the result is a
            // success unless the step was to fail. A step left out has to report success too.
            if (hasRun != (calls[i].expected != isLeftOut) || done.has_value() != (calls[i].expected != fails))
                return static_cast<int>(i) + 1;
        }
        return 0;
    });
}

} // namespace

TEST(KRMigrator, RunsEveryStepOnceWhateverCameBefore) {
    // "?" is no version, so nothing can be due for the last program, and its step is left out
    // without an error.
    const Program app("main", "5.2.0"), extension("extension", "5.2.0"), broken("broken", "?");
    EXPECT_EQ(run({
                  {broken, "2.0.0", isLeftOut},
                  {app, "6.0.0", isLeftOut}, // not there yet; cancels nothing
                  {app, "4.0.0", fails},
                  {app, "4.0.0", runs},
                  {app, "4.0.0", isLeftOut},
                  {app, "5.0.0", fails},
                  {extension, "5.2.0", runs}, // which is its build 100 too
                  {extension, "5.2.0", isLeftOut},
              }),
              0);
    // The failed step to 5.0.0 is tried again in the next run. 3.0.0 lies below what is done by
    // then, and 6.0.0 is still above the program's 5.2.0.
    EXPECT_EQ(run({{app, "5.0.0", runs}, {app, "3.0.0", isLeftOut}, {app, "6.0.0", isLeftOut}}), 0);
    EXPECT_EQ(run({{{"main", "6.0.0"}, "6.0.0", runs}, {{"main", "6.0.0"}, "6.0.0", isLeftOut}}), 0);
    // One that asks for the first time begins where the application was before this run.
    EXPECT_EQ(run({{{"late", "6.1.0"}, "6.0.0", isLeftOut}, {{"late", "6.1.0"}, "6.1.0", runs}}), 0);
}
