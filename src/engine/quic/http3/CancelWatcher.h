#pragma once
// Gives a request's stream up when the request's context ends, whoever is working on the stream just then.

#include "engine/quic/http3/RawConn.h"
#include "engine/quic/net/SharedConnection.h"

namespace engine::http3 {

class CancelWatcher {
public:
    CancelWatcher(std::shared_ptr<quic::SharedConnection> connection, std::shared_ptr<RawConn> conn,
                  quic::StreamID stream, const platform::Context& context)
        : connection_(std::move(connection)), conn_(std::move(conn)), stream_(stream), context_(context),
          wake_(context.token(), [this] {
              connection_->with([](quic::StreamConnection&) {}); // gives the connection a turn, in which it looks
          }) {
        connection_->with([&](quic::StreamConnection&) { conn_->CancelWith(stream_, context); });
    }
    ~CancelWatcher() { Stop(); }

    /// The context has no effect any more. May be called more than once.
    void Stop() {
        connection_->with([&](quic::StreamConnection&) { conn_->CancelWith(stream_, std::nullopt); });
    }

private:
    const std::shared_ptr<quic::SharedConnection> connection_;
    const std::shared_ptr<RawConn> conn_;
    const quic::StreamID stream_;
    /// Releasing the last copy waits for `wake_`, and that for the connection: so the connection's own isn't the last.
    const platform::Context context_;
    const std::stop_callback<std::function<void()>> wake_;
};

} // namespace engine::http3
