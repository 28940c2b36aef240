/*
 * Turns text into a `Json` document and takes checked values out of one. `parse` first measures
 * the nesting, then has the library's event parser drive a `Builder`, which assembles the
 * document. The decoders take a value and its `Path` and answer with a result or with an error
 * that ends up in `decodingError`. A `Path` is a chain of pointers to its callers' own paths, so
 * it becomes text only there, while they still exist. Integers pass through `wholeNumber` as sign
 * and magnitude, so that signed, unsigned and floating values share the range checks.
 */
#include "coding/Json.h"

#include "coding/Text.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace coding {

using platform::fail;
using Kind = DecodingError::Kind;

// Builds the text from the outermost step inwards. The root has no parent and adds nothing; an
// empty key marks an array element. The steps "servers", 2 and "host" give "servers", "servers[2]"
// and "servers[2].host".
std::string Path::text() const {
    if (!parent) return "";
    std::string text = parent->text();
    if (key.empty()) return text + "[" + std::to_string(index) + "]";
    if (!text.empty()) text += '.';
    return text.append(key);
}

Error decodingError(Kind kind, const Path& path, std::string description) {
    std::string where = path.text();
    std::string text = (where.empty() ? "" : where + ": ") + description;
    // Array elements and map keys carry no record name, so the search goes outwards past them to
    // the nearest field of a record. Without one the name stays empty.
    const Path* innermost = &path;
    while (innermost->parent && innermost->record.empty()) innermost = innermost->parent;
    return Error::with(DecodingError{kind, std::move(where), std::string(innermost->record), std::move(description)},
                       std::move(text));
}

Error wrongKind(const Path& path, std::string_view expected, const Json& found) {
    std::string text = "expected " + std::string(expected) + ", found ";
    text += found.is_null() ? "null" : found.type_name();
    return decodingError(found.is_null() ? Kind::valueNotFound : Kind::typeMismatch, path, std::move(text));
}

// `object` must already be known to be an object. A null for a required key is returned like any
// value: the codec of the field's type then decides, and most report it through `wrongKind` as
// `valueNotFound`. The pointer leads into `object` and lives no longer than the member there.
const Json* fieldOf(const Json& object, bool isOptional, const Path& path, std::optional<Error>& error) {
    auto found = object.find(path.key);
    if (found == object.end()) {
        if (!isOptional) error = decodingError(Kind::keyNotFound, path, "missing");
        return nullptr;
    }
    if (isOptional && found->is_null()) return nullptr;
    return &*found;
}

// The result is an index into `names`, which callers use for their own tables. Of the names
// "pause" and "resume", {"pause":{},"x":1} gives 0; an object with both or neither fails.
Result<std::size_t> onlyKeyOf(const Json& object, std::span<const std::string_view> names, const Path& path) {
    if (!object.is_object()) return fail(wrongKind(path, "an object", object));
    std::size_t count = 0, found = 0;
    for (std::size_t i = 0; i < names.size(); ++i)
        if (object.contains(names[i])) ++count, found = i;
    if (count == 1) return found;
    return fail(decodingError(Kind::typeMismatch, path, "Invalid number of keys found, expected one."));
}

std::string textOf(const Json& json, Style style) {
    // An indent of -1 keeps everything on one line. The library's default error handler would
    // throw on invalid UTF-8.
    return json.dump(style == Style::pretty ? 2 : -1, ' ', false, Json::error_handler_t::replace);
}

namespace {

/// Puts the document together. The library would look through all keys of an object for each one that it adds, which is
/// fastest with few of them, but keeps it busy for seconds with an object of many.
class Builder final : public nlohmann::json_sax<Json> {
public:
    Json document;
    std::size_t errorAt = 1; // counted from 1

    bool null() override { return add(nullptr); }
    bool boolean(bool value) override { return add(value); }
    bool number_integer(std::int64_t value) override { return add(value); }
    bool number_unsigned(std::uint64_t value) override { return add(value); }
    bool number_float(double value, const std::string&) override { return add(value); }
    bool string(std::string& value) override { return add(std::move(value)); }
    bool binary(Json::binary_t&) override { return false; } // JSON has none
    bool start_object(std::size_t) override { return open(Json::object()); }
    bool end_object() override { return close(); }
    bool start_array(std::size_t) override { return open(Json::array()); }
    bool end_array() override { return close(); }

    // Finds or appends the member and aims `member_` at its value, which the next event fills. A
    // repeated key keeps its first position: {"a":1,"b":2,"a":3} becomes {"a":3,"b":2}.
    bool key(std::string& name) override {
        auto& members = open_.back().value->get_ref<Json::object_t&>();
        const std::size_t place = placeOf(name, members);
        if (place == members.size()) {
            // Must come before `emplace_back`, which would otherwise reallocate a full vector
            // itself and copy the members.
            if (place == members.capacity()) enlarge(members);
            members.emplace_back(std::move(name), nullptr);
        }
        member_ = &members.data()[place].second; // of two, the last one counts
        return true;
    }

    bool parse_error(std::size_t position, const std::string&, const Json::exception&) override {
        // A position of 0 would make `errorAt - 1` in `parse` wrap around.
        errorAt = std::max<std::size_t>(position, 1);
        return false;
    }

private:
    struct Open {
        // Points into the enclosing container or at `document`. It stays valid because only the
        // innermost open container grows, and whatever that one holds is already closed.
        Json* value;
        std::unordered_map<std::string, std::size_t> places; // of the keys of an object that has many
    };

    /// Of the key, or of the next one when it is new.
    std::size_t placeOf(const std::string& name, const Json::object_t& members) {
        constexpr std::size_t few = 64;
        if (members.size() < few)
            return std::ranges::find(members, name, &Json::object_t::value_type::first) - members.begin();
        auto& places = open_.back().places;
        // Runs once per object, when a key arrives after the first 64 members, and gives those the
        // places 0 to 63.
        if (places.empty())
            for (const auto& [key, value] : members) places.emplace(key, places.size());
        // A new name is entered here at once, so the caller must append its member next, or later
        // places would be wrong.
        return places.emplace(name, members.size()).first->second;
    }

    /// Moves the members: by itself the object would copy them, because of their constant keys, with all below them.
    static void enlarge(Json::object_t& members) {
        Json::object_t larger;
        // Doubling keeps the total number of moves proportional to the number of members: room for
        // 4, then 12, then 28.
        larger.reserve(2 * members.size() + 4);
        for (auto& [key, value] : members) larger.emplace_back(key, std::move(value));
        members.swap(larger);
    }

    bool add(Json value) {
        place(std::move(value));
        return true;
    }
    bool open(Json value) {
        open_.push_back({&place(std::move(value)), {}});
        return true;
    }
    bool close() {
        open_.pop_back();
        return true;
    }
    // Puts the value where the innermost open container expects it: as the whole document, as the
    // value of the last key, or at the end of an array. The reference is to its final location,
    // which `open` keeps for a container's contents.
    Json& place(Json value) {
        if (open_.empty()) return document = std::move(value);
        Json& parent = *open_.back().value;
        if (parent.is_object()) return *member_ = std::move(value);
        parent.push_back(std::move(value));
        return parent.back();
    }

    std::vector<Open> open_; // from the outermost in
    Json* member_ = nullptr; // whose value comes next
};

} // namespace

Result<Json> parse(std::string_view text, Rest rest) {
    // Nesting is checked first, on the text: the parser itself keeps its state on the heap, but what reads
    // and destroys the document recurses.
    int depth = 0;
    // Brackets inside a text do not count. A backslash skips the character after it, so an escaped
    // quote does not end the text.
    bool inText = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        if (inText) {
            if (c == '\\') ++i;
            inText = c != '"';
        } else if (c == '"') {
            inText = true;
        } else if (c == '{' || c == '[') {
            if (++depth > 512) return fail(decodingError(Kind::dataCorrupted, {}, "nested too deeply"));
        } else if (c == '}' || c == ']') {
            // Cuts the text behind the bracket that closes the outermost value, which also ends
            // the loop: {"a":1} xyz becomes {"a":1}. Kinds of brackets are not matched here; the
            // parser refuses a wrong one.
            if (--depth == 0 && rest == Rest::ignored) text = text.substr(0, i + 1);
        }
    }
    Builder builder;
    if (Json::sax_parse(text, &builder)) return std::move(builder.document);
    // The library's own text quotes what it read last, which may be a password.
    const std::string_view read = text.substr(0, builder.errorAt - 1);
    const auto line = 1 + std::count(read.begin(), read.end(), '\n');
    const auto column = read.size() - (read.rfind('\n') + 1) + 1;
    return fail(decodingError(Kind::dataCorrupted, {},
                              "not valid JSON at line " + std::to_string(line) + ", column " + std::to_string(column)));
}

Result<bool> Codec<bool>::decode(const Json& json, const Path& path) {
    if (!json.is_boolean()) return fail(wrongKind(path, "a Boolean", json));
    return json.get<bool>();
}

Result<std::string> Codec<std::string>::decode(const Json& json, const Path& path) {
    if (!json.is_string()) return fail(wrongKind(path, "a text", json));
    return json.get_ref<const std::string&>();
}

Json Codec<double>::encode(double value) {
    // A whole number is written without a fraction.
    if (std::trunc(value) == value && std::abs(value) < 9e15) return static_cast<std::int64_t>(value);
    return value;
}

Result<double> Codec<double>::decode(const Json& json, const Path& path) {
    if (!json.is_number()) return fail(wrongKind(path, "a number", json));
    return json.get<double>();
}

Result<platform::Date> Codec<platform::Date>::decode(const Json& json, const Path& path) {
    Result<double> seconds = Codec<double>::decode(json, path);
    if (!seconds) return fail(seconds.error());
    return platform::Date::fromReference(*seconds);
}

Result<platform::Uuid> Codec<platform::Uuid>::decode(const Json& json, const Path& path) {
    return decodeText<platform::Uuid>(json, path, platform::Uuid::parse, "not a UUID");
}

Json Codec<platform::Bytes>::encode(const platform::Bytes& bytes) { return base64(bytes); }

Result<platform::Bytes> Codec<platform::Bytes>::decode(const Json& json, const Path& path) {
    return decodeText<platform::Bytes>(json, path, fromBase64, "not valid Base64");
}

namespace {

/// The value as a whole number: its sign and its magnitude.
struct Whole {
    bool negative;
    std::uint64_t magnitude;
};

Result<Whole> wholeNumber(const Json& json, const Path& path) {
    if (json.is_number_unsigned()) return Whole{false, json.get<std::uint64_t>()};
    if (json.is_number_integer()) {
        auto value = json.get<std::int64_t>();
        // Subtracting as unsigned also works for the lowest 64-bit value, whose negation would
        // overflow as signed.
        return Whole{value < 0, value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value)};
    }
    if (!json.is_number()) return fail(wrongKind(path, "a number", json));
    double value = json.get<double>();
    // 1e3 passes as 1000, 3.5 does not; NaN differs from itself and fails, too. Floating values
    // from 2^63 on are refused even for unsigned targets, while plain integers may use all 64
    // bits.
    if (std::trunc(value) != value || std::abs(value) >= 0x1p63)
        return fail(decodingError(Kind::dataCorrupted, path, "not a whole number that fits"));
    return Whole{value < 0, static_cast<std::uint64_t>(std::abs(value))};
}

Error outOfRange(const Path& path) { return decodingError(Kind::dataCorrupted, path, "does not fit"); }

} // namespace

// `lowest` must not be positive, nor `highest` negative, as each is compared as a magnitude.
Result<std::int64_t> decodeSigned(const Json& json, const Path& path, std::int64_t lowest, std::int64_t highest) {
    Result<Whole> whole = wholeNumber(json, path);
    if (!whole) return fail(whole.error());
    if (whole->negative) {
        // For a lowest value of -128 the limit is 128: -128 passes, -129 does not.
        if (whole->magnitude > 0 - static_cast<std::uint64_t>(lowest)) return fail(outOfRange(path));
        return static_cast<std::int64_t>(0 - whole->magnitude);
    }
    if (whole->magnitude > static_cast<std::uint64_t>(highest)) return fail(outOfRange(path));
    return static_cast<std::int64_t>(whole->magnitude);
}

Result<std::uint64_t> decodeUnsigned(const Json& json, const Path& path, std::uint64_t highest) {
    Result<Whole> whole = wholeNumber(json, path);
    if (!whole) return fail(whole.error());
    // With a highest value of 255, both 256 and -1 are refused rather than wrapped.
    if ((whole->negative && whole->magnitude) || whole->magnitude > highest) return fail(outOfRange(path));
    return whole->magnitude;
}

} // namespace coding
