/*
 * Sends lines to the shared diagnostic log together with the place in the code that wrote them.
 * The three templates format their arguments and differ only in severity; logTunnelLine takes a
 * finished text and lets the caller choose severity and value.
 */
#pragma once
// Lines of the tunnel's log, formatted: logTunnel("Server IP: {}", address), or as they are.

#include "KRLog/DiagLog.h"

#include <fmt/format.h>

namespace kestovane {

// Nothing is formatted here, so a text that contains braces can go this way.
inline void logTunnelLine(std::string message, DiagLogFlag flag = DiagLogFlag::info, LogValue value = {},
                          CallSite site = std::source_location::current()) {
    DiagLog::shared()->logTellunEvent(std::move(message), flag, std::move(value), site);
}

/// A format that remembers where it stands.
template <class... A>
struct LocatedFormat {
    // Implicit, so that a literal converts at the call, where the default argument then records
    // the caller's position. Being consteval, it has fmt check the text against the argument types
    // while compiling.
    template <class T>
    consteval LocatedFormat(const T& text, std::source_location site = std::source_location::current())
        : format(text), site(site) {}
    fmt::format_string<A...> format;
    std::source_location site;
};

// The type_identity_t keeps the format out of deduction: A comes from the arguments alone, and
// only then can the literal convert.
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
