// sources: src/engine/quic/http3/ClientConn.cpp src/engine/quic/http3/RawConn.cpp src/engine/quic/http3/Stream.cpp
// sources: src/engine/quic/http3/RequestStream.cpp src/engine/quic/http3/ResponseBody.cpp
// sources: src/engine/quic/http3/Frames.cpp src/engine/quic/http3/Errors.cpp src/engine/quic/http3/GzipReader.cpp
// sources: src/engine/quic/http3/HeaderFields.cpp src/engine/quic/http3/Qpack.cpp src/engine/quic/http3/Trace.cpp
// sources: src/engine/quic/net/BlockingStream.cpp src/engine/quic/net/StreamDeadline.cpp
// sources: src/engine/quic/streams/Framer.cpp src/engine/quic/streams/FrameSorter.cpp
// sources: src/engine/quic/streams/ReceiveStream.cpp src/engine/quic/streams/SendStream.cpp
// sources: src/engine/quic/streams/StreamsMap.cpp src/engine/quic/recovery/FlowController.cpp
// sources: src/engine/quic/recovery/RTTStats.cpp src/engine/quic/wire/Errors.cpp src/engine/quic/wire/Frames.cpp
// sources: src/engine/quic/wire/Logger.cpp src/engine/quic/wire/Types.cpp src/engine/quic/wire/Varint.cpp
// sources: src/coding/Text.cpp src/platform/Error.cpp src/platform/Clock.cpp src/platform/Context.cpp
// sources: src/platform/Background.cpp src/platform/Thread.cpp src/platform/SocketAddress.cpp
// sources: src/platform/http/Gzip.cpp src/platform/http/Headers.cpp src/platform/http/Url.cpp
// sources: src/platform/http/Request.cpp
// libraries: nghttp3 idn2 z fmt ssl crypto

#include "engine/quic/http3/ClientConn.h"

#include "../engine/quic/http3/FakeConnection.h"

#include <cstdlib>

using namespace engine::http3;

namespace {

std::string outcome(ByteView control, ByteView response, std::size_t step) {
    auto connection = std::make_shared<ScriptedConnection>();
    const ClientConn client(connection, {});
    connection->setServer([=, core = &connection->core, ended = false]() mutable {
        if (!core->sent(0).fin || ended) return;
        ByteView& rest = control.empty() ? response : control;
        const ByteView part = rest.first(std::min(step, rest.size()));
        core->serverSends(control.empty() ? 0 : 3, Bytes(part.begin(), part.end()));
        rest = rest.subspan(part.size());
        ended = control.empty() && response.empty();
        if (ended) core->serverSends(0, {}, true);
    });
    Request request;
    request.url = {.scheme = "https", .host = "server.example"};
    auto result = client.RoundTrip(request);
    if (!result) return connection->core.closed + "|" + result.error().text();
    std::string text = connection->core.closed + "|" + result->head.statusLine;
    std::array<std::uint8_t, 100> buffer;
    for (;;) {
        auto [count, error] = result->body->Read(buffer);
        text.append(buffer.begin(), buffer.begin() + count);
        if (error) return text + "|" + error->text() + "|" + connection->core.closed;
    }
}

} // namespace

/// Whatever a server sends on its control stream and as a response, the client comes to the same end however the bytes
/// are cut.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size == 0) return 0;
    const ByteView input(data + 1, size - 1);
    const std::size_t cut = std::min<std::size_t>(data[0], input.size());
    const ByteView control = input.first(cut), response = input.subspan(cut);
    if (outcome(control, response, size) != outcome(control, response, 1)) std::abort();
    return 0;
}
