#pragma once
// The error codes of HTTP/3, and the error that carries one: a stream or the whole connection was ended with
// it, by us or by the server.

#include "engine/quic/wire/Errors.h"

namespace engine::http3 {

using platform::fail;
using platform::Result;

enum class ErrCode : std::uint64_t {
    H3_DATAGRAM_ERROR = 0x33,
    H3_NO_ERROR = 0x100,
    H3_GENERAL_PROTOCOL_ERROR = 0x101,
    H3_INTERNAL_ERROR = 0x102,
    H3_STREAM_CREATION_ERROR = 0x103,
    H3_CLOSED_CRITICAL_STREAM = 0x104,
    H3_FRAME_UNEXPECTED = 0x105,
    H3_FRAME_ERROR = 0x106,
    H3_EXCESSIVE_LOAD = 0x107,
    H3_ID_ERROR = 0x108,
    H3_SETTINGS_ERROR = 0x109,
    H3_MISSING_SETTINGS = 0x10a,
    H3_REQUEST_REJECTED = 0x10b,
    H3_REQUEST_CANCELLED = 0x10c,
    H3_INCOMPLETE_REQUEST = 0x10d,
    H3_MESSAGE_ERROR = 0x10e,
    H3_CONNECT_ERROR = 0x10f,
    H3_VERSION_FALLBACK = 0x110,
    QPACK_DECOMPRESSION_FAILED = 0x200,
};
std::string String(ErrCode);

/// Equal means the same code and side.
struct Error {
    bool Remote = false; // the server sent the code
    ErrCode ErrorCode = ErrCode::H3_NO_ERROR;
    std::string ErrorMessage;

    friend bool operator==(const Error& a, const Error& b) {
        return a.Remote == b.Remote && a.ErrorCode == b.ErrorCode;
    }
};
std::string String(const Error&);
platform::Error asError(Error);

/// An error of a QUIC stream, or one with which an application closed the connection, in HTTP/3's words; any
/// other error as it is.
platform::Error maybeReplaceError(const platform::Error&);

} // namespace engine::http3
