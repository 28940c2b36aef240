#include "platform/store/SealedFiles.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <sqlite3.h>

namespace platform::store {

namespace {

constexpr std::int64_t pageSize = 4096, markSize = 32;
constexpr std::int64_t logHeaderSize = 32, frameHeaderSize = 24; // of SQLite's write-ahead log
constexpr std::int64_t overhead = Sealer::overhead;

/// What SQLite writes at once, and where it stands in the real file.
struct Piece {
    std::int64_t start, size, place;
};

struct File : sqlite3_file {
    File(ByteView key, int kind) : sealer(key), isLog(kind == SQLITE_OPEN_WAL) {}

    sqlite3_file* real() { return reinterpret_cast<sqlite3_file*>(this + 1); }

    Piece pieceAt(std::int64_t offset) const {
        if (!isLog) {
            const std::int64_t page = offset / pageSize;
            return {page * pageSize, pageSize, markSize + page * (pageSize + overhead)};
        }
        if (offset < logHeaderSize) return {0, logHeaderSize, 0};
        constexpr std::int64_t frameSize = frameHeaderSize + pageSize;
        const std::int64_t frame = (offset - logHeaderSize) / frameSize;
        const std::int64_t start = logHeaderSize + frame * frameSize;
        const std::int64_t place = logHeaderSize + overhead + frame * (frameSize + 2 * overhead);
        if (offset < start + frameHeaderSize) return {start, frameHeaderSize, place};
        return {start + frameHeaderSize, pageSize, place + frameHeaderSize + overhead};
    }

    /// A piece opens only at the place that it was written to.
    std::array<std::uint8_t, 9> labelOf(const Piece& piece) const {
        std::array<std::uint8_t, 9> label{isLog};
        std::memcpy(&label[1], &piece.place, sizeof piece.place);
        return label;
    }

    Sealer sealer;
    bool isLog;
    std::uint8_t sealed[pageSize + overhead];
};

template <class F>
File& sealedFile(F* file) {
    return *static_cast<File*>(file);
}

int readPiece(File& file, const Piece& piece, std::uint8_t* content, bool mayBeUnfinished) {
    sqlite3_file* real = file.real();
    const int size = static_cast<int>(piece.size + overhead);
    if (int status = real->pMethods->xRead(real, file.sealed, size, piece.place); status != SQLITE_OK) return status;
    const ByteView sealed(file.sealed, size);
    if (file.sealer.open(sealed, file.labelOf(piece), content)) return SQLITE_OK;
    if (!mayBeUnfinished) return SQLITE_CORRUPT;
    std::fill_n(content, piece.size, 0);
    return SQLITE_OK;
}

int read(sqlite3_file* handle, void* buffer, int count, sqlite3_int64 offset) {
    File& file = sealedFile(handle);
    auto* out = static_cast<std::uint8_t*>(buffer);
    // SQLite reads a frame with its header when it looks for the end of what a dead process wrote to the log: it knows
    // by its checksums what is part of that. And before it knows the log, it looks at the beginning of the first page,
    // which may be half written: the log then has it whole.
    const bool isRecovery = file.isLog ? file.pieceAt(offset).size != pageSize : count < pageSize;
    while (count > 0) {
        const Piece piece = file.pieceAt(offset);
        const std::int64_t skipped = offset - piece.start;
        const int part = static_cast<int>(std::min<std::int64_t>(count, piece.size - skipped));
        std::uint8_t whole[pageSize];
        std::uint8_t* content = part == piece.size ? out : whole;
        if (int status = readPiece(file, piece, content, isRecovery); status != SQLITE_OK) {
            std::fill_n(out, count, 0); // which SQLite expects beyond the end
            return status;
        }
        if (content == whole) std::copy_n(whole + skipped, part, out);
        out += part;
        offset += part;
        count -= part;
    }
    return SQLITE_OK;
}

int write(sqlite3_file* handle, const void* buffer, int count, sqlite3_int64 offset) {
    File& file = sealedFile(handle);
    const Piece piece = file.pieceAt(offset);
    if (offset != piece.start || count != piece.size) return SQLITE_IOERR_WRITE; // never happens
    const ByteView content(static_cast<const std::uint8_t*>(buffer), count);
    if (!file.sealer.seal(content, file.labelOf(piece), file.sealed)) return SQLITE_IOERR_WRITE;
    return file.real()->pMethods->xWrite(file.real(), file.sealed, static_cast<int>(count + overhead), piece.place);
}

int truncate(sqlite3_file* handle, sqlite3_int64 size) {
    File& file = sealedFile(handle);
    return file.real()->pMethods->xTruncate(file.real(), file.pieceAt(size).place);
}

int fileSize(sqlite3_file* handle, sqlite3_int64* size) {
    File& file = sealedFile(handle);
    const int status = file.real()->pMethods->xFileSize(file.real(), size);
    // Whole pages or frames: what is cut off was never finished.
    const std::int64_t lead = file.isLog ? logHeaderSize + overhead : markSize;
    const std::int64_t unit = file.isLog ? frameHeaderSize + pageSize : pageSize;
    const std::int64_t sealedUnit = unit + (file.isLog ? 2 : 1) * overhead;
    *size = *size < lead ? 0 : (file.isLog ? logHeaderSize : 0) + (*size - lead) / sealedUnit * unit;
    return status;
}

int close(sqlite3_file* handle) {
    File& file = sealedFile(handle);
    const int status = file.real()->pMethods->xClose(file.real());
    file.~File();
    return status;
}

/// Calls the same method of the real file.
template <auto method>
constexpr auto forwarded = [](sqlite3_file* handle, auto... arguments) {
    sqlite3_file* real = sealedFile(handle).real();
    return (real->pMethods->*method)(real, arguments...);
};
using Methods = sqlite3_io_methods;

const Methods methods = {
    .iVersion = 2, // no memory mapping
    .xClose = close,
    .xRead = read,
    .xWrite = write,
    .xTruncate = truncate,
    .xSync = forwarded<&Methods::xSync>,
    .xFileSize = fileSize,
    .xLock = forwarded<&Methods::xLock>,
    .xUnlock = forwarded<&Methods::xUnlock>,
    .xCheckReservedLock = forwarded<&Methods::xCheckReservedLock>,
    .xFileControl = forwarded<&Methods::xFileControl>,
    .xSectorSize = forwarded<&Methods::xSectorSize>,
    // A write that the power cuts off spoils nothing beside it. Nothing else that a disk may promise holds for pieces.
    .xDeviceCharacteristics = [](sqlite3_file*) { return SQLITE_IOCAP_POWERSAFE_OVERWRITE; },
    .xShmMap = forwarded<&Methods::xShmMap>,
    .xShmLock = forwarded<&Methods::xShmLock>,
    .xShmBarrier = forwarded<&Methods::xShmBarrier>,
    .xShmUnmap = forwarded<&Methods::xShmUnmap>,
};

/// Whether the file has the key; a new file gets it.
int checkMark(sqlite3_file* real, const Bytes& mark) {
    Bytes found(markSize);
    const int status = real->pMethods->xRead(real, found.data(), markSize, 0);
    if (status != SQLITE_OK && status != SQLITE_IOERR_SHORT_READ) return status;
    if (found == mark) return SQLITE_OK;
    if (found != Bytes(markSize)) return SQLITE_NOTADB;
    return real->pMethods->xWrite(real, mark.data(), markSize, 0);
}

int open(sqlite3_vfs* system, const char* path, sqlite3_file* handle, int flags, int* openedFlags) {
    auto* files = static_cast<SealedFiles*>(system->pAppData);
    auto* base = sqlite3_vfs_find(nullptr);
    const int kind = flags & (SQLITE_OPEN_MAIN_DB | SQLITE_OPEN_WAL | SQLITE_OPEN_MAIN_JOURNAL);
    handle->pMethods = nullptr; // nothing to close as yet
    if (!kind) return SQLITE_CANTOPEN;
    // A file that is not in the log's mode has no page yet, and its journal holds but a header.
    if (kind == SQLITE_OPEN_MAIN_JOURNAL) return base->xOpen(base, path, handle, flags, openedFlags);

    auto* file = new (handle) File(files->key(), kind);
    sqlite3_file* real = file->real();
    int status = base->xOpen(base, path, real, flags, openedFlags);
    if (status == SQLITE_OK && kind == SQLITE_OPEN_MAIN_DB) status = checkMark(real, files->mark());
    if (status == SQLITE_OK) {
        file->pMethods = &methods;
        return SQLITE_OK;
    }
    if (real->pMethods) real->pMethods->xClose(real);
    file->~File();
    return status;
}

} // namespace

SealedFiles::SealedFiles(ByteView key) : key_(key.begin(), key.end()), mark_(markSize) {
    const ByteView text = bytesOf("object database");
    HMAC(EVP_sha256(), key_.data() + Sealer::keySize, Sealer::keySize, text.data(), text.size(), mark_.data(), nullptr);
    name_ = "sealed-" + std::to_string(reinterpret_cast<std::uintptr_t>(this));

    // The rest of the system's own works without looking at the structure that it is called with.
    system_ = std::make_unique<sqlite3_vfs>(*sqlite3_vfs_find(nullptr));
    system_->szOsFile += static_cast<int>(sizeof(File));
    system_->zName = name_.c_str();
    system_->pAppData = this;
    system_->xOpen = open;
    sqlite3_vfs_register(system_.get(), /*makeDflt=*/0);
}

SealedFiles::~SealedFiles() { sqlite3_vfs_unregister(system_.get()); }

} // namespace platform::store
