#pragma once

#include "platform/Property.h"

namespace platform::store {

/// The bytes that a store keeps for a value, lists and dictionaries included.
Bytes encodeProperty(const Property&);
/// Nothing for any other bytes.
std::optional<Property> decodeProperty(ByteView);

} // namespace platform::store
