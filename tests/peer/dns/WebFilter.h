#pragma once
// The service that knows which categories a domain belongs to. Delays, errors and silence are those of the HTTP
// server that it answers on.

#include "peer/BuildAuthority.h"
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

/// The service with an HTTPS server of its own.
class WebFilterServer {
public:
    static constexpr const char* hostname = "filter.tellun.example"; // on its certificate
    /// "https://127.0.0.1:40123"
    std::string url() const { return "https://127.0.0.1:" + std::to_string(server_->port()); }

    WebFilter service;
    Adjustable<Faults> faults;
    RequestLog requests;
    /// Sees each response before it leaves, and may keep it waiting. Set it while nobody asks.
    std::function<void(http::Response&)> hook;

private:
    ServerIdentities identities_{buildAuthority(), hostname};
    std::unique_ptr<HttpServer> server_ =
        std::move(*HttpServer::start({"filter", "127.0.0.1", 0, identities_, faults, requests, [this](auto& request) {
                                          http::Response response = service.answer(request);
                                          if (hook) hook(response);
                                          return response;
                                      }}));
};

} // namespace peer
