/*
 * Drives RawConn over a FakeConnection: bytes are queued on the server's streams, Process()
 * handles them, and the test looks at the close text or at what was sent back. Nothing is read
 * before Process() runs, so a test can prepare several streams and datagrams first.
 */
#include "FakeConnection.h"
#include "Hex.h"
#include "engine/quic/http3/RawConn.h"

#include <gtest/gtest.h>

using namespace engine::http3;

TEST(HTTP3Connection, ControlStreamOfTheClient) {
    FakeConnection connection;
    RawConn conn(connection, {});
    EXPECT_EQ(connection.sent(2).data, hex("00 04 05 06 80a00000"));
    // The control stream has to stay open as long as the connection does.
    EXPECT_FALSE(connection.sent(2).fin);
}

TEST(HTTP3Connection, ServersStreams) {
    struct Case {
        std::vector<std::string> streams;
        std::string closed;
        bool ends = false; // the last stream
    };
    // A GOAWAY identifier must be a client's bidirectional stream, so a multiple of 4, and may
    // fall but not rise: 8, 4, 8 fails at the last.
    const Case cases[] = {
        {{"00 0400 0701 08", "02 aabb", "03", "4042 aa"}, ""},
        {{"00 0400 0702 0800"}, "H3_FRAME_ERROR"},
        {{"00 0400 0701 00"}, "H3_NO_ERROR"},
        {{"00 0400 0701 02"}, "H3_ID_ERROR"},
        {{"00 0400 0701 08 0701 04 0701 08"}, "H3_ID_ERROR"},
        {{"00 0400 0400"}, "H3_FRAME_UNEXPECTED"},
        {{"00 0400 0600"}, "H3_FRAME_UNEXPECTED"},
        {{"00 0402 3302"}, "H3_FRAME_ERROR"},
        {{"00 0401 33"}, "H3_CLOSED_CRITICAL_STREAM"},
        {{"00 0701 00"}, "H3_MISSING_SETTINGS"},
        {{"00 0400", "00"}, "H3_STREAM_CREATION_ERROR: duplicate control stream"},
        {{"02", "02"}, "H3_STREAM_CREATION_ERROR: duplicate QPACK encoder stream"},
        {{"03", "03"}, "H3_STREAM_CREATION_ERROR: duplicate QPACK decoder stream"},
        {{"01"}, "H3_ID_ERROR"},
        {{"00 0400"}, "H3_CLOSED_CRITICAL_STREAM", true},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.streams));
        FakeConnection connection;
        RawConn conn(connection, {});
        // GOAWAY closes the connection at once only if no request is open, so the other cases
        // track one.
        const bool isIdle = c.closed == "H3_NO_ERROR";
        auto request = connection.Streams().OpenStream(engine::quic::StreamType::Bidi);
        if (!isIdle) {
            ASSERT_TRUE(conn.TrackStream(*request));
        }
        for (std::size_t i = 0; i < c.streams.size(); ++i) {
            // Server-opened unidirectional streams are numbered 3, 7, 11, 15, so the fourth entry,
            // with an unknown type, is stream 15.
            connection.serverSends(3 + 4 * static_cast<int>(i), hex(c.streams[i]), c.ends && i + 1 == c.streams.size());
        }
        conn.Process();
        EXPECT_EQ(connection.closed, c.closed);
        if (c.closed.empty()) {
            EXPECT_EQ(connection.sent(15).stopSending, "H3_STREAM_CREATION_ERROR");
        }
    }
}

TEST(HTTP3Connection, DatagramsBelongToRequests) {
    FakeConnection connection;
    RawConn conn(connection, {.EnableDatagrams = true});
    EXPECT_EQ(connection.sent(2).data, hex("00 04 07 06 80a00000 3301"));
    for (int i = 0; i < 2; ++i)
        ASSERT_TRUE(conn.TrackStream(*connection.Streams().OpenStream(engine::quic::StreamType::Bidi)));
    // A datagram starts with the stream number divided by 4, so stream 4 gives 01.
    EXPECT_TRUE(conn.SendDatagram(4, hex("aabb")));
    EXPECT_EQ(connection.sentDatagrams, std::deque{hex("01 aabb")});

    // 07 means stream 28, which nobody tracks, so its datagram is dropped without an error.
    connection.arrivedDatagrams = {hex("01 cc"), hex("07 dd")};
    connection.serverSends(3, hex("00 0402 3301"));
    conn.Process();
    EXPECT_EQ(*conn.Datagrams(4), std::deque{hex("cc")});
    // Of 40 datagrams the queue keeps no more than 32.
    connection.arrivedDatagrams.assign(40, hex("01"));
    conn.Process();
    EXPECT_EQ(conn.Datagrams(4)->size(), 32U);
    // Multiplied by 4 this is 2^62, just above the largest possible stream number.
    connection.arrivedDatagrams = {hex("d000000000000000")}; // 2^60
    conn.Process();
    EXPECT_EQ(connection.closed, "H3_DATAGRAM_ERROR");

    FakeConnection without;
    without.peerTakesDatagrams = false;
    RawConn other(without, {.EnableDatagrams = true});
    without.serverSends(3, hex("00 0402 3301"));
    other.Process();
    EXPECT_EQ(without.closed, "H3_SETTINGS_ERROR: missing QUIC Datagram support");
}
