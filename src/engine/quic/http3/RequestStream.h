#pragma once
// One request and its response on one QUIC stream. The connection's thread hands on what has arrived; nothing
// here waits. Used under the connection's lock.

#include "engine/quic/http3/Frames.h"
#include "engine/quic/http3/GzipReader.h"
#include "engine/quic/http3/HeaderFields.h"
#include "engine/quic/http3/Trace.h"
#include "engine/quic/streams/StreamConnection.h"

namespace engine::http3 {

class RequestStream {
public:
    struct Settings {
        std::size_t MaxResponseHeaderBytes = 10 << 20;
        bool DisableCompression = false; // else the client asks for gzip by itself, and undoes it
    };

    /// Fails when no header section can be made of the request, before anything is sent.
    static Result<RequestStream> create(const Request& request, const RequestExtras& extras, Settings settings,
                                        quic::StreamConnection& connection, quic::Recorder* recorder = nullptr);

    /// Queues the whole request on its stream.
    void Send(quic::StreamPointer stream);
    /// Takes what has arrived.
    void Process();
    /// Gives up both directions.
    void Cancel(ErrCode code);

    /// -1 before the request is sent.
    quic::StreamID StreamID() const { return stream_ ? stream_->id : -1; }

    /// Set once the exchange is over: the whole response, or the first error.
    std::optional<Result<Response>> Outcome;

private:
    enum class Stage { FrameStart, Headers, Data, Trailers };

    RequestStream(quic::StreamConnection& connection, Settings settings)
        : connection_(connection), settings_(settings) {}

    void consume(ByteView data);
    void beginFrame(const Frame& frame);
    void beginPayload(Stage stage, std::uint64_t length);
    void takeHeaders();
    void takeBody(ByteView part);
    void takeTrailers();
    void endOfStream(const platform::Error& error);
    void finish();

    void invalidFrame(const platform::Error& error);
    void failResponse(ErrCode code, const platform::Error& error);
    void failBody(const platform::Error& error);

    quic::StreamConnection& connection_;
    Settings settings_;
    quic::StreamPointer stream_;
    quic::Recorder* recorder_ = nullptr;
    std::optional<FrameObserver> received_;

    Bytes request_; // as it goes out, until it is queued
    bool isHead_ = false;
    bool requestedGzip_ = false;
    std::size_t maxBodySize_ = 0;

    FrameParser parser_;
    Stage stage_ = Stage::FrameStart;
    std::uint64_t payloadLeft_ = 0; // of the current frame
    Bytes payload_;                 // of a header section

    Response response_;
    int informationalResponses_ = 0;
    bool hasResponse_ = false; // the final header section is here
    bool hasTrailers_ = false;
    std::optional<std::uint64_t> bodyLeft_; // of the declared content length
    std::unique_ptr<GzipReader> gzip_;
};

/// Gives up both directions of a request's stream.
void cancelStream(quic::Stream& stream, ErrCode code);

} // namespace engine::http3
