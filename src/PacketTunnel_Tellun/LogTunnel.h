/*
 * Formats a line and hands it to the shared DiagLog as info, warning or error, along with the
 * place in the source that asked for it. The three functions differ in the flag alone.
 */
#pragma once
// How the tunnel writes its log: logTunnel("Server IP: {}", address).

#include "KRLog/DiagLog.h"

#include <fmt/format.h>

namespace kestovane {

/// A format that remembers where it stands.
template <class... A>
struct LocatedFormat {
    // Being consteval, this checks the text against the argument types at compile time. The
    // default argument records the caller's place, not this header's.
    template <class T>
    consteval LocatedFormat(const T& text, std::source_location site = std::source_location::current())
        : format(text), site(site) {}
    fmt::format_string<A...> format;
    std::source_location site;
};

// type_identity_t keeps the format out of deduction: A comes from the arguments alone, and a plain
// literal can convert to LocatedFormat.
template <class... A>
void logTunnel(LocatedFormat<std::type_identity_t<A>...> line, A&&... arguments) {
    DiagLog::shared()->logTellunEvent(fmt::format(line.format, std::forward<A>(arguments)...), DiagLogFlag::info, {},
                                      line.site);
}
template <class... A>
void logTunnelWarning(LocatedFormat<std::type_identity_t<A>...> line, A&&... arguments) {
    DiagLog::shared()->logTellunEvent(fmt::format(line.format, std::forward<A>(arguments)...), DiagLogFlag::warning, {},
                                      line.site);
}
template <class... A>
void logTunnelError(LocatedFormat<std::type_identity_t<A>...> line, A&&... arguments) {
    DiagLog::shared()->logTellunEvent(fmt::format(line.format, std::forward<A>(arguments)...), DiagLogFlag::error, {},
                                      line.site);
}

} // namespace kestovane
