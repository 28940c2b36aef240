#pragma once

#include "platform/Error.h"

namespace kestovane::VantoNetworking {

/// Why an echo failed. Errors that carry numbers tell them in their text: "invalidType(received: 8)".
struct PingError {
    using Error = platform::Error;

    // Of an answer.
    static const Error invalidLength, checksumMismatch, invalidType, invalidCode, identifierMismatch,
        invalidSequenceIndex, invalidHeaderOffset, unknownValidationError;
    // Of a request.
    static const Error packageCreationFailed, checksumOutOfBounds, unexpectedPayloadLength, socketCreationFailed,
        socketOptionsSetError, requestError, requestTimeout, unknownRequestError;
    static const Error responseTimeout, canceled;
    // Nothing here fails with these.
    static const Error unknownHostError, addressLookupError, hostNotFound, addressMemoryError, socketNil;

    /// The same error with more to tell.
    static Error with(const Error& kind, const std::string& details);
};

} // namespace kestovane::VantoNetworking
