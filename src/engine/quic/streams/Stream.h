#pragma once
// One stream of a connection, with the halves that its type gives us: both, or only the sending or the
// receiving one. Held by shared pointers: a handle stays usable after the connection has finished with the stream.

#include "engine/quic/streams/ReceiveStream.h"
#include "engine/quic/streams/SendStream.h"

#include <memory>

namespace engine::quic {

class Stream {
public:
    Stream(StreamID id, StreamSender& sender, StreamFlowController flowController, bool sends, bool receives)
        : id(id), flowController_(std::move(flowController)) {
        if (sends) send.emplace(id, sender, flowController_);
        if (receives) receive.emplace(id, sender, flowController_);
    }
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    const StreamID id;

private:
    StreamFlowController flowController_;

public:
    std::optional<SendStream> send;
    std::optional<ReceiveStream> receive;

    StreamControlFrame getControlFrame(Time now) {
        if (send)
            if (auto control = send->getControlFrame(); control.frame) return {std::move(control.frame), true};
        return receive ? receive->getControlFrame(now) : StreamControlFrame{};
    }
    bool isCompleted() const { return (!send || send->isCompleted()) && (!receive || receive->isCompleted()); }
    void closeForShutdown(const platform::Error& error) {
        if (send) send->closeForShutdown(error);
        if (receive) receive->closeForShutdown(error);
    }
};
using StreamPointer = std::shared_ptr<Stream>;

} // namespace engine::quic
