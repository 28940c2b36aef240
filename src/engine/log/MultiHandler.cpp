/*
 * Passes each record to a list of handlers. The list stays as it was constructed: `with`,
 * `WithAttrs` and `WithGroup` copy it and return a new object. Other threads can therefore go on
 * using the old set.
 */
#include "engine/log/MultiHandler.h"

#include <algorithm>

namespace engine::log {

// With no handlers this is false at every level, as any_of is for an empty range.
bool multiHandler::Enabled(const platform::Context& context, Level level) const {
    return std::ranges::any_of(handlers_, [&](const auto& handler) { return handler->Enabled(context, level); });
}

platform::Result<> multiHandler::Handle(const platform::Context& context, const Record& record) {
    std::vector<platform::Error> errors;
    for (const auto& handler : handlers_) {
        if (!handler->Enabled(context, record.level)) continue;
        // A failure is kept and the loop goes on, so the handlers after it still get the record.
        if (auto handled = handler->Handle(context, record); !handled) errors.push_back(handled.error());
    }
    if (!errors.empty()) return platform::fail(platform::join(std::move(errors)));
    return {};
}

std::shared_ptr<Handler> multiHandler::WithAttrs(const Attributes& attributes) {
    auto copy = handlers_;
    for (auto& handler : copy) handler = handler->WithAttrs(attributes);
    return std::make_shared<multiHandler>(std::move(copy));
}

std::shared_ptr<Handler> multiHandler::WithGroup(const std::string& name) {
    auto copy = handlers_;
    for (auto& handler : copy) handler = handler->WithGroup(name);
    return std::make_shared<multiHandler>(std::move(copy));
}

std::shared_ptr<multiHandler> multiHandler::with(std::shared_ptr<Handler> another) const {
    auto copy = handlers_;
    copy.push_back(std::move(another));
    return std::make_shared<multiHandler>(std::move(copy));
}

} // namespace engine::log
