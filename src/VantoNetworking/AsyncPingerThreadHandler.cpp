#include "VantoNetworking/AsyncPingerThreadHandler.h"

namespace kestovane::VantoNetworking {

namespace {

void post(AsyncExecutableThread& thread, std::function<void(platform::Queue&)> body) {
    thread.runLoop().async([&loop = thread.runLoop(), body = std::move(body)] { body(loop); });
}

} // namespace

void LazyAsyncPingerThreadHandler::execute(std::function<void(RunLoop&)> body) {
    std::lock_guard guard(mutex_);
    if (!thread_) thread_ = std::make_unique<AsyncExecutableThread>("LazyAsyncPingerThreadHandler");
    post(*thread_, std::move(body));
}

void LazyAsyncPingerThreadHandler::withThreadIfExists(std::function<void(RunLoop&)> body) {
    std::lock_guard guard(mutex_);
    if (thread_) post(*thread_, std::move(body));
}

void LazyAsyncPingerThreadHandler::killThread() {
    std::unique_ptr<AsyncExecutableThread> ended; // joined without the lock
    std::lock_guard guard(mutex_);
    ended.swap(thread_);
}

void SingleAsyncPingerThreadHandler::execute(std::function<void(RunLoop&)> body) { post(*thread_, std::move(body)); }

} // namespace kestovane::VantoNetworking
