#include "platform/tunnel/KnownServers.h"

#include "platform/Dial.h"

#include <algorithm>
#include <array>

namespace platform::tunnel {

namespace {

/// 0 also for "0.0.0.0", where blocked names lead.
in_addr_t numberOf(const std::string& address) { return parseIPv4(address).value_or(in_addr{}).s_addr; }

} // namespace

std::optional<std::string> KnownServers::next(const std::optional<std::string>& named) {
    if (const in_addr_t now = numberOf(named.value_or("")); now != 0 && now != named_)
        current_ = named_ = now;
    else if (isTried_)
        current_ = after(current_);
    isTried_ = true;
    return current_ ? std::optional(textOf(in_addr{current_})) : std::nullopt;
}

in_addr_t KnownServers::after(in_addr_t place) const {
    std::array places{named_, proven_, other_};
    std::rotate(places.begin(), std::ranges::find(places, place), places.end());
    const auto next = std::ranges::find_if(places, [&](in_addr_t other) { return other != 0 && other != place; });
    return next == places.end() ? place : *next;
}

void KnownServers::didConnect() {
    isTried_ = false;
    proven_ = current_;
    other_ = 0;
}

void KnownServers::prefer(const std::string& address) {
    if (const in_addr_t place = numberOf(address)) current_ = other_ = place;
}

} // namespace platform::tunnel
