#pragma once
// Protection of 1-RTT packets: keys that both sides renew as the connection goes on (RFC 9001, section 6). At
// any time there are the current keys, the next ones, prepared in advance, and for a while after an update the
// previous ones for packets that come late. Used under the connection's lock.

#include "engine/quic/crypto/PacketProtection.h"
#include "engine/quic/recovery/RTTStats.h"
#include "engine/quic/wire/Logger.h"
#include "engine/quic/wire/Trace.h"

namespace engine::quic {

class UpdatableAEAD final : public ShortHeaderSealer, public ShortHeaderOpener {
public:
    /// `rttStats` and `recorder` must outlive this.
    UpdatableAEAD(const RTTStats& rttStats, Logger logger, Version version, Recorder* recorder = nullptr)
        : rttStats_(rttStats), logger_(std::move(logger)), version_(version), recorder_(recorder) {}

    void SetReadKey(const CipherSuite&, ByteView trafficSecret);
    void SetWriteKey(const CipherSuite&, ByteView trafficSecret);

    KeyPhaseBit KeyPhase() override;
    void Seal(MutableBytes payload, PacketNumber, ByteView associatedData) override;
    void EncryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) override;

    void DecryptHeader(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) override;
    PacketNumber DecodePacketNumber(PacketNumber shortened, PacketNumberLen length) const override {
        return decodePacketNumber(length, highestRcvdPN_, shortened);
    }
    Result<ByteView> Open(MutableBytes payload, Time rcvTime, PacketNumber, KeyPhaseBit,
                          ByteView associatedData) override;

    /// Allows our side to renew the keys.
    void SetHandshakeConfirmed() { handshakeConfirmed_ = true; }
    /// Fails when the peer acknowledged packets of keys that it does not use itself.
    Result<> SetLargestAcked(PacketNumber);

    /// The first packet number sealed, -1 before.
    PacketNumber FirstPacketNumber() const { return firstPacketNumber_; }

private:
    /// One direction: the keys in use, those after them, and the secret that the latter came from.
    struct Direction {
        std::optional<XorNonceAEAD> current;
        std::optional<XorNonceAEAD> next;
        SecretBytes nextSecret;
        std::optional<HeaderProtector> header; // stays through all updates
        PacketNumber firstWithCurrentKey = noPacketNumber;
        std::uint64_t numWithCurrentKey = 0;
    };
    void setKey(Direction&, const CipherSuite&, ByteView trafficSecret);
    void roll(Direction&);
    void rollKeys(bool byPeer);
    bool shouldInitiateKeyUpdate() const;
    bool updateAllowed() const;
    void dropPreviousKey();
    void startKeyDropTimer(Time now);
    Result<ByteView> open(MutableBytes payload, Time rcvTime, PacketNumber, KeyPhaseBit, ByteView associatedData);

    const RTTStats& rttStats_;
    Logger logger_;
    const Version version_;
    Recorder* const recorder_; // may be null
    const CipherSuite* suite_ = nullptr;

    quic::KeyPhase keyPhase_;
    Direction receive_;
    Direction send_;
    std::optional<XorNonceAEAD> prevRcvAEAD_;
    Time prevRcvAEADExpiry_ = noTime;

    bool handshakeConfirmed_ = false;
    PacketNumber largestAcked_ = noPacketNumber;
    PacketNumber firstPacketNumber_ = noPacketNumber;
    PacketNumber highestRcvdPN_ = 0;
    std::uint64_t invalidPacketCount_ = 0;
};

} // namespace engine::quic
