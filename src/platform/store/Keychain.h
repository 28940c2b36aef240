#pragma once
// Secrets of the product's programs: generic-password items. Their values are sealed at rest under a key that is
// made at the first use and that only the service's user can read.

#include "platform/SecretBytes.h"
#include "platform/store/Database.h"

namespace platform::store {

/// The domain of a keychain's errors, and the codes that callers tell apart.
inline constexpr const char* keychainDomain = "keychain";
enum KeychainStatus : std::int64_t {
    keychainItemNotFound = -25300,
    keychainDuplicateItem = -25299,
    keychainAuthenticationFailed = -25293,
    keychainInteractionNotAllowed = -25308,
    keychainFailure = -25291, // the store itself can't be used
};
/// The text of a status code.
std::string keychainMessage(std::int64_t status);
Error keychainError(std::int64_t status);

struct KeychainItem {
    std::string service;
    std::string account;
    std::string accessGroup; // "" for none
    bool synchronizable = false;
    std::string label;
    std::string accessible = "afterFirstUnlock"; // kept, not enforced
    Bytes access;                                // who may use it: kept, not enforced
    Bytes value;
    Bytes persistentReference; // given by the keychain
};

/// What a query asks for; what is absent matches anything.
struct KeychainQuery {
    std::optional<Bytes> persistentReference;
    std::optional<std::string> service, account, accessGroup, label;
    std::optional<bool> synchronizable;
};

/// What an update changes.
struct KeychainChange {
    std::optional<Bytes> value, access;
    std::optional<std::string> account, label, accessible;
};

/// Thread-safe, and shared by the processes of one user. Service, account, group and synchronizable state together
/// name one item.
class Keychain {
public:
    /// The system's. Every operation on it fails when its files can't be used.
    static std::shared_ptr<Keychain> standard();
    /// In a folder of its own.
    static std::shared_ptr<Keychain> open(const std::filesystem::path& folder);

    /// In the order in which their values were written, the newest last; never empty.
    Result<std::vector<KeychainItem>> find(const KeychainQuery& query) const;
    /// Returns the new item's persistent reference.
    Result<Bytes> add(const KeychainItem& item);
    /// Changes all items found. Fails when another item has the new account already.
    Result<> update(const KeychainQuery& query, const KeychainChange& change);
    /// Removes all items found.
    Result<> remove(const KeychainQuery& query);

    /// Stores a value for an account, whether or not there is one, and returns its persistent reference. Without a
    /// group it changes the account's items of all groups; a new one belongs to none.
    Result<Bytes> save(const std::string& service, const std::optional<std::string>& accessGroup,
                       const std::string& account, const Bytes& value);

private:
    Keychain() = default;
    Result<std::vector<KeychainItem>> findSealed(const KeychainQuery& query) const;
    Result<Bytes> seal(const Bytes& value, const Bytes& reference) const;
    Result<Bytes> unseal(const Bytes& sealed, const Bytes& reference) const;

    Result<std::shared_ptr<Database>> database_ = fail(keychainError(keychainFailure));
    SecretBytes key_;
};

} // namespace platform::store
