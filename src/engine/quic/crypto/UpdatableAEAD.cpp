/*
 * Seals and opens packets with keys that move on generation by generation, while the header keys
 * stay as setKey made them. An update starts in one of two places: KeyPhase() begins one when
 * enough packets have used the current keys, and open() follows the peer when a packet opens with
 * the next keys. Both go through rollKeys(), which moves the two directions together, so both need
 * their keys set before that. The packet numbers and counts kept in each Direction decide when an
 * update may happen and which keys an incoming packet gets.
 */
#include "engine/quic/crypto/UpdatableAEAD.h"

#include "coding/Text.h"

namespace engine::quic {

namespace {

// The first update comes early, so that a peer which can't do it is found out at once.
constexpr std::uint64_t firstKeyUpdateInterval = 100;
constexpr std::uint64_t keyUpdateInterval = 100'000;

} // namespace

void UpdatableAEAD::setKey(Direction& direction, const CipherSuite& suite, ByteView trafficSecret) {
    suite_ = &suite;
    direction.current.emplace(suite, trafficSecret, version_);
    direction.header.emplace(suite, trafficSecret, false, version_);
    direction.nextSecret = nextTrafficSecret(suite, trafficSecret, version_);
    direction.next.emplace(suite, direction.nextSecret, version_);
}
void UpdatableAEAD::SetReadKey(const CipherSuite& suite, ByteView secret) { setKey(receive_, suite, secret); }
void UpdatableAEAD::SetWriteKey(const CipherSuite& suite, ByteView secret) { setKey(send_, suite, secret); }

// `next` always belongs to `nextSecret`, so each step needs only the secret before it: going from
// generation 0 to 1, `current` gets the keys of 1, and `nextSecret` and `next` become those of 2.
void UpdatableAEAD::roll(Direction& direction) {
    direction.current = std::move(direction.next);
    direction.nextSecret = nextTrafficSecret(*suite_, direction.nextSecret, version_);
    direction.next.emplace(*suite_, direction.nextSecret, version_);
    direction.firstWithCurrentKey = noPacketNumber;
    direction.numWithCurrentKey = 0;
}

void UpdatableAEAD::rollKeys(bool byPeer) {
    // Has to come before the generation is raised, because dropPreviousKey() reports generation -
    // 1: at generation 3 the keys still held are those of 2.
    if (prevRcvAEAD_) {
        logger_.Debugf("Dropping key phase {} ahead of scheduled time. Drop time was: {}", keyPhase_.generation - 1,
                       coding::durationText(prevRcvAEADExpiry_.time_since_epoch()));
        dropPreviousKey();
    }
    ++keyPhase_.generation;
    if (recorder_) recorder_->RecordEvent(trace::KeyUpdated{EncryptionLevel::OneRTT, byPeer, keyPhase_.generation});
    // The old read keys must be saved before roll() overwrites them. They have no expiry yet;
    // startKeyDropTimer() sets it once the peer is known to use the new ones.
    prevRcvAEAD_ = std::move(receive_.current);
    roll(receive_);
    roll(send_);
}

void UpdatableAEAD::dropPreviousKey() {
    if (recorder_) recorder_->RecordEvent(trace::KeyDiscarded{EncryptionLevel::OneRTT, keyPhase_.generation - 1});
    prevRcvAEAD_.reset();
    prevRcvAEADExpiry_ = noTime;
}

void UpdatableAEAD::startKeyDropTimer(Time now) {
    const Duration delay = 3 * rttStats_.PTO(true);
    logger_.Debugf("Starting key drop timer to drop key phase {} (in {})", keyPhase_.generation - 1,
                   coding::durationText(delay));
    prevRcvAEADExpiry_ = now + delay;
}

// The check against noPacketNumber matters, since that value is below every real number and any
// largestAcked_ would pass. If 250 was the first packet sealed with the current keys, an
// acknowledgement up to 249 isn't enough, but one of 250 is.
bool UpdatableAEAD::updateAllowed() const {
    if (!handshakeConfirmed_) return false;
    // The peer must have followed the last update before there is another one.
    return keyPhase_.generation == 0 ||
           (send_.firstWithCurrentKey != noPacketNumber && largestAcked_ >= send_.firstWithCurrentKey);
}

// Either direction can reach the limit alone. At generation 0, 99 packets received and 100 sent
// are enough; from generation 1 on, one of the counts must reach keyUpdateInterval.
bool UpdatableAEAD::shouldInitiateKeyUpdate() const {
    if (!updateAllowed()) return false;
    if (keyPhase_.generation == 0 &&
        std::max(receive_.numWithCurrentKey, send_.numWithCurrentKey) >= firstKeyUpdateInterval)
        return true;
    for (auto [verb, count] : {std::pair{"Received", receive_.numWithCurrentKey}, {"Sent", send_.numWithCurrentKey}}) {
        if (count < keyUpdateInterval) continue;
        logger_.Debugf("{} {} packets with current key phase. Initiating key update to the next key phase: {}", verb,
                       count, keyPhase_.generation + 1);
        return true;
    }
    return false;
}

// May change the keys, so it has to be asked before Seal() for the same packet: otherwise the
// phase bit in the header could belong to other keys than the payload.
KeyPhaseBit UpdatableAEAD::KeyPhase() {
    if (shouldInitiateKeyUpdate()) rollKeys(false);
    return keyPhase_.Bit();
}

void UpdatableAEAD::Seal(MutableBytes payload, PacketNumber number, ByteView associatedData) {
    if (send_.firstWithCurrentKey == noPacketNumber) send_.firstWithCurrentKey = number;
    if (firstPacketNumber_ == noPacketNumber) firstPacketNumber_ = number;
    ++send_.numWithCurrentKey;
    send_.current->Seal(payload, number, associatedData);
}

void UpdatableAEAD::EncryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) {
    send_.header->Apply(sample, firstByte, packetNumber);
}
void UpdatableAEAD::DecryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) {
    receive_.header->Apply(sample, firstByte, packetNumber);
}

Result<ByteView> UpdatableAEAD::Open(MutableBytes payload, Time rcvTime, PacketNumber number, KeyPhaseBit phase,
                                     ByteView associatedData) {
    auto plaintext = open(payload, rcvTime, number, phase, associatedData);
    // Only a packet that opened may raise highestRcvdPN_, because DecodePacketNumber() works out
    // later numbers from it. Failed decryptions are counted over all key phases together, and
    // dropped keys or a key update error don't count.
    if (plaintext) {
        highestRcvdPN_ = std::max(highestRcvdPN_, number);
    } else if (plaintext.error().is(ErrDecryptionFailed) && ++invalidPacketCount_ >= suite_->invalidPacketLimit) {
        return fail(transportError(TransportErrorCode::AEAD_LIMIT_REACHED, ""));
    }
    return plaintext;
}

Result<ByteView> UpdatableAEAD::open(MutableBytes payload, Time rcvTime, PacketNumber number, KeyPhaseBit phase,
                                     ByteView associatedData) {
    // Goes by the time of receipt, so a packet that arrived exactly at the expiry can still be
    // opened with the previous keys.
    if (prevRcvAEAD_ && isSet(prevRcvAEADExpiry_) && rcvTime > prevRcvAEADExpiry_) {
        logger_.Debugf("Dropping key phase {}", keyPhase_.generation - 1);
        dropPreviousKey();
    }
    auto openWith = [&](std::optional<XorNonceAEAD>& keys) -> Result<ByteView> {
        if (auto plaintext = keys->Open(payload, number, associatedData)) return *plaintext;
        return fail(ErrDecryptionFailed);
    };
    const bool noneWithCurrentKey = receive_.firstWithCurrentKey == noPacketNumber;

    if (phase == keyPhase_.Bit()) {
        auto plaintext = openWith(receive_.current);
        if (!plaintext) return plaintext;
        ++receive_.numWithCurrentKey;
        // Until this first packet the peer may still have been sending with the old keys, so their
        // time starts to run only here. Generation 0 has no keys before it.
        if (noneWithCurrentKey) {
            receive_.firstWithCurrentKey = number;
            if (keyPhase_.generation > 0) {
                logger_.Debugf("Peer confirmed key update to phase {}", keyPhase_.generation);
                startKeyDropTimer(rcvTime);
            }
        }
        return plaintext;
    }

    // The other phase bit can mean the previous keys or the next ones, and the packet number tells
    // which. With 40 as the first packet of the current phase, 35 is a late one and 45 announces
    // an update. If we updated and nothing has come with the new keys yet, it must be a late one.
    if ((keyPhase_.generation > 0 && noneWithCurrentKey) || number < receive_.firstWithCurrentKey) {
        if (!prevRcvAEAD_) return fail(ErrKeysDropped);
        return openWith(prevRcvAEAD_);
    }

    auto plaintext = openWith(receive_.next);
    if (!plaintext) return plaintext;
    // Checked only after the packet has opened, as the bit alone proves nothing. We have sent
    // nothing with the current keys, so the peer can't have seen us follow its last update.
    if (keyPhase_.generation > 0 && send_.firstWithCurrentKey == noPacketNumber)
        return fail(transportError(TransportErrorCode::KEY_UPDATE_ERROR, "keys updated too quickly"));
    rollKeys(true);
    logger_.Debugf("Peer updated keys to {}", keyPhase_.generation);
    startKeyDropTimer(rcvTime);
    // Must come after rollKeys(), which resets this number.
    receive_.firstWithCurrentKey = number;
    return plaintext;
}

Result<> UpdatableAEAD::SetLargestAcked(PacketNumber number) {
    // A peer that could open our packets of this phase must have updated too, and its own packet
    // would have set receive_.firstWithCurrentKey. On failure largestAcked_ keeps its value.
    if (send_.firstWithCurrentKey != noPacketNumber && number >= send_.firstWithCurrentKey &&
        receive_.firstWithCurrentKey == noPacketNumber)
        return fail(transportError(
            TransportErrorCode::KEY_UPDATE_ERROR,
            fmt::format("received ACK for key phase {}, but peer didn't update keys", keyPhase_.generation)));
    largestAcked_ = number;
    return {};
}

} // namespace engine::quic
