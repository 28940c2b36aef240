#pragma once
// Who may use a keychain item. The keychain keeps these lists and does not enforce them: on this system it is a file
// that only its user can read.

#include "coding/Record.h"
#include "platform/Bytes.h"
#include "platform/store/Keychain.h"

namespace kestovane {

/// A program, known by its path.
struct KRSecurityTrustedApplication {
    platform::Bytes data;
    CODING_RECORD(KRSecurityTrustedApplication, data)

    /// Without a path, the running program.
    static KRSecurityTrustedApplication from(const std::optional<std::filesystem::path>& appPath);
    /// Nothing when the data is no text.
    std::optional<std::string> dataString() const;
    std::string description() const { return "trusted application: " + dataString().value_or("Unknown"); }
};

/// What some programs may do.
struct KRSecurityACL {
    std::string aclDescription;
    std::vector<KRSecurityTrustedApplication> applicationList;
    std::vector<std::string> authorizations;
    CODING_RECORD(KRSecurityACL, aclDescription, applicationList, authorizations)

    /// When the system asks the user: 16 flags. This keychain never does.
    using PromptSelector = std::uint16_t;
    static constexpr PromptSelector promptSelector = 0;
};

struct KRSecurityAccess {
    std::vector<KRSecurityACL> aclsList;
    CODING_RECORD(KRSecurityAccess, aclsList)

    /// Lets the programs read the item that the descriptor names. Nothing for no programs.
    static std::optional<KRSecurityAccess> from(std::vector<KRSecurityTrustedApplication> trustedApplications,
                                                const std::string& keychainItemDescriptor);
    /// Nothing when the item has none.
    static platform::Result<std::optional<KRSecurityAccess>> from(const platform::store::KeychainItem&);
    /// As the keychain stores it.
    platform::Bytes stored() const;
};

/// An item of the keychain, and who may use it.
struct KRSecurityKeychainItem {
    platform::store::KeychainItem reference;
    std::optional<KRSecurityAccess> access; // nothing when the item has none

    /// The first that the query finds.
    static platform::Result<KRSecurityKeychainItem> from(const platform::store::KeychainQuery& baseQuery);
};

} // namespace kestovane
