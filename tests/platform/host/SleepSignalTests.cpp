/*
 * Tests that the tunnel hears of the machine's sleep and can delay it, against a login manager
 * that the test runs on a bus of its own. SleepSignal asks that manager for a delay and gets one
 * end of a pipe; the manager watches the other end to see whether it is still held. The callbacks
 * put what they get into channels, where the test waits for it.
 */
#include "platform/host/SleepSignal.h"

#include "SystemBus.h"
#include "platform/Channel.h"
#include "platform/Descriptor.h"
#include "rig/Network.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <thread>

using namespace std::chrono_literals;
using platform::host::SleepSignal;

namespace {

/// Grants delays, and knows whether one is still held.
class LoginManager {
public:
    void prepareForSleep(bool isGoingToSleep) {
        service_.locked([&](sd_bus* bus) {
            sd_bus_emit_signal(bus, path, interface, "PrepareForSleep", "b", int(isGoingToSleep));
            return sd_bus_flush(bus);
        });
    }
    /// Whether the machine may sleep within the time.
    bool isLetGo(std::chrono::milliseconds limit) {
        // No event is asked for, as poll reports POLLERR in any case, and a pipe's writing end
        // gets that once its last reading end is closed.
        pollfd event{delay_.get(), 0, 0};
        return ::poll(&event, 1, static_cast<int>(limit.count())) == 1;
    }

    static constexpr const char* path = "/org/freedesktop/login1";
    static constexpr const char* interface = "org.freedesktop.login1.Manager";

private:
    static int inhibit(sd_bus_message* call, void* self, sd_bus_error*) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) return -errno;
        static_cast<LoginManager*>(self)->delay_ = platform::Descriptor(ends[1]);
        // The reply carries a duplicate, so this end closes on return. Were it kept, the delay
        // would never look released.
        const platform::Descriptor given(ends[0]);
        return sd_bus_reply_method_return(call, "h", given.get());
    }

    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("Inhibit", "ssss", "h", inhibit, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END,
    };
    platform::Descriptor delay_;
    BusService service_{"org.freedesktop.login1", path, interface, methods, this};
};

TEST(SleepSignalTest, HoldsTheMachineUpUntilTheTunnelIsReady) {
    const SystemBus bus;
    if (!bus.isRunning()) GTEST_SKIP() << "NOT TESTED: there is no dbus-daemon";
    LoginManager manager;
    platform::Channel<platform::Closure> sleeps(10);
    platform::Channel<int> wakes(10);
    const auto signal =
        SleepSignal::start([&](platform::Closure ready) { sleeps.tryPut(std::move(ready)); }, [&] { wakes.tryPut(1); });
    ASSERT_TRUE(signal);
    const auto context = platform::Context().withTimeout(10s);
    // The second night needs a delay of its own: with the first one's pipe, `isLetGo` would be
    // true at once.
    for (int night = 0; night < 2; ++night) {
        manager.prepareForSleep(true);
        auto ready = sleeps.take(context);
        ASSERT_TRUE(ready);
        EXPECT_FALSE(manager.isLetGo(20ms));
        (*ready)();
        EXPECT_TRUE(manager.isLetGo(5s));
        manager.prepareForSleep(false);
        EXPECT_TRUE(wakes.take(context));
    }
}

/// Any user may write to a connection, whatever that listens to.
TEST(SleepSignalTest, BelievesNoOtherUser) {
    ROOT_OR_SKIP();
    const SystemBus bus;
    if (!bus.isRunning()) GTEST_SKIP() << "NOT TESTED: there is no dbus-daemon";
    LoginManager manager;
    std::atomic<int> sleeps = 0;
    platform::Channel<int> wakes(10);
    const auto signal = SleepSignal::start([&](const platform::Closure&) { ++sleeps; }, [&] { wakes.tryPut(1); });
    ASSERT_TRUE(signal);
    for (bool isGone : {false, true}) {
        SCOPED_TRACE(isGone);
        sd_bus* liar = nullptr;
        std::thread([&] {
            ::syscall(SYS_setresuid, 65534, 65534, 65534); // for this thread alone
            ASSERT_GE(sd_bus_open_system(&liar), 0);
            // The bus hands out names such as ":1.3" in sequence, so one of these ten should be
            // the listener's. A message sent to a name arrives without any subscription.
            for (int client = 0; client < 10; ++client) {
                sd_bus_message* lie = nullptr;
                sd_bus_message_new_signal(liar, &lie, manager.path, manager.interface, "PrepareForSleep");
                sd_bus_message_set_destination(lie, (":1." + std::to_string(client)).c_str());
                sd_bus_message_append(lie, "b", 1);
                EXPECT_GE(sd_bus_send(liar, lie, nullptr), 0);
                sd_bus_message_unref(lie);
            }
            sd_bus_flush(liar);
            // In the second round the sender closes its connection, so it may no longer be there
            // when somebody asks the bus for its user. The call returns null, which the one at the
            // end of the loop accepts.
            if (isGone) liar = sd_bus_flush_close_unref(liar);
        }).join();
        // A true signal, sent after the lies: once it has arrived, the count of sleeps can be
        // judged.
        manager.prepareForSleep(false);
        EXPECT_TRUE(wakes.take(platform::Context().withTimeout(10s)));
        EXPECT_EQ(sleeps, 0);
        sd_bus_flush_close_unref(liar);
    }
}

} // namespace
