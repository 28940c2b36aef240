/*
 * Builds the requests for ratings, surveys, feedback, diagnostics and referral rewards. Small
 * helpers hold what several requests share: the source of the build, the feedback path, the survey
 * endpoint and the multipart form. Most bodies are JSON objects put together by hand, so their
 * keys are fixed here and not by the record types. Diagnostics differ, as they go out as a form
 * with a file and without an authorization type set.
 */
#include "KRAPI/Endpoint/Proposal.h"

#include "BundleUtils/BuildFlavour.h"
#include "KRAPI/Endpoint/JsonText.h"
#include "coding/IsoDate.h"

namespace kestovane::Endpoint {

using enum KRAPIAuthorizationTokenType;

namespace Proposal {

namespace {

// Tells a directly distributed build from the other one: "macos_dmg" when kDIRECT is set, "macos"
// otherwise. getAppRating, addNote and current use it, while send and reject pass on the source
// stored in the feedback.
std::string distributionSource() { return kDIRECT ? "macos_dmg" : "macos"; }

// The ID is escaped here, so callers pass it raw and append suffixes such as "/note" afterwards.
std::string feedbackPath(const std::string& id) { return "/proposal/feedback/" + http::escapePathSegment(id); }

} // namespace

// MARK: ratings

Operation<> AppRate::updateAppRating(const platform::Uuid& withID, std::int64_t rating) {
    // One lower-case text serves both the path and the body, so the two can't disagree.
    const std::string id = http::lowerCaseName(withID.text());
    return {{.path = "/proposal/app-rate/" + id,
             .authorizationType = regular,
             .method = "PATCH",
             .body = jsonData(coding::Json{{"id", id}, {"rate", rating}})}};
}
Operation<> AppRate::delayAppRating(const platform::Uuid& withID, platform::Date delay) {
    const std::string id = http::lowerCaseName(withID.text());
    // The delay is a point in time, written as ISO text, not a number of seconds.
    return {{.path = "/proposal/app-rate/" + id + "/delay",
             .authorizationType = regular,
             .method = "PATCH",
             .body = jsonData(coding::Json{{"id", id}, {"delay", coding::isoText(delay)}})}};
}
Operation<KRAPIAppRating> AppRate::getAppRating() {
    return {{.path = "/proposal/app-rate",
             .authorizationType = regular,
             .method = "GET",
             .queryItems = {{"source", distributionSource()}}}};
}

// MARK: surveys

namespace {

// Common ground of the survey requests: regular token, device ID header and, when given, a body.
// The path is used as it comes, so callers must escape IDs themselves.
Endpointable survey(std::string path, std::string method, std::optional<platform::Bytes> body = {}) {
    return {.path = "/proposal/survey/" + std::move(path),
            .authorizationType = regular,
            .method = std::move(method),
            .headers = Header::headerDictionary({Header::x_device_id()}),
            .body = std::move(body)};
}

} // namespace

Operation<> Survey::submitSurvey(const std::string& surveyId, const SurveySubmitRequest& surveySubmitRequest) {
    return {survey(http::escapePathSegment(surveyId), "POST", jsonData(surveySubmitRequest))};
}
Operation<> Survey::closeSurvey(const std::string& surveyId) {
    // Only the ID is escaped. Were "/close" added before that, its slash would be escaped too and
    // no longer separate segments.
    return {survey(http::escapePathSegment(surveyId) + "/close", "POST")};
}
// "antivirus-rate" and "onboarding" are fixed names that stand where a survey's ID would, so they
// need no escaping.
Operation<AntivirusSurvey> Survey::getSurvey() { return {survey("antivirus-rate", "GET")}; }
Operation<platform::Bytes> Survey::getOnboardingQuestionnaire() { return {survey("onboarding", "GET")}; }

// MARK: feedback

Operation<> UsersFeedback::send(const KRUsersFeedbackProtocol& with, const std::optional<TrackingData>& trackingData,
                                const std::optional<GoogleAnalyticsParameters>& parameters) {
    // A missing answer is sent as "", so the key "answer" is present in every request. reject()
    // uses the same path and method, and differs by its shorter body and by passing no analytics
    // parameters.
    return {{.path = feedbackPath(with.id),
             .authorizationType = regular,
             .method = "PATCH",
             .headers = Header::headerDictionary({Header::kq_lj(parameters), Header::kq_af(trackingData)}),
             .body = jsonData(coding::Json{{"language", with.language},
                                           {"satisfaction", with.satisfaction},
                                           {"answer", with.answer.value_or("")},
                                           {"version", with.version},
                                           {"allowContact", with.allowContact},
                                           {"status", with.status},
                                           {"source", with.source}})}};
}
Operation<> UsersFeedback::postpone(const std::string& withID) {
    return {{.path = feedbackPath(withID) + "/postpone",
             .authorizationType = regular,
             .headers = Header::headerDictionary({Header::kq_lj()})}};
}
Operation<> UsersFeedback::reject(const KRUsersFeedbackProtocol& with,
                                  const std::optional<TrackingData>& trackingData) {
    // Satisfaction, answer, version and consent to contact are left out; the status in the
    // feedback is what tells the server of the refusal, so the caller must set it beforehand.
    return {{.path = feedbackPath(with.id),
             .authorizationType = regular,
             .method = "PATCH",
             .headers = Header::headerDictionary({Header::kq_lj(), Header::kq_af(trackingData)}),
             .body = jsonData(
                 coding::Json{{"language", with.language}, {"status", with.status}, {"source", with.source}})}};
}
Operation<> UsersFeedback::addNote(const std::string& withID) {
    return {{.path = feedbackPath(withID) + "/note",
             .authorizationType = regular,
             .body = jsonData(coding::Json{{"source", distributionSource()}})}};
}
Operation<> UsersFeedback::connectionRating(const KRConnectionRatingProtocol& with,
                                            const std::optional<TrackingData>& trackingData,
                                            const std::optional<GoogleAnalyticsParameters>& parameters) {
    // Naming "kq-lj" in the second argument has that header's value sent in Base64, along with a
    // header that says so. The name must match the one in the Header, or its value would go out as
    // it is.
    return {{.path = "/proposal/connection",
             .authorizationType = regular,
             .headers = Header::headerDictionary({Header::kq_lj(parameters), Header::kq_af(trackingData)}, {"kq-lj"}),
             .body = jsonData(with)}};
}
Operation<> UsersFeedback::featureFeedback(const KRFeatureFeedbackProtocol& with) {
    // Both texts are optional in the record but not in the body: an absent one becomes "".
    return {{.path = "/proposal/feature/feedback",
             .authorizationType = regular,
             .body = jsonData(coding::Json{{"feature", with.feature},
                                           {"like", with.like},
                                           {"feedbackOption", with.feedbackOption.value_or("")},
                                           {"feedbackMessage", with.feedbackMessage.value_or("")}})}};
}
Operation<std::vector<KRAPIUsersFeedback>> UsersFeedback::current() {
    return {{.path = "/proposal/feedback",
             .authorizationType = regular,
             .method = "GET",
             .queryItems = {{"source", distributionSource()}, {"visibility", "pending-not-noted"}}}};
}

// MARK: diagnostics

namespace {

/// A form's names are quoted: these characters would end them.
std::string quotedName(std::string_view name) {
    // Other characters pass unchanged, a percent sign included, so a name that already holds "%22"
    // looks the same as one with a quote.
    std::string quoted;
    for (char c : name) {
        if (c == '"')
            quoted += "%22";
        else if (c == '\r')
            quoted += "%0D";
        else if (c == '\n')
            quoted += "%0A";
        else
            quoted += c;
    }
    return quoted;
}

// Writes the multipart body: the text fields first, the archive last. Each part starts with "--"
// and the boundary, and an empty line parts its headers from its content. With boundary B, a field
// userId of 7 gives "--B", the disposition line, an empty line and "7", each ended by CR LF.
platform::Bytes form(const UserDiagnostics& report) {
    const std::string& boundary = report.urlRequestBoundary;
    std::string text;
    auto field = [&](const std::string& name, const std::string& value) {
        text += "--" + boundary + "\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + value + "\r\n";
    };
    field("email", report.email);
    field("tag", std::string(coding::rawValue(report.tag)));
    // An absent value leaves out the whole part instead of sending an empty one.
    if (report.userId) field("userId", *report.userId);
    if (report.description) field("description", *report.description);
    // Lower-casing comes before quoting, so the escapes keep their capitals: My "Log".zip becomes
    // my %22log%22.zip.
    text += "--" + boundary + "\r\nContent-Disposition: form-data; name=\"file\"; filename=\"" +
            quotedName(http::lowerCaseName(report.fileUrl.filename().string())) +
            "\"\r\nContent-Type: application/zip\r\n\r\n";
    // The CR LF before the last boundary belongs to the delimiter, not to the file. The two dashes
    // after it end the form; without them the body would be incomplete.
    text.append(platform::textOf(report.file)).append("\r\n--" + boundary + "--\r\n");
    return {text.begin(), text.end()};
}

} // namespace

// Header and body must name the same boundary, or the parts can't be told apart; both read it from
// the report. The timeout of ten minutes leaves room for a large archive.
Operation<Diagnostics::Receipt> Diagnostics::sendDiagnostics(const UserDiagnostics& with) {
    return {{.path = "/proposal/diagnostics",
             .headers = {{"Content-Type", "multipart/form-data; boundary=" + with.urlRequestBoundary}},
             .body = form(with),
             .timeout = std::chrono::minutes(10)}};
}

} // namespace Proposal

Operation<KRAPIReward> Referral::Referrer::getRewards() {
    // Passes over the local cache only, so a cache on the way may still answer.
    return {{.path = "/referral/referrer/me",
             .authorizationType = regular,
             .method = "GET",
             .cachePolicy = CachePolicy::reloadIgnoringLocalCacheData}};
}

} // namespace kestovane::Endpoint
