#pragma once
// Reads and writes the shared secrets. Operations without a result keep a failure to themselves but for a line in the
// log, which never holds the secret. Blocking; safe from any thread.

#include "KRSecurity/KeychainItem.h"

namespace kestovane {

class KeychainManager {
public:
    virtual ~KeychainManager() = default;

    virtual platform::Result<bool> contains(const KeychainItem& item) const;
    virtual void setString(const std::string& value, const KeychainItem& item) const;
    virtual platform::Result<> setData(const platform::Bytes& value, const KeychainItem& item) const;
    virtual std::optional<std::string> getString(const KeychainItem& item) const;
    virtual std::optional<platform::Bytes> getData(const KeychainItem& item) const;
    virtual std::optional<platform::Bytes> persistentRef(const KeychainItem& item) const;
    virtual void removeValue(const KeychainItem& item) const;

    struct AccountValue {
        std::string key;
        std::string value;
    };
    /// The item behind a reference, as a profile carries it.
    virtual std::optional<AccountValue> getKeychainItem(const platform::Bytes& persistentReference) const;

    /// Leaves the items in place, each with a single blank for its value; removes them when that fails.
    virtual void clean(const KeychainHandle& handle) const;
    virtual void remove(const KeychainHandle& handle) const;

    virtual KeychainHandle createKeychain(const KeychainItem& item) const;
    virtual KeychainHandle createKeychain(const std::string& service,
                                          const std::optional<std::string>& accessGroup) const;
    /// Would name the programs that may use new items; in the direct flavour, which this is, none are named.
    virtual KeychainHandle setupAppAndExtensionPermissions(const KeychainHandle& handle) const { return handle; }
};

/// The configurations of the user's own locations, by name.
class CustomLocationKeychainManager {
public:
    explicit CustomLocationKeychainManager(std::shared_ptr<KeychainManager> keychainManager)
        : keychainManager_(std::move(keychainManager)) {}

    void saveCustomLocation(const std::string& name, const std::string& configuration) const;
    void removeCustomLocation(const std::string& name) const;
    std::optional<std::string> getCustomLocationConfig(const std::string& name) const;

private:
    std::shared_ptr<KeychainManager> keychainManager_;
};

} // namespace kestovane
