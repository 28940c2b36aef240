/*
 * Declares the records and operations for blocking categories of websites on devices. A patch
 * record serves both to create a configuration and to change one, while the state and the device's
 * name have calls of their own. Most answers come back as raw bytes, which the caller decodes.
 */
#pragma once
// Which websites are blocked on which device.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPIWebContentBlockerCategory.h"
#include "KRModels/connection/WebContentBlockerState.h"

namespace kestovane {

/// What is to be changed of a configuration: only what is present.
struct KRAPIWebContentBlockerDeviceConfigPatch {
    std::optional<bool> protection;
    // Names the configuration. `patchDeviceConfig` also puts it in the path, so a patch needs it.
    std::optional<std::string> id;
    // Names the device, not the configuration. Both ids are strings, so the compiler won't notice
    // when they are swapped.
    std::optional<std::string> deviceId;
    std::optional<bool> enabled;
    std::optional<std::vector<KRAPIWebContentBlockerCategory>> categories;
    std::optional<std::string> otp; // a one-time code
    CODING_RECORD(KRAPIWebContentBlockerDeviceConfigPatch, protection, id, deviceId, enabled, categories, otp)
};

struct KRAPICurrentDevice {
    std::string id;
    std::string name;
    CODING_RECORD(KRAPICurrentDevice, id, name)
};

namespace Endpoint::WebContentBlocker {

Operation<platform::Bytes> getCategories(KRAPIWebContentBlockerCategoryType filter);
Operation<platform::Bytes> createDeviceConfig(const KRAPIWebContentBlockerDeviceConfigPatch& config);
Operation<platform::Bytes> patchDeviceConfig(const KRAPIWebContentBlockerDeviceConfigPatch& config);
Operation<> deleteDeviceConfig(const std::string& configId);
Operation<> patchDeviceState(const std::string& configId, WebContentBlockerState state);
Operation<platform::Bytes> patchDeviceName(const KRAPICurrentDevice& device);
// Looks up by device, whereas the patch, state and delete calls go by configuration id.
Operation<platform::Bytes> getDeviceConfig(const std::string& deviceId, bool ignoreCache);
Operation<platform::Bytes> getCurrentDevice();

} // namespace Endpoint::WebContentBlocker

} // namespace kestovane
