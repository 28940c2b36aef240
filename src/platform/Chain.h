#pragma once

#include <memory>

namespace platform {

/// Releases a chain of shared objects, each holding the next one in its member `next`, link by link as long as nobody
/// else holds them. For the destructor of such an object: left to themselves, the links would release each other from
/// within their destructors, and a long chain would overrun the stack.
template <class T>
void releaseChain(std::shared_ptr<T>& first, std::shared_ptr<T> T::* next) {
    for (std::shared_ptr<T> link = std::move(first); link && link.use_count() == 1;) link = std::move((*link).*next);
}

} // namespace platform
