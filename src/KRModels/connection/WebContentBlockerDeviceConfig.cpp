/*
 * Converts the web content blocker's setup between its value form and its stored form, and gathers
 * the flags of its categories. Enumerations are stored as text. On reading, an unknown slug or
 * state becomes absent, while an unknown category type becomes the default one.
 */
#include "KRModels/connection/WebContentBlockerDeviceConfig.h"

namespace kestovane {

WebContentBlockerDeviceConfig WebContentBlockerDeviceConfig::from(const WebContentBlockerDeviceConfigDBO& stored) {
    // Filled by position, in the order of the value type, where the user comes before the device.
    // The stored type has them the other way round, and as both are optional strings, a swap would
    // still compile.
    WebContentBlockerDeviceConfig config{stored.id, stored.userId, stored.deviceId, stored.protection, stored.enabled};
    for (const auto& category : stored.categories)
        config.categories.push_back(KRAPIWebContentBlockerCategory::from(*category));
    if (stored.state) config.state = coding::fromRaw<WebContentBlockerState>(*stored.state);
    return config;
}

std::optional<std::int64_t> WebContentBlockerDeviceConfig::categoryBitwiseValue() const {
    std::optional<std::int64_t> mask;
    // Flags 1 and 4 give 5. The mask stays absent until the first flag is found, so a lone flag of
    // 0 gives 0 rather than nothing.
    for (const auto& category : categories)
        if (category.bitwiseFlag) mask = mask.value_or(0) | *category.bitwiseFlag;
    return mask;
}

std::map<std::string, std::int64_t> WebContentBlockerDeviceConfig::categoryFlagsMapping() const {
    std::map<std::string, std::int64_t> flags;
    // A category lacking either its slug or its flag is left out; if a slug occurs twice, the
    // later flag wins.
    for (const auto& category : categories)
        if (category.slug && category.bitwiseFlag)
            flags.insert_or_assign(std::string(coding::rawValue(*category.slug)), *category.bitwiseFlag);
    return flags;
}

KRAPIWebContentBlockerCategory KRAPIWebContentBlockerCategory::from(const WebContentBlockerCategoryDBO& stored) {
    using Slug = KRAPIWebContentBlockerCategorySlugType;
    using Type = KRAPIWebContentBlockerCategoryType;
    return {stored.id,
            stored.name,
            stored.bitwiseFlag,
            stored.rules,
            stored.slug ? coding::fromRaw<Slug>(*stored.slug) : std::nullopt,
            coding::fromRaw<Type>(stored.type).value_or(Type::default_),
            stored.deviceId,
            stored.userId};
}

// The category's own device and user aren't copied, so they are absent after a round trip through
// the stored form, although reading does take them over.
WebContentBlockerCategoryDBO::WebContentBlockerCategoryDBO(const KRAPIWebContentBlockerCategory& category)
    : id(category.id), name(category.name), bitwiseFlag(category.bitwiseFlag), rules(category.rules),
      type(coding::rawValue(category.type)) {
    if (category.slug) slug = coding::rawValue(*category.slug);
}

WebContentBlockerDeviceConfigDBO::WebContentBlockerDeviceConfigDBO(const WebContentBlockerDeviceConfig& config)
    : id(config.id), deviceId(config.deviceId), userId(config.userId), protection(config.protection),
      enabled(config.enabled) {
    // Each category becomes a new stored object with the category's id, in the same order as in
    // the value.
    for (const auto& category : config.categories) categories.push_back(WebContentBlockerCategoryDBO(category));
    if (config.state) state = coding::rawValue(*config.state);
}

} // namespace kestovane
