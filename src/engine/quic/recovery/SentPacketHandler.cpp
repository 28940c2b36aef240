/*
 * Keeps account of sent packets until they are acknowledged, declared lost or dropped, and says
 * what may be sent next. PopPacketNumber hands out a number, SentPacket files the packet in the
 * space of its encryption level, and an ACK, a loss or a probe takes it out again and tells the
 * handlers of its frames. bytesInFlight_, ptoCount_ and numProbesToSend_ are shared by all spaces
 * and steer SendMode and the timer. The deadlines of the spaces merge into one alarm in
 * setLossDetectionTimer, and OnLossDetectionTimeout does the work when it fires.
 */
#include "engine/quic/recovery/SentPacketHandler.h"

#include "coding/Text.h"

#include <algorithm>
#include <cmath>

namespace engine::quic {

using coding::durationText;
using namespace std::chrono_literals;

namespace {

// A packet is lost once the largest acknowledged one is this far ahead of it, as the history
// counts the difference.
constexpr PacketNumber packetThreshold = 3;
// Multiplies the larger of the latest and the smoothed RTT: at 80 ms, a packet older than the
// largest acknowledged one is lost 90 ms after it was sent.
constexpr double timeThreshold = 9.0 / 8;
// Lower bound of the loss delay, so that a tiny RTT doesn't turn slight reordering into loss.
constexpr Duration timerGranularity = 1ms;
constexpr Duration maxPTO = 60s;
constexpr Duration pathProbeLossTimeout = 1s;
constexpr Duration minRTTAfterRetry = 5ms;
constexpr ByteCount amplificationFactor = 3;
// From here on SendMode allows nothing, not even ACKs or probes. The lower limit below still lets
// both through.
constexpr std::size_t maxTrackedSentPackets = 25'000;
constexpr std::size_t maxOutstandingSentPackets = 20'000;

bool isAppData(EncryptionLevel level) { return level == EncryptionLevel::ZeroRTT || level == EncryptionLevel::OneRTT; }

std::string timeText(Time time) { return durationText(time.time_since_epoch()); }

} // namespace

std::string String(SendMode mode) {
    switch (mode) {
    case SendMode::None: return "none";
    case SendMode::Ack: return "ack";
    case SendMode::PTOInitial: return "pto (Initial)";
    case SendMode::PTOHandshake: return "pto (Handshake)";
    case SendMode::PTOAppData: return "pto (Application Data)";
    case SendMode::PacingLimited: return "pacing limited";
    case SendMode::Any: return "any";
    }
    return fmt::format("invalid send mode: {}", static_cast<int>(mode));
}

// Each side starts with one of the two validation flags set: a server needn't wait for the client
// to validate it, and a client isn't bound by the amplification limit. Only application data skips
// packet numbers; the other two spaces count without gaps.
SentPacketHandler::SentPacketHandler(const Settings& settings, RTTStats& rttStats, ConnectionStats& connStats,
                                     std::function<void(PacketNumber)> ignorePacketsBelow, Logger logger)
    : initialPackets_(PacketNumberGenerator::sequential(settings.InitialPacketNumber)),
      handshakePackets_(PacketNumberGenerator::sequential(0)), appDataPackets_(PacketNumberGenerator::skipping(0)),
      peerCompletedAddressValidation_(settings.Perspective == Perspective::Server),
      peerAddressValidated_(settings.ClientAddressValidated || settings.Perspective == Perspective::Client),
      perspective_(settings.Perspective), rttStats_(rttStats), connStats_(connStats),
      ignorePacketsBelow_(std::move(ignorePacketsBelow)), logger_(std::move(logger)), recorder_(settings.Recorder) {
    // The parameter `logger` has been moved from by now, so the member is passed on.
    if (settings.EnableECN) ecnTracker_.emplace(logger_, recorder_);
    newCongestionController(settings.InitialMaxDatagramSize);
}

// Replaces the controller as a whole, so a new path starts without the window that was learned on
// the old one.
void SentPacketHandler::newCongestionController(ByteCount initialMaxDatagramSize) {
    congestion_ = std::make_unique<CubicSender>(rttStats_, connStats_, CubicSender::Growth::NewReno,
                                                initialMaxDatagramSize, recorder_);
}

// Null means that the keys of this level were dropped, and callers must check for it. 0-RTT and
// 1-RTT share one space, which is never reset to empty here; that is why appDataPackets_ is used
// elsewhere without a check.
const SentPacketHandler::PacketNumberSpace* SentPacketHandler::spaceOf(EncryptionLevel level) const {
    auto pointer = [](auto& space) { return space ? &*space : nullptr; };
    switch (level) {
    case EncryptionLevel::Initial: return pointer(initialPackets_);
    case EncryptionLevel::Handshake: return pointer(handshakePackets_);
    case EncryptionLevel::ZeroRTT:
    case EncryptionLevel::OneRTT: return pointer(appDataPackets_);
    }
    bug("invalid packet number space");
}

// Casting const away is allowed because this overload is only reached through a non-const object.
SentPacketHandler::PacketNumberSpace* SentPacketHandler::spaceOf(EncryptionLevel level) {
    return const_cast<PacketNumberSpace*>(std::as_const(*this).spaceOf(level));
}

bool SentPacketHandler::hasOutstandingPackets(const std::optional<PacketNumberSpace>& space) {
    return space && space->history.HasOutstandingPackets();
}

// MARK: packet numbers

SentPacketHandler::Peeked SentPacketHandler::PeekPacketNumber(EncryptionLevel level) const {
    const PacketNumberSpace* space = spaceOf(level);
    if (!space) bug("packet number for dropped keys");
    PacketNumber number = space->pns.Peek();
    // Twice the distance must fit, and one byte is never enough for long.
    PacketNumber distance = number - space->largestAcked;
    // A distance of 32767 doubles to 65534 and fits two bytes; 32768 would need 65536 and takes
    // three. Above 8388607 it takes four.
    return {number, static_cast<PacketNumberLen>(distance <= 0x7fff ? 2 : distance <= 0x7fffff ? 3 : 4)};
}

// Unlike PeekPacketNumber this uses the number up. When the generator jumps, say from 16 to 18, 17
// is noted as skipped, and an ACK that names 17 later exposes a peer that acknowledges what it
// never received.
PacketNumber SentPacketHandler::PopPacketNumber(EncryptionLevel level) {
    PacketNumberSpace* space = spaceOf(level);
    if (!space) bug("packet number for dropped keys");
    auto [skippedOne, number] = space->pns.Pop();
    if (skippedOne) {
        space->history.SkippedPacket(number - 1);
        logger_.Debugf("Skipping packet number {}", number - 1);
    }
    return number;
}

// MARK: sending

void SentPacketHandler::SentPacket(PacketNumber number, ECN ecn, Packet packet) {
    // Counted before the branch for path probes, because the amplification limit covers every byte
    // sent.
    bytesSent_ += packet.Length;
    connStats_.BytesSent += static_cast<std::uint64_t>(packet.Length);
    ++connStats_.PacketsSent;

    PacketNumberSpace* space = spaceOf(packet.EncryptionLevel);
    if (!space) bug("sent a packet with dropped keys");
    space->largestSent = number;
    // Copied now, since the packet is moved into the history before the timer is set.
    Time now = packet.SendTime;

    // Path probes stay out of the bytes in flight and the congestion controller doesn't hear of
    // them. They have their own list and a fixed timeout of one second.
    if (packet.IsPathProbePacket) {
        space->history.SentPathProbePacket(number, std::move(packet));
        setLossDetectionTimer(now);
        return;
    }

    bool isAckEliciting = packet.IsAckEliciting();
    if (isAckEliciting) {
        space->lastAckElicitingPacketTime = now;
        bytesInFlight_ += packet.Length;
        // Has to be set before the packet moves into the history: removeFromBytesInFlight relies
        // on it to subtract just what was added here.
        packet.includedInBytesInFlight = true;
        // Each ack-eliciting packet uses up one probe, whatever its level. At zero, SendMode goes
        // back to the congestion window and the pacer.
        if (numProbesToSend_ > 0) --numProbesToSend_;
    }
    congestion_->OnPacketSent(now, number, packet.Length, isAckEliciting);
    if (ecnTracker_ && packet.EncryptionLevel == EncryptionLevel::OneRTT) ecnTracker_->SentPacket(number, ecn);

    space->history.SentPacket(number, std::move(packet));
    // While a client waits for the server to validate its address, the timer must run even with
    // nothing outstanding, so packets that aren't ack-eliciting set it as well.
    if (isAckEliciting || !peerCompletedAddressValidation_) setLossDetectionTimer(now);
    recordMetrics();
}

// Only short-header packets take part in ECN. With ECN enabled, the others are reported as NotECT,
// which differs from Unsupported, the answer when there is no tracker.
ECN SentPacketHandler::ECNMode(bool isShortHeaderPacket) {
    if (!ecnTracker_) return ECN::Unsupported;
    return isShortHeaderPacket ? ecnTracker_->Mode() : ECN::NotECT;
}

// With 1200 bytes received, sending stops once 3600 are out. The check comes before a packet and
// not after it, so the last one may go over the limit. With nothing received, 0 >= 0 already
// blocks.
bool SentPacketHandler::isAmplificationLimited() const {
    return !peerAddressValidated_ && bytesSent_ >= amplificationFactor * bytesReceived_;
}

// The order of the checks is the order of their force: amplification and the hard tracking limit
// stop everything, probes come next and pass the congestion window, then the window and the softer
// limit leave only ACKs, and pacing is asked last.
SendMode SentPacketHandler::SendMode(Time now) const {
    if (isAmplificationLimited()) {
        logger_.Debugf("Amplification window limited. Received {} bytes, already sent out {} bytes", bytesReceived_,
                       bytesSent_);
        return quic::SendMode::None;
    }
    std::size_t tracked = appDataPackets_->history.NumTracked();
    if (initialPackets_) tracked += initialPackets_->history.NumTracked();
    if (handshakePackets_) tracked += handshakePackets_->history.NumTracked();
    if (tracked >= maxTrackedSentPackets) {
        logger_.Debugf("Limited by the number of tracked packets: tracking {} packets, maximum {}", tracked,
                       maxTrackedSentPackets);
        return quic::SendMode::None;
    }
    // A probe must get out even when the window is full, since the lost packets that fill it may
    // be the reason for the timeout.
    if (numProbesToSend_ > 0) return ptoMode_;
    if (!congestion_->CanSend(bytesInFlight_)) {
        logger_.Debugf("Congestion limited: bytes in flight {}, window {}", bytesInFlight_,
                       congestion_->GetCongestionWindow());
        return quic::SendMode::Ack;
    }
    // Between 20000 and 24999 tracked packets only ACKs and probes go out; new data waits until
    // the history shrinks.
    if (tracked >= maxOutstandingSentPackets) {
        logger_.Debugf("Max outstanding limited: tracking {} packets, maximum: {}", tracked, maxOutstandingSentPackets);
        return quic::SendMode::Ack;
    }
    return congestion_->HasPacingBudget(now) ? quic::SendMode::Any : quic::SendMode::PacingLimited;
}

// Takes the oldest outstanding packet out of the history and hands its frames to their handlers as
// lost, so that the probe can carry them. False means there was nothing to repeat, and the caller
// has to find other content. An ACK for the old number finds no packet afterwards.
bool SentPacketHandler::QueueProbePacket(EncryptionLevel level) {
    PacketNumberSpace* space = spaceOf(level);
    if (!space) return false;
    PacketNumber number = space->history.FirstOutstanding();
    if (number == noPacketNumber) return false;
    // No sign of congestion yet: the controller hears nothing.
    std::optional<Packet> packet = space->history.Remove(number);
    removeFromBytesInFlight(*packet);
    queueFramesForRetransmission(*packet);
    return true;
}

// MARK: receiving

void SentPacketHandler::ReceivedBytes(ByteCount count, Time now) {
    connStats_.BytesReceived += static_cast<std::uint64_t>(count);
    // Read before the bytes are added, to notice the moment the limit is lifted. nextAlarm gives
    // no alarm while limited, so without this call the timer would stay off.
    bool wasLimited = isAmplificationLimited();
    bytesReceived_ += count;
    if (wasLimited && !isAmplificationLimited()) setLossDetectionTimer(now);
}

void SentPacketHandler::ReceivedPacket(EncryptionLevel level, Time now) {
    ++connStats_.PacketsReceived;
    if (perspective_ == Perspective::Server && level == EncryptionLevel::Handshake && !peerAddressValidated_) {
        peerAddressValidated_ = true; // only who received our packets can have these keys
        setLossDetectionTimer(now);
    }
}

// Handles one ACK from start to end; true when it newly acknowledged a 1-RTT packet. The steps
// depend on each other: packets are removed first, the RTT sample precedes loss detection, which
// uses it, and largestAcked is raised in between. An ACK for dropped keys is ignored without an
// error.
Result<bool> SentPacketHandler::ReceivedAck(const AckFrame& ack, EncryptionLevel level, Time rcvTime) {
    PacketNumberSpace* space = spaceOf(level);
    if (!space) return false;
    PacketNumber largestAcked = ack.LargestAcked();
    // Checked before anything changes, as a peer can't have received a number that was never sent.
    if (largestAcked > space->largestSent) {
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, "received ACK for an unsent packet"));
    }
    if (!peerCompletedAddressValidation_ && (level == EncryptionLevel::Handshake || level == EncryptionLevel::OneRTT)) {
        peerCompletedAddressValidation_ = true;
        logger_.Debugf("Peer doesn't await address validation any longer.");
        setLossDetectionTimer(rcvTime);
    }

    // Taken before any packet leaves, so that the controller sees the same load for every packet
    // of this ACK.
    ByteCount priorInFlight = bytesInFlight_;
    Result<bool> hasAckEliciting = detectAndRemoveAckedPackets(*space, ack, level);
    if (!hasAckEliciting) return hasAckEliciting;
    // An ACK without news ends here and leaves the probe back-off as it is. It also guarantees
    // sampleRTT a last element to read.
    if (ackedPackets_.empty()) return false;
    sampleRTT(ack, level, rcvTime, *hasAckEliciting);

    // Counts of an ACK that arrives late are older than those already seen.
    if (ecnTracker_ && level == EncryptionLevel::OneRTT && largestAcked > space->largestAcked) {
        if (ecnTracker_->HandleNewlyAcked(ackedPackets_, static_cast<std::int64_t>(ack.ECT0),
                                          static_cast<std::int64_t>(ack.ECT1), static_cast<std::int64_t>(ack.ECNCE))) {
            // Zero lost bytes: the network marked packets as congested but delivered them.
            congestion_->OnCongestionEvent(largestAcked, 0);
        }
    }

    // ACKs can overtake each other, so an older one must not lower the value.
    space->largestAcked = std::max(space->largestAcked, largestAcked);
    detectLostPackets(level, rcvTime);
    if (level == EncryptionLevel::OneRTT) detectLostPathProbes(rcvTime);

    // Judged by the packet's own level and not that of the ACK, because a 1-RTT ACK may cover only
    // 0-RTT packets.
    bool acked1RTTPacket = false;
    for (const NumberedPacket& acked : ackedPackets_) {
        if (acked.Packet.EncryptionLevel == EncryptionLevel::OneRTT) acked1RTTPacket = true;
        // Packets that weren't ack-eliciting and path probes never counted as in flight, so the
        // controller gets no credit for them.
        if (!acked.Packet.includedInBytesInFlight) continue;
        congestion_->OnPacketAcked(acked.Number, acked.Packet.Length, priorInFlight, rcvTime);
        removeFromBytesInFlight(acked.Packet);
    }
    ackedPackets_.clear();

    // largestAcked was raised above, so equality means that no ACK with a higher number came
    // before this one.
    if (level == EncryptionLevel::OneRTT && largestAcked == space->largestAcked) detectSpuriousLosses(ack, rcvTime);

    // Before that, an ACK doesn't prove that the peer can answer: keep backing off.
    if (peerCompletedAddressValidation_) setPTOCount(0);
    // The peer is answering, so probes that haven't been sent yet are no longer needed.
    numProbesToSend_ = 0;
    setLossDetectionTimer(rcvTime);
    recordMetrics();
    return acked1RTTPacket;
}

/// Moves the acknowledged packets to `ackedPackets_`, in the order of their numbers; true when one of them was
/// ack-eliciting.
Result<bool> SentPacketHandler::detectAndRemoveAckedPackets(PacketNumberSpace& space, const AckFrame& ack,
                                                            EncryptionLevel level) {
    ackedPackets_.clear();
    if (level == EncryptionLevel::OneRTT) {
        // Tested before any packet is removed, so a rejected ACK leaves the history untouched. The
        // other spaces number their packets without gaps and have nothing to check.
        for (PacketNumber skipped : space.history.SkippedPackets()) {
            if (!ack.AcksPacket(skipped)) continue;
            return fail(transportError(
                TransportErrorCode::PROTOCOL_VIOLATION,
                fmt::format("received an ACK for skipped packet number: {} ({})", skipped, String(level))));
        }
    }

    // Only what the history holds is walked, whatever numbers the peer names.
    for (auto range = ack.AckRanges.rbegin(); range != ack.AckRanges.rend(); ++range) {
        // Read again for each range, since the removals of the previous one may have moved the
        // start. With 5 to 9 in the history, a range from 0 to 1000000 costs five steps.
        PacketNumber first = space.history.FirstPacketNumber();
        if (first == noPacketNumber) break;
        PacketNumber last = std::min(range->Largest, space.history.HighestPacketNumber());
        for (PacketNumber number = std::max(range->Smallest, first); number <= last; ++number) {
            // A number that was acknowledged, lost or skipped earlier yields nothing here, which
            // makes repeated ranges harmless.
            if (auto packet = space.history.Remove(number)) ackedPackets_.push_back({number, std::move(*packet)});
        }
    }
    for (auto& probe : space.history.TakePathProbes([&](auto& probe) { return ack.AcksPacket(probe.Number); })) {
        // Path probes come from a separate list and are sorted in by number, because sampleRTT
        // takes the last element for the largest.
        auto place = std::upper_bound(ackedPackets_.begin(), ackedPackets_.end(), probe.Number,
                                      [](PacketNumber number, auto& acked) { return number < acked.Number; });
        ackedPackets_.insert(place, std::move(probe));
    }

    bool hasAckEliciting = false;
    for (NumberedPacket& acked : ackedPackets_) {
        if (acked.Packet.IsAckEliciting()) hasAckEliciting = true;
        // The peer has now seen the ACK that this packet carried. If it reported up to 41,
        // received packets below 42 needn't be reported again.
        if (acked.Packet.LargestAcked != noPacketNumber && level == EncryptionLevel::OneRTT) {
            ignorePacketsBelow_(acked.Packet.LargestAcked + 1);
        }
        for (SentFrame& sent : acked.Packet.Frames) {
            if (sent.handler) sent.handler->OnAcked(sent.frame);
        }
    }
    return hasAckEliciting;
}

// Takes a sample only if the largest number of the ACK is newly acknowledged, since the reported
// delay belongs to that packet. At least one acknowledged packet must have been ack-eliciting, as
// the peer may hold back an ACK for the others indefinitely.
void SentPacketHandler::sampleRTT(const AckFrame& ack, EncryptionLevel level, Time rcvTime, bool hasAckEliciting) {
    const NumberedPacket& largest = ackedPackets_.back();
    if (largest.Number != ack.LargestAcked() || largest.Packet.IsPathProbePacket || !hasAckEliciting) return;

    // An ACK that was overtaken by a later one would measure the network's reordering.
    Time sendTime = largest.Packet.SendTime;
    if (!isSet(largestAckedTime_) || largestAckedTime_ <= sendTime) {
        // Before 1-RTT the peer has no reason to wait, and its maximum isn't authenticated yet.
        Duration ackDelay = level == EncryptionLevel::OneRTT ? std::min(ack.DelayTime, rttStats_.MaxAckDelay()) : 0ns;
        rttStats_.UpdateRTT(rcvTime - sendTime, ackDelay);
        logUpdatedRTT();
        largestAckedTime_ = sendTime;
    }
    // Also reached when the ACK was too old for a sample; the controller then judges by the RTT it
    // already has.
    congestion_->MaybeExitSlowStart();
}

void SentPacketHandler::logUpdatedRTT() const {
    // Spares the work of turning durations into text when nobody reads it.
    if (!logger_.Debug()) return;
    logger_.Debugf("\tupdated RTT: {} (σ: {})", durationText(rttStats_.SmoothedRTT()),
                   durationText(rttStats_.MeanDeviation()));
}

void SentPacketHandler::detectSpuriousLosses(const AckFrame& ack, Time rcvTime) {
    // After three probe timeouts nobody will hear of a packet any more.
    Time forgetBefore = rcvTime - 3 * rttStats_.PTO(false);
    // A number declared lost but acknowledged now was only late. This is reported to the recorder
    // alone and doesn't undo the reaction to the loss.
    for (const LostPacketTracker::LostPacket& lost : lostPackets_.Packets()) {
        if (!recorder_ || !ack.AcksPacket(lost.Number)) continue;
        record(trace::SpuriousLoss{EncryptionLevel::OneRTT, lost.Number,
                                   appDataPackets_->history.Difference(lost.Number, ack.LargestAcked()),
                                   rcvTime - lost.SendTime});
    }
    // Runs after the loop above, which still needs the entries, and also without a recorder, or
    // the list would keep old losses. With a PTO of 200 ms, entries sent more than 600 ms ago go.
    lostPackets_.DeleteIf([&](const LostPacketTracker::LostPacket& lost) {
        return ack.AcksPacket(lost.Number) || lost.SendTime < forgetBefore;
    });
}

// MARK: loss

void SentPacketHandler::detectLostPackets(EncryptionLevel level, Time now) {
    PacketNumberSpace* space = spaceOf(level);
    if (!space) return;
    // Recomputed on every call. If no packet is left waiting, it stays unset and the space no
    // longer asks for a loss alarm.
    space->lossTime = noTime;

    auto maxRTT = static_cast<double>(std::max(rttStats_.LatestRTT(), rttStats_.SmoothedRTT()).count());
    Duration lossDelay = std::max(Duration(static_cast<std::int64_t>(timeThreshold * maxRTT)), timerGranularity);
    Time lostSendTime = now - lossDelay;

    SentPacketHistory& history = space->history;
    PacketNumber first = history.FirstPacketNumber();
    if (first == noPacketNumber) return;
    // Nothing above largestAcked can be lost yet, as no later packet has been acknowledged.
    for (PacketNumber number = first; number <= space->largestAcked; ++number) {
        const Packet* sent = history.Find(number);
        if (!sent) continue;
        bool byTime = sent->SendTime <= lostSendTime;
        if (!byTime && history.Difference(number, space->largestAcked) < packetThreshold) {
            // The first packet that survives sets the time, and later ones don't overwrite it. If
            // it was sent at 100 ms and the delay is 90 ms, the alarm is due at 190 ms, when this
            // method looks again.
            if (!isSet(space->lossTime)) {
                space->lossTime = sent->SendTime + lossDelay;
                if (logger_.Debug() && sent->IsAckEliciting()) {
                    logger_.Debugf("\tsetting loss timer for packet {} ({}) to {} (in {})", number, String(level),
                                   timeText(space->lossTime), durationText(space->lossTime - now));
                }
            }
            continue;
        }

        // `sent` points into the history and must not be used after this.
        std::optional<Packet> packet = history.Remove(number);
        if (isAppData(level)) lostPackets_.Add(number, packet->SendTime);
        // Such a packet was never in flight and has no frames to repeat; taking it out of the
        // history is enough.
        if (!packet->IsAckEliciting()) continue;
        logger_.Debugf("\tlost packet {} ({} threshold)", number, byTime ? "time" : "reordering");
        record(trace::PacketLost{{.PacketType = tracedPacketType(packet->EncryptionLevel), .PacketNumber = number},
                                 byTime ? "time_threshold" : "reordering_threshold"});
        removeFromBytesInFlight(*packet);
        queueFramesForRetransmission(*packet);
        // A probe of the path's MTU is lost because of its size.
        if (!packet->IsPathMTUProbePacket) congestion_->OnCongestionEvent(number, packet->Length);
        if (ecnTracker_ && level == EncryptionLevel::OneRTT) ecnTracker_->LostPacket(number);
    }
}

// Probes were never in flight, so there are no bytes to subtract, and their loss is no congestion
// event. Only their frames go back to the handlers.
void SentPacketHandler::detectLostPathProbes(Time now) {
    auto isLost = [&](const NumberedPacket& probe) { return probe.Packet.SendTime <= now - pathProbeLossTimeout; };
    for (auto& probe : appDataPackets_->history.TakePathProbes(isLost)) queueFramesForRetransmission(probe.Packet);
}

// Moves the frames out, so it may be called only once for a packet. Callers pass packets that must
// have frames; those without ack-eliciting content are filtered out beforehand. A frame without a
// handler is not repeated.
void SentPacketHandler::queueFramesForRetransmission(Packet& packet) {
    if (packet.Frames.empty()) bug("no frames");
    for (SentFrame& sent : packet.Frames) {
        if (sent.handler) sent.handler->OnLost(std::move(sent.frame));
    }
}

// The flag isn't cleared here, so the packet must already have left the history or be about to, or
// its bytes would be subtracted twice.
void SentPacketHandler::removeFromBytesInFlight(const Packet& packet) {
    if (!packet.includedInBytesInFlight) return;
    bytesInFlight_ -= packet.Length;
    if (bytesInFlight_ < 0) bug("negative bytes_in_flight");
}

// MARK: the loss-detection timer

void SentPacketHandler::Deadline::offer(Time other, EncryptionLevel otherLevel) {
    // Unset times are ignored, and on a tie the first offer stays. As the levels are offered in
    // order, Initial wins over Handshake.
    if (!isSet(other) || (isSet(time) && time <= other)) return;
    time = other;
    level = otherLevel;
}

void SentPacketHandler::setLossDetectionTimer(Time now) { setAlarm(nextAlarm(now)); }

// The recorder hears of an alarm only when its time changes, and of a cancellation only when one
// was set. The timer is recomputed often, mostly with the same result.
void SentPacketHandler::setAlarm(const trace::LossTimerUpdated& alarm) {
    const trace::LossTimerUpdated old = std::exchange(alarm_, alarm);
    if (isSet(alarm_.Time)) {
        if (alarm_.Time != old.Time) record(alarm_);
    } else if (isSet(old.Time)) {
        logger_.Debugf("Canceling loss detection timer.");
        record(trace::LossTimerUpdated{.Type = "cancelled"});
    }
}

// Picks one alarm by rank and not just by time: a loss time comes before a probe timeout even if
// it is later. Only a path probe that is due no later than the candidate displaces it. An empty
// result turns the timer off.
trace::LossTimerUpdated SentPacketHandler::nextAlarm(Time now) const {
    const auto& pathProbes = appDataPackets_->history.PathProbes();
    bool hasOutstanding = hasOutstandingPackets(initialPackets_) || hasOutstandingPackets(handshakePackets_) ||
                          hasOutstandingPackets(appDataPackets_) || !pathProbes.empty();
    if (peerCompletedAddressValidation_ && !hasOutstanding) return {};
    if (isAmplificationLimited()) return {}; // nothing could be sent; received bytes set the timer again

    Time pathProbeTime =
        pathProbes.empty() ? platform::never : pathProbes.front().Packet.SendTime + pathProbeLossTimeout;
    if (auto [time, level] = getLossTimeAndSpace(); isSet(time) && time < pathProbeTime)
        return {"set", "ack", level, time};
    if (auto [time, level] = getPTOTimeAndSpace(now); isSet(time) && time < pathProbeTime)
        return {"set", "pto", level, time};
    if (pathProbes.empty()) return {};
    return {"set", "path_probe", EncryptionLevel::OneRTT, pathProbeTime};
}

// 0-RTT isn't listed because it shares the space, and so the loss time, of 1-RTT.
SentPacketHandler::Deadline SentPacketHandler::getLossTimeAndSpace() const {
    Deadline earliest;
    for (auto level : {EncryptionLevel::Initial, EncryptionLevel::Handshake, EncryptionLevel::OneRTT}) {
        if (auto* space = spaceOf(level)) earliest.offer(space->lossTime, level);
    }
    return earliest;
}

// Doubles the probe timeout with every expiry, up to 60 s. 300 ms becomes 2.4 s after three and
// 38.4 s after seven; after eight it would be 76.8 s and is capped.
Duration SentPacketHandler::getScaledPTO(bool includeMaxAckDelay) const {
    Duration pto = rttStats_.PTO(includeMaxAckDelay);
    // Compared before it is shifted, so that no number of timeouts overflows.
    if (ptoCount_ >= 63 || pto.count() > (maxPTO.count() >> ptoCount_)) return maxPTO;
    return pto * (std::int64_t{1} << ptoCount_);
}

SentPacketHandler::Deadline SentPacketHandler::getPTOTimeAndSpace(Time now) const {
    // Application data is probed only once the handshake is confirmed: before, the peer may not be able to
    // read it.
    if (!handshakeConfirmed_ && !hasOutstandingPackets(initialPackets_) && !hasOutstandingPackets(handshakePackets_)) {
        if (peerCompletedAddressValidation_) return {};
        // The server may wait for bytes before it may send more: a client must not fall silent.
        return {now + getScaledPTO(false), initialPackets_ ? EncryptionLevel::Initial : EncryptionLevel::Handshake};
    }

    Deadline earliest;
    for (auto level : {EncryptionLevel::Initial, EncryptionLevel::Handshake, EncryptionLevel::OneRTT}) {
        // The peer may delay its ACK only for application data, so only there is its maximum delay
        // added.
        bool appData = level == EncryptionLevel::OneRTT;
        const PacketNumberSpace* space = spaceOf(level);
        if (!space || !space->history.HasOutstandingPackets() || (appData && !handshakeConfirmed_)) continue;
        // Counted from the last ack-eliciting packet of the space, so each new one pushes the
        // timeout back.
        earliest.offer(space->lastAckElicitingPacketTime + getScaledPTO(appData), level);
    }
    return earliest;
}

Result<> SentPacketHandler::OnLossDetectionTimeout(Time now) {
    // Recorded first, because handling the timeout and setting the timer replace alarm_.
    if (isSet(alarm_.Time)) {
        record(trace::LossTimerUpdated{
            .Type = "expired", .TimerType = alarm_.TimerType, .EncryptionLevel = alarm_.EncryptionLevel});
    }
    Result<> result = handleLossDetectionTimeout(now);
    // Set again even when the handling failed or found nothing to do.
    setLossDetectionTimer(now);
    recordMetrics();
    return result;
}

Result<> SentPacketHandler::handleLossDetectionTimeout(Time now) {
    if (handshakeConfirmed_) detectLostPathProbes(now);

    // A pending loss time is settled first and ends the call: no probe is sent and the back-off
    // doesn't grow.
    if (Deadline loss = getLossTimeAndSpace(); isSet(loss.time)) {
        if (logger_.Debug()) {
            logger_.Debugf("Loss detection alarm fired in loss timer mode. Loss time: {}", timeText(loss.time));
        }
        detectLostPackets(loss.level, now);
        return {};
    }

    // A client with nothing in flight whose address may still be unvalidated: a single probe gives
    // the server bytes to answer with. The Initial level is used as long as its keys exist.
    if (bytesInFlight_ == 0 && !peerCompletedAddressValidation_) {
        setPTOCount(ptoCount_ + 1);
        ++numProbesToSend_;
        if (initialPackets_) {
            ptoMode_ = quic::SendMode::PTOInitial;
        } else if (handshakePackets_) {
            ptoMode_ = quic::SendMode::PTOHandshake;
        } else {
            return fail(
                "sentPacketHandler BUG: PTO fired, but bytes_in_flight is 0 and Initial and Handshake already dropped");
        }
        return {};
    }

    Deadline pto = getPTOTimeAndSpace(now);
    if (!isSet(pto.time)) return {};
    PacketNumberSpace* space = spaceOf(pto.level);
    if (!space->history.HasOutstandingPackets() && space->history.PathProbes().empty() &&
        !peerCompletedAddressValidation_) {
        return {};
    }
    setPTOCount(ptoCount_ + 1);
    // Two probes, so that the loss of one doesn't cost another timeout. SendMode returns ptoMode_
    // until they are used up.
    numProbesToSend_ += 2;
    logger_.Debugf("Loss detection alarm for {} fired in PTO mode. PTO count: {}", String(pto.level), ptoCount_);
    switch (pto.level) {
    case EncryptionLevel::Initial: ptoMode_ = quic::SendMode::PTOInitial; return {};
    case EncryptionLevel::Handshake: ptoMode_ = quic::SendMode::PTOHandshake; return {};
    case EncryptionLevel::OneRTT:
        // A gap in the numbers makes the peer acknowledge the probe at once.
        space->history.SkippedPacket(PopPacketNumber(EncryptionLevel::OneRTT));
        ptoMode_ = quic::SendMode::PTOAppData;
        return {};
    case EncryptionLevel::ZeroRTT: break;
    }
    return fail("PTO timer in unexpected encryption level: " + String(pto.level));
}

// Every change of the count passes through here, so the recorder sees each new value once and no
// repetitions.
void SentPacketHandler::setPTOCount(std::uint32_t count) {
    if (std::exchange(ptoCount_, count) != count) record(trace::PTOCountUpdated{count});
}

void SentPacketHandler::recordMetrics() {
    if (!recorder_) return;
    const trace::MetricsUpdated metrics{rttStats_.MinRTT(),
                                        rttStats_.SmoothedRTT(),
                                        rttStats_.LatestRTT(),
                                        rttStats_.MeanDeviation(),
                                        congestion_->GetCongestionWindow(),
                                        bytesInFlight_};
    // Compared as a whole with the last snapshot, so an event is written only when a value
    // differs.
    if (std::exchange(recordedMetrics_, metrics) != metrics) record(metrics);
}

// MARK: changes of the connection

void SentPacketHandler::DropPackets(EncryptionLevel level, Time now) {
    // After a level's keys are gone its packets can't be acknowledged any more. They leave the
    // bytes in flight without being reported as lost, so their frames are not repeated from here.
    switch (level) {
    case EncryptionLevel::Initial:
    case EncryptionLevel::Handshake: {
        auto& space = level == EncryptionLevel::Initial ? initialPackets_ : handshakePackets_;
        // Dropping a level twice does nothing, and the counters below keep their values.
        if (!space) return;
        // Giving up the Handshake keys means the handshake is confirmed. This allows probe
        // timeouts for application data and ends the wait for address validation, even if no
        // Handshake ACK ever came.
        if (level == EncryptionLevel::Handshake) {
            peerCompletedAddressValidation_ = true;
            handshakeConfirmed_ = true;
        }
        space->history.Drain([&](const Packet& packet) { removeFromBytesInFlight(packet); });
        space.reset();
        break;
    }
    case EncryptionLevel::ZeroRTT: {
        SentPacketHistory& history = appDataPackets_->history;
        // 0-RTT packets stand before the 1-RTT ones in the shared space, so the first other packet
        // ends the search. The start is read anew because each removal moves it.
        for (PacketNumber number; (number = history.FirstPacketNumber()) != noPacketNumber;) {
            if (history.Find(number)->EncryptionLevel != EncryptionLevel::ZeroRTT) break;
            removeFromBytesInFlight(*history.Remove(number));
        }
        break;
    }
    case EncryptionLevel::OneRTT: bug("Cannot drop keys for encryption level " + String(level));
    }
    // The back-off and the pending probes may belong to the dropped level, so the remaining ones
    // start fresh.
    setPTOCount(0);
    numProbesToSend_ = 0;
    ptoMode_ = quic::SendMode::None;
    setLossDetectionTimer(now);
}

void SentPacketHandler::ResetForRetry(Time now) {
    if (!initialPackets_) bug("Retry after the Initial keys were dropped");
    Time firstSendTime = noTime;
    auto sendAgain = [&](Packet& packet) {
        // Noted for every packet before the check below, so it ends up as the time of the first
        // one the Initial history yields.
        if (!isSet(firstSendTime)) firstSendTime = packet.SendTime;
        if (packet.IsAckEliciting()) queueFramesForRetransmission(packet);
    };
    initialPackets_->history.Drain(sendAgain);
    // After a timeout it's unknown which of the packets the Retry answers.
    if (ptoCount_ == 0 && isSet(firstSendTime)) {
        // A Retry after 2 ms is entered as 5 ms. The sample is taken before the 0-RTT packets are
        // drained, so their send times can't stand in for a missing Initial.
        rttStats_.UpdateRTT(std::max(now - firstSendTime, minRTTAfterRetry), 0ns);
        logUpdatedRTT();
    }
    appDataPackets_->history.Drain(sendAgain);
    // Both histories are empty now, so the sum is set outright and not reduced packet by packet.
    bytesInFlight_ = 0;

    // The new space starts with an empty history but goes on with the next number, so that no
    // packet number is used twice.
    initialPackets_.emplace(PacketNumberGenerator::sequential(initialPackets_->pns.Peek()));
    appDataPackets_.emplace(PacketNumberGenerator::skipping(appDataPackets_->pns.Peek()));
    setAlarm({});
    setPTOCount(0);
}

// What was in flight on the old path is sent again without a congestion event, since it says
// nothing about the new one. The bytes are subtracted while draining, and the timer is set last,
// from the reset RTT and the emptied history.
void SentPacketHandler::MigratedPath(Time now, ByteCount initialMaxDatagramSize) {
    rttStats_.ResetForPathMigration();
    appDataPackets_->history.Drain([&](Packet& packet) {
        removeFromBytesInFlight(packet);
        if (packet.IsAckEliciting()) queueFramesForRetransmission(packet);
    });
    // The probes that were taken are discarded: their frames aren't handed back for another try.
    appDataPackets_->history.TakePathProbes([](auto&) { return true; });
    newCongestionController(initialMaxDatagramSize);
    setLossDetectionTimer(now);
}

} // namespace engine::quic
