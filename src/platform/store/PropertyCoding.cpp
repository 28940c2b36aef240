/*
 * Turns a property into bytes that tell their own length, and back. `write` and `writeContent`
 * call each other for nested values, and `Reader` mirrors them, taking bytes off the front of one
 * view. A misfit sets `failed_` and empties the input instead of returning at once; `readAll`
 * looks at it in the end. Both sides must change together, or stored values no longer read back.
 */
#include "platform/store/PropertyCoding.h"

#include <bit>

namespace platform::store {

namespace {

// A value is stored as a tag, the length of its content in 8 bytes where it varies, and the content: numbers in
// 8 bytes, lists and dictionaries as their parts one after the other. The tags are the places in the variant.

void writeNumber(Bytes& out, std::uint64_t number) {
    // Lowest byte first, whatever the machine's order: 258 becomes 2, 1 and six zeros.
    for (int shift = 0; shift < 64; shift += 8) out.push_back(static_cast<std::uint8_t>(number >> shift));
}

void write(Bytes& out, const Property& property);

// The text "ab" gives its length 2 in eight bytes and then the two letters, 11 bytes with the tag.
// A bool is integral and takes eight bytes as well.
template <class T>
void writeContent(Bytes& out, const T& value) {
    if constexpr (std::is_integral_v<T>) {
        writeNumber(out, static_cast<std::uint64_t>(value));
    } else if constexpr (std::is_same_v<T, double>) {
        writeNumber(out, std::bit_cast<std::uint64_t>(value));
    } else if constexpr (std::is_same_v<T, Date>) {
        writeContent(out, value.secondsSince1970);
    } else {
        writeNumber(out, value.size());
        if constexpr (std::is_same_v<T, PropertyList>) {
            for (const Property& element : value) write(out, element);
        } else if constexpr (std::is_same_v<T, PropertyMap>) {
            for (const auto& [key, element] : value) {
                // Without a tag, as the reader takes every key for a text.
                writeContent(out, key);
                write(out, element);
            }
        } else {
            out.insert(out.end(), value.begin(), value.end());
        }
    }
}

void write(Bytes& out, const Property& property) {
    // Reordering the variant's alternatives would change the meaning of values already stored.
    out.push_back(static_cast<std::uint8_t>(property.value.index()));
    std::visit([&](const auto& value) { writeContent(out, value); }, property.value);
}

/// Reads back; anything that does not fit leaves `failed` set.
class Reader {
public:
    explicit Reader(ByteView bytes) : left_(bytes) {}

    std::optional<Property> readAll() {
        Property property = read(0);
        // A whole value followed by even one more byte is refused.
        if (failed_ || !left_.empty()) return std::nullopt;
        return property;
    }

private:
    ByteView take(std::uint64_t count) {
        // Checked before slicing, so a damaged length, however large, never reaches `first`.
        if (count > left_.size()) {
            failed_ = true;
            left_ = {};
            return {};
        }
        ByteView taken = left_.first(count);
        left_ = left_.subspan(count);
        return taken;
    }
    std::uint64_t number() {
        std::uint64_t result = 0;
        int shift = 0;
        // Short input gives no bytes here and so the number 0, which as a length or count asks for
        // nothing more.
        for (std::uint8_t byte : take(8)) {
            result |= static_cast<std::uint64_t>(byte) << shift;
            shift += 8;
        }
        return result;
    }
    std::string text() { return std::string(textOf(take(number()))); }

    Property read(int depth) {
        ByteView tag = take(1);
        // Bounds the recursion, so that deeply nested input can't exhaust the stack: a value at
        // depth 100 is still read, one at 101 fails.
        if (tag.empty() || depth > 100) {
            failed_ = true;
            return {};
        }
        switch (tag[0]) {
        case 0: return number() != 0;
        case 1: return static_cast<std::int64_t>(number());
        case 2: return number();
        case 3: return std::bit_cast<double>(number());
        case 4: return text();
        case 5: return Date{std::bit_cast<double>(number())};
        case 6: {
            ByteView bytes = take(number());
            return Bytes(bytes.begin(), bytes.end());
        }
        case 7: {
            PropertyList list;
            // Each element needs at least its tag byte, so a count too large for the input fails
            // soon after the bytes run out.
            for (std::uint64_t count = number(); count > 0 && !failed_; --count) list.push_back(read(depth + 1));
            return list;
        }
        case 8: {
            PropertyMap map;
            for (std::uint64_t count = number(); count > 0 && !failed_; --count) {
                // Read in a statement of its own, since the order in which a call's arguments are
                // evaluated is unspecified. Of equal keys the last one wins.
                std::string key = text();
                map.insert_or_assign(std::move(key), read(depth + 1));
            }
            return map;
        }
        default: failed_ = true; return {};
        }
    }

    ByteView left_;
    bool failed_ = false;
};

} // namespace

Bytes encodeProperty(const Property& property) {
    Bytes bytes;
    write(bytes, property);
    return bytes;
}

std::optional<Property> decodeProperty(ByteView bytes) { return Reader(bytes).readAll(); }

} // namespace platform::store
