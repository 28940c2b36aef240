/*
 * Turns the typed error details of QUIC into platform::Error values and into the text people read.
 * Each asError overload has its detail rendered by the matching String and stores the two
 * together. Those that end a connection go through closing, which puts ErrClosed in front of the
 * causes; a StreamError does without it, because the connection lives on. The fixed errors are
 * built once at namespace scope, and isTimeout and isTemporary find their flags through the detail
 * type, which is private to this code.
 */
#include "engine/quic/wire/Errors.h"

#include "platform/Context.h"

#include <fmt/format.h>
#include <openssl/ssl.h>

namespace engine::quic {

namespace {

// The index is the code: the order must follow TransportErrorCode from 0x0 to 0x10 without a gap,
// since String looks names up by number.
constexpr std::array transportErrorNames{
    "NO_ERROR",
    "INTERNAL_ERROR",
    "CONNECTION_REFUSED",
    "FLOW_CONTROL_ERROR",
    "STREAM_LIMIT_ERROR",
    "STREAM_STATE_ERROR",
    "FINAL_SIZE_ERROR",
    "FRAME_ENCODING_ERROR",
    "TRANSPORT_PARAMETER_ERROR",
    "CONNECTION_ID_LIMIT_ERROR",
    "PROTOCOL_VIOLATION",
    "INVALID_TOKEN",
    "APPLICATION_ERROR",
    "CRYPTO_BUFFER_EXCEEDED",
    "KEY_UPDATE_ERROR",
    "AEAD_LIMIT_REACHED",
    "NO_VIABLE_PATH",
};

const char* side(bool remote) { return remote ? "remote" : "local"; }

/// An error that also closes the connection it belongs to.
template <class T>
platform::Error closing(T detail, std::vector<platform::Error> causes = {}) {
    causes.insert(causes.begin(), ErrClosed);
    // Rendered before the call below, because detail is moved away there and arguments have no
    // fixed order of evaluation.
    std::string text = String(detail);
    return platform::Error::with(std::move(detail), std::move(text), causes);
}

struct FixedError {
    const char* text;
    bool timeout = false;
    bool temporary = false;
};
// closing stands above this overload and still finds it, through the type of the argument at
// instantiation.
std::string String(const FixedError& error) { return error.text; }

} // namespace

const platform::Error IdleTimeoutError =
    closing(FixedError{.text = "timeout: no recent network activity", .timeout = true});
const platform::Error HandshakeTimeoutError =
    closing(FixedError{.text = "timeout: handshake did not complete in time", .timeout = true});
const platform::Error StatelessResetError =
    closing(FixedError{.text = "received a stateless reset", .temporary = true});

// Does not go through closing: one call ran out of time, and the connection stays usable.
const platform::Error ErrStreamDeadline =
    platform::Error::with(FixedError{.text = "deadline exceeded", .timeout = true, .temporary = true},
                          "deadline exceeded", {platform::ErrDeadlineExceeded});

bool isTimeout(const platform::Error& error) {
    auto* fixed = error.as<FixedError>();
    return fixed && fixed->timeout;
}

bool isTemporary(const platform::Error& error) {
    auto* fixed = error.as<FixedError>();
    return fixed && fixed->temporary;
}

std::string String(TransportErrorCode code) {
    auto number = static_cast<std::uint64_t>(code);
    // 0xa gives PROTOCOL_VIOLATION and 0x128 gives CRYPTO_ERROR 0x128; what is left shows its low
    // 16 bits.
    if (number < transportErrorNames.size()) return transportErrorNames[number];
    if (isCryptoError(code)) return fmt::format("CRYPTO_ERROR {:#x}", number);
    return fmt::format("unknown error code: {:#x}", number & 0xffff);
}

std::string Message(TransportErrorCode code) {
    if (!isCryptoError(code)) return "";
    // Taking off 0x100 undoes cryptoError: 0x128 becomes alert 40, "handshake failure".
    return SSL_alert_desc_string_long(static_cast<int>(static_cast<std::uint64_t>(code) - 0x100));
}

std::string String(const TransportError& error) {
    std::string text = fmt::format("{} ({})", String(error.ErrorCode), side(error.Remote));
    if (error.FrameType != 0) text += fmt::format(" (frame type: {:#x})", error.FrameType);
    // The first text that is not empty wins: the message, then the cause, then the name of the TLS
    // alert.
    std::string message = error.ErrorMessage;
    if (message.empty() && error.Cause) message = error.Cause->text();
    if (message.empty()) message = Message(error.ErrorCode);
    return message.empty() ? text : text + ": " + message;
}

std::string String(const ApplicationError& error) {
    std::string text = fmt::format("Application error {:#x} ({})", error.ErrorCode, side(error.Remote));
    return error.ErrorMessage.empty() ? text : text + ": " + error.ErrorMessage;
}

std::string String(const VersionNegotiationError& error) {
    return fmt::format("no compatible QUIC version found (we support {}, server offered {})", String(error.Ours),
                       String(error.Theirs));
}

std::string String(const StreamError& error) {
    return fmt::format("stream {} canceled by {} with error code {}", error.StreamID, side(error.Remote),
                       error.ErrorCode);
}

platform::Error asError(TransportError error) {
    std::vector<platform::Error> causes;
    // The cause is copied out before error is moved, so it is found both in the detail and among
    // the causes.
    if (error.Cause) causes.push_back(*error.Cause);
    return closing(std::move(error), std::move(causes));
}
platform::Error asError(ApplicationError error) { return closing(std::move(error)); }
platform::Error asError(VersionNegotiationError error) { return closing(std::move(error)); }
platform::Error asError(StreamError error) {
    std::string text = String(error);
    return platform::Error::with(error, std::move(text));
}

// With FRAME_ENCODING_ERROR, "unknown frame type" and 0x21 the text is "FRAME_ENCODING_ERROR
// (local) (frame type: 0x21): unknown frame type".
platform::Error transportError(TransportErrorCode code, std::string message, std::uint64_t frameType) {
    return asError(TransportError{.FrameType = frameType, .ErrorCode = code, .ErrorMessage = std::move(message)});
}

} // namespace engine::quic
