/*
 * Keeps the service's rerouting in step with the unit that the session's settings ask for.
 * Starting connects the client and sets a status timer on the serial queue. Each request or check
 * is a task that asks the service with retries and brings the outcome back to that queue, where
 * the reported unit is compared with the expected one; a difference leads to a new request, and
 * agreement on no rerouting ends the watch. What a check finds is also posted as a rotator status.
 */
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "KRModels/AppFoundation/PromiseHelpers.h"
#include "KRModels/features/ABTest.h"
#include "PacketTunnel_Tellun/LogTunnel.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::Context;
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

// Rotation is on by default and off only for a session whose test has a variant other than b. No
// session, no such test or one that can't be read leaves it on.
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
    // A server of unknown type counts as unsupported, just like a static one.
    return session->vpnServer->type && session->vpnServer->type != KRClusterType::static_;
}

std::optional<DARESdnUnit> TunnelSDNManager::expectedUnit() const {
    const auto settings = dareSettings();
    return settings ? settings->effectiveSdnUnit() : std::nullopt;
}

void TunnelSDNManager::start(const std::optional<std::string>& bindToInterface,
                             platform::Duration applyingSDNSettingsAfter) {
    // Set before the early return, so that a start without an interface leaves a mark that wake
    // finds even when no unit is chosen.
    isUnconfirmed_ = true;
    // Without the tunnel's interface the questions would leave beside it; the next connection asks them.
    if (!bindToInterface || !isSDNSupported()) return;
    serial_.async([this, bindToInterface, delay = applyingSDNSettingsAfter] {
        // A manager that is already started keeps its connection and timer, and the interface
        // given now isn't used. To move to another one, stop must come first.
        if (stopped_) {
            logTunnel("Start SDN Manager, interface {}", *bindToInterface);
            stopped_ = false;
            dareServiceClient_->connect(bindToInterface);
            statusTimer_ = serial_.every(firstStatus, statusInterval, [this] { checkStatus(); });
        }
        applySDNSettings(delay);
    });
}

void TunnelSDNManager::wake(const std::optional<std::string>& bindToInterface) {
    if (!isSDNSupported()) return;
    logTunnel("Waking up SDN Manager");
    const auto settings = dareSettings();
    // The machine may have gone to sleep before the service heard that nothing is to be rerouted any more.
    if (isUnconfirmed_ || (settings && (settings->dynamicIpUnit || settings->multihopUnit)))
        start(bindToInterface);
    else
        logTunnel("SDN unit is nil (OFF), no need to start");
}

// Returns before anything has stopped. A start that follows is queued behind it and so connects
// anew.
void TunnelSDNManager::stop() {
    serial_.async([this] { stopNow(); });
}

void TunnelSDNManager::stopNow() {
    if (stopped_) return;
    logTunnel("Stop SDN Manager");
    statusTimer_.cancel();
    // Releasing the tasks also voids answers that are already waiting on the queue. The flag
    // isUnconfirmed_ is left alone, so that wake can tell whether the service still has to hear
    // the last choice.
    applying_ = {};
    checking_ = {};
    dareServiceClient_->close();
    stopped_ = true;
}

// The task holds the manager only weakly, so that a long delay or a slow service doesn't keep it
// alive. It becomes a shared pointer just to put a question or to queue the outcome; once the
// manager is gone, a try ends as cancelled.
template <class T>
platform::Task<> TunnelSDNManager::ask(const std::string& name, platform::Duration delay, platform::Duration cooldown,
                                       std::function<platform::Promise<T>(TunnelSDNManager&)> question,
                                       std::function<void(TunnelSDNManager&, const Result<T>&)> handler) {
    return {name, Context(serial_.clock()), [=, weak = weak_from_this()](const Context& context) {
                if (!context.sleep(delay)) return;
                const auto answer = retry(context, retries, cooldown, [&] {
                    auto self = weak.lock();
                    const auto promise =
                        self ? question(*self) : platform::Promise<T>::settled(platform::fail(platform::ErrCanceled));
                    self = nullptr; // nobody has to wait for the service with their release
                    return promise.wait(context);
                });
                if (auto self = weak.lock())
                    self->serial_.async([self = self.get(), context, answer, handler] {
                        // Checked on the queue, where tasks are replaced and released: an answer
                        // that was queued before a stop or a newer request must not act after it.
                        if (!context.done()) handler(*self, answer);
                    });
            }};
}

void TunnelSDNManager::applySDNSettings(platform::Duration delay) {
    isUnconfirmed_ = true;
    // A newer request takes the place of one that is still being tried.
    applying_ = ask<void>(
        "SDN settings", delay, rerouteCooldown,
        [](TunnelSDNManager& self) {
            // Read anew at each try: if the choice changes between two tries, the later one
            // already sends the new unit.
            const auto unit = self.expectedUnit();
            logTunnel("rerouteToSDNUnit {}", textOf(unit));
            return self.dareServiceClient_->rerouteToSDNUnit(unit);
        },
        [](TunnelSDNManager& self, const Result<>& rerouted) {
            // When all tries have failed the flag stays set. The status timer runs on, and a later
            // check that finds a difference asks again.
            if (!rerouted) return;
            self.isUnconfirmed_ = false;
            // The service has confirmed that nothing is to be rerouted, so there is nothing left
            // to watch. The unit is read again because the choice may have changed since the
            // question.
            if (!self.expectedUnit()) self.stopNow();
        });
}

void TunnelSDNManager::checkStatus() {
    if (checking_ && !checking_.isFinished()) return; // a dead service may take minutes
    checking_ = ask<SDNStatus>(
        "SDN status", {}, statusCooldown,
        [](TunnelSDNManager& self) { return self.dareServiceClient_->getSDNStatus(); },
        [](TunnelSDNManager& self, const Result<SDNStatus>& status) {
            // When no answer came, a default status goes out, so that listeners don't go on with
            // the last good one.
            if (status)
                self.handle(*status);
            else
                postRotatorStatus({});
        });
}

void TunnelSDNManager::handle(const SDNStatus& status) {
    const auto expected = expectedUnit();
    logTunnel("SDN status {} expected unit {}", status.description(), textOf(expected));
    const auto settings = dareSettings();
    // Posted before the decisions below, some of which return early, so listeners hear of each
    // answer.
    postRotatorStatus(IPRotatorStatus::from(status, settings ? settings->dynamicIpUnit : std::nullopt));

    const auto& current = status.currentSdnUnit;
    if (current && current->fixed() && !status.isUnitAvailable(expected)) return; // it can't be had
    // The service isn't rerouting. With a choice that calls for a request; without one both sides
    // agree, and the manager stops.
    if (!current || !status.enabled) return expected ? applySDNSettings() : stopNow();
    // This also takes a choice back: if the service still uses a unit and none is expected, the
    // request carries none, and its confirmation stops the manager.
    if (expected != current) applySDNSettings();
}

} // namespace kestovane
