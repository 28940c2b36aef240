#include "platform/store/Database.h"

#include "platform/Bundle.h"
#include "platform/Clock.h"
#include "platform/Descriptor.h"
#include "platform/store/SealedFiles.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

namespace platform::store {

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds waitForOthers = 10s; // how long a statement waits for another process's

/// Makes a missing file; SQLite gives those beside it the same mode. An existing one is not even opened: closing it
/// again would end the locks that this process's other connections hold on it.
Result<> makeFile(const std::filesystem::path& file) {
    static auto& mutex = *new std::mutex; // nobody connects to a file that is still open here
    std::lock_guard guard(mutex);
    Descriptor created(::open(file.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!created && errno != EEXIST) return fail(lastPosixError("open " + file.string()));
    return {};
}

} // namespace

bool Row::isNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
std::int64_t Row::integer(int column) const { return sqlite3_column_int64(statement_, column); }
double Row::real(int column) const { return sqlite3_column_double(statement_, column); }
std::string Row::text(int column) const {
    auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    return text ? std::string(text, sqlite3_column_bytes(statement_, column)) : std::string();
}
Bytes Row::bytes(int column) const {
    auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(statement_, column));
    return data ? Bytes(data, data + sqlite3_column_bytes(statement_, column)) : Bytes();
}

Database::Database() = default;

Result<std::shared_ptr<Database>> Database::open(const std::filesystem::path& file, const std::string& schema,
                                                 const SecretBytes& key) {
    if (auto made = folders::make(file.parent_path()); !made) return fail(made.error());
    if (auto made = makeFile(file); !made) return fail(made.error());

    std::shared_ptr<Database> database(new Database);
    if (!key.empty()) database->sealedFiles_ = std::make_unique<SealedFiles>(key);
    // A connection is used under the mutex, and needs none of its own.
    const int status =
        sqlite3_open_v2(file.c_str(), &database->connection_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX,
                        database->sealedFiles_ ? database->sealedFiles_->name() : nullptr);
    if (status == SQLITE_NOTADB)
        return fail("open " + file.string(),
                    Error("sqlite", status, "it was encrypted with another key, or not at all"));
    if (status != SQLITE_OK) return fail("open " + file.string(), database->lastError());
    sqlite3_extended_result_codes(database->connection_, 1);
    sqlite3_busy_timeout(database->connection_, waitForOthers.count());
    Clock& clock = Clock::system();
    const Instant end = clock.after(waitForOthers);
    std::string journalMode;
    auto readMode = [&](const Row& row) { journalMode = row.text(0); };
    for (const std::string& statement :
         {std::string("PRAGMA temp_store = MEMORY"), std::string("PRAGMA journal_mode = WAL"),
          std::string("PRAGMA synchronous = FULL"), schema}) {
        if (statement.empty()) continue;
        auto done = database->run(statement, {}, readMode);
        // The change to WAL does not wait by itself for others that are opening the file.
        while (!done && (done.error().code() & 0xff) == SQLITE_BUSY && clock.now() < end) {
            clock.sleepFor(2ms);
            done = database->run(statement, {}, readMode);
        }
        if (!done) return fail("open " + file.string(), done.error());
    }
    // Any other journal would hold pages as they are.
    if (database->sealedFiles_ && journalMode != "wal") return fail("open " + file.string() + ": no log is possible");
    return database;
}

Database::~Database() {
    idle_.clear();
    sqlite3_close(connection_);
}

Error Database::lastError() const {
    return Error("sqlite", sqlite3_extended_errcode(connection_), sqlite3_errmsg(connection_));
}

void Database::Finalizer::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

Result<Database::Statement> Database::prepare(const std::string& sql) {
    std::unique_lock lock(mutex_);
    Statements::node_type statement = idle_.extract(sql);
    if (!statement) {
        sqlite3_stmt* prepared = nullptr;
        if (sqlite3_prepare_v2(connection_, sql.c_str(), static_cast<int>(sql.size()), &prepared, nullptr) != SQLITE_OK)
            return fail(lastError());
        Statements one;
        one.emplace(sql, prepared);
        statement = one.extract(one.begin());
    }
    return Statement(*this, std::move(lock), std::move(statement));
}

Database::Statement::~Statement() {
    if (!statement_) return; // moved away
    sqlite3_reset(statement_.mapped().get());
    sqlite3_clear_bindings(statement_.mapped().get());
    database_->idle_.insert(std::move(statement_));
}

void Database::Statement::bind(int place, std::nullptr_t) {
    if (!status_) status_ = sqlite3_bind_null(statement_.mapped().get(), place);
}
void Database::Statement::bind(int place, std::int64_t value) {
    if (!status_) status_ = sqlite3_bind_int64(statement_.mapped().get(), place, value);
}
void Database::Statement::bind(int place, double value) {
    if (!status_) status_ = sqlite3_bind_double(statement_.mapped().get(), place, value);
}
void Database::Statement::bind(int place, std::string_view value) { bindText(place, value, SQLITE_STATIC); }
void Database::Statement::bind(int place, std::string&& value) { bindText(place, value, SQLITE_TRANSIENT); }
void Database::Statement::bindText(int place, std::string_view value, void (*owner)(void*)) {
    // A null pointer would store null, not an empty text.
    const char* text = value.empty() ? "" : value.data();
    if (!status_)
        status_ = sqlite3_bind_text64(statement_.mapped().get(), place, text, value.size(), owner, SQLITE_UTF8);
}
void Database::Statement::bind(int place, const Bytes& value) {
    const void* bytes = value.empty() ? "" : static_cast<const void*>(value.data());
    if (!status_)
        status_ = sqlite3_bind_blob64(statement_.mapped().get(), place, bytes, value.size(), SQLITE_TRANSIENT);
}

Result<bool> Database::Statement::next() {
    // When the disk is full, say, SQLite takes back the whole transaction. What comes later would be stored by itself.
    if (database_->inTransaction_ && sqlite3_get_autocommit(database_->connection_))
        return fail("an earlier failure has taken the transaction back");
    if (!status_) status_ = sqlite3_step(statement_.mapped().get());
    if (status_ != SQLITE_ROW && status_ != SQLITE_DONE) return fail(database_->lastError());
    return std::exchange(status_, SQLITE_OK) == SQLITE_ROW;
}

int Database::Statement::changes() const { return sqlite3_changes(database_->connection_); }

Result<int> Database::run(const std::string& sql, const std::vector<Value>& values,
                          const std::function<void(const Row&)>& each) {
    auto statement = prepare(sql);
    if (!statement) return fail(statement.error());
    for (int place = 1; const Value& value : values) {
        std::visit([&](const auto& content) { statement->bind(place, content); }, value);
        ++place;
    }
    for (;;) {
        auto row = statement->next();
        if (!row) return fail(row.error());
        if (!*row) return statement->changes();
        if (each) each(statement->row());
    }
}

Result<> Database::transaction(const std::function<Result<>()>& body) {
    std::lock_guard guard(mutex_);
    if (inTransaction_) return body();
    if (auto begun = run("BEGIN IMMEDIATE"); !begun) return fail(begun.error());
    inTransaction_ = true;
    Result<> result = body();
    inTransaction_ = false;
    if (result) {
        auto committed = run("COMMIT");
        if (committed) return {};
        result = fail(committed.error());
    }
    run("ROLLBACK");
    return result;
}

void Database::eraseOldContent() {
    run("PRAGMA secure_delete = ON");
    // Called after each change, which is stored by then: it must not wait long for processes that read, nor in one go,
    // as nobody could write meanwhile.
    const auto emptyLog = [](void*, sqlite3* connection, const char* database, int) {
        sqlite3_busy_timeout(connection, 0);
        for (int tries = 0; tries < 20; ++tries) {
            if (sqlite3_wal_checkpoint_v2(connection, database, SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr) !=
                SQLITE_BUSY)
                break;
            sqlite3_sleep(10);
        }
        sqlite3_busy_timeout(connection, waitForOthers.count());
        return SQLITE_OK;
    };
    sqlite3_wal_hook(connection_, emptyLog, nullptr);
    emptyLog(nullptr, connection_, nullptr, 0); // of what an earlier program had to leave
}

} // namespace platform::store
