/*
 * Answers two gRPC calls from state that a test can set and inspect. A successful reroute changes
 * the status that later status calls return, so a client sees its own request take effect. gRPC
 * runs the handlers on its own threads, so they and the test's accessors share one mutex.
 */
#include "peer/dare/DareServer.h"

#include <chrono>
#include <stdexcept>

namespace peer {

using namespace kestovane::dare_proto;

DareServer::DareServer(const std::string& address, int port) {
    grpc::ServerBuilder builder;
    // Without this a second server could share the port and take some of the calls, instead of
    // failing to start.
    builder.AddChannelArgument(GRPC_ARG_ALLOW_REUSEPORT, 0);
    // port_ receives the real number during BuildAndStart(), also when port is 0.
    builder.AddListeningPort(address + ":" + std::to_string(port), grpc::InsecureServerCredentials(), &port_);
    builder.RegisterService(this);
    server_ = builder.BuildAndStart();
    if (!server_) throw std::runtime_error("can't listen on " + address + ":" + std::to_string(port));
    status_.set_current_sdn_status(STATUS_NOT_ENABLED);
    status_.set_next_rotation(std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()) + 600);
}

// A deadline of now cancels calls still running instead of waiting for them to finish by
// themselves.
DareServer::~DareServer() { server_->Shutdown(std::chrono::system_clock::now()); }

void DareServer::setStatus(SDNStatusReply status) {
    std::lock_guard guard(mutex_);
    status_ = std::move(status);
}

void DareServer::setRerouteStatus(ServerReplyStatus status) {
    std::lock_guard guard(mutex_);
    rerouteStatus_ = status;
}

std::vector<std::string> DareServer::rerouted() const {
    std::lock_guard guard(mutex_);
    return rerouted_;
}

std::string DareServer::lastPeer() const {
    std::lock_guard guard(mutex_);
    return lastPeer_;
}

grpc::Status DareServer::GetSDNStatus(grpc::ServerContext* context, const SDNStatusRequest*, SDNStatusReply* reply) {
    std::lock_guard guard(mutex_);
    lastPeer_ = context->peer();
    *reply = status_;
    return grpc::Status::OK;
}

grpc::Status DareServer::RerouteToSDNUnit(grpc::ServerContext* context, const RerouteToSDNUnitRequest* request,
                                          ServerReply* reply) {
    std::lock_guard guard(mutex_);
    lastPeer_ = context->peer();
    // Recorded even when the configured answer is a failure.
    rerouted_.push_back(request->sdn_unit());
    // A unit's name turns the status to enabled and "" turns it off. With another configured
    // answer the status stays as it was.
    if (rerouteStatus_ == SERVER_REPLY_SUCCESS) {
        status_.set_current_sdn_status(request->sdn_unit().empty() ? STATUS_NOT_ENABLED : STATUS_ENABLED);
        status_.set_current_enabled_unit(request->sdn_unit());
    }
    // A refusal travels in the reply, while the gRPC call itself succeeds.
    reply->set_status(rerouteStatus_);
    return grpc::Status::OK;
}

} // namespace peer
