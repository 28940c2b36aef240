/*
 * Turns the record into a `platform::Error` whose text names the status when there is one, with
 * the causes attached.
 */
#include "KestovaneApiSDK/KVApiError.h"

namespace kestovane {

platform::Error KVApiError::asError(const std::vector<platform::Error>& causes) const {
    return platform::Error::with(
        *this, "the API call failed" + (statusCode ? " with status " + std::to_string(*statusCode) : ""), causes);
}

} // namespace kestovane
