/*
 * Carries out one HTTP request with libcurl handles that the caller lends, and gathers the answer
 * in `response_`. `run` lets `prepare` set the options, then `drive` turns the multi handle until
 * the transfer ends, is cancelled or has lost its network. Meanwhile libcurl calls `openSocket`,
 * `beforeRequest`, `takeHeader` and `takeBody` with the exchange as their context, so the object
 * must stay where it is. These can only tell libcurl to stop; the reason waits in `ownError_`,
 * which `failure` prefers to libcurl's own.
 */
#include "platform/http/Exchange.h"

#include "platform/Dial.h"
#include "platform/http/Gzip.h"

#include <algorithm>
#include <cerrno>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <unistd.h>

namespace platform::http {

namespace {

// libcurl offers "h2" and "http/1.1" and has no setting for further protocols, so the list is replaced as the
// handshake starts, which comes after libcurl has set its own.
int protocolsIndex() {
    // One slot for the whole process, reserved at the first call; asking again for each context
    // would use up a new one every time.
    static const int index = SSL_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
    return index;
}

void offerProtocols(const SSL* ssl, int where, int) {
    // OpenSSL calls this at many points of a connection's life; only the start matters here.
    if (where != SSL_CB_HANDSHAKE_START) return;
    auto* names =
        static_cast<const std::vector<std::string>*>(SSL_CTX_get_ex_data(SSL_get_SSL_CTX(ssl), protocolsIndex()));
    // The format of ALPN: each name follows a byte with its length, so "h2" takes 3 bytes and
    // "http/1.1" takes 9. Names must therefore have between 1 and 255 bytes.
    std::string list("\x02h2\x08http/1.1");
    for (const std::string& name : *names) list += static_cast<char>(name.size()) + name;
    // Sets it for this connection, not for the context. OpenSSL copies the list, so the local
    // string may go.
    SSL_set_alpn_protos(const_cast<SSL*>(ssl), reinterpret_cast<const unsigned char*>(list.data()),
                        static_cast<unsigned>(list.size()));
}

// libcurl calls this with the context it has just set up. Just the address of the names is stored,
// so they must outlive the handshake.
CURLcode adjustTls(CURL*, void* context, void* protocols) {
    auto* ctx = static_cast<SSL_CTX*>(context);
    SSL_CTX_set_ex_data(ctx, protocolsIndex(), protocols);
    SSL_CTX_set_info_callback(ctx, offerProtocols);
    return CURLE_OK;
}

constexpr int silence = 1000; // milliseconds until an exchange looks whether its connection still leads anywhere
constexpr int largestSegment = 1200; // bytes; fits every link

} // namespace

// Connecting a UDP socket makes the kernel choose a route and with it a source address, which is
// then read back. Without a server it returns the known source, so a comparison finds no change;
// when there's no way to tell, it returns an empty string.
std::string Route::sourceNow() const {
    if (!server) return source;
    const auto socket = dialUdp(*server, {}); // sends nothing
    sockaddr_storage own{};
    socklen_t size = sizeof own;
    if (!socket || ::getsockname(socket->get(), reinterpret_cast<sockaddr*>(&own), &size) != 0) return "";
    return SocketAddress(reinterpret_cast<const sockaddr*>(&own)).host();
}

Exchange::Exchange(CURLM* multi, CURL* easy, const TransportOptions& options, const Request& request)
    : multi_(multi), easy_(easy), options_(options), request_(request), gzip_(wantsTransparentGzip(request)) {}

Exchange::~Exchange() {
    // The reset comes before the lists are freed, because the handle still points to them. It
    // keeps the handle's open connections for the next exchange.
    curl_easy_reset(easy_); // nothing of this exchange may stay referenced
    curl_slist_free_all(headers_);
    curl_slist_free_all(connectTo_);
}

// To be called once, since the response is moved out. An error after the headers were complete is
// reported as one of the body.
Result<Response> Exchange::run() {
    if (auto prepared = prepare(); !prepared) return fail(prepared.error());
    if (auto driven = drive(); !driven) return fail(headersComplete_ ? bodyFailure(driven.error()) : driven.error());
    // Only when this class asked for gzip itself. The size limit holds again for the unpacked
    // body, which may be far larger than what `takeBody` counted.
    if (gzip_)
        if (auto plain = undoTransparentGzip(response_, request_.maxBodySize); !plain)
            return fail(bodyFailure(plain.error()));
    // libcurl has decoded the body by now, so both fields would describe bytes that the caller
    // never sees.
    if (request_.decode && response_.headers.contains("Content-Encoding")) {
        response_.headers.remove("Content-Encoding");
        response_.headers.remove("Content-Length");
    }
    return std::move(response_);
}

Route Exchange::route() const {
    if (options_.control) return {}; // a socket that the caller has bound keeps to its way
    const char *own = nullptr, *server = nullptr;
    long port = 0;
    curl_easy_getinfo(easy_, CURLINFO_LOCAL_IP, &own);
    curl_easy_getinfo(easy_, CURLINFO_PRIMARY_IP, &server);
    curl_easy_getinfo(easy_, CURLINFO_PRIMARY_PORT, &port);
    const auto address = SocketAddress::from(server ? server : "", static_cast<std::uint16_t>(port));
    // Before a connection stands libcurl can't name an address, and the one that `openSocket`
    // dialled last is used.
    return address ? Route{own ? own : "", address} : dialled_;
}

// MARK: the request

Result<> Exchange::prepare() {
    // The method goes into the request line as it is, so anything but a token is refused.
    if (!isToken(request_.method)) return fail("invalid method \"" + request_.method + "\"");
    curl_easy_setopt(easy_, CURLOPT_ERRORBUFFER, libraryText_);
    // libcurl would otherwise use signals around name lookups, which a process with several
    // threads can't bear.
    curl_easy_setopt(easy_, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy_, CURLOPT_QUICK_EXIT, 1L); // a cancelled request waits for no name lookup
    // An empty string also keeps libcurl from taking a proxy out of the environment.
    curl_easy_setopt(easy_, CURLOPT_PROXY, "");
    curl_easy_setopt(easy_, CURLOPT_FORBID_REUSE, request_.close ? 1L : 0L);
    curl_easy_setopt(easy_, CURLOPT_HTTP_CONTENT_DECODING, request_.decode ? 1L : 0L);
    if (request_.decode) curl_easy_setopt(easy_, CURLOPT_ACCEPT_ENCODING, ""); // the headers name them
    curl_easy_setopt(easy_, CURLOPT_OPENSOCKETFUNCTION, openSocket);
    curl_easy_setopt(easy_, CURLOPT_OPENSOCKETDATA, this);
    // Called when the connection and its TLS handshake are done but nothing of the request has
    // been sent, so a refused server learns nothing of it.
    if (options_.acceptServer) {
        curl_easy_setopt(easy_, CURLOPT_PREREQFUNCTION, beforeRequest);
        curl_easy_setopt(easy_, CURLOPT_PREREQDATA, this);
    }
    curl_easy_setopt(easy_, CURLOPT_HEADERFUNCTION, takeHeader);
    curl_easy_setopt(easy_, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(easy_, CURLOPT_WRITEFUNCTION, takeBody);
    curl_easy_setopt(easy_, CURLOPT_WRITEDATA, this);
    setTls();
    setBody();
    if (auto target = setTarget(); !target) return target;
    return setHeaders();
}

/// The TLS name and the address may differ, but libcurl takes both from the URL: so the URL names the server,
/// and the address is a detour of the connection.
Result<> Exchange::setTarget() {
    Url url = request_.url;
    if (url.scheme != "https" && url.scheme != "http")
        return fail("unsupported protocol scheme \"" + url.scheme + "\"");
    if (url.hostname().empty()) return fail("no host in request URL");
    url.fragment.clear();
    const std::string& serverName = options_.tls.serverName;
    if (url.scheme == "https" && !serverName.empty() && serverName != url.hostname()) {
        std::string port = url.port().empty() ? "443" : url.port();
        std::string address = url.host.substr(0, url.host.size() - (url.port().empty() ? 0 : port.size() + 1));
        // The two empty fields in front match any host and any port.
        connectTo_ = curl_slist_append(nullptr, ("::" + address + ":" + port).c_str());
        curl_easy_setopt(easy_, CURLOPT_CONNECT_TO, connectTo_);
        url.host = serverName + ":" + port;
    }
    curl_easy_setopt(easy_, CURLOPT_PROTOCOLS_STR, "http,https");
    if (!options_.forwardSocket.empty())
        curl_easy_setopt(easy_, CURLOPT_UNIX_SOCKET_PATH, options_.forwardSocket.c_str());
    if (CURLcode code = curl_easy_setopt(easy_, CURLOPT_URL, url.text().c_str()); code != CURLE_OK)
        return fail(failure(code));
    // Otherwise libcurl would turn a path such as `/a/../b` into `/b`.
    curl_easy_setopt(easy_, CURLOPT_PATH_AS_IS, 1L);
    return {};
}

Result<> Exchange::setHeaders() {
    const Headers& fields = request_.headers;
    auto append = [this](const std::string& line) { headers_ = curl_slist_append(headers_, line.c_str()); };
    for (const auto& [name, value] : fields) {
        if (!isToken(name)) return fail("invalid header field name \"" + name + "\"");
        if (!isFieldValue(value)) return fail("invalid header field value for \"" + name + "\"");
        // To libcurl, "Name:" means leaving a header out; "Name;" sends it with an empty value.
        // `Host` follows below, and libcurl works out the length from the body's size.
        if (name != "Host" && name != "Content-Length") append(value.empty() ? name + ";" : name + ": " + value);
    }
    // Taken from the request's own URL, not from the one `setTarget` may have changed, so the
    // server sees the host that the caller asked for.
    const std::string& host = request_.host.empty() ? request_.url.host : request_.host;
    if (!isFieldValue(host)) return fail("invalid Host header");
    append("Host: " + host);
    if (request_.close && !fields.contains("Connection")) append("Connection: close");
    if (gzip_) append("Accept-Encoding: gzip");
    // A name with nothing after the colon stops libcurl from adding its default. `Expect` would
    // otherwise make it wait for a go-ahead before some bodies.
    for (std::string name : {"Accept", "Content-Type", "Expect"}) // libcurl's own
        if (!fields.contains(name)) append(name + ":");
    curl_easy_setopt(easy_, CURLOPT_HTTPHEADER, headers_);
    return {};
}

void Exchange::setBody() {
    const std::string& method = request_.method;
    // These three methods get a body even when the request has none, so that the server is told a
    // length of 0.
    if (request_.body || method == "POST" || method == "PUT" || method == "PATCH") {
        // The size is given because a body may contain zero bytes. libcurl doesn't copy the data,
        // so it must stay in place until the transfer ends.
        curl_easy_setopt(easy_, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request_.body ? request_.body->size() : 0));
        curl_easy_setopt(easy_, CURLOPT_POSTFIELDS,
                         request_.body && !request_.body->empty() ? request_.body->data() : nullptr);
        // With a null pointer libcurl would ask a read callback for the body; an empty string
        // means that there is none.
        if (!request_.body || request_.body->empty()) curl_easy_setopt(easy_, CURLOPT_POSTFIELDS, "");
    } else if (method == "HEAD") {
        // Without this, libcurl would wait for the body that the length in a HEAD response
        // announces.
        curl_easy_setopt(easy_, CURLOPT_NOBODY, 1L);
    }
    // Changes just the word in the request line. How the transfer runs was settled by the options
    // above.
    curl_easy_setopt(easy_, CURLOPT_CUSTOMREQUEST, method.c_str());
}

void Exchange::setTls() {
    const TlsSettings& tls = options_.tls;
    curl_easy_setopt(easy_, CURLOPT_CAINFO, trustedRootsFile().c_str());
    // Clears libcurl's default directory, so that only the roots in the file count.
    curl_easy_setopt(easy_, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(easy_, CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_2TLS));
    // A resumed session has no certificate list.
    curl_easy_setopt(easy_, CURLOPT_SSL_SESSIONID_CACHE, 0L);
    // Sets the lowest version: 1.3 if nothing else will do, otherwise 1.2 or newer.
    curl_easy_setopt(easy_, CURLOPT_SSLVERSION,
                     long(tls.onlyTls13 ? CURL_SSLVERSION_TLSv1_3 : CURL_SSLVERSION_TLSv1_2));
    if (!tls.groups.empty()) {
        std::string list;
        for (const std::string& group : tls.groups) list += (list.empty() ? "" : ":") + group;
        curl_easy_setopt(easy_, CURLOPT_SSL_EC_CURVES, list.c_str());
    }
    if (options_.identity) {
        auto set = [&](CURLoption option, const auto& text) {
            // No second copy of the private key is made this way. In return, the identity must
            // stay in place while the transfer runs.
            curl_blob blob{const_cast<void*>(static_cast<const void*>(text.data())), text.size(), CURL_BLOB_NOCOPY};
            curl_easy_setopt(easy_, option, &blob);
        };
        set(CURLOPT_SSLCERT_BLOB, options_.identity->certificates);
        set(CURLOPT_SSLKEY_BLOB, options_.identity->privateKey);
    }
    if (!tls.applicationProtocols.empty()) {
        curl_easy_setopt(easy_, CURLOPT_SSL_CTX_FUNCTION, adjustTls);
        curl_easy_setopt(easy_, CURLOPT_SSL_CTX_DATA, &tls.applicationProtocols);
    }
}

// Makes the socket in libcurl's stead, so that it can be adjusted before it connects. libcurl may
// call this several times, once for each address that it tries.
curl_socket_t Exchange::openSocket(void* self, curlsocktype, curl_sockaddr* address) {
    auto& exchange = *static_cast<Exchange*>(self);
    int descriptor = ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
    if (descriptor < 0) {
        exchange.ownError_ = lastPosixError("socket");
        return CURL_SOCKET_BAD;
    }
    // A local socket has neither segments nor a route, and `control` isn't asked about it.
    if (address->family == AF_UNIX) return descriptor;
    // Routers may drop what is too large for the next link without a word: no handshake would ever end.
    ::setsockopt(descriptor, IPPROTO_TCP, TCP_MAXSEG, &largestSegment, sizeof largestSegment);
    if (!exchange.options_.control) {
        // Noted while the connection is still being made, so that `drive` can notice a change of
        // network during that time too.
        exchange.dialled_.server = SocketAddress(&address->addr);
        exchange.dialled_.source = exchange.dialled_.sourceNow();
    } else {
        auto allowed = exchange.options_.control(address->family == AF_INET6 ? "tcp6" : "tcp4",
                                                 SocketAddress(&address->addr).text(), descriptor);
        if (!allowed) {
            // libcurl never learns of this descriptor, so it has to be closed here.
            exchange.ownError_ = allowed.error();
            ::close(descriptor);
            return CURL_SOCKET_BAD;
        }
    }
    return descriptor;
}

int Exchange::beforeRequest(void* self, char*, char*, int, int) {
    auto& exchange = *static_cast<Exchange*>(self);
    // No header has arrived yet. The TLS state is collected early for this check, and again with
    // each status line, which empties the response.
    exchange.response_ = {};
    exchange.takeTlsState();
    const auto accepted = exchange.options_.acceptServer(exchange.response_.tls);
    if (!accepted) exchange.ownError_ = accepted.error();
    return accepted ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
}

// MARK: the exchange

Result<> Exchange::drive() {
    if (curl_multi_add_handle(multi_, easy_) != CURLM_OK) return fail("out of memory");
    // Takes the handle out on every way out of this function, errors and cancellation included,
    // before the destructor resets it.
    std::unique_ptr<CURL, std::function<void(CURL*)>> removed(
        easy_, [this](CURL* easy) { curl_multi_remove_handle(multi_, easy); });
    const Context& context = request_.context;
    for (;;) {
        if (auto ended = context.error()) return fail(*ended);
        int running = 0;
        if (CURLMcode code = curl_multi_perform(multi_, &running); code != CURLM_OK)
            return fail(curl_multi_strerror(code));
        int left = 0;
        // Whatever transfer has finished is taken for this one, so the multi handle must not hold
        // others.
        while (CURLMsg* message = curl_multi_info_read(multi_, &left)) {
            if (message->msg != CURLMSG_DONE) continue;
            if (message->data.result == CURLE_OK) return {};
            return fail(failure(message->data.result));
        }
        // Lets a cancellation end the wait at once; the check at the top of the loop then reports
        // it.
        curl_waitfd cancelled{context.descriptor(), CURL_WAIT_POLLIN, 0};
        const int timeout = context.pollTimeout();
        int events = 0;
        // A negative timeout means no deadline, and the wait is 1000 ms. With 300 ms left it is
        // 300, with 5000 it is 1000 again.
        curl_multi_poll(multi_, &cancelled, 1, timeout < 0 ? silence : std::min(timeout, silence), &events);
        if (events > 0) continue;
        // Nothing has moved. If the kernel would now choose another source address than the
        // connection has, that connection belongs to a network that's gone, and waiting on is
        // useless. An empty answer proves nothing, and the loop goes on.
        const Route way = route();
        const std::string now = way.sourceNow();
        if (!now.empty() && now != way.source) return fail(posixError(ENETRESET));
    }
}

Error Exchange::failure(CURLcode code) const {
    // A refusal in a callback reaches libcurl just as a general abort; this is the actual cause.
    if (ownError_) return *ownError_;
    long number = 0;
    // A failed connection attempt passes on the system's error number, such as that of a refused
    // connection, in place of libcurl's general one.
    if (code == CURLE_COULDNT_CONNECT && curl_easy_getinfo(easy_, CURLINFO_OS_ERRNO, &number) == CURLE_OK && number)
        return Error("posix", number, libraryText_);
    // The library keeps its first complaint, and it has one about protocols it does not know.
    std::string_view text = libraryText_;
    if (text.empty() || text.starts_with("unsupported ALPN")) text = curl_easy_strerror(code);
    const Error error("curl", code, std::string(text));
    // Wrapped so that callers can recognise an untrusted server by type; libcurl's error stays
    // inside as the cause.
    return code == CURLE_PEER_FAILED_VERIFICATION ? Error::with(UntrustedServer{}, error.text(), {error}) : error;
}

// MARK: the response

std::size_t Exchange::takeHeader(char* data, std::size_t, std::size_t size, void* self) {
    static_cast<Exchange*>(self)->takeHeaderLine({data, size});
    return size;
}

void Exchange::takeHeaderLine(std::string_view line) {
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
    // Each status line starts afresh, so the fields of a "100 Continue" don't mix with those of
    // the final response.
    if (!headersComplete_ && line.starts_with("HTTP/")) { // also after an informational response
        response_ = {};
        // In "HTTP/1.1 200 OK" the blank is at 8, which leaves "HTTP/1.1". Without a blank, the
        // whole line is the protocol.
        std::size_t blank = std::min(line.find(' '), line.size());
        response_.protocol = line.substr(0, blank);
        if (response_.protocol == "HTTP/2") response_.protocol = "HTTP/2.0";
        long status = 0;
        curl_easy_getinfo(easy_, CURLINFO_RESPONSE_CODE, &status);
        response_.status = static_cast<int>(status);
        // Built from the number, as HTTP/2 sends no phrase.
        response_.statusLine = std::to_string(status) + " " + std::string(reasonPhrase(response_.status));
        takeTlsState();
        return;
    }
    if (line.empty()) {
        // A blank line ends a block of fields. After a status below 200 another response follows;
        // from 200 on, later fields are trailers.
        headersComplete_ = response_.status >= 200;
        return;
    }
    std::size_t colon = line.find(':');
    if (colon == line.npos) return;
    std::string_view value = line.substr(colon + 1);
    while (value.starts_with(' ') || value.starts_with('\t')) value.remove_prefix(1);
    while (value.ends_with(' ') || value.ends_with('\t')) value.remove_suffix(1);
    (headersComplete_ ? response_.trailers : response_.headers).add(line.substr(0, colon), std::string(value));
}

/// The TLS handle is within reach only while the exchange runs.
void Exchange::takeTlsState() {
    curl_tlssessioninfo* session = nullptr;
    // Without TLS there's no handle, and the state stays empty.
    if (curl_easy_getinfo(easy_, CURLINFO_TLS_SSL_PTR, &session) != CURLE_OK || !session || !session->internals) return;
    auto* ssl = static_cast<SSL*>(session->internals);
    TlsState& tls = response_.tls;
    tls.serverName = options_.tls.serverName.empty() ? request_.url.hostname() : options_.tls.serverName;
    const unsigned char* protocol = nullptr;
    unsigned size = 0;
    SSL_get0_alpn_selected(ssl, &protocol, &size);
    tls.applicationProtocol.assign(reinterpret_cast<const char*>(protocol), size);
    // The chain still belongs to the connection and isn't freed here. If it is null, the count is
    // negative and the loop doesn't run.
    STACK_OF(X509)* chain = SSL_get_peer_cert_chain(ssl);
    for (int i = 0; i < sk_X509_num(chain); ++i) {
        unsigned char* der = nullptr;
        // Given a null pointer, OpenSSL allocates the buffer itself, so each one has to be freed.
        // A negative length means failure, and that certificate is left out.
        int length = i2d_X509(sk_X509_value(chain, i), &der);
        if (length > 0) tls.peerCertificates.emplace_back(der, der + length);
        OPENSSL_free(der);
    }
}

std::size_t Exchange::takeBody(char* data, std::size_t, std::size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    Bytes& body = exchange.response_.body;
    // Subtracting can't wrap around, as the body never grows past the limit. With a limit of 10
    // and 8 bytes held, 3 more exceed the remaining 2 and are refused.
    if (size > exchange.request_.maxBodySize - body.size()) {
        exchange.ownError_ = bodyTooLong(exchange.request_.maxBodySize);
        // Any number other than `size` makes libcurl end the transfer, and `size` is at least 1
        // here.
        return 0;
    }
    body.insert(body.end(), data, data + size);
    return size;
}

} // namespace platform::http
