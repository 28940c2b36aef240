#pragma once
// The service that knows which categories a domain belongs to. Delays, errors and silence are those of the HTTP
// server that it answers on.

#include "peer/HttpServer.h"

#include <map>
#include <mutex>

namespace peer {

class WebFilter {
public:
    /// The domain and nothing below it.
    void setCategories(const std::string& domain, std::uint64_t categories);
    /// User name and password, joined by a colon; without them requests are refused. Any will do until this is called.
    void setCredentials(const std::string& credentials);

    /// GET /blocked?name=…
    http::Response answer(const http::Request& request) const;
    Service service() const {
        return [this](const http::Request& request) { return answer(request); };
    }

private:
    mutable std::mutex mutex_;
    std::map<std::string, std::uint64_t> categories_;
    std::string authorization_;
};

} // namespace peer
