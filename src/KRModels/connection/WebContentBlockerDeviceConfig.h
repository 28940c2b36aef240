#pragma once
// How the web content blocker is set up for one device: as a value, and as the object database keeps it.

#include "KRModels/api/KRAPIWebContentBlockerCategory.h"
#include "KRModels/connection/WebContentBlockerState.h"
#include "platform/store/StoredClass.h"

#include <map>

namespace kestovane {

struct WebContentBlockerDeviceConfigDBO;

struct WebContentBlockerDeviceConfig {
    std::string id;
    std::optional<std::string> userId;
    std::optional<std::string> deviceId;
    bool protection = false;
    bool enabled = false;
    std::vector<KRAPIWebContentBlockerCategory> categories;
    std::optional<WebContentBlockerState> state;
    CODING_RECORD(WebContentBlockerDeviceConfig, id, userId, deviceId, protection, enabled, categories, state)

    /// An unknown state is absent.
    static WebContentBlockerDeviceConfig from(const WebContentBlockerDeviceConfigDBO&);

    /// The mask of all listed categories, selected or not; nothing when none has a flag.
    std::optional<std::int64_t> categoryBitwiseValue() const;
    /// The flag of every slug.
    std::map<std::string, std::int64_t> categoryFlagsMapping() const;
};

using WebContentBlockerCategoryRuleDBO = KRAPIWebContentBlockerCategoryRule;

struct WebContentBlockerCategoryDBO {
    std::string id;
    std::string name;
    std::optional<std::int64_t> bitwiseFlag;
    std::optional<std::string> deviceId;
    std::optional<std::string> userId;
    std::vector<WebContentBlockerCategoryRuleDBO> rules;
    std::optional<std::string> slug; // of `KRAPIWebContentBlockerCategorySlugType`
    std::string type;                // of `KRAPIWebContentBlockerCategoryType`
    CODING_RECORD(WebContentBlockerCategoryDBO, id, name, bitwiseFlag, deviceId, userId, rules, slug, type)
    STORED_CLASS(WebContentBlockerCategoryDBO, id)

    WebContentBlockerCategoryDBO() = default;
    /// Belongs to no device and no user.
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
