#pragma once
// The twelve bytes that begin every DNS message (RFC 1035, 4.1.1): identifier, flags, and four counts.

#include <cstddef>
#include <cstdint>

namespace coding::DNSHeader {

inline constexpr std::size_t size = 12;
inline constexpr std::size_t longestMessage = 65'535;

/// The bits of the second word; the operation code stands among them, the return code in its last four.
enum Flag : std::uint16_t {
    response = 1 << 15,
    authoritativeAnswer = 1 << 10,
    truncated = 1 << 9,
    recursionDesired = 1 << 8,
    recursionAvailable = 1 << 7,
    answerAuthenticated = 1 << 5,
    nonAuthenticatedDataAcceptable = 1 << 4,
};
inline constexpr int operationCodeShift = 11;

} // namespace coding::DNSHeader
