/*
 * Connects the engine's default logger to the host's log function, through a single HostLogger
 * that lives as long as the process.
 */
#include "engine/api/Logger.h"

#include "engine/api/engine.h"

namespace engine::api {

const std::shared_ptr<HostLogger>& HostLogger::shared() {
    static const auto logger = std::make_shared<HostLogger>();
    return logger;
}

} // namespace engine::api

using engine::api::HostLogger;

void VPNClientSetLogger(void* context, Logger function) {
    HostLogger::shared()->set([=](engine::log::Level level, std::string message) {
        if (function) function(context, static_cast<int>(level), message.data());
    });
    // The host's function is already set, so the warning about a failed construction reaches it.
    engine::log::Logger logger;
    if (auto made = logger.Construct(); !made) return HostLogger::Warn("set default logger: {}", made.error().text());
    logger.AddHandler(HostLogger::shared());
    logger.SetAsDefault();
}
