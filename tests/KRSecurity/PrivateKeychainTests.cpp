/*
 * These tests import client identities from PKCS#12 files into a private keychain and prove them
 * usable by opening mutual TLS connections to a local server. The fixture writes the passphrase
 * file that the keychain depends on and a bundle folder that receives the exported identities.
 * Each test exports an identity, imports it by name, then locks the keychain, so that later
 * lookups have to work from what was stored. The second test goes through the failures and checks
 * that a new import recovers from them.
 */
#include "KRSecurity/PrivateKeychain.h"

#include "KRModels/AppFoundation/BundleIdentity.h"
#include "KRModels/AppFoundation/KVTokensCryptKey.h"
#include "peer/BuildAuthority.h"
#include "peer/ServerIdentity.h"
#include "platform/Descriptor.h"
#include "platform/http/Transport.h"

#include <fstream>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <thread>

using namespace kestovane;
using platform::Bytes;
using platform::Result;
using platform::SecretBytes;

namespace {

const SecretBytes password = {'p', 'w'};

/// Answers each request of a client that has a certificate of the tests' authority, and no other one.
class MutualTlsServer {
public:
    // The order matters: the certificates and the verify mode must be in the context before a
    // connection is made from it, and the socket must listen before the thread starts to accept.
    MutualTlsServer() {
        const peer::Authority& authority = peer::buildAuthority();
        peer::ServerIdentities(authority, "api.example").get(peer::CertificateFault::none)->useIn(tls_.get());
        X509_STORE_add_cert(SSL_CTX_get_cert_store(tls_.get()), authority.tlsRoot.certificate.get());
        // With SSL_VERIFY_PEER alone, a client that sends no certificate would still be let in.
        // The second flag makes that handshake fail.
        SSL_CTX_set_verify(tls_.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
        // The port stays zero, so the system picks a free one at bind, and getsockname then reads
        // it back for port().
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        ::bind(listener_.get(), reinterpret_cast<sockaddr*>(&address), size);
        ::listen(listener_.get(), 8);
        ::getsockname(listener_.get(), reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        thread_ = std::jthread([this] { serve(); });
    }
    // Shutting the socket down wakes the blocked accept, which fails and so ends the loop in
    // serve. Without this, the join that follows would wait forever.
    ~MutualTlsServer() { ::shutdown(listener_.get(), SHUT_RDWR); }
    std::uint16_t port() const { return port_; }

private:
    void serve() const {
        // Clients are served one after another. The connection is declared after the descriptor,
        // so it is freed before its socket is closed.
        while (platform::Descriptor client{::accept(listener_.get(), nullptr, nullptr)}) {
            std::unique_ptr<SSL, decltype(&SSL_free)> connection(SSL_new(tls_.get()), SSL_free);
            SSL_set_fd(connection.get(), client.get());
            char request[4096];
            // A client that fails the handshake or sends nothing is dropped without a response,
            // and the loop goes on to the next one.
            if (SSL_accept(connection.get()) != 1 || SSL_read(connection.get(), request, sizeof request) <= 0) continue;
            constexpr std::string_view response = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";
            SSL_write(connection.get(), response.data(), int(response.size()));
            SSL_shutdown(connection.get());
        }
    }

    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> tls_{SSL_CTX_new(TLS_server_method()), SSL_CTX_free};
    platform::Descriptor listener_{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    std::uint16_t port_ = 0;
    // Declared last, so it is destroyed and joined first, while the TLS context and the listener
    // it uses still exist.
    std::jthread thread_;
};

class PrivateKeychainTest : public testing::Test {
protected:
    PrivateKeychainTest() {
        std::filesystem::create_directories(passphraseFile.parent_path());
        usePassphrase("of the installation\n");
        bundle.resources = platform::folders::root() / "bundle";
        std::filesystem::create_directories(bundle.resources);
    }

    void usePassphrase(std::string_view text) const {
        std::ofstream(passphraseFile) << text;
        // The first call replaces the whole mode, which also drops any right of others, and the
        // second adds writing for the owner. The result is 0600, so a later call can open the file
        // again.
        std::filesystem::permissions(passphraseFile, std::filesystem::perms::owner_read);
        std::filesystem::permissions(passphraseFile, std::filesystem::perms::owner_write,
                                     std::filesystem::perm_options::add);
    }

    /// Writes NAME.p12 with the encryption of today, or with that of files from before 2020; returns the certificate.
    Bytes exportIdentity(const std::string& name, bool isOld) const {
        auto identity = *peer::issue({.commonName = name}, &peer::buildAuthority().tlsRoot);
        static OSSL_LIB_CTX* const context = OSSL_LIB_CTX_new(); // the old ciphers are for this file alone
        // Loading a provider by hand turns off the automatic loading of the default one, so both
        // are named. The legacy one supplies the 40-bit RC2 used for old files.
        for (const char* provider : {"default", "legacy"}) OSSL_PROVIDER_load(context, provider);
        // The password must equal the constant at the top, which the tests pass to the import. A
        // zero for either cipher selects the library's own default.
        PKCS12* file = PKCS12_create_ex("pw", nullptr, identity.key.get(), identity.certificate.get(), nullptr,
                                        isOld ? NID_pbe_WithSHA1And3_Key_TripleDES_CBC : 0,
                                        isOld ? NID_pbe_WithSHA1And40BitRC2_CBC : 0, 0, 0, 0, context, nullptr);
        std::uint8_t *data = nullptr, *certificate = nullptr;
        // Given null pointers, both calls allocate their buffers, which is why these are released
        // with OPENSSL_free after the bytes have been copied.
        const int size = i2d_PKCS12(file, &data), certificateSize = i2d_X509(identity.certificate.get(), &certificate);
        std::ofstream(bundle.resources / (name + ".p12")).write(reinterpret_cast<char*>(data), size);
        Bytes der(certificate, certificate + certificateSize);
        OPENSSL_free(data);
        OPENSSL_free(certificate);
        PKCS12_free(file);
        return der;
    }

    const std::filesystem::path passphraseFile = platform::folders::system("/etc/tellun/mtls-passphrase");
    platform::Bundle bundle;
};

} // namespace

TEST_F(PrivateKeychainTest, ImportedIdentityOpensMutualTls) {
    MutualTlsServer server;
    // Connects by IP address but checks the server against the name its certificate was issued
    // for. True means that a whole request was answered, not merely that a handshake began.
    auto isServed = [&](std::optional<platform::http::ClientIdentity> identity) {
        platform::http::Transport transport({.tls = {.serverName = "api.example"}, .identity = std::move(identity)});
        platform::http::Request request;
        request.url = *platform::http::Url::parse("https://127.0.0.1:" + std::to_string(server.port()) + "/");
        request.context = platform::Context().withTimeout(std::chrono::seconds(10));
        auto response = transport.roundTrip(request);
        return response && response->status == 200;
    };
    // Shows that the server does refuse a client without an identity, which gives the successes
    // below their meaning.
    EXPECT_FALSE(isServed({}));
    for (bool isOld : {false, true}) {
        const Bytes certificate = exportIdentity("client", isOld);
        PrivateKeychain keychain(".test");
        // In the second round the keychain of this name already holds the first certificate, but
        // not the one just issued.
        EXPECT_FALSE(keychain.getIdentity(certificate));
        auto imported = keychain.importIdentity("client", password, bundle);
        ASSERT_TRUE(imported) << imported.error().text();
        EXPECT_TRUE(isServed(*imported)) << isOld;
        keychain.lockKeychain();
        EXPECT_TRUE(isServed(keychain.getIdentity(certificate))) << isOld;
        EXPECT_TRUE(PrivateKeychain(".test").getIdentity(certificate)) << "by the next process";
    }
}

TEST_F(PrivateKeychainTest, RefusesAndRecovers) {
    const Bytes certificate = exportIdentity("client", false);
    std::ofstream(bundle.resources / "broken.p12") << "broken";
    // A folder in place of a file exists but can't be read, which must be told apart from a file
    // that is missing.
    for (const char* unreadable : {"folder.p12", "folder.cer"})
        std::filesystem::create_directory(bundle.resources / unreadable);
    EXPECT_FALSE(BundleUtils::certificate(bundle, "folder"));
    PrivateKeychain keychain(".test");
    // Turns success into an error with the text "imported", so that each outcome can be checked on
    // one type.
    auto importing = [&](const std::string& name, const SecretBytes& with) {
        auto imported = keychain.importIdentity(name, with, bundle);
        return imported ? platform::Error("imported") : imported.error();
    };
    EXPECT_TRUE(importing("missing", password).is(PrivateKeychainError::pkcs12NotFound));
    EXPECT_TRUE(importing("folder", password).text().ends_with("Is a directory"));
    EXPECT_TRUE(importing("client", {'x'}).is(PrivateKeychainError::secPKCS12ImportError(-25293)));
    EXPECT_TRUE(importing("broken", password).is(PrivateKeychainError::secPKCS12ImportError(-26275)));
    EXPECT_EQ(importing("client", password).text(), "imported");

    // What was stored under the former phrase can't be opened with the new one once the keychain
    // is locked. The next import must succeed all the same, and its result must survive another
    // lock.
    usePassphrase("another one");
    keychain.lockKeychain();
    EXPECT_FALSE(keychain.getIdentity(certificate));
    EXPECT_EQ(importing("client", password).text(), "imported");
    keychain.lockKeychain();
    EXPECT_TRUE(keychain.getIdentity(certificate));

    std::filesystem::permissions(passphraseFile, std::filesystem::perms::others_read,
                                 std::filesystem::perm_options::add);
    EXPECT_TRUE(importing("client", password).is(PrivateKeychainError::keychainError)) << "everybody knows the phrase";
    std::filesystem::remove(passphraseFile);
    EXPECT_TRUE(importing("client", password).is(PrivateKeychainError::keychainError));

    usePassphrase("another one");
    keychain.resetKeychainFile();
    keychain.lockKeychain();
    EXPECT_FALSE(keychain.getIdentity(certificate));

    EXPECT_EQ(importing("client", password).text(), "imported");
    // Another instance of the same name resets the file. After its lock, the first instance must
    // notice this instead of serving what it had.
    PrivateKeychain(".test").resetKeychainFile(); // and released at once
    keychain.lockKeychain();
    EXPECT_FALSE(keychain.getIdentity(certificate));
}
