#pragma once
// What the application can ask of any of the product's tunnels, as JSON: {"enableWebContentBlocker":{"_0":12}}. A
// tunnel's own set of commands is made of the same cases, and adds its own.

#include "KRModels/connection/KeychainReferences.h"
#include "coding/Enum.h"

#include <variant>

namespace kestovane {

namespace command {

struct GetAuthStatus {
    CODING_CASE(GetAuthStatus, "getAuthStatus")
};
struct GetServerIp {
    CODING_CASE(GetServerIp, "getServerIp")
};
struct GetTransferredData {
    CODING_CASE(GetTransferredData, "getTransferredData")
};
struct GetCurrentConfig {
    CODING_CASE(GetCurrentConfig, "getCurrentConfig")
};
struct GetVpnSessionInfo {
    CODING_CASE(GetVpnSessionInfo, "getVpnSessionInfo")
};
struct CompleteVpnSessionInfo {
    CODING_CASE(CompleteVpnSessionInfo, "completeVpnSessionInfo")
};
struct DisablePQSCallback {
    CODING_CASE(DisablePQSCallback, "disablePQSCallback")
};
struct EnableWebContentBlocker {
    std::int64_t categories = 0; // a mask
    std::optional<std::string> filterApiAddress;
    CODING_CASE_KEYS(EnableWebContentBlocker, "enableWebContentBlocker", (categories, "_0"),
                     (filterApiAddress, "filterApiAddress"))
};
struct DisableWebContentBlocker {
    CODING_CASE(DisableWebContentBlocker, "disableWebContentBlocker")
};
struct CurrentNetworkTrustStatusChanged {
    CODING_CASE(CurrentNetworkTrustStatusChanged, "currentNetworkTrustStatusChanged")
};
struct UpdateWebContentBlockerCategories {
    std::int64_t categories = 0;
    CODING_CASE_KEYS(UpdateWebContentBlockerCategories, "updateWebContentBlockerCategories", (categories, "_0"))
};
struct SaveWebContentBlockerCredentials {
    WebContentBlockerAccountRefRequest account;
    CODING_CASE_KEYS(SaveWebContentBlockerCredentials, "saveWebContentBlockerCredentials", (account, "_0"))
};

} // namespace command

using TunnelProviderMessage =
    std::variant<command::GetAuthStatus, command::GetServerIp, command::GetTransferredData, command::GetCurrentConfig,
                 command::GetVpnSessionInfo, command::CompleteVpnSessionInfo, command::DisablePQSCallback,
                 command::EnableWebContentBlocker, command::DisableWebContentBlocker,
                 command::CurrentNetworkTrustStatusChanged, command::UpdateWebContentBlockerCategories,
                 command::SaveWebContentBlockerCredentials>;

/// The one answer that all tunnels share; a bare text in JSON.
CODING_ENUM_NAMES(TunnelProviderMessageResponse, authFail)

} // namespace kestovane
