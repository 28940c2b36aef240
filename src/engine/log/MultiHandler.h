#pragma once

#include "engine/log/Handler.h"

namespace engine::log {

/// Several handlers that act as one. Never changes once made.
class multiHandler final : public Handler {
public:
    multiHandler() = default;
    explicit multiHandler(std::vector<std::shared_ptr<Handler>> handlers) : handlers_(std::move(handlers)) {}

    /// True when any handler is.
    bool Enabled(const platform::Context&, Level) const override;
    /// Every handler that is enabled at the record's level gets it; the failures are joined.
    platform::Result<> Handle(const platform::Context&, const Record&) override;
    std::string Identifier() const override { return "multi"; }
    std::shared_ptr<Handler> WithAttrs(const Attributes&) override;
    std::shared_ptr<Handler> WithGroup(const std::string& name) override;

    std::shared_ptr<multiHandler> with(std::shared_ptr<Handler> another) const;

private:
    std::vector<std::shared_ptr<Handler>> handlers_;
};

} // namespace engine::log
