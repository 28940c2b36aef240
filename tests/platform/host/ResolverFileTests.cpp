#include "platform/host/ResolverFile.h"

#include "TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/stat.h>

using platform::host::ResolverFile;
using platform::tunnel::DnsSettings;
namespace fs = std::filesystem;

namespace {

std::string read(const fs::path& path) {
    std::ostringstream content;
    content << std::ifstream(path).rdbuf();
    return content.str();
}

/// Kind, mode, target and content.
std::string describe(const fs::path& path) {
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
        const TemporaryFolder folder, kept;
        const fs::path path = folder.path() / "resolv.conf";
        make(path);
        const std::string before = describe(path);
        const std::string stub = read(folder.path() / "stub");
        for (const char* server : {"10.0.0.1", "10.0.0.2"}) {
            ASSERT_TRUE(ResolverFile(path, kept.path()).use(DnsSettings{{server}, {""}}));
            EXPECT_NE(read(path).find(server), std::string::npos);
        }
        EXPECT_EQ(read(folder.path() / "stub"), stub);
        ASSERT_TRUE(ResolverFile(path, kept.path()).restore()); // another process may do it
        EXPECT_EQ(describe(path), before);
        EXPECT_TRUE(fs::is_empty(kept.path()));
    }
}

TEST(ResolverFileTest, LeavesWhatSomebodyElseHasWrittenSince) {
    const TemporaryFolder folder, kept;
    const fs::path path = folder.path() / "resolv.conf";
    std::ofstream(path) << "nameserver 192.0.2.1\n";
    ResolverFile file(path, kept.path());
    ASSERT_TRUE(file.use(DnsSettings{{"10.0.0.1"}, {""}}));
    std::ofstream(path) << "nameserver 192.0.2.2\n";
    ASSERT_TRUE(file.restore());
    EXPECT_EQ(read(path), "nameserver 192.0.2.2\n");
}

} // namespace
