#pragma once

#include "coding/Record.h"

#include <string>

namespace kestovane {

/// Lets the application listen to the notification service.
struct KRAPINotificationAuthorization {
    std::string token;
    std::string apiKey;
    CODING_RECORD(KRAPINotificationAuthorization, token, apiKey)
};

} // namespace kestovane
