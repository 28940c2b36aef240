#pragma once

#include "platform/store/Keychain.h"

namespace kestovane {

/// The items of one service, or of one service in an access group. Reading and writing take an account's item whether
/// or not it is synchronizable.
class KeychainHandle {
public:
    explicit KeychainHandle(std::string service, std::optional<std::string> accessGroup = {},
                            std::shared_ptr<platform::store::Keychain> keychain = platform::store::Keychain::standard())
        : service_(std::move(service)), accessGroup_(std::move(accessGroup)), keychain_(std::move(keychain)) {}

    const std::string& service() const { return service_; }

    /// The one written last comes last. Empty also when the keychain can't be read.
    std::vector<std::string> accounts() const;
    /// An error is also that there is none.
    platform::Result<platform::store::KeychainItem> item(const std::string& account) const;
    platform::Result<bool> contains(const std::string& account) const;
    /// Nothing when there is none, it can't be read, or it is no UTF-8.
    std::optional<std::string> text(const std::string& account) const;

    /// Returns the item's persistent reference.
    platform::Result<platform::Bytes> set(const std::string& account, const platform::Bytes& value) const;
    platform::Result<platform::Bytes> set(const std::string& account, const std::string& value) const;
    /// That there is none is a success.
    platform::Result<> remove(const std::string& account) const;
    platform::Result<> removeAll() const;

private:
    platform::store::KeychainQuery query(std::optional<std::string> account = {}) const;

    std::string service_;
    std::optional<std::string> accessGroup_;
    std::shared_ptr<platform::store::Keychain> keychain_;
};

} // namespace kestovane
