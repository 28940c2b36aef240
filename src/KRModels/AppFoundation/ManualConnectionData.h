#pragma once

#include "KRModels/connection/ManualConnection.h"

namespace kestovane {

/// A connection that the user set up by hand. Its user name and password are in the keychain, under the keys given
/// here.
struct ManualConnectionData {
    std::string title = {};
    std::string userNameKeychainKey;
    std::string passwordKeychainKey;
    std::int64_t port = 0;
    std::string address;
    ManualConnectionProtocol manualConnectionProtocol{};
    CODING_RECORD(ManualConnectionData, title, userNameKeychainKey, passwordKeychainKey, port, address,
                  manualConnectionProtocol)
};

} // namespace kestovane
