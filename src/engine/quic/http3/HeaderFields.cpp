#include "engine/quic/http3/HeaderFields.h"

#include "engine/quic/http3/Frames.h"
#include "platform/Number.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <idn2.h>
#include <set>

namespace engine::http3 {

using platform::http::canonicalName;
using platform::http::isFieldValue;
using platform::http::isToken;
using platform::http::lowerCaseName;

namespace {

constexpr std::string_view userAgent = "vexnora HTTP/3";

template <class Names>
bool contains(const Names& names, std::string_view name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

// They describe one connection of HTTP/1.1.
constexpr std::array<std::string_view, 5> connectionFields{"connection", "keep-alive", "proxy-connection",
                                                           "transfer-encoding", "upgrade"};

bool mayTravelInTrailers(std::string_view canonical) {
    constexpr std::array<std::string_view, 21> refused{"Authorization",
                                                       "Cache-Control",
                                                       "Connection",
                                                       "Content-Encoding",
                                                       "Content-Length",
                                                       "Content-Range",
                                                       "Content-Type",
                                                       "Expect",
                                                       "Host",
                                                       "Keep-Alive",
                                                       "Max-Forwards",
                                                       "Pragma",
                                                       "Proxy-Authenticate",
                                                       "Proxy-Authorization",
                                                       "Proxy-Connection",
                                                       "Range",
                                                       "Realm",
                                                       "Te",
                                                       "Trailer",
                                                       "Transfer-Encoding",
                                                       "Www-Authenticate"};
    return !canonical.starts_with("If-") && !contains(refused, canonical);
}

bool isHostByte(char c) {
    return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
           std::string_view("!$%&'()*+,-.:;=[]_~").contains(c);
}

std::string trailerAnnouncement(const Headers& trailers) {
    std::set<std::string> names;
    for (const Field& field : trailers) {
        if (mayTravelInTrailers(field.name)) names.insert(field.name);
    }
    return fmt::format("{}", fmt::join(names, ", "));
}

platform::Error notANumber(const std::string& text) {
    return platform::Error(fmt::format("{:?} is not a number", text));
}

/// Gives the fields of a section one by one and ends with an error once they take too much memory.
template <class Handle>
Result<> readFields(FieldSource& source, std::size_t sizeLimit, Handle&& handle) {
    for (;;) {
        Result<std::optional<Field>> field = source.Next();
        if (!field) return fail(field.error());
        if (!*field) return {};
        std::size_t size = (*field)->name.size() + (*field)->value.size() + 32;
        if (size > sizeLimit) return fail("http3: headers too large");
        sizeLimit -= size;
        if (Result<> handled = handle(std::move(**field)); !handled) return handled;
    }
}

} // namespace

Result<std::string> toASCII(const std::string& host) {
    if (std::all_of(host.begin(), host.end(), [](char c) { return static_cast<unsigned char>(c) < 0x80; })) return host;
    platform::http::Url url{.host = host};
    char* converted = nullptr;
    int result = idn2_to_ascii_8z(url.hostname().c_str(), &converted, IDN2_NFC_INPUT | IDN2_NONTRANSITIONAL);
    std::unique_ptr<char, decltype(&idn2_free)> owner(converted, idn2_free);
    if (result != IDN2_OK) return fail(idn2_strerror(result));
    std::string port = url.port();
    return port.empty() ? std::string(converted) : converted + (":" + port);
}

// MARK: sending

std::int64_t contentLength(const Request& request, const RequestExtras& extras) {
    if (extras.Body) return std::max<std::int64_t>(0, extras.ContentLength);
    return request.body ? static_cast<std::int64_t>(request.body->size()) : 0;
}

bool isExtendedConnect(const Request& request, const RequestExtras& extras) {
    return request.method == "CONNECT" && !extras.Protocol.empty() && extras.Protocol != "HTTP/1.1";
}

Result<std::vector<Field>> encodeHeaders(const Request& request, const RequestExtras& extras, bool requestGzip) {
    Result<std::string> host = toASCII(request.host.empty() ? request.url.host : request.host);
    if (!host) return fail(host.error());
    if (!std::all_of(host->begin(), host->end(), isHostByte)) return fail("http3: invalid Host header");

    bool extendedConnect = isExtendedConnect(request, extras);
    bool hasPath = request.method != "CONNECT" || extendedConnect;
    std::string path = request.url.requestUri();
    if (hasPath && !path.starts_with('/') && path != "*") return fail(fmt::format("invalid request :path {:?}", path));

    for (const Field& field : request.headers) {
        if (!isToken(field.name)) return fail(fmt::format("invalid HTTP header name {:?}", field.name));
        if (isFieldValue(field.value)) continue;
        return fail(fmt::format("invalid HTTP header value {:?} for header {:?}", field.value, field.name));
    }

    std::vector<Field> fields{{":authority", *host}, {":method", request.method}};
    auto add = [&](std::string name, std::string value) { fields.push_back({std::move(name), std::move(value)}); };
    if (hasPath) {
        add(":path", path);
        add(":scheme", request.url.scheme);
    }
    if (extendedConnect) add(":protocol", extras.Protocol);
    if (std::string names = trailerAnnouncement(extras.Trailers); !names.empty()) add("trailer", names);

    for (const Field& field : request.headers) {
        std::string name = lowerCaseName(field.name);
        if (name == "host" || name == "content-length" || name == "user-agent" || contains(connectionFields, name)) {
            continue;
        }
        add(std::move(name), field.value);
    }
    // An empty one means that none is wanted.
    if (std::string own = request.headers.get("User-Agent"); !own.empty()) add("user-agent", own);

    const bool hasBody = extras.Body || request.body;
    const bool mayHaveBody = request.method == "PUT" || request.method == "POST" || request.method == "PATCH";
    const std::int64_t length = contentLength(request, extras);
    if (length > 0 || (!hasBody && mayHaveBody)) add("content-length", std::to_string(length));
    if (requestGzip) add("accept-encoding", "gzip");
    if (!request.headers.contains("User-Agent")) add("user-agent", std::string(userAgent));
    return fields;
}

std::vector<Field> encodeTrailers(const Headers& trailers) {
    std::vector<Field> fields;
    for (const Field& field : trailers) {
        if (mayTravelInTrailers(field.name)) fields.push_back({lowerCaseName(field.name), field.value});
    }
    return fields;
}

Bytes headersFrame(std::span<const Field> fields, quic::StreamID streamID,
                   const std::shared_ptr<quic::Recorder>& recorder) {
    Bytes section = encodeFields(fields);
    Bytes frame;
    Append(frame, HeadersFrame{section.size()});
    quic::append(frame, section);
    qlogCreatedHeadersFrame(recorder, streamID, trace::rawInfo(frame.size(), section.size()), fields);
    return frame;
}

// MARK: receiving

Result<Header> parseHeaders(FieldSource& source, bool isRequest, std::size_t sizeLimit) {
    Header header;
    bool readRegularField = false;
    std::optional<std::string> contentLength;

    auto takePseudoHeader = [&](const Field& field) -> Result<> {
        const std::array<std::pair<std::string_view, std::string*>, 6> known{{{":path", &header.Path},
                                                                              {":method", &header.Method},
                                                                              {":authority", &header.Authority},
                                                                              {":scheme", &header.Scheme},
                                                                              {":protocol", &header.Protocol},
                                                                              {":status", &header.Status}}};
        if (readRegularField) {
            return fail(fmt::format("received pseudo header {} after a regular header field", field.name));
        }
        auto found = std::find_if(known.begin(), known.end(), [&](auto& entry) { return entry.first == field.name; });
        if (found == known.end()) return fail("unknown pseudo header: " + field.name);
        if (!found->second->empty()) return fail("duplicate pseudo header: " + field.name);
        if (isRequest == (field.name == ":status")) {
            return fail(fmt::format("invalid {} pseudo header: {}", isRequest ? "request" : "response", field.name));
        }
        *found->second = field.value;
        return {};
    };

    Result<> read = readFields(source, sizeLimit, [&](Field field) -> Result<> {
        if (field.name != lowerCaseName(field.name)) return fail("header field is not lower-case: " + field.name);
        if (!isFieldValue(field.value)) {
            return fail(fmt::format("invalid header field value for {}: {:?}", field.name, field.value));
        }
        if (field.name.starts_with(':')) return takePseudoHeader(field);

        readRegularField = true;
        if (!isToken(field.name) || contains(connectionFields, field.name)) {
            return fail(fmt::format("invalid header field name: {:?}", field.name));
        }
        if (field.name == "te" && field.value != "trailers") {
            return fail(fmt::format("invalid TE header field value: {:?}", field.value));
        }
        if (field.name != "content-length") {
            header.Headers.add(field.name, std::move(field.value));
        } else if (!contentLength) {
            contentLength = field.value;
        } else if (*contentLength != field.value) {
            return fail(fmt::format("contradicting content lengths ({} and {})", *contentLength, field.value));
        }
        return {};
    });
    if (!read) return fail(read.error());

    if (contentLength) {
        auto length = platform::numberIn<std::int64_t>(*contentLength);
        if (!length || contentLength->starts_with('-'))
            return fail("invalid content length", notANumber(*contentLength));
        header.ContentLength = *length;
        header.Headers.add("Content-Length", *contentLength);
    }
    return header;
}

Result<> updateResponseFromHeaders(StreamedResponse& response, FieldSource& source, std::size_t sizeLimit) {
    Result<Header> header = parseHeaders(source, false, sizeLimit);
    if (!header) return fail(header.error());
    if (header->Status.empty()) return fail("missing :status field");

    const auto status = platform::signedNumberIn<int>(header->Status);
    if (!status) return fail("invalid status code", notANumber(header->Status));

    response.head.protocol = "HTTP/3.0";
    response.head.status = *status;
    response.head.statusLine = fmt::format("{} {}", header->Status, platform::http::reasonPhrase(*status));
    response.announcedTrailers = extractAnnouncedTrailers(header->Headers);
    response.head.headers = std::move(header->Headers);
    response.contentLength = header->ContentLength;
    return {};
}

std::vector<std::string> extractAnnouncedTrailers(Headers& headers) {
    std::vector<std::string> names;
    for (const std::string& value : headers.values("Trailer")) {
        for (std::size_t start = 0, end = 0; end != value.npos; start = end + 1) {
            end = value.find(',', start);
            std::string_view name = std::string_view(value).substr(start, end - start);
            constexpr std::string_view blanks = " \t\r\n";
            name.remove_prefix(std::min(name.find_first_not_of(blanks), name.size()));
            name = name.substr(0, name.find_last_not_of(blanks) + 1);
            if (std::string canonical = canonicalName(name); !contains(names, canonical)) names.push_back(canonical);
        }
    }
    headers.remove("Trailer");
    return names;
}

Result<Headers> parseTrailers(FieldSource& source, std::size_t sizeLimit) {
    Headers trailers;
    Result<> read = readFields(source, sizeLimit, [&](Field field) -> Result<> {
        if (field.name.starts_with(':')) return fail("http3: received pseudo header in trailer: " + field.name);
        trailers.add(field.name, std::move(field.value));
        return {};
    });
    if (!read) return fail(read.error());
    return trailers;
}

} // namespace engine::http3
