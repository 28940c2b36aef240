#pragma once
// Reads and writes JSON for records, enumerations, messages and plain values.
//
// Reading is strict: a missing required key, null in its place, or a value of the wrong kind fails the whole
// value, with a DecodingError inside the Error; unknown keys are ignored. A Boolean is no number, and an
// integer must be whole and fit its type. Writing leaves out absent optional values. No error's text holds a
// value that was read: it may be a password.
//
// A value without a JSON form is written as `notEncodable()`, and so is every record, list or map that holds one.
//
// Dates are seconds since 2001-01-01 UTC, bytes padded Base64, UUIDs upper-case text.

#include "coding/Enum.h"
#include "platform/Bytes.h"
#include "platform/Clock.h"
#include "platform/Error.h"
#include "platform/Uuid.h"

#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <variant>

namespace coding {

using platform::Error;
using platform::Result;

struct DecodingError {
    enum class Kind { keyNotFound, valueNotFound, typeMismatch, dataCorrupted };
    Kind kind;
    std::string path;   // "servers[2].host"; "" for the whole value
    std::string record; // the innermost one on the path: "Server"
    std::string description;
};

/// Where in the document a value stands; only looked at when something fails.
struct Path {
    const Path* parent = nullptr;
    std::string_view key{};
    std::size_t index = 0;
    std::string_view record{}; // that has the key
    std::string text() const;
};
Error decodingError(DecodingError::Kind kind, const Path& path, std::string description);

/// How a type is coded. Specialise it for a type with rules of its own; records, listed enumerations and
/// variants of cases need nothing.
///     static Json encode(const T&);
///     static Result<T> decode(const Json&, const Path&);
template <class T>
struct Codec;

template <class T>
Json encode(const T& value) {
    return Codec<T>::encode(value);
}
template <class T>
Result<T> decode(const Json& json, const Path& path = {}) {
    return Codec<T>::decode(json, path);
}

inline Json notEncodable() { return Json::value_t::discarded; }

/// "expected an object, found null"
Error wrongKind(const Path& path, std::string_view expected, const Json& found);
/// The value at `path`, which ends with a key of `object`; null when it is absent, with `error` set when it is
/// required.
const Json* fieldOf(const Json& object, bool isOptional, const Path& path, std::optional<Error>& error);

enum class Style { compact, pretty };

/// An object with exactly one key of `names`, and maybe others: which one it is.
Result<std::size_t> onlyKeyOf(const Json& object, std::span<const std::string_view> names, const Path& path);

/// Text of a JSON value. Bytes that are no UTF-8 are replaced, never refused.
std::string textOf(const Json& json, Style style = Style::compact);
/// What follows an object or array in the text.
enum class Rest { refused, ignored };
Result<Json> parse(std::string_view text, Rest rest = Rest::refused);

template <class T>
std::string toJson(const T& value, Style style = Style::compact) {
    return textOf(encode(value), style);
}
template <class T>
Result<T> fromJson(std::string_view text, Rest rest = Rest::refused) {
    Result<Json> json = parse(text, rest);
    if (!json) return platform::fail(json.error());
    return decode<T>(*json);
}

// MARK: plain values

template <>
struct Codec<bool> {
    static Json encode(bool value) { return value; }
    static Result<bool> decode(const Json&, const Path&);
};
template <>
struct Codec<std::string> {
    static Json encode(const std::string& value) { return value; }
    static Result<std::string> decode(const Json&, const Path&);
};
template <>
struct Codec<double> {
    static Json encode(double value);
    static Result<double> decode(const Json&, const Path&);
};
template <>
struct Codec<platform::Date> {
    static Json encode(platform::Date value) { return Codec<double>::encode(value.secondsSinceReference()); }
    static Result<platform::Date> decode(const Json&, const Path&);
};
template <>
struct Codec<platform::Uuid> {
    static Json encode(const platform::Uuid& value) { return value.text(); }
    static Result<platform::Uuid> decode(const Json&, const Path&);
};
template <>
struct Codec<platform::Bytes> {
    static Json encode(const platform::Bytes&);
    static Result<platform::Bytes> decode(const Json&, const Path&);
};
template <>
struct Codec<Json> {
    static Json encode(const Json& value) { return value; }
    static Result<Json> decode(const Json& json, const Path&) { return json; }
};

/// For values whose JSON is a text: what `read` makes of it, which may be nothing. That fails with `problem`.
template <class T, class Read>
Result<T> decodeText(const Json& json, const Path& path, const Read& read, std::string problem) {
    Result<std::string> text = Codec<std::string>::decode(json, path);
    if (!text) return platform::fail(text.error());
    if (auto value = read(*text)) return T(std::move(*value));
    return platform::fail(decodingError(DecodingError::Kind::dataCorrupted, path, std::move(problem)));
}

Result<std::int64_t> decodeSigned(const Json&, const Path&, std::int64_t lowest, std::int64_t highest);
Result<std::uint64_t> decodeUnsigned(const Json&, const Path&, std::uint64_t highest);

template <std::integral T>
struct Codec<T> {
    static Json encode(T value) { return value; }
    static Result<T> decode(const Json& json, const Path& path) {
        using Limits = std::numeric_limits<T>;
        auto value = [&] {
            if constexpr (std::is_signed_v<T>)
                return decodeSigned(json, path, Limits::min(), Limits::max());
            else
                return decodeUnsigned(json, path, Limits::max());
        }();
        if (!value) return platform::fail(value.error());
        return static_cast<T>(*value);
    }
};

// MARK: enumerations and containers

template <ListedEnum E>
struct Codec<E> {
    using Raw = std::conditional_t<std::is_integral_v<RawValue<E>>, RawValue<E>, std::string>;
    static Json encode(E value) { return Raw(rawValue(value)); }
    static Result<E> decode(const Json& json, const Path& path) {
        Result<Raw> raw = Codec<Raw>::decode(json, path);
        std::optional<E> value = raw ? fromRaw<E>(*raw) : std::nullopt;
        if (value) return *value;
        if constexpr (requires { codingFallback(E{}); }) return codingFallback(E{});
        if (!raw) return platform::fail(raw.error());
        return platform::fail(decodingError(DecodingError::Kind::dataCorrupted, path, "no case has this raw value"));
    }
};

template <ObjectEnum E>
struct Codec<E> {
    static Json encode(E value) {
        Json object;
        object[std::string(caseName(value))] = Json::object();
        return object;
    }
    static Result<E> decode(const Json& json, const Path& path) {
        std::vector<std::string_view> names;
        for (const auto& entry : caseTable<E>) names.push_back(entry.name);
        Result<std::size_t> found = onlyKeyOf(json, names, path);
        if (!found) return platform::fail(found.error());
        const Json& content = json[names[*found]];
        if (!content.is_object()) return platform::fail(wrongKind(Path{&path, names[*found]}, "an object", content));
        return caseTable<E>[*found].value;
    }
};

template <class T>
struct Codec<std::vector<T>> {
    static Json encode(const std::vector<T>& values) {
        Json array = Json::array();
        for (const T& value : values) {
            array.push_back(coding::encode<T>(value));
            if (array.back().is_discarded()) return notEncodable();
        }
        return array;
    }
    static Result<std::vector<T>> decode(const Json& json, const Path& path) {
        if (!json.is_array()) return platform::fail(wrongKind(path, "an array", json));
        std::vector<T> values;
        for (const Json& element : json) {
            Result<T> value = coding::decode<T>(element, Path{&path, {}, values.size()});
            if (!value) return platform::fail(value.error());
            values.push_back(std::move(*value));
        }
        return values;
    }
};

template <class T>
struct Codec<std::map<std::string, T>> {
    static Json encode(const std::map<std::string, T>& values) {
        Json::object_t object; // `Json` would compare each key with all before it
        for (const auto& [key, value] : values)
            if (object.emplace_back(key, coding::encode<T>(value)).second.is_discarded()) return notEncodable();
        return object;
    }
    static Result<std::map<std::string, T>> decode(const Json& json, const Path& path) {
        if (!json.is_object()) return platform::fail(wrongKind(path, "an object", json));
        std::map<std::string, T> values;
        for (const auto& [key, element] : json.items()) {
            Result<T> value = coding::decode<T>(element, Path{&path, key});
            if (!value) return platform::fail(value.error());
            values.insert_or_assign(key, std::move(*value));
        }
        return values;
    }
};

/// Only for optional values inside arrays and maps: as fields, absent ones are left out.
template <class T>
struct Codec<std::optional<T>> {
    static Json encode(const std::optional<T>& value) { return value ? coding::encode<T>(*value) : Json(); }
    static Result<std::optional<T>> decode(const Json& json, const Path& path) {
        if (json.is_null()) return std::optional<T>();
        Result<T> value = coding::decode<T>(json, path);
        if (!value) return platform::fail(value.error());
        return std::optional<T>(std::move(*value));
    }
};

/// For records that hold one of their own kind.
template <class T>
struct Codec<std::shared_ptr<T>> {
    static Json encode(const std::shared_ptr<T>& value) { return value ? coding::encode<T>(*value) : Json(); }
    static Result<std::shared_ptr<T>> decode(const Json& json, const Path& path) {
        Result<T> value = coding::decode<T>(json, path);
        if (!value) return platform::fail(value.error());
        return std::make_shared<T>(std::move(*value));
    }
};

// MARK: records

template <class T>
concept Record = requires { T::codingFields([](auto, auto) {}); };

template <class T>
inline constexpr bool isOptional = false;
template <class T>
inline constexpr bool isOptional<std::optional<T>> = true;

/// An absent pointer is an absent value.
template <class T>
inline constexpr bool isOptional<std::shared_ptr<T>> = true;

template <class T>
constexpr bool hasDefault(std::string_view key) {
    if constexpr (requires { requires std::is_same_v<decltype(T::codingDefaults), const bool>; }) {
        return T::codingDefaults;
    } else if constexpr (requires { T::codingDefaults; }) {
        for (std::string_view known : T::codingDefaults)
            if (known == key) return true;
    }
    return false;
}

template <Record T>
struct Codec<T> {
    static Json encode(const T& record) {
        Json object = Json::object();
        bool isWhole = true;
        T::codingFields([&]<class F, class Owner>(std::string_view key, F Owner::* member) {
            if constexpr (isOptional<F>) {
                if (!(record.*member)) return;
            }
            Json value = coding::encode<F>(record.*member);
            isWhole = isWhole && !value.is_discarded();
            object.push_back({std::string(key), std::move(value)});
        });
        return isWhole ? std::move(object) : notEncodable();
    }

    static Result<T> decode(const Json& given, const Path& path) {
        if (!given.is_object()) return platform::fail(wrongKind(path, "an object", given));
        const Json* object = &given;
        Json upgraded;
        if constexpr (requires(Json& json) { T::codingUpgrade(json, path); }) {
            upgraded = given;
            if (Result<> outcome = T::codingUpgrade(upgraded, path); !outcome) return platform::fail(outcome.error());
            object = &upgraded;
        }
        T record{};
        std::optional<Error> error;
        T::codingFields([&]<class F, class Owner>(std::string_view key, F Owner::* member) {
            if (error) return;
            const Path here{&path, key, 0, T::codingName};
            const Json* value = fieldOf(*object, isOptional<F> || hasDefault<T>(key), here, error);
            if (!value) return;
            Result<F> decoded = coding::decode<F>(*value, here);
            if (decoded)
                record.*member = std::move(*decoded);
            else
                error = decoded.error();
        });
        if (error) return platform::fail(*error);
        return record;
    }
};

// MARK: messages

template <class T>
concept MessageCase = Record<T> && requires { T::codingCase; };

template <MessageCase... Cases>
struct Codec<std::variant<Cases...>> {
    using Message = std::variant<Cases...>;

    static Json encode(const Message& message) {
        return std::visit(
            []<class C>(const C& value) {
                Json object = Json::object();
                object[std::string(C::codingCase)] = coding::encode<C>(value);
                return object;
            },
            message);
    }

    static Result<Message> decode(const Json& json, const Path& path) {
        static constexpr std::string_view names[] = {Cases::codingCase...};
        Result<std::size_t> found = onlyKeyOf(json, names, path);
        if (!found) return platform::fail(found.error());
        using Decode = Result<Message> (*)(const Json&, const Path&);
        static constexpr Decode decoders[] = {decodeCase<Cases>...};
        return decoders[*found](json[names[*found]], Path{&path, names[*found]});
    }

private:
    template <class C>
    static Result<Message> decodeCase(const Json& json, const Path& path) {
        Result<C> value = coding::decode<C>(json, path);
        if (!value) return platform::fail(value.error());
        return Message(std::move(*value));
    }
};

} // namespace coding
