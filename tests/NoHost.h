/*
 * Hosts a tunnel provider in tests that need one but look at nothing on the machine: requests with
 * a completion are answered at once with success, and nothing is applied. The completion runs
 * inside the call itself, so a caller mustn't hold a lock that its completion takes.
 */
#pragma once

#include "platform/tunnel/PacketTunnelProvider.h"

#include <cstdlib>

/// A host that agrees to everything and does nothing.
struct NoHost : platform::tunnel::ProviderHost {
    std::optional<platform::tunnel::ProviderProtocol> protocolConfiguration() const override { return std::nullopt; }
    platform::tunnel::KnownServers& knownServers() override { return servers; }
    void setTunnelNetworkSettings(std::optional<platform::tunnel::NetworkSettings>,
                                  platform::tunnel::Completion completion) override {
        completion({});
    }
    void flushDnsCache(platform::tunnel::Completion completion) override { completion({}); }
    std::shared_ptr<platform::tunnel::UdpSession> createUDPSessionThroughTunnel(const std::string&,
                                                                                const std::string&) override {
        return nullptr;
    }
    void cancelTunnelWithError(const std::optional<platform::Error>&) override {}
    void stateDidChange(const platform::tunnel::TunnelState&) override {}
    // _Exit skips destructors and exit handlers, so static services aren't torn down while their
    // threads still run.
    [[noreturn]] void endProcess(const platform::Result<>& end) override { std::_Exit(end ? 0 : 1); }
    platform::tunnel::KnownServers servers;
};
