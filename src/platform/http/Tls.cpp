#include "platform/http/Tls.h"

#include <cstdlib>
#include <filesystem>

namespace platform::http {

std::string trustedRootsFile() {
    if (const char* file = std::getenv("SSL_CERT_FILE"); file && *file) return file;
    for (const char* file : {"/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt"})
        if (std::error_code error; std::filesystem::exists(file, error)) return file;
    return "/etc/ssl/cert.pem";
}

} // namespace platform::http
