/*
 * Writes the subscription type as its bare number and reads back any 16-bit integer, so 7 stays 7.
 */
#include "KRModels/api/KRUser.h"

#include "coding/Json.h"

using Type = kestovane::KRUser::NewsletterSubscriptionType;

coding::Json coding::Codec<Type>::encode(Type type) { return type.rawValue; }

platform::Result<Type> coding::Codec<Type>::decode(const Json& json, const Path& path) {
    auto rawValue = coding::decode<std::int16_t>(json, path);
    if (!rawValue) return platform::fail(rawValue.error());
    return Type{*rawValue};
}
