/*
 * Plays the HTTP API from a constant table, in which each entry says what a request must look like
 * and what it is answered. A request is reduced to forms that can be compared: its URI, its
 * Authorization value, the names of its notable headers and its body as JSON. These are held
 * against the entries in table order. The first entry that agrees in all of them gives a 200 with
 * its answer; otherwise a 400 carries the reason. Nothing is remembered between requests, so
 * signing in first is not needed.
 */
#include "peer/ApiService.h"

#include <nlohmann/json.hpp>
#include <set>

namespace peer {

namespace {

using nlohmann::json;
using platform::fail;

// Compared as one string with what headersOf returns, so a missing, additional or reordered name
// makes the request fail.
constexpr std::string_view device =
    "x-device-id x-device-type x-device-brand x-device-model x-device-platform x-device-version";
constexpr std::string_view tokens = R"({"token":"t","renewToken":"r"})";
// Registering a key and validating one are answered alike. Here expiresAt is a string, while the
// dedicated IP answer below has a number in that place.
constexpr std::string_view publicKey = R"({"id":"1","expiresAt":"2030-01-01","pubKey":"k"})";
constexpr std::string_view dedicatedIpKey = R"({"expiresAt":7,"pubKey":"k","token":"d"})";
constexpr std::string_view user =
    R"({"id":"0F3C5A6E-0000-4000-8000-00000000000A","email":"a@b.example","allowPromotion":7,"twoFactorAuth":false,)"
    R"("daysAfterSignup":3,"externalId":"e","roles":["user"]})";
// A list with a single place, shared by the suggestions that return places and by the cluster
// list.
constexpr std::string_view locations =
    R"([{"id":"0F3C5A6E-0000-4000-8000-00000000000A","type":"generic","countryCode":"DE","country":"Germany",)"
    R"("location":"Berlin","connectionName":"de-ber.example","load":20,"tags":["p2p"]}])";

// The columns are method, target, token, header names, body and answer. An empty token, header
// list or body stands for none, not for anything goes. Entries may share method and target if they
// differ further on: a POST to /v1/account/users fits with kq-lj alone or with kq-lj and kq-af.
// Targets are compared in their encoded form, so the order of the query counts and %2F within a
// path segment is not a slash. An asterisk at the end leaves the rest of the target open.
const ApiOperation operations[] = {
    // Signing in
    {"POST", "/v1/auth/login", "", device, R"({"username":"a@b.example","password":"p/ä"})", tokens},
    {"POST", "/v1/auth/activate", regularToken, device, R"({"otp":"123456"})", ""},
    {"POST", "/v1/auth/remote", "", device, R"({"hash":"h"})", tokens},
    {"POST", "/v1/auth/renew", refreshToken, device, "", tokens},
    {"POST", "/v1/account/authorization/assign", regularToken, "", R"({"code":"ABCD"})", ""},
    {"POST", "/v1/account/authorization/link", regularToken, device, "", R"({"hash":"h"})"},
    {"POST", "/v1/account/authorization/create", "", "", "", R"({"code":"ABCD","hash":"h","expiresAfter":300})"},

    // The account
    {"GET", "/v1/account/users/me", regularToken, "", "", user},
    {"POST", "/v1/account/users", "", "kq-lj", R"({"email":"a@b.example","password":"p"})", ""},
    {"POST", "/v1/account/users", "", "kq-lj kq-af", R"({"email":"a@b.example","password":"p"})", ""},
    {"POST", "/v1/account/users/promotion", regularToken, "", R"({"allowPromotion":7})", user},
    {"PUT", "/v1/account/users", regularToken, "", R"({"password":"n","confirmPassword":"c","oldPassword":"o"})", ""},
    {"GET", "/v1/account/users/0F3C5A6E-0000-4000-8000-00000000000A/services", regularToken, "", "", "[]"},
    {"GET", "/v1/account/users/0F3C5A6E-0000-4000-8000-00000000000A/services/credentials", regularToken, "", "", "[]"},
    {"POST", "/v1/account/users/public-keys", regularToken, "", R"({"pubKey":"k"})", publicKey},
    {"POST", "/v1/account/users/public-keys/validate", regularToken, "", R"({"pubKey":"k"})", publicKey},
    {"GET", "/v1/account/technology/eligibility", regularToken, "", "", R"([{"technology":"t","eligible":true}])"},

    // The second identity
    {"POST", "/v1/identity/orvid/mobile/a%2Fb%3Fc%25/event", regularToken, "",
     R"({"eventType":"e","sandbox":false,"pushToken":"p","source":"s"})", ""},
    {"DELETE", "/v1/identity/orvid/mobile/notification-token", "", "", R"({"deviceId":"d"})", ""},
    {"POST", "/v1/gateway/orvid/email/build", regularToken, "",
     R"({"randomEmailName":true,"email":"a@b.example","gender":"f"})", "{}"},
    {"GET", "/v1/identity/orvid/mobile/conversations/c1", regularToken, "", "", "{}"},
    {"GET", "/v1/identity/orvid/mobile/conversations?sortBy=updatedAt&sortOrder=-1&page=2&limit=50", regularToken, "",
     "", "[]"},
    {"GET", "/v1/identity/orvid/mobile/conversations/c1/events?sortBy=createdAt&sortOrder=1", regularToken, "", "",
     "[]"},
    {"GET", "/v1/identity/orvid/profile", regularToken, "", "", "[]"},
    {"GET", "/v2/identity/orvid/number", regularToken, "", "", "{}"},
    {"POST", "/v2/identity/orvid/mobile/token", regularToken, "x-device-id", "", "{}"},

    // Alerts
    {"POST", "/v1/identity/email/e1/resend-confirmation/orvid", regularToken, "", "", ""},
    {"POST", "/v1/identity/email", regularToken, "", R"({"email":"a@b.example"})", ""},
    {"POST", "/v1/identity/email/confirm/987654", regularToken, "", "", ""},
    {"GET", "/v1/identity/email", regularToken, "", "", "[]"},
    {"GET", "/v1/identity/ssn", regularToken, "", "", "[]"},
    {"GET", "/v1/identity/credit-card", regularToken, "", "", "[]"},

    // Dedicated IPs, e-mails
    {"POST", "/v1/account/dedicated-ip-token/get-service-credentials", regularToken, "", R"({"token":"d"})", "{}"},
    {"POST", "/v1/account/dedicated-ip-token/public-key", regularToken, "",
     R"({"pubKey":"k","manual":false,"token":"d"})", dedicatedIpKey},
    {"POST", "/v1/account/dedicated-ip-token/public-key/validate", regularToken, "",
     R"({"pubKey":"k","manual":true,"token":"d"})", dedicatedIpKey},
    {"POST", "/v1/server/dedicated-ip-token/by-token", regularToken, "", R"({"token":"d"})", "{}"},
    {"POST", "/v1/server/dedicated-ip-token/extend", regularToken, "", R"({"token":"d"})", "{}"},
    {"GET", "/v1/account/dedicated-ip-state/by-user", regularToken, "", "", "{}"},
    {"POST", "/v1/server/dedicated-ip-token/by-user", regularToken, "", "", "{}"},
    {"POST", "/v1/email/send", regularToken, "", R"({"slug":"account_deletion","language":"pt-BR"})", ""},

    // Feedback
    {"PATCH", "/v1/proposal/app-rate/0f3c5a6e-0000-4000-8000-00000000000a", regularToken, "",
     R"({"id":"0f3c5a6e-0000-4000-8000-00000000000a","rate":5})", ""},
    {"PATCH", "/v1/proposal/app-rate/0f3c5a6e-0000-4000-8000-00000000000a/delay", regularToken, "",
     R"({"id":"0f3c5a6e-0000-4000-8000-00000000000a","delay":"2024-05-01T10:20:30Z"})", ""},
    {"GET", "/v1/proposal/app-rate?source=macos_dmg", regularToken, "", "", R"({"id":"1"})"},
    {"POST", "/v1/proposal/survey/s1", regularToken, "x-device-id", R"({"questionId":"q","answerId":"i","answer":"a"})",
     ""},
    {"POST", "/v1/proposal/survey/s1/close", regularToken, "x-device-id", "", ""},
    {"GET", "/v1/proposal/survey/antivirus-rate", regularToken, "x-device-id", "", R"({"questions":[]})"},
    {"GET", "/v1/proposal/survey/onboarding", regularToken, "x-device-id", "", "{}"},
    {"PATCH", "/v1/proposal/feedback/f1", regularToken, "kq-lj kq-af",
     R"({"language":"de","satisfaction":4,"answer":"","version":"1","allowContact":true,"status":"done","source":"s"})",
     ""},
    {"POST", "/v1/proposal/feedback/f1/postpone", regularToken, "kq-lj", "", ""},
    {"PATCH", "/v1/proposal/feedback/f1", regularToken, "kq-lj", R"({"language":"de","status":"done","source":"s"})",
     ""},
    {"POST", "/v1/proposal/feedback/f1/note", regularToken, "", R"({"source":"macos_dmg"})", ""},
    {"POST", "/v1/proposal/connection", regularToken, "kq-lj x-encoded-headers",
     R"({"userId":"u","like":true,"to":"de","source":"s","version":"1","language":"de","allowContact":false,)"
     R"("additional":""})",
     ""},
    {"POST", "/v1/proposal/feature/feedback", regularToken, "",
     R"({"feature":"f","like":false,"feedbackOption":"","feedbackMessage":"m"})", ""},
    {"GET", "/v1/proposal/feedback?source=macos_dmg&visibility=pending-not-noted", regularToken, "", "",
     R"([{"id":"1","delay":5,"status":"done","postponeDate":"2024-05-01T10:20:30Z"}])"},
    {"POST", "/v1/proposal/diagnostics", "", "",
     R"({"email":"a@b.example","tag":"unable_to_login","description":"it\nbroke","a%22%0D%0Ab.zip":"PK\r\n--"})",
     R"({"id":"report"})"},
    {"GET", "/v1/referral/referrer/me", regularToken, "", "", R"({"months":1})"},

    // Servers
    {"GET", "/v1/server/dedicated-server/available-countries", regularToken, "", "", R"([{"code":"DE"}])"},
    {"GET", "/v1/server/user", "", "", "",
     R"({"ip":"192.0.2.1","isp":"i","countryCode":"DE","country":"Germany","city":"Berlin","secured":true,)"
     R"("torrent":false,"restricted":false})"},
    {"GET", "/v3/server/suggest/de?tag=p2p&type=generic", regularToken, "", "", locations},
    {"GET", "/v3/server/suggest/unrestricted/foreign", regularToken, "", "", locations},
    {"GET", "/v2/server/suggest/top?category=&limit=5", regularToken, "", "", "[]"},
    {"POST", "/v1/server/antivirus/malware", regularToken, "",
     R"({"country":"DE","platform":"p","malware":[{"name":"n","threatType":"t"}]})", ""},

    // Experiments, notifications, first steps, settings
    {"GET", "/v2/experiment/experiments?userId&identifier=0f3c5a6e-0000-4000-8000-00000000000a&locale=en&device=*", "",
     "cache-control pragma", "", R"([{"test":"test_12","variant":"b","analytics":false}])"},
    {"GET", "/v2/notification/me", regularToken, "", "", R"(["n"])"},
    {"GET", "/v1/notification/authorization", regularToken, "", "", R"({"token":"t","apiKey":"k"})"},
    {"GET", "/v2/proposal/onboarding/A1?group=b%2F", regularToken, "", "", "[]"},
    {"POST", "/v2/proposal/onboarding/completed", regularToken, "", R"({"tasks":[{"productId":"p","taskId":"t"}]})",
     ""},
    {"POST", "/v2/proposal/onboarding/reset/A1", regularToken, "", "", ""},
    {"POST", "/v1/settings/antivirus/scan", regularToken, "",
     R"({"userId":"u","deviceId":"d","threatFoundDate":"2024-05-01T10:20:30Z"})", ""},

    // The web content blocker
    {"GET", "/v1/settings/web-blocker/categories?type=default", regularToken, "", "", "[]"},
    {"POST", "/v1/settings/web-blocker/device-configs", regularToken, "", R"({"enabled":false})", "{}"},
    {"PATCH", "/v1/settings/web-blocker/device-configs", regularToken, "", R"({"otp":"1"})", "{}"},
    {"DELETE", "/v1/settings/web-blocker/device-configs/c1", regularToken, "", "", ""},
    {"PATCH", "/v1/settings/web-blocker/device-state/c1", regularToken, "", R"({"state":"error"})", ""},
    {"PATCH", "/v1/token/user-device/d7", regularToken, "", R"({"id":"d7","name":"n"})", "{}"},
    {"GET", "/v1/settings/web-blocker/devices/d7/config", regularToken, "", "", "{}"},
    {"GET", "/v1/token/user-device/current", regularToken, "", "", "{}"},

    // What the SDK asks
    {"GET", "/v4/server/clusters/all?countryCode=de", "", "", "", locations},
    {"GET", "/sorvendal/v1/best?closest=x&country=de", "", "", "",
     R"({"from":"a","sorvendal":[{"to":"b","via":"c"}]})"},
    {"GET", "/v1/challenge/apple?clientId=c&codeChallenge=a%26b", "", "", "", R"({"state":"s"})"},
    {"GET", "/v2/oauth/google?code=c&codeVerifier=v&state=s", "", "x-device-id", "",
     R"({"registrationToken":"r","userEmail":"a@b.example","expiresAt":"e"})"},
    {"POST", "/v2/oauth/signup", "", "x-device-id", R"({"registrationToken":"r"})", tokens},
    {"POST", "/vpnstats", "", "", R"({"session_id":"s","rotating_ip_event_count":3})", ""},
    {"GET", "/any?a%5B%5D=1&a%5B%5D=2&b=1&c%5Bd%5D=x%20y", "", "", "", "text"},
    {"POST", "/any", "", "", "{}", "text"},
    {"PUT", "/any", "", "", R"({"a":1})", "text"},
};

/// The fields of a form; its file stands under its name.
json readForm(std::string_view text, const std::string& boundary) {
    // Stays an empty object when the closing delimiter comes first. A name that occurs twice keeps
    // its last value.
    json form = json::object();
    // The line break before the dashes belongs to the delimiter, not to the value. The file in the
    // diagnostics entry ends in a line break and two dashes, which must not end the part because
    // no boundary follows them.
    const std::string delimiter = "\r\n--" + boundary;
    // The body begins with the dashes directly; the added line break lets the first delimiter be
    // found like the later ones.
    std::string rest = "\r\n" + std::string(text);
    // A line break after the delimiter opens another part, while two dashes close the form and end
    // the loop.
    while (rest.starts_with(delimiter + "\r\n")) {
        rest.erase(0, delimiter.size() + 2);
        // The search for the end starts at the blank line, so nothing in the part's headers is
        // taken for a delimiter. If there is no blank line, head is npos and the second search
        // finds nothing either.
        const std::size_t head = rest.find("\r\n\r\n"), end = rest.find(delimiter, head);
        // This becomes a JSON string, which equals no body in the table and shows up in the reason
        // for the refusal.
        if (end == rest.npos) return "cut short";
        // Only the first header line counts, and it is expected to be the one with the names,
        // ending in a quotation mark.
        std::string name = rest.substr(0, head).substr(0, rest.find("\r\n"));
        name.pop_back(); // a quotation mark
        // Takes the last quoted text of the line: from name="tag" it is tag, and where a filename
        // follows the name, it is the filename. The value lies between the four characters of the
        // blank line and the delimiter: for unable_to_login, end is head + 19 and the length is
        // 15.
        form[name.substr(name.rfind('"') + 1)] = rest.substr(head + 4, end - head - 4);
        // The delimiter stays in front, since the loop condition and the final check both look for
        // it there.
        rest.erase(0, end);
    }
    // Anything after the closing delimiter, or a form without one, counts as a failure too.
    return rest == delimiter + "--\r\n" ? form : json("no end");
}

// Brings each kind of body into JSON, so that one comparison serves for all and neither the order
// of keys nor spacing matters. Values of a form are strings, even where they look like numbers.
json bodyOf(const http::Request& request) {
    // An entry with an empty body is compared as null too, so the two agree.
    if (!request.body) return nullptr;
    // Whatever follows the prefix is the boundary, so it must be the last parameter and stand
    // without quotation marks.
    const std::string type = request.headers.get("Content-Type"), form = "multipart/form-data; boundary=";
    const std::string_view text = platform::textOf(*request.body);
    if (type.starts_with(form)) return readForm(text, type.substr(form.size()));
    // Parameters such as a charset may follow the type. Malformed JSON gives a discarded value
    // instead of an exception; it equals no entry and leads to a refusal. Another type is named in
    // the reason.
    return type.starts_with("application/json") ? json::parse(text, nullptr, false) : json("of type " + type);
}

// Gives names only, so a wrong value in one of these headers goes unnoticed. Headers outside the
// listed prefixes and names, such as Content-Type, are left out and cannot make a request fail.
std::string headersOf(const http::Request& request) {
    std::string names;
    for (const auto& [name, value] : request.headers) {
        // The table has its names in lower case, and HTTP does not tell cases apart.
        const std::string lower = http::lowerCaseName(name);
        if (lower.starts_with("x-") || lower.starts_with("kq-") || lower.starts_with("com.") ||
            lower == "cache-control" || lower == "pragma")
            names += (names.empty() ? "" : " ") + lower;
    }
    // The order is that of the request's headers, and the table has to follow it.
    return names;
}

bool matches(std::string_view target, std::string_view pattern) {
    // Only an asterisk at the very end is special: a target that ends in device=* accepts any text
    // after the equals sign, even none. Elsewhere it is an ordinary character.
    return pattern.ends_with('*') ? target.starts_with(pattern.substr(0, pattern.size() - 1)) : target == pattern;
}

} // namespace

// The pointer leads into the constant table, so it stays valid for as long as the program runs.
platform::Result<const ApiOperation*> findApiOperation(const http::Request& request) {
    // Stays as it is when no entry has this method and target.
    std::string reason = "no operation " + request.method + " " + request.url.requestUri();
    for (const ApiOperation& operation : operations) {
        // A mismatch further down does not end the search, because a later entry may have the same
        // method and target. The reason is then that of the last such entry: a POST to
        // /v1/account/users with kq-lj and a wrong body is refused for its headers, as the second
        // entry wants kq-af as well.
        if (operation.method != request.method || !matches(request.url.requestUri(), operation.target)) continue;
        // Without a token in the entry the value must be empty, so a token sent where none belongs
        // is refused as wrong.
        const std::string token = operation.token.empty() ? "" : "Bearer " + std::string(operation.token);
        const json body = operation.body.empty() ? json() : json::parse(operation.body);
        // Token, headers and body are checked in this order, and the reason names only the first
        // that differs.
        if (request.headers.get("Authorization") != token)
            reason = "wrong token";
        else if (headersOf(request) != operation.headers)
            reason = "headers " + headersOf(request);
        else if (bodyOf(request) != body)
            reason = "body " + bodyOf(request).dump();
        else
            return &operation;
    }
    return fail(reason);
}

http::Response apiService(const http::Request& request) {
    const auto operation = findApiOperation(request);
    // An entry without an answer still gives 200, with an empty body. The text of a 400 shows what
    // the request had, so a failing test can tell from the response what to look at.
    return operation ? respond(200, (*operation)->answer) : respond(400, operation.error().text());
}

} // namespace peer
