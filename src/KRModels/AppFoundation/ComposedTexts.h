#pragma once
// Texts that are filled with other texts, as overloads beside those that are made from the tables. Callable from any
// thread.

#include "KRModels/AppFoundation/AttributedText.h"
#include "KRModels/locations/KRCluster.h"

#include <concepts>
#include <functional>
#include <string_view>

namespace kestovane::L10n {

namespace Connection {
/// Country and city.
std::string clusterFullTitle(const KRCluster&);
/// The countries in which the traffic enters and leaves the VPN; the first alone when there is no exit location.
std::string multihopConnectionDescription(const KRCluster&);
} // namespace Connection

namespace Error {
/// That turning the feature on or off needs a new connection. The flag is nothing but a bool: a text would become one.
std::string vpnReconnectionNeededMessage(std::same_as<bool> auto isEnabled, std::string_view featureName);
} // namespace Error

namespace Onboarding {
std::string permissionsNeagentDescription();
std::string permissionsVpnConfigurationDescription();
} // namespace Onboarding

namespace DataUsageCovenant {
/// What the user agrees to. `width` measures a text as it will be drawn: the lines of the list's items are aligned.
AttributedText
dataUsageCovenantAttributedString(const std::string& font, const std::string& color, bool isUserAuthorized,
                                  const std::function<double(const std::string&, const TextAttributes&)>& width);
} // namespace DataUsageCovenant

} // namespace kestovane::L10n
