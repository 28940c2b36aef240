#include "peer/HttpConnection.h"

#include <algorithm>
#include <map>
#include <nghttp2/nghttp2.h>

namespace peer {

using platform::Context;
using platform::fail;
using platform::Result;

namespace {

std::string lowerCase(std::string text) {
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return text;
}

class Http2Connection final : public HttpConnection {
public:
    explicit Http2Connection(TlsStream& stream) : stream_(stream) {
        nghttp2_session_callbacks* callbacks = nullptr;
        nghttp2_session_callbacks_new(&callbacks);
        nghttp2_session_callbacks_set_on_header_callback(callbacks, takeHeader);
        nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, takeBody);
        nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, takeFrame);
        nghttp2_session* session = nullptr;
        nghttp2_session_server_new(&session, callbacks, this);
        nghttp2_session_callbacks_del(callbacks);
        session_.reset(session);
        nghttp2_submit_settings(session, NGHTTP2_FLAG_NONE, nullptr, 0);
    }

    Result<std::optional<http::Request>> next(const Context& context) override {
        while (complete_.empty()) {
            if (auto written = flush(context); !written) return fail(written.error());
            auto more = read(context);
            if (!more) return fail(more.error());
            if (!*more) return std::optional<http::Request>();
        }
        current_ = complete_.begin()->first;
        http::Request request = std::move(complete_.begin()->second);
        complete_.erase(complete_.begin());
        return request;
    }

    Result<> answer(const http::Response& response, bool cut, const Context& context) override {
        std::vector<std::pair<std::string, std::string>> fields{{":status", std::to_string(response.status)}};
        for (const auto& [name, value] : response.headers) fields.emplace_back(lowerCase(name), value);
        std::vector<nghttp2_nv> list;
        for (auto& [name, value] : fields)
            list.push_back({reinterpret_cast<std::uint8_t*>(name.data()), reinterpret_cast<std::uint8_t*>(value.data()),
                            name.size(), value.size(), NGHTTP2_NV_FLAG_NONE});
        body_ = response.body;
        if (cut) body_ = body_.first(body_.size() / 2);
        nghttp2_data_provider source{{.ptr = this}, giveBody};
        nghttp2_submit_response(session_.get(), current_, list.data(), list.size(), &source);
        // The client's window may have to open while the body goes out.
        for (;;) {
            if (auto written = flush(context); !written) return written;
            if (body_.empty()) return {};
            auto more = read(context);
            if (!more || !*more) return fail("client hung up");
        }
    }

private:
    Result<> flush(const Context& context) {
        for (;;) {
            const std::uint8_t* data = nullptr;
            ssize_t size = nghttp2_session_mem_send(session_.get(), &data);
            if (size < 0) return fail(nghttp2_strerror(static_cast<int>(size)));
            if (size == 0) return {};
            if (auto written = stream_.write({data, static_cast<std::size_t>(size)}, context); !written) return written;
        }
    }
    Result<bool> read(const Context& context) {
        std::uint8_t chunk[8192];
        auto count = stream_.read(chunk, context);
        if (!count) return fail(count.error());
        ssize_t taken = nghttp2_session_mem_recv(session_.get(), chunk, *count);
        if (taken < 0) return fail(nghttp2_strerror(static_cast<int>(taken)));
        return *count > 0;
    }

    static int takeHeader(nghttp2_session*, const nghttp2_frame* frame, const std::uint8_t* name, std::size_t nameSize,
                          const std::uint8_t* value, std::size_t valueSize, std::uint8_t, void* self) {
        http::Request& request = static_cast<Http2Connection*>(self)->arriving_[frame->hd.stream_id];
        std::string_view key(reinterpret_cast<const char*>(name), nameSize);
        std::string text(reinterpret_cast<const char*>(value), valueSize);
        if (key == ":method")
            request.method = text;
        else if (key == ":authority")
            request.host = text;
        else if (key == ":path")
            request.url = http::Url::parse(text).value_or(http::Url());
        else if (!key.starts_with(':'))
            request.headers.add(key, text);
        return 0;
    }
    static int takeBody(nghttp2_session*, std::uint8_t, std::int32_t stream, const std::uint8_t* data, std::size_t size,
                        void* self) {
        auto& body = static_cast<Http2Connection*>(self)->arriving_[stream].body;
        if (!body) body.emplace();
        body->insert(body->end(), data, data + size);
        return 0;
    }
    static int takeFrame(nghttp2_session*, const nghttp2_frame* frame, void* self) {
        auto& connection = *static_cast<Http2Connection*>(self);
        bool isRequest = frame->hd.type == NGHTTP2_HEADERS || frame->hd.type == NGHTTP2_DATA;
        if (isRequest && frame->hd.flags & NGHTTP2_FLAG_END_STREAM)
            connection.complete_.insert(connection.arriving_.extract(frame->hd.stream_id));
        return 0;
    }
    static ssize_t giveBody(nghttp2_session*, std::int32_t, std::uint8_t* target, std::size_t room,
                            std::uint32_t* flags, nghttp2_data_source* source, void*) {
        platform::ByteView& body = static_cast<Http2Connection*>(source->ptr)->body_;
        std::size_t size = std::min(room, body.size());
        std::copy_n(body.begin(), size, target);
        body = body.subspan(size);
        if (body.empty()) *flags |= NGHTTP2_DATA_FLAG_EOF;
        return static_cast<ssize_t>(size);
    }

    TlsStream& stream_;
    std::unique_ptr<nghttp2_session, void (*)(nghttp2_session*)> session_{nullptr, nghttp2_session_del};
    std::map<std::int32_t, http::Request> arriving_, complete_; // by stream
    std::int32_t current_ = 0;
    platform::ByteView body_; // what is still to be sent
};

} // namespace

std::unique_ptr<HttpConnection> newHttp2Connection(TlsStream& stream) {
    return std::make_unique<Http2Connection>(stream);
}

} // namespace peer
