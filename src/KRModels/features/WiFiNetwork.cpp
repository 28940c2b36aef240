#include "KRModels/features/WiFiNetwork.h"

#include "KRModels/AppFoundation/StringHelpers.h"

namespace kestovane {

bool operator==(const WiFiNetwork& a, const WiFiNetwork& b) {
    return a.type == b.type && isCanonicallyEqual(a.name, b.name);
}

} // namespace kestovane
