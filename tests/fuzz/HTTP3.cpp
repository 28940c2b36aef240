// sources: src/engine/quic/http3/ClientConn.cpp src/engine/quic/http3/RequestStream.cpp
// sources: src/engine/quic/http3/Frames.cpp src/engine/quic/http3/Errors.cpp src/engine/quic/http3/GzipReader.cpp
// sources: src/engine/quic/http3/HeaderFields.cpp src/engine/quic/http3/Qpack.cpp src/engine/quic/http3/Trace.cpp
// sources: src/engine/quic/streams/Framer.cpp src/engine/quic/streams/FrameSorter.cpp
// sources: src/engine/quic/streams/ReceiveStream.cpp src/engine/quic/streams/SendStream.cpp
// sources: src/engine/quic/streams/StreamsMap.cpp src/engine/quic/recovery/FlowController.cpp
// sources: src/engine/quic/recovery/RTTStats.cpp src/engine/quic/wire/Errors.cpp src/engine/quic/wire/Frames.cpp
// sources: src/engine/quic/wire/Logger.cpp src/engine/quic/wire/Types.cpp src/engine/quic/wire/Varint.cpp
// sources: src/coding/Text.cpp src/platform/Error.cpp src/platform/Clock.cpp src/platform/Context.cpp
// sources: src/platform/http/Headers.cpp src/platform/http/Url.cpp src/platform/http/Request.cpp
// libraries: nghttp3 idn2 z fmt ssl crypto

#include "engine/quic/http3/ClientConn.h"

#include "../engine/quic/http3/FakeConnection.h"

#include <cstdlib>

using namespace engine::http3;

namespace {

std::string outcome(ByteView control, ByteView response, std::size_t step) {
    FakeConnection connection;
    ClientConn client(connection, {});
    Request request;
    request.url = {.scheme = "https", .host = "server.example"};
    request.maxBodySize = 1000;
    const auto exchange = *client.Begin(request);
    auto send = [&](engine::quic::StreamID id, ByteView data) {
        while (!data.empty()) {
            const ByteView part = data.first(std::min(step, data.size()));
            connection.serverSends(id, Bytes(part.begin(), part.end()));
            client.Process();
            data = data.subspan(part.size());
        }
    };
    send(3, control);
    send(0, response);
    connection.serverSends(0, {}, true);
    client.Process();
    if (!exchange->Outcome()) std::abort();
    const auto& result = *exchange->Outcome();
    return connection.closed + "|" +
           (result ? result->statusLine + std::string(platform::textOf(result->body)) : result.error().text());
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
