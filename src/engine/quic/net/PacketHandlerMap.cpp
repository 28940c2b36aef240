/*
 * Leads each packet to its connection by connection ID, and finds connections by stateless reset
 * token. An ID belongs either to a living connection, held weakly, or to a closed one, for which
 * the map itself repeats the close packet. One mutex guards both tables, but handlers are called
 * without it.
 */
#include "engine/quic/net/PacketHandlerMap.h"

#include <bit>
#include <fmt/ranges.h>
#include <set>

namespace engine::quic {

namespace {

std::string textOf(const std::vector<ConnectionID>& ids) {
    std::vector<std::string> texts;
    for (const ConnectionID& id : ids) texts.push_back(id.String());
    return fmt::format("[{}]", fmt::join(texts, " "));
}

} // namespace

// False when the map is closed or the ID is taken; the present holder then keeps it.
bool PacketHandlerMap::Add(const ConnectionID& id, std::weak_ptr<packetHandler> handler) {
    std::lock_guard guard(mutex_);
    if (isClosed_) return false;
    const bool added = handlers_.try_emplace(id, Entry{std::move(handler), nullptr}).second;
    if (added)
        logger_.Debugf("Adding connection ID {}.", id.String());
    else
        logger_.Debugf("Not adding connection ID {}, as it already exists.", id.String());
    return added;
}

void PacketHandlerMap::Remove(const ConnectionID& id) {
    std::lock_guard guard(mutex_);
    handlers_.erase(id);
    logger_.Debugf("Removing connection ID {}.", id.String());
}

void PacketHandlerMap::AddResetToken(const StatelessResetToken& token, std::weak_ptr<packetHandler> handler) {
    std::lock_guard guard(mutex_);
    // Unlike Add, a later handler takes the token over.
    resetTokens_[token] = std::move(handler);
}

void PacketHandlerMap::RemoveResetToken(const StatelessResetToken& token) {
    std::lock_guard guard(mutex_);
    resetTokens_.erase(token);
}

void PacketHandlerMap::ReplaceWithClosed(std::shared_ptr<closedConn> closed) {
    std::lock_guard guard(mutex_);
    // All IDs share one object, and so one packet counter. The empty handler ends delivery to the
    // connection.
    for (const ConnectionID& id : closed->ids) handlers_.insert_or_assign(id, Entry{{}, closed});
    logger_.Debugf("Replacing connection for connection IDs {} with a closed connection.", textOf(closed->ids));
}

void PacketHandlerMap::RemoveClosed(const closedConn& closed) {
    std::lock_guard guard(mutex_);
    // The ID may have a new holder by now, which must stay.
    for (const ConnectionID& id : closed.ids)
        if (auto entry = handlers_.find(id); entry != handlers_.end() && entry->second.closed.get() == &closed)
            handlers_.erase(entry);
    logger_.Debugf("Removing connection IDs {} for a closed connection after it has been retired.", textOf(closed.ids));
}

// False only for an unknown ID. A packet for a connection that is already gone counts as handled.
bool PacketHandlerMap::Handle(const ConnectionID& id, receivedPacket& packet,
                              const std::function<void(ByteView)>& answer) {
    std::unique_lock lock(mutex_);
    const auto entry = handlers_.find(id);
    if (entry == handlers_.end()) return false;
    const auto handler = entry->second.handler.lock();
    const auto closed = entry->second.closed;
    lock.unlock();
    if (handler) handler->handlePacket(std::move(packet));
    // `packet` has been moved from if there was a handler, but such an entry has no `closed`, so
    // its address isn't read then.
    if (!closed || closed->closePacket.empty() || packet.remoteAddr != closed->remote) return true;
    const std::uint32_t count = ++closed->counter;
    // Answers packets 1, 2, 4, 8 and so on: 100 packets get 7 answers.
    if (!std::has_single_bit(count)) return true;
    logger_.Debugf("Received {} packets after sending CONNECTION_CLOSE. Retransmitting.", count);
    answer(closed->closePacket);
    return true;
}

std::shared_ptr<packetHandler> PacketHandlerMap::FindByResetToken(ByteView token) {
    StatelessResetToken key;
    // Another length would overrun the key or leave it partly filled.
    if (token.size() != key.size()) return nullptr;
    std::ranges::copy(token, key.begin());
    std::lock_guard guard(mutex_);
    const auto entry = resetTokens_.find(key);
    return entry == resetTokens_.end() ? nullptr : entry->second.lock();
}

std::vector<std::shared_ptr<packetHandler>> PacketHandlerMap::Close() {
    std::lock_guard guard(mutex_);
    // Add fails from now on, so no connection can join after the list is made. Entries stay, and
    // packets still reach them.
    isClosed_ = true;
    std::set<std::shared_ptr<packetHandler>> living; // each may have several IDs
    for (const auto& [id, entry] : handlers_) living.insert(entry.handler.lock());
    living.erase(nullptr);
    return {living.begin(), living.end()};
}

} // namespace engine::quic
