// Each name is a file in the product's runtime folder. Posting appends a byte; observers are woken by that, and tell by
// the file's size how many posts there were, since the kernel reports several in a row as one.

#include "platform/store/SharedNotifications.h"

#include "platform/Bundle.h"
#include "platform/Descriptor.h"

#include <atomic>
#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform::store {

namespace {

/// Opens the name's file, for reading or writing, and makes it when it is missing.
Descriptor openFile(const std::string& name, int access, std::filesystem::path& file) {
    const std::filesystem::path folder = folders::runtime() / "notifications";
    (void)folders::make(folder); // the open tells
    file = folder / name;
    return Descriptor(::open(file.c_str(), access | O_CREAT | O_CLOEXEC, 0600));
}

off_t sizeOf(const Descriptor& file) {
    struct stat state{};
    return ::fstat(file.get(), &state) == 0 ? state.st_size : 0;
}

Queue& deliveryQueue() {
    static auto* queue = new Queue("notifications");
    return *queue;
}

struct Observation {
    Descriptor inotify, file;
    off_t heardSize = 0; // on the queue
    std::function<void()> heard;
    std::atomic<bool> hasEnded = false;
    Source watch; // first to go
};

} // namespace

void postShared(const std::string& name) {
    std::filesystem::path path;
    const Descriptor file = openFile(name, O_WRONLY | O_APPEND, path);
    (void)!::write(file.get(), "", 1); // nobody hears when it fails, and nobody is told
}

std::shared_ptr<void> observeShared(const std::string& name, std::function<void()> heard) {
    auto observation = std::make_shared<Observation>();
    observation->inotify = Descriptor(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    observation->heard = std::move(heard);
    std::filesystem::path path;
    observation->file = openFile(name, O_RDONLY, path);
    if (::inotify_add_watch(observation->inotify.get(), path.c_str(), IN_MODIFY) < 0) return nullptr;
    observation->heardSize = sizeOf(observation->file);
    observation->watch =
        deliveryQueue().watch(observation->inotify.get(), POLLIN, [weak = std::weak_ptr(observation)](short) {
            auto observation = weak.lock();
            if (!observation) return;
            char events[4096];
            while (::read(observation->inotify.get(), events, sizeof events) > 0) {
            }
            for (const off_t size = sizeOf(observation->file); observation->heardSize < size && !observation->hasEnded;
                 ++observation->heardSize)
                observation->heard();
        });
    // The queue may be polling the descriptor: it is closed there, after the watch has ended.
    return {observation.get(), [observation](void*) mutable {
                observation->hasEnded = true;
                observation->watch.cancel();
                deliveryQueue().async([observation = std::move(observation)] {});
            }};
}

} // namespace platform::store
