file(READ ${ROOT} pem)
file(WRITE ${SOURCE} "#include \"engine/certificates/PinnedRoot.h\"

namespace engine::certificates {

std::string_view pinnedRootCertificate() {
    return R\"(${pem})\";
}

} // namespace engine::certificates
")
