#pragma once

#include "engine/dns-filter/Filter.h"
#include "engine/vpn-client/SessionManager.h"
#include "engine/vpn-engine/Device.h"

namespace engine::vpn_client {

/// From the options' descriptor, or from their callback.
Result<vpn_engine::TunHandle> GetTunnelHandle(const TunnelOptions&, const TunData&);
/// From the callback.
Result<vpn_engine::TunHandle> NewTunnelHandle(const TunnelOptions&, const TunData&);

/// The client's data plane while it is connected. Safe from any thread.
class deviceManager {
public:
    Result<> Start(const Options&, const Session&, const vpn_engine::TunHandle&, const SecretBytes& key);
    void Stop();

    // Without a device these fail.
    Result<> UpdateConn(const std::string& address, const std::vector<std::uint32_t>& ports);
    Result<> UpdateEncryption(crypto::Algorithm, const SecretBytes& key);
    Result<> EnableDNSFilter(std::shared_ptr<dns_filter::Filter>);
    Result<> DisableDNSFilter();

    /// Sends a ping to the server over each connection. It learns a client's new address or key only from what the
    /// client sends: without this, a download would stand still until then.
    void Announce(const TunData&);

private:
    template <class F>
    Result<> withDevice(const F& use);

    std::mutex mux_;
    std::unique_ptr<vpn_engine::Device> device_;
};

} // namespace engine::vpn_client
