#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The tabs of the location picker, in the order in which they come.
CODING_ENUM(KRClusterListFilter, std::string_view, (locations, "locations"), (physical, "physical"),
            (virtual_, "virtual"), (p2p, "p2p"), (staticIP, "static_ip"), (multiHop, "multiHop"),
            (menuPopUp, "menu_popup"), (spotlight, "spotlight"), (obfuscated, "obfuscated"), (all, "all"))

/// The filters whose locations a tab's list is made from.
std::vector<KRClusterListFilter> clusterListFiltersToFecth(KRClusterListFilter);

std::string localizedTitle(KRClusterListFilter);
std::string localizedDescription(KRClusterListFilter);
std::string localizedQuestion(KRClusterListFilter);

constexpr bool isDescriptionVisible(KRClusterListFilter filter) {
    return filter == KRClusterListFilter::virtual_ || filter == KRClusterListFilter::p2p;
}
constexpr bool isRecentSectionAvailable(KRClusterListFilter) { return false; }
/// Whether the list has a title of its own.
bool isSectionHeaderAvailable(KRClusterListFilter);
/// Whether the application's own choices stand above the list.
bool hasOptimalItems(KRClusterListFilter);

} // namespace kestovane

/// Those that the user can choose from.
template <>
inline std::vector<kestovane::KRClusterListFilter> coding::allCases<kestovane::KRClusterListFilter>() {
    using enum kestovane::KRClusterListFilter;
    return {physical, virtual_, p2p, multiHop, staticIP};
}
