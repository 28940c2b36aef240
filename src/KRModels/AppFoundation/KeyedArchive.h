#pragma once
// Values in a dictionary, under the names of an enumeration's cases:
//
//     KeyedArchive::encode(archive, count, CodingKeys::count);
//     auto count = KeyedArchive::decodeInteger(archive, CodingKeys::count);

#include "coding/Enum.h"
#include "platform/Property.h"

namespace kestovane::KeyedArchive {

/// Null when there is none.
template <coding::ListedEnum Key>
const platform::Property* find(const platform::PropertyMap& archive, Key key) {
    auto found = archive.find(std::string(coding::rawValue(key)));
    return found == archive.end() ? nullptr : &found->second;
}

template <class T, coding::ListedEnum Key>
void encode(platform::PropertyMap& archive, T value, Key forKey) {
    archive.insert_or_assign(std::string(coding::rawValue(forKey)), platform::Property(std::move(value)));
}
/// An absent value takes the place of an earlier one, too.
template <class T, coding::ListedEnum Key>
void encode(platform::PropertyMap& archive, std::optional<T> value, Key forKey) {
    if (value)
        encode(archive, *std::move(value), forKey);
    else
        archive.erase(std::string(coding::rawValue(forKey)));
}

/// 0 when there is none.
template <coding::ListedEnum Key>
std::int64_t decodeInteger(const platform::PropertyMap& archive, Key forKey) {
    const platform::Property* value = find(archive, forKey);
    return value ? value->number<std::int64_t>().value_or(0) : 0;
}
template <coding::ListedEnum Key>
bool decodeBool(const platform::PropertyMap& archive, Key forKey) {
    return decodeInteger(archive, forKey) != 0;
}
/// Absent also when the value is of another kind.
template <class T, coding::ListedEnum Key>
std::optional<T> decodeObject(const platform::PropertyMap& archive, Key forKey) {
    const platform::Property* value = find(archive, forKey);
    const T* object = value ? value->as<T>() : nullptr;
    return object ? std::optional<T>(*object) : std::nullopt;
}
/// All of them must be of that kind.
template <class T, coding::ListedEnum Key>
std::optional<std::vector<T>> decodeObjects(const platform::PropertyMap& archive, Key forKey) {
    auto list = decodeObject<platform::PropertyList>(archive, forKey);
    if (!list) return std::nullopt;
    std::vector<T> objects;
    for (const platform::Property& element : *list) {
        const T* object = element.as<T>();
        if (!object) return std::nullopt;
        objects.push_back(*object);
    }
    return objects;
}

} // namespace kestovane::KeyedArchive
