/*
 * Writes the SQL for record classes and keeps a database file in step with them. Each
 * `ObjectClass` composes its statements once, from names alone, and the templates for saving,
 * finding and removing run them later with bound values. Opening a store compares the schema
 * version in the file with the wanted one; if the file is older, one transaction adapts the
 * tables, runs the caller's migration and writes the new version. Later changes go through
 * `transaction`, which notifies the listeners of the file once the outermost one has succeeded.
 */
#include "platform/store/ObjectStore.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace platform::store {

namespace {

// Quoted, a name such as order isn't taken for an SQL keyword. Quotes inside are not doubled, so
// class and property names have to come without them.
std::string sqlName(std::string_view name) { return "\"" + std::string(name) + "\""; }

} // namespace

// For a class Country with the key code and the properties code and name, `Existing::replaced`
// gives: INSERT INTO "Country" ("code", "name") VALUES (?, ?) ON CONFLICT ("code") DO UPDATE SET
// "code" = excluded."code", "name" = excluded."name". Columns and places follow the order of the
// properties, on which binding and reading rely.
ObjectClass::ObjectClass(std::string_view name, std::string_view key, bool keyMayBeAbsent,
                         std::vector<std::string_view> given, const std::vector<std::string_view>& kept,
                         std::vector<std::string_view> keptThroughLinks)
    : name(name), properties(std::move(given)), uniqueKey(sqlName(key)) {
    std::string wanted = "?";
    // To SQL, no null equals another; no text equals 0.
    if (keyMayBeAbsent) {
        // The unique index is made from this same expression. SQLite accepts the conflict target
        // only if such an index exists, so the two must stay alike.
        uniqueKey = "ifnull(" + uniqueKey + ", 0)";
        wanted = "ifnull(?, 0)";
    }
    keptThroughLinks.insert(keptThroughLinks.end(), kept.begin(), kept.end());
    std::string columns, places, all, refreshed, refreshedThroughLink;
    // At least one property has to be outside the kept lists, or UPDATE SET would be left without
    // an assignment.
    auto addUnless = [](const auto& among, std::string_view property, std::string& changes, const std::string& change) {
        if (std::ranges::find(among, property) == among.end()) changes += (changes.empty() ? "" : ", ") + change;
    };
    for (std::string_view property : properties) {
        const std::string column = sqlName(property);
        const std::string separator = columns.empty() ? "" : ", ";
        const std::string change = column + " = excluded." + column;
        columns += separator + column;
        places += separator + "?";
        all += separator + change;
        addUnless(kept, property, refreshed, change);
        addUnless(keptThroughLinks, property, refreshedThroughLink, change);
    }
    const std::string table = sqlName(name), where = " WHERE " + uniqueKey + " = " + wanted;
    // The row number stands behind the properties, so that these count from 0 and `load` finds it
    // at the place given by their number.
    selectAll = "SELECT " + columns + ", rowid FROM " + table;
    selectOne = selectAll + where;
    count = "SELECT count(*) FROM " + table;
    removeAll = "DELETE FROM " + table;
    removeOne = removeAll + where;
    const std::string insert =
        "INSERT INTO " + table + " (" + columns + ") VALUES (" + places + ") ON CONFLICT (" + uniqueKey + ") DO ";
    save[static_cast<int>(Existing::kept)] = insert + "NOTHING";
    save[static_cast<int>(Existing::refreshed)] = insert + "UPDATE SET " + refreshed;
    save[static_cast<int>(Existing::replaced)] = insert + "UPDATE SET " + all;
    saveThroughLink = insert + "UPDATE SET " + refreshedThroughLink;
}

Result<> Migration::removeAll(std::string_view className) {
    auto done = database_.run("DELETE FROM " + sqlName(className));
    return done ? Result<>() : fail(done.error());
}

// The value is bound as given, neither packed nor sealed on the way.
Result<> Migration::set(std::string_view className, std::string_view property, const Value& value) {
    auto done = database_.run("UPDATE " + sqlName(className) + " SET " + sqlName(property) + " = ?", {value});
    return done ? Result<>() : fail(done.error());
}

Result<std::shared_ptr<ObjectStore>> ObjectStore::open(const Configuration& configuration) {
    auto database = Database::open(configuration.file, "", configuration.key);
    if (!database) return fail(database.error());
    std::shared_ptr<ObjectStore> store(new ObjectStore);
    store->database_ = std::move(*database);
    store->sealer_ = std::make_unique<Sealer>(configuration.propertyKey);
    if (auto done = store->bringUpToDate(configuration); !done)
        return fail("open " + configuration.file.string(), done.error());
    struct statx file{};
    ::statx(AT_FDCWD, configuration.file.c_str(), 0, STATX_INO | STATX_BTIME, &file);
    // As `stat` writes it: programs of the version before, which may still run, listen to that name.
    const std::uint64_t device = makedev(file.stx_dev_major, file.stx_dev_minor);
    // An inode number can be given out again after a deletion; the time of birth tells the new
    // file from the old. 5 seconds and 7 nanoseconds become 5'000'000'007.
    store->file_ = {device, file.stx_ino, file.stx_btime.tv_sec * 1'000'000'000 + file.stx_btime.tv_nsec};
    // Device 8:1 is 2049 as one number, so inode 77 on it gives objects-2049-77.
    store->changeName_ = "objects-" + std::to_string(device) + "-" + std::to_string(file.stx_ino);
    return store;
}

Result<> ObjectStore::bringUpToDate(const Configuration& configuration) {
    // Hence the wanted version has to be at least 1: with 0, a new file would pass as up to date
    // and get no tables.
    std::uint64_t version = 0; // of a new file
    auto readVersion = [&]() -> Result<> {
        auto done = database_->run("PRAGMA user_version", {}, [&](const Row& row) { version = row.integer(0); });
        if (!done) return fail(done.error());
        if (version > configuration.schemaVersion) return fail(ErrNewerSchema);
        return {};
    };
    if (auto done = readVersion(); !done || version == configuration.schemaVersion) return done;

    // Goes to the database directly, since `changeName_` is not set yet and nobody needs to be
    // notified.
    return database_->transaction([&]() -> Result<> {
        // Another process may have been faster.
        if (auto done = readVersion(); !done || version == configuration.schemaVersion) return done;
        for (const ObjectClass* objectClass : configuration.classes)
            if (auto done = bringUpToDate(*objectClass); !done) return done;
        // A new file has nothing to migrate. In an older one the tables are adapted by now, so the
        // migration can fill new properties, but no longer sees dropped ones.
        if (Migration migration(*database_, version); version != 0 && configuration.migrate)
            if (auto done = configuration.migrate(migration); !done) return done;
        auto done = database_->run("PRAGMA user_version = " + std::to_string(configuration.schemaVersion));
        return done ? Result<>() : fail(done.error());
    });
}

Result<> ObjectStore::bringUpToDate(const ObjectClass& objectClass) {
    const std::string table = sqlName(objectClass.name);
    std::vector<std::string> existing, changes;
    // Column 1 of the answer is the name. A table that doesn't exist gives no rows rather than an
    // error.
    auto read = database_->run("PRAGMA table_info(" + table + ")", {},
                               [&](const Row& row) { existing.push_back(row.text(1)); });
    if (!read) return fail(read.error());
    if (existing.empty()) {
        // Without a declared type, SQLite converts nothing: a text "1" stays a text and doesn't
        // become a number.
        std::string columns;
        for (std::string_view property : objectClass.properties)
            columns += (columns.empty() ? "" : ", ") + sqlName(property);
        changes.push_back("CREATE TABLE " + table + " (" + columns + ")");
        changes.push_back("CREATE UNIQUE INDEX " + sqlName(std::string(objectClass.name) + ".key") + " ON " + table +
                          " (" + objectClass.uniqueKey + ")");
    } else {
        for (std::string_view property : objectClass.properties)
            if (std::ranges::find(existing, property) == existing.end())
                changes.push_back("ALTER TABLE " + table + " ADD COLUMN " + sqlName(property));
        // With the columns a and b and the properties b and c, c is added and a is dropped with
        // its content. A renamed property is such a pair too. The key must keep its name, as
        // SQLite drops no column that an index uses.
        for (const std::string& column : existing)
            if (std::ranges::find(objectClass.properties, column) == objectClass.properties.end())
                changes.push_back("ALTER TABLE " + table + " DROP COLUMN " + sqlName(column));
    }
    for (const std::string& change : changes)
        if (auto done = database_->run(change); !done) return fail(done.error());
    return {};
}

Result<> ObjectStore::transaction(const std::function<Result<>()>& body) {
    bool isOutermost = false;
    auto done = database_->transaction([&] {
        // Of nested calls, the one that finds the count at 0 is the outermost. A hundred saves
        // within one transaction thus lead to a single notification, sent when others can read the
        // result.
        isOutermost = openTransactions_++ == 0;
        auto result = body();
        --openTransactions_;
        return result;
    });
    if (done && isOutermost) postShared(changeName_);
    return done;
}

Bytes ObjectStore::seal(std::string_view text, const std::string& owner) {
    Bytes sealed(text.size() + Sealer::overhead);
    if (!sealer_->seal(bytesOf(text), bytesOf(owner), sealed.data())) return {};
    return sealed;
}

std::string ObjectStore::unseal(const Bytes& sealed, const std::string& owner, Reading& reading) {
    // Without `max`, a value shorter than the overhead would make the unsigned difference wrap
    // around to a huge size.
    std::string text(std::max(sealed.size(), Sealer::overhead) - Sealer::overhead, '\0');
    if (sealer_->open(sealed, bytesOf(owner), reinterpret_cast<std::uint8_t*>(text.data()))) return text;
    reading.error = Error(owner.substr(0, owner.rfind('.')) + " was sealed under another key, or is damaged");
    return "";
}

} // namespace platform::store
