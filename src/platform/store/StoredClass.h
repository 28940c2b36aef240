#pragma once
// What makes a record a class of the object database (platform/store/ObjectStore.h). A record with a field list
// (coding/Record.h) names its primary key:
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
// by a Link. A record without a primary key is part of whatever record holds it, and goes with it.
//
// A class may add `static constexpr std::string_view storedKept[] = {"name"};` for the properties that only the
// program itself sets: refreshing a stored object keeps theirs.

#include <memory>
#include <string_view>

#define STORED_CLASS(Type, key)                                                                                        \
    static constexpr std::string_view storedClass = #Type;                                                             \
    static constexpr std::string_view storedKey = #key;                                                                \
    static const auto& storedKeyOf(const Type& object) { return object.key; }

namespace platform::store {

/// A reference to another stored object, or to none. Holds that object: a new one, to be stored with the one that
/// refers to it, or a stored one as it was when it was read. Copies share it, and nobody changes it.
template <class T>
class Link {
public:
    Link() = default;
    Link(T object) : object_(std::make_shared<const T>(std::move(object))) {}
    Link(std::shared_ptr<T> object) : object_(std::move(object)) {}

    explicit operator bool() const { return object_ != nullptr; }
    const T& operator*() const { return *object_; }
    const T* operator->() const { return object_.get(); }

    /// Whether both lead to the same object, whatever its other properties are.
    friend bool operator==(const Link& a, const Link& b) {
        if (!a || !b) return !a && !b;
        return T::storedKeyOf(*a) == T::storedKeyOf(*b);
    }

private:
    std::shared_ptr<const T> object_;
};

} // namespace platform::store
