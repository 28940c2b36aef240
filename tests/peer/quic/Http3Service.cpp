/*
 * Turns the stream data of a QUIC connection into requests for a handler, and the handler's
 * answers back into HTTP/3. connected() hangs a Session on the connection, and received() feeds it
 * bytes. nghttp3 then calls back with header fields, body and end of stream, and the end of a
 * request's stream runs the handler. The response is only queued within nghttp3 until flush()
 * moves it into the QuicConnection. Everything happens on the server's thread, so nothing here is
 * locked.
 */
#include "peer/quic/Http3Service.h"

#include <nghttp3/nghttp3.h>

namespace peer {

namespace http = platform::http;

/// One connection of a client.
class Http3Service::Session {
public:
    Session(QuicConnection& connection, const Handler& handler) : connection_(connection), handler_(handler) {
        nghttp3_callbacks callbacks{};
        callbacks.recv_header = recvHeader;
        callbacks.recv_data = recvData;
        callbacks.end_stream = endStream;
        nghttp3_settings settings;
        nghttp3_settings_default(&settings);
        // Clients may send CONNECT with a ":protocol" field; recvHeader() files that one among the
        // ordinary headers.
        settings.enable_connect_protocol = 1;
        nghttp3_conn_server_new(&http_, &callbacks, &settings, nghttp3_mem_default(), this);
        nghttp3_conn_set_max_client_streams_bidi(http_, 1000);
        nghttp3_conn_bind_control_stream(http_, connection.openUniStream());
        // Opened in a statement of its own because C++ leaves the order in which arguments are
        // evaluated open; this way the encoder stream has the lower id.
        const StreamID encoder = connection.openUniStream();
        nghttp3_conn_bind_qpack_streams(http_, encoder, connection.openUniStream());
        // Sends the server's settings at once, before any request has come.
        flush();
    }
    ~Session() { nghttp3_conn_del(http_); }

    // The callbacks run within nghttp3_conn_read_stream() and merely queue their answers, so the
    // flush has to follow it.
    void received(StreamID id, std::string_view data, bool fin) {
        auto taken =
            nghttp3_conn_read_stream(http_, id, reinterpret_cast<const std::uint8_t*>(data.data()), data.size(), fin);
        // A negative result breaks the whole connection, not one stream. It is translated into the
        // HTTP/3 code that the client will see.
        if (taken < 0) return connection_.close(nghttp3_err_infer_quic_app_error_code(static_cast<int>(taken)));
        flush();
    }

private:
    // What belongs to one request stream. The response has to stay here after answer() returns,
    // because readBody() gives nghttp3 a pointer to its body instead of a copy.
    struct Exchange {
        http::Request request;
        http::Response response;
    };

    static Session& self(void* session) { return *static_cast<Session*>(session); }
    // Copies, since the buffer is nghttp3's and is not retained beyond the callback.
    static std::string text(nghttp3_rcbuf* buffer) {
        const nghttp3_vec bytes = nghttp3_rcbuf_get_buf(buffer);
        return {reinterpret_cast<const char*>(bytes.base), bytes.len};
    }

    static int recvHeader(nghttp3_conn*, std::int64_t id, std::int32_t, nghttp3_rcbuf* nameBuffer,
                          nghttp3_rcbuf* valueBuffer, std::uint8_t, void* session, void*) {
        http::Request& request = self(session).exchanges_[id].request;
        const std::string name = text(nameBuffer), value = text(valueBuffer);
        if (name == ":method") {
            request.method = value;
        } else if (name == ":path") {
            // "/blocked?name=a" becomes the path "/blocked" and the query "name=a". Without a
            // question mark find() gives npos, the path is the whole value and the query is left
            // alone.
            request.url.path = value.substr(0, value.find('?'));
            if (request.url.path != value) request.url.query = value.substr(request.url.path.size() + 1);
        } else if (name == ":scheme") {
            request.url.scheme = value;
        } else if (name == ":authority") {
            request.host = request.url.host = value;
        } else {
            request.headers.add(name, value);
        }
        return 0;
    }
    static int recvData(nghttp3_conn*, std::int64_t id, const std::uint8_t* data, std::size_t size, void* session,
                        void*) {
        auto& body = self(session).exchanges_[id].request.body;
        // A request without any data keeps an empty optional, so the handler can tell it from one
        // that has a body.
        if (!body) body.emplace();
        body->insert(body->end(), data, data + size);
        return 0;
    }
    static int endStream(nghttp3_conn*, std::int64_t id, void* session, void*) {
        self(session).answer(id);
        return 0;
    }

    // Runs the handler once the request is complete. Without an answer the stream simply stays
    // open and silent.
    void answer(StreamID id) {
        Exchange& exchange = exchanges_[id];
        std::optional<Answer> answer = handler_(connection_, exchange.request);
        if (!answer) return;
        // Comes before the check for a reset, so that an answer can ask for both.
        if (answer->goAway) nghttp3_conn_shutdown(http_);
        if (answer->resetCode) return connection_.reset(id, *answer->resetCode);
        exchange.response = std::move(answer->response);
        // The header fields stay as they are: a content-length of 100 set by the handler is then
        // followed by 50 bytes. Of 5 bytes, 2 remain.
        if (answer->cut) exchange.response.body.resize(exchange.response.body.size() / 2);

        // ":status" has to be first, as pseudo-header fields precede all others, and HTTP/3
        // permits field names in lower case only.
        std::vector<http::Headers::Field> fields{{":status", std::to_string(exchange.response.status)}};
        for (const auto& [name, value] : exchange.response.headers)
            fields.push_back({http::lowerCaseName(name), value});
        const std::vector<nghttp3_nv> pairs = asPairs(fields);
        const nghttp3_data_reader body{readBody};
        nghttp3_conn_submit_response(http_, id, pairs.data(), pairs.size(), &body);
    }

    // The pairs point into `fields`, which must therefore live until they are submitted. Without
    // flags nghttp3 makes its own copy then.
    static std::vector<nghttp3_nv> asPairs(std::vector<http::Headers::Field>& fields) {
        std::vector<nghttp3_nv> pairs;
        for (auto& [name, value] : fields) {
            pairs.push_back({reinterpret_cast<std::uint8_t*>(name.data()),
                             reinterpret_cast<std::uint8_t*>(value.data()), name.size(), value.size(),
                             NGHTTP3_NV_FLAG_NONE});
        }
        return pairs;
    }

    // Called by nghttp3 from within flush(). Hands over the whole body in one piece, so it reports
    // the end of the data on its first call.
    static nghttp3_ssize readBody(nghttp3_conn* http, std::int64_t id, nghttp3_vec* buffers, std::size_t,
                                  std::uint32_t* flags, void* session, void*) {
        http::Response& response = self(session).exchanges_[id].response;
        buffers[0] = {response.body.data(), response.body.size()};
        *flags = NGHTTP3_DATA_FLAG_EOF;
        // With trailers the end of the data isn't the end of the stream; the flag keeps the stream
        // open until they have followed.
        if (!response.trailers.empty()) {
            *flags |= NGHTTP3_DATA_FLAG_NO_END_STREAM;
            std::vector<http::Headers::Field> fields;
            for (const auto& [name, value] : response.trailers) fields.push_back({http::lowerCaseName(name), value});
            const std::vector<nghttp3_nv> pairs = asPairs(fields);
            nghttp3_conn_submit_trailers(http, id, pairs.data(), pairs.size());
        }
        // The number of buffers filled, not of bytes.
        return response.body.empty() ? 0 : 1;
    }

    // Asks nghttp3 for output until it names no stream. A round without bytes still counts when
    // `fin` is set, since it ends the stream.
    void flush() {
        for (;;) {
            std::int64_t id = -1;
            int fin = 0;
            std::array<nghttp3_vec, 16> buffers;
            const auto count = nghttp3_conn_writev_stream(http_, &id, &fin, buffers.data(), buffers.size());
            if (count < 0 || id < 0) return;
            std::string data;
            for (auto i = 0; i < count; ++i)
                data.append(reinterpret_cast<const char*>(buffers[i].base), buffers[i].len);
            connection_.write(id, data, fin != 0);
            // Without this the next round would get the same bytes again. All of them count as
            // written even when the stream is full, as QuicConnection keeps the rest.
            nghttp3_conn_add_write_offset(http_, id, data.size());
            nghttp3_conn_add_ack_offset(http_, id, data.size()); // all is copied
        }
    }

    QuicConnection& connection_;
    const Handler& handler_;
    nghttp3_conn* http_ = nullptr;
    // A map doesn't move its entries when others are added, so pointers to a response's body stay
    // valid while more requests arrive.
    std::map<StreamID, Exchange> exchanges_;
};

void Http3Service::connected(QuicConnection& connection) {
    connection.session = std::make_shared<Session>(connection, handler_);
}

void Http3Service::received(QuicConnection& connection, StreamID id, std::string_view data, bool fin) {
    // The cast holds because QuicServer calls connected() before it passes on any data.
    std::static_pointer_cast<Session>(connection.session)->received(id, data, fin);
}

} // namespace peer
