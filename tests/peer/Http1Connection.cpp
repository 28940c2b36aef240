#include "peer/HttpConnection.h"

#include <algorithm>
#include <charconv>

namespace peer {

using platform::Context;
using platform::fail;
using platform::Result;

namespace {

Result<http::Request> parseHead(std::string_view head) {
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

class Http1Connection final : public HttpConnection {
public:
    explicit Http1Connection(TlsStream& stream) : stream_(stream) {}

    Result<std::optional<http::Request>> next(const Context& context) override {
        if (closes_) return std::optional<http::Request>();
        std::size_t end;
        while ((end = buffer_.find("\r\n\r\n")) == buffer_.npos) {
            if (buffer_.size() > 65536) return fail("header section too long");
            auto more = read(context);
            if (!more) return fail(more.error());
            if (!*more) return std::optional<http::Request>();
        }
        Result<http::Request> request = parseHead(std::string_view(buffer_).substr(0, end + 2));
        if (!request) return fail(request.error());
        buffer_.erase(0, end + 4);

        std::size_t length = 0;
        std::string lengthText = request->headers.get("Content-Length");
        std::from_chars(lengthText.data(), lengthText.data() + lengthText.size(), length);
        if (length > 1 << 20) return fail("body too long");
        while (buffer_.size() < length)
            if (auto more = read(context); !more || !*more) return fail("body cut short");
        auto body = platform::bytesOf(buffer_).first(length);
        if (length) request->body.emplace(body.begin(), body.end());
        buffer_.erase(0, length);
        closes_ = request->close;
        return *request;
    }

    Result<> answer(const http::Response& response, bool cut, const Context& context) override {
        std::string head = "HTTP/1.1 " + std::to_string(response.status) + " " +
                           std::string(http::reasonPhrase(response.status)) + "\r\n";
        for (const auto& [name, value] : response.headers) head += name + ": " + value + "\r\n";
        head += closes_ ? "Connection: close\r\n\r\n" : "\r\n";
        // In one piece: a second one would wait for the client to acknowledge the first.
        head.append(platform::textOf(response.body).substr(0, response.body.size() / (cut ? 2 : 1)));
        return stream_.write(platform::bytesOf(head), context);
    }

private:
    Result<bool> read(const Context& context) {
        std::uint8_t chunk[8192];
        auto count = stream_.read(chunk, context);
        if (!count) return fail(count.error());
        buffer_.append(reinterpret_cast<char*>(chunk), *count);
        return *count > 0;
    }

    TlsStream& stream_;
    std::string buffer_;
    bool closes_ = false;
};

} // namespace

std::unique_ptr<HttpConnection> newHttp1Connection(TlsStream& stream) {
    return std::make_unique<Http1Connection>(stream);
}

} // namespace peer
