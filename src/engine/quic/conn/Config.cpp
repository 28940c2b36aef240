/*
 * Checks and completes the settings of a connection. `validateConfig` only looks at the versions,
 * and an empty list passes because `populateConfig` puts in the supported ones. `populateConfig`
 * works on its own copy, first filling in defaults and then applying limits.
 */
#include "engine/quic/conn/Config.h"

#include <fmt/format.h>

namespace engine::quic {

using namespace std::chrono_literals;

Result<> validateConfig(const Config& config) {
    for (Version version : config.Versions)
        if (!isSupported(version)) return fail(fmt::format("invalid QUIC version: {}", String(version)));
    return {};
}

Config populateConfig(Config config) {
    if (config.Versions.empty()) config.Versions.assign(supportedVersions.begin(), supportedVersions.end());

    // Zero stands for "not set", so a caller can't ask for zero itself.
    auto fill = [](auto& value, auto standard) {
        if (value == std::remove_reference_t<decltype(value)>{}) value = standard;
    };
    fill(config.HandshakeIdleTimeout, 5s);
    fill(config.MaxIdleTimeout, 30s);
    fill(config.InitialStreamReceiveWindow, 512u << 10);
    fill(config.MaxStreamReceiveWindow, 6u << 20);
    fill(config.InitialConnectionReceiveWindow, 768u << 10);
    fill(config.MaxConnectionReceiveWindow, 15u << 20);
    fill(config.MaxIncomingStreams, 100);
    fill(config.MaxIncomingUniStreams, 100);
    fill(config.InitialPacketSize, 1280);

    constexpr auto largestWindow = static_cast<std::uint64_t>(maxByteCount);
    config.MaxStreamReceiveWindow = std::min(config.MaxStreamReceiveWindow, largestWindow);
    config.MaxConnectionReceiveWindow = std::min(config.MaxConnectionReceiveWindow, largestWindow);
    // Must follow the filling: -1 is not zero, so it survives `fill` and becomes 0 here, which
    // allows no streams. Clamped first, it would become 0 and then 100.
    config.MaxIncomingStreams = std::clamp<std::int64_t>(config.MaxIncomingStreams, 0, maxStreamCount);
    config.MaxIncomingUniStreams = std::clamp<std::int64_t>(config.MaxIncomingUniStreams, 0, maxStreamCount);
    config.InitialPacketSize =
        std::clamp<std::uint16_t>(config.InitialPacketSize, minMaxUDPPayloadSize, maxPacketBufferSize);
    return config;
}

} // namespace engine::quic
