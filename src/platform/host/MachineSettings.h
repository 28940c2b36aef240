#pragma once

#include "platform/Queue.h"
#include "platform/host/Places.h"
#include "platform/host/ResolverFile.h"
#include "platform/host/SourceCheck.h"
#include "platform/host/TunnelNetwork.h"

namespace platform::host {

/// Routes, addresses and DNS servers of this machine while the tunnel is up. They hold whatever others do to the
/// machine's network, and follow it: new networks stay in reach, and a resolver file that a DHCP client writes is taken
/// back. Safe from any thread.
class MachineSettings {
public:
    /// `device` is a TUN device's descriptor. It and the filter must outlast this object; while they exist, what is in
    /// force stays, also for the next object. `answers` runs the completions, which may take their time.
    static Result<std::unique_ptr<MachineSettings>> open(const Places&, int device, PacketFilter& filter,
                                                         Queue& answers);

    /// Requests are carried out in the order of the calls. Nothing takes all settings back. After a failure the earlier
    /// ones are in force, also when it was their removal that failed.
    void set(std::optional<tunnel::NetworkSettings>, std::function<void(const Result<>&)> completion);
    /// Those in force.
    std::optional<tunnel::NetworkSettings> current();

    /// Takes back what an ended process has left, its device included. For any process, also while others still have
    /// that device open. The filter is the one that was in force, or a new one once nobody has that any more.
    static Result<> undo(const Places&, PacketFilter&);

private:
    /// Puts right what others have changed: at once, but with pauses, since somebody may change it all the time; and
    /// again after a failure. On the queue.
    class Repair {
    public:
        /// `repair` tells whether all is right now.
        Repair(Queue& queue, std::function<bool()> repair) : queue_(queue), repair_(std::move(repair)) {}
        void begin();

    private:
        Queue& queue_;
        const std::function<bool()> repair_;
        bool isPlanned_ = false;
        Instant earliest_{};
    };

    MachineSettings(const Places&, TunnelNetwork, Queue& answers);
    Result<> apply(const std::optional<tunnel::NetworkSettings>&);
    Result<> establish(const tunnel::NetworkSettings&);
    Result<> useNames(const std::optional<tunnel::DnsSettings>&);
    Result<> takeBack();
    Result<> watch();
    void watchNames();
    bool restoreNetwork();
    bool restoreNames();

    Queue& answers_;
    // On the queue.
    TunnelNetwork network_;
    ResolverFile resolver_;
    SourceCheck sourceCheck_;
    std::optional<tunnel::NetworkSettings> current_;
    const std::filesystem::path resolverFile_;
    Descriptor networkChanges_, nameChanges_;

    Repair networkRepair_{queue_, [this] { return restoreNetwork(); }};
    Repair nameRepair_{queue_, [this] { return restoreNames(); }};
    Queue queue_{"network settings"};
    Source networkWatch_, nameWatch_; // released first
};

} // namespace platform::host
