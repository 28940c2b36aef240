/*
 * Routes log lines to a set of handlers. The free functions load the default logger, whose `log`
 * builds a record and hands it to the current multiHandler. Copies of a Logger share one State,
 * where the set is replaced and not altered, so a writer keeps the set it loaded while
 * `AddHandler` stores a new one.
 */
#include "engine/log/Logger.h"

#include "engine/log/MultiHandler.h"
#include "engine/log/StandardErrorHandler.h"
#include "platform/Published.h"
#include "platform/Ration.h"

#include <map>

namespace engine::log {

struct Logger::State {
    Attributes attributes;
    std::mutex adding;
    platform::Published<multiHandler> handler{std::make_shared<multiHandler>()};
};

// Both outlive every thread that may still write.
static const platform::Context& background() {
    static const auto* context = new platform::Context();
    return *context;
}
static platform::Published<const Logger>& defaultLogger() {
    static auto* logger = [] {
        Logger standard;
        standard.AddHandler(std::make_shared<StandardErrorHandler>());
        // The copy shares its State with `standard`, so the handler outlives the local.
        return new platform::Published<const Logger>(std::make_shared<const Logger>(standard));
    }();
    return *logger;
}

Logger::Logger() : state_(std::make_shared<State>()) {}

// Fills a new State and then puts it in place of the old one. Handlers added before are not
// carried over, and copies made before keep the old State.
platform::Result<> Logger::Construct() {
    auto state = std::make_shared<State>();
    state->attributes.push_back({"service_name", ServiceName});
    if (!Region.empty()) state->attributes.push_back({"region", Region});
    if (!Country.empty()) state->attributes.push_back({"country", Country});
    if (!Location.empty()) state->attributes.push_back({"location", Location});
    state_ = std::move(state);
    return {};
}

// Binds the attributes now, so they must be complete by this point. The mutex covers load and
// store together: otherwise two threads could extend the same old set, and one handler would be
// lost.
void Logger::AddHandler(std::shared_ptr<Handler> handler) {
    std::lock_guard guard(state_->adding);
    state_->handler.store(state_->handler.load()->with(handler->WithAttrs(state_->attributes)));
}

// The stored copy shares this logger's State, so handlers added to this one later also serve the
// default.
void Logger::SetAsDefault() const { defaultLogger().store(std::make_shared<const Logger>(*this)); }

Logger Logger::Default() { return *defaultLogger().load(); }

bool Logger::Enabled(Level level) const { return state_->handler.load()->Enabled(background(), level); }

void Logger::log(Level level, LoggableInterface* loggable, std::string_view message) const {
    // Comes before the level check, so the loggable gets its identifier even when no handler wants
    // the line.
    if (loggable) loggable->CreateFromContext();
    // Loaded once, so the check and the writing use the same set.
    auto handler = state_->handler.load();
    if (!handler->Enabled(background(), level)) return;

    Loggable data(loggable ? loggable->GetGlobalTransactionID() : Loggable::GenerateGlobalTransactionID());
    Record record{platform::Clock::system().date(), level, std::string(message), {{"loggable_data", std::move(data)}}};
    // A log line that can't be written has nowhere to be reported.
    static_cast<void>(handler->Handle(background(), record));
}

void Debug(LoggableInterface& loggable, std::string_view message) {
    defaultLogger().load()->log(Level::debug, &loggable, message);
}
void Info(LoggableInterface& loggable, std::string_view message) {
    defaultLogger().load()->log(Level::info, &loggable, message);
}
void Warn(LoggableInterface& loggable, std::string_view message) {
    defaultLogger().load()->log(Level::warning, &loggable, message);
}
void Error(LoggableInterface& loggable, std::string_view message) {
    defaultLogger().load()->log(Level::error, &loggable, message);
}

void write(Level level, fmt::string_view format, fmt::format_args arguments) {
    auto logger = defaultLogger().load();
    // Checked before `rationed`, so that lines nobody wants use up no ration.
    if (!logger->Enabled(level)) return;
    if (const auto text = rationed(format, arguments)) logger->log(level, nullptr, *text);
}

std::optional<std::string> rationed(fmt::string_view format, fmt::format_args arguments) {
    static auto& mutex = *new std::mutex;
    static auto& rations = *new std::map<std::string_view, platform::Ration>; // formats are texts of the program
    std::unique_lock lock(mutex);
    // The key compares by content: equal format texts share one ration, whatever their level or
    // place in the code.
    platform::Ration& ration = rations[{format.data(), format.size()}];
    const auto missing = ration.take();
    // Read under the same lock as `take`, before another thread can change the ration. The
    // formatting below needs no lock.
    const bool isLast = ration.isEmpty();
    lock.unlock();
    if (!missing) return std::nullopt;
    std::string text = fmt::vformat(format, arguments);
    // With 7 left out since the last line, the text ends in " (and 7 more like this)". With none
    // left out, the line that empties the ration announces the silence.
    if (*missing > 0)
        text += fmt::format(" (and {} more like this)", *missing);
    else if (isLast)
        text += " (more like this are only counted)";
    return text;
}

} // namespace engine::log
