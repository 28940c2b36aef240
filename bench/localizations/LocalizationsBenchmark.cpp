// What it costs to get a text that has been looked up before, while several threads do so, beside a plain map behind a
// lock of the same kind.

#include "Localizations/Connection.h"

#include <benchmark/benchmark.h>
#include <shared_mutex>
#include <unordered_map>

using namespace kestovane;

static void rememberedText(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(L10n::Connection::connectionDashboardReconnectButton());
}
BENCHMARK(rememberedText)->Threads(1)->Threads(8)->UseRealTime();

static void plainMap(benchmark::State& state) {
    alignas(64) static std::shared_mutex mutex;
    static const std::string key = "Connectionconnection_dashboard_reconnect_button";
    static const std::unordered_map<std::string, std::string> texts = {{key, "Reconnect"}};
    for (auto _ : state) {
        std::shared_lock lock(mutex);
        std::string text = texts.find(key)->second;
        benchmark::DoNotOptimize(text);
    }
}
BENCHMARK(plainMap)->Threads(1)->Threads(8)->UseRealTime();
