#pragma once

#include "coding/Record.h"
#include "platform/Clock.h"

#include <string>

namespace kestovane {

/// The tunnel went over to another address of its server.
struct IPChangeEvent {
    std::string id; // a UUID
    std::string hostName;
    std::string changedFrom; // empty when no address was known
    platform::Date date;
    CODING_RECORD(IPChangeEvent, id, hostName, changedFrom, date)

    IPChangeEvent() = default; // to be read into
    /// Gives the event an identifier of its own.
    IPChangeEvent(std::string hostName, std::string changedFrom, platform::Date date);
};

} // namespace kestovane
