/*
 * Collects the resolvers of a system below a temporary root, where etc/resolv.conf names either
 * local stubs or the server of a tunnel. Files stay from one step to the next, so the order of the
 * steps matters.
 */
#include "platform/network/SystemResolvers.h"

#include "TemporaryFolder.h"
#include "platform/network/ResolverOriginal.h"

#include <fstream>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

TEST(SystemResolversTest, AreFoundBehindLocalOnesAndTheTunnels) {
    const TemporaryFolder folder;
    auto write = [](const std::filesystem::path& file, const char* text) {
        std::filesystem::create_directories(file.parent_path());
        std::ofstream(file) << text;
    };
    EXPECT_THAT(platform::systemResolvers(folder.path()), IsEmpty());
    write(folder.path() / "etc/resolv.conf", "# stub\nnameserver 127.0.0.53\nnameserver ::1\noptions edns0\n");
    write(folder.path() / "run/systemd/resolve/resolv.conf",
          "nameserver 192.0.2.53\nnameserver fe80::1%lo\nnameserver 192.0.2.53\n");
    EXPECT_THAT(platform::systemResolvers(folder.path()), ElementsAre("192.0.2.53", "fe80::1%lo"));
    using Original = platform::ResolverOriginal;
    for (const auto& [kind, text] :
         {std::pair{Original::Kind::file, "nameserver 192.0.2.54\n"}, {Original::Kind::link, "../stub"}}) {
        // The comments carry what stood here before the tunnel: the text of a file, or the target
        // of a link. Seen from etc, ../stub is the stub file in the root, so both kinds lead to
        // 192.0.2.54.
        const std::string tunnels = Original{kind, text}.comments() + "nameserver 10.0.0.1\n";
        write(folder.path() / "etc/resolv.conf", tunnels.c_str());
        write(folder.path() / "stub", "nameserver 192.0.2.54\n");
        EXPECT_THAT(platform::systemResolvers(folder.path()), ElementsAre("192.0.2.54", "192.0.2.53", "fe80::1%lo"));
    }
    // The resolver behind the link has taken the tunnel's server for one of its own.
    write(folder.path() / "run/systemd/resolve/resolv.conf", "nameserver 10.0.0.1\nnameserver 192.0.2.53\n");
    EXPECT_THAT(platform::systemResolvers(folder.path()), ElementsAre("192.0.2.54", "192.0.2.53", "10.0.0.1"));
}
