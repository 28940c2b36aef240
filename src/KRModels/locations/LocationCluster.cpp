#include "KRModels/locations/LocationCluster.h"

#include "KRModels/AppFoundation/Constants.h"

namespace kestovane {

bool LocationCluster::isTemporaryMultihopLocation() const {
    return id == Constants::temporaryMultihopLocationId.text();
}

} // namespace kestovane
