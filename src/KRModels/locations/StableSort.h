#pragma once

#include <algorithm>
#include <vector>

namespace kestovane {

/// Sorts by an order that may contradict itself, as some of the picker's do: one region comes before another and the
/// other way round, or three rows go in a circle. The standard library's functions are undefined with these, and
/// std::sort then reads outside of the list. Equal elements stay in their order.
template <class T, class Before>
void stableSort(std::vector<T>& values, const Before& isBefore) {
    std::vector<T> merged;
    merged.reserve(values.size());
    for (std::size_t width = 1; width < values.size(); width *= 2) {
        for (std::size_t begin = 0; begin < values.size(); begin += 2 * width) {
            std::size_t left = begin, middle = std::min(begin + width, values.size());
            std::size_t right = middle, end = std::min(middle + width, values.size());
            // A list that is nearly sorted costs little more than a look at it.
            bool isInOrder = right == end || !isBefore(values[right], values[right - 1]);
            while (left < middle || right < end) {
                bool takesRight =
                    left == middle || (!isInOrder && right < end && isBefore(values[right], values[left]));
                merged.push_back(std::move(values[takesRight ? right++ : left++]));
            }
        }
        values.swap(merged);
        merged.clear();
    }
}

} // namespace kestovane
