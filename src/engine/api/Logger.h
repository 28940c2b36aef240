#pragma once

#include "engine/log/Logger.h"
#include "platform/Published.h"

namespace engine::api {

/// The host's logger: gets the engine's records, and the lines of this layer. Before the host has set one, lines are
/// discarded.
class HostLogger final : public log::Handler {
public:
    using Function = std::function<void(log::Level, const std::string& message)>;
    static const std::shared_ptr<HostLogger>& shared();

    void set(Function function) { function_.store(std::make_shared<const Function>(std::move(function))); }
    void write(log::Level level, const std::string& message) const {
        if (auto function = function_.load()) (*function)(level, message);
    }

    template <class... A>
    static void Debug(fmt::format_string<A...> format, A&&... arguments) {
        shared()->write(log::Level::debug, fmt::format(format, std::forward<A>(arguments)...));
    }
    template <class... A>
    static void Info(fmt::format_string<A...> format, A&&... arguments) {
        shared()->write(log::Level::info, fmt::format(format, std::forward<A>(arguments)...));
    }
    template <class... A>
    static void Warn(fmt::format_string<A...> format, A&&... arguments) {
        shared()->write(log::Level::warning, fmt::format(format, std::forward<A>(arguments)...));
    }
    template <class... A>
    static void Error(fmt::format_string<A...> format, A&&... arguments) {
        shared()->write(log::Level::error, fmt::format(format, std::forward<A>(arguments)...));
    }

    // As the engine's handler it passes on levels and messages; attributes have no place in a host's log.
    bool Enabled(const platform::Context&, log::Level) const override { return true; }
    platform::Result<> Handle(const platform::Context&, const log::Record& record) override {
        write(record.level, record.message);
        return {};
    }
    std::string Identifier() const override { return "host"; }
    std::shared_ptr<log::Handler> WithAttrs(const log::Attributes&) override { return shared(); }
    std::shared_ptr<log::Handler> WithGroup(const std::string&) override { return shared(); }

private:
    platform::Published<const Function> function_;
};

} // namespace engine::api
