#pragma once
// Bytes that must not stay behind in memory: keys, shared secrets, passwords.

#include <cstddef>
#include <cstdint>
#include <string.h> // explicit_bzero
#include <vector>

namespace platform {

template <class T>
struct WipingAllocator {
    using value_type = T;
    WipingAllocator() = default;
    template <class U>
    WipingAllocator(const WipingAllocator<U>&) {}

    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, std::size_t count) {
        ::explicit_bzero(memory, count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }
    friend bool operator==(const WipingAllocator&, const WipingAllocator&) { return true; }
};

/// Converts to a ByteView like Bytes do. Its memory is overwritten when it is released.
using SecretBytes = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

} // namespace platform
