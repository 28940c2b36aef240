#pragma once
// One request on a libcurl handle: sets the handle up, drives it, gathers the response. Only Transport uses it.

#include "platform/SocketAddress.h"
#include "platform/http/Transport.h"

#include <curl/curl.h>

namespace platform::http {

/// The way that a connection takes. After a change of network, such as the start of a VPN, an old one leads nowhere,
/// and nobody says so.
struct Route {
    std::string source; // this machine's address
    std::optional<SocketAddress> server; // nothing where the way never changes

    /// The address that a new connection would come from; empty without a network.
    std::string sourceNow() const;
};

class Exchange {
public:
    /// All four must outlive the exchange; the options, the connections made by it too.
    Exchange(CURLM* multi, CURL* easy, const TransportOptions& options, const Request& request);
    ~Exchange();
    Exchange(const Exchange&) = delete;

    Result<Response> run();
    /// Of the connection that it uses, or tries to make.
    Route route() const;

private:
    Result<> prepare();
    Result<> setTarget();
    Result<> setHeaders();
    void setBody();
    void setTls();
    Result<> drive();
    Error failure(CURLcode code) const;

    static curl_socket_t openSocket(void* self, curlsocktype, curl_sockaddr* address);
    static int beforeRequest(void* self, char*, char*, int, int);
    static std::size_t takeHeader(char* data, std::size_t, std::size_t size, void* self);
    static std::size_t takeBody(char* data, std::size_t, std::size_t size, void* self);
    void takeHeaderLine(std::string_view line);
    void takeTlsState();

    CURLM* multi_;
    CURL* easy_;
    const TransportOptions& options_;
    const Request& request_;
    const bool gzip_;

    curl_slist* headers_ = nullptr;
    curl_slist* connectTo_ = nullptr;
    char libraryText_[CURL_ERROR_SIZE] = "";
    Route dialled_;
    std::optional<Error> ownError_; // what ended the exchange from inside a callback

    Response response_;
    bool headersComplete_ = false;
};

} // namespace platform::http
