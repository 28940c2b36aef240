#pragma once

#include "platform/Context.h"

#include <algorithm>

namespace platform {

/// Runs `body` every `period`, first after one, until the context ends. A body that takes longer than a period is not
/// made up for.
template <class F>
void onEveryTick(const Context& context, Duration period, const F& body) {
    Clock& clock = context.clock();
    for (Instant tick = clock.after(period); clock.sleepUntil(tick, context.token()) && !context.done();
         tick = std::max(tick + period, clock.now()))
        body();
}

} // namespace platform
