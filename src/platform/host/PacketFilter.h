#pragma once

#include "platform/host/RoutePlan.h"

#include <memory>

struct nft_ctx;

namespace platform::host {

/// Drops what would pass the tunnel by. Routes alone can't promise that: they go when somebody empties a table, takes
/// the device down or puts a rule before them, and a program may choose an interface by itself. These rules of the
/// kernel's packet filter stay until the routes are back. Nobody else can change them, and they end with the process,
/// or with the last one of those that share this object through fork(2).
///
/// For one thread at a time.
class PacketFilter {
public:
    /// For the network of the calling thread.
    static Result<PacketFilter> open();

    /// What `routes` sends into the tunnel or nowhere leaves through no other device, DNS queries least of all, and
    /// nobody but the tunnel reaches its own addresses. Takes the place of what was in force, in one step.
    ///
    /// `shared`: those of its addresses that another interface also has, as any network may choose to give it them.
    Result<> enforce(const RoutePlan& plan, const std::map<IpPrefix, RoutePlan::Way>& routes,
                     const std::vector<IpPrefix>& shared = {});
    Result<> clear();

private:
    struct Freed {
        void operator()(nft_ctx* context) const;
    };
    explicit PacketFilter(nft_ctx* context) : context_(context) {}
    Result<> run(const std::string& commands);

    std::unique_ptr<nft_ctx, Freed> context_;
};

} // namespace platform::host
