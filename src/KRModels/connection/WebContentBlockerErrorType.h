#pragma once

#include <optional>
#include <string>

namespace kestovane {

/// What keeps the web content blocker from working, as its settings show it.
enum class WebContentBlockerErrorType { restart, unsupportedProtocol, ipv6NotSupported };

std::string text(WebContentBlockerErrorType);
/// Of the button that cures it, if there is one.
std::optional<std::string> buttonTitle(WebContentBlockerErrorType);

} // namespace kestovane
