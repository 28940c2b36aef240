#pragma once

#include "platform/tunnel/PacketTunnelProvider.h"

namespace kestovane {

/// The text of one of the system's reasons for a stop.
std::string stopReasonText(int reason);

/// Logs each call of the system; what it does is up to the derived class, completions included.
class KRPacketTunnelProvider : public platform::tunnel::PacketTunnelProvider {
public:
    using PacketTunnelProvider::PacketTunnelProvider;

    void startTunnel(const std::optional<platform::tunnel::StartOptions>& options,
                     platform::tunnel::Completion completionHandler) override;
    void stopTunnel(int reason, std::function<void()> completionHandler) override;
    void handleAppMessage(const platform::Bytes& message,
                          std::function<void(std::optional<platform::Bytes>)> completionHandler) override;
    void sleep(std::function<void()> completionHandler) override;
    void wake() override;
    void cancelTunnelWithError(const std::optional<platform::Error>& error) override;
};

} // namespace kestovane
