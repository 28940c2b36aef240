#pragma once
// The numbers of the DNS protocol that have names here. Messages hold plain numbers, since any may come.

#include <cstdint>
#include <string_view>

namespace kestovane {

namespace OperationCode {
inline constexpr std::uint8_t query = 0, inverseQuery = 1, statusRequest = 2, notify = 4, update = 5;
}

namespace ReturnCode {
inline constexpr std::uint8_t noError = 0, formatError = 1, serverFailure = 2, nonExistentDomain = 3,
                              notImplemented = 4, queryRefused = 5, nameExistsWhenItShouldNot = 6,
                              rrSetExistsWhenItShouldNot = 7, rrSetThatShouldExistDoestNot = 8,
                              serverNotAuthoritativeForZone = 9, nameNotContainedInZone = 10;
}

namespace InternetClass {
inline constexpr std::uint16_t internet = 1, chaos = 3, hesiod = 4, none = 254, any = 255;
}

namespace RecordType {
inline constexpr std::uint16_t host = 1, nameServer = 2, alias = 5, startOfAuthority = 6, pointer = 12,
                               mailExchange = 15, text = 16, host6 = 28, service = 33, incrementalZoneTransfer = 251,
                               standardZoneTransfer = 252, all = 255;

/// "A", "AAAA", "*"; "Unknown" for a type without a name here.
std::string_view debugDescription(std::uint16_t type);
} // namespace RecordType

} // namespace kestovane
