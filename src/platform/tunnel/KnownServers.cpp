/*
 * Picks the place for each attempt from up to three, with a turn that points at one of them.
 * next() takes in where the name leads, then moves the turn on if the last attempt is still marked
 * as tried; didConnect() and repeat() clear that mark.
 */
#include "platform/tunnel/KnownServers.h"

#include "platform/Dial.h"

#include <utility>

namespace platform::tunnel {

namespace {

/// 0 also for "0.0.0.0", where blocked names lead.
in_addr_t numberOf(const std::string& address) { return parseIPv4(address).value_or(in_addr{}).s_addr; }

} // namespace

std::optional<std::string> KnownServers::next(const std::optional<std::string>& address) {
    const in_addr_t now = numberOf(address.value_or(""));
    bool isNews = false;
    if (now != 0 && now != places_[named]) {
        // A name that swings A, B, A is no news on its return to A, so it doesn't take the turn
        // again.
        isNews = now != namedBefore_;
        namedBefore_ = std::exchange(places_[named], now);
    }
    if (isTried_)
        passTurn();
    else if (isNews)
        turn_ = named;
    isTried_ = true;
    current_ = places_[turn_];
    return current_ ? std::optional(textOf(in_addr{current_})) : std::nullopt;
}

void KnownServers::passTurn() {
    for (std::size_t i = 0; i < places_.size(); ++i) {
        turn_ = (turn_ + 1) % places_.size();
        // Two kinds may hold the address that was just tried. Without another one, three steps
        // lead back to the same turn.
        if (places_[turn_] != 0 && places_[turn_] != current_) break;
    }
}

void KnownServers::didConnect() {
    isTried_ = false;
    places_[proven] = current_;
    places_[advised] = 0;
    turn_ = proven;
}

void KnownServers::prefer(const std::string& address) {
    const in_addr_t place = numberOf(address);
    if (place == 0) return;
    current_ = places_[advised] = place;
    if (!isTried_) turn_ = advised;
}

} // namespace platform::tunnel
