/*
 * Identifies and compares applications by signing id where there is one, and by path otherwise.
 */
#include "KRModels/features/AppMetadata.h"

#include "KRModels/AppFoundation/StringHelpers.h"

namespace kestovane {

bool operator==(const AppMetadata::Identified& a, const AppMetadata::Identified& b) {
    return isCanonicallyEqual(a.id, b.id);
}

std::optional<std::string> AppMetadata::signingIdValue() const {
    const auto* identified = std::get_if<Identified>(&signingId);
    return identified ? std::optional(identified->id) : std::nullopt;
}

std::string AppMetadata::identifier() const { return signingIdValue().value_or(path); }

bool operator==(const AppMetadata& a, const AppMetadata& b) {
    // One side without an id is enough to compare paths: a signed and an unsigned entry at "/A"
    // are equal.
    const auto left = a.signingIdValue(), right = b.signingIdValue();
    return left && right ? isCanonicallyEqual(*left, *right) : isCanonicallyEqual(a.path, b.path);
}

} // namespace kestovane
