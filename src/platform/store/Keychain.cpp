/*
 * Keeps items in an SQLite table whose value column holds sealed bytes, while the other columns
 * are stored as they are and can be searched. An item gets a random reference when it is added,
 * which names its row and also goes into sealing and unsealing its value, so it must stay the same
 * for the item's life. Updating and saving work on the sealed rows; only `find` opens values. A
 * failed opening is remembered in `database_`, and every operation then returns that error.
 */
#include "platform/store/Keychain.h"

#include "platform/Bundle.h"
#include "platform/Random.h"
#include "platform/store/InstallationSecret.h"
#include "platform/store/Sealer.h"

namespace platform::store {

namespace {

constexpr std::size_t keySize = Sealer::keySize, referenceSize = 16;

// An item without a group holds an empty text, not null: SQLite counts nulls as different from
// each other, so the UNIQUE rule would let duplicates in. The order of `id` is the order in which
// values were written, which `update` maintains.
const char* const schema = "CREATE TABLE IF NOT EXISTS items ("
                           "id INTEGER PRIMARY KEY AUTOINCREMENT, reference BLOB UNIQUE NOT NULL, "
                           "service TEXT NOT NULL, account TEXT NOT NULL, access_group TEXT NOT NULL, "
                           "synchronizable INTEGER NOT NULL, label TEXT NOT NULL, accessible TEXT NOT NULL, "
                           "access BLOB NOT NULL, value BLOB NOT NULL, "
                           "UNIQUE (service, account, access_group, synchronizable))";

/// " WHERE …" for a query, its values appended to `values`.
std::string condition(const KeychainQuery& query, std::vector<Value>& values) {
    // Contents go through placeholders only, and `values` grows in the same order as the text.
    // Service "a" with synchronizable false gives " WHERE service = ? AND synchronizable = ?" and
    // the values "a" and 0. A query with nothing set gives an empty text, which matches every row,
    // also for `remove`.
    std::string text;
    auto add = [&](const char* column, const auto& wanted) {
        if (!wanted) return;
        text += text.empty() ? " WHERE " : " AND ";
        text += std::string(column) + " = ?";
        // `Value` has no bool, and the column holds integers.
        if constexpr (std::is_same_v<std::remove_cvref_t<decltype(*wanted)>, bool>)
            values.push_back(std::int64_t(*wanted));
        else
            values.push_back(*wanted);
    };
    add("reference", query.persistentReference);
    add("service", query.service);
    add("account", query.account);
    add("access_group", query.accessGroup);
    add("label", query.label);
    add("synchronizable", query.synchronizable);
    return text;
}

// Callers see one code for whatever kept the store from working; the cause survives only in the
// text.
Error failure(const Error& cause) {
    return Error(keychainDomain, keychainFailure, keychainMessage(keychainFailure) + " " + cause.text());
}

} // namespace

std::string keychainMessage(std::int64_t status) {
    switch (status) {
    case 0: return "No error.";
    case keychainItemNotFound: return "The specified item could not be found in the keychain.";
    case keychainDuplicateItem: return "The specified item already exists in the keychain.";
    case keychainAuthenticationFailed: return "The user name or passphrase you entered is not correct.";
    case keychainInteractionNotAllowed: return "User interaction is not allowed.";
    case keychainFailure: return "No keychain is available. You may need to restart your computer.";
    default: return "OSStatus " + std::to_string(status);
    }
}

Error keychainError(std::int64_t status) { return Error(keychainDomain, status, keychainMessage(status)); }

// Doesn't return null on failure: the keychain comes back with the error in `database_`. Without a
// key the database isn't even opened.
std::shared_ptr<Keychain> Keychain::open(const std::filesystem::path& folder) {
    std::shared_ptr<Keychain> keychain(new Keychain);
    auto key = installationSecret(folder, "keychain.key", keySize);
    if (!key) return keychain->database_ = fail(failure(key.error())), keychain;
    auto database = Database::open(folder / "keychain.db", schema);
    if (!database) return keychain->database_ = fail(failure(database.error())), keychain;
    (*database)->eraseOldContent();
    keychain->database_ = std::move(*database);
    keychain->key_ = std::move(*key);
    return keychain;
}

std::shared_ptr<Keychain> Keychain::standard() {
    // Made once, by the first caller, and never destroyed, so it can still be used while other
    // static objects are being destroyed. A failed opening also stays for the life of the process.
    static auto& keychain = *new std::shared_ptr<Keychain>(open(folders::applicationSupport() / "keychain"));
    return keychain;
}

Result<Bytes> Keychain::seal(const Bytes& value, const Bytes& reference) const {
    Bytes sealed(value.size() + Sealer::overhead);
    if (!Sealer(key_).seal(value, reference, sealed.data())) return fail(keychainError(keychainFailure));
    return sealed;
}

Result<Bytes> Keychain::unseal(const Bytes& sealed, const Bytes& reference) const {
    // Sealed bytes shorter than the overhead give an empty buffer here; a plain subtraction would
    // wrap around to a huge size.
    Bytes value(std::max(sealed.size(), Sealer::overhead) - Sealer::overhead);
    if (!Sealer(key_).open(sealed, reference, value.data())) return fail(keychainError(keychainAuthenticationFailed));
    return value;
}

// Leaves the values sealed, so `update` and `save` also reach items whose values can't be unsealed
// any more. Success means at least one item, on which `save` relies when it takes the front.
Result<std::vector<KeychainItem>> Keychain::findSealed(const KeychainQuery& query) const {
    if (!database_) return fail(database_.error());
    std::vector<Value> values;
    std::vector<KeychainItem> items;
    // `run` takes `values` by reference and reads it after all arguments are evaluated, so
    // `condition` has filled it by then, whatever their order.
    auto done = (*database_)
                    ->run("SELECT service, account, access_group, synchronizable, label, accessible, access, "
                          "value, reference FROM items" +
                              condition(query, values) + " ORDER BY id",
                          values, [&](const Row& row) {
                              // The columns selected above must follow the order of the members of
                              // `KeychainItem`.
                              items.push_back({row.text(0), row.text(1), row.text(2), row.integer(3) != 0, row.text(4),
                                               row.text(5), row.bytes(6), row.bytes(7), row.bytes(8)});
                          });
    if (!done) return fail(failure(done.error()));
    if (items.empty()) return fail(keychainError(keychainItemNotFound));
    return items;
}

Result<std::vector<KeychainItem>> Keychain::find(const KeychainQuery& query) const {
    auto items = findSealed(query);
    if (!items) return fail(items.error());
    // Items of a lost key don't stand in the way of others.
    Result<> unsealed;
    std::erase_if(*items, [&](KeychainItem& item) {
        auto value = unseal(item.value, item.persistentReference);
        if (!value)
            unsealed = fail(value.error());
        else
            item.value = std::move(*value);
        return !value;
    });
    // `findSealed` gave at least one item, so an empty list means that unsealing failed and
    // `unsealed` holds the last error.
    if (items->empty()) return fail(unsealed.error());
    return items;
}

Result<Bytes> Keychain::add(const KeychainItem& item) {
    if (!database_) return fail(database_.error());
    Bytes reference(referenceSize);
    if (auto filled = fillRandom(reference); !filled) return fail(failure(filled.error()));
    auto sealed = seal(item.value, reference);
    if (!sealed) return fail(sealed.error());
    // A conflict changes no row instead of failing, which tells a duplicate from a broken store.
    auto done = (*database_)
                    ->run("INSERT INTO items (reference, service, account, access_group, synchronizable, label, "
                          "accessible, access, value) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING",
                          {reference, item.service, item.account, item.accessGroup, std::int64_t(item.synchronizable),
                           item.label, item.accessible, item.access, *sealed});
    if (!done) return fail(failure(done.error()));
    if (*done == 0) return fail(keychainError(keychainDuplicateItem));
    return reference;
}

Result<> Keychain::update(const KeychainQuery& query, const KeychainChange& change) {
    if (!database_) return fail(database_.error());
    // One transaction keeps other processes from changing the items between reading and writing,
    // and a failure at a later item takes back the earlier ones.
    return (*database_)->transaction([&]() -> Result<> {
        auto items = findSealed(query);
        if (!items) return fail(items.error());
        for (const KeychainItem& item : *items) {
            // A new value is sealed for each item under its own reference, so one statement for
            // all rows wouldn't do. Without a new value the sealed bytes are written back as they
            // were.
            auto sealed = change.value ? seal(*change.value, item.persistentReference) : item.value;
            if (!sealed) return fail(sealed.error());
            // A new value moves the row to the end: with the ids 1, 2 and 3, changing the first
            // gives it 4, and changing the first two gives them 4 and 5. Other changes keep the
            // id. A clash with another item's account skips the row, which shows as a count of 0.
            auto done =
                (*database_)
                    ->run("UPDATE OR IGNORE items SET id = iif(?, (SELECT max(id) + 1 FROM items), id), value = ?, "
                          "access = ?, account = ?, label = ?, accessible = ? WHERE reference = ?",
                          {std::int64_t(change.value.has_value()), *sealed, change.access.value_or(item.access),
                           change.account.value_or(item.account), change.label.value_or(item.label),
                           change.accessible.value_or(item.accessible), item.persistentReference});
            if (!done) return fail(failure(done.error()));
            if (*done == 0) return fail(keychainError(keychainDuplicateItem));
        }
        return {};
    });
}

Result<> Keychain::remove(const KeychainQuery& query) {
    if (!database_) return fail(database_.error());
    std::vector<Value> values;
    auto done = (*database_)->run("DELETE FROM items" + condition(query, values), values);
    if (!done) return fail(failure(done.error()));
    if (*done == 0) return fail(keychainError(keychainItemNotFound));
    return {};
}

Result<Bytes> Keychain::save(const std::string& service, const std::optional<std::string>& accessGroup,
                             const std::string& account, const Bytes& value) {
    if (!database_) return fail(database_.error());
    Bytes reference;
    // An absent group matches the account's items in all groups, an empty one only those without a
    // group.
    const KeychainQuery existing{.service = service, .account = account, .accessGroup = accessGroup};
    // Looking and writing are one step, so no other process can add the item in between; the
    // transaction inside `update` joins this one.
    auto done = (*database_)->transaction([&]() -> Result<> {
        if (auto found = findSealed(existing)) {
            // Where several items are found, all get the value, but the reference returned is that
            // of the one whose value was written longest ago.
            reference = found->front().persistentReference;
            return update(existing, {.value = value});
        }
        auto added =
            add({.service = service, .account = account, .accessGroup = accessGroup.value_or(""), .value = value});
        if (!added) return fail(added.error());
        reference = std::move(*added);
        return {};
    });
    if (!done) return fail(done.error());
    return reference;
}

} // namespace platform::store
