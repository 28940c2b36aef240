#include "peer/HttpServer.h"

#include "peer/SignedResponse.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <poll.h>
#include <sys/socket.h>

namespace peer {

using platform::Context;
using platform::Descriptor;
using platform::fail;
using platform::Result;

namespace {

/// Reads HTTP/1.1 requests from a connection, one after the other.
class RequestReader {
public:
    RequestReader(TlsStream& stream, const Context& context) : stream_(stream), context_(context) {}

    /// Nothing when the client has hung up.
    Result<std::optional<http::Request>> next() {
        std::size_t end;
        while ((end = buffer_.find("\r\n\r\n")) == buffer_.npos) {
            if (buffer_.size() > 65536) return fail("header section too long");
            auto more = read();
            if (!more) return fail(more.error());
            if (!*more) return std::optional<http::Request>();
        }
        std::string head = buffer_.substr(0, end + 2);
        buffer_.erase(0, end + 4);
        Result<http::Request> request = parseHead(head);
        if (!request) return fail(request.error());

        std::size_t length = 0;
        std::string lengthText = request->headers.get("Content-Length");
        std::from_chars(lengthText.data(), lengthText.data() + lengthText.size(), length);
        if (length > 1 << 20) return fail("body too long");
        while (buffer_.size() < length)
            if (auto more = read(); !more || !*more) return fail("body cut short");
        auto body = platform::bytesOf(buffer_).first(length);
        if (length) request->body.emplace(body.begin(), body.end());
        buffer_.erase(0, length);
        return *request;
    }

private:
    Result<bool> read() {
        std::uint8_t chunk[8192];
        auto count = stream_.read(chunk, context_);
        if (!count) return fail(count.error());
        buffer_.append(reinterpret_cast<char*>(chunk), *count);
        return *count > 0;
    }

    static Result<http::Request> parseHead(std::string_view head) {
        http::Request request;
        bool first = true;
        for (std::size_t end; (end = head.find("\r\n")) != head.npos; head.remove_prefix(end + 2)) {
            std::string_view line = head.substr(0, end);
            if (std::exchange(first, false)) {
                std::size_t blank = line.find(' '), second = line.rfind(' ');
                if (blank == line.npos || blank == second) return fail("malformed request line");
                auto url = http::Url::parse(line.substr(blank + 1, second - blank - 1));
                if (!url) return fail(url.error());
                request.method = line.substr(0, blank);
                request.url = *url;
            } else if (std::size_t colon = line.find(':'); colon != line.npos) {
                std::size_t value = std::min(line.find_first_not_of(' ', colon + 1), line.size());
                request.headers.add(line.substr(0, colon), std::string(line.substr(value)));
            }
        }
        request.host = request.headers.get("Host");
        request.close = request.headers.get("Connection") == "close";
        return request;
    }

    TlsStream& stream_;
    const Context& context_;
    std::string buffer_;
};

} // namespace

http::Response respond(int status, std::string_view body) {
    http::Response response;
    response.status = status;
    response.headers.set("Content-Type", "application/json");
    response.body.assign(body.begin(), body.end());
    return response;
}

Result<std::unique_ptr<HttpServer>> HttpServer::start(Settings settings) {
    std::unique_ptr<HttpServer> server(new HttpServer(std::move(settings)));
    const Settings& s = server->settings_;
    server->listener_ = Descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int descriptor = server->listener_.get(), on = 1;
    ::setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(s.port);
    if (inet_pton(AF_INET, s.address.c_str(), &address.sin_addr) != 1) return fail("not an IPv4 address: " + s.address);
    socklen_t length = sizeof address;
    if (::bind(descriptor, reinterpret_cast<sockaddr*>(&address), length) || ::listen(descriptor, 64) ||
        ::getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &length))
        return fail(platform::lastPosixError("listen on " + s.address + ":" + std::to_string(s.port)));
    server->port_ = ntohs(address.sin_port);
    server->accepting_ = platform::Task<>(
        "accept", [server = server.get()](const Context& context) { server->acceptConnections(context); });
    return server;
}

HttpServer::~HttpServer() {
    accepting_ = {}; // joined
    for (auto& connection : connections_) connection.cancel();
}

void HttpServer::acceptConnections(const Context& context) {
    while (!context.done()) {
        pollfd waits[] = {{listener_.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
        ::poll(waits, 2, -1);
        auto socket =
            std::make_shared<Descriptor>(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        connections_.remove_if([](const auto& connection) { return connection.isFinished(); });
        if (*socket)
            connections_.emplace_back("connection", [this, socket](const Context& connection) {
                (void)serve(std::move(*socket), connection); // what breaks a connection ends it, and it alone
            });
    }
}

Result<> HttpServer::serve(Descriptor socket, const Context& context) {
    Faults faults = settings_.faults.get();
    if (faults.silentHandshake) {
        (void)context.sleep(std::chrono::hours(1));
        return {};
    }
    auto identity = settings_.identities.get(faults.certificates);
    if (!identity) return fail(identity.error());
    auto stream = TlsStream::accept(std::move(socket), {*identity, faults.classicalOnly}, context);
    if (!stream) return fail(stream.error());

    RequestReader reader(**stream, context);
    for (;;) {
        auto request = reader.next();
        if (!request) return fail(request.error());
        if (!*request) return {};
        settings_.log.add(
            {settings_.name, "HTTP/1.1", (*stream)->serverName(), (*stream)->offeredProtocols(), **request});
        if (auto answered = answer(**stream, settings_.faults.get(), *identity, **request, context); !answered)
            return answered;
        if ((*request)->close) break;
    }
    (*stream)->close();
    return {};
}

Result<> HttpServer::answer(TlsStream& stream, const Faults& faults, const ServerIdentity& identity,
                            const http::Request& request, const Context& context) {
    if (faults.silent) {
        (void)context.sleep(std::chrono::hours(1));
        return fail("silent");
    }
    if (faults.delayMilliseconds) (void)context.sleep(std::chrono::milliseconds(*faults.delayMilliseconds));
    http::Response response = settings_.service(request);
    if (faults.status) response.status = *faults.status;
    if (faults.body) response.body.assign(faults.body->begin(), faults.body->end());
    if (faults.length) response.body.resize(static_cast<std::size_t>(*faults.length), ' ');
    if (faults.contentEncoding) response.headers.set("Content-Encoding", *faults.contentEncoding);
    signResponse(identity.signer, faults, request, response);

    std::string head =
        "HTTP/1.1 " + std::to_string(response.status) + " " + std::string(http::reasonPhrase(response.status)) + "\r\n";
    response.headers.set("Content-Length", std::to_string(response.body.size()));
    if (request.close) response.headers.set("Connection", "close");
    for (const auto& [name, value] : response.headers) head += name + ": " + value + "\r\n";
    head += "\r\n";
    platform::ByteView body = response.body;
    if (auto written = stream.write(platform::bytesOf(head), context); !written) return written;
    if (auto written = stream.write(faults.cutBody ? body.first(body.size() / 2) : body, context); !written)
        return written;
    if (faults.cutBody) return fail("cut");
    return {};
}

} // namespace peer
