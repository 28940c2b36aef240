/*
 * Lets the host filter DNS in two ways: inside the running VPN client's device, or through a
 * DNS-only tunnel on a descriptor of the host. Both ways build the filter from the host's options
 * with newFilter and then publish it in one shared handle, replacing what was there. The setters
 * at the end reach the current filter through that handle, whichever way it was switched on. A new
 * filter is published only after the steps that can refuse it, so a refusal leaves the earlier one
 * in place.
 */
#include "engine/api/Logger.h"
#include "engine/api/VPNClient.h"
#include "engine/api/VPNUtil.h"
#include "engine/dns-filter/DNSFilterTunnel.h"
#include "platform/Deployment.h"

#include <fcntl.h>

using namespace engine::api;
using engine::dns_filter::DNSFilterTunnel;
using engine::dns_filter::Filter;
using platform::fail;
using platform::Result;

namespace {

/// What the host last switched on: the VPN's own filter, or one with a DNS-only tunnel.
struct FilterHandle {
    std::shared_ptr<Filter> filter;
    // Null for the VPN's own filter; the functions below tell the two ways apart by this.
    std::shared_ptr<DNSFilterTunnel> tun;
    platform::Task<> loop; // of the tunnel

    ~FilterHandle() {
        // The body of a destructor runs before the members are destroyed, so the tunnel is closed
        // by the time the task goes.
        if (tun) tun->Close(); // ends the loop
    }
};

platform::Published<FilterHandle>& dnsFilterHandle() {
    static platform::Published<FilterHandle> handle;
    return handle;
}

/// An earlier DNS-only tunnel ends first: it would take packets from its successor, or from the VPN.
void replaceFilter(std::shared_ptr<FilterHandle> handle) {
    // The handle is taken out first, so two threads can't both get the same one. Close is called
    // here and not left to the destructor, because another thread may still hold the handle and
    // delay that. The destructor calls Close once more later, so a second call has to be harmless.
    if (auto earlier = dnsFilterHandle().exchange(nullptr); earlier && earlier->tun) earlier->tun->Close();
    dnsFilterHandle().store(std::move(handle));
}

template <class F>
void withFilter(const F& use) {
    // The loaded pointer keeps the handle and its filter alive during the call, even if another
    // thread replaces them meanwhile. With no handle, the function isn't called at all.
    if (auto handle = dnsFilterHandle().load()) use(*handle->filter);
}

std::function<void(const std::string&, std::uint64_t)> newBlockedCallback(const BlockedCallbackHolder& holder) {
    // Function and context are copied out of the holder, which belongs to the host. The domain is
    // taken by value because the host's callback wants a writable text.
    return [fn = holder.fn, ctx = holder.ctx](std::string domain, std::uint64_t flags) {
        if (fn) fn(ctx, domain.data(), flags);
    };
}

/// The error's text starts with what failed.
Result<std::shared_ptr<Filter>> newFilter(const DNSFilterOptions& options, const char* making,
                                          const char* credentials) {
    engine::dns_filter::FilterOptions parsed{.ServerURL = textOrEmpty(options.server_url),
                                             .ServerName = textOrEmpty(options.server_name),
                                             .ServerTimeout = options.server_timeout,
                                             .CacheUnusedEntryTTL = options.cache_unused_entry_ttl,
                                             .BlockedEntryTTL = options.blocked_entry_ttl};
    if (options.blocked) parsed.BlockedCallback = newBlockedCallback(*options.blocked);
    auto filter = engine::dns_filter::NewFilterWithOptions(parsed);
    if (!filter) return fail(making, filter.error());
    // Refused credentials fail the whole call, so a filter without them never reaches the device
    // or a tunnel.
    if (auto set = (*filter)->SetCredentials(textOrEmpty(options.credentials)); !set)
        return fail(credentials, set.error());
    (*filter)->SetCategories(options.categories);
    return std::shared_ptr<Filter>(std::move(*filter));
}

/// A duplicate of the host's descriptor, for reads that don't wait.
Result<platform::Descriptor> duplicateTun(int descriptor) {
    // The duplicate is closed when the process executes another program, and it stays open when
    // the host closes its own descriptor.
    platform::Descriptor own(::fcntl(descriptor, F_DUPFD_CLOEXEC, 0));
    if (!own) return fail(platform::lastPosixError("dup fd"));
    // The flags are read first so that O_NONBLOCK is added to them and the others stay. They
    // belong to the open file, which both descriptors share, so the host's descriptor stops
    // waiting too.
    const int flags = ::fcntl(own.get(), F_GETFL);
    if (flags < 0 || ::fcntl(own.get(), F_SETFL, flags | O_NONBLOCK) != 0)
        return fail(platform::lastPosixError("create tun: set nonblock fd"));
    return own;
}

// Body of the tunnel's task. DNSTunOn doesn't wait for it, so a failure here can only be logged.
void runTunnel(DNSFilterTunnel& tunnel) {
    HostLogger::Info("DNS filter tunnel started");
    if (auto ended = tunnel.RoutineHandleTUNPackets(); !ended)
        HostLogger::Error("dns filter tun handle: {}", ended.error().text());
}

// Resolver, filter and tunnel are all made before replaceFilter, so bad options don't end a filter
// that is already on.
Result<> startTunnel(platform::Descriptor descriptor, const ResolveOptions* resolve, const DNSFilterOptions* filter) {
    if (!resolve) return fail("resolve options must be defined");
    auto resolver = engine::dns::NewDNSClient({.Address = textOrEmpty(resolve->address), .Timeout = resolve->timeout});
    if (!resolver) return fail("resolver", resolver.error());
    if (!filter) return fail("filter options must be defined");
    auto categories = newFilter(*filter, "filter", "credentials");
    if (!categories) return fail(categories.error());

    const auto forward = [](engine::dns_filter::log::Level level, std::int64_t, const std::string& text) {
        using enum engine::log::Level;
        // The filter's level is the index, so its values have to run from 0 to 3 in this order: 0
        // becomes debug, 1 info, 2 and 3 both error.
        constexpr engine::log::Level levels[] = {debug, info, error, error};
        HostLogger::shared()->write(levels[level], text);
    };
    auto handle = std::make_shared<FilterHandle>(*categories);
    handle->tun = std::make_shared<DNSFilterTunnel>(std::move(descriptor), *categories, std::move(*resolver),
                                                    engine::dns_filter::log::Logger(forward));
    // Comes before the new loop starts, so that the earlier tunnel is closed before this one reads
    // its first packet.
    replaceFilter(handle);
    // The task holds the tunnel, not the handle. The handle owns the task, so holding it here
    // would keep both alive for good and its destructor would never run.
    handle->loop = platform::Task<>("DNS filter", [tunnel = handle->tun](const auto&) { runTunnel(*tunnel); });
    return {};
}

} // namespace

int VPNClientEnableDNSFilter(DNSFilterOptions* options) {
    const auto client = runningClient().load();
    if (!client) {
        HostLogger::Warn("vpn client not running");
        return 1;
    }
    if (!options) {
        HostLogger::Error("nil filter options");
        return 2;
    }
    auto filter = contained([&] { return newFilter(*options, "new filter", "set credentials"); });
    if (!filter) {
        HostLogger::Error("{}", filter.error().text());
        return 2;
    }
    // The device comes first: if it refuses, the earlier handle stays and the setters go on
    // reaching its filter.
    if (auto enabled = contained([&] { return client->device().EnableDNSFilter(*filter); }); !enabled) {
        HostLogger::Error("enable dns filter: {}", enabled.error().text());
        return 3;
    }
    // A handle without a tunnel. Storing it also closes a DNS-only tunnel that was still on.
    replaceFilter(std::make_shared<FilterHandle>(*filter));
    return 0;
}

int VPNClientDisableDNSFilter() {
    const auto client = runningClient().load();
    if (!client) {
        HostLogger::Warn("vpn client not running");
        return 1;
    }
    // On failure the handle is left alone, so the setters still reach the filter.
    if (auto disabled = client->device().DisableDNSFilter(); !disabled) {
        HostLogger::Error("disable dns filter: {}", disabled.error().text());
        return 3;
    }
    // A pause may have begun meanwhile, with a filter of its own.
    if (const auto handle = dnsFilterHandle().load(); handle && !handle->tun)
        dnsFilterHandle().replace(handle, nullptr);
    // The device alone decides the status: it is 0 even if the handle of a DNS-only tunnel was
    // found and kept.
    return 0;
}

int DNSTunOn(int descriptor, ResolveOptions* resolve, DNSFilterOptions* filter) {
    auto own = duplicateTun(descriptor);
    if (!own) {
        HostLogger::Error("{}", own.error().text());
        return 1;
    }
    if (auto started = contained([&] { return startTunnel(std::move(*own), resolve, filter); }); !started) {
        HostLogger::Error("{}", started.error().text());
        return 2;
    }
    return 0;
}

int DNSTunOff() {
    const auto handle = dnsFilterHandle().load();
    // A filter that belongs to the VPN doesn't count as running here and stays on.
    if (!handle || !handle->tun) return 1;
    replaceFilter(nullptr);
    return 0;
}

int DNSFilterCheck(DNSFilterOptions* options) {
    // The filter lives only for this check and is never published, so the one that is on isn't
    // touched. What the lookup matched is ignored; only its success counts.
    const auto matched = contained([&]() -> Result<std::uint64_t> {
        const auto filter = newFilter(*options, "new filter", "set credentials");
        if (!filter) return fail(filter.error());
        engine::dns::Message request;
        request.Question = {{platform::Deployment::current().statusCheckHost, engine::dns::A::typeCode, 1}};
        return (*filter)->LookUp(request);
    });
    if (matched) return 0;
    HostLogger::Error("check dns filter: {}", matched.error().text());
    if (matched.error().as<platform::http::UntrustedServer>()) return 3;
    const auto* refused = matched.error().as<engine::dns_filter::RefusedLookup>();
    // A refusal with 401 or 403 gives 2. Any other failure, such as status 500, gives 1.
    return refused && (refused->status == 401 || refused->status == 403) ? 2 : 1;
}

int DNSFilterSetCredentials(const char* credentials) {
    // Stays 0 when there is no filter, because withFilter then never runs the function.
    int status = 0;
    withFilter([&](Filter& filter) {
        if (auto set = filter.SetCredentials(textOrEmpty(credentials)); !set) {
            HostLogger::Error("set credentials: {}", set.error().text());
            status = 2;
        }
    });
    return status;
}

// Like the other setters, this changes only the filter that is on now. One switched on later
// starts from its own options.
void DNSFilterSetCategories(uint64_t mask) {
    withFilter([&](Filter& filter) { filter.SetCategories(mask); });
}

void DNSFilterSetServerTimeout(int seconds) {
    withFilter([&](Filter& filter) { filter.SetResolverTimeout(seconds); });
}

void DNSFilterInvalidateCache() {
    withFilter([](Filter& filter) { filter.InvalidateCache(); });
}
