/*
 * Keeps settings as encoded rows of one database table and tells observers in this process about
 * changes. `get` and `set` go straight to the database; `set` calls the handlers of its keys only
 * once the write has succeeded. `open` hands out one shared object for each path, so a handler
 * also hears a `set` made through another holder of the same file.
 */
#include "platform/store/Preferences.h"

#include "platform/Bundle.h"
#include "platform/store/PropertyCoding.h"

#include <iostream>
#include <list>

namespace platform::store {

// Shared with the handles that `observe` returns, so one can still be released after the
// Preferences object is gone. A list, because each handle keeps an iterator that must survive
// other insertions and removals.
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
    // Weak, so that the map keeps no database open; an expired entry is replaced when its path is
    // opened again.
    static auto& known = *new std::map<std::filesystem::path, std::weak_ptr<Preferences>>;
    std::lock_guard guard(mutex);
    // With this, `x/../a.db` and `a.db` find the same entry.
    std::filesystem::path path = std::filesystem::absolute(file).lexically_normal();
    if (auto existing = known[path].lock()) return existing;
    auto database = Database::open(path, "CREATE TABLE IF NOT EXISTS preferences (key TEXT PRIMARY KEY, value BLOB NOT "
                                         "NULL) WITHOUT ROWID");
    if (!database) return fail(database.error());
    std::shared_ptr<Preferences> preferences(new Preferences(std::move(*database)));
    known[path] = preferences;
    return preferences;
}

namespace {

/// Null when they can't be opened. Whoever starts the program hears why, as its logs may have no place either.
std::shared_ptr<Preferences> openOrTell(const std::filesystem::path& file) {
    auto opened = Preferences::open(file);
    if (opened) return std::move(*opened);
    // Once for the process, not for each file: a second file that fails gives null silently.
    static std::once_flag isTold;
    std::call_once(isTold, [&] { std::cerr << "can't open the settings: " + opened.error().text() + "\n"; });
    return nullptr;
}

} // namespace

std::shared_ptr<Preferences> Preferences::standard() {
    const std::string name = Bundle::main().identifier.value_or("tellun");
    return openOrTell(folders::applicationSupport() / "preferences" / (name + ".db"));
}

std::shared_ptr<Preferences> Preferences::suite(const std::string& name) {
    auto container = folders::groupContainer(name);
    return container ? openOrTell(*container / "preferences.db") : nullptr;
}

std::optional<Property> Preferences::get(const std::string& key) const {
    std::optional<Property> found;
    // For a missing key the lambda doesn't run, and `found` stays empty; bytes that don't decode
    // leave it empty too.
    database_->run("SELECT value FROM preferences WHERE key = ?", {key},
                   [&](const Row& row) { found = decodeProperty(row.bytes(0)); });
    return found;
}

Result<> Preferences::set(const Values& values) {
    const auto store = [&]() -> Result<> {
        for (const auto& [key, value] : values) {
            auto done = value ? database_->run("INSERT OR REPLACE INTO preferences VALUES (?, ?)",
                                               {key, encodeProperty(*value)})
                              : database_->run("DELETE FROM preferences WHERE key = ?", {key});
            if (!done) return fail("store \"" + key + "\"", done.error());
        }
        return {};
    };
    // One statement is a transaction by itself.
    if (auto done = values.size() == 1 ? store() : database_->transaction(store); !done) return done;

    // Collected under the lock but called without it: a handler may itself call `observe` or
    // release a handle, which would deadlock on the same mutex. The pointers lead into `values`,
    // which outlives the calls.
    std::vector<std::pair<std::shared_ptr<const Observers::Handler>, const std::optional<Property>*>> calls;
    {
        std::lock_guard guard(observers_->mutex);
        for (const auto& [key, value] : values)
            for (const auto& entry : observers_->entries)
                if (entry.key == key) calls.emplace_back(entry.handler, &value);
    }
    for (const auto& [handler, value] : calls) (*handler)(*value);
    return {};
}

std::shared_ptr<void> Preferences::observe(const std::string& key, Observers::Handler changed) {
    auto handler = std::make_shared<const Observers::Handler>(std::move(changed));
    std::lock_guard guard(observers_->mutex);
    auto place = observers_->entries.insert(observers_->entries.end(), {key, std::move(handler)});
    // The handle holds a null pointer and only its deleter matters, so it compares equal to null
    // even while it observes.
    return {nullptr, [observers = observers_, place](void*) {
                // Declared before the guard and so destroyed after it: what the handler captured
                // may release another handle, which takes this mutex.
                std::list<Observers::Entry> released; // goes without the lock
                std::lock_guard guard(observers->mutex);
                released.splice(released.end(), observers->entries, place);
            }};
}

} // namespace platform::store
