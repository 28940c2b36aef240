/*
 * Defines the engine's C functions on top of one ScriptedEngine, so that the tunnel code runs
 * against answers set by a test. A call such as connect counts itself, runs the test's hook, and
 * only then settles its answer and the connected or filtering state; what the hook changes
 * therefore still counts for that call. The functions find the script through a global pointer, so
 * the instance must exist before they are used and outlive the last call.
 */
#include "ScriptedEngine.h"

#include <algorithm>

namespace {
ScriptedEngine* engine = nullptr;
std::string textOf(const char* text) { return text ? text : "NULL"; }
} // namespace

// A second instance would take the pointer over and leave it null when it goes, even if the first
// still lives.
ScriptedEngine::ScriptedEngine() { engine = this; }
ScriptedEngine::~ScriptedEngine() { engine = nullptr; }
ScriptedEngine& ScriptedEngine::current() { return *engine; }

void ScriptedEngine::called(const std::string& function) {
    {
        std::lock_guard guard(mutex_);
        ++calls_[function];
    }
    // Outside the lock, since the hook may ask for calls() or enter the engine again, and both
    // take the same non-recursive mutex.
    during(function);
}
int ScriptedEngine::calls(const std::string& function) {
    std::lock_guard guard(mutex_);
    return calls_[function];
}

// Copies the texts, because the record holds bare pointers that needn't outlast the call. A null
// pointer becomes NULL, which a test can tell from an empty text.
void ScriptedEngine::keep(const DynamicConnectionOptions& given) {
    std::lock_guard guard(mutex_);
    options_ = {{"username", textOf(given.username)},
                {"password", textOf(given.password)},
                {"server_hostname", textOf(given.server_hostname)},
                {"server_address", textOf(given.server_address)},
                {"selfhealing_api_port", std::to_string(given.selfhealing_api_port)},
                {"server_timeout", std::to_string(given.server_timeout)},
                {"transport", std::to_string(given.transport)},
                {"link_mtu", std::to_string(given.link_mtu)}};
}
std::map<std::string, std::string> ScriptedEngine::options() {
    std::lock_guard guard(mutex_);
    return options_;
}

// Needs an earlier connect, which sets the hook; until then it is null.
void ScriptedEngine::emit(int code, std::string text) {
    hook(code, text.data());
    // A receiver that kept the pointer instead of copying the text is left without the event's
    // words.
    std::ranges::fill(text, '#');
}

void VPNClientSetLogger(void*, Logger) {}

int VPNClientConnect(ConnectOptions options, ConnectResponse* response) {
    engine->keep(options.dynamic_opts);
    engine->hook = options.event_hook_cb;
    engine->called("connect");
    *response = {{2, 16, {{10, 8, 0, 2}}}, {2, 32, {{10, 8, 0, 1}}}, 1364, engine->transport};
    // Counts down only while something is left: with failures at 2, two calls answer -1 and the
    // third answers connectResult, with the count resting at 0.
    const int result = engine->failures > 0 && engine->failures-- > 0 ? -1 : engine->connectResult.load();
    engine->isConnected = result == 1;
    return result;
}
int VPNClientConnectFailure() { return EngineFailureCredentials; }
int VPNClientReconnect(DynamicConnectionOptions options, bool, ConnectResponse* response) {
    engine->keep(options);
    engine->called("reconnect");
    *response = {{2, 16, {{10, 8, 0, 3}}}, {2, 32, {{10, 8, 0, 1}}}, 1364, engine->transport};
    // Comes before the countdown, so a reconnect without a connection doesn't use up a planned
    // failure.
    if (!engine->isConnected) return -3;
    const int result = engine->failures > 0 && engine->failures-- > 0 ? -1 : engine->reconnectResult.load();
    // Takes any positive answer as connected, whereas a connect counts only with exactly 1.
    engine->isConnected = result > 0;
    return result;
}
int VPNClientDisconnect() {
    engine->called("disconnect");
    engine->isFiltering = false;
    // exchange reads and clears in one step, so of two disconnects at the same time only one
    // answers 1.
    return engine->isConnected.exchange(false) ? 1 : -3;
}
int IsNetworkAvailable() { return engine->isNetworkAvailable; }
int CheckSelfhealing(bool) {
    engine->called("selfheal");
    return engine->checkSelfhealing;
}
int CheckTransportAvailability(ConnectOptions, TransportList* list) {
    list->count = 0;
    return 0;
}
int DiscoverMTU(const char*, int, ConnCallback) {
    engine->called("mtu");
    return engine->linkMTU;
}
int VPNClientEnableDNSFilter(DNSFilterOptions* options) {
    engine->called("filter");
    // Both refusals return before the categories are taken, so the mask of a running filter stays
    // as it was.
    if (!engine->isConnected) return 1;
    if (engine->isFiltering) return 3;
    engine->categories = static_cast<std::int64_t>(options->categories);
    engine->isFiltering = true;
    return 0;
}
int VPNClientDisableDNSFilter() { return engine->isFiltering.exchange(false) ? 0 : 3; }
int DNSTunOn(int, ResolveOptions*, DNSFilterOptions* options) {
    engine->called("tunOn");
    // Taken even when the answer is a failure; only isDnsOnly depends on it.
    engine->categories = static_cast<std::int64_t>(options->categories);
    if (engine->dnsTunOn == 0) engine->isDnsOnly = true;
    return engine->dnsTunOn;
}
int DNSTunOff() {
    engine->called("tunOff");
    return engine->isDnsOnly.exchange(false) ? 0 : 1;
}
int DNSFilterCheck(DNSFilterOptions*) {
    engine->called("check");
    return engine->filterCheck;
}
int DNSFilterSetCredentials(const char*) { return 0; }
void DNSFilterSetCategories(uint64_t mask) { engine->categories = static_cast<std::int64_t>(mask); }
void DNSFilterSetServerTimeout(int) {}
void DNSFilterInvalidateCache() {}
