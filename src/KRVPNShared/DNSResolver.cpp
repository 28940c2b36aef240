/*
 * Defines the shared error values of `UDPSessionDNSResolverError`, each made from a text that
 * repeats its own name.
 */
#include "KRVPNShared/DNSResolver.h"

namespace kestovane {

const platform::Error UDPSessionDNSResolverError::anotherResolutionIsInProgress{"anotherResolutionIsInProgress"};
const platform::Error UDPSessionDNSResolverError::errorSerializingDNSMessage{"errorSerializingDNSMessage"};
const platform::Error UDPSessionDNSResolverError::queryTimeout{"queryTimeout"};

} // namespace kestovane
