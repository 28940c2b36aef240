#include "KRModels/connection/VPNServer.h"

namespace kestovane {

namespace {

template <class E>
std::optional<std::string> textOf(std::optional<E> value) {
    return value ? std::optional<std::string>(coding::rawValue(*value)) : std::nullopt;
}
template <class E>
std::optional<E> caseOf(const std::optional<std::string>& text) {
    return text ? coding::fromRaw<E>(*text) : std::nullopt;
}

} // namespace

VPNServer::VPNServer(const VPNServerData& data)
    : serverAddress(data.serverAddress), locationId(data.locationId),
      restrictedServerAddress(data.restrictedServerAddress), pubKey(data.pubKey),
      remoteIdentifier(data.remoteIdentifier), type(textOf(data.type)), vpnProtocol(textOf(data.vpnProtocol)),
      ipsAddress(data.ipsAddress.makeCopy()), fastestIp(data.fastestIp), countryCode(data.countryCode),
      locationName(data.locationName) {}

VPNServerData::VPNServerData(const VPNServer& server)
    : locationId(server.locationId), serverAddress(server.serverAddress),
      restrictedServerAddress(server.restrictedServerAddress), pubKey(server.pubKey),
      remoteIdentifier(server.remoteIdentifier), type(caseOf<KRClusterType>(server.type)),
      vpnProtocol(caseOf<KRVPNProtocol>(server.vpnProtocol)), ipsAddress(server.ipsAddress),
      fastestIp(server.fastestIp), countryCode(server.countryCode), locationName(server.locationName) {}

} // namespace kestovane
