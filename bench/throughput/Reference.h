#pragma once

#include "Process.h"

/// A tunnel between both hosts by wireguard-go, whose program is at `program`. The client has 10.9.0.2 in it, the
/// server 10.9.0.1.
Processes startReference(const std::string& program, const rig::Host& client, const rig::Host& server);
