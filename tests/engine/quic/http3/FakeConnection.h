#pragma once
// A QUIC connection without packets: real streams on our side, a script on the server's.

#include "engine/quic/http3/Errors.h"
#include "engine/quic/streams/StreamConnection.h"

#include <map>

namespace engine::http3 {

class FakeConnection final : public quic::StreamConnection {
public:
    explicit FakeConnection(int maxStreams = 10) {
        quic::TransportParameters limits;
        limits.InitialMaxData = limits.InitialMaxStreamDataBidiRemote = limits.InitialMaxStreamDataUni = 1 << 20;
        limits.MaxBidiStreamNum = maxStreams;
        limits.MaxUniStreamNum = 3;
        streams_.HandleTransportParameters(limits);
        flow_.UpdateSendWindow(limits.InitialMaxData);
    }

    quic::StreamsMap& Streams() override { return streams_; }
    bool HandshakeComplete() const override { return handshakeComplete; }
    const platform::http::TlsState& TLS() const override { return tls_; }
    const std::optional<platform::Error>& Error() const override { return error_; }
    void CloseWithError(quic::ApplicationErrorCode code, const std::string& reason) override {
        if (error_) return;
        closed = String(ErrCode(code)) + (reason.empty() ? "" : ": " + reason);
        error_ = asError(quic::ApplicationError{false, code, reason});
        streams_.CloseWithError(*error_);
    }

    quic::Trace* EventTrace() const override { return trace; }
    quic::Trace* trace = nullptr;

    bool PeerTakesDatagrams() const override { return peerTakesDatagrams; }
    quic::Result<> SendDatagram(quic::ByteView payload) override {
        sentDatagrams.emplace_back(payload.begin(), payload.end());
        return {};
    }
    quic::Result<std::optional<platform::Bytes>> ReceiveDatagram() override {
        if (arrivedDatagrams.empty()) return std::nullopt;
        platform::Bytes oldest = std::move(arrivedDatagrams.front());
        arrivedDatagrams.pop_front();
        return oldest;
    }
    bool peerTakesDatagrams = true;
    std::deque<platform::Bytes> sentDatagrams, arrivedDatagrams;

    /// What the client has done on a stream until now.
    struct Sent {
        platform::Bytes data;
        bool fin = false;
        std::string reset;       // the code's name
        std::string stopSending; // likewise
    };
    Sent& sent(quic::StreamID id) {
        std::vector<quic::SentFrame> frames;
        while (framer_.Append(frames, frames, 1200, now_) > 0) {
        }
        for (const quic::SentFrame& sent : frames) {
            if (auto* data = std::get_if<quic::StreamFrame>(&sent.frame)) {
                quic::append(sent_[data->StreamID].data, data->Data);
                sent_[data->StreamID].fin |= data->Fin;
            } else if (auto* reset = std::get_if<quic::ResetStreamFrame>(&sent.frame)) {
                sent_[reset->StreamID].reset = String(ErrCode(reset->ErrorCode));
            } else if (auto* stop = std::get_if<quic::StopSendingFrame>(&sent.frame)) {
                sent_[stop->StreamID].stopSending = String(ErrCode(stop->ErrorCode));
            }
        }
        return sent_[id];
    }

    void serverSends(quic::StreamID id, const platform::Bytes& data, bool fin = false) {
        quic::ByteCount& offset = offsets_[id];
        (void)streams_.HandleStreamFrame({.StreamID = id, .Offset = offset, .Data = data, .Fin = fin}, now_);
        offset += static_cast<quic::ByteCount>(data.size());
    }
    void serverResets(quic::StreamID id, ErrCode code) {
        (void)streams_.HandleResetStreamFrame(
            {.StreamID = id, .ErrorCode = static_cast<std::uint64_t>(code), .FinalSize = offsets_[id]}, now_);
    }
    void serverAllowsStreams(int count) {
        streams_.HandleMaxStreamsFrame({.Type = quic::StreamType::Bidi, .MaxStreamNum = count});
    }

    bool handshakeComplete = true;
    std::string closed; // code and reason, once the client has closed the connection

private:
    static constexpr quic::Time now_ = quic::noTime + std::chrono::hours(1);

    quic::RTTStats rtt_;
    quic::ConnectionFlowController flow_{1 << 20, 1 << 20, {}, rtt_, quic::Logger()};
    quic::Framer framer_{flow_};
    quic::StreamsMap streams_{{.maxIncomingUniStreams = 100,
                               .newFlowController =
                                   [this](quic::StreamID id) {
                                       return quic::StreamFlowController(id, flow_, 1 << 20, 1 << 20, 1 << 20, rtt_,
                                                                         quic::Logger());
                                   }},
                              framer_};
    const platform::http::TlsState tls_{.serverName = "server.example"};
    std::optional<platform::Error> error_;
    std::map<quic::StreamID, Sent> sent_;
    std::map<quic::StreamID, quic::ByteCount> offsets_;
};

} // namespace engine::http3
