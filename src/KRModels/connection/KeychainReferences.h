#pragma once
// Secrets on their way from the application into the tunnel's keychain, and the persistent references that come
// back. A reference is absent when none could be obtained.

#include "coding/Record.h"
#include "platform/Bytes.h"

#include <optional>
#include <string>

namespace kestovane {

struct PasswordRefRequest {
    std::string password;
    CODING_RECORD(PasswordRefRequest, password)
};

struct PasswordRefResponse {
    std::optional<platform::Bytes> passwordRef;
    CODING_RECORD(PasswordRefResponse, passwordRef)
};

struct WebContentBlockerAccountRefRequest {
    std::string username;
    std::string password;
    CODING_RECORD(WebContentBlockerAccountRefRequest, username, password)
};

struct WebContentBlockerAccountRefResponse {
    std::optional<platform::Bytes> accountRef;
    CODING_RECORD(WebContentBlockerAccountRefResponse, accountRef)
};

} // namespace kestovane
