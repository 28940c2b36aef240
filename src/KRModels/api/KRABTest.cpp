/*
 * Converts an experiment between its typed record and JSON, with Coded as the step between. The
 * configuration carries no mark of its own type, so decoding picks the reader from the table by
 * the experiment's key. An unreadable configuration costs just itself, while an error in the
 * surrounding record fails the whole decoding.
 */
#include "KRModels/api/KRABTest.h"

#include "KRModels/features/ABTest.h"
#include "coding/Json.h"

using namespace kestovane;

namespace {

/// The record as it stands in JSON; the form of the configuration depends on the experiment.
struct Coded {
    std::string test, variant;
    bool analytics = true;
    std::optional<coding::Json> config;
    CODING_RECORD(Coded, test, variant, analytics, config)
    static constexpr std::string_view codingDefaults[] = {"analytics"};
};

// Drops the decoding error on purpose of the return type: the caller sees an empty optional, not a
// failure.
template <class Config>
std::optional<ABTestConfig> read(const coding::Json& json) {
    auto config = coding::decode<Config>(json);
    return config ? std::optional<ABTestConfig>(*config) : std::nullopt;
}

// An experiment without a row here loses its configuration in decoding, and encoding the record
// again then leaves it out. A new configuration type needs a row as well as a place in
// ABTestConfig.
const struct {
    ABTestType type;
    std::optional<ABTestConfig> (*read)(const coding::Json&);
} configs[] = {
    {ABTestType::featureLanguageRemoval, read<LanguageRemovalABTestConfig>},
    {ABTestType::featureConnectionRating, read<ConnectionRatingABTestConfig>},
    {ABTestType::appRatingConfig, read<AppRatingABTestConfig>},
    {ABTestType::mtuConfig, read<MtuABTestConfig>},
};

} // namespace

coding::Json coding::Codec<KRABTest>::encode(const KRABTest& record) {
    Coded coded{record.test, record.variant, record.analytics, std::nullopt};
    if (record.config)
        coded.config = std::visit([](const auto& config) { return coding::encode(config); }, *record.config);
    return coding::encode(coded);
}

platform::Result<KRABTest> coding::Codec<KRABTest>::decode(const Json& json, const Path& path) {
    Result<Coded> coded = coding::decode<Coded>(json, path);
    if (!coded) return platform::fail(coded.error());
    KRABTest record{coded->test, coded->variant, coded->analytics, std::nullopt};
    for (const auto& [type, read] : configs)
        if (coded->config && coded->test == coding::rawValue(type)) record.config = read(*coded->config);
    return record;
}
