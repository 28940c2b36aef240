/*
 * Has the TLS library and the kernel try out what a tunnel needs, rather than going by their
 * versions, and prints a yes, or a NO with its remedy, for each.
 */
#include "PacketTunnel_Tellun/program/MachineCheck.h"

#include <cstdio>
#include <curl/curl.h>
#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <openssl/ssl.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace kestovane {

namespace {

bool report(const char* what, bool good, const char* remedy) {
    std::printf("  %-52s %s%s\n", what, good ? "yes" : "NO: ", good ? "" : remedy);
    return good;
}

bool hybridKeyExchange() {
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    // Setting the group fails if the library doesn't know it. SSL_CTX_free() accepts null, so a
    // failed context needs no branch.
    bool offered = context && SSL_CTX_set1_groups_list(context, "X25519MLKEM768") == 1;
    SSL_CTX_free(context);
    return offered;
}

bool tunDevice() {
    int device = ::open("/dev/net/tun", O_RDWR | O_CLOEXEC);
    if (device < 0) return false;
    ifreq request{};
    // Without a name in the request the kernel picks a free one; closing the descriptor removes
    // the device again.
    request.ifr_flags = IFF_TUN;
    bool made = ::ioctl(device, TUNSETIFF, &request) == 0;
    ::close(device);
    return made;
}

} // namespace

bool checkMachine() {
    std::printf("What this machine offers the tunnel:\n");
    const char* tls = curl_version_info(CURLVERSION_NOW)->ssl_version;
    std::printf("  TLS library: %s\n", tls);
    bool good = report("post-quantum key exchange (X25519MLKEM768)", hybridKeyExchange(), "run script/setup");
    // `&=` doesn't skip its right side, so this probe also reports when the first one failed.
    good &= report("TUN devices", tunDevice(), "run as root, on a kernel with the tun module");
    return good;
}

} // namespace kestovane
