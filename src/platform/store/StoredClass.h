#pragma once
// What makes a record a class of the object database (platform/store/ObjectStore.h). A record with a field list
// (coding/Record.h) names its primary key, a text or an identifier:
//
//     struct Country {
//         std::string code;
//         std::string name;
//         std::vector<platform::store::Link<Country>> neighbours;
//         CODING_RECORD(Country, code, name, neighbours)
//         STORED_CLASS(Country, code)
//     };
//
// Its objects have a table of their own, named after the record, with a column for each field; others refer to them
// by a Link. A record without a primary key is part of the object that holds it, and goes with it.
//
// A class may add
//     static constexpr std::string_view storedKept[] = {"name"};
// for the properties that the program itself looks after: refreshing a stored object leaves them alone;
//     static constexpr std::string_view storedKeptThroughLinks[] = {"name"};
// for those that are also left alone when the object arrives with one that links to it; and
//     static constexpr std::string_view storedSealed[] = {"name"};
// for texts that nobody may read in the file, whether or not the file is encrypted. The primary key comes before them
// in the field list.

#include "platform/Uuid.h"

#include <memory>

#define STORED_CLASS(Type, key)                                                                                        \
    static constexpr std::string_view storedClass = #Type;                                                             \
    static constexpr std::string_view storedKey = #key;                                                                \
    static const auto& storedKeyOf(const Type& object) { return object.key; }

namespace platform::store {

/// A database file: its device, its number there, and when it was made, as a later file may get the same number.
using FileIdentity = std::tuple<std::uint64_t, std::uint64_t, std::int64_t>;

inline std::string keyText(const std::string& key) { return key; }
inline std::string keyText(const Uuid& key) { return key.text(); }

/// A reference to another stored object, or to none. Holds that object: a new one, to be stored with the one that
/// refers to it, or a stored one as it was when it was read. Copies share it, and nobody changes it.
template <class T>
class Link {
public:
    using Object = T;

    Link() = default;
    Link(T object) : object_(std::make_shared<const T>(std::move(object))) {}
    Link(std::shared_ptr<T> object) : object_(std::move(object)) {}

    explicit operator bool() const { return object_ != nullptr; }
    /// A new object when there is none.
    const T& operator*() const {
        static const T none;
        return object_ ? *object_ : none;
    }
    const T* operator->() const { return &**this; }

    /// Whether both lead to the same object, whatever its other properties are.
    friend bool operator==(const Link& a, const Link& b) { return a.key() == b.key(); }

private:
    friend class ObjectStore;
    std::optional<std::string> key() const {
        if (storedKey_ || !object_) return storedKey_;
        return keyText(T::storedKeyOf(*object_));
    }

    std::shared_ptr<const T> object_;
    std::optional<std::string> storedKey_; // when it was read from a database
    FileIdentity storedIn_;                // which one
};

} // namespace platform::store
