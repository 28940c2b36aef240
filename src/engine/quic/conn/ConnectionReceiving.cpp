// How a connection takes datagrams in: from their packets to the frames inside, and the steps of the handshake.

#include "engine/quic/conn/Connection.h"
#include "platform/Overloaded.h"

#include <openssl/crypto.h>

namespace engine::quic {

namespace {

// Bounds the memory for packets that wait for keys. Those beyond it count as lost, and the server
// will send again what matters.
constexpr std::size_t maxUndecryptablePackets = 32;
// A shorter packet is not taken for a stateless reset, whatever its last bytes are.
constexpr std::size_t minStatelessResetSize = 21;

} // namespace

// Failures come back as results through all the handlers and become the connection's error here.
// Handling a waiting packet can bring further keys, which put more packets on the list;
// std::exchange empties it first, so the inner loop doesn't walk a vector that is growing, and the
// outer loop picks up the newcomers.
void Connection::receive(ReceivedDatagram datagram) {
    if (error_) return;
    closeOnFailure(handleDatagram(datagram));
    // New keys open packets that came before them; they were here before any further datagram.
    while (!error_ && !undecryptablePacketsToProcess_.empty())
        for (WaitingPacket& waiting : std::exchange(undecryptablePacketsToProcess_, {}))
            if (!error_) closeOnFailure(handlePackets(waiting.data, waiting.arrival));
    // The datagram may have brought an acknowledgement or new credit, so what blocked sending may
    // be gone and nextDeadline must count the sending deadlines again.
    blocked_ = Blocked::No;
}

bool Connection::hasHandshakeDataToSend() const {
    return !handshakeComplete_ && (cryptoStreams_.initialStream.HasData() || cryptoStreams_.handshakeStream.HasData());
}

// MARK: packets

Result<> Connection::handleDatagram(ReceivedDatagram& datagram) {
    const ByteView data = datagram.data;
    // Bytes count as soon as they arrive, even if all packets in the datagram are dropped
    // afterwards.
    sentPacketHandler_.ReceivedBytes(static_cast<ByteCount>(data.size()), datagram.rcvTime);
    Arrival arrival{.ecn = datagram.ecn, .time = datagram.rcvTime};
    if (recorder_ && !data.empty() && isLongHeader(data[0])) arrival.datagramID = datagramID(data);
    // This has to be recognised before handlePackets, whose version checks it could not pass: the
    // version field of a Version Negotiation packet is 0.
    if (IsVersionNegotiationPacket(data)) return handleVersionNegotiationPacket(data, arrival);
    return handlePackets(datagram.data, arrival);
}

// One datagram may hold several packets, and `data` is the part not yet handled: of 1200 bytes
// with an Initial of 300 in front, the second round sees 900. A drop returns success, which gives
// up the rest of the datagram but keeps the connection; a failure closes it. `receive` also hands
// in single packets that had been waiting for keys.
Result<> Connection::handlePackets(MutableBytes data, const Arrival& arrival) {
    std::optional<ConnectionID> lastConnID;
    auto drop = [&](std::string_view trigger) {
        recordDropped({}, data.size(), trigger, arrival);
        return Result<>();
    };
    for (int counter = 1; !data.empty(); ++counter) {
        // Packets that share a datagram must be meant for the same connection ID, and the first
        // long header sets it. The ID is read with the length of ours, since a short header
        // doesn't tell it.
        if (lastConnID) {
            auto id = ParseConnectionID(data, srcConnID_.Len());
            if (!id) {
                logger_.Debugf("error parsing packet, couldn't parse connection ID: {}", id.error().text());
                return drop("header_parse_error");
            }
            if (*id != *lastConnID) {
                logger_.Debugf("coalesced packet has different destination connection ID: {}, expected {}",
                               id->String(), lastConnID->String());
                return drop("unknown_connection_id");
            }
        }
        // A short header has no length field, so its packet takes all that is left and must be the
        // last.
        if (!isLongHeader(data[0])) return handleShortHeaderPacket(data, lastConnID.has_value(), arrival);

        auto parsed = ParsePacket(data);
        if (!parsed) {
            logger_.Debugf("error parsing packet: {}", parsed.error().text());
            return drop(parsed.error().is(ErrUnsupportedVersion) ? "unsupported_version" : "header_parse_error");
        }
        const Header& header = parsed->header;
        lastConnID = header.DestConnectionID;
        // The version is fixed for the life of a connection, and a change of version means a new
        // Connection. A packet of another version can't belong here, and what follows it in the
        // datagram goes with it.
        if (header.Version != version_) {
            logger_.Debugf("Dropping packet with version {:x}. Expected {:x}.",
                           static_cast<std::uint32_t>(header.Version), static_cast<std::uint32_t>(version_));
            return drop("unexpected_version");
        }
        // The packet is cut off before it is opened. Its size comes from the header, so the
        // packets behind it are reached even if this one doesn't open.
        const MutableBytes packet = data.first(parsed->packet.size());
        data = data.subspan(packet.size());
        if (counter > 1 || !data.empty())
            logger_.Debugf("Parsed a coalesced packet. Part {}: {} bytes. Remaining: {} bytes.", counter, packet.size(),
                           data.size());
        if (auto handled = handleLongHeaderPacket(header, packet, arrival); !handled) return handled;
    }
    return {};
}

Result<> Connection::handleLongHeaderPacket(const Header& header, MutableBytes packet, const Arrival& arrival) {
    // Retry goes its own way because it is not encrypted: it has an integrity tag instead, which
    // handleRetryPacket checks.
    if (header.Type == PacketType::Retry) {
        handleRetryPacket(header, packet, arrival);
        return {};
    }
    if (header.Type == PacketType::ZeroRTT) { // not from a server
        recordDropped({.PacketType = "0RTT"}, packet.size(), "unexpected_packet", arrival);
        return {};
    }
    const std::string_view typeName = header.Type == PacketType::Initial ? "initial" : "handshake";
    // The first packet settles the server's ID, and from then on an Initial that names another
    // source is not part of this handshake. Before that there is nothing to compare with, as the
    // server is only just choosing.
    if (header.Type == PacketType::Initial && receivedFirstPacket_ && header.SrcConnectionID != handshakeDestConnID_) {
        logger_.Debugf("Dropping Initial packet ({} bytes) with unexpected source connection ID: {} (expected {})",
                       packet.size(), header.SrcConnectionID.String(), handshakeDestConnID_.String());
        recordDropped({.PacketType = typeName}, packet.size(), "unknown_connection_id", arrival);
        return {};
    }
    auto unpacked = unpacker_->UnpackLongHeader(header, packet);
    return unpacked ? handleUnpacked(*unpacked, arrival)
                    : handleUnpackError(unpacked.error(), typeName, packet, arrival);
}

Result<> Connection::handleShortHeaderPacket(MutableBytes packet, bool isCoalesced, const Arrival& arrival) {
    constexpr std::string_view typeName = "1RTT";
    if (!ParseConnectionID(packet, srcConnID_.Len())) {
        recordDropped({.PacketType = typeName}, packet.size(), "header_parse_error", arrival);
        return {};
    }
    // A stateless reset is made to look like an ordinary packet, so it is first tried as one and
    // shows itself by not opening and by ending in a known token. The other conditions spare the
    // comparison: a reset comes alone in its datagram, is long enough, and starts with the bits
    // 01, as in 0x41 >> 6 == 1.
    auto unpacked = unpacker_->UnpackShortHeader(arrival.time, packet);
    if (unpacked) return handleUnpacked(*unpacked, arrival);
    // Opening changes neither the two highest bits nor the tag, where the token of a reset would be.
    if (!isCoalesced && packet.size() >= minStatelessResetSize && packet[0] >> 6 == 1 &&
        connIDManager_.IsActiveResetToken(packet.last(sizeof(StatelessResetToken)))) {
        // The server has lost its keys for this connection, so it could not read a goodbye; hence
        // `destroy` and not closeLocal.
        destroy(StatelessResetError);
        return {};
    }
    return handleUnpackError(unpacked.error(), typeName, packet, arrival);
}

/// Most packets that don't open are dropped; some wait for their keys; a few end the connection.
Result<> Connection::handleUnpackError(const platform::Error& error, std::string_view typeName, ByteView packet,
                                       const Arrival& arrival) {
    auto drop = [&](std::string_view trigger) {
        recordDropped({.PacketType = typeName}, packet.size(), trigger, arrival);
    };
    if (error.is(ErrKeysDropped)) {
        logger_.Debugf("Dropping {} packet ({} bytes) because we already dropped the keys.", typeName, packet.size());
        drop("key_unavailable");
    } else if (error.is(ErrKeysNotYetAvailable)) {
        // After the handshake no further keys are awaited, so a packet put aside now would wait in
        // vain.
        if (handshakeComplete_) return {};
        // With 32 packets waiting, the next one is dropped and those already stored are kept.
        if (undecryptablePackets_.size() >= maxUndecryptablePackets) {
            logger_.Infof("Dropping undecryptable packet ({} bytes). Undecryptable packet queue full.", packet.size());
            drop("dos_prevention");
            return {};
        }
        logger_.Infof("Queueing packet ({} bytes) for later decryption", packet.size());
        record(trace::PacketBuffered{.Header = {.PacketType = typeName},
                                     .Raw = {.Length = static_cast<ByteCount>(packet.size())},
                                     .DatagramID = arrival.datagramID});
        // The bytes are copied because the view refers to the datagram, which is gone after this
        // turn. The arrival is kept with them, so that time and ECN marking are still those of the
        // real arrival when handleHandshakeEvents releases the packet.
        undecryptablePackets_.push_back({Bytes(packet.begin(), packet.end()), arrival});
    } else if (error.is(ErrInvalidReservedBits)) {
        // The reserved bits are covered by the packet's protection, so a wrong value was put there
        // by the server itself and not by damage on the way. That is why this closes the
        // connection while a failed decryption only drops the packet.
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, error.text()));
    } else if (error.is(ErrDecryptionFailed)) {
        logger_.Debugf("Dropping {} packet ({} bytes) that could not be unpacked. Error: {}", typeName, packet.size(),
                       error.text());
        drop("payload_decrypt_error");
    } else if (error.as<HeaderParseError>()) {
        logger_.Debugf("Dropping {} packet ({} bytes) for which we couldn't unpack the header. Error: {}", typeName,
                       packet.size(), error.text());
        drop("header_parse_error");
    } else {
        return fail(error);
    }
    return {};
}

Result<> Connection::handleUnpacked(const UnpackedPacket& packet, const Arrival& arrival) {
    const EncryptionLevel level = packet.EncryptionLevel;
    if (logger_.Debug()) {
        logger_.Debugf("<- Reading packet {} ({} bytes) for connection {}, {}", packet.PacketNumber, packet.Length,
                       packet.DestConnectionID.String(), String(level));
        if (packet.Header)
            packet.Header->Log(logger_);
        else
            logShortHeader(packet.DestConnectionID, packet.PacketNumber, packet.PacketNumberLen, packet.KeyPhase);
    }
    // This stands before all changes of state. A repeated packet must neither put off the idle
    // timeout nor let its frames take effect twice.
    if (receivedPacketHandler_.IsPotentiallyDuplicate(packet.PacketNumber, level)) {
        logger_.Debugf("Dropping (potentially) duplicate packet.");
        recordDropped({.PacketType = tracedPacketType(level), .PacketNumber = packet.PacketNumber},
                      static_cast<std::size_t>(packet.Length), "duplicate", arrival);
        return {};
    }
    // Only long headers come with packet.Header. std::exchange returns the old value and sets the
    // flag, so handleFirstPacket runs once. By now the packet has been opened, so one that doesn't
    // decrypt can't settle the server's ID.
    if (packet.Header && !std::exchange(receivedFirstPacket_, true)) handleFirstPacket(*packet.Header);
    // The silence is over: idle time counts from this packet, and nextKeepAliveTime may plan
    // another PING.
    lastPacketReceivedTime_ = arrival.time;
    firstAckElicitingPacketAfterIdleSentTime_ = noTime;
    keepAlivePingSent_ = false;

    auto isAckEliciting = handleFrames(packet, arrival);
    if (!isAckEliciting) return fail(isAckEliciting.error());
    // The packet is registered only after its frames have been handled, so one that failed is not
    // acknowledged. The registration is also what lets a later copy be recognised as a duplicate.
    sentPacketHandler_.ReceivedPacket(level, arrival.time);
    return receivedPacketHandler_.ReceivedPacket(packet.PacketNumber, arrival.ecn, level, arrival.time,
                                                 *isAckEliciting);
}

void Connection::handleFirstPacket(const Header& header) {
    if (!versionNegotiated_)
        record(trace::VersionInformation{.ClientVersions = config_.Versions, .ChosenVersion = version_});
    if (header.SrcConnectionID == handshakeDestConnID_) return;
    logger_.Debugf("Received first packet. Switching destination connection ID to: {}",
                   header.SrcConnectionID.String());
    switchDestConnID(header.SrcConnectionID);
}

// Both have to change together: later Initials and the server's transport parameters are checked
// against handshakeDestConnID_, while connIDManager_ gives the ID we send to. This happens at most
// twice, for a Retry and for the first packet that opens.
void Connection::switchDestConnID(const ConnectionID& id) {
    handshakeDestConnID_ = id;
    connIDManager_.ChangeInitialConnID(id);
}

// MARK: packets without protection

void Connection::handleRetryPacket(const Header& header, ByteView packet, const Arrival& arrival) {
    auto ignore = [&](const char* why, std::string_view trigger) {
        logger_.Debugf("{}", why);
        if (!trigger.empty()) recordDropped({.PacketType = "retry"}, packet.size(), trigger, arrival);
    };
    // A Retry can only be the server's first answer. Once a packet has been opened the handshake
    // is under way, and starting it over would throw away its progress.
    if (receivedFirstPacket_) return ignore("Ignoring Retry, since we already received a packet.", "unexpected_packet");
    // This is read before anything switches, because the tag below is computed over the ID that
    // our Initial was sent to.
    const ConnectionID sentTo = connIDManager_.Get();
    if (header.SrcConnectionID == sentTo)
        return ignore("Ignoring Retry, since the server didn't change the Source Connection ID.", "unexpected_packet");
    // One Retry is the limit for a connection, even if a second has a correct tag; otherwise the
    // handshake could be started over without end.
    if (receivedRetry_) return ignore("Ignoring Retry, since a Retry was already received.", {});
    constexpr std::size_t tagLength = 16;
    // The Retry itself doesn't contain the ID we sent to, but the tag depends on it. A matching
    // tag therefore shows that the sender has seen our Initial and that the token has arrived
    // undamaged.
    const auto tag = GetRetryIntegrityTag(packet.first(packet.size() - tagLength), sentTo, header.Version);
    if (CRYPTO_memcmp(tag.data(), packet.last(tagLength).data(), tagLength) != 0)
        return ignore("Ignoring spoofed Retry. Integrity Tag doesn't match.", "payload_decrypt_error");

    logger_.Debugf("<- Received Retry:");
    ExtendedHeader{header}.Log(logger_);
    logger_.Debugf("Switching destination connection ID to: {}", header.SrcConnectionID.String());
    recordRetry(header, packet.size(), arrival);
    receivedRetry_ = true;
    sentPacketHandler_.ResetForRetry(arrival.time);
    // Kept for checkTransportParameters, where the server has to confirm it inside the handshake.
    retrySrcConnID_ = header.SrcConnectionID;
    switchDestConnID(header.SrcConnectionID);
    // Initial keys are derived from the destination connection ID. Without new ones the server
    // could not open the Initials we now send to the new ID.
    cryptoSetup_->ChangeConnectionID(header.SrcConnectionID);
    // This takes the place of a token from the store. The server wants it back in our next
    // Initials as proof that we receive at our address.
    packer_->SetToken(header.Token);
}

Result<> Connection::handleVersionNegotiationPacket(ByteView datagram, const Arrival& arrival) {
    auto drop = [&](std::string_view trigger) {
        recordDropped({.PacketType = "version_negotiation"}, datagram.size(), trigger, arrival);
        return Result<>();
    };
    // An opened packet shows that the server speaks our version. After one negotiation a second is
    // not followed, so that a connection can't go from version to version without end.
    if (receivedFirstPacket_ || versionNegotiated_) return drop("unexpected_packet");
    auto packet = ParseVersionNegotiationPacket(datagram);
    if (!packet) {
        logger_.Debugf("Error parsing Version Negotiation packet: {}", packet.error().text());
        return drop("header_parse_error");
    }
    // Nothing protects this packet: only who has seen ours can know its connection IDs.
    const ByteView sentTo = connIDManager_.Get().Bytes();
    // The server mirrors the IDs of our packet, so our source comes back as the destination and
    // the ID we sent to as the source.
    if (!std::ranges::equal(packet->DestConnectionID.bytes, srcConnID_.Bytes()) ||
        !std::ranges::equal(packet->SrcConnectionID.bytes, sentTo)) {
        logger_.Debugf("Ignoring Version Negotiation packet with unexpected connection IDs.");
        return drop("unknown_connection_id");
    }
    auto offers = [&](quic::Version version) {
        return std::find(packet->Versions.begin(), packet->Versions.end(), version) != packet->Versions.end();
    };
    // A server that speaks our version has no reason to send this packet, so it is not believed.
    if (offers(version_)) return drop("unexpected_version");
    logger_.Infof("Received a Version Negotiation packet. Supported Versions: {}", String(packet->Versions));
    record(trace::VersionNegotiationReceived{packet->SrcConnectionID, packet->DestConnectionID, packet->Versions});
    // The search runs in our order, so our preference decides: with A, B, C configured, an attempt
    // in A and an offer of C, B, the next version is B.
    const auto next = std::find_if(config_.Versions.begin(), config_.Versions.end(), offers);
    if (next == config_.Versions.end()) {
        destroy(asError(VersionNegotiationError{config_.Versions, packet->Versions}));
        logger_.Infof("No compatible QUIC version found.");
        return {};
    }
    logger_.Infof("Switching to QUIC version {}.", String(*next));
    // The error carries what the next attempt's Settings need: the version and the next Initial
    // packet number, so that numbers go on and are not used twice. It closes without a goodbye,
    // which a server that doesn't speak this version could not read.
    destroy(platform::Error::with(
        CloseForRecreating{sentPacketHandler_.PeekPacketNumber(EncryptionLevel::Initial).Number, *next},
        "closing connection in order to recreate it"));
    return {};
}

// MARK: frames

/// Returns whether the packet must be acknowledged.
Result<bool> Connection::handleFrames(const UnpackedPacket& packet, const Arrival& arrival) {
    ByteView payload = packet.Payload;
    // Remembered so that the work of completion runs once, for the packet whose CRYPTO frame
    // finished the handshake, and after the other frames of that packet.
    const bool wasComplete = handshakeComplete_;
    bool needsAck = false;
    std::vector<trace::Frame> traced;
    Result<> handled;
    while (handled || recorder_) { // a trace tells of all frames, also of those behind a bad one
        auto frame = frameParser_.Parse(payload, packet.EncryptionLevel);
        // What can't be parsed has no known end, so the frames behind it can't be found either,
        // and even a trace stops here.
        if (!frame) return fail(frame.error());
        if (!*frame) break;
        if (recorder_) traced.push_back(trace::tracedFrame(**frame));
        // After a failure the remaining frames are parsed for the trace but take no effect.
        if (!handled) continue;
        LogFrame(logger_, **frame, false);
        needsAck = needsAck || isAckEliciting(**frame);
        handled = handleFrame(**frame, packet, arrival.time);
    }
    // This comes before the failure is returned, so that the trace also shows the packet that
    // ended the connection.
    recordReceived(packet, std::move(traced), arrival);
    if (!handled) return fail(handled.error());
    if (!wasComplete && handshakeComplete_) handleHandshakeComplete();
    return needsAck;
}

// The token and datagram handlers take their frame by non-const reference and move its contents
// out. Tracing and logging in handleFrames must therefore come before this call. Frame types
// without a handler of their own reach the last one, which fails.
Result<> Connection::handleFrame(Frame& received, const UnpackedPacket& packet, Time rcvTime) {
    const EncryptionLevel level = packet.EncryptionLevel;
    return std::visit(
        platform::Overloaded{
            [](const PingFrame&) { return Result<>(); },
            [&](const AckFrame& frame) { return handleAckFrame(frame, level, rcvTime); },
            [&](const CryptoFrame& frame) { return handleCryptoFrame(frame, level, rcvTime); },
            [&](const StreamFrame& frame) { return streams_.HandleStreamFrame(frame, rcvTime); },
            [&](const ResetStreamFrame& frame) { return streams_.HandleResetStreamFrame(frame, rcvTime); },
            [&](const StopSendingFrame& frame) { return streams_.HandleStopSendingFrame(frame); },
            [&](const MaxStreamDataFrame& frame) { return streams_.HandleMaxStreamDataFrame(frame); },
            [&](const StreamDataBlockedFrame& frame) { return streams_.HandleStreamDataBlockedFrame(frame); },
            [&](const MaxStreamsFrame& frame) {
                streams_.HandleMaxStreamsFrame(frame);
                return Result<>();
            },
            [&](const MaxDataFrame& frame) {
                connFlowController_.UpdateSendWindow(frame.MaximumData);
                return Result<>();
            },
            [](const DataBlockedFrame&) { return Result<>(); },
            [](const StreamsBlockedFrame&) { return Result<>(); },
            [&](NewTokenFrame& frame) {
                // The RTT is stored along with the token because `create` takes both for the next
                // connection under the same key.
                if (config_.TokenStore)
                    config_.TokenStore->Put(tokenStoreKey_, {std::move(frame.Token), rttStats_.SmoothedRTT()});
                return Result<>();
            },
            [&](DatagramFrame& frame) { return handleDatagramFrame(std::move(frame)); },
            [&](const NewConnectionIDFrame& frame) { return connIDManager_.Add(frame); },
            [&](const RetireConnectionIDFrame& frame) {
                // The ID this packet was sent to goes along because a frame must not retire the
                // very ID that carried it. The ID stays usable for three probe timeouts, so that
                // packets already on their way still arrive; onTimer has it removed later.
                return connIDGenerator_.Retire(frame.SequenceNumber, packet.DestConnectionID,
                                               rcvTime + 3 * rttStats_.PTO(false));
            },
            [&](const PathChallengeFrame& frame) {
                // The data must go back unchanged, since it is how the server matches the answer
                // to its challenge.
                framer_.QueueControlFrame(PathResponseFrame{frame.Data});
                return Result<>();
            },
            [](const PathResponseFrame&) -> Result<> {
                return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, "unexpected PATH_RESPONSE frame"));
            },
            [](const ConnectionCloseFrame& frame) -> Result<> {
                // The server's goodbye is returned as a failure, which closes our side too.
                // `Remote` keeps `finish` from answering it with a goodbye of our own.
                if (frame.IsApplicationError)
                    return fail(asError(ApplicationError{
                        .Remote = true, .ErrorCode = frame.ErrorCode, .ErrorMessage = frame.ReasonPhrase}));
                return fail(asError(TransportError{.Remote = true,
                                                   .FrameType = frame.FrameType,
                                                   .ErrorCode = TransportErrorCode(frame.ErrorCode),
                                                   .ErrorMessage = frame.ReasonPhrase}));
            },
            [&](const HandshakeDoneFrame&) { return handleHandshakeConfirmed(rcvTime); },
            [&](const auto&) -> Result<> { return fail("unexpected frame type: " + String(received)); }},
        received);
}

Result<> Connection::handleDatagramFrame(DatagramFrame frame) {
    // The limit is the one ownParameters announces, and it counts the whole frame, not only the
    // data.
    if (Length(frame) > maxDatagramFrameSize)
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, "DATAGRAM frame too large"));
    datagramQueue_.HandleDatagramFrame(std::move(frame), logger_);
    return {};
}

Result<> Connection::handleAckFrame(const AckFrame& frame, EncryptionLevel level, Time rcvTime) {
    auto acked1RTTPacket = sentPacketHandler_.ReceivedAck(frame, level, rcvTime);
    if (!acked1RTTPacket) return fail(acked1RTTPacket.error());
    // A 1-RTT packet that the server acknowledges confirms the handshake, just as HANDSHAKE_DONE
    // does, so the steps below don't have to wait for that frame. Acknowledgements at other levels
    // end here.
    if (!*acked1RTTPacket) return {};
    if (auto confirmed = handleHandshakeConfirmed(rcvTime); !confirmed) return confirmed;
    // The acknowledged packet may have been a size probe, so the comparison has to come after
    // ReceivedAck. Congestion control is told here only when the size has grown.
    if (mtuDiscoverer_ && mtuDiscoverer_->CurrentSize() > maxDatagramSize_) {
        maxDatagramSize_ = mtuDiscoverer_->CurrentSize();
        sentPacketHandler_.SetMaxDatagramSize(maxDatagramSize_);
    }
    // Key updates depend on this: another one may begin only after a packet under the current keys
    // has been acknowledged.
    return cryptoSetup_->SetLargest1RTTAcked(frame.LargestAcked());
}

Result<> Connection::handleCryptoFrame(const CryptoFrame& frame, EncryptionLevel level, Time now) {
    if (auto taken = cryptoStreams_.HandleCryptoFrame(frame, level); !taken) return taken;
    // CRYPTO frames can come out of order. The stream gives out what follows on without a gap,
    // piece by piece, and an empty result means that the next bytes are still missing.
    for (Bytes data = cryptoStreams_.GetCryptoData(level); !data.empty(); data = cryptoStreams_.GetCryptoData(level))
        if (auto handled = cryptoSetup_->HandleMessage(data, level, now); !handled) return handled;
    return handleHandshakeEvents(now);
}

// MARK: the handshake

Result<> Connection::handleHandshakeEvents(Time now) {
    // Runs until the setup has no more events or one of them fails. The events behind a failure
    // stay unread, which doesn't matter, as both callers pass the failure on and the connection
    // ends. Kinds without a case are passed over.
    for (;;) {
        Event event = cryptoSetup_->NextEvent();
        Result<> handled;
        switch (event.Kind) {
        case EventNoEvent: return {};
        case EventWriteInitialData: handled = cryptoStreams_.initialStream.Write(event.Data); break;
        case EventWriteHandshakeData: handled = cryptoStreams_.handshakeStream.Write(event.Data); break;
        case EventReceivedReadKeys:
            // Which packets the new keys open is not known yet, so all of them move on. `receive`
            // tries them after the current datagram, and those that still lack keys come back
            // through handleUnpackError.
            std::move(undecryptablePackets_.begin(), undecryptablePackets_.end(),
                      std::back_inserter(undecryptablePacketsToProcess_));
            undecryptablePackets_.clear();
            break;
        case EventReceivedTransportParameters:
            handled = handleTransportParameters(std::move(*event.TransportParameters));
            break;
        case EventRestoredTransportParameters: restoreTransportParameters(std::move(*event.TransportParameters)); break;
        // Only the flag is set here. handleFrames notices the change when it is done with the
        // packet and then calls handleHandshakeComplete, which needs the server's parameters to be
        // stored by then.
        case EventHandshakeComplete: handshakeComplete_ = true; break;
        // The server has refused early data, so what was sent as 0-RTT must be undone.
        case EventDiscard0RTTKeys: handled = dropEncryptionLevel(EncryptionLevel::ZeroRTT, now); break;
        }
        if (!handled) return handled;
    }
}

void Connection::handleHandshakeComplete() {
    record(trace::ALPNInformation{TLS().applicationProtocol});
    // The packets that could profit from new keys have already moved to the other list. No keys
    // are coming for what is left here, and handleUnpackError adds nothing after completion.
    undecryptablePackets_.clear();
    connIDManager_.SetHandshakeComplete();
    applyTransportParameters();
}

Result<> Connection::handleHandshakeConfirmed(Time now) {
    // Two paths lead here, HANDSHAKE_DONE and the first acknowledged 1-RTT packet. Whichever comes
    // first does the work, and the flag stops the other.
    if (handshakeConfirmed_) return {};
    cryptoSetup_->SetHandshakeConfirmed(); // first, so that nothing is sealed for a level that is being dropped
    for (EncryptionLevel level : {EncryptionLevel::Initial, EncryptionLevel::Handshake})
        if (auto dropped = dropEncryptionLevel(level, now); !dropped) return dropped;
    handshakeConfirmed_ = true;
    // Without the don't-fragment setting, packets larger than the path allows would be split on
    // the way and still arrive, and each probed size would seem to fit. The discoverer must exist
    // by now; applyTransportParameters makes it when the handshake completes.
    if (!config_.DisablePathMTUDiscovery && dontFragment_) mtuDiscoverer_->Start(now);
    return {};
}

Result<> Connection::dropEncryptionLevel(EncryptionLevel level, Time now) {
    // Initial keys may be dropped before the handshake is confirmed, and handleHandshakeConfirmed
    // asks for it in any case. std::exchange sets the flag with the first call and makes later
    // ones return here.
    if (level == EncryptionLevel::Initial && std::exchange(droppedInitialKeys_, true)) return {};
    // Packets of a dropped level can no longer be acknowledged, so both handlers have to forget
    // them; otherwise loss detection would go on waiting for them.
    sentPacketHandler_.DropPackets(level, now);
    receivedPacketHandler_.DropPackets(level);
    if (level == EncryptionLevel::ZeroRTT) { // nothing of it has happened for the server
        streams_.ResetFor0RTT();
        framer_.Handle0RTTRejection();
        // The server has counted none of the refused bytes, so the connection's flow control
        // starts over as well. The function ends here because 0-RTT packets carry no CRYPTO frames
        // and there is no crypto stream to drop.
        return connFlowController_.Reset();
    }
    if (level == EncryptionLevel::Initial) cryptoSetup_->DiscardInitialKeys();
    return cryptoStreams_.Drop(level);
}

} // namespace engine::quic
