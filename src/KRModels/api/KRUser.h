#pragma once

#include "coding/Record.h"
#include "platform/Error.h"
#include "platform/Uuid.h"

#include <concepts>

namespace kestovane {

/// Whoever holds a user's identifier.
template <class User>
concept KRUserProtocol = requires(const User& user) {
    { user.id } -> std::convertible_to<platform::Uuid>;
};

struct KRUser {
    /// Whether the user gets the newsletter. Numbers that this version doesn't know are kept.
    struct NewsletterSubscriptionType {
        std::int16_t rawValue = 0;
        static const NewsletterSubscriptionType off, on;
        friend bool operator==(NewsletterSubscriptionType, NewsletterSubscriptionType) = default;
    };
};
inline constexpr KRUser::NewsletterSubscriptionType KRUser::NewsletterSubscriptionType::off{0};
inline constexpr KRUser::NewsletterSubscriptionType KRUser::NewsletterSubscriptionType::on{1};

} // namespace kestovane

template <>
struct coding::Codec<kestovane::KRUser::NewsletterSubscriptionType> {
    static Json encode(kestovane::KRUser::NewsletterSubscriptionType);
    static platform::Result<kestovane::KRUser::NewsletterSubscriptionType> decode(const Json&, const Path&);
};
