#pragma once
// One request and its response on a stream of their own, step by step: header, body and trailers out, responses in.
// The operations wait; one thread may send while another receives. ClientConn's RoundTrip goes the whole way.

#include "engine/quic/http3/ResponseBody.h"

namespace engine::http3 {

class RequestStream {
public:
    struct Settings {
        std::size_t MaxResponseHeaderBytes = 10 << 20;
        bool DisableCompression = false; // else the client asks for gzip by itself, and undoes it
    };
    RequestStream(std::shared_ptr<Stream> stream, const Settings& settings,
                  std::shared_ptr<CancelWatcher> watcher = nullptr)
        : str_(std::move(stream)), settings_(settings), watcher_(std::move(watcher)) {}

    quic::StreamID StreamID() const { return str_->StreamID(); }

    // MARK: the request

    /// The first step, once. Nothing is sent when no header section can be made of the request.
    Result<> sendRequestHeader(const Request& request, const RequestExtras& extras = {});
    /// Sends some of the body.
    StreamProgress Write(ByteView data);
    /// After the body. Does nothing when no field may travel there.
    Result<> sendRequestTrailer(const Headers& trailers);
    /// Sends a whole body and trailers, and ends the request, without waiting for the server to take it.
    Result<> Finish(ByteView body, const Headers& trailers);
    /// Ends the request.
    Result<> Close() { return str_->Close(); }
    void CancelWrite(ErrCode code) { str_->CancelWrite(code); }
    /// `quic::noTime` for none, here and below.
    void SetWriteDeadline(quic::Time deadline) { str_->SetWriteDeadline(deadline); }

    // MARK: the response

    /// The next response: the final one, or one of those before it with a status below 200.
    Result<StreamedResponse> ReadResponse();
    /// Reads the body of the last response.
    StreamProgress Read(std::span<std::uint8_t> buffer);
    void CancelRead(ErrCode code) { str_->CancelRead(code); }
    void SetReadDeadline(quic::Time deadline) { str_->SetReadDeadline(deadline); }

    void SetDeadline(quic::Time deadline) {
        SetReadDeadline(deadline);
        SetWriteDeadline(deadline);
    }
    /// Gives up both directions.
    void Cancel(ErrCode code) { str_->Cancel(code); }

private:
    std::unexpected<platform::Error> refuse(ErrCode code, const platform::Error& error);

    const std::shared_ptr<Stream> str_;
    const Settings settings_;
    const std::shared_ptr<CancelWatcher> watcher_;
    std::shared_ptr<Body> responseBody_;
    std::string method_;
    bool sentRequest_ = false;
    bool requestedGzip_ = false;
};

} // namespace engine::http3
