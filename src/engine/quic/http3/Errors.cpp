/*
 * Gives HTTP/3 error codes their text and puts QUIC's errors into HTTP/3's terms.
 * maybeReplaceError() picks the code out of a QUIC error, and asError() wraps it with its text
 * while keeping the Error as a detail that callers can look for.
 */
#include "engine/quic/http3/Errors.h"

#include <fmt/format.h>

namespace engine::http3 {

namespace {

std::string_view name(ErrCode code) {
    using enum ErrCode;
    // Has no default, so a compiler can warn of a code left out. Codes cast from a number may
    // match none of these and end in the empty name below.
    switch (code) {
    case H3_DATAGRAM_ERROR: return "H3_DATAGRAM_ERROR";
    case H3_NO_ERROR: return "H3_NO_ERROR";
    case H3_GENERAL_PROTOCOL_ERROR: return "H3_GENERAL_PROTOCOL_ERROR";
    case H3_INTERNAL_ERROR: return "H3_INTERNAL_ERROR";
    case H3_STREAM_CREATION_ERROR: return "H3_STREAM_CREATION_ERROR";
    case H3_CLOSED_CRITICAL_STREAM: return "H3_CLOSED_CRITICAL_STREAM";
    case H3_FRAME_UNEXPECTED: return "H3_FRAME_UNEXPECTED";
    case H3_FRAME_ERROR: return "H3_FRAME_ERROR";
    case H3_EXCESSIVE_LOAD: return "H3_EXCESSIVE_LOAD";
    case H3_ID_ERROR: return "H3_ID_ERROR";
    case H3_SETTINGS_ERROR: return "H3_SETTINGS_ERROR";
    case H3_MISSING_SETTINGS: return "H3_MISSING_SETTINGS";
    case H3_REQUEST_REJECTED: return "H3_REQUEST_REJECTED";
    case H3_REQUEST_CANCELLED: return "H3_REQUEST_CANCELLED";
    case H3_INCOMPLETE_REQUEST: return "H3_INCOMPLETE_REQUEST";
    case H3_MESSAGE_ERROR: return "H3_MESSAGE_ERROR";
    case H3_CONNECT_ERROR: return "H3_CONNECT_ERROR";
    case H3_VERSION_FALLBACK: return "H3_VERSION_FALLBACK";
    case QPACK_DECOMPRESSION_FAILED: return "QPACK_DECOMPRESSION_FAILED";
    }
    return "";
}

// `format` needs one placeholder for an integer. The code 0x42 has no name and gives "unknown
// error code: 0x42" or "H3 error (0x42)", depending on the caller.
std::string nameOr(ErrCode code, const char* format) {
    std::string_view known = name(code);
    return known.empty() ? fmt::format(fmt::runtime(format), static_cast<std::uint64_t>(code)) : std::string(known);
}

} // namespace

std::string String(ErrCode code) { return nameOr(code, "unknown error code: {:#x}"); }

// A local H3_REQUEST_CANCELLED with the message "done" gives "H3_REQUEST_CANCELLED (local): done".
std::string String(const Error& error) {
    std::string text = nameOr(error.ErrorCode, "H3 error ({:#x})");
    if (!error.Remote) text += " (local)";
    if (!error.ErrorMessage.empty()) text += ": " + error.ErrorMessage;
    return text;
}

platform::Error asError(Error error) {
    // Made first, because the next line moves `error` away.
    std::string text = String(error);
    return platform::Error::with(std::move(error), std::move(text));
}

platform::Error maybeReplaceError(const platform::Error& error) {
    if (const auto* stream = error.as<quic::StreamError>()) {
        // Unlike an application's error below, this one gets no message.
        return asError(Error{.Remote = stream->Remote, .ErrorCode = ErrCode(stream->ErrorCode)});
    }
    if (const auto* application = error.as<quic::ApplicationError>()) {
        return asError(Error{application->Remote, ErrCode(application->ErrorCode), application->ErrorMessage});
    }
    return error;
}

} // namespace engine::http3
