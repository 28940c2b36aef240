#include "platform/store/Preferences.h"

#include "platform/Bundle.h"

#include <bit>
#include <list>

namespace platform::store {

namespace {

// A value is stored as a tag, the length of its content in 8 bytes where it varies, and the content: numbers in
// 8 bytes, lists and dictionaries as their parts one after the other. The tags are the places in the variant.

void writeNumber(Bytes& out, std::uint64_t number) {
    for (int shift = 0; shift < 64; shift += 8) out.push_back(static_cast<std::uint8_t>(number >> shift));
}

void write(Bytes& out, const Property& property);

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
                writeContent(out, key);
                write(out, element);
            }
        } else {
            out.insert(out.end(), value.begin(), value.end());
        }
    }
}

void write(Bytes& out, const Property& property) {
    out.push_back(static_cast<std::uint8_t>(property.value.index()));
    std::visit([&](const auto& value) { writeContent(out, value); }, property.value);
}

/// Reads back; anything that does not fit leaves `failed` set.
class Reader {
public:
    explicit Reader(ByteView bytes) : left_(bytes) {}

    std::optional<Property> readAll() {
        Property property = read(0);
        if (failed_ || !left_.empty()) return std::nullopt;
        return property;
    }

private:
    ByteView take(std::uint64_t count) {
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
        for (std::uint8_t byte : take(8)) {
            result |= static_cast<std::uint64_t>(byte) << shift;
            shift += 8;
        }
        return result;
    }
    std::string text() { return std::string(textOf(take(number()))); }

    Property read(int depth) {
        ByteView tag = take(1);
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
            for (std::uint64_t count = number(); count > 0 && !failed_; --count) list.push_back(read(depth + 1));
            return list;
        }
        case 8: {
            PropertyMap map;
            for (std::uint64_t count = number(); count > 0 && !failed_; --count) {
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

struct Preferences::Observers {
    using Handler = std::function<void(const std::optional<Property>&)>;
    struct Entry {
        std::string key;
        std::shared_ptr<const Handler> handler;
    };
    std::mutex mutex;
    std::list<Entry> entries;
};

Preferences::Preferences(std::shared_ptr<Database> database)
    : database_(std::move(database)), observers_(std::make_shared<Observers>()) {}

Result<std::shared_ptr<Preferences>> Preferences::open(const std::filesystem::path& file) {
    static auto& mutex = *new std::mutex;
    static auto& known = *new std::map<std::filesystem::path, std::weak_ptr<Preferences>>;
    std::lock_guard guard(mutex);
    std::filesystem::path path = std::filesystem::absolute(file).lexically_normal();
    if (auto existing = known[path].lock()) return existing;
    auto database = Database::open(path, "CREATE TABLE IF NOT EXISTS preferences (key TEXT PRIMARY KEY, value BLOB NOT "
                                         "NULL) WITHOUT ROWID");
    if (!database) return fail(database.error());
    std::shared_ptr<Preferences> preferences(new Preferences(std::move(*database)));
    known[path] = preferences;
    return preferences;
}

std::shared_ptr<Preferences> Preferences::standard() {
    const std::string name = Bundle::main().identifier.value_or("tellun");
    return open(folders::applicationSupport() / "preferences" / (name + ".db")).value_or(nullptr);
}

std::shared_ptr<Preferences> Preferences::suite(const std::string& name) {
    auto container = folders::groupContainer(name);
    return container ? open(*container / "preferences.db").value_or(nullptr) : nullptr;
}

std::optional<Property> Preferences::get(const std::string& key) const {
    std::optional<Property> found;
    database_->run("SELECT value FROM preferences WHERE key = ?", {key},
                   [&](const Row& row) { found = Reader(row.bytes(0)).readAll(); });
    return found;
}

Result<> Preferences::set(const std::string& key, const std::optional<Property>& value) {
    Result<int> done;
    if (value) {
        Bytes bytes;
        write(bytes, *value);
        done = database_->run("INSERT OR REPLACE INTO preferences VALUES (?, ?)", {key, std::move(bytes)});
    } else {
        done = database_->run("DELETE FROM preferences WHERE key = ?", {key});
    }
    if (!done) return fail("store \"" + key + "\"", done.error());

    std::vector<std::shared_ptr<const Observers::Handler>> handlers;
    {
        std::lock_guard guard(observers_->mutex);
        for (const auto& entry : observers_->entries)
            if (entry.key == key) handlers.push_back(entry.handler);
    }
    for (const auto& handler : handlers) (*handler)(value);
    return {};
}

std::shared_ptr<void> Preferences::observe(const std::string& key, Observers::Handler changed) {
    auto handler = std::make_shared<const Observers::Handler>(std::move(changed));
    std::lock_guard guard(observers_->mutex);
    auto place = observers_->entries.insert(observers_->entries.end(), {key, std::move(handler)});
    return {nullptr, [observers = observers_, place](void*) {
                std::list<Observers::Entry> released; // goes without the lock
                std::lock_guard guard(observers->mutex);
                released.splice(released.end(), observers->entries, place);
            }};
}

} // namespace platform::store
