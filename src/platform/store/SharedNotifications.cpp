// Each name is an empty file in the product's runtime folder. Posting opens it for writing and closes it; observers
// watch for that.

#include "platform/store/SharedNotifications.h"

#include "platform/Bundle.h"
#include "platform/Descriptor.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>

namespace platform::store {

namespace {

/// Opens the name's file, for reading or writing, and makes it when it is missing.
Descriptor openFile(const std::string& name, int access, std::filesystem::path& file) {
    const std::filesystem::path folder = folders::runtime() / "notifications";
    std::error_code error;
    if (std::filesystem::create_directories(folder, error))
        std::filesystem::permissions(folder, std::filesystem::perms::owner_all, error);
    file = folder / name;
    return Descriptor(::open(file.c_str(), access | O_CREAT | O_CLOEXEC, 0600));
}

Queue& deliveryQueue() {
    static auto* queue = new Queue("notifications");
    return *queue;
}

struct Observation {
    Descriptor inotify;
    std::function<void()> heard;
    Source watch; // first to go
};

} // namespace

void postShared(const std::string& name) {
    std::filesystem::path file;
    openFile(name, O_WRONLY, file); // closing is what the observers hear
}

std::shared_ptr<void> observeShared(const std::string& name, std::function<void()> heard) {
    auto observation = std::make_shared<Observation>();
    observation->inotify = Descriptor(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    observation->heard = std::move(heard);
    std::filesystem::path file;
    openFile(name, O_RDONLY, file).reset(); // unheard
    if (::inotify_add_watch(observation->inotify.get(), file.c_str(), IN_CLOSE_WRITE) < 0) return nullptr;
    observation->watch =
        deliveryQueue().watch(observation->inotify.get(), POLLIN, [weak = std::weak_ptr(observation)](short) {
            auto observation = weak.lock();
            if (!observation) return;
            char events[4096];
            if (::read(observation->inotify.get(), events, sizeof events) > 0) observation->heard();
        });
    // The queue may be polling the descriptor: it is closed there, after the watch has ended.
    return {observation.get(), [observation](void*) mutable {
                observation->watch.cancel();
                deliveryQueue().async([observation = std::move(observation)] {});
            }};
}

} // namespace platform::store
