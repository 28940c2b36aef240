/*
 * Answers HTTP lookups of whether a domain falls into the categories that the client asks about.
 * The setters and answer() share the domains and the expected authorization under one mutex.
 * Requests are checked for form first, then for credentials.
 */
#include "peer/dns/WebFilter.h"

#include "coding/Text.h"
#include "platform/Number.h"

namespace peer {

void WebFilter::setCategories(const std::string& domain, std::uint64_t categories) {
    std::lock_guard guard(mutex_);
    categories_[domain] = categories;
}

void WebFilter::setCredentials(const std::string& credentials) {
    std::lock_guard guard(mutex_);
    authorization_ = "Basic " + coding::base64(platform::bytesOf(credentials));
}

http::Response WebFilter::answer(const http::Request& request) const {
    const std::string_view query = request.url.query;
    if (request.method != "GET" || request.url.path != "/blocked" || !query.starts_with("name=")) return respond(404);
    // In "name=example.org&x=1" the '&' is at 16, so 11 characters are taken. Without one, the
    // huge count is cut to the rest of the string.
    const auto domain = http::unescape(query.substr(5, query.find('&') - 5), true);
    const auto wanted = platform::numberIn<std::uint64_t>(request.headers.get("WF-Categories"));
    if (!domain || !wanted) return respond(400);

    std::lock_guard guard(mutex_);
    if (!authorization_.empty() && request.headers.get("WF-Authorization") != authorization_) return respond(401);
    const auto found = categories_.find(*domain);
    // Categories are bits: 6 stored and 3 wanted leave 2, so the domain is blocked. An unknown
    // domain matches nothing.
    const std::uint64_t matched = found == categories_.end() ? 0 : found->second & *wanted;
    return respond(200, R"({"blocked":)" + std::string(matched ? "true" : "false") + R"(,"matched":)" +
                            std::to_string(matched) + "}");
}

} // namespace peer
