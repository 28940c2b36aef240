#pragma once

#include "coding/Record.h"
#include "platform/store/StoredClass.h"

#include <string>

namespace kestovane {

/// A server through which a location is entered in restricted mode.
struct UnrestrictedServer {
    std::string id;    // an upper-case UUID
    std::string entry; // its addresses, encrypted as they come
    CODING_RECORD(UnrestrictedServer, id, entry)
    STORED_CLASS(UnrestrictedServer, id)
};

} // namespace kestovane
