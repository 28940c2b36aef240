#include "VantoNetworking/PingError.h"

namespace kestovane::VantoNetworking {

namespace {

platform::Error next(std::string name) {
    static std::int64_t number = 0;
    return platform::Error("PingError", ++number, std::move(name));
}

} // namespace

const platform::Error PingError::invalidLength = next("invalidLength");
const platform::Error PingError::checksumMismatch = next("checksumMismatch");
const platform::Error PingError::invalidType = next("invalidType");
const platform::Error PingError::invalidCode = next("invalidCode");
const platform::Error PingError::identifierMismatch = next("identifierMismatch");
const platform::Error PingError::invalidSequenceIndex = next("invalidSequenceIndex");
const platform::Error PingError::invalidHeaderOffset = next("invalidHeaderOffset");
const platform::Error PingError::unknownValidationError = next("unknownValidationError");
const platform::Error PingError::packageCreationFailed = next("packageCreationFailed");
const platform::Error PingError::checksumOutOfBounds = next("checksumOutOfBounds");
const platform::Error PingError::unexpectedPayloadLength = next("unexpectedPayloadLength");
const platform::Error PingError::socketCreationFailed = next("socketCreationFailed");
const platform::Error PingError::socketOptionsSetError = next("socketOptionsSetError");
const platform::Error PingError::requestError = next("requestError");
const platform::Error PingError::requestTimeout = next("requestTimeout");
const platform::Error PingError::unknownRequestError = next("unknownRequestError");
const platform::Error PingError::responseTimeout = next("responseTimeout");
const platform::Error PingError::canceled = next("canceled");
const platform::Error PingError::unknownHostError = next("unknownHostError");
const platform::Error PingError::addressLookupError = next("addressLookupError");
const platform::Error PingError::hostNotFound = next("hostNotFound");
const platform::Error PingError::addressMemoryError = next("addressMemoryError");
const platform::Error PingError::socketNil = next("socketNil");

platform::Error PingError::with(const Error& kind, const std::string& details) {
    return Error(kind.domain(), kind.code(), kind.text() + "(" + details + ")");
}

} // namespace kestovane::VantoNetworking
