#pragma once

#include "KRModels/connection/TunnelProviderMessage.h"

namespace kestovane {

namespace command {

struct SaveCredentials {
    WebContentBlockerAccountRefRequest account;
    CODING_CASE_KEYS(SaveCredentials, "saveCredentials", (account, "_0"))
};

} // namespace command

/// What the application can ask of a tunnel that only filters names.
using DNSProxyTunnelProviderMessage = std::variant<command::SaveCredentials, command::UpdateWebContentBlockerCategories,
                                                   command::DisableWebContentBlocker>;

} // namespace kestovane
