#pragma once

#include "KRModels/Settings/KRSettings.h"

namespace kestovane {

/// Whatever knows the identifier that the API has for this device.
class DeviceInfoProtocol {
public:
    virtual ~DeviceInfoProtocol() = default;
    virtual std::optional<std::string> getDeviceId() const = 0;
};

/// What the API is told about the device. Safe from any thread.
class DeviceInfo : public DeviceInfoProtocol {
public:
    static const DeviceInfo& shared();
    explicit DeviceInfo(KRSettings settings) : settings_(std::move(settings)) {}

    /// The UUID in lower case; absent until the application has stored one.
    std::optional<std::string> getDeviceId() const override;
    virtual std::string getDeviceName() const; // the machine's model
    virtual std::string getDeviceType() const { return "desktop"; }
    virtual std::string getDevicePlatform() const { return "macOS"; }
    virtual std::string getDeviceOSVersion() const; // "macOS 14.4.1"

private:
    KRSettings settings_;
};

} // namespace kestovane
