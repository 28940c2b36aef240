#pragma once

#include "KRLog/LogMessage.h"
#include "coding/Enum.h"
#include "platform/store/Keychain.h"

namespace kestovane {

/// When an item can be read, with its text for the user's eyes. The keychain keeps it and does not enforce it.
CODING_ENUM(KRKeychainItemAccessibility, std::string_view, (always, "Always"),
            (alwaysThisDeviceOnly, "Always (this device only)"), (afterFirstUnlock, "After first unlock"),
            (afterFirstUnlockThisDeviceOnly, "After first unlock (this device only)"), (whenUnlocked, "When unlocked"),
            (whenUnlockedThisDeviceOnly, "When unlocked (this device only)"),
            (whenPasscodeSetThisDeviceOnly, "When passcode is set (this device only)"))

/// What an item holds. All hold passwords.
CODING_ENUM_NAMES(KRKeychainItemClass, password)

/// One secret of the application, whatever its account: found by its service and label. Errors carry a
/// `KRSecurityError` and stand in the log, without the secret. Blocking; safe from any thread.
class KRKeychainItem {
public:
    static constexpr KRKeychainItemClass class_ = KRKeychainItemClass::password;

    KRKeychainItem(std::string label, std::string service, KRKeychainItemAccessibility accessibility)
        : label_(std::move(label)), service_(std::move(service)), accessibility_(accessibility) {}

    platform::Result<platform::Bytes> persistentReference(CallSite site = std::source_location::current()) const;
    platform::Result<platform::Bytes> secretData(CallSite site = std::source_location::current()) const;
    platform::Result<std::string> account(CallSite site = std::source_location::current()) const;
    platform::Result<> remove(CallSite site = std::source_location::current()) const;

    /// Whether the item was made for the program too. False also when there is no item.
    bool isAccessAllowed(const std::string& forApplicationAtPath) const;
    /// The system's own agent, which runs IKEv2 connections.
    bool isAccessAllowedForNEAgent() const { return isAccessAllowed("/usr/libexec/neagent"); }

protected:
    enum class Missing { isLogged, isNotLogged };
    platform::Result<platform::store::KeychainItem> find(Missing, const CallSite&) const;

    /// Changes the item in place when there is one, and writes nothing that it already holds. Only a new one gets
    /// its list of programs.
    platform::Result<> save(const std::string& account, const platform::Bytes& secret,
                            const std::vector<std::optional<std::filesystem::path>>& trustedApplicationsPaths,
                            const CallSite&) const;

private:
    platform::store::KeychainQuery query() const { return {.service = service_, .label = label_}; }

    std::string label_;
    std::string service_;
    KRKeychainItemAccessibility accessibility_;
};

} // namespace kestovane
