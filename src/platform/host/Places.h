#pragma once

#include "platform/Bundle.h"

namespace platform::host {

/// What a tunnel uses of the machine, by name.
struct Places {
    std::string device = "tun%d"; // "%d": the first free number
    std::filesystem::path resolverFile = "/etc/resolv.conf";
    std::filesystem::path runFolder; // for what ends with the machine's run

    static Places ofTheSystem() { return {.runFolder = folders::runtime()}; }
    std::filesystem::path controlSocket() const { return runFolder / "control"; }
    std::filesystem::path lockFile() const { return runFolder / "tunnel.lock"; }
};

} // namespace platform::host
