#pragma once
// Finds the largest datagram that the path carries (RFC 8899): sends packets of growing size that hold nothing but
// a PING, and watches which of them arrive. Used under the connection's lock.

#include "engine/quic/recovery/RTTStats.h"
#include "engine/quic/wire/Trace.h"

#include <list>

namespace engine::quic {

class MtuDiscoverer {
public:
    /// `start` is known to work, `max` is never exceeded. `rttStats` and the recorder, if there is one, must outlive
    /// this.
    MtuDiscoverer(const RTTStats& rttStats, ByteCount start, ByteCount max, Recorder* recorder = nullptr)
        : rttStats_(rttStats), recorder_(recorder) {
        restart(start, max);
    }

    /// Before it, there are no probes.
    void Start(Time now) { lastProbeTime_ = now; }
    bool ShouldSendProbe(Time now) const;
    struct Probe {
        SentFrame ping;
        ByteCount size;
    };
    Probe GetPing(Time now);
    ByteCount CurrentSize() const { return min_; }
    /// For another path; answers to earlier probes no longer count.
    void Reset(Time now, ByteCount start, ByteCount max);

private:
    struct AckHandler final : FrameHandler {
        explicit AckHandler(MtuDiscoverer& finder) : finder(finder) {}
        void OnAcked(const Frame&) override { finder.probeAnswered(*this, true); }
        void OnLost(Frame&&) override { finder.probeAnswered(*this, false); }
        MtuDiscoverer& finder;
    };
    void restart(ByteCount start, ByteCount max);
    void probeAnswered(const AckHandler&, bool arrived);
    ByteCount upperBound() const;
    bool isDone() const;

    const RTTStats& rttStats_;
    Recorder* const recorder_;
    Time lastProbeTime_ = noTime;
    ByteCount inFlight_ = noByteCount;
    ByteCount min_ = 0;
    // The sizes of lost probes, ascending, and the maximum behind them. Single probes are lost for other reasons,
    // too: only three lost ones lower the bound.
    std::array<ByteCount, 3> lost_{};
    bool lastProbeWasLost_ = false;
    std::list<AckHandler> handlers_; // one for each path; the last one counts
};

} // namespace engine::quic
