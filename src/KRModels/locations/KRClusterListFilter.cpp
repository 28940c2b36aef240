/*
 * Looks up what the picker shows for each filter. One table, tab, holds per filter the word used
 * in its text keys and two flags. Apart from two fixed titles, the texts go through text, which
 * builds the key from that word, while the flag functions read the row directly.
 */
#include "KRModels/locations/KRClusterListFilter.h"

#include "Localizations/ClustersList.h"

namespace kestovane {

using enum KRClusterListFilter;

namespace {

struct Tab {
    std::string_view name; // within the keys of its texts
    bool hasHeader;
    bool hasOptimalItems;
};

constexpr Tab tab(KRClusterListFilter filter) {
    switch (filter) {
    case locations: return {"locations", true, true};
    case virtual_: return {"virtual", true, false};
    case p2p: return {"p2p", true, false};
    case staticIP: return {"static", true, false};
    case multiHop: return {"multihop", true, false};
    case menuPopUp: return {"menuPopUp", false, false};
    case spotlight: return {"spotlight", false, true};
    case all: return {"all", false, false};
    case physical:
    case obfuscated: break;
    }
    return {"physical", false, true};
}

std::string text(KRClusterListFilter filter, const char* kind) {
    // For staticIP and "_title" the key is "cluster_list_filter_static_title"; the word in it is
    // not the raw value "static_ip".
    return L10n::tr(L10n::ClustersList::_table, "cluster_list_filter_" + std::string(tab(filter).name) + kind);
}

} // namespace

std::vector<KRClusterListFilter> clusterListFiltersToFecth(KRClusterListFilter filter) {
    // These four are fetched as themselves. The other tabs, physical and virtual_ included, draw
    // on the same three lists.
    if (filter == obfuscated || filter == all || filter == menuPopUp || filter == spotlight) return {filter};
    return {locations, staticIP, multiHop};
}

std::string localizedTitle(KRClusterListFilter filter) {
    // Names that no language translates.
    if (filter == p2p) return "P2P";
    if (filter == multiHop) return "MultiHop";
    return text(filter, "_title");
}
std::string localizedDescription(KRClusterListFilter filter) { return text(filter, "_description"); }
std::string localizedQuestion(KRClusterListFilter filter) { return text(filter, "_question"); }

bool isSectionHeaderAvailable(KRClusterListFilter filter) { return tab(filter).hasHeader; }
bool hasOptimalItems(KRClusterListFilter filter) { return tab(filter).hasOptimalItems; }

} // namespace kestovane
