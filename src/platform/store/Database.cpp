#include "platform/store/Database.h"

#include "platform/Clock.h"
#include "platform/Descriptor.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

namespace platform::store {

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::milliseconds waitForOthers = 10s; // how long a statement waits for another process's

struct Finalizer {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using Statement = std::unique_ptr<sqlite3_stmt, Finalizer>;

/// Makes a missing file; SQLite gives those beside it the same mode. An existing one is not even opened: closing it
/// again would end the locks that this process's other connections hold on it.
Result<> makeFile(const std::filesystem::path& file) {
    static auto& mutex = *new std::mutex; // nobody connects to a file that is still open here
    std::lock_guard guard(mutex);
    Descriptor created(::open(file.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!created && errno != EEXIST) return fail(lastPosixError("open " + file.string()));
    return {};
}

int bind(sqlite3_stmt* statement, int index, const Value& value) {
    struct Binder {
        sqlite3_stmt* statement;
        int index;
        int operator()(std::nullptr_t) const { return sqlite3_bind_null(statement, index); }
        int operator()(std::int64_t v) const { return sqlite3_bind_int64(statement, index, v); }
        int operator()(double v) const { return sqlite3_bind_double(statement, index, v); }
        int operator()(const std::string& v) const {
            return sqlite3_bind_text64(statement, index, v.data(), v.size(), SQLITE_STATIC, SQLITE_UTF8);
        }
        int operator()(const Bytes& v) const {
            // A null pointer would store null, not an empty blob.
            return sqlite3_bind_blob64(statement, index, v.empty() ? "" : static_cast<const void*>(v.data()), v.size(),
                                       SQLITE_STATIC);
        }
    };
    return std::visit(Binder{statement, index}, value);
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

Result<std::shared_ptr<Database>> Database::open(const std::filesystem::path& file, const std::string& schema) {
    std::error_code error;
    std::filesystem::create_directories(file.parent_path(), error);
    if (auto made = makeFile(file); !made) return fail(made.error());

    sqlite3* connection = nullptr;
    int status = sqlite3_open_v2(file.c_str(), &connection, SQLITE_OPEN_READWRITE | SQLITE_OPEN_FULLMUTEX, nullptr);
    std::shared_ptr<Database> database(new Database(connection));
    if (status != SQLITE_OK) return fail("open " + file.string(), database->lastError());
    sqlite3_extended_result_codes(connection, 1);
    sqlite3_busy_timeout(connection, waitForOthers.count());
    Clock& clock = Clock::system();
    const Instant end = clock.after(waitForOthers);
    for (const std::string& statement :
         {std::string("PRAGMA journal_mode = WAL"), std::string("PRAGMA synchronous = FULL"), schema}) {
        auto done = database->run(statement);
        // The change to WAL does not wait by itself for others that are opening the file.
        while (!done && (done.error().code() & 0xff) == SQLITE_BUSY && clock.now() < end) {
            clock.sleepFor(2ms);
            done = database->run(statement);
        }
        if (!done) return fail("open " + file.string(), done.error());
    }
    return database;
}

Database::~Database() { sqlite3_close(connection_); }

Error Database::lastError() const {
    return Error("sqlite", sqlite3_extended_errcode(connection_), sqlite3_errmsg(connection_));
}

Result<int> Database::run(const std::string& sql, const std::vector<Value>& values,
                          const std::function<void(const Row&)>& each) {
    std::lock_guard guard(mutex_);
    sqlite3_stmt* prepared = nullptr;
    if (sqlite3_prepare_v2(connection_, sql.c_str(), static_cast<int>(sql.size()), &prepared, nullptr) != SQLITE_OK)
        return fail(lastError());
    Statement statement(prepared);
    for (std::size_t i = 0; i < values.size(); ++i)
        if (bind(prepared, static_cast<int>(i) + 1, values[i]) != SQLITE_OK) return fail(lastError());
    for (;;) {
        int status = sqlite3_step(prepared);
        if (status == SQLITE_DONE) return sqlite3_changes(connection_);
        if (status != SQLITE_ROW) return fail(lastError());
        if (each) each(Row(prepared));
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

} // namespace platform::store
