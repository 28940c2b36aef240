#include "BundleUtils/BuildFlavour.h"
#include "KRModels/app/IncomingURL.h"

#include <gtest/gtest.h>

using namespace kestovane;

namespace {

using Widget = IncomingURL::WidgetParameters;
using Home = IncomingURL::HomeWidgetParameters;
using Share = IncomingURL::ShareExtensionParameters;
using Safari = IncomingURL::SafariExtensionLink;
using Finder = IncomingURL::FinderSyncParameters;
using Login = IncomingURL::AutomationTestLoginCredentials;
using Pause = IncomingURL::AutomationPauseCredentials;
using Diagnostics = IncomingURL::AutomationSendDiagnosticsParameters;

const auto id = *platform::Uuid::parse("E621E1F8-C36C-495A-93FC-0C247A3E6E5F");

/// What every parser together makes of a URL: one of them at the most knows it.
std::optional<IncomingURL> parse(const std::string& url) {
    std::optional<IncomingURL> found;
    // A second match fails the test but does not stop it, and the later parser's result then
    // replaces the earlier one.
    auto ask = [&](auto parsed) {
        if (!parsed) return;
        EXPECT_FALSE(found) << url;
        found.emplace(IncomingURL{*parsed});
    };
    ask(Widget::parse(url));
    ask(Home::parse(url));
    ask(Share::parse(url));
    ask(Safari::parse(url));
    ask(Finder::parse(url));
    ask(Login::parse(url));
    ask(Pause::parse(url));
    ask(Diagnostics::parse(url));
    return found;
}

Widget widget(Widget::ActionKind kind, std::optional<platform::Uuid> id = {}) { return {Widget::Action{kind, id}}; }
Home home(Home::ActionKind kind, std::optional<platform::Uuid> id = {}) { return {Home::Action{kind, id}}; }

} // namespace

TEST(IncomingURLTest, ReadsWhatItKnows) {
    using enum Home::ActionKind;
    const std::string idText = "e621e1f8-c36c-495a-93fc-0c247a3e6e5f";
    // Some rows show precedence. The first error item alone counts, so error=other hides
    // error=unauthorized and the action is used. A bare action means connectAndMoveToBackground,
    // and connect&reconnect gives the reconnect action, so the choice does not simply go to the
    // name that comes first. With an action present, presentSearch counts only when that action
    // cannot be read, as with the id x. An item without = differs from an empty one: description
    // gives nullopt, email= an empty string.
    const struct {
        // Paths are split before percent-decoding, so p%2Fq is one password, p/q, and not two
        // segments. A plus sign in a query stays a plus sign, as in c+d.
        std::string url;
        IncomingURL expected;
    } cases[] = {
        {"widget?action", {widget(Widget::ActionKind::connectAndMoveToBackground)}},
        {"widget?action&connect", {widget(Widget::ActionKind::connect)}},
        {"widget?action&connect&connectAndMoveToBackground=" + idText,
         {widget(Widget::ActionKind::connectAndMoveToBackground, id)}},
        {"widget?error=unauthorized&action&connect", {Widget{Widget::Error::unauthorized}}},
        {"widget?error=other&error=unauthorized&action&connect", {widget(Widget::ActionKind::connect)}},
        {"widget:80/path?%61ction#part", {widget(Widget::ActionKind::connectAndMoveToBackground)}},
        {"homewidget?action&pause&connect", {home(pause)}},
        {"homewidget?action&connect&reconnect", {home(reconnectAndMoveToBackground)}},
        {"homewidget?action&disconnect", {home(disconnect)}},
        {"homewidget?presentSearch", {Home{Home::PresentSearch()}}},
        {"homewidget?action&presentSearch", {home(connectAndMoveToBackground)}},
        {"homewidget?action&connectAndMoveToBackground=x&presentSearch", {Home{Home::PresentSearch()}}},
        {"shareextension?url=https%3A%2F%2Fa.example%2F%3Fb%3D1%26c+d&url=2", {Share{"https://a.example/?b=1&c+d"}}},
        {"shareextension?url=", {Share{""}}},
        {"safariextension/a/sitequeued", {Safari()}},
        {"findersync?other&scan", {Finder()}},
        {"login/user%40a.example/p%2Fq", {Login{"user@a.example", "p/q"}}},
        {"login/../x", {Login{"..", "x"}}},
        {"pause/x/300", {Pause{300}}},
        {"pause/+7", {Pause{7}}},
        {"pause/-9223372036854775808", {Pause{std::numeric_limits<std::int64_t>::min()}}},
        {"senddiagnostics?email=&description", {Diagnostics{"", std::nullopt}}},
        {"senddiagnostics?email=a&description=b", {Diagnostics{"a", "b"}}},
    };
    for (const auto& [url, expected] : cases) EXPECT_EQ(parse("kestovane://" + url), expected) << url;
}

TEST(IncomingURLTest, MakesNothingOfAnythingElse) {
    const std::string long_ = std::string(1 << 20, 'a'), many = [] {
        std::string items;
        for (int i = 0; i < 1 << 19; ++i) items += "a&";
        return items;
    }();
    // Near misses of the forms above. 9223372036854775808 is one more than the largest int64_t.
    // %FF and the overlong slash %C0%AF are not valid UTF-8, and %4 and %zz are not complete
    // escapes. An empty id after connectAndMoveToBackground= is refused, not treated as a missing
    // one. Names are compared by case, so Widget and siteQueued fail.
    const std::vector<std::string> nothing = {
        "widget",
        "widget?connect",
        "widget?action&connectAndMoveToBackground=",
        "Widget?action",
        "widget?action&connectAndMoveToBackground=" + id.text() + "0",
        "homewidget?action&connectAndMoveToBackground=x",
        "shareextension",
        "shareextension?url",
        "safariextension/siteQueued",
        "safariextension?sitequeued",
        "safariextension/%2Fsitequeued",
        "findersync?scan=1",
        "findersync?scan=",
        "findersync",
        "login/a",
        "login/a/b/c",
        "login//a",
        "pause",
        "pause/",
        "pause/abc",
        "pause/1.5",
        "pause/+-1",
        "pause/+",
        "pause/9223372036854775808",
        "senddiagnostics?description=x",
        "senddiagnostics?email",
        "clearlogout",
        "..%2Fwidget?action",
        "widget%2F?action",
        "widget%00?action",
        "shareextension?url=%FF",
        "shareextension?url=\xff",
        "login/%C0%AF/x",
        "shareextension?url=%4",
        "shareextension?url=%zz",
        "share extension?url=a",
        "widget?" + long_,
        "widget?" + many,
        "pause/" + std::string(1 << 20, '1'),
        "",
        "?",
        "/",
        "://",
    };
    // Only the start of the text is printed, as some entries are over a million characters long.
    for (const std::string& rest : nothing) EXPECT_FALSE(parse("kestovane://" + rest)) << rest.substr(0, 100);
    for (const char* url : {"KESTOVANE://widget?action", "http://widget?action", "widget?action",
                            "kestovane:widget?action", "//widget?action", ""})
        EXPECT_FALSE(parse(url)) << url;
    // Size alone is no reason to refuse: the url item is found behind 524288 others, and its
    // 1048576 characters come back whole.
    EXPECT_EQ(parse("kestovane://shareextension?" + many + "url=" + long_), IncomingURL{Share{long_}});
}

TEST(IncomingURLTest, WritesWhatItReads) {
    const struct {
        IncomingURL url;
        const char* text;
        // False where the written text leaves out what the parser needs, as with the credentials
        // of Login and the number in Pause, or where none of the eight parsers takes the form.
        bool readsBack;
    } cases[] = {
        {{widget(Widget::ActionKind::connect)}, "widget?action&connect", true},
        {{widget(Widget::ActionKind::connectAndMoveToBackground, id)},
         "widget?action&connectAndMoveToBackground=E621E1F8-C36C-495A-93FC-0C247A3E6E5F",
         true},
        {{Widget{Widget::Error::unauthorized}}, "widget?error=unauthorized", true},
        {{home(Home::ActionKind::reconnectAndMoveToBackground)}, "homewidget?action&reconnect", true},
        {{Home{Home::PresentSearch()}}, "homewidget?presentSearch", true},
        {{Share{"a b&c=d+é%"}}, "shareextension?url=a%20b%26c%3Dd%2B%C3%A9%25", true},
        {{Safari()}, "safariextension/sitequeued", true},
        {{Finder()}, "findersync?scan", true},
        {{Login{"user", "secret"}}, "login", false},
        {{Pause{300}}, "pause", false},
        {{AppLink(AppLink::features)}, "app", false},
        {{WebLink::webAlert}, "app", false},
        {{IncomingURL::AutomationDefaultToIkeV2()}, "enableikev2", false},
    };
    for (const auto& [url, text, readsBack] : cases) {
        EXPECT_EQ(url.url(), std::string("kestovane://") + text);
        EXPECT_EQ(parse(url.url()), readsBack ? std::optional(url) : std::nullopt) << text;
    }
}

TEST(AppLinkTest, GoesByTheWholePath) {
    // The path has to match as a whole after decoding, so %2D works as a hyphen, while a trailing
    // slash, another case or an extra segment fails. Scheme and host make no difference. The
    // login-code path also needs a code that decodes, but /login ignores one.
    const struct {
        const char* url;
        std::optional<AppLink> expected;
    } cases[] = {
        {"https://www.example/features-ul?x=1#top", AppLink::features},
        {"kestovane://widget/features-ul", AppLink::features},
        {"/features%2Dul", AppLink::features},
        {"https://www.example/login-code?login-code=a%20b", AppLink(AppLink::loginCode, "a b")},
        {"https://www.example/login?login-code=a", AppLink::login},
        {"/lt/antivirus", AppLink::webAntivirus},
        {"/features-ul/", {}},
        {"/Features-ul", {}},
        {"/features-ul/extra", {}},
        {"/a/../features-ul", {}},
        {"", {}},
        {"/login-code", {}},
        {"/login-code?login-code", {}},
        {"/login-code?login-code=%FF", {}},
        {"/lt", {}},
    };
    for (const auto& [url, expected] : cases) EXPECT_EQ(AppLink::parse(url), expected) << url;

    for (auto destination : coding::allCases<AppLink::Destination>()) {
        for (bool isDirect : {false, true}) {
            kDIRECT = isDirect;
            // Relies on the order of the enum: the antivirus destinations have to stay together
            // between these two.
            bool isAntivirus = destination >= AppLink::antivirus && destination <= AppLink::AVExternalStorage;
            // A loginCode link made without a code cannot be read back, and antivirus links are
            // read only when kDIRECT is true.
            bool isKnown = destination != AppLink::loginCode && (isDirect || !isAntivirus);
            const std::string url = AppLink(destination).url();
            EXPECT_EQ(AppLink::parse(url), isKnown ? std::optional(AppLink(destination)) : std::nullopt) << url;
            EXPECT_EQ(webLink(url).has_value(), url.starts_with("/lt/"));
        }
    }
}
