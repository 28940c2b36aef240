/*
 * Drives streams from both ends without a network: the tests write, read and cancel on streams,
 * hand the map the frames a peer would send, and compare the packets the framer then fills with
 * short texts. The fixture joins one connection flow controller, one framer and one map of
 * streams, so credit and queued frames are shared by the streams of a test. Sent frames that have
 * a handler are kept until a test declares them acknowledged or lost. Limits must be granted
 * before a stream is opened, as the send window is taken at its creation.
 */
#include "engine/quic/streams/StreamsMap.h"

#include <gmock/gmock.h>

using namespace engine::quic;
using testing::ElementsAre;

namespace {

class StreamTest : public testing::Test {
protected:
    static constexpr Time now = Time(std::chrono::hours(1));

    StreamTest() { connFlow.UpdateSendWindow(1'000'000); }

    // Plays the peer's transport parameters. The window is also kept in sendWindow, which
    // newFlowController reads when a stream is made, so a later call does not change that argument
    // for streams already open.
    void allow(StreamNum bidi, StreamNum uni = 0, ByteCount window = 1'000'000) {
        sendWindow = window;
        streams.HandleTransportParameters({.InitialMaxStreamDataBidiRemote = window,
                                           .InitialMaxStreamDataUni = window,
                                           .MaxUniStreamNum = uni,
                                           .MaxBidiStreamNum = bidi});
    }
    StreamPointer open() {
        StreamPointer opened;
        // This relies on the callback running before the call returns, as it captures a local by
        // reference. The test must therefore have allowed enough streams first.
        streams.OpenStreamSync([&](Result<StreamPointer> stream) { opened = *stream; });
        return opened;
    }

    /// The frames of the next packet: "12@0" for 12 bytes of a stream at offset 0, "12@0 FIN" at its end, the
    /// frame's text for others.
    std::vector<std::string> packet(ByteCount size = 1000) {
        std::vector<SentFrame> control, data;
        const ByteCount length = framer.Append(control, data, size, now);
        std::vector<std::string> texts;
        ByteCount written = 0;
        for (SentFrame& sent : control) {
            texts.push_back(String(sent.frame));
            written += Length(sent.frame);
        }
        for (SentFrame& sent : data) {
            const auto& frame = std::get<StreamFrame>(sent.frame);
            texts.push_back(fmt::format("{}@{}{}", frame.DataLen(), frame.Offset, frame.Fin ? " FIN" : ""));
            written += Length(sent.frame);
        }
        // The framer's own count has to match the encoded lengths, or a packet built from it would
        // overflow or be left short.
        EXPECT_EQ(length, written);
        EXPECT_LE(length, size);
        for (auto* frames : {&control, &data})
            for (SentFrame& frame : *frames)
                if (frame.handler) sent.push_back(std::move(frame));
        return texts;
    }
    // Taking the frames out of sent first means that each is settled once, and a later loseAll()
    // does not report them again.
    void ackAll() {
        for (SentFrame& frame : std::exchange(sent, {})) frame.handler->OnAcked(frame.frame);
    }
    void loseAll() {
        for (SentFrame& frame : std::exchange(sent, {})) frame.handler->OnLost(std::move(frame.frame));
    }

    ByteCount sendWindow = 0;
    RTTStats rtt;
    // The connection may receive 1000 bytes before it must give new credit, against 500 for a
    // stream. The order of these members matters: the framer refers to connFlow, and the map to
    // both.
    ConnectionFlowController connFlow{1000, 1000, {}, rtt, Logger()};
    Framer framer{connFlow};
    StreamsMap streams{
        {.maxIncomingBidiStreams = 0,
         .maxIncomingUniStreams = 3,
         .newFlowController =
             [this](StreamID id) { return StreamFlowController(id, connFlow, 500, 500, sendWindow, rtt, Logger()); }},
        framer};
    std::vector<SentFrame> sent;
};

std::string error(const Result<>& result) { return result ? "" : result.error().text(); }

} // namespace

// Of 2000 bytes, 1500 fit the window: 998 and 502. The second packet also tells the peer where the
// stream is blocked, once, as the third is empty. The remaining 500 carry the FIN, because closing
// waits for what was written before.
TEST_F(StreamTest, AWriteBeyondTheWindowResumesAndTheLastFrameEndsTheStream) {
    allow(1, 0, 1500);
    StreamPointer stream = open();
    ASSERT_TRUE(stream->send->Write(Bytes(2000, 1)));
    ASSERT_TRUE(stream->send->Close());
    EXPECT_THAT(packet(), ElementsAre("998@0"));
    EXPECT_THAT(packet(), ElementsAre("&wire.StreamDataBlockedFrame{StreamID: 0, MaximumStreamData: 1500}", "502@998"));
    EXPECT_THAT(packet(), ElementsAre());
    ASSERT_TRUE(streams.HandleMaxStreamDataFrame({0, 10'000}));
    EXPECT_THAT(packet(), ElementsAre("500@1500 FIN"));
    EXPECT_EQ(error(stream->send->Write(Bytes(1))), "write on closed stream 0");
}

TEST_F(StreamTest, LostDataGoesOutBeforeNewData) {
    allow(1);
    StreamPointer stream = open();
    ASSERT_TRUE(stream->send->Write(Bytes(1500, 1)));
    EXPECT_THAT(packet(), ElementsAre("998@0"));
    loseAll();
    // The lost 998 bytes no longer fit one packet, so the frame is split into 598 and 400. The
    // rest of it travels without new data although there is room, and the unsent 502 bytes come
    // after it.
    EXPECT_THAT(packet(600), ElementsAre("598@0"));
    EXPECT_THAT(packet(600), ElementsAre("400@598"));
    EXPECT_THAT(packet(600), ElementsAre("502@998"));
    ASSERT_TRUE(stream->send->Close());
    // With no data left to carry it, the end goes out as an empty frame at the final offset.
    EXPECT_THAT(packet(), ElementsAre("0@1500 FIN"));
}

TEST_F(StreamTest, ReadsInOrderAndThenTheEnd) {
    allow(1);
    StreamPointer stream = open();
    Bytes buffer(100);
    // Having nothing to read is not an error: the count is 0 and the caller tries again later.
    EXPECT_EQ(stream->receive->Read(buffer).count, 0u);
    // These bytes end at 4 with the FIN, which fixes the final size, but offsets 0 and 1 are
    // missing, so the next read gives neither data nor the end.
    ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = 0, .Offset = 2, .Data = {3, 4}, .Fin = true}, now));
    EXPECT_FALSE(stream->receive->Read(buffer).error);
    // Byte 2 arrives a second time here and must be delivered once. The first read takes three of
    // the four bytes and reports no end; the second gives the last byte together with EOF.
    ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = 0, .Offset = 0, .Data = {1, 2, 3}}, now));
    auto read = stream->receive->Read(std::span(buffer).first(3));
    EXPECT_EQ(read.count, 3u);
    EXPECT_FALSE(read.error);
    read = stream->receive->Read(buffer);
    EXPECT_EQ(read.count, 1u);
    EXPECT_EQ(buffer[0], 4);
    EXPECT_TRUE(read.error->is(ErrEOF));
    EXPECT_EQ(error(streams.HandleStreamFrame({.StreamID = 0, .Offset = 4, .Data = {5}}, now)),
              "FINAL_SIZE_ERROR (local): received offset 5 for stream 0, but final offset was already received at 4");
}

// Stream 0 has its FIN, stream 4 is cut off by the closing connection and stream 8 was reset. The
// first two still deliver their 6 bytes before the end is told, while a plain reset discards them.
TEST_F(StreamTest, WhatHadArrivedOutlivesTheConnection) {
    allow(3);
    const std::vector<StreamPointer> opened = {open(), open(), open()};
    for (const StreamPointer& stream : opened)
        ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = stream->id, .Data = Bytes(6), .Fin = stream->id == 0}, now));
    ASSERT_TRUE(streams.HandleResetStreamFrame({.StreamID = 8, .ErrorCode = 7, .FinalSize = 6}, now));
    streams.CloseWithError(IdleTimeoutError);
    std::vector<std::string> ends;
    for (const StreamPointer& stream : opened) {
        Bytes buffer(4);
        std::size_t total = 0;
        ReceiveStream::ReadResult read;
        while (!read.error) total += (read = stream->receive->Read(buffer)).count;
        ends.push_back(fmt::format("{}, {}", total, read.error->text()));
    }
    EXPECT_THAT(ends, ElementsAre("6, EOF", "6, timeout: no recent network activity",
                                  "0, stream 8 canceled by remote with error code 7"));
}

TEST_F(StreamTest, CancellationsReachBothSides) {
    allow(2);
    StreamPointer stream = open();
    ASSERT_TRUE(stream->send->Write(Bytes(10, 1)));
    EXPECT_THAT(packet(), ElementsAre("10@0"));
    ASSERT_TRUE(streams.HandleStopSendingFrame({0, 5}));
    EXPECT_EQ(error(stream->send->Write(Bytes(1))), "stream 0 canceled by remote with error code 5");
    // The peer's request to stop is answered with a reset carrying the same code. Its final size
    // is the 10 bytes already sent, which the peer needs for its flow control accounts.
    EXPECT_THAT(packet(), ElementsAre("&wire.ResetStreamFrame{StreamID: 0, ErrorCode: 0x5, FinalSize: 10}"));
    ASSERT_TRUE(streams.HandleResetStreamFrame({.StreamID = 0, .ErrorCode = 7, .FinalSize = 20}, now));
    EXPECT_EQ(stream->receive->Read({}).error->text(), "stream 0 canceled by remote with error code 7");
    // The sending side is finished once its frames are acknowledged and the receiving side once
    // the reset was read. Both are needed before the map lets go of the stream.
    ackAll(); // with the data sent before the reset
    EXPECT_EQ(stream.use_count(), 1) << "the connection has forgotten the stream";

    stream = open();
    stream->receive->CancelRead(8);
    stream->send->CancelWrite(9);
    EXPECT_THAT(packet(), ElementsAre("&wire.ResetStreamFrame{StreamID: 4, ErrorCode: 0x9, FinalSize: 0}",
                                      "&wire.StopSendingFrame{StreamID: 4, ErrorCode: 0x8}"));
    EXPECT_EQ(stream->send->Error()->text(), "stream 4 canceled by local with error code 9");
    // The reset has to reach the peer, so its loss queues it again with the same code and final
    // size.
    loseAll();
    EXPECT_THAT(packet(), ElementsAre("&wire.ResetStreamFrame{StreamID: 4, ErrorCode: 0x9, FinalSize: 0}"));
}

TEST_F(StreamTest, AResetMayPromiseTheFirstBytes) {
    allow(1);
    StreamPointer stream = open();
    Bytes buffer(40);
    auto reset = [&](ByteCount reliable) {
        return streams.HandleResetStreamFrame(
            {.StreamID = 0, .ErrorCode = 7, .FinalSize = 300, .ReliableSize = reliable}, now);
    };
    ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = 0, .Data = Bytes(40, 1)}, now));
    EXPECT_EQ(stream->receive->Read(buffer).count, 40u);
    // Of 100, 200 and 70 the smallest counts, so 70 bytes are promised. 40 were read already, and
    // the 30 that follow are delivered along with the error.
    for (ByteCount reliable : {100, 200, 70}) ASSERT_TRUE(reset(reliable)); // can only be lowered
    EXPECT_FALSE(stream->receive->Read(buffer).error) << "the rest is still to come";
    ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = 0, .Offset = 40, .Data = Bytes(30, 1)}, now));
    const auto last = stream->receive->Read(buffer);
    EXPECT_EQ(last.count, 30u);
    EXPECT_EQ(last.error->text(), "stream 0 canceled by remote with error code 7");
    // The final size of 300 counts as consumed: 70 bytes read and 230 that never came. Added to
    // the window of 1000 this gives 1300.
    EXPECT_EQ(connFlow.GetWindowUpdate(now), 1300) << "what never came is credited too";
}

TEST_F(StreamTest, TheContextOfAStreamTellsWhyWritingIsOver) {
    allow(4);
    const platform::Context connection;
    // Opens a fresh stream on each call, hence the ids 0, 4, 8 and 12. The event ends the writing
    // side but leaves its context running; the cancelling is left to whoever takes the ended
    // contexts. A context asked for afterwards must tell the same cause.
    auto endAfter = [&](const std::function<void(Stream&)>& event) {
        const StreamPointer stream = open();
        const platform::Context context = stream->send->Context(connection);
        event(*stream);
        EXPECT_FALSE(context.done()) << "not under the lock";
        for (auto& [ended, cause] : streams.TakeEndedContexts()) ended.cancel(cause);
        EXPECT_EQ(stream->send->Context(connection).error()->text(), context.error()->text());
        return context.error()->text();
    };
    EXPECT_EQ(endAfter([](Stream& stream) { ASSERT_TRUE(stream.send->Close()); }), "context canceled");
    EXPECT_EQ(endAfter([](Stream& stream) { stream.send->CancelWrite(7); }),
              "stream 4 canceled by local with error code 7");
    EXPECT_EQ(endAfter([&](Stream& stream) { ASSERT_TRUE(streams.HandleStopSendingFrame({stream.id, 8})); }),
              "stream 8 canceled by remote with error code 8");
    // This has to be the last case, since no more streams can be opened on a closed map.
    EXPECT_EQ(endAfter([&](Stream&) { streams.CloseWithError(IdleTimeoutError); }), IdleTimeoutError.text());
}

TEST_F(StreamTest, WhatWasNotReadOfAResetStreamIsCreditedToTheConnection) {
    allow(1);
    StreamPointer stream = open();
    ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = 0, .Data = Bytes(400)}, now));
    // Received but unread bytes earn no credit. The reset ends the wait for a reader, so its whole
    // final size of 450 is credited, the 50 bytes that did not arrive included.
    EXPECT_EQ(connFlow.GetWindowUpdate(now), 0);
    ASSERT_TRUE(streams.HandleResetStreamFrame({.StreamID = 0, .ErrorCode = 7, .FinalSize = 450}, now));
    EXPECT_EQ(connFlow.GetWindowUpdate(now), 1450);
}

TEST_F(StreamTest, WaitingOpensAreServedInOrder) {
    std::vector<std::string> opened;
    auto wait = [&](const std::string& name) {
        // The name is captured by value because the callback may run long after wait() has
        // returned.
        return streams.OpenStreamSync([&opened, name](Result<StreamPointer> stream) {
            opened.push_back(name + (stream ? std::to_string((*stream)->id) : ": " + stream.error().text()));
        });
    };
    wait("a");
    const auto cancelled = wait("b");
    wait("c");
    wait("d");
    // Four waiting opens lead to one frame, which names the limit that stops them.
    EXPECT_THAT(packet(), ElementsAre("&wire.StreamsBlockedFrame{Type: bidi, MaxStreams: 0}"));
    streams.CancelOpen(cancelled);
    streams.HandleMaxStreamsFrame({StreamType::Bidi, 2});
    // The limit of 2 goes to a and c, since b withdrew and takes no stream id. With d still
    // waiting, the new limit is reported as blocking too, and a direct open is refused.
    EXPECT_THAT(opened, ElementsAre("a0", "c4"));
    EXPECT_THAT(packet(), ElementsAre("&wire.StreamsBlockedFrame{Type: bidi, MaxStreams: 2}"));
    EXPECT_TRUE(streams.OpenStream(StreamType::Bidi).error().is(StreamLimitReachedError));
    streams.CloseWithError(IdleTimeoutError);
    EXPECT_EQ(opened.back(), "d: timeout: no recent network activity");
    // After closing, the cause of the close takes the place of the limit error.
    EXPECT_TRUE(streams.OpenStream(StreamType::Uni).error().is(IdleTimeoutError));
}

// The lowest bit of an id tells the server's streams from the client's and the next one those of
// one direction. So 3 can only be received here and 2 only sent, while 8 belongs to this side but
// was not opened yet.
TEST_F(StreamTest, RefusesFramesForStreamsThatCannotBe) {
    allow(1, 1);
    open();
    EXPECT_EQ(error(streams.HandleStopSendingFrame({3, 0})),
              "STREAM_STATE_ERROR (local): invalid frame for send stream 3");
    EXPECT_EQ(error(streams.HandleStreamFrame({.StreamID = 2}, now)),
              "STREAM_STATE_ERROR (local): invalid frame for receive stream 2");
    EXPECT_EQ(error(streams.HandleMaxStreamDataFrame({8, 1})),
              "STREAM_STATE_ERROR (local): peer attempted to open stream 8");
    EXPECT_EQ(error(streams.HandleStreamFrame({.StreamID = 1}, now)),
              "STREAM_LIMIT_ERROR (local): peer tried to open stream 1 (current limit: -1)");
    // With three streams allowed the peer may use 3, 7 and 11. 15 would be the fourth.
    EXPECT_EQ(error(streams.HandleStreamFrame({.StreamID = 15}, now)),
              "STREAM_LIMIT_ERROR (local): peer tried to open stream 15 (current limit: 11)");
}

TEST_F(StreamTest, ThePeersStreamsAreAcceptedInOrderAndGiveItNewCredit) {
    // A frame for stream 7 opens stream 3 as well, as ids are used in order. Both can be accepted,
    // lower id first, though nothing came for 3.
    ASSERT_TRUE(streams.HandleStreamFrame({.StreamID = 7, .Data = {1}, .Fin = true}, now));
    for (StreamID id : {3, 7}) {
        StreamPointer stream = streams.AcceptStream(StreamType::Uni);
        ASSERT_TRUE(stream && !stream->send);
        EXPECT_EQ(stream->id, id);
        Bytes buffer(10);
        EXPECT_EQ(stream->receive->Read(buffer).count, id == 7 ? 1u : 0u);
    }
    EXPECT_EQ(streams.AcceptStream(StreamType::Uni), nullptr);
    // Stream 7 was accepted and read to its end, so it makes room for one more: 3 + 1 = 4. Stream
    // 3 is still open and gives nothing back.
    EXPECT_THAT(packet(), ElementsAre("&wire.MaxStreamsFrame{Type: uni, MaxStreamNum: 4}"));
}

TEST_F(StreamTest, ThePeerCanOpenStreamsForBothDirections) {
    // A second map on the same framer, so packet() shows its frames too. Streams start with a send
    // window of 100 here.
    StreamsMap map(
        {.maxIncomingBidiStreams = 2,
         .newFlowController =
             [this](StreamID id) { return StreamFlowController(id, connFlow, 500, 500, 100, rtt, Logger()); }},
        framer);
    // A window for stream 5 opens it, and stream 1 before it. The new window of 200 replaces the
    // initial 100, so 200 of the 300 bytes can leave.
    ASSERT_TRUE(map.HandleMaxStreamDataFrame({5, 200}));
    EXPECT_EQ(map.AcceptStream(StreamType::Bidi)->id, 1);
    const StreamPointer stream = map.AcceptStream(StreamType::Bidi);
    EXPECT_EQ(stream->id, 5);
    ASSERT_TRUE(stream->send->Write(Bytes(300)));
    EXPECT_THAT(packet(), ElementsAre("&wire.StreamDataBlockedFrame{StreamID: 5, MaximumStreamData: 200}", "200@0"));
    ASSERT_TRUE(map.HandleResetStreamFrame({.StreamID = 5}, now));
    // The reset must be read before the receiving side is over. Credit for another stream waits
    // until the sending side has ended and its frames are acknowledged.
    ASSERT_TRUE(stream->receive->Read({}).error);
    EXPECT_THAT(packet(), ElementsAre()) << "one direction is still open";
    stream->send->CancelWrite(0);
    EXPECT_THAT(packet(), ElementsAre("&wire.ResetStreamFrame{StreamID: 5, ErrorCode: 0x0, FinalSize: 200}"));
    ackAll();
    EXPECT_THAT(packet(), ElementsAre("&wire.MaxStreamsFrame{Type: bidi, MaxStreamNum: 3}"));
}

TEST_F(StreamTest, BusyStreamsTakeTurns) {
    allow(2);
    for (StreamPointer stream : {open(), open()}) ASSERT_TRUE(stream->send->Write(Bytes(3000, 1)));
    std::vector<StreamID> order;
    for (int i = 0; i < 4; ++i) {
        packet();
        // The last kept frame is the one of the packet just made. Each stream has 3000 bytes
        // waiting, so one packet of 1000 cannot finish it and the turn passes to the other.
        order.push_back(std::get<StreamFrame>(sent.back().frame).StreamID);
    }
    EXPECT_THAT(order, ElementsAre(0, 4, 0, 4));
    // Both streams still have data, but a rest of 127 bytes is not filled with a stream frame.
    EXPECT_THAT(packet(127), ElementsAre()) << "not worth a frame";
}

TEST_F(StreamTest, ControlFramesAreBounded) {
    // Of 300 path responses 256 are kept and the others dropped. They go out one to a packet, so
    // counting packets counts the responses.
    for (std::uint64_t i = 0; i < 300; ++i) framer.QueueControlFrame(PathResponseFrame{});
    int responses = 0;
    while (!packet().empty()) ++responses;
    EXPECT_EQ(responses, 256) << "one per packet";
    for (std::uint64_t i = 0; i < 16384; ++i) framer.QueueControlFrame(RetireConnectionIDFrame{i});
    // Exactly 16384 waiting frames are tolerated; one more of any other kind raises the flag.
    EXPECT_FALSE(framer.QueuedTooManyControlFrames());
    framer.QueueControlFrame(PingFrame{});
    EXPECT_TRUE(framer.QueuedTooManyControlFrames());
}
