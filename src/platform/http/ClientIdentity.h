#pragma once

#include "platform/SecretBytes.h"

#include <string>

namespace platform::http {

/// What a client proves with who it is, as PEM text.
struct ClientIdentity {
    std::string certificates; // its own, then those that lead to a root
    SecretBytes privateKey;
};

} // namespace platform::http
