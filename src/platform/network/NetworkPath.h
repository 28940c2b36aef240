#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

enum class InterfaceType { other, wifi, cellular, wiredEthernet, loopback };

/// "wifi": the name of the value.
std::string_view nameOf(InterfaceType);

/// How the machine reaches the internet beside any tunnel. Paths are equal when nothing of that has changed.
struct NetworkPath {
    enum class Status { satisfied, unsatisfied };
    struct Interface {
        std::string name;
        InterfaceType type = InterfaceType::other;
        std::vector<std::string> addresses;
        std::vector<std::string> routers; // to the internet
        std::uint32_t index = 0; // another one when it was made anew: sockets that were bound to it are dead then
        friend bool operator==(const Interface&, const Interface&) = default;
    };

    Status status = Status::unsatisfied;
    // The system has no such marks for its networks: always false.
    bool isExpensive = false;
    bool isConstrained = false;
    std::vector<Interface> availableInterfaces; // the first one is in use

    bool usesInterfaceType(InterfaceType type) const {
        return !availableInterfaces.empty() && availableInterfaces.front().type == type;
    }
    friend bool operator==(const NetworkPath&, const NetworkPath&) = default;
};

} // namespace platform
