#pragma once
// The rerouting service of the VPN's network, for tests: keeps one unit and offers whatever it is told to.

#include "KRAPI/dare/dare.grpc.pb.h"

#include <grpcpp/grpcpp.h>
#include <mutex>

namespace peer {

class DareServer final : public kestovane::dare_proto::DAREService::Service {
public:
    /// Port 0 is any free one.
    explicit DareServer(const std::string& address = "127.0.0.1", int port = 0);
    ~DareServer() override;

    int port() const { return port_; }

    /// The answer to the next status requests.
    void setStatus(kestovane::dare_proto::SDNStatusReply status);
    void setRerouteStatus(kestovane::dare_proto::ServerReplyStatus status);
    /// The units asked for, in order; "" for none.
    std::vector<std::string> rerouted() const;
    /// Where the last call came from: "ipv4:10.8.0.2:40000".
    std::string lastPeer() const;

private:
    grpc::Status GetSDNStatus(grpc::ServerContext*, const kestovane::dare_proto::SDNStatusRequest*,
                              kestovane::dare_proto::SDNStatusReply*) override;
    grpc::Status RerouteToSDNUnit(grpc::ServerContext*, const kestovane::dare_proto::RerouteToSDNUnitRequest*,
                                  kestovane::dare_proto::ServerReply*) override;

    mutable std::mutex mutex_;
    kestovane::dare_proto::SDNStatusReply status_;
    kestovane::dare_proto::ServerReplyStatus rerouteStatus_ = kestovane::dare_proto::SERVER_REPLY_SUCCESS;
    std::vector<std::string> rerouted_;
    std::string lastPeer_;
    int port_ = 0;
    std::unique_ptr<grpc::Server> server_;
};

} // namespace peer
