// libcurl and gRPC are built for the system's OpenSSL, which may be too old for the hybrid key exchange. They
// must run on ours, and only one copy of it may be in the process.

#include <curl/curl.h>
#include <grpcpp/grpcpp.h>
#include <gtest/gtest.h>
#include <link.h>
#include <openssl/crypto.h>
#include <openssl/ssl.h>
#include <set>

TEST(LibrariesTest, ShareOneOpenSslWithHybridKeyExchange) {
    curl_global_init(CURL_GLOBAL_DEFAULT);
    std::string curl = curl_version_info(CURLVERSION_NOW)->ssl_version;
    EXPECT_EQ(curl, std::string("OpenSSL/") + OpenSSL_version(OPENSSL_VERSION_STRING));
    EXPECT_GE(OpenSSL_version_num(), 0x30500000UL) << OpenSSL_version(OPENSSL_VERSION);

    auto channel = grpc::CreateChannel("127.0.0.1:1", grpc::SslCredentials({}));
    ASSERT_NE(channel, nullptr);

    std::set<std::string> loaded;
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* out) {
            std::string path = info->dlpi_name;
            if (path.contains("/libssl.") || path.contains("/libcrypto."))
                static_cast<std::set<std::string>*>(out)->insert(path);
            return 0;
        },
        &loaded);
    EXPECT_EQ(loaded.size(), 2u) << testing::PrintToString(loaded);

    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    EXPECT_EQ(SSL_CTX_set1_groups_list(context, "X25519MLKEM768"), 1);
    SSL_CTX_free(context);
}
