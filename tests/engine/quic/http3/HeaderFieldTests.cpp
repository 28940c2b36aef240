/*
 * Checks the way from a request to QPACK fields and from QPACK fields to a response. Requests go
 * through encodeHeaders, are encoded and then read back by decoded(), so one string shows both the
 * order and the content of the fields. Responses start as a field list, are encoded, and are fed
 * to updateResponseFromHeaders through a FieldSource. Errors appear as their text in the same
 * place as results, which lets good and bad cases share a table.
 */
#include "engine/quic/http3/HeaderFields.h"

#include "Hex.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

using namespace engine::http3;

namespace {

std::string decoded(ByteView section) {
    FieldSource source(section);
    std::string text;
    for (;;) {
        auto field = source.Next();
        // Fields read before the error stay in the text, so a bad section matches an error alone
        // only if it fails at its first field.
        if (!field) return text + field.error().text();
        if (!*field) return text;
        text += (*field)->name + "=" + (*field)->value + "|";
    }
}

Request request(std::string method, std::string url, Headers headers = {}) {
    Request made;
    made.method = std::move(method);
    // The URL must parse, because the result is dereferenced unchecked.
    made.url = *platform::http::Url::parse(url);
    made.headers = std::move(headers);
    return made;
}

} // namespace

TEST(Qpack, StaticTableOnly) {
    // After the two-byte prefix, 51 takes the name from static entry 1, :path, and 0b announces 11
    // bytes of value. In the next line d9 is static entry 25, name and value together.
    EXPECT_EQ(decoded(hex("0000 510b 2f69 6e64 6578 2e68 746d 6c")), ":path=/index.html|");
    EXPECT_EQ(decoded(hex("0000 d9")), ":status=200|");
    // Most of these end too early; 0281 instead declares a need for dynamic table entries.
    for (const char* bad : {"", "00", "0000 51", "0281 10", "0000 ff80"}) {
        EXPECT_TRUE(decoded(hex(bad)).starts_with("qpack: ")) << bad;
    }
}

TEST(HeaderFields, OfRequests) {
    struct Case {
        Request request;
        RequestExtras extras;
        bool gzip;
        std::string expected;
    };
    Request post =
        request("POST", "https://a.example/x?y=1", {{"Content-Type", "application/json"}, {"Connection", "close"}});
    Request withBody = post;
    withBody.body = Bytes(12);
    // An empty value suppresses the default user agent, which the other POST case shows.
    withBody.headers.set("User-Agent", "");
    Request named = request("GET", "https://10.0.0.1:443/", {{"X", "1"}, {"X", "2"}, {"user-agent", "own"}});
    named.host = "bücher.example:8443";
    // A POST without a body still states content-length=0, while a GET states none. Connection is
    // never sent, yet its value is validated, as the last case shows. If-Match and Content-Length
    // aren't announced as trailers. Plain CONNECT has neither :path nor :scheme; setting Protocol
    // brings both back. The request's own host replaces the URL's and is converted to its ASCII
    // form.
    const Case cases[] = {
        {request("GET", "https://a.example:444"),
         {},
         true,
         ":authority=a.example:444|:method=GET|:path=/|:scheme=https|accept-encoding=gzip|user-agent=vexnora HTTP/3|"},
        {post,
         {},
         false,
         ":authority=a.example|:method=POST|:path=/x?y=1|:scheme=https|content-type=application/json|content-length=0|"
         "user-agent=vexnora HTTP/3|"},
        {withBody,
         {.Trailers = {{"Digest", "d"}, {"If-Match", "no"}, {"Content-Length", "no"}}},
         false,
         ":authority=a.example|:method=POST|:path=/x?y=1|:scheme=https|trailer=Digest|content-type=application/json|"
         "content-length=12|"},
        {named,
         {},
         false,
         ":authority=xn--bcher-kva.example:8443|:method=GET|:path=/|:scheme=https|x=1|x=2|user-agent=own|"},
        {request("CONNECT", "https://a.example/"),
         {},
         false,
         ":authority=a.example|:method=CONNECT|user-agent=vexnora HTTP/3|"},
        {request("CONNECT", "https://a.example/"),
         {.Protocol = "webtransport"},
         false,
         ":authority=a.example|:method=CONNECT|:path=/|:scheme=https|:protocol=webtransport|user-agent=vexnora "
         "HTTP/3|"},
        {request("GET", "https://a{b}/"), {}, false, "http3: invalid Host header"},
        {request("GET", "https://a/", {{"a b", "1"}}), {}, false, "invalid HTTP header name \"a b\""},
        {request("GET", "https://a/", {{"Connection", "a\nb"}}),
         {},
         false,
         "invalid HTTP header value \"a\\nb\" for header \"Connection\""},
    };
    for (const Case& c : cases) {
        auto fields = encodeHeaders(c.request, c.extras, c.gzip);
        EXPECT_EQ(fields ? decoded(encodeFields(*fields)) : fields.error().text(), c.expected);
    }
    EXPECT_EQ(decoded(encodeFields(encodeTrailers({{"Digest", "d"}, {"If-Match", "no"}}))), "digest=d|");
}

TEST(HeaderFields, OfResponses) {
    auto parse = [](std::vector<Field> fields, std::size_t limit = 1000) {
        Bytes section = encodeFields(fields);
        FieldSource source(section);
        StreamedResponse response;
        if (auto valid = updateResponseFromHeaders(response, source, limit); !valid) return valid.error().text();
        // contentLength is -1 when the response doesn't state one.
        std::string text = fmt::format("{} {}", response.head.statusLine, response.contentLength);
        for (const Field& field : response.head.headers) text += "|" + field.name + "=" + field.value;
        return text;
    };
    const Field ok{":status", "200"};
    // Equal content lengths merge into a single header at the end, whereas differing ones are an
    // error. The trailer field doesn't stay among the headers. Status 999 has no reason phrase,
    // which leaves two spaces before the -1.
    const std::pair<std::vector<Field>, std::string> cases[] = {
        {{ok, {"content-length", "10"}, {"x-a", "1"}, {"content-length", "10"}, {"x-a", "2"}, {"trailer", "digest"}},
         "200 OK 10|X-A=1|X-A=2|Content-Length=10"},
        {{{":status", "999"}}, "999  -1"},
        {{{"a", "b"}}, "missing :status field"},
        {{{":status", "2x"}}, "invalid status code: \"2x\" is not a number"},
        {{ok, {"content-length", "10"}, {"content-length", "11"}}, "contradicting content lengths (10 and 11)"},
        {{ok, {"content-length", "-1"}}, "invalid content length: \"-1\" is not a number"},
        {{ok, {"Content-Type", "a"}}, "header field is not lower-case: Content-Type"},
        {{ok, {"a", "b\x01"}}, "invalid header field value for a: \"b\\x01\""},
        {{ok, {":path", "/"}}, "invalid response pseudo header: :path"},
        {{ok, ok}, "duplicate pseudo header: :status"},
        {{ok, {":new", ""}}, "unknown pseudo header: :new"},
        {{{"a", "b"}, ok}, "received pseudo header :status after a regular header field"},
        {{ok, {"connection", "close"}}, "invalid header field name: \"connection\""},
        {{ok, {"te", "gzip"}}, "invalid TE header field value: \"gzip\""},
    };
    for (const auto& [fields, expected] : cases) EXPECT_EQ(parse(fields), expected);
    // Each field counts as name plus value plus 32: 7 + 3 + 32 = 42 for :status and 1 + 1 + 32 =
    // 34 for the other. A limit of exactly 76 passes and 75 fails.
    EXPECT_EQ(parse({ok, {"a", "b"}}, 42 + 34), "200 OK -1|A=b");
    EXPECT_EQ(parse({ok, {"a", "b"}}, 42 + 33), "http3: headers too large");
}
