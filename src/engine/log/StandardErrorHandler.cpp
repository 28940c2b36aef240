/*
 * Turns a record into one line of text on standard error. `WithAttrs` renders its attributes once
 * and keeps them as text, which `Handle` puts between the message and the record's own attributes.
 * `WithAttrs` and `WithGroup` change a copy, so the handler they are called on stays the same.
 */
#include "engine/log/StandardErrorHandler.h"

#include <ctime>
#include <fmt/format.h>
#include <unistd.h>

namespace engine::log {

static std::string nameOf(Level level) {
    switch (level) {
    case Level::debug: return "DEBUG";
    case Level::info: return "INFO";
    case Level::warning: return "WARN";
    case Level::error: return "ERROR";
    }
    // The sign is always shown: a level of value 2 that has no name gives "LEVEL+2".
    return fmt::format("LEVEL{:+}", static_cast<int>(level));
}

// Each attribute brings its own leading space, so results can be joined as they are, and no
// attributes give an empty text.
static std::string textOf(const Attributes& attributes, const std::string& group) {
    std::string text;
    for (const Attribute& attribute : attributes) {
        if (const auto* loggable = std::get_if<Loggable>(&attribute.value))
            text += fmt::format(" {}{}={{\"x-global-transaction-id\":\"{}\"}}", group, attribute.key,
                                loggable->GlobalTransactionID);
        else
            text += fmt::format(" {}{}={}", group, attribute.key, std::get<std::string>(attribute.value));
    }
    return text;
}

platform::Result<> StandardErrorHandler::Handle(const platform::Context&, const Record& record) {
    auto seconds = static_cast<std::time_t>(record.time.secondsSince1970);
    std::tm local{};
    ::localtime_r(&seconds, &local);
    // tm_year counts from 1900 and tm_mon from 0: December 2026 is held as 126 and 11.
    std::string line =
        fmt::format("{:04}/{:02}/{:02} {:02}:{:02}:{:02} {} {}{}{}\n", local.tm_year + 1900, local.tm_mon + 1,
                    local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, nameOf(record.level), record.message,
                    attributes_, textOf(record.attributes, group_));
    // One call, so that lines of several threads don't mix.
    if (::write(STDERR_FILENO, line.data(), line.size()) < 0) return platform::fail(platform::lastPosixError("write"));
    return {};
}

std::shared_ptr<Handler> StandardErrorHandler::WithAttrs(const Attributes& attributes) {
    auto copy = std::make_shared<StandardErrorHandler>(*this);
    // Uses the group of this moment; a later `WithGroup` doesn't rename what is already rendered.
    copy->attributes_ += textOf(attributes, group_);
    return copy;
}

std::shared_ptr<Handler> StandardErrorHandler::WithGroup(const std::string& name) {
    auto copy = std::make_shared<StandardErrorHandler>(*this);
    // Groups nest: "a" and then "b" make the prefix "a.b.".
    copy->group_ += name + ".";
    return copy;
}

} // namespace engine::log
