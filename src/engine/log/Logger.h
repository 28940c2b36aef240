#pragma once
// The engine's log. All of its code writes through the functions below, from any thread:
//
//     log::Debug("Dialing to UDP {}...", address);
//     log::Error("open session: {}", error.text());
//
// The lines go to standard error until the API layer installs a logger that forwards them to the host. Keys,
// passwords and other credentials never stand in a line.

#include "engine/log/Handler.h"

#include <fmt/format.h>

namespace engine::log {

/// A set of handlers, with attributes that every record carries. Copies are the same logger.
class Logger {
public:
    Logger();

    std::string ServiceName;
    std::string Region;
    std::string Country;
    std::string Location;

    /// Takes the texts above as the attributes, and starts with no handler.
    platform::Result<> Construct();
    /// Comes after `Construct`.
    void AddHandler(std::shared_ptr<Handler>);
    /// Makes it the one that the functions below write to.
    void SetAsDefault() const;

    bool Enabled(Level) const;
    /// Runs the handlers before it returns. A loggable without an identifier is given one; without a loggable
    /// the record has a fresh one.
    void log(Level, LoggableInterface*, std::string_view message) const;

    /// The one that `SetAsDefault` was last called on.
    static Logger Default();

private:
    struct State;
    std::shared_ptr<State> state_;
};

void Debug(LoggableInterface&, std::string_view message);
void Info(LoggableInterface&, std::string_view message);
void Warn(LoggableInterface&, std::string_view message);
void Error(LoggableInterface&, std::string_view message);

/// Formats the text only when some handler wants it, and not too many came with this format.
void write(Level, fmt::string_view format, fmt::format_args arguments);

/// The text of a line; nothing when it is to be left out. Others can cause some lines as fast as they like, with
/// packets that are no DNS message, say: of those with the same format, the log gets a hundred at once, then one a
/// second that tells how many are missing.
std::optional<std::string> rationed(fmt::string_view format, fmt::format_args arguments);

template <class... A>
void Debug(fmt::format_string<A...> format, A&&... arguments) {
    write(Level::debug, format, fmt::make_format_args(arguments...));
}
template <class... A>
void Info(fmt::format_string<A...> format, A&&... arguments) {
    write(Level::info, format, fmt::make_format_args(arguments...));
}
template <class... A>
void Warn(fmt::format_string<A...> format, A&&... arguments) {
    write(Level::warning, format, fmt::make_format_args(arguments...));
}
template <class... A>
void Error(fmt::format_string<A...> format, A&&... arguments) {
    write(Level::error, format, fmt::make_format_args(arguments...));
}

} // namespace engine::log
