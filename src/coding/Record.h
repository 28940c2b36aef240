#pragma once
// One field list per record drives its JSON form, both ways, and its equality. This header is light: the
// coder itself is in coding/Json.h, for source files that read or write JSON.
//
//     struct PauseSettings {
//         std::int64_t seconds = 0;
//         std::optional<platform::Date> until;
//         CODING_RECORD(PauseSettings, seconds, until)
//     };
//
// A key is the member's name without a trailing underscore. CODING_RECORD_KEYS takes (member, "key") pairs
// where it is not. CODING_FIELDS and CODING_FIELDS_KEYS are for records with an equality of their own. A record may add
//     static constexpr std::string_view codingDefaults[] = {"until"};
// for the keys that may be missing or null although their members are not optional: they keep their initial
// values then (`static constexpr bool codingDefaults = true;` is for all keys); and
//     static platform::Result<> codingUpgrade(coding::Json&, const coding::Path&);
// to bring an older JSON object into today's form, or to refuse it, before it is read.

#include "coding/ForEach.h"

#include <nlohmann/json_fwd.hpp>
#include <string_view>

namespace coding {

using Json = nlohmann::ordered_json;

// Of coding/Json.h, for headers that declare how their types are coded.
template <class T>
struct Codec;
struct Path;

constexpr std::string_view keyOf(std::string_view member) {
    if (member.ends_with('_')) member.remove_suffix(1);
    return member;
}

} // namespace coding

#define CODING_RECORD(Type, ...)                                                                                       \
    CODING_FIELDS(Type __VA_OPT__(, ) __VA_ARGS__)                                                                     \
    friend bool operator==(const Type&, const Type&) = default;

#define CODING_FIELDS(Type, ...)                                                                                       \
    static constexpr std::string_view codingName = #Type;                                                              \
    template <class Visitor>                                                                                           \
    static void codingFields([[maybe_unused]] Visitor&& visitor) {                                                     \
        using Self = Type;                                                                                             \
        static_assert(sizeof(Self) > 0);                                                                               \
        CODING_FOR_EACH(CODING_FIELD, Self, __VA_ARGS__)                                                               \
    }

#define CODING_RECORD_KEYS(Type, ...)                                                                                  \
    CODING_FIELDS_KEYS(Type, __VA_ARGS__)                                                                              \
    friend bool operator==(const Type&, const Type&) = default;

#define CODING_FIELDS_KEYS(Type, ...)                                                                                  \
    static constexpr std::string_view codingName = #Type;                                                              \
    template <class Visitor>                                                                                           \
    static void codingFields(Visitor&& visitor) {                                                                      \
        using Self = Type;                                                                                             \
        CODING_FOR_EACH(CODING_FIELD_KEY, Self, __VA_ARGS__)                                                           \
    }

#define CODING_FIELD(Self, member) visitor(::coding::keyOf(#member), &Self::member);
#define CODING_FIELD_KEY(Self, pair) CODING_FIELD_KEY_(Self, CODING_UNWRAP pair)
#define CODING_FIELD_KEY_(...) CODING_FIELD_KEY_2(__VA_ARGS__)
#define CODING_FIELD_KEY_2(Self, member, key) visitor(std::string_view(key), &Self::member);
#define CODING_UNWRAP(...) __VA_ARGS__

// A message is a std::variant of cases; its JSON is an object with one key, the name of the case. Each case
// is a record of its own:
//
//     struct Pause {
//         std::uint64_t seconds = 0;
//         CODING_CASE(Pause, "pause", seconds)
//     };
//     using Command = std::variant<Pause, Resume>;       // {"pause":{"seconds":60}}
//
// An unlabelled value has the key "_0": CODING_CASE_KEYS(Type, "name", (value, "_0")).

#define CODING_CASE(Type, name, ...)                                                                                   \
    static constexpr std::string_view codingCase = name;                                                               \
    CODING_RECORD(Type __VA_OPT__(, ) __VA_ARGS__)

#define CODING_CASE_KEYS(Type, name, ...)                                                                              \
    static constexpr std::string_view codingCase = name;                                                               \
    CODING_RECORD_KEYS(Type, __VA_ARGS__)
