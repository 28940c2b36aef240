#include "platform/Machine.h"

#include <atomic>
#include <cstdio>
#include <fstream>
#include <sys/utsname.h>

namespace platform {

std::string machineModel() {
    for (const char* file : {"/sys/class/dmi/id/product_name", "/proc/device-tree/model"}) {
        std::string name;
        std::getline(std::ifstream(file), name, '\n');
        if (name = name.c_str(); !name.empty()) return name; // some end in a zero byte
    }
    return "unknown";
}

namespace {

SystemVersion kernelVersion() {
    utsname system{};
    SystemVersion version;
    if (::uname(&system) == 0) std::sscanf(system.release, "%d.%d.%d", &version.major, &version.minor, &version.patch);
    return version;
}

std::atomic<SystemVersion>& version() {
    static std::atomic<SystemVersion> version = kernelVersion();
    return version;
}

} // namespace

SystemVersion SystemVersion::current() { return version(); }
void SystemVersion::setCurrent(SystemVersion other) { version() = other; }

} // namespace platform
