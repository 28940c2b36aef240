/*
 * Runs an HTTP server on a loopback port for each test, with its own faults and request log.
 */
#pragma once

#include "peer/ApiService.h"
#include "peer/BuildAuthority.h"
#include "peer/HttpServer.h"

#include <gtest/gtest.h>

/// A server that answers the REST API's operations.
class ApiTest : public testing::Test {
protected:
    static constexpr const char* hostname = "api.tellun.example";

    std::unique_ptr<peer::HttpServer> start(const peer::Adjustable<peer::Faults>& faults) {
        return std::move(*peer::HttpServer::start({"api", "127.0.0.1", 0, identities, faults, log, peer::apiService}));
    }
    std::string host(const peer::HttpServer& server) { return "127.0.0.1:" + std::to_string(server.port()); }

    peer::ServerIdentities identities{peer::buildAuthority(), hostname, {"127.0.0.1"}};
    peer::Adjustable<peer::Faults> faults;
    peer::RequestLog log;
    // Declared last, because start() hands identities, faults and log to the server: they are
    // built before it and destroyed after it.
    std::unique_ptr<peer::HttpServer> server = start(faults);
};
