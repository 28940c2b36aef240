// What 10,000 locations cost to store and to load sorted by name: through the object database, in a plain and in an
// encrypted file, and by hand-written SQLite calls with prepared statements; and how long it takes to hear of a change.

#include "KRModels/locations/LocationCluster.h"
#include "TemporaryFolder.h"
#include "platform/Channel.h"
#include "platform/store/ObjectStore.h"

#include <benchmark/benchmark.h>
#include <sqlite3.h>

using namespace kestovane;
using namespace platform::store;

namespace {

// Made once and shared, so that each benchmark stores the same locations and making them isn't
// timed again.
const std::vector<LocationCluster>& locations() {
    static const auto made = [] {
        std::vector<LocationCluster> locations(10'000);
        for (std::size_t i = 0; i < locations.size(); ++i) {
            LocationCluster& location = locations[i];
            // 7919 and 10,000 have no common factor, so each number from 0 to 9,999 comes up once,
            // but out of order: 0, 7919, 5838 and so on. Sorting by name therefore has work to do,
            // and no two names are equal.
            const std::string number = std::to_string(i * 7919 % locations.size());
            location.id = platform::Uuid::random().text();
            location.load = static_cast<std::int64_t>(i % 100);
            location.type = "generic";
            location.hostname = "xx-" + number + ".prod.example";
            location.countryCode = "XX";
            location.country = "Country " + std::to_string(i % 100);
            location.location = "City " + number;
            location.tags = {"physical", "p2p"};
            location.pubKey = std::string(44, 'k');
            location.regionCode = "EU";
            location.region = "Europe";
        }
        return locations;
    }();
    return made;
}

// Each iteration starts with an empty database in a folder of its own. Making the folder and
// opening the store are left out of the time; storing all locations and loading them sorted are in
// it.
void objects(benchmark::State& state, bool isEncrypted) {
    for (auto _ : state) {
        state.PauseTiming();
        TemporaryFolder folder;
        ObjectStore::Configuration configuration{.file = folder.path() / "objects.db",
                                                 .classes = {&objectClass<LocationCluster>()}};
        if (isEncrypted) configuration.key.assign(64, 1);
        auto store = *ObjectStore::open(configuration);
        state.ResumeTiming();
        // One transaction holds all the saves. The first that fails ends the loop, and its error
        // becomes the result, which is looked at after the clock has stopped.
        auto stored = store->transaction([&]() -> platform::Result<> {
            for (const LocationCluster& location : locations())
                if (auto done = store->save(location, Existing::refreshed); !done) return done;
            return {};
        });
        auto sorted = store->all(&LocationCluster::location);
        state.PauseTiming();
        // `sorted` has to be tested before its size is read, as it may hold an error.
        if (!stored || !sorted || sorted->size() != locations().size()) state.SkipWithError("failed");
        // Closes the store while the clock stands still, and before the folder, which was declared
        // earlier, is destroyed.
        store.reset();
        state.ResumeTiming();
    }
}

/// Stops at the first call that fails.
void check(int status) {
    // A row counts as a failure too, so this suits a step of the insert, which ends with
    // SQLITE_DONE, but not one of the select.
    if (status != SQLITE_OK && status != SQLITE_DONE) std::abort();
}

// Does the same work as `objects` by hand. Opening the file, creating the table and closing are
// not timed; preparing the statements, the inserts, the commit and the sorted reading are.
void plain(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        TemporaryFolder folder;
        sqlite3* database = nullptr;
        check(sqlite3_open((folder.path() / "plain.db").c_str(), &database));
        // With a write-ahead log, FULL makes each commit wait until the log has reached the disk.
        // The order of the columns matters: the insert and the select below go by position and not
        // by name.
        check(sqlite3_exec(database,
                           "PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;"
                           "CREATE TABLE locations (id TEXT PRIMARY KEY, load INTEGER, type TEXT, hostname TEXT, "
                           "countryCode TEXT, country TEXT, location TEXT, tags TEXT, isUnrestricted INTEGER, "
                           "connectionsCount INTEGER, pubKey TEXT, vpnProtocol TEXT, regionCode TEXT, flagUrl TEXT, "
                           "region TEXT, lastConnectionDate REAL, countryHasSingleLocation INTEGER, "
                           "userCreatedLocation INTEGER, isDeleted INTEGER, isDedicatedIpRetired INTEGER, "
                           "exitLocation TEXT, viaLocation TEXT, unrestrictedServers TEXT, dedicatedServerId TEXT, "
                           "dedicatedServerIp TEXT, isAvailable INTEGER)",
                           nullptr, nullptr, nullptr));
        state.ResumeTiming();

        // Without a transaction around them, each of the 10,000 inserts would be a commit of its
        // own and wait for the disk.
        check(sqlite3_exec(database, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr));
        sqlite3_stmt* insert = nullptr;
        check(sqlite3_prepare_v2(database,
                                 "INSERT INTO locations VALUES "
                                 "(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                                 -1, &insert, nullptr));
        // SQLITE_STATIC means that SQLite keeps the pointer and makes no copy, so the text has to
        // stay alive and unchanged until the step is done. Places count from 1, while the columns
        // of the select count from 0: place 8 comes back as column 7.
        auto text = [&](int place, const std::string& value) {
            check(sqlite3_bind_text(insert, place, value.data(), static_cast<int>(value.size()), SQLITE_STATIC));
        };
        // Null is bound explicitly, because a binding outlasts the reset: otherwise a missing
        // value would be stored as that of the location before.
        auto maybe = [&](int place, const std::optional<std::string>& value) {
            value ? text(place, *value) : check(sqlite3_bind_null(insert, place));
        };
        auto number = [&](int place, std::int64_t value) { check(sqlite3_bind_int64(insert, place, value)); };
        for (const LocationCluster& location : locations()) {
            text(1, location.id);
            number(2, location.load);
            text(3, location.type);
            text(4, location.hostname);
            text(5, location.countryCode);
            text(6, location.country);
            text(7, location.location);
            // Has to live outside the loop over the tags, as the statement points into it until
            // the step. Each tag ends with a comma, the last one too, which gives "physical,p2p,".
            std::string tags;
            for (const std::string& tag : location.tags) tags += tag + ",";
            text(8, tags);
            number(9, location.isUnrestricted);
            number(10, location.connectionsCount);
            maybe(11, location.pubKey);
            maybe(12, location.vpnProtocol);
            maybe(13, location.regionCode);
            maybe(14, location.flagUrl);
            maybe(15, location.region);
            // 16, 21, 22 and 23 are null here.
            number(17, location.countryHasSingleLocation);
            number(18, location.userCreatedLocation);
            number(19, location.isDeleted);
            number(20, location.isDedicatedIpRetired);
            maybe(24, location.dedicatedServerId);
            maybe(25, location.dedicatedServerIp);
            number(26, location.isAvailable);
            check(sqlite3_step(insert));
            // A statement that has been stepped has to be reset before it takes new values. Places
            // that were never bound stay null for all rows.
            check(sqlite3_reset(insert));
        }
        check(sqlite3_finalize(insert));
        // Inside the timed part, so that the wait for the disk counts.
        check(sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr));

        sqlite3_stmt* select = nullptr;
        // The table has no index on `location`, so SQLite sorts the rows itself.
        check(sqlite3_prepare_v2(database, "SELECT * FROM locations ORDER BY location", -1, &select, nullptr));
        // The text is asked for before its size, so that the size is that of the text in UTF-8. It
        // is copied because the pointer holds only until the next step. For columns that are never
        // null here.
        auto readText = [&](int column) {
            auto* value = reinterpret_cast<const char*>(sqlite3_column_text(select, column));
            return std::string(value, sqlite3_column_bytes(select, column));
        };
        // Asks for the type first, as it is no longer reliable once a value has been converted.
        auto readMaybe = [&](int column) -> std::optional<std::string> {
            if (sqlite3_column_type(select, column) == SQLITE_NULL) return std::nullopt;
            return readText(column);
        };
        auto readNumber = [&](int column) { return sqlite3_column_int64(select, column); };
        std::vector<LocationCluster> sorted;
        // An error ends the loop just as the last row does; the count of rows below tells them
        // apart.
        while (sqlite3_step(select) == SQLITE_ROW) {
            LocationCluster& location = sorted.emplace_back();
            location.id = readText(0);
            location.load = readNumber(1);
            location.type = readText(2);
            location.hostname = readText(3);
            location.countryCode = readText(4);
            location.country = readText(5);
            location.location = readText(6);
            const std::string tags = readText(7);
            // In "physical,p2p," the commas are at 8 and 12: the first round takes 0 to 8, the
            // second 9 to 12, and from 13 on there is none, which ends the loop. Empty text gives
            // no tags.
            for (std::size_t start = 0, end; (end = tags.find(',', start)) != tags.npos; start = end + 1)
                location.tags.push_back(tags.substr(start, end - start));
            location.isUnrestricted = readNumber(8);
            location.connectionsCount = readNumber(9);
            location.pubKey = readMaybe(10);
            location.vpnProtocol = readMaybe(11);
            location.regionCode = readMaybe(12);
            location.flagUrl = readMaybe(13);
            location.region = readMaybe(14);
            // Column 15 is place 16, which was stored as null, so the date stays unset. Columns 20
            // to 22 are null as well and aren't read at all.
            if (sqlite3_column_type(select, 15) != SQLITE_NULL)
                location.lastConnectionDate = platform::Date{sqlite3_column_double(select, 15)};
            location.countryHasSingleLocation = readNumber(16);
            location.userCreatedLocation = readNumber(17);
            location.isDeleted = readNumber(18);
            location.isDedicatedIpRetired = readNumber(19);
            location.dedicatedServerId = readMaybe(23);
            location.dedicatedServerIp = readMaybe(24);
            location.isAvailable = readNumber(25);
        }
        check(sqlite3_finalize(select));
        state.PauseTiming();
        if (sorted.size() != locations().size()) state.SkipWithError("failed");
        // SQLite refuses to close a database with open statements, and `check` would then abort,
        // so both are finalized before.
        check(sqlite3_close(database));
        state.ResumeTiming();
    }
}

/// From storing a change of one location until an observer of all has heard of it, and of nothing else.
void observedChange(benchmark::State& state) {
    TemporaryFolder folder;
    auto store =
        *ObjectStore::open({.file = folder.path() / "objects.db", .classes = {&objectClass<LocationCluster>()}});
    auto stored = store->transaction([&]() -> platform::Result<> {
        for (const LocationCluster& location : locations())
            if (auto done = store->save(location, Existing::refreshed); !done) return done;
        return {};
    });
    platform::Channel<std::size_t> changes(10);
    platform::Queue queue("observer");
    // Passes on how many objects a report names, whatever happened to them, so that a single
    // number shows whether it was the expected change alone.
    auto observer = store->observe<LocationCluster>(queue, [&](const auto& change) {
        changes.tryPut(change->modified.size() + change->inserted.size() + change->deleted.size());
    });
    // The first report comes without a change and counts 0. It is taken here, or the loop would
    // mistake it for the answer to its first save.
    if (!stored || !observer || changes.take() != 0) return state.SkipWithError("failed");
    LocationCluster location = locations()[5000];
    for (auto _ : state) {
        // A new value each time, so that each save has something to change.
        ++location.load;
        // Waits for the report, so one iteration spans the whole way from saving to hearing. Any
        // count but 1 ends the benchmark.
        if (!store->save(location, Existing::refreshed) || changes.take() != 1) return state.SkipWithError("failed");
    }
}

// Real time, because processor time would leave out the waiting for the disk.
BENCHMARK(plain)->Unit(benchmark::kMillisecond)->MinTime(3)->UseRealTime();
BENCHMARK_CAPTURE(objects, plainFile, false)->Unit(benchmark::kMillisecond)->MinTime(3)->UseRealTime();
BENCHMARK_CAPTURE(objects, encryptedFile, true)->Unit(benchmark::kMillisecond)->MinTime(3)->UseRealTime();
BENCHMARK(observedChange)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
