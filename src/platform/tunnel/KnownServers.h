#pragma once

#include <array>
#include <netinet/in.h>
#include <optional>
#include <string>

namespace platform::tunnel {

/// Decides where each attempt to connect goes, since the VPN's server may be in several places: where its name has just
/// begun to lead, else where it worked last, as names may also lead nowhere, or astray. After a failure the next place
/// has its turn, whatever name and service say by then. All this outlives the tunnel's process.
class KnownServers {
public:
    /// For an attempt that begins now; nothing when no place is known. `address`: where the name leads.
    std::optional<std::string> next(const std::optional<std::string>& address);
    /// The VPN works there.
    void didConnect();
    /// The last attempt says nothing about its place, which comes next again.
    void repeat() { isTried_ = false; }
    /// The self-healing service names this place. An attempt under way goes on there.
    void prefer(const std::string& address);

private:
    enum Place { named, proven, advised };
    void passTurn();

    std::array<in_addr_t, 3> places_{}; // 0: not known
    in_addr_t namedBefore_ = 0;
    std::size_t turn_ = named; // whose it is; an attempt under way may have gone on elsewhere
    in_addr_t current_ = 0;
    bool isTried_ = false; // noted before the attempt, which the process may not survive
};

} // namespace platform::tunnel
