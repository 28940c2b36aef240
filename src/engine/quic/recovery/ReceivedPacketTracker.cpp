/*
 * Turns arriving packet numbers into ACK frames and decides when such a frame is due. The base
 * tracker records new numbers in history_, counts their ECN marks and builds lastAck_ from the
 * ranges once an ack-eliciting packet has come in. The application-data tracker adds timing: an
 * ack-eliciting packet either queues an ACK at once or sets the alarm, and GetAckFrame clears
 * both. lastAck_ is kept afterwards as the record of what the peer was told, and the gap checks
 * compare against it.
 */
#include "engine/quic/recovery/ReceivedPacketTracker.h"

#include "coding/Text.h"

#include <utility>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {
constexpr int packetsBeforeAck = 2; // ack-eliciting ones, when nothing is missing
constexpr Duration maxAckDelay = defaultMaxAckDelay;
} // namespace

Result<> ReceivedPacketTracker::ReceivedPacket(PacketNumber number, ECN ecn, bool ackEliciting) {
    // The history has to accept the number before any counter moves, or a repeated packet would be
    // counted twice in the ECN totals.
    if (!history_.ReceivedPacket(number)) {
        return fail(
            fmt::format("receivedPacketTracker BUG: ReceivedPacket called for old / duplicate packet {}", number));
    }
    if (ecn == ECN::ECT0) ++ect0_;
    if (ecn == ECN::ECT1) ++ect1_;
    if (ecn == ECN::CE) ++ecnce_;
    if (ackEliciting) hasNewAck_ = true;
    return {};
}

const AckFrame* ReceivedPacketTracker::GetAckFrame() {
    // All new packets may be ignored by now, when the peer numbers its packets out of order.
    if (!std::exchange(hasNewAck_, false) || history_.Ranges().empty()) return nullptr;
    if (!lastAck_) lastAck_.emplace();
    lastAck_->DelayTime = {};
    lastAck_->ECT0 = ect0_;
    lastAck_->ECT1 = ect1_;
    lastAck_->ECNCE = ecnce_;
    lastAck_->AckRanges.clear();
    const auto& ranges = history_.Ranges();
    // The history ascends but the frame starts with the largest range: 1-3 and 7-9 are written as
    // 7-9, 1-3.
    for (auto range = ranges.rbegin(); range != ranges.rend(); ++range) {
        lastAck_->AckRanges.push_back({range->Start, range->End});
    }
    return &*lastAck_;
}

Result<> AppDataReceivedPacketTracker::ReceivedPacket(PacketNumber number, ECN ecn, Time rcvTime, bool ackEliciting) {
    if (auto recorded = ReceivedPacketTracker::ReceivedPacket(number, ecn, ackEliciting); !recorded) return recorded;
    // With >= and a start value of 0, packet 0 sets the receive time too. Stragglers leave it
    // alone, because the ACK delay is measured from the largest number.
    if (number >= largestObserved_) {
        largestObserved_ = number;
        largestObservedRcvdTime_ = rcvTime;
    }
    if (!ackEliciting) return {};

    // Counted before shouldQueueAck looks, so the second ack-eliciting packet already sees 2 and
    // queues the ACK.
    ++ackElicitingPacketsReceivedSinceLastAck_;
    if (!ackQueued_ && shouldQueueAck(number, ecn)) {
        ackQueued_ = true;
        ackAlarm_ = noTime;
    }
    if (!ackQueued_) {
        ackAlarm_ = rcvTime + maxAckDelay;
        if (logger_.Debug())
            logger_.Debugf("\tSetting ACK timer to max ack delay: {}", coding::durationText(maxAckDelay));
    }
    return {};
}

/// Did the last ACK report this number as a gap?
bool AppDataReceivedPacketTracker::wasMissing(PacketNumber number) const {
    return lastAck_ && number >= ignoreBelow_ && number < lastAck_->LargestAcked() && !lastAck_->AcksPacket(number);
}

/// Is there a gap that the last ACK could not report yet? The newest packet must be above it.
bool AppDataReceivedPacketTracker::hasNewMissingPackets() const {
    if (!lastAck_ || largestObserved_ < 1) return false;
    // If the last ACK went up to 5 and 8 is now the newest, 7 is found and lies above 5: a new
    // gap. A gap at 3 was already visible in that ACK.
    PacketNumber missing = history_.HighestMissingUpTo(largestObserved_ - 1);
    return missing != noPacketNumber && missing >= lastAck_->LargestAcked();
}

bool AppDataReceivedPacketTracker::shouldQueueAck(PacketNumber number, ECN ecn) const {
    if (wasMissing(number)) {
        logger_.Debugf("\tQueueing ACK because packet {} was missing before.", number);
        return true;
    }
    if (ackElicitingPacketsReceivedSinceLastAck_ >= packetsBeforeAck) {
        logger_.Debugf("\tQueueing ACK because packet {} packets were received after the last ACK (using initial "
                       "threshold: {}).",
                       ackElicitingPacketsReceivedSinceLastAck_, packetsBeforeAck);
        return true;
    }
    if (hasNewMissingPackets()) {
        logger_.Debugf("\tQueuing ACK because there's a new missing packet to report.");
        return true;
    }
    if (ecn == ECN::CE) {
        logger_.Debugf("\tQueuing ACK because the packet was ECN-CE marked.");
        return true;
    }
    return false;
}

void AppDataReceivedPacketTracker::IgnoreBelow(PacketNumber number) {
    // The limit only moves forward. wasMissing reads it, so that forgotten numbers don't look like
    // gaps.
    if (number <= ignoreBelow_) return;
    ignoreBelow_ = number;
    history_.DeleteBelow(number);
    logger_.Debugf("\tIgnoring all packets below {}.", number);
}

const AckFrame* AppDataReceivedPacketTracker::GetAckFrame(Time now, bool onlyIfQueued) {
    if (onlyIfQueued && !ackQueued_) {
        if (!isSet(ackAlarm_) || ackAlarm_ > now) return nullptr;
        logger_.Debugf("Sending ACK because the ACK timer expired.");
    }
    // An ACK that goes out early ends the waiting as well, so the alarm and the packet count start
    // over.
    ackQueued_ = false;
    ackAlarm_ = noTime;
    ackElicitingPacketsReceivedSinceLastAck_ = 0;
    if (!ReceivedPacketTracker::GetAckFrame()) return nullptr;
    lastAck_->DelayTime = std::max<Duration>(now - largestObservedRcvdTime_, 0ns);
    return &*lastAck_;
}

} // namespace engine::quic
