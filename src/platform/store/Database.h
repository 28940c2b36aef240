#pragma once
// An SQLite file that several processes may use at once. What a statement has stored is on the disk when it
// returns, also when the process or the machine dies right after.

#include "platform/Bytes.h"
#include "platform/Error.h"

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <variant>

struct sqlite3;
struct sqlite3_stmt;

namespace platform::store {

using Value = std::variant<std::nullptr_t, std::int64_t, double, std::string, Bytes>;

/// One row of a result; valid during the call that it is passed to.
class Row {
public:
    explicit Row(sqlite3_stmt* statement) : statement_(statement) {}
    bool isNull(int column) const;
    std::int64_t integer(int column) const;
    double real(int column) const;
    std::string text(int column) const;
    Bytes bytes(int column) const;

private:
    sqlite3_stmt* statement_;
};

/// Safe from any thread; statements run one at a time.
class Database {
public:
    /// Creates the file, readable by its user only, and its folder. `schema` must do nothing on a file that has
    /// it already.
    static Result<std::shared_ptr<Database>> open(const std::filesystem::path& file, const std::string& schema);
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    /// Runs one statement; `each` gets the rows of its result. Returns how many rows it changed.
    Result<int> run(const std::string& sql, const std::vector<Value>& values = {},
                    const std::function<void(const Row&)>& each = {});

    /// Runs `body` as one step that other processes see whole or not at all; an error takes it back. One
    /// inside another belongs to the outer one.
    Result<> transaction(const std::function<Result<>()>& body);

private:
    explicit Database(sqlite3* connection) : connection_(connection) {}
    Error lastError() const;

    std::recursive_mutex mutex_;
    sqlite3* connection_;
    bool inTransaction_ = false;
};

} // namespace platform::store
