/*
 * Answers what machine this is from Linux's system files, read anew at each call, and holds the
 * kernel's version, read once at first use and replaceable after that, behind a mutex.
 */
#include "platform/Machine.h"

#include <cstdio>
#include <fstream>
#include <mutex>
#include <sys/utsname.h>

namespace platform {

namespace {

/// The first line that any of the files has.
std::string lineOf(std::initializer_list<const char*> files) {
    for (const char* file : files) {
        std::string line;
        std::getline(std::ifstream(file), line, '\n');
        // Going through `c_str` cuts the line at its first zero byte; a missing file leaves it
        // empty, so the next is tried.
        if (line = line.c_str(); !line.empty()) return line; // some end in a zero byte
    }
    return "";
}

} // namespace

std::string machineModel() {
    const std::string name = lineOf({"/sys/class/dmi/id/product_name", "/proc/device-tree/model"});
    return name.empty() ? "unknown" : name;
}

std::string machineSerialNumber() {
    return lineOf({"/sys/class/dmi/id/product_serial", "/proc/device-tree/serial-number"});
}

namespace {

SystemVersion kernelVersion() {
    utsname system{};
    SystemVersion version;
    // Parsing stops at the first mismatch: "6.1.0-13-amd64" gives 6, 1 and 0, while "6.5-rc1"
    // leaves the patch at 0.
    if (::uname(&system) == 0) std::sscanf(system.release, "%d.%d.%d", &version.major, &version.minor, &version.patch);
    return version;
}

std::mutex mutex;

// Call it with the mutex held, as the reference leads to the shared value itself.
SystemVersion& version() {
    static SystemVersion version = kernelVersion();
    return version;
}

} // namespace

SystemVersion SystemVersion::current() {
    std::lock_guard guard(mutex);
    return version();
}
void SystemVersion::setCurrent(SystemVersion other) {
    std::lock_guard guard(mutex);
    version() = other;
}

} // namespace platform
