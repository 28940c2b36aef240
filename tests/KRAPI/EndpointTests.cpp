// Every operation of the REST API, against a server that knows how each should look. To add one, add it to `calls`
// here and to the server's table in tests/peer/ApiService.cpp.

#include "KRAPI/ApiTest.h"
#include "KRAPI/Endpoint/Alert.h"
#include "KRAPI/Endpoint/Authorization.h"
#include "KRAPI/Endpoint/DedicatedIPToken.h"
#include "KRAPI/Endpoint/Email.h"
#include "KRAPI/Endpoint/Experiment.h"
#include "KRAPI/Endpoint/Notification.h"
#include "KRAPI/Endpoint/Onboarding.h"
#include "KRAPI/Endpoint/OrvantaID.h"
#include "KRAPI/Endpoint/Proposal.h"
#include "KRAPI/Endpoint/Server.h"
#include "KRAPI/Endpoint/Settings.h"
#include "KRAPI/Endpoint/UserAccount.h"
#include "KRAPI/Endpoint/WebContentBlocker.h"
#include "KRAPI/KRAPIManager.h"
#include "KRModels/Settings/KRSettings.h"

#include <filesystem>
#include <fstream>
#include <regex>

using namespace kestovane;
using namespace kestovane::Endpoint;

namespace {

// Serves both as an argument of several calls and as the stored device id, so the same value can
// turn up in a request by either way.
const platform::Uuid id = *platform::Uuid::parse("0F3C5A6E-0000-4000-8000-00000000000A");
const platform::Date date{1714558830}; // 2024-05-01T10:20:30Z

// Hides the type of an operation's answer behind a function that returns text, so that operations
// with different answers fit into one vector and one loop can check them all.
struct Call {
    std::string name;
    /// The answer's record as JSON again.
    std::function<platform::Result<std::string>(const KRAPIManager&)> send;

    // The lambda keeps its own copy of the operation. calls() passes temporaries that are gone
    // once the list is built, and send runs only afterwards.
    template <class Answer>
    Call(std::string name, const Operation<Answer>& operation)
        : name(std::move(name)), send([=](const KRAPIManager& api) -> platform::Result<std::string> {
              // This runs when the test calls send, not while the list is being built, so one Call
              // can be made without a server.
              const auto answer = api.send(operation);
              // The error has to be passed on before the branches below read *answer, which exists
              // only on success.
              if (!answer) return platform::fail(answer.error());
              // An operation without an answer gives the empty text, so the server's entry for it
              // must hold an empty answer too. Bytes are passed on as they came; any other record
              // is written as JSON again.
              if constexpr (std::is_void_v<Answer>)
                  return "";
              else if constexpr (std::is_same_v<Answer, platform::Bytes>)
                  return std::string(platform::textOf(*answer));
              else
                  return coding::toJson(*answer);
          }) {}
};

// A name consists of the innermost namespace in the header and the function, since
// declaredOperations() builds it that way. It can differ from how the call is spelled:
// UserPublicKeys::submit is listed as PublicKeys::submit, and UserAccount::Services::getServices
// as Services::getServices. A name that differs in a single letter makes the test report both
// spellings.
std::vector<Call> calls() {
    // Only the code is set; the rest of the country keeps its defaults.
    KRCluster::Location::Country germany;
    germany.code = "DE";
    // The message has a line break, and the path a quote and a CRLF. These are characters that
    // would end a quoted value or a header line if they were written out unescaped.
    UserDiagnostics report{"a@b.example", {}, UserDiagnosticsTag::unableToLogin, "it\nbroke", {}, "/x/A\"\r\nB.ZIP"};
    // The content holds CRLF and two dashes, the bytes that begin a delimiter in a multipart body.
    // They must arrive as part of the file.
    for (char c : std::string("PK\r\n--")) report.file.push_back(static_cast<std::uint8_t>(c));
    // Used by both send and reject, which therefore have to agree with the server on the same
    // values.
    const KRUsersFeedbackProtocol feedback{"f1", true, "de", 4, {}, "1", "done", "s"};
    const KRConnectionRatingProtocol rating{
        .userId = "u", .like = true, .to = "de", .source = "s", .version = "1", .language = "de"};
    using CountrySuggestion = KRAPIServerSuggestionParameters::CountrySuggestion;
    // Some arguments are chosen because they need escaping: "a/b?c%" and "b/" contain characters
    // with a meaning in a URL, and "p/ä" has a slash and a letter outside ASCII. Others leave
    // optional parts empty, so that requests without them are compared as well.
    return {
        {"Authorization::getTokens", Authorization::getTokens({"a@b.example", "p/ä"})},
        {"Authorization::verifyTokensWithCode", Authorization::verifyTokensWithCode({"123456"})},
        {"Authorization::remote", Authorization::remote({"h"})},
        {"Authorization::renewTokens", Authorization::renewTokens()},
        {"AuthorizationAccount::assign", AuthorizationAccount::assign("ABCD")},
        {"AuthorizationAccount::link", AuthorizationAccount::link()},
        {"AuthorizationAccount::create", AuthorizationAccount::create()},

        {"UserAccount::getInfo", UserAccount::getInfo(CachePolicy::useProtocolCachePolicy)},
        {"UserAccount::create", UserAccount::create({"a@b.example", "p"})},
        {"UserAccount::createWithId", UserAccount::createWithId({"a@b.example", "p"}, TrackingData{"t", id, {}})},
        {"UserAccount::updateNewsletterSubscription", UserAccount::updateNewsletterSubscription({7})},
        {"UserAccount::changePassword", UserAccount::changePassword("o", "n", "c")},
        {"Services::getServices", UserAccount::Services::getServices(id)},
        {"Services::getServiceCredentials", UserAccount::Services::getServiceCredentials(id)},
        {"PublicKeys::submit", UserPublicKeys::submit("k")},
        {"PublicKeys::validate", UserPublicKeys::validate("k")},
        {"AccountTechnology::eligibility", AccountTechnology::eligibility()},

        {"OrvantaID::postEvent",
         OrvantaID::postEvent("a/b?c%", {.eventType = "e", .sandbox = false, .pushToken = "p", .source = "s"})},
        {"OrvantaID::removeTokens", OrvantaID::removeTokens({"d"})},
        {"OrvantaID::buildEmail", OrvantaID::buildEmail({true, "a@b.example", {}, "f"})},
        {"OrvantaID::getConversation", OrvantaID::getConversation("c1")},
        {"OrvantaID::getConversationList", OrvantaID::getConversationList({.page = 2, .limit = 50})},
        {"OrvantaID::getConversationItems",
         OrvantaID::getConversationItems({.conversationId = "c1",
                                          .sortingKey = OrvantaID::GetConversationItemsParams::SortingKey::createdAt,
                                          .sortOrder = OrvantaID::SortOrder::ascending})},
        {"OrvantaID::getProfiles", OrvantaID::getProfiles()},
        {"OrvantaID::getNumber", OrvantaID::getNumber()},
        {"OrvantaID::getToken", OrvantaID::getToken()},

        {"Email::postResendEmailConfirmation",
         Alert::Email::postResendEmailConfirmation("e1", EmailConfirmationType::orvId)},
        {"Email::registerEmail", Alert::Email::registerEmail("a@b.example")},
        {"Email::confirmVerificationCode", Alert::Email::confirmVerificationCode("987654")},
        {"Email::getAlertEmails", Alert::Email::getAlertEmails()},
        {"AlertFeatures::getAlertSsnData", AlertFeatures::getAlertSsnData()},
        {"AlertFeatures::getAlertCreditCardData", AlertFeatures::getAlertCreditCardData()},

        {"DedicatedIPToken::getServiceCredentials", DedicatedIPToken::getServiceCredentials("d")},
        {"DedicatedIPToken::sendPublicKey", DedicatedIPToken::sendPublicKey("k", false, "d")},
        {"DedicatedIPToken::validatePublicKey", DedicatedIPToken::validatePublicKey("k", true, "d")},
        {"DedicatedIPToken::byToken", DedicatedIPToken::byToken("d")},
        {"DedicatedIPToken::extend", DedicatedIPToken::extend("d")},
        {"DedicatedIPToken::dedicatedIpState", DedicatedIPToken::dedicatedIpState()},
        {"DedicatedIPToken::byUser", DedicatedIPToken::byUser()},
        {"Email::send",
         Endpoint::Email::send(Endpoint::Email::SendSlug::accountDeletion, AvailableLanguage::portuguese)},

        {"AppRate::updateAppRating", Proposal::AppRate::updateAppRating(id, 5)},
        {"AppRate::delayAppRating", Proposal::AppRate::delayAppRating(id, date)},
        {"AppRate::getAppRating", Proposal::AppRate::getAppRating()},
        {"Survey::submitSurvey", Proposal::Survey::submitSurvey("s1", {"q", "i", "a"})},
        {"Survey::closeSurvey", Proposal::Survey::closeSurvey("s1")},
        {"Survey::getSurvey", Proposal::Survey::getSurvey()},
        {"Survey::getOnboardingQuestionnaire", Proposal::Survey::getOnboardingQuestionnaire()},
        {"UsersFeedback::send", Proposal::UsersFeedback::send(feedback, TrackingData(), {})},
        {"UsersFeedback::postpone", Proposal::UsersFeedback::postpone("f1")},
        {"UsersFeedback::reject", Proposal::UsersFeedback::reject(feedback, {})},
        {"UsersFeedback::addNote", Proposal::UsersFeedback::addNote("f1")},
        {"UsersFeedback::connectionRating", Proposal::UsersFeedback::connectionRating(rating, {}, {})},
        {"UsersFeedback::featureFeedback", Proposal::UsersFeedback::featureFeedback({"f", false, {}, "m"})},
        {"UsersFeedback::current", Proposal::UsersFeedback::current()},
        {"Diagnostics::sendDiagnostics", Proposal::Diagnostics::sendDiagnostics(report)},
        {"Referrer::getRewards", Referral::Referrer::getRewards()},

        {"Server::dedicatedIPAvailableCountries", Server::dedicatedIPAvailableCountries()},
        {"Server::user", Server::user()},
        {"Suggest::regular",
         Server::Suggest::regular(
             {CountrySuggestion::country(germany), {KRCluster::Tag(KRCluster::Tag::p2p)}, KRClusterType::generic})},
        {"Suggest::unrestricted", Server::Suggest::unrestricted({CountrySuggestion::foreign(), {}, {}})},
        {"Suggest::top", Server::Suggest::top({"", 5, ""})},
        {"Antivirus::sendMalwareInfo", Server::Antivirus::sendMalwareInfo("DE", "p", {{"n", "t"}})},

        {"Experiment::getAbTests", Experiment::getAbTests({}, true)},
        {"Notification::me", Endpoint::Notification::me()},
        {"Notification::authorization", Endpoint::Notification::authorization()},
        {"Onboarding::getConfiguration", Onboarding::getConfiguration("A1", "b/")},
        {"Onboarding::postTasksCompleted", Onboarding::postTasksCompleted({{"p", "t"}})},
        {"Onboarding::resetOnboarding", Onboarding::resetOnboarding("A1")},
        {"Settings::sendAntivirusScanInfo", Endpoint::Settings::sendAntivirusScanInfo("u", "d", {}, date)},

        {"WebContentBlocker::getCategories",
         WebContentBlocker::getCategories(KRAPIWebContentBlockerCategoryType::default_)},
        {"WebContentBlocker::createDeviceConfig", WebContentBlocker::createDeviceConfig({.enabled = false})},
        {"WebContentBlocker::patchDeviceConfig", WebContentBlocker::patchDeviceConfig({.otp = "1"})},
        {"WebContentBlocker::deleteDeviceConfig", WebContentBlocker::deleteDeviceConfig("c1")},
        {"WebContentBlocker::patchDeviceState",
         WebContentBlocker::patchDeviceState("c1", WebContentBlockerState::error)},
        {"WebContentBlocker::patchDeviceName", WebContentBlocker::patchDeviceName({"d7", "n"})},
        {"WebContentBlocker::getDeviceConfig", WebContentBlocker::getDeviceConfig("d7", true)},
        {"WebContentBlocker::getCurrentDevice", WebContentBlocker::getCurrentDevice()},
    };
}

/// The names of all functions that the headers declare as operations, with the namespace around them.
std::multiset<std::string> declaredOperations() {
    // A multiset, because overloads share a name. Two declarations of the same name in a namespace
    // need two entries in calls(); with a set, one entry would hide that the other is missing.
    std::multiset<std::string> names;
    // SOURCES must be a string literal, as it is joined to the path at compile time. Subfolders
    // aren't searched, and a folder that doesn't exist throws instead of giving an empty list.
    for (const auto& file : std::filesystem::directory_iterator(SOURCES "/KRAPI/Endpoint")) {
        std::ifstream header(file.path());
        // Holds one entry for each brace that is open. Braces of classes, functions or
        // initializers get an empty name, so that their closing brace removes their own entry and
        // not that of a namespace.
        std::vector<std::string> blocks; // those open now, by the names of namespaces
        // Both must match a whole line. "namespace kestovane::Endpoint::Server {" gives "Server",
        // because the greedy part takes everything up to the last "::". "Operation<void> link();"
        // gives "link". A declaration is found only if its line begins with Operation, without
        // indentation or a word before it, and has the type and the name on that same line.
        const std::regex opening(R"(namespace (?:.*::)?(\w+) \{)"), operation(R"(Operation<.*> (\w+)\(.*)");
        std::smatch match;
        // The extension is tested before a line is read, so files other than headers add nothing.
        for (std::string line; file.path().extension() == ".h" && std::getline(header, line);) {
            // Runs before the braces of this line are counted, so back() is the block around the
            // declaration even if the line opens a body. The declaration must stand inside some
            // block, since back() needs an entry.
            if (std::regex_match(line, match, operation)) names.insert(blocks.back() + "::" + match[1].str());
            // Overwrites match, which is why the operation's name was taken out of it first.
            const std::string name = std::regex_match(line, match, opening) ? match[1].str() : "";
            // Braces are counted one by one, so a default argument such as {} is pushed and popped
            // again and leaves the stack as it was. Braces in comments and strings count too, so
            // they have to be balanced in the headers.
            for (char c : line) {
                if (c == '{') blocks.push_back(name);
                if (c == '}') blocks.pop_back();
            }
        }
    }
    return names;
}

} // namespace

// Sends each call once, lets the server's table find the operation by the request that arrived,
// and compares the answer. Afterwards it compares the names called with those in the headers, so
// that a new operation can't be left out unnoticed.
TEST_F(ApiTest, EveryOperationIsAskedAndAnsweredAsTheServerKnowsIt) {
    // The device id and the language are fixed before calls() builds the operations, so that
    // neither a stored id nor the machine's own language decides what is sent.
    Setting<std::optional<platform::Uuid>>(KRSettings::standard().userDefaults, "deviceId").set(id);
    ::setenv("LANGUAGE", "en", 1);
    KRAPIManagerSettings settings;
    // The address is the one in the server's certificate identities, together with the port that
    // this server got.
    settings.hosts->setCurrent({*http::Url::parse("https://" + host(*server))});
    // Each type other than regular gets the refresh token, so the request shows which of the two
    // its operation asked for.
    settings.tokens = [](KRAPIAuthorizationTokenType type, const platform::Context&) {
        return std::string(type == KRAPIAuthorizationTokenType::regular ? peer::regularToken : peer::refreshToken);
    };
    const KRAPIManager api(settings);

    std::multiset<std::string> called;
    for (const auto& [name, send] : calls()) {
        // Noted before sending: an operation that fails below still counts as listed and isn't
        // reported a second time as missing.
        called.insert(name);
        // Without this, the first entry would remain that of the first call, and each later call
        // would be compared with the wrong request.
        log.clear();
        const auto answer = send(api);
        // If nothing reached the server, at(0) throws and the test ends here. The request is
        // copied, so it doesn't depend on the log's list.
        const http::Request received = log.all().at(0).request;
        const auto operation = peer::findApiOperation(received);
        // A request that the table doesn't know is reported with its reason, and the loop goes on,
        // so one run shows all such operations.
        if (!operation) {
            ADD_FAILURE() << name << ": " << operation.error().text();
            continue;
        }
        // The answer was read into its record and written out again, so a field that was dropped
        // or changed on the way shows up as a difference from the server's text. A failed call
        // compares as "no answer".
        EXPECT_EQ(answer.value_or("no answer"), (*operation)->answer) << name;
        EXPECT_EQ(received.headers.get("Accept"), "application/json");
    }
    std::vector<std::string> onlyInOne;
    // Needs both ranges sorted, which multisets are. If Server::user were declared but not called,
    // the result would be just "Server::user"; a name declared twice and called once remains once.
    std::ranges::set_symmetric_difference(called, declaredOperations(), std::back_inserter(onlyInOne));
    // Comparing with an empty vector, rather than testing for emptiness, makes a failure print the
    // names.
    EXPECT_EQ(onlyInOne, std::vector<std::string>()) << "in a header, but not in `calls`, or the other way round";
}
