#pragma once
// How the settings store keeps identifiers; the programs read each other's.

#include "platform/Property.h"
#include "platform/Uuid.h"

namespace kestovane {

/// One identifier: its text.
struct DefaultsUUIDBridge {
    static std::optional<platform::Property> save(const platform::Uuid&);
    /// Nothing for any other value.
    static std::optional<platform::Uuid> load(const platform::Property&);
};

/// A list: the texts in one, joined with ",".
struct DefaultsUUIDArrayBridge {
    static std::optional<platform::Property> save(const std::vector<platform::Uuid>&);
    /// Pieces that are no identifiers are left out; only a value that is no text is nothing.
    static std::optional<std::vector<platform::Uuid>> load(const platform::Property&);
};

} // namespace kestovane
