#include "platform/host/SleepSignal.h"

#include "TemporaryFolder.h"
#include "platform/Channel.h"
#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <poll.h>
#include <systemd/sd-bus.h>

using namespace std::chrono_literals;
using platform::host::SleepSignal;

namespace {

/// A system bus of the test's own; the process finds it in the place of the machine's.
class Bus {
public:
    Bus() {
        const std::string configuration = folder_.path() / "bus.conf";
        std::ofstream(configuration) << "<busconfig><listen>unix:path=" << address()
                                     << R"(</listen><policy context="default">
            <allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)";
        FILE* output =
            ::popen(("dbus-daemon --fork --print-pid --config-file=" + configuration + " 2>/dev/null").c_str(), "r");
        if (std::fscanf(output, "%d", &process_) != 1) process_ = 0;
        ::pclose(output);
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + address()).c_str(), 1);
    }
    ~Bus() {
        if (process_ > 0) ::kill(process_, SIGTERM);
    }
    bool isRunning() const { return process_ > 0; }

private:
    std::string address() const { return folder_.path() / "bus"; }
    TemporaryFolder folder_;
    pid_t process_ = 0;
};

/// Grants delays, and knows whether one is still held.
class LoginManager {
public:
    LoginManager() {
        sd_bus_open_system(&bus_);
        static const sd_bus_vtable methods[] = {
            SD_BUS_VTABLE_START(0),
            SD_BUS_METHOD("Inhibit", "ssss", "h", inhibit, SD_BUS_VTABLE_UNPRIVILEGED),
            SD_BUS_VTABLE_END,
        };
        sd_bus_add_object_vtable(bus_, nullptr, path, interface, methods, this);
        sd_bus_request_name(bus_, "org.freedesktop.login1", 0);
        thread_ = platform::Task<>("login manager", [this](const platform::Context& context) {
            while (!context.done()) {
                std::unique_lock lock(mutex_);
                while (sd_bus_process(bus_, nullptr) > 0) continue;
                lock.unlock();
                pollfd event{sd_bus_get_fd(bus_), POLLIN, 0};
                ::poll(&event, 1, 10);
            }
        });
    }
    ~LoginManager() {
        thread_ = {};
        sd_bus_flush_close_unref(bus_);
    }

    void prepareForSleep(bool isGoingToSleep) {
        std::lock_guard guard(mutex_);
        sd_bus_emit_signal(bus_, path, interface, "PrepareForSleep", "b", int(isGoingToSleep));
        sd_bus_flush(bus_);
    }
    /// Whether the machine may sleep within the time.
    bool isLetGo(std::chrono::milliseconds limit) {
        pollfd event{delay_.get(), 0, 0};
        return ::poll(&event, 1, static_cast<int>(limit.count())) == 1;
    }

private:
    static constexpr const char* path = "/org/freedesktop/login1";
    static constexpr const char* interface = "org.freedesktop.login1.Manager";

    static int inhibit(sd_bus_message* call, void* self, sd_bus_error*) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) return -errno;
        static_cast<LoginManager*>(self)->delay_ = platform::Descriptor(ends[1]);
        const platform::Descriptor given(ends[0]);
        return sd_bus_reply_method_return(call, "h", given.get());
    }

    sd_bus* bus_ = nullptr;
    std::mutex mutex_;
    platform::Descriptor delay_;
    platform::Task<> thread_;
};

TEST(SleepSignalTest, HoldsTheMachineUpUntilTheTunnelIsReady) {
    const Bus bus;
    if (!bus.isRunning()) GTEST_SKIP() << "NOT TESTED: there is no dbus-daemon";
    LoginManager manager;
    platform::Channel<platform::Closure> sleeps(10);
    platform::Channel<int> wakes(10);
    const auto signal =
        SleepSignal::start([&](platform::Closure ready) { sleeps.tryPut(std::move(ready)); }, [&] { wakes.tryPut(1); });
    ASSERT_TRUE(signal);
    const auto context = platform::Context().withTimeout(10s);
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

} // namespace
