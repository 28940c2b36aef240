/*
 * Builds the text for one stream event and writes it to the logger, at the level the caller gives
 * or else at one picked from the kind of event.
 */
#include "KRModels/AppFoundation/SignalsLogging.h"

namespace kestovane::Signals {

namespace {

LogLevel usualLevel(StreamEventKind kind) {
    switch (kind) {
    case StreamEventKind::value:
    case StreamEventKind::completed:
    case StreamEventKind::disposed: return LogLevel::debug;
    case StreamEventKind::failed: return LogLevel::error;
    default: return LogLevel::verbose;
    }
}

} // namespace

void logStreamEvent(StreamEventKind kind, const std::string& identifier, const std::string& description,
                    const KRLogger& logger, std::optional<LogLevel> level, CallSite site) {
    std::string text = "[" + identifier + "] " + std::string(coding::caseName(kind));
    if (!description.empty()) text += " " + description;
    // A level from the caller wins over the usual one, so with `off` even a failure goes unlogged.
    switch (level.value_or(usualLevel(kind))) {
    case LogLevel::off: return;
    case LogLevel::error: return logger.error(text, {}, site);
    case LogLevel::warning: return logger.warning(text, {}, site);
    case LogLevel::info: return logger.info(text, {}, site);
    case LogLevel::debug: return logger.debug(text, {}, site);
    case LogLevel::verbose:
    case LogLevel::all: return logger.verbose(text, {}, site);
    }
    // Only a level from the caller can get here, as `usualLevel` returns none but those handled
    // above; that is why `*level` holds a value.
    logger.warning("Unrecognised log level: " + kestovane::description(*level), {}, site);
    logger.verbose(text, {}, site);
}

} // namespace kestovane::Signals
