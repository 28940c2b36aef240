#include "platform/Machine.h"

#include <cstdio>
#include <fstream>
#include <mutex>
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

std::mutex mutex;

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
