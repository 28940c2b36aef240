/*
 * Lets a test play the server against client code that uses a real streams map, framer and flow
 * controllers. What the client writes stays in the framer until sent() pulls it out and sorts it
 * by stream; what the server does goes straight into the streams map as frames. Neither direction
 * wakes the application: somebody has to call its Process(), which ScriptedConnection does after
 * each body and each server turn. Its mutex covers the script, the caller's action and that
 * processing, so they never overlap.
 */
#pragma once
// A QUIC connection without packets: real streams on our side, a script on the server's. FakeConnection is its core;
// ScriptedConnection lets callers wait for it, without a thread of its own.

#include "engine/quic/http3/Errors.h"
#include "engine/quic/net/SharedConnection.h"

#include <map>
#include <mutex>
#include <thread>

namespace engine::http3 {

class FakeConnection final : public quic::StreamConnection {
public:
    explicit FakeConnection(int maxStreams = 10) {
        quic::TransportParameters limits;
        // These are the server's limits on us. Streams that the client opens are remote from the
        // server's point of view, hence BidiRemote.
        limits.InitialMaxData = limits.InitialMaxStreamDataBidiRemote = limits.InitialMaxStreamDataUni = 1 << 20;
        limits.MaxBidiStreamNum = maxStreams;
        limits.MaxUniStreamNum = 3;
        streams_.HandleTransportParameters(limits);
        // The connection-wide send window is kept in flow_, not in the streams map, so it has to
        // be told separately.
        flow_.UpdateSendWindow(limits.InitialMaxData);
    }

    quic::StreamsMap& Streams() override { return streams_; }
    bool HandshakeComplete() const override { return handshakeComplete; }
    const platform::http::TlsState& TLS() const override { return tls_; }
    const std::optional<platform::Error>& Error() const override { return error_; }
    void CloseWithError(quic::ApplicationErrorCode code, const std::string& reason) override {
        // The first close wins: later ones change neither the recorded text nor the error that
        // streams_ was closed with.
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
        // An empty queue is neither an error nor a reason to wait, so a caller can drain it in a
        // loop.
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
    // Drains the framer for all streams, not just `id`, and adds to what earlier calls found. The
    // result is therefore everything sent since the start, and asking about one stream loses
    // nothing of another.
    Sent& sent(quic::StreamID id) {
        std::vector<quic::SentFrame> frames;
        while (framer_.Append(frames, frames, 1200, now_) > 0) {
        }
        for (const quic::SentFrame& sent : frames) {
            if (auto* data = std::get_if<quic::StreamFrame>(&sent.frame)) {
                quic::append(sent_[data->StreamID].data, data->Data);
                // Or-ed, so that a later frame without FIN can't clear one already seen.
                sent_[data->StreamID].fin |= data->Fin;
            } else if (auto* reset = std::get_if<quic::ResetStreamFrame>(&sent.frame)) {
                sent_[reset->StreamID].reset = String(ErrCode(reset->ErrorCode));
            } else if (auto* stop = std::get_if<quic::StopSendingFrame>(&sent.frame)) {
                sent_[stop->StreamID].stopSending = String(ErrCode(stop->ErrorCode));
            }
        }
        // A stream the client never used gets an empty record here, so tests can ask about it
        // without a check.
        return sent_[id];
    }

    void serverSends(quic::StreamID id, const platform::Bytes& data, bool fin = false) {
        quic::ByteCount& offset = offsets_[id];
        (void)streams_.HandleStreamFrame({.StreamID = id, .Offset = offset, .Data = data, .Fin = fin}, now_);
        // Successive calls continue the stream: after 3 bytes at offset 0, the next call sends
        // from offset 3.
        offset += static_cast<quic::ByteCount>(data.size());
    }
    // QUIC wants the final size to agree with the data already received, so it is the count of
    // bytes sent by serverSends, or 0 without any.
    void serverResets(quic::StreamID id, ErrCode code) {
        (void)streams_.HandleResetStreamFrame(
            {.StreamID = id, .ErrorCode = static_cast<std::uint64_t>(code), .FinalSize = offsets_[id]}, now_);
    }
    void serverStops(quic::StreamID id, ErrCode code) {
        (void)streams_.HandleStopSendingFrame({.StreamID = id, .ErrorCode = static_cast<std::uint64_t>(code)});
    }
    // `count` is the total since the connection began, not an increment: after the default 10,
    // passing 12 allows two more.
    void serverAllowsStreams(int count) {
        streams_.HandleMaxStreamsFrame({.Type = quic::StreamType::Bidi, .MaxStreamNum = count});
    }

    bool handshakeComplete = true;
    std::string closed; // code and reason, once the client has closed the connection

private:
    // Time stands still, so results don't depend on the clock. The hour keeps the value distinct
    // from noTime.
    static constexpr quic::Time now_ = quic::noTime + std::chrono::hours(1);

    // Members are initialized in this order, and it matters: flow_ refers to rtt_, framer_ to
    // flow_, and streams_ to framer_.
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

/// Whoever waits for the connection gives it its turns.
class ScriptedConnection final : public quic::SharedConnection {
public:
    explicit ScriptedConnection(int maxStreams = 10) : core(maxStreams) {}

    // Direct access takes no lock, so use it from the script or while no other thread is using the
    // connection.
    FakeConnection core;
    /// What the server does in each turn from now on, under the lock.
    void setServer(std::function<void()> serve) {
        // The script itself runs with this mutex held, so it must not call setServer() or
        // answer(): the mutex isn't recursive.
        std::lock_guard guard(mutex_);
        serve_ = std::move(serve);
    }
    /// Answers a request as soon as it is complete.
    void answer(quic::StreamID id, const platform::Bytes& response) {
        setServer([=, this, answered = false]() mutable {
            // While the request lacks its FIN, the first test returns early and `answered` stays
            // false. The first turn after the FIN sets it and sends; later turns find it true and
            // send nothing.
            if (!core.sent(id).fin || std::exchange(answered, true)) return;
            core.serverSends(id, response, true);
        });
    }

    void with(const std::function<void(quic::StreamConnection&)>& body) const override {
        std::lock_guard guard(mutex_);
        body(const_cast<FakeConnection&>(core));
        // Processing comes after the body and under the same lock, so the application has reacted
        // to the change before the caller goes on.
        process();
    }
    bool attempt(const platform::Context& context,
                 const std::function<bool(quic::StreamConnection&)>& action) const override {
        // The action is tried before the context is checked, so it gets one chance even if the
        // context is already done. After a failed try the server has its turn and the application
        // processes the result, which the next try can see. The guard is released before the
        // yield, which lets other threads in.
        for (;; std::this_thread::yield()) {
            std::lock_guard guard(mutex_);
            if (action(const_cast<FakeConnection&>(core))) return true;
            if (context.done()) return false;
            serve_();
            process();
        }
    }
    void setApplication(std::weak_ptr<quic::Application> application) override {
        std::lock_guard guard(mutex_);
        application_ = std::move(application);
    }
    void CloseWithError(quic::ApplicationErrorCode code, const std::string& reason) override {
        with([&](quic::StreamConnection& connection) { connection.CloseWithError(code, reason); });
    }
    const platform::Context& Context() const override { return context_; }
    platform::SocketAddress LocalAddr() const override { return *platform::SocketAddress::from("192.0.2.1", 1); }
    platform::SocketAddress RemoteAddr() const override { return *platform::SocketAddress::from("192.0.2.2", 443); }

private:
    // Needs mutex_ held. The error is looked at last because Process() may itself close the
    // connection; waiters on the context then learn of it in the same turn.
    void process() const {
        if (auto application = application_.lock()) application->Process();
        if (core.Error()) context_.cancel(*core.Error());
    }

    mutable std::mutex mutex_;
    // A lambda that does nothing, since calling an empty std::function would throw.
    std::function<void()> serve_ = [] {};
    std::weak_ptr<quic::Application> application_;
    const platform::Context context_;
};

} // namespace engine::http3
