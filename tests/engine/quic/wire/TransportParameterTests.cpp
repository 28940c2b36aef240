/*
 * Checks how transport parameters are written and read, both in the handshake and in a session
 * ticket. On the wire each one is an id, a length and a value. The Perspective passed to Marshal
 * and Unmarshal is that of the side that sends them, and it decides which parameters are required
 * or forbidden. Values are compared through String or field by field, refusals through the error's
 * text.
 */
#include "Hex.h"
#include "engine/quic/wire/TransportParameters.h"

#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

/// The two parameters that no server may leave out.
const std::string required = "00 01 aa 0f 01 bb";

// Puts the required parameters in front, so that a test string holds only what it is about and is
// not refused for a missing ID.
Result<TransportParameters> fromServer(const std::string& parameters) {
    return TransportParameters::Unmarshal(hex(required + parameters), Perspective::Server);
}

} // namespace

TEST(TransportParametersTest, ClientWritesTheSamePrintEveryTime) {
    TransportParameters ours{.InitialMaxStreamDataBidiLocal = 524288,
                             .InitialMaxStreamDataBidiRemote = 524288,
                             .InitialMaxStreamDataUni = 524288,
                             .InitialMaxData = 786432,
                             .MaxAckDelay = 26ms,
                             .MaxUDPPayloadSize = 1452,
                             .MaxUniStreamNum = 100,
                             .MaxIdleTimeout = 30s,
                             .ActiveConnectionIDLimit = 4};
    auto written = ours.Marshal(Perspective::Client);
    ASSERT_TRUE(written);
    // Order is part of what is checked: 05, 06 and 07 come before 04. 80080000 is 524288 in four
    // bytes, 80007530 is 30000 milliseconds, 45ac is 1452 and 1a is 26 milliseconds. 08 is written
    // although its value is 0, and 0f with an empty ID.
    Bytes expected = hex("05 04 80080000 06 04 80080000 07 04 80080000 04 04 800c0000 08 01 00 09 02 4064 01 04 "
                         "80007530 03 02 45ac 0b 01 1a 0e 01 04 0f 00");
    // Marshal puts something before these bytes, so only the end is compared. The assertion also
    // keeps the subtraction below from going before the start of the buffer.
    ASSERT_GT(written->size(), expected.size());
    EXPECT_EQ(Bytes(written->end() - std::ptrdiff_t(expected.size()), written->end()), expected);

    // Whatever comes first must not disturb a reader: the text is the same as that of the
    // original.
    auto read = TransportParameters::Unmarshal(*written, Perspective::Client);
    ASSERT_TRUE(read) << read.error().text();
    EXPECT_EQ(read->String(), ours.String());
}

TEST(TransportParametersTest, ReadsWhatAServerSends) {
    TransportParameters sent{.AckDelayExponent = 5,
                             .DisableActiveMigration = true,
                             .PreferredAddress = PreferredAddress{.IPv4 = {{{192, 0, 2, 1}, 443}},
                                                                  .IPv6 = {},
                                                                  .ConnectionID = ConnectionID(Bytes{7}),
                                                                  .StatelessResetToken = {9}},
                             .OriginalDestinationConnectionID = ConnectionID(Bytes{1, 2}),
                             .InitialSourceConnectionID = ConnectionID(Bytes{3}),
                             .RetrySourceConnectionID = ConnectionID(),
                             .StatelessResetToken = StatelessResetToken{4},
                             .MaxDatagramFrameSize = 100,
                             .EnableResetStreamAt = true,
                             .MinAckDelay = 1ms};
    auto read = TransportParameters::Unmarshal(*sent.Marshal(Perspective::Server), Perspective::Server);
    ASSERT_TRUE(read) << read.error().text();
    EXPECT_EQ(read->String(), sent.String());
    EXPECT_EQ(read->StatelessResetToken, sent.StatelessResetToken);
    EXPECT_TRUE(read->DisableActiveMigration);
    ASSERT_TRUE(read->PreferredAddress);
    EXPECT_EQ(read->PreferredAddress->IPv4, sent.PreferredAddress->IPv4);
    // An address family that was not given must come back as absent, not as an address of zeros.
    EXPECT_EQ(read->PreferredAddress->IPv6, std::nullopt);
    EXPECT_EQ(read->PreferredAddress->ConnectionID, sent.PreferredAddress->ConnectionID);
    EXPECT_EQ(read->PreferredAddress->StatelessResetToken[0], 9);
    // sent sets no limit on the payload size, and the reader then reports the largest possible
    // one.
    EXPECT_EQ(read->MaxUDPPayloadSize, maxByteCount);

    // The values are milliseconds. 4bb8 is 3000, but 3s is raised to 5s; 0 stays 0 and is not
    // raised. 8000ea60 is 60000 and is kept, and the largest integer does not fit into a Duration
    // and becomes its maximum.
    for (auto [bytes, timeout] : {std::pair<const char*, Duration>{"01 01 00", 0s},
                                  {"01 02 4bb8", 5s},
                                  {"01 04 8000ea60", 60s},
                                  {"01 08 ffffffffffffffff", Duration::max()}})
        EXPECT_EQ(fromServer(bytes)->MaxIdleTimeout, timeout) << bytes;
}

TEST(TransportParametersTest, RefusesWhatAServerMustNotSend) {
    // 44af is 1199 and 80004000 is 16384, each one step beyond its limit. In 04 02 0500 the number
    // takes one byte of the two announced. Repeating a parameter is refused with a value (04) as
    // well as without (1b). The last case gives 26000 microseconds and no max_ack_delay, so it is
    // measured against the default of 25ms.
    for (auto [bytes, message] : std::vector<std::pair<std::string, std::string>>{
             {"01 05 00", "remaining length (1) smaller than parameter length (5)"},
             {"02 01 00", "wrong length for stateless_reset_token: 1 (expected 16)"},
             {"03 02 44af", "invalid value for max_udp_payload_size: 1199 (minimum 1200)"},
             {"08 08 d000000000000001",
              "initial_max_streams_bidi too large: 1152921504606846977 (maximum 1152921504606846976)"},
             {"0a 01 15", "invalid value for ack_delay_exponent: 21 (maximum 20)"},
             {"0b 04 80004000", "invalid value for max_ack_delay: 16384ms (maximum 16383ms)"},
             {"0c 01 00", "wrong length for disable_active_migration: 1 (expected empty)"},
             {"0e 01 01", "invalid value for active_connection_id_limit: 1 (minimum 2)"},
             {"04 02 0500", "inconsistent transport parameter length for transport parameter 0x4"},
             {"04 00", "error while reading transport parameter 4: EOF"},
             {"04 01 05 04 01 05", "received duplicate transport parameter 0x4"},
             {"1b 00 1b 00", "received duplicate transport parameter 0x1b"},
             {"0d 02 0000", "EOF"},
             {"c0000000ff04de1b 04 80006590", "min_ack_delay (26ms) is greater than max_ack_delay (25ms)"}}) {
        auto read = fromServer(bytes);
        ASSERT_FALSE(read) << bytes;
        EXPECT_EQ(read.error().text(), "TRANSPORT_PARAMETER_ERROR (local): " + message);
    }
    // Takes the bytes as they are, without the required parameters, because their absence is what
    // the next lines check.
    auto refusal = [](const char* bytes, Perspective sender) {
        return TransportParameters::Unmarshal(hex(bytes), sender).error().as<TransportError>()->ErrorMessage;
    };
    EXPECT_EQ(refusal("0f 01 bb", Perspective::Server), "missing original_destination_connection_id");
    EXPECT_EQ(refusal("00 01 aa", Perspective::Server), "missing initial_source_connection_id");
    // The same bytes that a server must send are refused from a client, which has no original
    // destination ID to report.
    EXPECT_EQ(refusal("00 01 aa 0f 01 bb", Perspective::Client), "client sent an original_destination_connection_id");
}

TEST(TransportParametersTest, SessionTicketKeepsTheLimits) {
    // No connection IDs are set, and the ticket is still read back: what a handshake requires is
    // not required here.
    TransportParameters limits{.InitialMaxData = 1000, .MaxBidiStreamNum = 7, .ActiveConnectionIDLimit = 2};
    Bytes ticket = limits.MarshalForSessionTicket();
    auto read = TransportParameters::UnmarshalFromSessionTicket(ticket);
    ASSERT_TRUE(read) << read.error().text();
    EXPECT_EQ(read->String(), limits.String());
    // The first byte tells the version of the ticket's format. A ticket in an unknown one must be
    // refused as a whole, since its remaining bytes could mean something else.
    ticket[0] = 2;
    EXPECT_EQ(TransportParameters::UnmarshalFromSessionTicket(ticket).error().text(),
              "unknown transport parameter marshaling version: 2");
}
