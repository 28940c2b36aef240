#pragma once

#include "KRModels/AppFoundation/KVTokens.h"

namespace kestovane {

/// Hands the user's session from one of the product's programs to another, or ends it there. The key makes the tokens
/// readable: the message itself is a secret.
struct TokensMessage {
    KVTokens tokens;
    std::optional<platform::Bytes> cryptKey;
    bool logout = false;
    CODING_RECORD(TokensMessage, tokens, cryptKey, logout)
};

} // namespace kestovane
