#pragma once

#include "platform/Bytes.h"

#include <cstdint>
#include <optional>
#include <string>

namespace kestovane {

namespace NetUtils {
/// An address in network order, of 4 or 16 bytes; nothing when the text is none.
std::optional<platform::Bytes> parseIP(const std::string& string);
} // namespace NetUtils

/// An address with its netmask, and the network that the two give. Never changes once made.
class NetInfo {
public:
    /// Nothing when either text is no address, or the netmask is shorter than the address.
    static std::optional<NetInfo> from(std::optional<std::string> name, std::string ip, std::string netmask);
    /// From "10.8.0.2/16" or "fd00::2/64"; a length beyond the address's own stands for all of it.
    static std::optional<NetInfo> fromCIDR(const std::string& cidr);

    const std::optional<std::string>& name() const { return name_; }
    const std::string& ip() const { return ip_; }
    const std::string& netmask() const { return netmask_; }
    const platform::Bytes& ipBinary() const { return ipBinary_; }
    const platform::Bytes& netmaskBinary() const { return netmaskBinary_; }
    const platform::Bytes& network() const { return network_; }
    bool isIPv4() const { return ip_.find(':') == ip_.npos; }
    /// How many bits the netmask has, wherever they stand.
    std::size_t cidr() const;

    bool contains(const NetInfo& network) const;

private:
    NetInfo() = default;
    std::optional<std::string> name_;
    std::string ip_, netmask_;
    platform::Bytes ipBinary_, netmaskBinary_, network_;
};

} // namespace kestovane
