// What a datagram of 1,400 bytes costs to seal and to open on one core, beside OpenSSL's AES-256-GCM.

#include "engine/vpn-engine/crypto/Aegis256X2.h"
#include "engine/vpn-engine/crypto/Receive.h"
#include "engine/vpn-engine/crypto/Send.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <openssl/evp.h>

using namespace engine::crypto;
using platform::Bytes;

namespace {

constexpr std::size_t packetSize = 1400;
const Bytes key(32, 0x42);

// Counts the 1,400 bytes of content and not the overhead. A million iterations are 11.2 Gbit;
// kIsRate divides that by the time taken, so two seconds give 5.6 Gbit/s.
void report(benchmark::State& state) {
    using benchmark::Counter;
    state.counters["Gbit/s"] = Counter(double(state.iterations()) * packetSize * 8 / 1e9, Counter::kIsRate);
}

void seal(benchmark::State& state, Algorithm algorithm) {
    const auto send = Send::NewSend(algorithm, false, key).value();
    // A sealed datagram is longer than its content by the overhead, so the buffer needs room for
    // both.
    Bytes packet(packetSize, 1), buffer(packetSize + send->overhead());
    for (auto _ : state) benchmark::DoNotOptimize(send->Encrypt(buffer, packet).data());
    report(state);
}

/// Each datagram has a counter of its own, as the replay window wants it, and is copied to where it is opened.
void open(benchmark::State& state, Algorithm algorithm) {
    // All datagrams are sealed before the timed loop, so that it measures opening alone.
    const auto send = Send::NewSend(algorithm, false, key).value();
    const std::size_t size = packetSize + send->overhead(), count = 4096;
    Bytes datagrams(size * count), packet(packetSize, 1), buffer(size);
    for (std::size_t i = 0; i < count; ++i) send->Encrypt(std::span(datagrams).subspan(i * size, size), packet);

    std::shared_ptr<Receive> receive;
    std::size_t next = 0;
    for (auto _ : state) {
        // After 4,096 datagrams the same ones come round again, and a receiver that has seen their
        // counters would refuse them. A new one starts afresh; making it is timed, but shared by
        // 4,096 iterations.
        if (next % count == 0) receive = Receive::NewReceive(algorithm, true, key).value();
        // Datagram 4,097 is number 1 again, at offset 1 * size. Opening the copy keeps the stored
        // one sealed for the next round.
        std::memcpy(buffer.data(), &datagrams[next++ % count * size], size);
        if (!receive->Decrypt(buffer)) state.SkipWithError("refused");
    }
    report(state);
}

// Calls the cipher itself, without Send around it, and on the given path rather than one chosen
// for the processor.
void sealPath(benchmark::State& state, Aegis256X2::Path path) {
    if (!Aegis256X2::isAvailable(path)) return state.SkipWithError("not on this processor");
    const Aegis256X2 aegis(ByteView(key).first<32>(), path);
    Bytes packet(packetSize, 1), buffer(packetSize + AEAD::overhead), nonce(32);
    for (auto _ : state) {
        ++nonce[0];
        benchmark::DoNotOptimize(aegis.seal(buffer.data(), nonce.data(), packet, {}));
    }
    report(state);
}

void aesGcm(benchmark::State& state, bool sealing) {
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    Bytes packet(packetSize, 1), buffer(packetSize), nonce(12), label(16), tag(16);
    const int direction = sealing ? 1 : 0;
    // Sets cipher and key once. In the loop both are null, which keeps them and changes the nonce
    // alone, so preparing the key isn't timed.
    EVP_CipherInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.data(), nullptr, direction);
    for (auto _ : state) {
        ++nonce[0];
        int written = 0;
        EVP_CipherInit_ex(context.get(), nullptr, nullptr, nullptr, nonce.data(), direction);
        // Without an output buffer the bytes are authenticated but not encrypted. This has to come
        // before the content.
        EVP_CipherUpdate(context.get(), nullptr, &written, label.data(), int(label.size()));
        EVP_CipherUpdate(context.get(), buffer.data(), &written, packet.data(), int(packetSize));
        // OpenSSL needs the expected tag before the final call, which compares it. When sealing,
        // the tag exists only after that call.
        if (!sealing) EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, 16, tag.data());
        // The tag is wrong when opening, which costs as much as a right one.
        benchmark::DoNotOptimize(EVP_CipherFinal_ex(context.get(), buffer.data(), &written));
        if (sealing) EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, 16, tag.data());
    }
    report(state);
}

} // namespace

// The second argument is no expression: the macro turns it into text for the benchmark's name.
BENCHMARK_CAPTURE(seal, AEGIS - 256X2, Algorithm::aegis256X2);
BENCHMARK_CAPTURE(seal, ChaCha20 - Poly1305, Algorithm::chaCha20Poly1305);
BENCHMARK_CAPTURE(aesGcm, seal, true);
BENCHMARK_CAPTURE(open, AEGIS - 256X2, Algorithm::aegis256X2);
BENCHMARK_CAPTURE(open, ChaCha20 - Poly1305, Algorithm::chaCha20Poly1305);
BENCHMARK_CAPTURE(aesGcm, open, false);
BENCHMARK_CAPTURE(sealPath, AEGIS with VAES, Aegis256X2::Path::vaes);
BENCHMARK_CAPTURE(sealPath, AEGIS with AES - NI, Aegis256X2::Path::aesNi);
BENCHMARK_CAPTURE(sealPath, AEGIS portable, Aegis256X2::Path::portable);
