#pragma once

#include "AsyncVanto/TaskBag.h"
#include "KRAPI/dare/DAREService.h"
#include "KRAPI/dare/GrpcConnection.h"

namespace kestovane::dare_proto {
class SDNStatusReply;
}

namespace kestovane {

class DAREServiceClient final : public DAREServiceProtocol {
public:
    /// Talks to the deployment's service, or to the one given.
    explicit DAREServiceClient(std::optional<std::string> host = {}, std::optional<std::uint16_t> port = {},
                               std::function<GrpcConnection::Interceptors()> interceptors = {});
    ~DAREServiceClient() override;

    void connect(const std::optional<std::string>& bindToInterface = {}) override;
    void close() override;
    platform::Promise<> rerouteToSDNUnit(const std::optional<DARESdnUnit>& unit) override;
    platform::Promise<SDNStatus> getSDNStatus() override;

    /// Fails with a `DareServiceError` when the reply makes no sense or is out of date.
    static platform::Result<SDNStatus> makeSDNStatus(const dare_proto::SDNStatusReply& from);

private:
    using Connection = std::shared_ptr<GrpcConnection>;
    template <class T, class Call>
    platform::Promise<T> start(Call call);

    const std::string host_;
    const std::uint16_t port_;
    const std::function<GrpcConnection::Interceptors()> interceptors_;
    std::mutex mutex_; // of the two below
    platform::Promise<Connection> connection_; // unsettled while there is none
    std::optional<platform::Context> calls_;   // ended by `close`
    TaskBag tasks_;                            // last: it ends first
};

} // namespace kestovane
