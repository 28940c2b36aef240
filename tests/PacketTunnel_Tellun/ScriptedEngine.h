#pragma once
// The engine's C interface with answers that a test sets. Stands in for the engine in this test program; there is one
// at a time.

#include "engine/api/engine.h"

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

struct ScriptedEngine {
    ScriptedEngine();
    ~ScriptedEngine();
    static ScriptedEngine& current();

    // What the functions answer, by their numbers.
    std::atomic<int> connectResult = 1, reconnectResult = 1, isNetworkAvailable = 1, checkSelfhealing = 0;
    /// The next so many connects and reconnects fail.
    std::atomic<int> failures = 0;
    std::atomic<int> linkMTU = 1440, dnsTunOn = 0, filterCheck = 0;
    std::atomic<int> transport = 2;
    /// Runs while the engine is at work on a call, such as "connect".
    std::function<void(const std::string& function)> during = [](const auto&) {};

    // How things stand.
    std::atomic<bool> isConnected = false, isFiltering = false, isDnsOnly = false;
    std::atomic<std::int64_t> categories = 0; // of the filter

    /// The options of the latest connect or reconnect, by their names in the C record.
    std::map<std::string, std::string> options();
    void keep(const DynamicConnectionOptions& options);
    /// The number of calls of a function.
    int calls(const std::string& function);
    void called(const std::string& function);

    /// Reports an event as the engine does: the text is gone afterwards.
    void emit(int code, std::string text = "");
    Hook hook = nullptr;

private:
    std::mutex mutex_;
    std::map<std::string, std::string> options_;
    std::map<std::string, int> calls_;
};
