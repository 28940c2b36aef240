#pragma once
// Where the engine's log records go. The API layer has a handler that forwards them to the host.

#include "engine/log/Loggable.h"
#include "platform/Context.h"

#include <variant>
#include <vector>

namespace engine::log {

/// Hosts may give other numbers; they count by their order.
enum class Level : int { debug = -4, info = 0, warning = 4, error = 8 };

struct Attribute {
    std::string key;
    std::variant<std::string, Loggable> value;
};
using Attributes = std::vector<Attribute>;

struct Record {
    platform::Date time;
    Level level = Level::info;
    std::string message;
    Attributes attributes;
};

/// Called on the thread that writes the record, from several threads at once.
class Handler {
public:
    virtual ~Handler() = default;

    virtual bool Enabled(const platform::Context&, Level) const = 0;
    virtual platform::Result<> Handle(const platform::Context&, const Record&) = 0;
    virtual std::string Identifier() const = 0;
    /// A handler that adds these to each record; it may be this one, when it has no use for attributes.
    virtual std::shared_ptr<Handler> WithAttrs(const Attributes&) = 0;
    /// A handler that puts `name` and a dot before the keys of attributes added from then on.
    virtual std::shared_ptr<Handler> WithGroup(const std::string& name) = 0;
};

} // namespace engine::log
