/*
 * Applies the tunnel's network settings and keeps them in force. Requests, change notices and
 * repairs run on one queue, which is why the state they share has no lock. A request goes through
 * apply, which falls back to the earlier settings on failure, and its completion runs on the
 * caller's queue. Netlink messages and inotify events only start a Repair, which later compares
 * and restores everything, whatever the event said.
 */
#include "platform/host/MachineSettings.h"

#include "platform/host/SystemResolver.h"

#include <array>
#include <linux/rtnetlink.h>
#include <poll.h>
#include <sys/inotify.h>

namespace platform::host {

using namespace std::chrono_literals;

namespace {

// The pause after a repair that succeeded; retryDelay is the one after a failure.
constexpr auto shortestPause = 20ms;
constexpr auto retryDelay = 100ms;

/// Of steps that don't depend on each other.
Result<> firstFailure(std::initializer_list<Result<>> results) {
    for (const Result<>& result : results)
        if (!result) return result;
    return {};
}

} // namespace

MachineSettings::MachineSettings(const Places& places, TunnelNetwork network, Queue& answers)
    : answers_(answers), network_(std::move(network)), resolver_(places.resolverFile), sourceCheck_(places.runFolder),
      resolverFile_(places.resolverFile) {}

Result<std::unique_ptr<MachineSettings>> MachineSettings::open(const Places& places, int device, PacketFilter& filter,
                                                               Queue& answers) {
    auto network = TunnelNetwork::open(device, filter);
    if (!network) return fail(network.error());
    // On the heap because the watches and repairs capture this, so the object must never move.
    std::unique_ptr<MachineSettings> settings(new MachineSettings(places, std::move(*network), answers));
    if (auto watched = settings->watch(); !watched) return fail(watched.error());
    return settings;
}

// Repeated after each change, since a replaced file is a new inode that the old watch doesn't
// cover; for one already watched, the call only renews the mask. Failures are ignored because a
// file or folder may not exist.
void MachineSettings::watchNames() {
    // The folder tells of a file that is replaced, but not of writes to one that is mounted there.
    ::inotify_add_watch(nameChanges_.get(), resolverFile_.c_str(), IN_CLOSE_WRITE);
    for (const char* folder : SystemResolver::stateFolders)
        ::inotify_add_watch(nameChanges_.get(), folder, IN_MOVED_TO);
}

bool MachineSettings::restoreNetwork() {
    // A failure here doesn't keep the network from being restored; it only makes the repair run
    // again.
    const bool isLoose = !current_ || sourceCheck_.loosen();
    const int before = network_.device();
    const bool isRight = network_.restore().has_value();
    if (network_.device() != before) nameRepair_.begin(); // the resolver knows the device by its number
    return isRight && isLoose;
}

bool MachineSettings::restoreNames() {
    if (current_ && current_->dns) SystemResolver::restore(network_.device(), *current_->dns);
    // An error counts as not right, which brings another try after retryDelay.
    return resolver_.reclaim().value_or(false);
}

Result<> MachineSettings::watch() {
    // The last two groups have no RTMGRP_ mask, so theirs is built: group n is bit n - 1, as
    // RTMGRP_IPV4_RULE, 0x80, is bit 7 for group 8.
    auto changes = netlink::subscribe(RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE |
                                      RTMGRP_IPV6_ROUTE | RTMGRP_IPV4_RULE | 1u << (RTNLGRP_IPV6_RULE - 1) |
                                      1u << (RTNLGRP_IPV4_NETCONF - 1));
    if (!changes) return fail(changes.error());
    networkChanges_ = std::move(*changes);
    // Non-blocking, so that the loop which drains the events ends when none are left.
    nameChanges_ = Descriptor(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    if (::inotify_add_watch(nameChanges_.get(), resolverFile_.parent_path().c_str(),
                            IN_CLOSE_WRITE | IN_MOVED_TO | IN_CREATE | IN_DELETE | IN_MOVED_FROM) < 0)
        return fail(lastPosixError("watch the folder of " + resolverFile_.string()));

    networkWatch_ = queue_.watch(networkChanges_.get(), POLLIN, [this](short) {
        netlink::takeMessages(networkChanges_);
        networkRepair_.begin();
    });
    nameWatch_ = queue_.watch(nameChanges_.get(), POLLIN, [this](short) {
        std::array<char, 4096> names;
        while (::read(nameChanges_.get(), names.data(), names.size()) > 0) continue;
        watchNames();
        nameRepair_.begin();
    });
    return {};
}

void MachineSettings::Repair::begin() {
    // Calls made while a run is planned are merged into it. If a repair succeeds and begin comes 5
    // ms later, the next run waits the remaining 15 ms.
    if (std::exchange(isPlanned_, true)) return;
    queue_.after(earliest_ - queue_.clock().now(), [this] {
        // Cleared before the repair runs, so that a change reported from then on plans another
        // run.
        isPlanned_ = false;
        const bool isRight = repair_();
        earliest_ = queue_.clock().after(isRight ? shortestPause : retryDelay);
        if (!isRight) begin();
    });
}

void MachineSettings::set(std::optional<tunnel::NetworkSettings> settings,
                          std::function<void(const Result<>&)> completion) {
    queue_.async([this, settings = std::move(settings), completion = std::move(completion)] {
        const auto applied = apply(settings);
        answers_.async([applied, completion] { completion(applied); });
    });
}

Result<> MachineSettings::apply(const std::optional<tunnel::NetworkSettings>& next) {
    // Read before anything is changed, as the attempt itself may alter it.
    const bool isHeld = network_.isInForce(); // perhaps by what an earlier process has left
    auto changed = next ? establish(*next) : takeBack();
    if (changed) {
        current_ = next;
    } else if (current_) {
        // Part of the new settings may be in place: if B's routes were applied but its names
        // failed, A is established again in full. The caller still gets B's failure.
        establish(*current_);
    } else if (!isHeld) {
        // Nothing was in force before, so the half-made attempt is removed. What an earlier
        // process left in force is kept instead.
        takeBack();
    }
    return changed;
}

// The network comes before the names, which are set for its device. Best effort forgives a failed
// source check or failed names, but not failed routes.
Result<> MachineSettings::establish(const tunnel::NetworkSettings& settings) {
    const auto loosened = sourceCheck_.loosen();
    if (!loosened && !settings.isBestEffort) return loosened; // traffic is held in without it
    if (auto routed = network_.apply(settings); !routed) return routed;
    const auto named = useNames(settings.dns);
    return settings.isBestEffort ? Result<>() : named;
}

Result<> MachineSettings::useNames(const std::optional<tunnel::DnsSettings>& settings) {
    if (auto written = resolver_.use(settings); !written) return written;
    watchNames();
    nameRepair_.begin(); // in case somebody else was writing it
    return SystemResolver::use(network_.device(), settings);
}

/// The routes go last: as long as something fails, the traffic stays in the tunnel.
Result<> MachineSettings::takeBack() {
    // Each step runs only if the one before succeeded, so a failure leaves the routes in place and
    // apply can establish the current settings again.
    if (auto restored = resolver_.restore(); !restored) return restored;
    if (auto reverted = SystemResolver::use(network_.device(), std::nullopt); !reverted) return reverted;
    if (auto cleared = network_.clear(); !cleared) return cleared;
    return sourceCheck_.restore();
}

// Reads on the queue, as current_ is changed there.
std::optional<tunnel::NetworkSettings> MachineSettings::current() {
    return queue_.sync([this] { return current_; });
}

Result<> MachineSettings::undo(const Places& places, PacketFilter& filter) {
    // The list is evaluated in full before firstFailure sees it, so all three steps run even if
    // the first one fails.
    return firstFailure({ResolverFile(places.resolverFile).restore(), TunnelNetwork::removeLeftovers(filter),
                         SourceCheck(places.runFolder).restore()});
}

} // namespace platform::host
