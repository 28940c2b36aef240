#pragma once

#include <memory>

namespace kestovane {

/// Keeps the counts of self-healing attempts.
class TellunSelfHealingTelemetryRecording {
public:
    virtual ~TellunSelfHealingTelemetryRecording() = default;
    virtual void selfHealingStarted() = 0;
    /// The attempt led to a reconnect.
    virtual void selfHealingSuccessful() = 0;
};

/// Turns the outcome of a self-healing check into counts.
class TellunSelfHealingTelemetryHandler {
public:
    enum class Outcome { reconnectRequested, failed };

    explicit TellunSelfHealingTelemetryHandler(std::shared_ptr<TellunSelfHealingTelemetryRecording> recorder)
        : recorder_(std::move(recorder)) {}

    void handle(Outcome outcome) {
        recorder_->selfHealingStarted();
        if (outcome == Outcome::reconnectRequested) recorder_->selfHealingSuccessful();
    }

private:
    std::shared_ptr<TellunSelfHealingTelemetryRecording> recorder_;
};

} // namespace kestovane
