/*
 * Issues our connection IDs to the server and withdraws them. A new ID is registered, entered in
 * `active_` and announced in a frame. When the server retires it, it moves to `retired_` but stays
 * registered until `RemoveRetiredConnIDs` finds its time over, so that late packets still arrive.
 */
#include "engine/quic/conn/ConnIDGenerator.h"

namespace engine::quic {

namespace {

constexpr std::uint64_t maxIssued = 6;

} // namespace

Result<> ConnIDGenerator::issueNewConnID() {
    auto id = registry_->AddConnectionID();
    if (!id) return fail(id.error());
    // The number advances only once the registry has given an ID, so a failure leaves no gap in
    // the sequence.
    active_.emplace(++highestSeq_, *id);
    queueControlFrame_(NewConnectionIDFrame{.SequenceNumber = highestSeq_,
                                            .ConnectionID = *id,
                                            .StatelessResetToken = registry_->GetStatelessResetToken(*id)});
    return {};
}

Result<> ConnIDGenerator::SetMaxActiveConnIDs(std::uint64_t limit) {
    if (!issuesIDs_) return {};
    // The initial ID counts too: a limit of 8 is cut to 6, so five more are issued, numbered 1 to
    // 5.
    while (active_.size() < std::min(limit, maxIssued))
        if (auto issued = issueNewConnID(); !issued) return issued;
    return {};
}

Result<> ConnIDGenerator::Retire(std::uint64_t sequenceNumber, const ConnectionID& sentWith, Time expiry) {
    auto violation = [](std::string text) {
        return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, std::move(text)));
    };
    if (sequenceNumber > highestSeq_)
        return violation(fmt::format("retired connection ID {} (highest issued: {})", sequenceNumber, highestSeq_));
    const auto retired = active_.find(sequenceNumber);
    // It was retired before; a repeated frame does no harm and brings no second replacement.
    if (retired == active_.end()) return {};
    if (retired->second == sentWith)
        return violation(
            fmt::format("retired connection ID {} ({}), which was used as the Destination Connection ID on "
                        "this packet",
                        sequenceNumber, sentWith.String()));
    retired_.emplace(expiry, retired->second);
    active_.erase(retired);
    // Each retired ID is replaced, which keeps the number of active ones level, except for the
    // initial ID with number 0.
    return sequenceNumber == 0 ? Result<>() : issueNewConnID();
}

void ConnIDGenerator::RemoveRetiredConnIDs(Time now) {
    for (; !retired_.empty() && retired_.begin()->first <= now; retired_.erase(retired_.begin()))
        registry_->RemoveConnectionID(retired_.begin()->second);
}

// Includes the retired IDs whose time isn't over, as they are still registered.
std::vector<ConnectionID> ConnIDGenerator::all() const {
    std::vector<ConnectionID> ids;
    for (const auto& [sequenceNumber, id] : active_) ids.push_back(id);
    for (const auto& [expiry, id] : retired_) ids.push_back(id);
    return ids;
}

void ConnIDGenerator::RemoveAll() {
    for (const ConnectionID& id : all()) registry_->RemoveConnectionID(id);
}

} // namespace engine::quic
