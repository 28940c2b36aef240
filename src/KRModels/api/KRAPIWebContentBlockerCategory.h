#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The categories that the service defines. Others have no slug.
CODING_ENUM_NAMES(KRAPIWebContentBlockerCategorySlugType, adult, drugs, gambling, spam, weapons, tobacco, phishing,
                  hate_and_profanity, malware)

CODING_ENUM_NAMES(KRAPIWebContentBlockerCategoryType, default_, user, selected)
/// Ends the path of a request for categories of the type.
constexpr std::string_view filter(KRAPIWebContentBlockerCategoryType type) {
    return type == KRAPIWebContentBlockerCategoryType::default_ ? "?type=default" : "";
}

struct KRAPIWebContentBlockerCategoryRule {
    std::string value;
    std::string type;
    CODING_RECORD(KRAPIWebContentBlockerCategoryRule, value, type)
};

struct WebContentBlockerCategoryDBO;

/// A kind of websites that can be blocked.
struct KRAPIWebContentBlockerCategory {
    std::string id;
    std::string name;
    std::optional<std::int64_t> bitwiseFlag; // its bits in the mask of categories
    std::vector<KRAPIWebContentBlockerCategoryRule> rules;
    std::optional<KRAPIWebContentBlockerCategorySlugType> slug;
    KRAPIWebContentBlockerCategoryType type = KRAPIWebContentBlockerCategoryType::default_;
    std::optional<std::string> deviceId;
    std::optional<std::string> userId;
    CODING_RECORD(KRAPIWebContentBlockerCategory, id, name, bitwiseFlag, rules, slug, type, deviceId, userId)

    /// An unknown slug is absent, an unknown type the default one.
    static KRAPIWebContentBlockerCategory from(const WebContentBlockerCategoryDBO&);
};

} // namespace kestovane
