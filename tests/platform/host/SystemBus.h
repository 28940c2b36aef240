#pragma once

#include "TemporaryFolder.h"
#include "platform/Task.h"

#include <csignal>
#include <cstdio>
#include <fstream>
#include <mutex>
#include <poll.h>
#include <systemd/sd-bus.h>

/// A system bus of the test's own, for all users; the process finds it in the place of the machine's.
class SystemBus {
public:
    SystemBus() {
        std::filesystem::permissions(folder_.path(), std::filesystem::perms(0755));
        const std::string configuration = folder_.path() / "bus.conf";
        std::ofstream(configuration) << "<busconfig><listen>unix:path=" << address()
                                     << R"(</listen><policy context="default">
            <allow user="*"/><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy></busconfig>)";
        FILE* output =
            ::popen(("dbus-daemon --fork --print-pid --config-file=" + configuration + " 2>/dev/null").c_str(), "r");
        if (std::fscanf(output, "%d", &process_) != 1) process_ = 0;
        ::pclose(output);
        ::setenv("DBUS_SYSTEM_BUS_ADDRESS", ("unix:path=" + address()).c_str(), 1);
    }
    ~SystemBus() {
        if (process_ > 0) ::kill(process_, SIGKILL);
    }
    /// From now on it answers nobody.
    void hang() const { ::kill(process_, SIGSTOP); }
    bool isRunning() const { return process_ > 0; }

private:
    std::string address() const { return folder_.path() / "bus"; }
    TemporaryFolder folder_;
    pid_t process_ = 0;
};

/// A service on that bus. The methods of its table get `data`, and run on a thread of its own.
class BusService {
public:
    BusService(const char* name, const char* path, const char* interface, const sd_bus_vtable* table, void* data) {
        sd_bus_open_system(&bus_);
        sd_bus_add_object_vtable(bus_, nullptr, path, interface, table, data);
        sd_bus_request_name(bus_, name, 0);
        thread_ = platform::Task<>(name, [this](const platform::Context& context) {
            while (!context.done()) {
                locked([](sd_bus* bus) {
                    while (sd_bus_process(bus, nullptr) > 0) continue;
                });
                pollfd event{sd_bus_get_fd(bus_), POLLIN, 0};
                ::poll(&event, 1, 10);
            }
        });
    }
    ~BusService() {
        thread_ = {};
        sd_bus_flush_close_unref(bus_);
    }

    /// Runs `body(sd_bus*)` while no method runs.
    template <class Body>
    std::invoke_result_t<Body, sd_bus*> locked(const Body& body) {
        std::lock_guard guard(mutex_);
        return body(bus_);
    }

private:
    sd_bus* bus_ = nullptr;
    std::mutex mutex_;
    platform::Task<> thread_;
};
