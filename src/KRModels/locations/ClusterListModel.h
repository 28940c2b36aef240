#pragma once
// What the location picker shows: sections of rows, laid out as one flat list.

#include "KRModels/locations/ClusterSelection.h"
#include "KRModels/locations/KRClusterListFilter.h"

namespace kestovane {

class ClusterListModel {
public:
    using SortOption = ClusterListSortOption;
    using ClusterSelection = kestovane::ClusterSelection;

    /// Rows of one kind. Sections of the same type are equal, whatever their rows.
    struct Section {
        struct Region {
            std::shared_ptr<const KRCluster::Location::Country::Region> region; // never null
            auto identity() const { return std::tie(*region); }
        };
        struct SectionType {
            /// In the order of the sections. Those of regions follow, then the list of a filter.
            CODING_NESTED_ENUM_NAMES(Fixed, header, optimal, recents, favourites)

            std::variant<Fixed, Region, KRClusterListFilter> value;
            auto identity() const { return std::tie(value); }

            bool isSectionHeaderAvailable() const;
            std::optional<std::string> localizedTitle() const;
        };

        struct Item {
            /// A city of a location. Its rows are told apart by the city alone.
            struct Location {
                std::shared_ptr<const KRCluster::Location> location; // never null, like the next
                std::shared_ptr<const KRCluster> cluster;
                auto identity() const { return std::tie(*location); }
            };

            /// A header, an optimal choice, a section's title, a country, a location or a city.
            std::variant<KRClusterListFilter, ClusterSelection::OptimalType, SectionType, ClusterSelection::Country,
                         ClusterSelection::Cluster, Location>
                row;
            auto identity() const { return std::tie(row); }

            /// What the user picks with the row; nothing for headers and titles.
            std::optional<ClusterSelection> selection() const;
            /// The optimal choices that a filter's list offers.
            static std::vector<Item> optimalItems(KRClusterListFilter);
        };

        SectionType type;
        std::vector<Item> items;
        auto identity() const { return std::tie(type); }

        auto begin() const { return items.begin(); }
        auto end() const { return items.end(); }
        std::size_t size() const { return items.size(); }
        const Item& operator[](std::ptrdiff_t) const; // as in the model
    };
    using Item = Section::Item;

    /// Makes the picker's rows from its locations. They run on the caller's thread.
    struct Builder {
        /// The sections of a filter. The search term doesn't choose the locations (LocationSearch.h does): with one,
        /// the list stands alone, without optimal choices and favourites.
        static ClusterListModel model(const KRClusters&, KRClusterListFilter, const std::string& searchTerm,
                                      SortOption);
        /// The three locations that were used last, the latest first.
        static std::vector<Item> recents(const KRClusters&, SortOption);
    };

    ClusterListModel(std::vector<Item> items = {}) : items_(std::move(items)) {}
    explicit ClusterListModel(const std::vector<Section>&);
    /// For a picker that has no locations yet.
    static ClusterListModel default_(KRClusterListFilter, SortOption);

    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }
    std::size_t size() const { return items_.size(); }
    /// Past either end stands the optimal location.
    const Item& operator[](std::ptrdiff_t) const;
    /// Puts `items` in the place of the rows from `begin` to before `end`, which must be there.
    void replaceSubrange(std::size_t begin, std::size_t end, const std::vector<Item>& items);

    friend bool operator==(const ClusterListModel&, const ClusterListModel&) = default;

private:
    std::vector<Item> items_;
};

bool isOrderedBefore(const ClusterListModel::Section&, const ClusterListModel::Section&, ClusterListSortOption);
bool isOrderedBefore(const ClusterListModel::Section::SectionType&, const ClusterListModel::Section::SectionType&,
                     ClusterListSortOption);
bool isOrderedBefore(const ClusterListModel::Item&, const ClusterListModel::Item&, ClusterListSortOption);
/// Of rows that have a date of last use, the earlier one comes first.
bool sortByDate(const ClusterListModel::Item&, const ClusterListModel::Item&, ClusterListSortOption);

} // namespace kestovane
