/*
 * Tests how a resolver file is taken over for the tunnel's DNS servers and given back. `use`
 * writes the servers, `reclaim` takes the file over again after others have changed it, and
 * `restore` brings back what counts as the original. The tests play the other programs: they write
 * slowly, append, delete, or keep the file open, and then compare the file with what it was.
 */
#include "platform/host/ResolverFile.h"

#include "TemporaryFolder.h"
#include "platform/Task.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/stat.h>

using platform::host::ResolverFile;
using platform::tunnel::DnsSettings;
namespace fs = std::filesystem;

namespace {

// A path that can't be opened reads as "", so the cases without a stub can be compared in the same
// way.
std::string read(const fs::path& path) {
    std::ostringstream content;
    content << std::ifstream(path).rdbuf();
    return content.str();
}

/// Kind, mode, target and content.
std::string describe(const fs::path& path) {
    // Not stat: a link has to be told from a file with the same content, which `read` gets by
    // following it.
    struct stat state{};
    if (::lstat(path.c_str(), &state) != 0) return "absent";
    const std::string target = S_ISLNK(state.st_mode) ? fs::read_symlink(path).string() : "";
    return std::to_string(state.st_mode) + " " + target + " " + read(path);
}

TEST(ResolverFileTest, BringsBackWhateverStoodThere) {
    const std::pair<const char*, void (*)(const fs::path&)> originals[] = {
        {"a file",
         [](const fs::path& path) {
             std::ofstream(path) << "nameserver 192.0.2.1\noptions rotate";
             ::chmod(path.c_str(), 0640);
         }},
        {"a link",
         [](const fs::path& path) {
             std::ofstream(path.parent_path() / "stub") << "nameserver 127.0.0.53\n";
             fs::create_symlink("stub", path);
         }},
        {"nothing", [](const fs::path&) {}},
    };
    for (const auto& [name, make] : originals) {
        SCOPED_TRACE(name);
        const TemporaryFolder folder;
        const fs::path path = folder.path() / "resolv.conf";
        make(path);
        const std::string before = describe(path);
        const std::string stub = read(folder.path() / "stub");
        // Twice, because the second call finds the first one's content and must not take that for
        // the original.
        for (const char* server : {"10.0.0.1", "10.0.0.2"}) {
            ASSERT_TRUE(ResolverFile(path).use(DnsSettings{{server}, {""}}));
            EXPECT_NE(read(path).find(server), std::string::npos);
        }
        // Writing through the link would have changed the file that it points to.
        EXPECT_EQ(read(folder.path() / "stub"), stub);
        ASSERT_TRUE(ResolverFile(path).restore()); // another process may do it
        EXPECT_EQ(describe(path), before);
    }
}

TEST(ResolverFileTest, TakesWhatOthersHaveWrittenForTheOriginal) {
    const TemporaryFolder folder;
    const fs::path path = folder.path() / "resolv.conf";
    std::ofstream(path) << "nameserver 192.0.2.1\n";
    ResolverFile file(path);
    ASSERT_TRUE(file.use(DnsSettings{{"10.0.0.1"}, {""}}));
    // Whatever the moment: a writer empties the file first, and may take its time.
    std::string last;
    platform::Task<> writer("writer", [&](const platform::Context&) {
        for (int i = 2; i < 100; ++i) {
            last = "nameserver 192.0.2." + std::to_string(i) + "\noptions rotate\n";
            std::ofstream stream(path);
            std::this_thread::sleep_for(std::chrono::microseconds(100 * (i % 7)));
            stream << last.substr(0, 20) << std::flush << last.substr(20);
        }
    });
    while (!writer.isFinished()) ASSERT_TRUE(file.reclaim());
    while (!*file.reclaim()) continue;
    EXPECT_NE(read(path).find("\nnameserver 10.0.0.1\n"), std::string::npos) << read(path);

    std::ofstream(path, std::ios::app) << "nameserver 192.0.2.200\n"; // to the tunnel's content
    ASSERT_TRUE(file.reclaim());
    fs::remove(path);
    while (!*file.reclaim()) continue;
    ASSERT_TRUE(file.restore());
    EXPECT_EQ(read(path), last);
    ASSERT_TRUE(file.use(DnsSettings{{"10.0.0.1"}, {""}}));
    // Nobody reclaims the file after this, so `restore` itself has to notice the newer content and
    // leave it.
    std::ofstream(path) << "nameserver 192.0.2.2\n";
    ASSERT_TRUE(file.restore());
    EXPECT_EQ(read(path), "nameserver 192.0.2.2\n");
}

TEST(ResolverFileTest, WaitsForWritersAndNotForReaders) {
    const TemporaryFolder folder;
    const fs::path path = folder.path() / "resolv.conf";
    const std::string before = "nameserver 192.0.2.1\n";
    std::ofstream(path) << before;
    ResolverFile file(path);
    const std::ifstream reader(path); // a forgotten "tail -f"
    ASSERT_TRUE(file.use(DnsSettings{{"10.0.0.1"}, {""}}));
    EXPECT_NE(read(path).find("\nnameserver 10.0.0.1\n"), std::string::npos) << read(path);
    {
        // Being open for writing is enough, though nothing is written; the refused call must leave
        // things so that the next one succeeds.
        const std::ofstream writer(path, std::ios::app);
        EXPECT_FALSE(file.restore());
    }
    ASSERT_TRUE(file.restore());
    EXPECT_EQ(read(path), before);
}

} // namespace
