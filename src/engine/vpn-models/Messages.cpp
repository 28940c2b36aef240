/*
 * Completes the JSON of a message in place. Each codingUpgrade passes its own type to fillIn,
 * which takes the missing values from a default-constructed record.
 */
#include "engine/vpn-models/Messages.h"

#include "coding/Json.h"

namespace engine::vpn_models {

namespace {

/// Gives keys that are absent or null the value of an empty record.
template <class T>
void fillIn(Json& json) {
    // Encoded once for each T, at the first call. A "link_mtu" that is absent or null becomes 0,
    // while one of 1400 stays, as do keys that the record doesn't know.
    static const Json empty = coding::encode(T{});
    for (const auto& [key, value] : empty.items())
        if (!json.contains(key) || json[key].is_null()) json[key] = value;
}

} // namespace

void ConnectClientMessage::codingUpgrade(Json& json) { fillIn<ConnectClientMessage>(json); }
void RekeyClientMessage::codingUpgrade(Json& json) { fillIn<RekeyClientMessage>(json); }
void UpdateClientMessage::codingUpgrade(Json& json) { fillIn<UpdateClientMessage>(json); }
void DisconnectClientMessage::codingUpgrade(Json& json) { fillIn<DisconnectClientMessage>(json); }
void SessionServerMessage::codingUpgrade(Json& json) { fillIn<SessionServerMessage>(json); }
void SelfhealingRequest::codingUpgrade(Json& json) { fillIn<SelfhealingRequest>(json); }
void SelfhealingResponse::codingUpgrade(Json& json) { fillIn<SelfhealingResponse>(json); }

} // namespace engine::vpn_models
