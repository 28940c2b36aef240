#pragma once
// The client on one HTTP/3 connection: opens a stream for each request and takes the request from its header to the
// final response. Safe from any thread; the operations wait.

#include "engine/quic/http3/RequestStream.h"

namespace engine::http3 {

/// The detail of an error that came before anything was sent: another connection may take the request.
struct ConnUnusable {};

class ClientConn {
public:
    struct Settings {
        RawConn::Settings Connection{};
        bool DisableCompression = false; // else the client asks for gzip by itself, and undoes it
    };
    /// Speaks HTTP/3 on a QUIC connection that nobody else uses. The responses keep it alive on their own.
    ClientConn(std::shared_ptr<quic::SharedConnection> connection, const Settings& settings);

    /// Returns as soon as the final response's header section is here; its body follows. With the method "GET_0RTT" or
    /// "HEAD_0RTT" it doesn't wait for the handshake. The end of the request's context ends everything, the body
    /// included.
    Result<StreamedResponse> RoundTrip(const Request& request, const RequestExtras& extras = {}) const;

    /// For callers that go through an exchange themselves. The context's end gives the stream up, until the response's
    /// body has ended or is closed.
    Result<std::shared_ptr<RequestStream>> openRequestStream(const platform::Context& context,
                                                             const ClientTrace& trace = {}) const;
    bool HandshakeComplete() const;

private:
    Result<StreamedResponse> roundTrip(const Request& request, const RequestExtras& extras, bool early) const;
    Result<> awaitExtendedConnect(const platform::Context& context) const;
    Result<StreamedResponse> doRequest(const Request& request, const RequestExtras& extras,
                                       const std::shared_ptr<RequestStream>& stream) const;
    Result<> sendRequest(const Request& request, const RequestExtras& extras,
                         const std::shared_ptr<RequestStream>& stream) const;

    const std::shared_ptr<quic::SharedConnection> connection_;
    const RequestStream::Settings requestSettings_;
    const quic::Logger logger_;
    std::shared_ptr<RawConn> rawConn_;
};

} // namespace engine::http3
