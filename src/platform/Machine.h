#pragma once
// What kind of machine this is and what it runs.

#include <string>

namespace platform {

/// The model's name as its maker gives it; "unknown" when the machine does not tell.
std::string machineModel();

/// "" when it can't be read, as by ordinary users.
std::string machineSerialNumber();

struct SystemVersion {
    int major = 0;
    int minor = 0;
    int patch = 0;
    friend auto operator<=>(const SystemVersion&, const SystemVersion&) = default;

    /// Of the running operating system.
    static SystemVersion current();
    /// For tests.
    static void setCurrent(SystemVersion);
};

} // namespace platform
