#pragma once

#include "platform/store/Preferences.h"

#include <string>
#include <vector>

namespace kestovane {

using UserDefaults = std::shared_ptr<platform::store::Preferences>;

/// What an observed value becomes when its key is removed, unless it can be absent.
enum class OnRemoval { returnsToDefault, keepsLastValue };

/// A key that a full clean leaves alone.
struct KeptKey {
    std::string_view name;
};
constexpr KeptKey kept(std::string_view key) { return {key}; }

/// A group of settings in one store, each a member in a row of its own. The row says all there is to say of the key:
/// its type, its name in the store, its default, and whether a full clean spares it:
///
///     Setting<bool> isKillSwitchOn{*this, "vpn_isKillSwitchOn"};                     // false by default
///     Setting<bool> isHideOnLaunch{*this, kept("ui_isHideOnLaunch"), true};
class SettingsNamespace {
public:
    explicit SettingsNamespace(UserDefaults userDefaults, OnRemoval onRemoval = OnRemoval::returnsToDefault)
        : userDefaults(std::move(userDefaults)), onRemoval(onRemoval) {}

    UserDefaults userDefaults;
    OnRemoval onRemoval;

    /// The keys that a full clean removes, in the order of the rows.
    const std::vector<std::string>& allKeys() const { return cleaned_; }
    const std::vector<std::string>& keptKeys() const { return kept_; }

    std::string add(std::string_view key) { return cleaned_.emplace_back(key); }
    std::string add(KeptKey key) { return kept_.emplace_back(key.name); }

private:
    std::vector<std::string> cleaned_, kept_;
};

} // namespace kestovane
