#include "engine/dns-filter/log/Logger.h"

#include "platform/Clock.h"

namespace engine::dns_filter::log {

void Logger::write(Level level, const std::string& text) const {
    logFunc_(level, static_cast<std::int64_t>(platform::Clock::system().date().secondsSince1970), text);
}

} // namespace engine::dns_filter::log
