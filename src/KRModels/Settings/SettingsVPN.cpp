/*
 * Turns what is stored for the VPN into usable values. The load specialisations replace a protocol
 * that isn't offered and drop unwanted names, while Port joins two keys into one value. Its
 * observer reads through get(), so observed ports pass the same range check as ordinary reads.
 */
#include "KRModels/Settings/SettingsVPN.h"

#include "KRModels/AppFoundation/StringHelpers.h"

#include <algorithm>

namespace kestovane {

template <>
std::optional<KRVPNProtocol> AvailableProtocol<KRVPNProtocol>::load(const platform::Property& stored) {
    const auto chosen = StoredForm<KRVPNProtocol>::load(stored);
    // A value that can't be decoded stays empty here; only a decoded protocol that isn't offered
    // turns into the default.
    return !chosen || std::ranges::count(availableProtocols(), *chosen) ? chosen : defaultVPNProtocol;
}

template <>
std::optional<std::vector<std::string>>
NamesWithoutControlCharacters<std::vector<std::string>>::load(const platform::Property& stored) {
    auto names = StoredForm<std::vector<std::string>>::load(stored);
    if (names) std::erase_if(*names, containsControlCharacters);
    return names;
}

KRVPNTransportLayerPort KRSettings::VPN::Port::get() const {
    const std::int64_t number = number_.get();
    // Checked before the cast, which would wrap: 70000 would become 4464, whereas here it gives
    // the default, 4500. Zero counts as a port.
    const bool isPort = number >= 0 && number <= UINT16_MAX;
    return {static_cast<std::uint16_t>(isPort ? number : number_.defaultValue()), isObfuscated_.get()};
}

void KRSettings::VPN::Port::set(const KRVPNTransportLayerPort& port) const {
    writeSettings(number_.userDefaults(),
                  {{number_.key(), std::int64_t(port.port)}, {isObfuscated_.key(), port.isObfuscated}});
}

std::shared_ptr<void>
KRSettings::VPN::Port::observe(std::function<void(const KRVPNTransportLayerPort&)> handler) const {
    // Both followers copy this lambda but share told, so when both keys change together, the
    // second look finds nothing new and stays silent.
    const auto look = [port = *this, handler = std::move(handler),
                       told = std::make_shared<std::optional<KRVPNTransportLayerPort>>()](const auto& isHeard) {
        KRVPNTransportLayerPort now = port.get();
        // A removed part keeps its last value.
        if (*told && !port.number_.stored()) now.port = (*told)->port;
        if (*told && !port.isObfuscated_.stored()) now.isObfuscated = (*told)->isObfuscated;
        // The new port is recorded before the handler runs, and not at all when nobody is
        // listening.
        if (*told != now && isHeard()) handler(told->emplace(now));
    };
    const UserDefaults& store = number_.userDefaults();
    return std::make_shared<std::pair<std::shared_ptr<void>, std::shared_ptr<void>>>(
        followSetting(store, number_.key(), look), followSetting(store, isObfuscated_.key(), look));
}

std::vector<std::string> KRSettings::VPN::trustedWifiSSIDs() const {
    std::vector<std::string> names = trustedWifiNames.get();
    // Trims a copy; the stored list keeps its blank names.
    std::erase_if(names, isBlank);
    return names;
}

std::optional<platform::Bytes> KRSettings::VPN::data(const std::string& forKey) const {
    return Setting<std::optional<platform::Bytes>>(userDefaults, forKey).get();
}

} // namespace kestovane
