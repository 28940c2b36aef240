#pragma once
// One case list per enumeration gives its raw values, parsing, all cases and JSON.
//
//     CODING_ENUM(Transport, std::string_view, (tcp, "TCP"), (udp, "UDP"))
//     CODING_ENUM(Level, int, (low, 1), (high, 5))
//     CODING_ENUM_NAMES(State, idle, running, static_)        // raw value = case name: "static"
//
// Inside a class, write CODING_NESTED_ENUM and CODING_NESTED_ENUM_NAMES instead.
//
// JSON of any other value is refused, unless the enumeration names the case to read it as:
//     constexpr auto codingFallback(Transport) { return Transport::tcp; }
// One that stands in JSON as an object, {"idle":{}}, says so:
//     constexpr void codingAsObject(State) {}

#include "coding/Record.h"

#include <array>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace coding {

template <class E, class Raw>
struct EnumCase {
    E value;
    Raw raw;
    std::string_view name; // without the underscore that C++ keywords take
};

/// Enumerations with a case list; `codingCases` is found beside the enumeration.
template <class E>
concept ListedEnum = std::is_enum_v<E> && requires(E e) { codingCases(e); };

template <class E>
concept ObjectEnum = ListedEnum<E> && requires(E e) { codingAsObject(e); };

template <ListedEnum E>
inline constexpr auto caseTable = codingCases(E{});

template <ListedEnum E>
using RawValue = std::remove_cvref_t<decltype(caseTable<E>[0].raw)>;

template <ListedEnum E>
constexpr const EnumCase<E, RawValue<E>>* findCase(E value) {
    for (const auto& entry : caseTable<E>)
        if (entry.value == value) return &entry;
    return nullptr;
}

template <ListedEnum E>
constexpr RawValue<E> rawValue(E value) {
    const auto* found = findCase(value);
    return found ? found->raw : RawValue<E>{};
}

template <ListedEnum E>
constexpr std::string_view caseName(E value) {
    const auto* found = findCase(value);
    return found ? found->name : std::string_view();
}

/// The case with this raw value; nothing when there is none.
template <ListedEnum E>
constexpr std::optional<E> fromRaw(const std::type_identity_t<RawValue<E>>& raw) {
    for (const auto& entry : caseTable<E>)
        if (entry.raw == raw) return entry.value;
    return std::nullopt;
}

/// In the order of the list.
template <ListedEnum E>
std::vector<E> allCases() {
    std::vector<E> cases;
    for (const auto& entry : caseTable<E>) cases.push_back(entry.value);
    return cases;
}

} // namespace coding

#define CODING_ENUM(Type, Raw, ...) CODING_ENUM_WITH(inline, Type, Raw, __VA_ARGS__)
#define CODING_NESTED_ENUM(Type, Raw, ...) CODING_ENUM_WITH(friend, Type, Raw, __VA_ARGS__)
#define CODING_ENUM_NAMES(Type, ...) CODING_ENUM_NAMES_WITH(inline, Type, __VA_ARGS__)
#define CODING_NESTED_ENUM_NAMES(Type, ...) CODING_ENUM_NAMES_WITH(friend, Type, __VA_ARGS__)

#define CODING_ENUM_WITH(linkage, Type, Raw, ...)                                                                      \
    enum class Type { CODING_FOR_EACH(CODING_ENUM_DECLARE_PAIR, Type, __VA_ARGS__) };                                  \
    linkage constexpr auto codingCases(Type) {                                                                         \
        using Self = Type;                                                                                             \
        using Case = ::coding::EnumCase<Self, Raw>;                                                                    \
        return std::to_array<Case>({CODING_FOR_EACH(CODING_ENUM_PAIR, Self, __VA_ARGS__)});                            \
    }
#define CODING_ENUM_NAMES_WITH(linkage, Type, ...)                                                                     \
    enum class Type { __VA_ARGS__ };                                                                                   \
    linkage constexpr auto codingCases(Type) {                                                                         \
        using Self = Type;                                                                                             \
        using Case = ::coding::EnumCase<Self, std::string_view>;                                                       \
        return std::to_array<Case>({CODING_FOR_EACH(CODING_ENUM_NAME, Self, __VA_ARGS__)});                            \
    }
#define CODING_ENUM_DECLARE_PAIR(Self, pair) CODING_ENUM_FIRST pair,
#define CODING_ENUM_FIRST(name, ...) name
#define CODING_ENUM_PAIR(Self, pair) CODING_ENUM_PAIR_(Self, CODING_UNWRAP pair)
#define CODING_ENUM_PAIR_(...) CODING_ENUM_PAIR_2(__VA_ARGS__)
#define CODING_ENUM_PAIR_2(Self, name, raw) {Self::name, raw, ::coding::keyOf(#name)},
#define CODING_ENUM_NAME(Self, name) {Self::name, ::coding::keyOf(#name), ::coding::keyOf(#name)},
