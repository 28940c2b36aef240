#pragma once
// Finding locations by what the user types.

#include "KRModels/locations/KRCluster.h"

#include <set>

namespace kestovane {

/// The words of a text, and its initials as one more, without regard to case and accents. Single characters are none.
std::set<std::string> searchStrings(const std::string&);

// The words under which each can be found. They are made anew at each call.
std::set<std::string> searchStrings(const KRCluster&);
std::set<std::string> searchStrings(const KRCluster::Location&);
std::set<std::string> searchStrings(const KRCluster::Location::Country&);
std::set<std::string> searchStrings(const KRCluster::Location::Country::Region&);

/// A list of locations that is searched with every letter typed. All words are made once, with the list: make a new one
/// when the preferred locale has changed.
class LocationSearch {
public:
    /// Hand in a sorted list: its matches are then quickly sorted again.
    explicit LocationSearch(KRClusters clusters);

    /// The locations that have, for every word of the term, a word that begins with it; in the list's order.
    /// Punctuation separates words, too.
    KRClusters matching(const std::string& searchTerm) const;

private:
    KRClusters clusters_;
    std::vector<std::string> words_; // of each location, with a space before each
};

} // namespace kestovane
