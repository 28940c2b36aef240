#include "PacketTunnel_Tellun/network/NetworkInfo.h"

#include <utility>

namespace kestovane {

using platform::InterfaceType;
using platform::NetworkPath;

namespace {

std::optional<InterfaceType> typeOf(const NetworkPath& path) {
    for (InterfaceType type : {InterfaceType::wifi, InterfaceType::cellular, InterfaceType::wiredEthernet,
                               InterfaceType::loopback, InterfaceType::other})
        if (path.usesInterfaceType(type)) return type;
    return std::nullopt;
}

std::optional<std::string> firstName(const NetworkPath& path, InterfaceType type) {
    for (const auto& interface : path.availableInterfaces)
        if (interface.type == type) return interface.name;
    return std::nullopt;
}

} // namespace

NetworkInfo::NetworkInfo(const NetworkPath& path)
    : interfaceType(typeOf(path)), ssid(firstName(path, InterfaceType::wifi)),
      cellularGeneration(firstName(path, InterfaceType::cellular)), isExpensive(path.isExpensive),
      isConstrained(path.isConstrained), pathStatus(path.status) {}

bool NetworkInfo::isRealChange(const NetworkInfo& from, bool ignoresOtherInterfaceChanges) const {
    if (ignoresOtherInterfaceChanges && interfaceType == InterfaceType::other) return false;
    if (interfaceType != from.interfaceType) return true;
    if (interfaceType == InterfaceType::wifi) return ssid != from.ssid;
    if (interfaceType == InterfaceType::cellular) return cellularGeneration != from.cellularGeneration;
    return false;
}

NetworkHistory::Change NetworkHistory::add(const NetworkInfo& next) {
    std::optional<NetworkInfo> previous = std::exchange(last_, next);
    if (!previous) {
        if (next.isSatisfied()) lastStable_ = next;
        return {};
    }
    if (!next.isSatisfied()) return {.isLost = previous->isSatisfied()};

    Change change{.isRestored = !previous->isSatisfied()};
    const NetworkInfo reference = lastStable_.value_or(*previous);
    if (!ignoresOtherInterfaceChanges_ || next.interfaceType != InterfaceType::other) lastStable_ = next;
    if (next.isRealChange(reference, ignoresOtherInterfaceChanges_)) change.replaced = reference;
    return change;
}

} // namespace kestovane
