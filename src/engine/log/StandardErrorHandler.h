#pragma once

#include "engine/log/Handler.h"

namespace engine::log {

/// Writes "2026/12/25 00:30:41 INFO message key=value …" to standard error, from level info on: where the
/// engine's lines go until the host has given a logger of its own.
class StandardErrorHandler final : public Handler {
public:
    bool Enabled(const platform::Context&, Level level) const override { return level >= Level::info; }
    platform::Result<> Handle(const platform::Context&, const Record&) override;
    std::string Identifier() const override { return "stderr"; }
    std::shared_ptr<Handler> WithAttrs(const Attributes&) override;
    std::shared_ptr<Handler> WithGroup(const std::string& name) override;

private:
    std::string attributes_; // as they stand in the line
    std::string group_;      // "" or "name."
};

} // namespace engine::log
