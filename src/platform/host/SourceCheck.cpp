/*
 * Switches the kernel's IPv4 source check from strict to loose and back. The old value goes into a
 * file before the setting changes, so a later process can restore it too; without that file there
 * is nothing to restore.
 */
#include "platform/host/SourceCheck.h"

#include <fstream>
#include <unistd.h>

namespace platform::host {

namespace fs = std::filesystem;

namespace {

// The stricter of this one and an interface's own is in force; "loose" counts as the strictest.
constexpr const char* folder = "/proc/sys/net/ipv4/conf";
constexpr const char* setting = "/proc/sys/net/ipv4/conf/all/rp_filter";
constexpr int strict = 1, loose = 2;

int read(const fs::path& path) {
    // Stays -1 when the file can't be opened.
    int value = -1;
    std::ifstream(path) >> value;
    return value;
}

bool isStrictAnywhere() {
    std::error_code error;
    for (fs::directory_iterator one(folder, error), end; one != end; one.increment(error))
        if (read(one->path() / "rp_filter") == strict) return true;
    return false;
}

Result<> write(const fs::path& path, int value) {
    std::ofstream file(path);
    if (!(file << value << std::flush)) return fail(lastPosixError("write " + path.string()));
    return {};
}

} // namespace

Result<> SourceCheck::loosen() {
    const int before = read(setting);
    // A second call finds the loose value and stops here, so it can't replace the kept original.
    if (before == loose || !isStrictAnywhere()) return {};
    if (auto kept = write(kept_, before); !kept) return kept;
    // In a container they often can't be written.
    if (auto loosened = write(setting, loose); !loosened)
        return fail("the tunnel needs \"sysctl net.ipv4.conf.all.rp_filter=2\"", loosened.error());
    return {};
}

Result<> SourceCheck::restore() {
    const int before = read(kept_);
    if (before < 0) return {};
    // Where loosening failed, the setting is still the old one and needs no write.
    if (read(setting) != before)
        if (auto written = write(setting, before); !written) return written;
    ::unlink(kept_.c_str());
    return {};
}

} // namespace platform::host
