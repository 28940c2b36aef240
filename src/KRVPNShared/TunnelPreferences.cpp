/*
 * Turns the tunnel's values into what a preferences store can hold, and back. Simple values go
 * through PlainForm, which keeps them as properties of their own kind; structured ones go through
 * Coded, which keeps them as JSON bytes and decides what happens to bytes it can't decode. The
 * session operations at the end build on the same store: clear() also serves Coded as its answer
 * to a broken session, and updateVpnSessionInfo() is a read followed by a write. migrate() works
 * on two stores of its own choosing, not on the object's.
 */
#include "KRVPNShared/TunnelPreferences.h"

#include "BundleUtils/BuildFlavour.h"
#include "BundleUtils/BundleUtils.h"
#include "KRLog/DiagLog.h"
#include "KRModels/Settings/KRSettings.h"

namespace kestovane {

using platform::Property;
using platform::PropertyList;
using platform::PropertyMap;

namespace {

// These pick the branch in save() and load() at compile time. Only maps keyed by strings count as
// maps.
template <class T>
inline constexpr bool isList = false;
template <class T>
inline constexpr bool isList<std::vector<T>> = true;
template <class T>
inline constexpr bool isMap = false;
template <class T>
inline constexpr bool isMap<std::map<std::string, T>> = true;

/// The process's own; the application's is the one that it shares with its group.
UserDefaults directStore() {
    return BundleUtils::isMainApp(platform::Bundle::main()) ? KRSettings::standard().userDefaults
                                                            : platform::store::Preferences::standard();
}

UserDefaults tunnelStore() {
    return kDIRECT ? directStore() : platform::store::Preferences::suite(BundleUtils::tunnelGroup());
}

} // namespace

// Receives only the fixed texts that Coded passes to its log, not the tokens themselves.
void TunnelPreferences::logTokens(const std::string& message) {
    DiagLog::shared()->logInfo("apiTokens " + message, {}, {"TunnelPreferences", "apiTokens"});
}

template <class T>
std::optional<Property> PlainForm<T>::save(const T& value) {
    if constexpr (coding::ListedEnum<T>)
        return coding::rawValue(value);
    else if constexpr (isList<T>)
        return PropertyList(value.begin(), value.end());
    else if constexpr (isMap<T>)
        return PropertyMap(value.begin(), value.end());
    else
        return value;
}

// Strict on purpose of the form: a stored value of the wrong kind gives nothing, not a default.
// Lists and maps load their elements through the same function, so the rule holds at each level.
template <class T>
std::optional<T> PlainForm<T>::load(const Property& stored) {
    if constexpr (std::is_same_v<T, bool>) {
        auto number = stored.number<std::int64_t>();
        // Only 0 and 1 are truth values; a stored 2 loads as nothing. An empty number equals
        // neither, so it is not dereferenced.
        return number == 0 || number == 1 ? std::optional(*number == 1) : std::nullopt;
    } else if constexpr (std::is_arithmetic_v<T>) {
        return stored.number<T>();
    } else if constexpr (coding::ListedEnum<T>) {
        const auto* raw = stored.as<std::string>();
        return raw ? coding::fromRaw<T>(*raw) : std::nullopt;
    } else if constexpr (isList<T>) {
        const auto* list = stored.as<PropertyList>();
        if (!list) return std::nullopt;
        T values;
        for (const Property& element : *list) {
            auto value = PlainForm<typename T::value_type>::load(element);
            // One bad element rejects the whole list: a text followed by a number, read as a list
            // of strings, gives nothing and not a list of one.
            if (!value) return std::nullopt;
            values.push_back(*value);
        }
        return values;
    } else if constexpr (isMap<T>) {
        const auto* map = stored.as<PropertyMap>();
        if (!map) return std::nullopt;
        T values;
        for (const auto& [key, element] : *map) {
            auto value = PlainForm<typename T::mapped_type>::load(element);
            if (!value) return std::nullopt;
            values.emplace(key, *value);
        }
        return values;
    } else {
        const T* value = stored.as<T>();
        return value ? std::optional<T>(*value) : std::nullopt;
    }
}

// The member functions are defined in this file, so a type used with PlainForm elsewhere needs its
// line here, or the program won't link.
template struct PlainForm<bool>;
template struct PlainForm<std::int32_t>;
template struct PlainForm<std::int64_t>;
template struct PlainForm<std::uint64_t>;
template struct PlainForm<double>;
template struct PlainForm<std::string>;
template struct PlainForm<platform::Date>;
template struct PlainForm<ControlTransportPreference>;
template struct PlainForm<std::vector<std::string>>;
template struct PlainForm<std::map<std::string, std::int64_t>>;

// MARK: values in JSON

template <class T>
T TunnelPreferences::Coded<T>::read(const std::optional<Property>& stored) const {
    // A value that isn't bytes is treated like a missing one: it is logged as nil and stays in the
    // store, whatever `corrupt_` says. That setting concerns only bytes that don't decode.
    const auto* data = stored ? stored->as<platform::Bytes>() : nullptr;
    if (!data) {
        log_("nil in UD");
        return {};
    }
    using Value = std::remove_cvref_t<decltype(*T())>;
    // The pointer variant gets a new object at each read, so changing a session obtained from
    // get() leaves the store as it was until set() is called.
    auto value = coding::fromJson<Value>(platform::textOf(*data));
    if (value) {
        if constexpr (std::is_same_v<T, std::shared_ptr<Value>>)
            return std::make_shared<Value>(std::move(*value));
        else
            return std::move(*value);
    }
    log_("decoded nil from json");
    // With clearSession, one unreadable half takes the other with it: broken transfer data also
    // removes the session.
    switch (corrupt_) {
    case Corrupt::keep: break;
    case Corrupt::remove: owner_.tunnelUserDefaults->remove(key_); break;
    case Corrupt::clearSession: owner_.clear(); break;
    }
    return {};
}

template <class T>
T TunnelPreferences::Coded<T>::get() const {
    // Without a store this reads as if nothing were stored, so read() returns before it would need
    // the store to remove anything.
    return read(owner_.tunnelUserDefaults ? owner_.tunnelUserDefaults->get(key_) : std::nullopt);
}

template <class T>
void TunnelPreferences::Coded<T>::set(const T& value) const {
    // Tests the pointer or optional, not its content: an empty list of IP changes is still a value
    // and is written as JSON.
    if (!value) log_("setting to nil");
    if (!owner_.tunnelUserDefaults) return;
    std::optional<Property> stored;
    if (value) {
        std::string json = coding::toJson(*value);
        stored = platform::Bytes(json.begin(), json.end());
    }
    owner_.tunnelUserDefaults->set(key_, stored);
}

template class TunnelPreferences::Coded<TunnelPreferences::Session>;
template class TunnelPreferences::Coded<std::optional<TunnelTransferredData>>;
template class TunnelPreferences::Coded<std::optional<std::vector<IPChangeEvent>>>;
template class TunnelPreferences::Coded<std::optional<KVTokens>>;

// MARK: operations

TunnelPreferences::TunnelPreferences(UserDefaults userDefaults)
    : tunnelUserDefaults(userDefaults ? std::move(userDefaults) : tunnelStore()) {}

// Removes just these two keys; the pause, the IP changes and the tokens stay. The names must match
// those given to the members in the header.
void TunnelPreferences::clear() const {
    if (!tunnelUserDefaults) return;
    tunnelUserDefaults->remove("vpnSessionInfo");
    tunnelUserDefaults->remove("sessionTransferredData");
}

void TunnelPreferences::updateVpnSessionInfo(const std::function<void(VpnSessionInfo&)>& change) const {
    // Reading may itself clear the session when its bytes don't decode; then there is nothing to
    // change. Otherwise `change` works on a private copy, and a write by someone else before the
    // set() below is overwritten.
    Session session = vpnSessionInfo.get();
    if (!session) return;
    change(*session);
    vpnSessionInfo.set(session);
}

// Decodes the observed value itself instead of calling read(), so the callback doesn't depend on
// this object, and unreadable data settles the promise with null without clearing the session.
platform::Promise<TunnelPreferences::Session> TunnelPreferences::vpnSessionInfoChangePromise() const {
    platform::Promise<Session> promise;
    if (!tunnelUserDefaults) {
        promise.resolve(nullptr);
        return promise;
    }
    // The observation lives until the promise is settled.
    auto observation = std::make_shared<std::shared_ptr<void>>();
    *observation = tunnelUserDefaults->observe("vpnSessionInfo", [promise](const std::optional<Property>& stored) {
        const auto* data = stored ? stored->as<platform::Bytes>() : nullptr;
        auto session = data ? coding::fromJson<VpnSessionInfo>(platform::textOf(*data))
                            : platform::Result<VpnSessionInfo>(platform::fail("none"));
        promise.resolve(session ? std::make_shared<VpnSessionInfo>(std::move(*session)) : nullptr);
    });
    // The observer holds the promise, and this callback holds the observer. Resetting the holder
    // breaks that ring once the promise is settled.
    promise.then([observation](const auto&) { observation->reset(); });
    return promise;
}

void TunnelPreferences::migrate() const {
    if (!BundleUtils::isMainApp(platform::Bundle::main())) return;
    const UserDefaults source = platform::store::Preferences::standard(), target = directStore();
    // If both were the same store, the removal at the end of the loop would delete the value just
    // copied.
    if (!source || !target || source == target) return;

    // Each test checks the stored kind only. Bytes that hold broken JSON are moved too, and Coded
    // deals with them when they are first read.
    const std::pair<const char*, bool (*)(const Property&)> moved[] = {
        {"apiTokens", [](const Property& p) { return p.as<platform::Bytes>() != nullptr; }},
        {"clientKeyID", [](const Property& p) { return p.as<std::string>() != nullptr; }},
        {"vpnSessionInfo", [](const Property& p) { return p.as<platform::Bytes>() != nullptr; }},
        {"sessionTransferredData", [](const Property& p) { return p.as<platform::Bytes>() != nullptr; }},
        {"pauseVpnStartDispatchTime", [](const Property& p) { return p.number<std::uint64_t>().has_value(); }},
        {"pauseVpnInterval", [](const Property& p) { return p.number<std::uint64_t>().has_value(); }},
        {"pauseVpnEndDateTimeInterval", [](const Property& p) { return p.number<double>().has_value(); }},
        {"isVpnPaused", [](const Property& p) { return PlainForm<bool>::load(p).has_value(); }},
        {"ipChangeEvents", [](const Property& p) { return p.as<platform::Bytes>() != nullptr; }},
        {"lastWGClientKeyValidationDate", [](const Property& p) { return p.as<platform::Date>() != nullptr; }},
        {"isRestartedAfterSelfHealWithoutConfigChanges",
         [](const Property& p) { return PlainForm<bool>::load(p).has_value(); }},
        {"needsWaitForInternet", [](const Property& p) { return PlainForm<bool>::load(p).has_value(); }},
    };
    for (const auto& [key, isExpected] : moved) {
        auto value = source->get(key);
        // What could not be copied stays where it is.
        if (value && isExpected(*value) && !target->set(key, value)) continue;
        // Reached after a successful copy, and also for a value of an unexpected kind, which is
        // dropped uncopied: an `isVpnPaused` of 2 just disappears. As the source is emptied, a
        // later run doesn't overwrite newer values in the target.
        source->remove(key);
    }
}

} // namespace kestovane
