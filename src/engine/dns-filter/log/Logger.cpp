#include "engine/dns-filter/log/Logger.h"

#include "engine/log/Logger.h"

namespace engine::dns_filter::log {

void Logger::write(Level level, fmt::string_view format, fmt::format_args arguments) const {
    if (const auto text = engine::log::rationed(format, arguments))
        logFunc_(level, static_cast<std::int64_t>(platform::Clock::system().date().secondsSince1970), *text);
}

} // namespace engine::dns_filter::log
