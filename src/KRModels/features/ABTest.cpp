/*
 * Gives an experiment its text forms, the one for analytics being built on the key.
 */
#include "KRModels/features/ABTest.h"

namespace kestovane {

ABTest::ABTest(ABTestType type, ABTestVariant variant, bool analytics, std::optional<ABTestConfig> config,
               std::optional<std::string> unknownType)
    : type_(type), variant_(variant), analytics_(analytics), config_(std::move(config)),
      unknownType_(std::move(unknownType)) {}

std::string ABTest::typeRawValue() const {
    // An unlisted key "test_999" comes back as "test_999"; without a kept text the result is
    // "unknown".
    if (type_ == ABTestType::unknown && unknownType_) return *unknownType_;
    return std::string(coding::rawValue(type_));
}

std::string ABTest::analyticsValue() const { return typeRawValue() + ":" + std::string(coding::rawValue(variant_)); }

} // namespace kestovane
