#pragma once

#include "coding/Record.h"

#include <optional>
#include <string>

namespace kestovane {

/// Where the device's public address is, and how its traffic is treated.
struct KRIP2GeoInfo {
    std::string ip;
    std::optional<std::string> isp;
    std::optional<std::string> countryCode;
    std::optional<std::string> country;
    std::optional<std::string> region;
    std::optional<std::string> city;
    bool secured = false;
    bool torrent = false;    // torrent traffic is redirected
    bool restricted = false; // in a restricted region
    CODING_RECORD(KRIP2GeoInfo, ip, isp, countryCode, country, region, city, secured, torrent, restricted)

    const std::string& publicIPAddress() const { return ip; }
    bool isSecure() const { return secured; }
    bool isRedirectedTorrentTraffic() const { return torrent; }
    bool isRestricted() const { return restricted; }
};

} // namespace kestovane
