#pragma once

#include "coding/Enum.h"
#include "platform/Bytes.h"

#include <map>

namespace kestovane {

CODING_ENUM_NAMES(PersistedRequestType, connectionRating)

/// A request that could not be sent and is kept to be sent later. Its headers are those before authorization, so that
/// no token is stored.
struct KRPersistedRequest {
    std::string requestUrl;
    PersistedRequestType type = PersistedRequestType::connectionRating;
    std::optional<platform::Bytes> body;
    std::map<std::string, std::string> headers;
    std::string method;
    CODING_RECORD(KRPersistedRequest, requestUrl, type, body, headers, method)
};

} // namespace kestovane
