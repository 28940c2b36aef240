/*
 * Turns an exceeded body limit into an error naming it.
 */
#include "platform/http/Request.h"

namespace platform::http {

Error bodyTooLong(std::size_t limit) {
    return Error("response body is longer than " + std::to_string(limit) + " bytes");
}

} // namespace platform::http
