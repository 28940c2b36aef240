#pragma once

#include "coding/Enum.h"
#include "platform/Error.h"
#include "platform/Uuid.h"

#include <variant>

namespace kestovane {

/// What the user picked in the location picker.
class ClusterSelection {
public:
    /// The application's own choice.
    CODING_NESTED_ENUM_NAMES(OptimalType, optimalLocation, neigbourCountry)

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
};

} // namespace kestovane

template <>
struct coding::Codec<kestovane::ClusterSelection::Storable> {
    static Json encode(const kestovane::ClusterSelection::Storable&);
    static platform::Result<kestovane::ClusterSelection::Storable> decode(const Json&, const Path&);
};
