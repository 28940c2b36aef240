#include "KRModels/AppFoundation/DeviceInfo.h"

#include "platform/Machine.h"

#include <algorithm>
#include <cctype>

namespace kestovane {

const DeviceInfo& DeviceInfo::shared() {
    static const auto& info = *new DeviceInfo(KRSettings::standard());
    return info;
}

std::optional<std::string> DeviceInfo::getDeviceId() const {
    auto id = settings_.deviceId.get();
    if (!id) return std::nullopt;
    std::string text = id->text();
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::tolower(c); });
    return text;
}

std::string DeviceInfo::getDeviceName() const { return platform::machineModel(); }

std::string DeviceInfo::getDeviceOSVersion() const {
    const auto version = platform::SystemVersion::current();
    return getDevicePlatform() + " " + std::to_string(version.major) + "." + std::to_string(version.minor) + "." +
           std::to_string(version.patch);
}

} // namespace kestovane
