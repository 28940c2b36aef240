file(READ ${ROOT} pem)
if(NOT pem MATCHES "-----BEGIN CERTIFICATE-----")
  message(FATAL_ERROR "TELLUN_PINNED_ROOT: ${ROOT} holds no certificate in PEM form")
endif()
file(WRITE ${SOURCE} "#include \"engine/certificates/PinnedRoot.h\"

namespace engine::certificates {

std::string_view pinnedRootCertificate() {
    return R\"(${pem})\";
}

} // namespace engine::certificates
")
