#pragma once

#include "coding/Enum.h"
#include "platform/Error.h"

namespace kestovane::VantoNetworking {

/// Why an echo failed; the detail of the errors of this module. Numbers that differ stand in the error's text.
CODING_ENUM_NAMES(PingError, invalidLength, checksumMismatch, invalidType, invalidCode, identifierMismatch,
                  invalidSequenceIndex, packageCreationFailed, socketOptionsSetError, unknownValidationError,
                  socketCreationFailed, responseTimeout, unknownHostError, addressLookupError, hostNotFound,
                  addressMemoryError, requestError, requestTimeout, checksumOutOfBounds, unexpectedPayloadLength,
                  socketNil, invalidHeaderOffset, unknownRequestError, canceled)

/// "invalidSequenceIndex(received: 2, expected: 3)"
inline platform::Error errorOf(PingError error, const std::string& details = "") {
    std::string text(coding::caseName(error));
    return platform::Error::with(error, details.empty() ? text : text + "(" + details + ")");
}

} // namespace kestovane::VantoNetworking
