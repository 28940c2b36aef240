/*
 * Appends " device/desktop" to the HTTP session's default user agent, so both change together.
 */
#include "KRAPI/UserAgentFactory.h"

#include "platform/http/Session.h"

namespace kestovane {

std::string UserAgentFactory::createApiClientUserAgent() const {
    return platform::http::defaultHeaders({}).get("User-Agent") + " device/desktop";
}

} // namespace kestovane
