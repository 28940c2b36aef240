#pragma once

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <functional>
#include <string>

namespace engine::utils {

/// A descriptor of the tunnel interface that the engine owns. Usually the host has opened and configured the
/// interface and passes its descriptor, which is duplicated: closing one leaves the other open. With a
/// `hostDescriptor` of 0 or less, an interface is made, with this MTU (none when 0 or less) and this IPv4 address
/// with its prefix length (none when empty). Only a name like "utun7" is kept; otherwise the system picks the
/// number.
platform::Result<platform::Descriptor> SetupTUN(int hostDescriptor, const std::string& name, const std::string& cidr,
                                                int mtu);

/// Prepares a data-plane socket before it connects. The host's callback gets it first, to keep it out of the
/// tunnel: false when that failed. Whatever fails here is logged, and the socket can be used all the same.
bool TuneConnFD(int descriptor, const std::function<bool(int)>& callback);

} // namespace engine::utils
