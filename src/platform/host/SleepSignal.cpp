/*
 * Listens on the system bus for the login manager's announcements of sleep, and holds a lock that
 * delays it. Messages are handled on the queue; going to sleep hands the lock to the owner's
 * closure, and waking up takes a new one for the next time.
 */
#include "platform/host/SleepSignal.h"

#include <fcntl.h>
#include <poll.h>

namespace platform::host {

namespace {

constexpr const char* service = "org.freedesktop.login1";
constexpr const char* path = "/org/freedesktop/login1";
constexpr const char* interface = "org.freedesktop.login1.Manager";

} // namespace

std::unique_ptr<SleepSignal> SleepSignal::start(std::function<void(Closure)> goingToSleep, Closure awake) {
    std::unique_ptr<SleepSignal> signal(new SleepSignal);
    signal->goingToSleep_ = std::move(goingToSleep);
    signal->awake_ = std::move(awake);
    signal->bus_ = openSystemBus();
    if (!signal->bus_) return nullptr;
    auto handler = [](sd_bus_message* message, void* self, sd_bus_error*) {
        // Every user may send this connection a signal of its own, whatever it listens to. The sender may be gone, too.
        if (sd_bus_query_sender_privilege(message, -1) <= 0) return 0;
        int isGoingToSleep = 0;
        if (sd_bus_message_read(message, "b", &isGoingToSleep) >= 0)
            static_cast<SleepSignal*>(self)->changed(isGoingToSleep != 0);
        return 0;
    };
    // Comes before the lock is taken: a sleep announced in between would go unheard while we hold
    // it up.
    if (sd_bus_match_signal(signal->bus_.get(), nullptr, service, path, interface, "PrepareForSleep", handler,
                            signal.get()) < 0)
        return nullptr;
    signal->delaySleep();
    signal->messages_ = signal->queue_.watch(sd_bus_get_fd(signal->bus_.get()), POLLIN,
                                             [self = signal.get()](short) { self->process(); });
    signal->queue_.async([self = signal.get()] { self->process(); }); // what came while the calls above waited
    return signal;
}

SleepSignal::~SleepSignal() {
    queue_.sync([this] { messages_.cancel(); });
}

void SleepSignal::delaySleep() {
    sd_bus_message* reply = nullptr;
    int lock = -1;
    // The descriptor in the reply belongs to the message, so it is duplicated before the message
    // is released. If the call fails there is no lock, and sleep doesn't wait for us.
    if (sd_bus_call_method(bus_.get(), service, path, interface, "Inhibit", nullptr, &reply, "ssss", "sleep",
                           "tellun-tunnel", "The VPN gets ready for sleep", "delay") >= 0 &&
        sd_bus_message_read(reply, "h", &lock) >= 0)
        delay_ = std::make_shared<Descriptor>(::fcntl(lock, F_DUPFD_CLOEXEC, 3));
    sd_bus_message_unref(reply);
}

void SleepSignal::process() {
    // Goes on until nothing is left: messages already read into the bus's buffer wouldn't make its
    // descriptor readable again.
    int status = 0;
    while ((status = sd_bus_process(bus_.get(), nullptr)) > 0) continue;
    if (status < 0) messages_.cancel(); // the bus is gone
}

void SleepSignal::changed(bool isGoingToSleep) {
    if (isGoingToSleep) {
        // The closure now owns the lock; calling it, or dropping its last copy, lets the machine
        // sleep.
        goingToSleep_([delay = std::exchange(delay_, nullptr)] {
            if (delay) delay->reset();
        });
    } else {
        delaySleep();
        awake_();
    }
}

} // namespace platform::host
