#pragma once

#include "platform/Bytes.h"
#include "platform/Dial.h"

namespace kestovane {

/// Asks the servers in turn for a domain's records of one type, until one gives an answer; each has 2 seconds and one
/// try. Returns the records' data in the answer's order: none when the domain has none, or as far as a malformed
/// answer could be read. The error's text says what the resolver library says in such a case.
platform::Result<std::vector<platform::Bytes>> queryRecords(const std::vector<platform::SocketAddress>& servers,
                                                            const std::string& domain, std::uint16_t type,
                                                            const platform::Context& context,
                                                            const platform::DialOptions& options = {});

} // namespace kestovane
