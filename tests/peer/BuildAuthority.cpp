#include "peer/BuildAuthority.h"

#include <cstdlib>
#include <iostream>

namespace peer {

namespace {

// Before any thread runs, as the environment may not change beside a reader.
const bool trusted = ::setenv("SSL_CERT_FILE", TELLUN_AUTHORITY_FOLDER "/tls-root.pem", 1) == 0;

} // namespace

const Authority& buildAuthority() {
    static const Authority authority = [] {
        auto loaded = Authority::load(TELLUN_AUTHORITY_FOLDER);
        if (!trusted || !loaded) {
            std::cerr << "no authority in " TELLUN_AUTHORITY_FOLDER ": build tellun-authority-files\n";
            std::abort();
        }
        return *loaded;
    }();
    return authority;
}

} // namespace peer
