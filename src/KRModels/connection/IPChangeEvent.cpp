/*
 * Gives a newly built event a random UUID, so that two with equal contents have different
 * identifiers.
 */
#include "KRModels/connection/IPChangeEvent.h"

#include "platform/Uuid.h"

namespace kestovane {

IPChangeEvent::IPChangeEvent(std::string hostName, std::string changedFrom, platform::Date date)
    : id(platform::Uuid::random().text()), hostName(std::move(hostName)), changedFrom(std::move(changedFrom)),
      date(date) {}

} // namespace kestovane
