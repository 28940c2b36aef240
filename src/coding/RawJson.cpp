/*
 * Carries any JSON value as its text; on encoding, text that does not parse becomes null.
 */
#include "coding/RawJson.h"

#include "coding/Json.h"

namespace coding {

Json Codec<RawJson>::encode(const RawJson& value) { return parse(value.text).value_or(Json()); }

Result<RawJson> Codec<RawJson>::decode(const Json& json, const Path&) { return RawJson{textOf(json)}; }

} // namespace coding
