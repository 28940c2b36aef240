#pragma once

#include "KRModels/locations/LocationOrder.h"
#include "platform/Error.h"

#include <variant>

namespace kestovane {

/// What the user picked in the location picker.
struct ClusterSelection {
    /// The application's own choice.
    CODING_NESTED_ENUM_NAMES(OptimalType, optimalLocation, neigbourCountry)

    // Pointers are never null.
    struct Country {
        std::shared_ptr<const KRCluster::Location::Country> country;
        bool isRecent = false; // taken from the recently used ones
        auto identity() const { return std::tie(*country, isRecent); }
    };
    struct Cluster {
        std::shared_ptr<const KRCluster> cluster;
        bool isRecent = false;
        auto identity() const { return std::tie(*cluster, isRecent); }
    };
    struct Region {
        std::shared_ptr<const KRCluster> cluster; // stands for its region
        auto identity() const { return std::tie(*cluster); }
    };

    std::variant<Country, Cluster, OptimalType, Region> choice;
    auto identity() const { return std::tie(choice); }

    /// A selection as the settings keep it, by identifiers alone. In JSON an object with one key:
    /// {"country":"DE"}, {"optimal":"neigbourCountry"}. Older forms are read as well: a bare UUID, a bare optimal
    /// choice, a bare code of two letters.
    struct Storable {
        struct Country {
            std::string code;
            friend bool operator==(const Country&, const Country&) = default;
        };
        struct Cluster {
            platform::Uuid id;
            friend bool operator==(const Cluster&, const Cluster&) = default;
        };
        struct Region {
            std::string code;
            friend bool operator==(const Region&, const Region&) = default;
        };
        std::variant<Country, Cluster, OptimalType, Region> choice;
        friend bool operator==(const Storable&, const Storable&) = default;
    };

    bool isOptimal() const { return std::holds_alternative<OptimalType>(choice); }
    Storable storableSelection() const;
    /// Null and nothing unless one location was picked.
    std::shared_ptr<const KRCluster> selectedCluster() const;
    std::optional<platform::Uuid> selectedClusterId() const;
};

std::string localizedTitle(ClusterSelection::OptimalType);

/// Optimal choices, regions, then countries, each before its own locations. Of two regions each comes before the other.
bool isOrderedBefore(const ClusterSelection& lhs, const ClusterSelection& rhs, ClusterListSortOption);

/// A country or one of its locations, which a selection or a row stands for.
struct PickedPlace {
    const KRCluster::Location::Country* country;
    const KRCluster* cluster; // null for the country
    bool isRecent;
};
bool isOrderedBefore(PickedPlace lhs, PickedPlace rhs, ClusterListSortOption, bool isSameCountry);

} // namespace kestovane

template <>
struct coding::Codec<kestovane::ClusterSelection::Storable> {
    static Json encode(const kestovane::ClusterSelection::Storable&);
    static platform::Result<kestovane::ClusterSelection::Storable> decode(const Json&, const Path&);
};
