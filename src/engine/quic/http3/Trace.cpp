/*
 * Lets all threads of a connection share one recorder, and turns HEADERS frames into trace events.
 */
#include "engine/quic/http3/Trace.h"

#include <mutex>

namespace engine::http3 {

namespace {

class SharedRecorder final : public quic::Recorder {
public:
    explicit SharedRecorder(std::shared_ptr<quic::Recorder> recorder) : recorder_(std::move(recorder)) {}
    // Runs when the last shared pointer goes, so no user can end the recording for the others.
    ~SharedRecorder() override { recorder_->Close(); }

    void RecordEvent(const quic::TraceEvent& event) override {
        // Held during the inner call, so events reach the recorder one at a time.
        std::lock_guard guard(mutex_);
        recorder_->RecordEvent(event);
    }
    void Close() override {} // the last user does

private:
    std::mutex mutex_;
    const std::shared_ptr<quic::Recorder> recorder_;
};

} // namespace

std::shared_ptr<quic::Recorder> newRecorder(quic::Trace* trace) {
    // A trace without this schema is treated like none: the null result makes recordEvent skip the
    // work.
    if (!trace || !trace->SupportsSchemas("urn:ietf:params:qlog:events:http3-12")) return nullptr;
    std::shared_ptr<quic::Recorder> producer = trace->AddProducer();
    return producer ? std::make_shared<SharedRecorder>(std::move(producer)) : nullptr;
}

void qlogParsedHeadersFrame(const std::shared_ptr<quic::Recorder>& recorder, quic::StreamID streamID,
                            trace::RawInfo raw, std::span<const Field> fields) {
    // The fields are copied inside the lambda, hence only when there is a recorder.
    recordEvent(recorder,
                [&] { return trace::FrameParsed{streamID, raw, trace::HeadersFrame{{fields.begin(), fields.end()}}}; });
}

void qlogCreatedHeadersFrame(const std::shared_ptr<quic::Recorder>& recorder, quic::StreamID streamID,
                             trace::RawInfo raw, std::span<const Field> fields) {
    recordEvent(recorder, [&] {
        return trace::FrameCreated{streamID, raw, trace::HeadersFrame{{fields.begin(), fields.end()}}};
    });
}

} // namespace engine::http3
