#pragma once

#include "coding/Record.h"
#include "platform/Bytes.h"
#include "platform/Error.h"

#include <cstdint>
#include <optional>
#include <string>

namespace kestovane {

/// Every failure of the SDK, be it told by the API or found out here: `error.as<KVApiError>()`.
struct KVApiError {
    std::optional<std::string> error; // a code, "no_internet" for instance
    std::optional<std::int64_t> statusCode;
    std::optional<std::string> description;
    std::optional<platform::Bytes> data; // the answer's body
    std::optional<std::string> dataString;
    CODING_RECORD(KVApiError, error, statusCode, description, data, dataString)

    bool isUnauthorized() const { return statusCode == 401; }
    bool isTwoFactorAuthenticationError() const { return statusCode == 423; }
    bool isNoInternet() const { return error == "no_internet"; }

    static KVApiError unknown() { return {.error = "unknown"}; }
    static KVApiError noInternet() { return {.error = "no_internet", .description = "No internet connection"}; }
    static KVApiError internalServerError() {
        return {.error = "internal_server_error", .description = "Server Error"};
    }
    static KVApiError cancelled() { return {.error = "cancelled"}; }

    /// Its text tells the status at the most: the rest may hold what only the user should see.
    platform::Error asError(const std::vector<platform::Error>& causes = {}) const;
};

} // namespace kestovane
