#pragma once
// How each kind of value stands in the preferences that the application and the tunnel share.
//
// Booleans, numbers, texts, data and dates stand as themselves; an enumeration as its raw value; all else, lists
// and records, as JSON data. Reading is forgiving with plain values: numbers may stand as text, and Booleans as
// "yes" or "no".

#include "KRModels/AppFoundation/UuidBridges.h"
#include "coding/Json.h"
#include "platform/Property.h"

#include <set>

namespace kestovane {

/// A type as the log calls it: "Set<String>", "OnboardingCompletedTask".
struct StoredType {
    const std::type_info& type; // of the elements, for a set
    bool isSet = false;
    std::string name() const;
};

/// The text of the JSON. Nothing, and a line in the log, when JSON has no words for it.
std::optional<platform::Property> jsonData(const coding::Json&, StoredType);

/// Specialise it for a type that stands in another way.
template <class T>
struct StoredForm {
    /// Nothing when the value can't be written; the old one then stays.
    static std::optional<platform::Property> save(const T& value) {
        return jsonData(coding::encode(value), {typeid(T)});
    }
    static std::optional<T> load(const platform::Property& stored) {
        const auto* data = stored.as<platform::Bytes>();
        if (!data) return std::nullopt;
        auto value = coding::fromJson<T>(platform::textOf(*data));
        return value ? std::optional<T>(std::move(*value)) : std::nullopt;
    }
};

template <>
struct StoredForm<bool> {
    static std::optional<platform::Property> save(bool value) { return value; }
    static std::optional<bool> load(const platform::Property&);
};
template <>
struct StoredForm<std::int64_t> {
    static std::optional<platform::Property> save(std::int64_t value) { return value; }
    static std::optional<std::int64_t> load(const platform::Property&);
};
template <>
struct StoredForm<double> {
    static std::optional<platform::Property> save(double value) { return value; }
    static std::optional<double> load(const platform::Property&);
};
template <>
struct StoredForm<std::string> {
    static std::optional<platform::Property> save(const std::string& value) { return value; }
    static std::optional<std::string> load(const platform::Property&);
};

template <class T>
    requires std::is_same_v<T, platform::Bytes> || std::is_same_v<T, platform::Date>
struct StoredForm<T> {
    static std::optional<platform::Property> save(const T& value) { return value; }
    static std::optional<T> load(const platform::Property& stored) {
        const T* value = stored.as<T>();
        return value ? std::optional<T>(*value) : std::nullopt;
    }
};

template <>
struct StoredForm<platform::Uuid> : DefaultsUUIDBridge {};
template <>
struct StoredForm<std::vector<platform::Uuid>> : DefaultsUUIDArrayBridge {};

template <coding::ListedEnum E>
    requires(!coding::ObjectEnum<E>)
struct StoredForm<E> {
    static std::optional<platform::Property> save(E value) { return coding::rawValue(value); }
    static std::optional<E> load(const platform::Property& stored) {
        if constexpr (std::is_integral_v<coding::RawValue<E>>) {
            auto raw = stored.as<bool>() ? std::nullopt : stored.number<coding::RawValue<E>>();
            return raw ? coding::fromRaw<E>(*raw) : std::nullopt;
        } else {
            const auto* raw = stored.as<std::string>();
            return raw ? coding::fromRaw<E>(*raw) : std::nullopt;
        }
    }
};

/// A list of enumeration cases is a list of their raw values.
template <coding::ListedEnum E>
    requires(!coding::ObjectEnum<E>)
struct StoredForm<std::vector<E>> {
    static std::optional<platform::Property> save(const std::vector<E>& values) {
        platform::PropertyList list;
        for (E value : values) list.push_back(*StoredForm<E>::save(value));
        return list;
    }
    static std::optional<std::vector<E>> load(const platform::Property& stored) {
        const auto* list = stored.as<platform::PropertyList>();
        if (!list) return std::nullopt;
        std::vector<E> values;
        for (const platform::Property& element : *list) {
            auto value = StoredForm<E>::load(element);
            if (!value) return std::nullopt;
            values.push_back(*value);
        }
        return values;
    }
};

/// A dictionary stands as one; it reads only when every value is of its kind.
template <class T>
struct StoredForm<std::map<std::string, T>> {
    static std::optional<platform::Property> save(const std::map<std::string, T>& values) {
        platform::PropertyMap map;
        for (const auto& [key, value] : values) map.emplace(key, value);
        return map;
    }
    static std::optional<std::map<std::string, T>> load(const platform::Property& stored) {
        const auto* map = stored.as<platform::PropertyMap>();
        if (!map) return std::nullopt;
        std::map<std::string, T> values;
        for (const auto& [key, element] : *map) {
            const T* value = element.template as<T>();
            if (!value) return std::nullopt;
            values.emplace(key, *value);
        }
        return values;
    }
};

/// "Failure decoding data of type Set<String>: …"
void logDecodingFailure(StoredType, const platform::Error&);

/// A set is JSON data with an array, whatever its elements are.
template <class T>
struct DefaultsSetBridge {
    static std::optional<platform::Property> save(const std::set<T>& values) {
        return jsonData(coding::encode(std::vector<T>(values.begin(), values.end())), {typeid(T), true});
    }
    static std::optional<std::set<T>> load(const platform::Property& stored) {
        const auto* data = stored.as<platform::Bytes>();
        if (!data) return std::nullopt;
        auto values = coding::fromJson<std::vector<T>>(platform::textOf(*data));
        if (values) return std::set<T>(values->begin(), values->end());
        logDecodingFailure({typeid(T), true}, values.error());
        return std::nullopt;
    }
};
template <class T>
struct StoredForm<std::set<T>> : DefaultsSetBridge<T> {};

} // namespace kestovane
