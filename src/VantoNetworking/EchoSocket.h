#pragma once
// What every pinger does with its socket.

#include "platform/Bytes.h"
#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <functional>
#include <netinet/in.h>
#include <optional>
#include <string>

namespace kestovane::VantoNetworking {

/// Of a pinger's requests; 65535 never is one.
std::uint16_t randomIdentifier();

struct EchoSocketOptions {
    std::optional<std::string> interface; // a name that no interface has binds to none
    std::optional<std::int64_t> timeToLive{};
    std::optional<bool> dontFragment{}; // the system's way when absent
};

// They fail with a PingError.
platform::Result<platform::Descriptor> openEchoSocket(const EchoSocketOptions& options);
platform::Result<> sendEcho(const platform::Descriptor& socket, const sockaddr_in& address, platform::ByteView request);

/// Hands over each packet that has come in, until there are no more or `handle` has closed the socket.
void receiveEchoes(const platform::Descriptor& socket, const std::function<void(platform::ByteView)>& handle);

} // namespace kestovane::VantoNetworking
