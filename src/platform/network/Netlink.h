#pragma once
// What everything that talks to the kernel's routing through libnl shares.

#include "platform/Descriptor.h"
#include "platform/Error.h"

#include <memory>
#include <netlink/route/addr.h>
#include <netlink/route/link.h>
#include <netlink/route/neighbour.h>
#include <netlink/route/route.h>
#include <netlink/route/rule.h>

namespace platform::netlink {

struct Freed {
    void operator()(nl_sock* socket) const { nl_socket_free(socket); }
    void operator()(nl_cache* cache) const { nl_cache_free(cache); }
    void operator()(nl_addr* address) const { nl_addr_put(address); }
    void operator()(rtnl_link* link) const { rtnl_link_put(link); }
    void operator()(rtnl_addr* address) const { rtnl_addr_put(address); }
    void operator()(rtnl_route* route) const { rtnl_route_put(route); }
    void operator()(rtnl_rule* rule) const { rtnl_rule_put(rule); }
};
template <class T>
using Owned = std::unique_ptr<T, Freed>;
using Socket = Owned<nl_sock>;

/// "what: text of libnl's error number"
Error error(std::string_view what, int number);

/// For the network of the calling thread.
Result<Socket> connect();

/// A non-blocking socket that gets readable when something of these groups (RTMGRP_…) has changed.
Result<Descriptor> subscribe(unsigned groups);
/// Reads the messages away: what changed is to be asked for afresh, since messages can get lost.
void takeMessages(const Descriptor& subscription);

/// All objects of one kind, from `allocate(nl_cache** to)`.
template <class Allocate>
Result<Owned<nl_cache>> list(std::string_view what, const Allocate& allocate) {
    int status = 0;
    // The kernel cuts a list short when it changes meanwhile.
    for (int attempt = 0; attempt < 10; ++attempt) {
        nl_cache* cache = nullptr;
        status = allocate(&cache);
        if (status >= 0) return Owned<nl_cache>(cache);
        if (status != -NLE_DUMP_INTR) break;
    }
    return fail(error(what, status));
}

Result<Owned<nl_cache>> listInterfaces(const Socket&);
Result<Owned<nl_cache>> listAddresses(const Socket&);
Result<Owned<nl_cache>> listRoutes(const Socket&);

template <class Object, class Body>
void each(const Owned<nl_cache>& cache, const Body& body) {
    for (nl_object* object = nl_cache_get_first(cache.get()); object; object = nl_cache_get_next(object))
        body(reinterpret_cast<Object*>(object));
}

} // namespace platform::netlink
