#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// How the user wants the location picker's rows ordered. Without arguments it is by name, ascending.
struct ClusterListSortOption {
    CODING_NESTED_ENUM_NAMES(SortField, alphabetically, byLoad)
    CODING_NESTED_ENUM_NAMES(SortDirection, ascending, descending)

    SortField field = SortField::alphabetically;
    SortDirection direction = SortDirection::ascending;
    CODING_RECORD(ClusterListSortOption, field, direction)

    static const ClusterListSortOption default_;
    static const ClusterListSortOption byLoadAscending;

    ClusterListSortOption settingSortField(SortField other) const { return {other, direction}; }
    ClusterListSortOption settingDirection(SortDirection other) const { return {field, other}; }
};

inline constexpr ClusterListSortOption ClusterListSortOption::default_{};
inline constexpr ClusterListSortOption ClusterListSortOption::byLoadAscending{SortField::byLoad};

} // namespace kestovane
