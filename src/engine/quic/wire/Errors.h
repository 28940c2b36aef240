#pragma once
// What ends a connection or a stream, as platform::Error values with a typed detail:
//
//     return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, "no connection ID"));
//     if (auto* closed = e.as<ApplicationError>()) …
//
// All that end a connection are also ErrClosed.

#include "engine/quic/wire/Types.h"
#include "platform/Error.h"

#include <optional>
#include <vector>

namespace engine::quic {

using platform::fail;
using platform::Result;

/// The input ended, before or inside a value.
inline const platform::Error ErrEOF{"EOF"};
inline const platform::Error ErrUnexpectedEOF{"unexpected EOF"};

inline const platform::Error ErrClosed{"use of closed network connection"};

enum class TransportErrorCode : std::uint64_t {
    NO_ERROR = 0x0,
    INTERNAL_ERROR = 0x1,
    CONNECTION_REFUSED = 0x2,
    FLOW_CONTROL_ERROR = 0x3,
    STREAM_LIMIT_ERROR = 0x4,
    STREAM_STATE_ERROR = 0x5,
    FINAL_SIZE_ERROR = 0x6,
    FRAME_ENCODING_ERROR = 0x7,
    TRANSPORT_PARAMETER_ERROR = 0x8,
    CONNECTION_ID_LIMIT_ERROR = 0x9,
    PROTOCOL_VIOLATION = 0xa,
    INVALID_TOKEN = 0xb,
    APPLICATION_ERROR = 0xc,
    CRYPTO_BUFFER_EXCEEDED = 0xd,
    KEY_UPDATE_ERROR = 0xe,
    AEAD_LIMIT_REACHED = 0xf,
    NO_VIABLE_PATH = 0x10,
};
/// The code for a TLS alert.
constexpr TransportErrorCode cryptoError(std::uint8_t alert) { return TransportErrorCode(0x100 + alert); }
constexpr bool isCryptoError(TransportErrorCode code) {
    return std::uint64_t(code) >= 0x100 && std::uint64_t(code) < 0x200;
}
std::string String(TransportErrorCode);
/// What TLS calls the alert of a crypto error; "" for other codes.
std::string Message(TransportErrorCode);

/// Codes that the application chooses.
using ApplicationErrorCode = std::uint64_t;
using StreamErrorCode = std::uint64_t;

/// A connection was closed with a transport error, by us or by the peer. Equal means the same code, frame
/// type and side.
struct TransportError {
    bool Remote = false;
    std::uint64_t FrameType = 0; // 0: no frame
    TransportErrorCode ErrorCode = TransportErrorCode::NO_ERROR;
    std::string ErrorMessage;
    std::optional<platform::Error> Cause;

    friend bool operator==(const TransportError& a, const TransportError& b) {
        return a.Remote == b.Remote && a.FrameType == b.FrameType && a.ErrorCode == b.ErrorCode;
    }
};

/// A connection was closed by the application, here or there. Equal means the same code and side.
struct ApplicationError {
    bool Remote = false;
    ApplicationErrorCode ErrorCode = 0;
    std::string ErrorMessage;

    friend bool operator==(const ApplicationError& a, const ApplicationError& b) {
        return a.Remote == b.Remote && a.ErrorCode == b.ErrorCode;
    }
};

struct VersionNegotiationError {
    std::vector<Version> Ours;
    std::vector<Version> Theirs;
};

/// One stream was cancelled.
struct StreamError {
    quic::StreamID StreamID = 0;
    StreamErrorCode ErrorCode = 0;
    bool Remote = false;

    friend bool operator==(const StreamError&, const StreamError&) = default;
};

std::string String(const TransportError&);
std::string String(const ApplicationError&);
std::string String(const VersionNegotiationError&);
std::string String(const StreamError&);

platform::Error asError(TransportError);
platform::Error asError(ApplicationError);
platform::Error asError(VersionNegotiationError);
platform::Error asError(StreamError);

/// A transport error of our own side.
platform::Error transportError(TransportErrorCode, std::string message, std::uint64_t frameType = 0);

/// These end a connection without a word to the peer.
extern const platform::Error IdleTimeoutError;
extern const platform::Error HandshakeTimeoutError;
extern const platform::Error StatelessResetError;

/// The deadline of a call on a stream has passed; is also platform::ErrDeadlineExceeded.
extern const platform::Error ErrStreamDeadline;

bool isTimeout(const platform::Error&);
bool isTemporary(const platform::Error&);

} // namespace engine::quic
