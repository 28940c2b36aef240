#pragma once
// SQLite's files, encrypted: every piece that SQLite writes, a page or the header of one in the log, is sealed by
// itself, so that neither the file nor its log holds anything readable. Temporary files are refused: a connection must
// keep its temporary data in memory. The shared index beside the log (-shm) is as it always is: page numbers only.

#include "platform/SecretBytes.h"
#include "platform/store/Sealer.h"

#include <string>

struct sqlite3_vfs;

namespace platform::store {

/// The files of one connection. Give its name to sqlite3_open_v2 and keep it until the connection is closed. Opening a
/// file that has another key fails with SQLITE_NOTADB and changes nothing; reading a damaged page with SQLITE_CORRUPT.
class SealedFiles {
public:
    static constexpr std::size_t keySize = 2 * Sealer::keySize;

    explicit SealedFiles(ByteView key);
    ~SealedFiles();
    SealedFiles(const SealedFiles&) = delete;
    SealedFiles& operator=(const SealedFiles&) = delete;

    const char* name() const { return name_.c_str(); }
    ByteView key() const { return {key_.data(), Sealer::keySize}; }
    /// Stands at the beginning of every file with this key.
    const Bytes& mark() const { return mark_; }

private:
    SecretBytes key_;
    Bytes mark_;
    std::string name_;
    std::unique_ptr<sqlite3_vfs> system_;
};

} // namespace platform::store
