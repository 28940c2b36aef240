#pragma once

#include "coding/Json.h"

namespace kestovane {

/// An element of a JSON list that may be malformed without spoiling the others: std::vector<DecodingResult<User>>.
template <class T>
class DecodingResult {
public:
    DecodingResult(platform::Result<T> result) : result_(std::move(result)) {}

    std::optional<T> value() const { return result_ ? std::optional<T>(*result_) : std::nullopt; }
    /// What was wrong with it.
    std::optional<coding::DecodingError> error() const {
        return result_ ? std::nullopt : std::optional(*result_.error().template as<coding::DecodingError>());
    }

private:
    platform::Result<T> result_;
};

} // namespace kestovane

template <class T>
struct coding::Codec<kestovane::DecodingResult<T>> {
    /// A malformed element is null: that is malformed too.
    static Json encode(const kestovane::DecodingResult<T>& result) {
        auto value = result.value();
        return value ? coding::encode<T>(*value) : Json();
    }
    /// Only fails with what a type's own codec reports besides decoding errors.
    static Result<kestovane::DecodingResult<T>> decode(const Json& json, const Path& path) {
        Result<T> value = coding::decode<T>(json, path);
        if (!value && !value.error().template as<DecodingError>()) return platform::fail(value.error());
        return kestovane::DecodingResult<T>(std::move(value));
    }
};
