#pragma once

#include "KRModels/features/ABTestConfig.h"
#include "platform/Error.h"

namespace kestovane {

/// An experiment that the user takes part in, as the API assigns it. `ABTest` is the typed view.
struct KRABTest {
    std::string test; // the experiment's key
    std::string variant;
    bool analytics = true;
    /// Absent as well when it could not be read.
    std::optional<ABTestConfig> config;
    friend bool operator==(const KRABTest&, const KRABTest&) = default;
};

} // namespace kestovane

template <>
struct coding::Codec<kestovane::KRABTest> {
    static Json encode(const kestovane::KRABTest&);
    static platform::Result<kestovane::KRABTest> decode(const Json&, const Path&);
};
