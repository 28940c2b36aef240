#include "PacketTunnel_Tellun/TunnelSDNManager.h"

#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "KRModels/features/ABTest.h"
#include "PacketTunnel_Tellun/TunnelManagerLog.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::Result;

namespace {

constexpr int retries = 10;
constexpr auto rerouteCooldown = 3s, statusCooldown = 1s;
constexpr auto firstStatus = 1s, statusInterval = 60s;

std::string textOf(const std::optional<DARESdnUnit>& unit) { return unit ? unit->rawValue() : "nil"; }

void postRotatorStatus(const IPRotatorStatus& status) {
    Notification::post(Notification::DARE::ipRotatorStatus, status);
}

} // namespace

TunnelSDNManager::TunnelSDNManager(std::shared_ptr<DAREServiceProtocol> dareServiceClient,
                                   std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                                   platform::Clock& clock)
    : dareServiceClient_(std::move(dareServiceClient)), vpnSessionInfoManager_(std::move(vpnSessionInfoManager)),
      serial_("SDN manager", clock) {}

bool TunnelSDNManager::isRotatorFeatureEnabled() const {
    std::lock_guard guard(vpnSessionInfoManager_->lock);
    const auto session = vpnSessionInfoManager_->vpnSessionInfo();
    if (!session) return true;
    const auto test =
        session->abTests.first([](const KRABTest& candidate) { return candidate.test == "feature_rotator"; });
    const auto experiment = test ? ABTest::from(*test) : std::nullopt;
    return !experiment || experiment->variant() == ABTestVariant::b;
}

bool TunnelSDNManager::isSDNSupported() const {
    std::lock_guard guard(vpnSessionInfoManager_->lock);
    const auto session = vpnSessionInfoManager_->vpnSessionInfo();
    if (!session || session->isCustomSession() || !session->vpnServer) return false;
    return session->vpnServer->type && session->vpnServer->type != KRClusterType::static_;
}

std::optional<DARESdnUnit> TunnelSDNManager::expectedUnit() const {
    const auto settings = dareSettings();
    return settings ? settings->effectiveSdnUnit() : std::nullopt;
}

void TunnelSDNManager::start(const std::optional<std::string>& bindToInterface,
                             platform::Duration applyingSDNSettingsAfter) {
    if (!isSDNSupported()) return;
    serial_.async([this, bindToInterface, delay = applyingSDNSettingsAfter] {
        if (stopped_) {
            logTunnelLine("Start SDN Manager, interface " + bindToInterface.value_or("nil"));
            stopped_ = false;
            dareServiceClient_->connect(bindToInterface);
            statusTimer_ = serial_.every(firstStatus, statusInterval, [this] {
                if (!std::exchange(isCheckingStatus_, true)) checkStatus(retries);
            });
        }
        applySDNSettings(delay);
    });
}

void TunnelSDNManager::wake(const std::optional<std::string>& bindToInterface) {
    if (!isSDNSupported()) return;
    logTunnelLine("Waking up SDN Manager");
    const auto settings = dareSettings();
    if (settings && (settings->dynamicIpUnit || settings->multihopUnit))
        start(bindToInterface);
    else
        logTunnelLine("SDN unit is nil (OFF), no need to start");
}

void TunnelSDNManager::stop() {
    serial_.async([this] { stopNow(); });
}

void TunnelSDNManager::stopNow() {
    if (stopped_) return;
    logTunnelLine("Stop SDN Manager");
    statusTimer_.cancel();
    dareServiceClient_->close();
    stopped_ = true;
    isCheckingStatus_ = false;
    ++run_;
}

template <class T>
void TunnelSDNManager::whenSettled(const platform::Promise<T>& promise, std::function<void(const Result<T>&)> handler) {
    promise.then([weak = weak_from_this(), run = run_, handler](const Result<T>& result) {
        auto self = weak.lock();
        if (!self) return;
        self->serial_.async([self = self.get(), run, handler, result] {
            if (!self->stopped_ && self->run_ == run) handler(result);
        });
    });
}

void TunnelSDNManager::later(platform::Duration delay, std::function<void()> body) {
    serial_.after(delay, [this, run = run_, body = std::move(body)] {
        if (!stopped_ && run_ == run) body();
    });
}

// MARK: applying

void TunnelSDNManager::applySDNSettings(platform::Duration delay) {
    // A newer request takes the place of one that is still being tried.
    later(delay, [this, round = ++applyRound_] { reroute(retries, round); });
}

void TunnelSDNManager::reroute(int attemptsLeft, unsigned round) {
    if (round != applyRound_) return;
    const auto unit = expectedUnit();
    logTunnelLine("rerouteToSDNUnit " + textOf(unit));
    whenSettled<void>(dareServiceClient_->rerouteToSDNUnit(unit),
                      [this, attemptsLeft, round](const Result<>& rerouted) {
                          if (!rerouted) {
                              if (attemptsLeft > 0)
                                  later(rerouteCooldown, [=, this] { reroute(attemptsLeft - 1, round); });
                              return;
                          }
                          if (!expectedUnit()) stopNow();
                      });
}

// MARK: watching

void TunnelSDNManager::checkStatus(int attemptsLeft) {
    whenSettled<SDNStatus>(dareServiceClient_->getSDNStatus(), [this, attemptsLeft](const Result<SDNStatus>& status) {
        if (!status && attemptsLeft > 0) return later(statusCooldown, [=, this] { checkStatus(attemptsLeft - 1); });
        isCheckingStatus_ = false;
        if (status)
            handle(*status);
        else
            postRotatorStatus({});
    });
}

void TunnelSDNManager::handle(const SDNStatus& status) {
    const auto expected = expectedUnit();
    logTunnelLine("SDN status " + status.description() + " expected unit " + textOf(expected));
    const auto settings = dareSettings();
    postRotatorStatus(IPRotatorStatus::from(status, settings ? settings->dynamicIpUnit : std::nullopt));

    const auto& current = status.currentSdnUnit;
    if (current && current->fixed() && !status.isUnitAvailable(expected)) return; // it can't be had
    if (!current || !status.enabled) return expected ? applySDNSettings() : stopNow();
    if (expected != current) applySDNSettings();
}

} // namespace kestovane
