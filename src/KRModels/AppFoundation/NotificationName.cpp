/*
 * Ties platform notification centres to the rest of the program through callbacks and through
 * streams. Posting and callback registration go through the shared centre. A registration either
 * hands its observer to the caller, who then owns it, or files it in a process-wide table under
 * the name and a pointer, until a removal with the same pair takes it out. The producers work on
 * the centre they are given and turn one named notification into a stream of empty elements, so
 * its payload does not reach the consumer.
 */
#include "KRModels/AppFoundation/NotificationName.h"

#include "AsyncVanto/Atomic.h"
#include "KRModels/AppFoundation/Notification.h"
#include "platform/SystemNotifications.h"

#include <map>

namespace kestovane {

using platform::NotificationCenter;

namespace {

using Observers = std::multimap<std::pair<std::string, const void*>, NotificationCenter::Observer>;

Atomic<Observers>& observers() {
    static auto& all = *new Atomic<Observers>; // never destroyed: threads may still post while the process ends
    return all;
}

Events events(NotificationCenter& center, const char* name, bool onlyFirst = false) {
    return Events([&](auto buffer) {
        return center.observe(name, [=](const platform::Notification&) {
            // The element goes in before the buffer is closed; the other way round, a stream
            // limited to the first event would end without it.
            buffer->tryPut(std::monostate());
            if (onlyFirst) buffer->close();
        });
    });
}

} // namespace

void Notification::post(const std::string& name, std::any object) {
    NotificationCenter::shared().post(name, std::move(object));
}

NotificationCenter::Observer Notification::observe(const std::string& name,
                                                   std::function<void(const platform::Notification&)> block) {
    return NotificationCenter::shared().observe(name, platform::Queue::main(), std::move(block));
}

void Notification::observe(const std::string& name, const void* with,
                           std::function<void(const platform::Notification&)> selector) {
    auto observer = NotificationCenter::shared().observe(name, std::move(selector));
    // The pointer is only half of the key and is not dereferenced here. The same pair may be filed
    // repeatedly, and each entry keeps its own observer.
    observers().modify([&](Observers& all) { all.emplace(std::pair(name, with), std::move(observer)); });
}

void Notification::remove(const std::string& name, const void* with) {
    Observers removed; // released after the lock
    // Takes out one entry per pass until none matches: after two registrations of the same pair,
    // the third extraction comes back empty and ends the loop. An unknown pair changes nothing.
    observers().modify([&](Observers& all) {
        while (auto node = all.extract({name, with})) removed.insert(std::move(node));
    });
}

namespace system = platform::systemNotifications;

Events sessionDidBecomeActiveProducer(NotificationCenter& workspace) {
    return events(workspace, system::sessionDidBecomeActive);
}
Events sessionDidResignActiveProducer(NotificationCenter& workspace) {
    return events(workspace, system::sessionDidResignActive);
}
Events didWakeProducer(NotificationCenter& workspace) { return events(workspace, system::didWake); }
Events willSleepProducer(NotificationCenter& workspace) { return events(workspace, system::willSleep); }
Events willPowerOffProducer(NotificationCenter& workspace) { return events(workspace, system::willPowerOff); }

Events applicationDidFinishLaunchingProducer(NotificationCenter& center) {
    return events(center, system::applicationDidFinishLaunching, true);
}
Events applicationDidBecomeActiveProducer(NotificationCenter& center) {
    return events(center, system::applicationDidBecomeActive);
}
Events vpnSettingsSynchronizedProducer(NotificationCenter& center) {
    return events(center, Notification::VPN::vpnSettingsSynchronized);
}

} // namespace kestovane
