#include "engine/log/Loggable.h"

#include "engine/log/UUID.h"

namespace engine::log {

void Loggable::CreateFromContext() {
    if (GlobalTransactionID.empty()) GlobalTransactionID = GenerateGlobalTransactionID();
}

void Loggable::MergeGlobalTransactionID(const LoggableInterface& other) {
    if (GlobalTransactionID.empty()) GlobalTransactionID = other.GetGlobalTransactionID();
}

platform::Result<> Loggable::SetGlobalTransactionID() {
    if (!GlobalTransactionID.empty()) return platform::fail("x-global-transaction-id already set");
    GlobalTransactionID = GenerateGlobalTransactionID();
    return {};
}

std::string Loggable::GenerateGlobalTransactionID() { return "req-" + UUID::NewUUID().String(); }

} // namespace engine::log
