#pragma once

#include "engine/vpn-engine/crypto/Exchange.h"

#include <optional>

namespace peer {

/// The server's half of the agreement on a key: what it answers, and the key that both then have.
struct ExchangeAnswer {
    platform::Bytes curveKey;   // 32 bytes
    platform::Bytes ciphertext; // 1,088 bytes
    platform::SecretBytes key;
};
/// Nothing when the offer holds no proper keys.
std::optional<ExchangeAnswer> answerExchange(const engine::crypto::ExchangeKeys& offer);

} // namespace peer
