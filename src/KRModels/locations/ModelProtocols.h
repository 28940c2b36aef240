#pragma once
// What records of several kinds have in common, and what can be asked of any of them.

#include "KRModels/locations/KRCluster.h"
#include "platform/TypeName.h"

#include <concepts>
#include <fmt/format.h>

namespace kestovane {

/// A location.
template <class T>
concept KRClusterProtocol = requires(const T& value) {
    { value.id } -> std::convertible_to<platform::Uuid>;
    { value.hostname } -> std::convertible_to<std::string>;
    { value.location } -> std::convertible_to<KRCluster::Location>;
};

/// A VPN server.
template <class T>
concept KRVPNServerProtocol = requires(const T& value) {
    { value.id } -> std::convertible_to<std::optional<platform::Uuid>>;
    { value.tunnelAddress } -> std::convertible_to<std::optional<std::string>>;
    { value.authenticatingServerAddress } -> std::convertible_to<std::optional<std::string>>;
};

/// Where the device's public address is, and how its traffic is treated.
template <class T>
concept KRVPNIP2GeoInfoProtocol = requires(const T& value) {
    { value.publicIPAddress() } -> std::convertible_to<std::string>;
    { value.isp } -> std::convertible_to<std::optional<std::string>>;
    { value.countryCode } -> std::convertible_to<std::optional<std::string>>;
    { value.country } -> std::convertible_to<std::optional<std::string>>;
    { value.city } -> std::convertible_to<std::optional<std::string>>;
    { value.isSecure() } -> std::convertible_to<bool>;
    { value.isRedirectedTorrentTraffic() } -> std::convertible_to<bool>;
    { value.isRestricted() } -> std::convertible_to<bool>;
};

/// A question that the API puts to the user.
template <class T>
concept KRAPIUsersFeedbackProtocol = requires(const T& value) {
    { value.id } -> std::convertible_to<std::string>;
    { value.delay } -> std::convertible_to<std::int64_t>;
    { value.source } -> std::convertible_to<std::optional<std::string>>;
    { value.status } -> std::convertible_to<std::optional<std::string>>;
    { value.postponeDate } -> std::convertible_to<std::optional<platform::Date>>;
};

// MARK: equality. `to` may be null, or of any type.

template <KRClusterProtocol T, class Other>
bool isEqual(const T& value, const Other* to) {
    if constexpr (KRClusterProtocol<Other>) return to && to->id == value.id;
    return false;
}
/// Two locations of this kind are compared as `==` does.
inline bool isEqual(const KRCluster& value, const KRCluster* to) { return to && *to == value; }
template <KRVPNServerProtocol T, class Other>
bool isEqual(const T& value, const Other* to) {
    if constexpr (KRVPNServerProtocol<Other>) return to && to->id == value.id;
    return false;
}
template <KRVPNIP2GeoInfoProtocol T, class Other>
bool isEqual(const T& value, const Other* to) {
    if constexpr (std::same_as<T, Other>) return to && *to == value;
    return false;
}

// MARK: descriptions

template <KRVPNServerProtocol T>
std::string description(const T& server) {
    return fmt::format(R"({}(tunnelAddress: "{}", authenticatingServerAddress: "{}"))",
                       platform::shortTypeName(typeid(T)), server.tunnelAddress.value_or("empty"),
                       server.authenticatingServerAddress.value_or("empty"));
}

template <KRVPNIP2GeoInfoProtocol T>
std::string description(const T& info) {
    auto answer = [](bool value) { return value ? "aha" : "nope"; };
    return fmt::format(R"({}(publicIPAddress: "{}", isp: "{}", countryCode: "{}", country: "{}", city: "{}", )"
                       R"(isSecure: {}, isRedirectedTorrentTraffic: {}, isRestricted: {}))",
                       platform::shortTypeName(typeid(T)), info.publicIPAddress(), info.isp.value_or("nil"),
                       info.countryCode.value_or("nil"), info.country.value_or("nil"), info.city.value_or("nil"),
                       answer(info.isSecure()), answer(info.isRedirectedTorrentTraffic()), answer(info.isRestricted()));
}

// MARK: questions

/// Whether torrent traffic leaves in another country than that of the connected location (null for none).
template <KRVPNIP2GeoInfoProtocol T>
bool trafficIsRedirected(const T& info, const KRCluster* forCluster) {
    return info.isSecure() && info.isRedirectedTorrentTraffic() && !info.countryCode.value_or("").empty() &&
           forCluster && forCluster->location.country.code != *info.countryCode;
}

template <KRAPIUsersFeedbackProtocol T>
bool shouldPostponeFeedback(const T& feedback, const platform::Clock& clock = platform::Clock::system()) {
    if (feedback.status != "pending") return true;
    return feedback.postponeDate && *feedback.postponeDate > clock.date();
}
template <KRAPIUsersFeedbackProtocol T>
bool shouldAskForRating(const T& feedback) {
    return feedback.status == "done";
}

} // namespace kestovane
