#pragma once
// The application's object databases: one that the product's programs share, and an encrypted one for each user. The
// tunnel opens neither. A database may be used from any thread.

#include "coding/Enum.h"
#include "platform/store/ObjectStore.h"

namespace kestovane {

/// With its raw value as code, an Error of this domain.
CODING_ENUM(AppRealmConfigurationError, int, (missingRealmFilePath, 1))
inline constexpr const char* appRealmConfigurationErrorDomain = "Kestovane.AppRealmConfigurationError";
platform::Error error(AppRealmConfigurationError);
/// Nothing for any other error.
std::optional<AppRealmConfigurationError> appRealmConfigurationError(const platform::Error&);

using Realm = platform::store::ObjectStore;

/// Where the databases are and how they are opened. Files of older versions are brought up to date on the way.
namespace AppRealmConfiguration {
platform::Result<Realm::Configuration> getConfig();
/// The key comes from a secret of the installation: the file can't be read on another machine.
platform::Result<Realm::Configuration> getEncryptedConfig(const platform::Uuid& forUser);
} // namespace AppRealmConfiguration

platform::Result<std::shared_ptr<Realm>> getAppRealm();
platform::Result<std::shared_ptr<Realm>> getSecureAppRealm(const platform::Uuid& forUser);

namespace AppRealm {

inline platform::Result<std::shared_ptr<Realm>> get() { return getAppRealm(); }

platform::Queue& notificationQueue();

/// Reports all objects of a class in the shared database, now and after each change, on the queue above; until the
/// returned handle is released. Null when the database can't be opened.
template <class T>
[[nodiscard]] std::shared_ptr<void>
observe(std::function<void(const platform::Result<platform::store::ObjectChange<T>>&)> notificationCallback) {
    auto realm = get();
    return realm ? (*realm)->observe<T>(notificationQueue(), std::move(notificationCallback)) : nullptr;
}

} // namespace AppRealm

} // namespace kestovane
