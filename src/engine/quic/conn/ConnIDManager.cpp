/*
 * Keeps the server's connection IDs and decides which one outgoing packets carry. `Add` sorts new
 * IDs into `queue_`; from its front, `updateConnectionID` takes the next active ID and
 * `GetConnIDForPath` one for a path. An ID's reset token is registered when it leaves the queue
 * and removed when the ID is given up. Giving up an ID also queues a frame that tells the server.
 */
#include "engine/quic/conn/ConnIDManager.h"

#include <openssl/crypto.h>

namespace engine::quic {

namespace {

constexpr std::size_t maxQueued = 4;
constexpr std::uint32_t minPacketsPerConnectionID = 5000;
constexpr std::int32_t packetsPerConnectionIDSpread = 10'000;

} // namespace

// Say 0 is active, 1 and 2 are queued, and a frame brings 3 with RetirePriorTo 2. ID 1 is retired
// from the queue, 3 is added, and since 0 is below 2, it is retired and 2 becomes active. Only 3
// is left waiting.
Result<> ConnIDManager::Add(const NewConnectionIDFrame& frame) {
    if (active_.ConnectionID.Len() == 0)
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION,
                                   "received NEW_CONNECTION_ID frame but zero-length connection IDs are in use"));
    if (frame.SequenceNumber < std::max({active_.SequenceNumber, highestProbing_, highestRetired_})) {
        retire(frame.SequenceNumber); // it comes late
        return {};
    }
    std::erase_if(pathProbing_, [&](const auto& path) {
        const Entry& entry = path.second;
        if (entry.SequenceNumber >= frame.RetirePriorTo) return false;
        retire(entry.SequenceNumber);
        forgetToken(entry);
        return true;
    });
    if (frame.RetirePriorTo > highestRetired_) {
        // Queued entries need no `forgetToken`, because their tokens aren't registered yet.
        std::erase_if(queue_, [&](const Entry& entry) {
            if (entry.SequenceNumber >= frame.RetirePriorTo) return false;
            retire(entry.SequenceNumber);
            return true;
        });
        highestRetired_ = frame.RetirePriorTo;
    }
    // A repeated frame for the ID in use must not put it into the queue again.
    if (frame.SequenceNumber != active_.SequenceNumber)
        if (auto added = add({frame.SequenceNumber, frame.ConnectionID, frame.StatelessResetToken}); !added)
            return added;
    // Comes after `add`, so that the ID from this very frame can be the replacement when the queue
    // was empty.
    if (active_.SequenceNumber < frame.RetirePriorTo) updateConnectionID();
    // Counted after the change above, which may have taken one out: three may wait, a fourth ends
    // the connection.
    if (queue_.size() >= maxQueued) return fail(transportError(TransportErrorCode::CONNECTION_ID_LIMIT_ERROR, ""));
    return {};
}

Result<> ConnIDManager::AddPreferredAddress(const ConnectionID& id, const StatelessResetToken& token) {
    return add({1, id, token});
}

Result<> ConnIDManager::add(Entry entry) {
    // Finds the first entry that isn't lower, which keeps the queue ascending even when frames
    // arrive out of order: 3 goes between 2 and 5. An equal number is a repetition, accepted only
    // if ID and token are the same.
    auto next = std::find_if(queue_.begin(), queue_.end(),
                             [&](const Entry& queued) { return queued.SequenceNumber >= entry.SequenceNumber; });
    if (next == queue_.end() || next->SequenceNumber != entry.SequenceNumber) {
        queue_.insert(next, std::move(entry));
        return {};
    }
    if (next->ConnectionID != entry.ConnectionID)
        return fail(fmt::format("received conflicting connection IDs for sequence number {}", entry.SequenceNumber));
    if (next->StatelessResetToken != entry.StatelessResetToken)
        return fail(
            fmt::format("received conflicting stateless reset tokens for sequence number {}", entry.SequenceNumber));
    return {};
}

// May change the active ID first. The reference is to the member, so a later change shows through
// it; copy the ID to keep it.
const ConnectionID& ConnIDManager::Get() {
    expectOpen();
    // The first ID was chosen in the open, so it goes as soon as there is another one.
    if (handshakeComplete_ && ((active_.SequenceNumber == 0 && !queue_.empty()) ||
                               (queue_.size() >= maxQueued / 2 && packetsSinceLastChange_ >= packetsPerConnectionID_)))
        updateConnectionID();
    return active_.ConnectionID;
}

// The queue must not be empty. Its entries have a token, since both callers of `add` supply one.
ConnIDManager::Entry ConnIDManager::takeFirst() {
    Entry first = std::move(queue_.front());
    queue_.erase(queue_.begin());
    registry_->AddResetToken(*first.StatelessResetToken);
    return first;
}

// The first ID has no token until `SetStatelessResetToken` gives it one.
void ConnIDManager::forgetToken(const Entry& entry) {
    if (entry.StatelessResetToken) registry_->RemoveResetToken(*entry.StatelessResetToken);
}

// Needs a queued ID. The old one is retired and its token forgotten before `active_` is
// overwritten.
void ConnIDManager::updateConnectionID() {
    expectOpen();
    retire(active_.SequenceNumber);
    highestRetired_ = std::max(highestRetired_, active_.SequenceNumber);
    forgetToken(active_);
    active_ = takeFirst();
    packetsSinceLastChange_ = 0;
    // At least 5000 packets, plus a random part so that the changes don't come at a fixed
    // interval. The initial 0 has no effect, since ID 0 is replaced without regard to the count.
    packetsPerConnectionID_ =
        minPacketsPerConnectionID + static_cast<std::uint32_t>(rand_.Int31n(packetsPerConnectionIDSpread));
}

// Replaces only the ID; the sequence number stays 0 and a token already set is kept.
void ConnIDManager::ChangeInitialConnID(const ConnectionID& id) {
    if (active_.SequenceNumber != 0) bug("expected first connection ID to have sequence number 0");
    active_.ConnectionID = id;
}

void ConnIDManager::SetStatelessResetToken(const StatelessResetToken& token) {
    expectOpen();
    if (active_.SequenceNumber != 0) bug("expected first connection ID to have sequence number 0");
    active_.StatelessResetToken = token;
    registry_->AddResetToken(token);
}

std::optional<ConnectionID> ConnIDManager::GetConnIDForPath(PathID path) {
    expectOpen();
    // An empty ID means that the server uses none, so paths share it. That differs from nullopt,
    // which says that no ID is available.
    if (active_.ConnectionID.Len() == 0) return ConnectionID();
    auto reserved = pathProbing_.find(path);
    if (reserved == pathProbing_.end()) {
        if (queue_.empty()) return std::nullopt;
        reserved = pathProbing_.emplace(path, takeFirst()).first;
        // The queue is ascending, so a lower number that arrives later is out of date, and `Add`
        // retires it at once.
        highestProbing_ = reserved->second.SequenceNumber;
    }
    return reserved->second.ConnectionID;
}

void ConnIDManager::RetireConnIDForPath(PathID path) {
    expectOpen();
    const auto reserved = pathProbing_.find(path);
    if (reserved == pathProbing_.end()) return;
    retire(reserved->second.SequenceNumber);
    forgetToken(reserved->second);
    pathProbing_.erase(reserved);
}

bool ConnIDManager::IsActiveResetToken(ByteView token) const {
    auto matches = [&](const Entry& entry) {
        const auto& known = entry.StatelessResetToken;
        // The sizes are compared first, so that CRYPTO_memcmp stays within both buffers. Its time
        // doesn't depend on where the bytes differ.
        return known && token.size() == known->size() && CRYPTO_memcmp(known->data(), token.data(), token.size()) == 0;
    };
    return matches(active_) ||
           std::any_of(pathProbing_.begin(), pathProbing_.end(), [&](auto& path) { return matches(path.second); });
}

// Removes the tokens of the active ID and of the paths; those still in the queue were never
// registered.
void ConnIDManager::Close() {
    closed_ = true;
    forgetToken(active_);
    for (const auto& [path, entry] : pathProbing_) forgetToken(entry);
}

void ConnIDManager::expectOpen() const {
    if (closed_) bug("connection ID manager is closed");
}

} // namespace engine::quic
