// What the DNS filter costs: a query that it answers from what it knows, in time, and a packet that is no DNS query, in
// instructions.

#include "Instructions.h"
#include "engine/dns-filter/Filter.h"
#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "peer/dns/WebFilter.h"

#include <benchmark/benchmark.h>
#include <cstdio>

using namespace engine;

namespace {

dns::Message question(const std::string& name) {
    dns::Message message;
    message.Question = {{name, dns::A::typeCode, 1}};
    return message;
}

/// The filter has seen the name before.
void knownName(benchmark::State& state, const std::string& name) {
    static peer::WebFilterServer service;
    service.service.setCategories("blocked.example", 1);
    const auto filter = dns_filter::NewFilterWithOptions({.ServerURL = service.url(), .ServerName = service.hostname});
    (*filter)->SetCategories(1);
    const dns::Message query = question(name);
    if (const bool isBlocked = (*filter)->LookUp(query).value_or(0) != 0; isBlocked != (name == "blocked.example"))
        return state.SkipWithError("the filter does not know the name");
    for (auto _ : state) benchmark::DoNotOptimize((*filter)->ResolveBlockedLocally(query));
}
BENCHMARK_CAPTURE(knownName, blocked, "blocked.example");
BENCHMARK_CAPTURE(knownName, allowed, "allowed.example");

/// An IPv4 packet with nothing in it but what the filter looks at.
platform::Bytes packet(std::uint8_t protocol, std::uint8_t port) {
    platform::Bytes bytes(1400);
    bytes[0] = 0x45;
    bytes[2] = 1400 >> 8;
    bytes[3] = 1400 & 255;
    bytes[9] = protocol;
    bytes[23] = port;
    return bytes;
}

} // namespace

int main(int count, char** arguments) {
    for (const auto& [name, bytes] : {std::pair("TCP", packet(6, 80)), std::pair("UDP", packet(17, 80))}) {
        const auto look = [&bytes = bytes] { benchmark::DoNotOptimize(dnspacket::IndexDNSMessage(bytes)); };
        std::printf("%s packet that is no DNS query: %ld instructions\n", name, countInstructions(look));
    }
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
