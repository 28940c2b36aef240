/*
 * Lets a server babble random frames at a client after a regular handshake and checks that no
 * round ends in INTERNAL_ERROR. Babbler draws each choice from a generator seeded with the round's
 * number, so a failing round, named by SCOPED_TRACE, can be repeated. Meanwhile the client opens,
 * writes and cancels streams, so that the frames meet live state.
 */
#include "Link.h"

#include <random>

using namespace engine::quic;

namespace {

/// A server that knows the protocol's words and none of its rules.
class Babbler {
public:
    explicit Babbler(unsigned seed) : random_(seed) {}

    std::uint64_t below(std::uint64_t limit) { return random_() % limit; }

    // One to four frames, each a type byte and one to six varints, whatever fields that type
    // really has. Frames may thus be cut short or run into each other.
    Bytes payload() {
        constexpr std::array<std::uint8_t, 26> types{0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x08, 0x0a, 0x0c,
                                                     0x0e, 0x0f, 0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16,
                                                     0x17, 0x18, 0x19, 0x1a, 0x1b, 0x1e, 0x0b, 0x09};
        Bytes bytes;
        for (std::uint64_t frames = 1 + below(4); frames > 0; --frames) {
            bytes.push_back(types[below(types.size())]);
            for (std::uint64_t fields = 1 + below(6); fields > 0; --fields) quicvarint::Append(bytes, number());
        }
        return bytes;
    }

private:
    std::uint64_t number() {
        // Seven draws of ten stay below 12, so that stream IDs and offsets often hit something
        // that exists; the rest try large values and the limit itself.
        switch (below(10)) {
        case 0: return below(quicvarint::Max);
        case 1: return quicvarint::Max;
        case 2: return below(100'000);
        default: return below(12);
        }
    }
    std::mt19937_64 random_;
};

} // namespace

TEST(HostileServerTest, NothingItSaysBreaksAnInvariant) {
    // More rounds when asked for: a search, not a check.
    const char* asked = std::getenv("HOSTILE_ROUNDS");
    const unsigned rounds = asked ? unsigned(std::atoi(asked)) : 150;
    std::map<std::string, int> ends;
    for (unsigned round = 0; round < rounds; ++round) {
        SCOPED_TRACE(round);
        Babbler babbler(round);
        Link link;
        link.connect();
        for (int i = 0; i < 60 && !link.client->Error(); ++i) {
            StreamsMap& streams = link.client->Streams();
            if (auto stream = streams.OpenStream(StreamType::Bidi); stream && babbler.below(2)) {
                EXPECT_TRUE((*stream)->send->Write(Bytes(babbler.below(3000))));
                if (babbler.below(2)) (*stream)->receive->CancelRead(1);
                if (babbler.below(2)) (*stream)->send->CancelWrite(2);
            }
            while (auto stream = streams.AcceptStream(StreamType::Uni)) stream->receive->CancelRead(3);
            link.toClient(link.server.packetOf(EncryptionLevel::OneRTT, babbler.payload(), {}));
            if (babbler.below(3) == 0) link.sleepUntilDeadline();
            // With flush() the server never reads the datagrams, which to the client looks like
            // loss.
            if (babbler.below(2))
                link.exchange();
            else
                link.flush();
        }
        if (!link.client->Error()) continue;
        // Counts by the first word of the text: "PROTOCOL_VIOLATION (local): ..." goes under
        // "PROTOCOL_VIOLATION".
        ++ends[link.error().substr(0, link.error().find(' '))];
        (void)link.client->finish();
    }
    EXPECT_EQ(ends["INTERNAL_ERROR"], 0);
    EXPECT_GE(ends.size(), 5u) << "many kinds of violations";
}
