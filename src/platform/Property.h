#pragma once
// A value as configuration dictionaries and preference stores hold it.

#include "platform/Bytes.h"
#include "platform/Clock.h"

#include <map>
#include <optional>
#include <string>
#include <utility>
#include <variant>

namespace platform {

struct Property;
using PropertyList = std::vector<Property>;
using PropertyMap = std::map<std::string, Property>;

/// Boolean, whole number, real number, text, date, bytes, list or dictionary. Numbers keep the kind they
/// were given; the getters answer nothing for a value of another kind.
struct Property {
    std::variant<bool, std::int64_t, std::uint64_t, double, std::string, Date, Bytes, PropertyList, PropertyMap> value;

    Property() : value(false) {}
    template <class T>
        requires(!std::is_same_v<std::remove_cvref_t<T>, Property>)
    Property(T&& v) : value(stored(std::forward<T>(v))) {}

    template <class T>
    const T* as() const {
        return std::get_if<T>(&value);
    }

    /// A Boolean or any number that T holds exactly.
    template <class T>
    std::optional<T> number() const;

    /// A Boolean or any number as T: a fraction is cut off, and what does not fit wraps round.
    template <class T>
        requires std::is_integral_v<T>
    std::optional<T> truncated() const;

    friend bool operator==(const Property&, const Property&) = default;

private:
    template <class T>
    static auto stored(T&& v) {
        using V = std::remove_cvref_t<T>;
        if constexpr (std::is_same_v<V, bool>)
            return v;
        else if constexpr (std::is_unsigned_v<V>)
            return static_cast<std::uint64_t>(v);
        else if constexpr (std::is_integral_v<V>)
            return static_cast<std::int64_t>(v);
        else if constexpr (std::is_floating_point_v<V>)
            return static_cast<double>(v);
        else if constexpr (!std::is_same_v<V, std::string> && std::is_convertible_v<T, std::string_view>)
            return std::string(std::string_view(v));
        else
            return V(std::forward<T>(v));
    }
};

template <class T>
std::optional<T> Property::number() const {
    return std::visit(
        [](const auto& v) -> std::optional<T> {
            using V = std::remove_cvref_t<decltype(v)>;
            if constexpr (std::is_same_v<V, bool>) {
                return static_cast<T>(v);
            } else if constexpr (std::is_integral_v<V> && std::is_integral_v<T>) {
                if (std::in_range<T>(v)) return static_cast<T>(v);
                return std::nullopt;
            } else if constexpr (std::is_arithmetic_v<V>) {
                auto wide = static_cast<double>(v);
                if constexpr (std::is_integral_v<T>) {
                    // The bounds as doubles: the upper one is exact as a power of two, and not allowed itself.
                    if (!(wide >= static_cast<double>(std::numeric_limits<T>::min()) &&
                          wide < 2 * static_cast<double>(T(1) << (std::numeric_limits<T>::digits - 1))))
                        return std::nullopt;
                }
                T exact = static_cast<T>(wide);
                return static_cast<double>(exact) == wide ? std::optional<T>(exact) : std::nullopt;
            } else {
                return std::nullopt;
            }
        },
        value);
}

template <class T>
    requires std::is_integral_v<T>
std::optional<T> Property::truncated() const {
    return std::visit(
        [](const auto& v) -> std::optional<T> {
            using V = std::remove_cvref_t<decltype(v)>;
            if constexpr (std::is_floating_point_v<V>) {
                if (!(v > -0x1p63 && v < 0x1p63)) return T{};
                return static_cast<T>(static_cast<std::int64_t>(v));
            } else if constexpr (std::is_arithmetic_v<V>) {
                return static_cast<T>(v);
            } else {
                return std::nullopt;
            }
        },
        value);
}

} // namespace platform
