#pragma once

#include <optional>
#include <string>
#include <vector>

namespace kestovane {

/// Which physical network lies under the tunnel: the interface with its addresses, and the router. Tells a change
/// of network from a mere update of its path.
struct NetworkFingerprint {
    struct Host {
        Host(std::string interfaceName, std::vector<std::string> addresses);

        std::string interfaceName;
        std::vector<std::string> addresses; // in ascending order of their text

        friend bool operator==(const Host&, const Host&) = default;
    };

    struct Gateway {
        /// A keyed hash that names the router's hardware; comparable within this process only.
        struct Resolved {
            std::string hash;
            friend bool operator==(const Resolved&, const Resolved&) = default;
        };
        using Identity = std::optional<Resolved>;
        static constexpr std::nullopt_t unresolved = std::nullopt;

        std::string address;
        Identity identity;

        /// An unresolved identity may be any router at the address.
        bool isSameRouter(const Gateway& other) const;

        friend bool operator==(const Gateway&, const Gateway&) = default;
    };

    Host host;
    Gateway gateway;

    /// Looser than equality: see `isSameRouter`.
    bool isSameNetwork(const NetworkFingerprint& other) const;

    /// "en0 192.168.1.20,fe80::1c2b via 192.168.1.1 (router unresolved)"
    std::string description() const;

    friend bool operator==(const NetworkFingerprint&, const NetworkFingerprint&) = default;
};

} // namespace kestovane
