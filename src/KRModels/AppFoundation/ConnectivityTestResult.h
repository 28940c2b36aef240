#pragma once
// What a test of a VPN location found out: whether it connects, answers pings and carries traffic.

#include "KRModels/connection/KRVPNProtocol.h"
#include "platform/Clock.h"

namespace kestovane {

/// The report of a test, filled in while it runs.
struct ConnectivityTestResult {
    std::string deviceId;
    std::string appVersion;
    std::string location;
    std::string protocol; // as the user sees it
    KRVPNProtocol krVpnProtocol{};
    bool hasConnected = false;
    std::optional<std::string> errorMessage;
    std::optional<std::string> connectivityErrorMessage;
    std::optional<std::int64_t> httpResponseCode;
    std::optional<std::string> externalIp;
    bool pingSuccess = false;
    std::optional<double> latency;
    bool testStatus = false;
    std::string testStartTime; // "2024-05-01 14:05:09", in the device's time zone
    std::optional<double> testDuration;
    std::optional<std::int64_t> testNumber;
    std::optional<std::string> sendResultError;
    CODING_RECORD(ConnectivityTestResult, deviceId, appVersion, location, protocol, krVpnProtocol, hasConnected,
                  errorMessage, connectivityErrorMessage, httpResponseCode, externalIp, pingSuccess, latency,
                  testStatus, testStartTime, testDuration, testNumber, sendResultError)

    ConnectivityTestResult() = default; // to be read into
    /// A test that starts now.
    ConnectivityTestResult(std::string deviceId, std::string appVersion, std::string location,
                           std::string connectionProtocol, KRVPNProtocol krVpnProtocol,
                           const platform::Clock& clock = platform::Clock::system());

    std::optional<platform::Date> getTestStartDate() const;
};

// Of single steps.
struct ConnectionTestResult {
    bool hasConnected = false;
    std::optional<std::string> errorMessage;
};
struct PingTestResult {
    bool isSuccess = false;
    std::optional<double> latency = {};
};
struct ResolveIpTestResult {
    std::optional<std::string> serverIp;
    std::optional<std::string> error;
    std::optional<std::int64_t> statusCode;
};

} // namespace kestovane
