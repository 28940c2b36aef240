/*
 * Runs a small state machine on sent, acknowledged and lost packets. The first call of Mode starts
 * a test with ECT(0) marks; the tenth marked packet ends it, and later ones go unmarked until the
 * outcome is known. An acknowledgement that reports an unchanged mark makes the path capable.
 * Counts that don't fit, or a test whose marks were all lost or turned into CE, make it fail, and
 * Failed is never left.
 */
#include "engine/quic/recovery/ECNTracker.h"

#include <algorithm>

namespace engine::quic {

namespace {
constexpr std::int64_t numTestingPackets = 10;
}

void ECNTracker::setState(State state) {
    state_ = state;
    if (!recorder_) return;
    // In the order of State, whose value is the index: a new state needs its name at the same
    // place.
    constexpr std::array<std::string_view, 5> names{"", "testing", "unknown", "capable", "failed"};
    recorder_->RecordEvent(trace::ECNStateUpdated{names[static_cast<std::size_t>(state)]});
}

// The range is open while the test runs and closed by its last packet. Numbers inside it count as
// marked, so packets sent meanwhile must carry the mark that Mode gave.
bool ECNTracker::isTestingPacket(PacketNumber number) const {
    return firstTestingPacket_ != noPacketNumber && number >= firstTestingPacket_ &&
           (lastTestingPacket_ == noPacketNumber || number <= lastTestingPacket_);
}

bool ECNTracker::sentWithECT0(PacketNumber number) const {
    return isTestingPacket(number) || (firstCapablePacket_ != noPacketNumber && number >= firstCapablePacket_);
}

ECN ECNTracker::Mode() {
    switch (state_) {
    case State::Initial: setState(State::Testing); [[fallthrough]];
    case State::Testing:
    case State::Capable: return ECN::ECT0;
    case State::Unknown:
    case State::Failed: break;
    }
    return ECN::NotECT;
}

void ECNTracker::SentPacket(PacketNumber number, ECN ecn) {
    switch (ecn) {
    case ECN::NotECT: return;
    case ECN::Unsupported:
        if (state_ != State::Failed) bug("didn't expect ECN to be unsupported");
        return;
    case ECN::ECT0: ++numSentECT0_; break;
    case ECN::ECT1: ++numSentECT1_; break;
    case ECN::CE: bug("sent packet with unexpected ECN marking: " + String(ecn));
    }

    if (state_ == State::Capable && firstCapablePacket_ == noPacketNumber) firstCapablePacket_ = number;
    if (state_ != State::Testing) return;
    ++numSentTesting_;
    if (firstTestingPacket_ == noPacketNumber) firstTestingPacket_ = number;
    if (numSentECT0_ + numSentECT1_ >= numTestingPackets) {
        setState(State::Unknown);
        lastTestingPacket_ = number;
    }
}

void ECNTracker::LostPacket(PacketNumber number) {
    if ((state_ != State::Testing && state_ != State::Unknown) || !isTestingPacket(number)) return;
    ++numLostTesting_;
    // While the test still runs, losses are only counted, as marks yet to be sent may arrive.
    if (state_ != State::Unknown) return;
    if (numLostTesting_ >= numSentTesting_) {
        fail("Disabling ECN. All testing packets were lost.");
    } else {
        failIfMangled();
    }
}

void ECNTracker::failIfMangled() {
    // Of 10 marked packets, 6 lost and 4 with CE make 10 and fail; with 3 CE the sum is 9 and the
    // question stays open.
    if (numAckedECNCE_ + numLostTesting_ >= numSentECT0_ + numSentECT1_) setState(State::Failed);
}

bool ECNTracker::fail(const char* message) {
    logger_.Debugf("{}", message);
    setState(State::Failed);
    return false;
}

bool ECNTracker::HandleNewlyAcked(std::span<const NumberedPacket> packets, std::int64_t ect0, std::int64_t ect1,
                                  std::int64_t ecnce) {
    if (state_ == State::Failed) return false;
    if (ect0 > numSentECT0_ || ect1 > numSentECT1_) {
        return fail("Disabling ECN. Received more ECT(0) / ECT(1) acknowledgements than packets sent.");
    }

    auto ackedECT0 = std::count_if(packets.begin(), packets.end(), [&](auto& p) { return sentWithECT0(p.Number); });
    if (ackedECT0 > 0 && ect0 == 0 && ect1 == 0 && ecnce == 0) {
        return fail("Disabling ECN. ECN-marked packet acknowledged, but no ECN counts on ACK frame.");
    }

    // The peer's counts are running totals, so the difference is what this frame adds. An older
    // frame handed in late would look like a decrease and end ECN.
    std::int64_t newECT0 = ect0 - numAckedECT0_;
    std::int64_t newECT1 = ect1 - numAckedECT1_;
    std::int64_t newECNCE = ecnce - numAckedECNCE_;
    if (newECT0 < 0 || newECT1 < 0 || newECNCE < 0) {
        return fail("Disabling ECN. ECN counts decreased unexpectedly.");
    }
    // With 5 marked packets newly acknowledged, 3 more ECT(0) and 1 more CE make only 4, so a mark
    // was erased. CE is included because routers turn ECT(0) into it.
    if (newECT0 + newECNCE < ackedECT0) {
        return fail("Disabling ECN. Received less ECT(0) + ECN-CE than packets sent with ECT(0).");
    }
    numAckedECT0_ = ect0;
    numAckedECT1_ = ect1;
    numAckedECNCE_ = ecnce;

    // Comes after the totals are stored, as failIfMangled reads numAckedECNCE_.
    if (state_ == State::Unknown) {
        failIfMangled();
        if (state_ == State::Failed) return false;
    }
    if ((state_ == State::Testing || state_ == State::Unknown) && (newECT0 > 0 || newECT1 > 0) &&
        std::any_of(packets.begin(), packets.end(), [&](auto& p) { return isTestingPacket(p.Number); })) {
        logger_.Debugf("ECN capability confirmed.");
        setState(State::Capable);
    }
    // The frame that proves the path capable can already report congestion. CE marks from earlier
    // frames are in the stored totals and aren't reported afterwards.
    return state_ == State::Capable && newECNCE > 0;
}

} // namespace engine::quic
