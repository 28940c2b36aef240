#pragma once
// An SQLite file that several processes may use at once. What a statement has stored is on the disk when it
// returns, also when the process or the machine dies right after.

#include "platform/Bytes.h"
#include "platform/Error.h"
#include "platform/SecretBytes.h"

#include <filesystem>
#include <functional>
#include <map>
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

class SealedFiles;

/// Safe from any thread; statements run one at a time.
class Database {
public:
    /// Creates the file, readable by its user only, and its folder. `schema` must do nothing on a file that has
    /// it already; it may be empty.
    ///
    /// With a key, of 64 bytes, nothing on the disk can be read without it. Another key than the file's is refused with
    /// SQLite's code for "not a database", 26, and the file stays as it is.
    static Result<std::shared_ptr<Database>> open(const std::filesystem::path& file, const std::string& schema,
                                                  const SecretBytes& key = {});
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    class Statement;
    /// For callers that bind values and take rows themselves. Other threads wait until the statement is released.
    Result<Statement> prepare(const std::string& sql);

    /// Runs one statement; `each` gets the rows of its result. Returns how many rows it changed.
    Result<int> run(const std::string& sql, const std::vector<Value>& values = {},
                    const std::function<void(const Row&)>& each = {});

    /// Runs `body` as one step that other processes see whole or not at all; an error takes it back. One
    /// inside another belongs to the outer one.
    Result<> transaction(const std::function<Result<>()>& body);

    /// For secrets: from now on, what this connection replaces or removes leaves the files with the same change. The
    /// log would keep it otherwise, also after the program's end. Where another process reads for longer than a moment,
    /// the next change does it, or the next connection that calls this.
    void eraseOldContent();

private:
    struct Finalizer {
        void operator()(sqlite3_stmt*) const;
    };
    // Ordered: texts of a thousand letters take longer to hash than to compare.
    using Statements = std::multimap<std::string, std::unique_ptr<sqlite3_stmt, Finalizer>>;

    Database();
    Error lastError() const;

    std::recursive_mutex mutex_;
    std::unique_ptr<SealedFiles> sealedFiles_;
    sqlite3* connection_ = nullptr;
    Statements idle_; // prepared statements, by their text, for the next time
    bool inTransaction_ = false;
};

class Database::Statement {
public:
    Statement(Statement&&) = default;
    ~Statement();

    /// Places count from 1. A text must outlive the statement; temporary ones and bytes are copied.
    void bind(int place, std::nullptr_t);
    void bind(int place, std::int64_t);
    void bind(int place, double);
    void bind(int place, std::string_view);
    void bind(int place, std::string&& temporary);
    void bind(int place, const Bytes&);

    /// Runs the statement up to the next row of its result; false when there is none. Failures to bind come out here.
    Result<bool> next();
    Row row() const { return Row(statement_.mapped().get()); }
    /// How many rows the statement has changed.
    int changes() const;

private:
    friend Database;
    Statement(Database& database, std::unique_lock<std::recursive_mutex> lock, Statements::node_type statement)
        : database_(&database), lock_(std::move(lock)), statement_(std::move(statement)) {}

    void bindText(int place, std::string_view, void (*owner)(void*));

    Database* database_;
    std::unique_lock<std::recursive_mutex> lock_;
    Statements::node_type statement_;
    int status_ = 0;
};

} // namespace platform::store
