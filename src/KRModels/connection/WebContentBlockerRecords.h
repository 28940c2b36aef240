#pragma once
// The web content blocker's configuration of a device, as the object database keeps it.

#include "coding/Record.h"
#include "platform/store/StoredClass.h"

#include <optional>
#include <string>
#include <vector>

namespace kestovane {

struct KRAPIWebContentBlockerCategory;
struct WebContentBlockerDeviceConfig;

struct WebContentBlockerCategoryRuleDBO {
    std::string value;
    std::string type;
    CODING_RECORD(WebContentBlockerCategoryRuleDBO, value, type)
};

struct WebContentBlockerCategoryDBO {
    std::string id;
    std::string name;
    std::optional<std::int64_t> bitwiseFlag; // as it goes into a mask of categories
    std::optional<std::string> deviceId;
    std::optional<std::string> userId;
    std::vector<WebContentBlockerCategoryRuleDBO> rules;
    std::optional<std::string> slug; // of `KRAPIWebContentBlockerCategorySlugType`
    std::string type;                // of `KRAPIWebContentBlockerCategoryType`
    CODING_RECORD(WebContentBlockerCategoryDBO, id, name, bitwiseFlag, deviceId, userId, rules, slug, type)
    STORED_CLASS(WebContentBlockerCategoryDBO, id)

    WebContentBlockerCategoryDBO() = default;
    /// Without the device and the user.
    explicit WebContentBlockerCategoryDBO(const KRAPIWebContentBlockerCategory&);
};

struct WebContentBlockerDeviceConfigDBO {
    std::string id;
    std::optional<std::string> deviceId;
    std::optional<std::string> userId;
    bool protection = false;
    bool enabled = false;
    std::vector<platform::store::Link<WebContentBlockerCategoryDBO>> categories;
    std::optional<std::string> state; // of `WebContentBlockerState`
    CODING_RECORD(WebContentBlockerDeviceConfigDBO, id, deviceId, userId, protection, enabled, categories, state)
    STORED_CLASS(WebContentBlockerDeviceConfigDBO, id)

    WebContentBlockerDeviceConfigDBO() = default;
    explicit WebContentBlockerDeviceConfigDBO(const WebContentBlockerDeviceConfig&);
};

} // namespace kestovane
