#pragma once
// What the operating system does for an application with a VPN profile: it runs the tunnel and carries messages to it.

#include "KRVPNTellunShared/TellunTunnelMessage.h"
#include "coding/Json.h"
#include "platform/tunnel/ProviderProtocol.h"

/// The tunnel outlives the application.
namespace SystemVpn {

/// Returns as soon as the tunnel takes messages; it connects meanwhile. The profile stands in no file, and refers to
/// its password in the keychain.
platform::Result<> start(const platform::tunnel::ProviderProtocol& profile);
/// Returns once the tunnel is up.
platform::Result<> waitUntilConnected();
platform::Result<> stop();
bool isConnected();

/// The tunnel's answer, as it came; empty when it has none.
platform::Result<std::string> send(const kestovane::TellunTunnelMessage&);

template <class Answer>
platform::Result<Answer> ask(const kestovane::TellunTunnelMessage& message) {
    const auto answer = send(message);
    return answer ? coding::fromJson<Answer>(*answer) : platform::fail(answer.error());
}

} // namespace SystemVpn
