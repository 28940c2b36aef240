/*
 * Reads and writes the URLs by which widgets, extensions and the test harness ask something of the
 * application. Each `parse` first lets `partsFor` check scheme and host, then looks in the query
 * or the path for what its own type needs, and gives nothing when that is missing. In the other
 * direction `url` puts scheme and host together with what the matching `rest` overload adds. What
 * `query` and `rest` write has to stay in step with what the `parse` methods look for.
 */
#include "KRModels/app/IncomingURL.h"

#include "KRModels/app/UrlParts.h"
#include "platform/Number.h"

#include <algorithm>

namespace kestovane {

using QueryItems = IncomingURL::QueryItems;
using platform::http::QueryItem;
using platform::Uuid;

// MARK: reading

namespace {

/// The URL, when it is one of `Parameters`.
template <class Parameters>
std::optional<UrlParts> partsFor(std::string_view url) {
    auto parts = UrlParts::parse(url);
    bool isOwn = parts && parts->scheme == IncomingURL::scheme && parts->host == Parameters::host;
    return isOwn ? std::move(parts) : std::nullopt;
}

template <class Parameters>
std::optional<Parameters> error(const QueryItems& items) {
    const QueryItem* item = firstNamed("error", items);
    // A missing value and an unknown error text both end as nothing, so the callers go on to look
    // for an action.
    auto error = item && item->value ? coding::fromRaw<typename Parameters::Error>(*item->value) : std::nullopt;
    return error ? std::optional(Parameters{*error}) : std::nullopt;
}

/// The first kind that the query names. Without one the button connects, to the given location or to any.
template <class Parameters>
std::optional<Parameters> action(const QueryItems& items) {
    using Kind = typename Parameters::ActionKind;
    // Only the presence of "action" counts; its value is not looked at.
    if (!firstNamed("action", items)) return std::nullopt;
    typename Parameters::Action action{Kind::connectAndMoveToBackground};
    // A location that is given but is no UUID refuses the whole action, rather than connecting to
    // some other place than the one asked for.
    if (const QueryItem* item = firstNamed(coding::rawValue(action.kind), items); item && item->value) {
        action.id = Uuid::parse(*item->value);
        return action.id ? std::optional(Parameters{action}) : std::nullopt;
    }
    // Goes by the order of the enum, not of the query: for the home widget,
    // "action&disconnect&pause" gives `pause`. "action" alone finds no kind here and keeps the
    // default one, without a location.
    for (Kind kind : coding::allCases<Kind>())
        if (kind != action.kind && firstNamed(coding::rawValue(kind), items))
            return Parameters{typename Parameters::Action{kind}};
    return Parameters{action};
}

} // namespace

std::optional<IncomingURL::WidgetParameters> IncomingURL::WidgetParameters::parse(std::string_view url) {
    const auto parts = partsFor<WidgetParameters>(url);
    if (!parts) return std::nullopt;
    auto reported = error<WidgetParameters>(parts->queryItems);
    return reported ? reported : action<WidgetParameters>(parts->queryItems);
}

std::optional<IncomingURL::HomeWidgetParameters> IncomingURL::HomeWidgetParameters::parse(std::string_view url) {
    const auto parts = partsFor<HomeWidgetParameters>(url);
    return parts ? parse(parts->queryItems) : std::nullopt;
}

std::optional<IncomingURL::HomeWidgetParameters> IncomingURL::HomeWidgetParameters::parse(const QueryItems& items) {
    // The order decides when a query names several things: an error wins over an action, and an
    // action over the search. "action&presentSearch" therefore connects.
    if (auto reported = error<HomeWidgetParameters>(items)) return reported;
    if (auto asked = action<HomeWidgetParameters>(items)) return asked;
    return firstNamed("presentSearch", items) ? std::optional(HomeWidgetParameters{PresentSearch()}) : std::nullopt;
}

std::optional<IncomingURL::ShareExtensionParameters>
IncomingURL::ShareExtensionParameters::parse(std::string_view text) {
    const auto parts = partsFor<ShareExtensionParameters>(text);
    const QueryItem* url = parts ? firstNamed("url", parts->queryItems) : nullptr;
    return url && url->value ? std::optional(ShareExtensionParameters{*url->value}) : std::nullopt;
}

std::optional<IncomingURL::SafariExtensionLink> IncomingURL::SafariExtensionLink::parse(std::string_view url) {
    const auto parts = partsFor<SafariExtensionLink>(url);
    // The component may stand anywhere in the path.
    bool isQueued = parts && std::ranges::count(parts->pathComponents, "sitequeued") > 0;
    return isQueued ? std::optional(SafariExtensionLink()) : std::nullopt;
}

std::optional<IncomingURL::FinderSyncParameters> IncomingURL::FinderSyncParameters::parse(std::string_view url) {
    const auto parts = partsFor<FinderSyncParameters>(url);
    // Compares the whole item, which here has a name and no value, where the other readers go by
    // the name alone.
    bool isScan = parts && std::ranges::count(parts->queryItems, QueryItem{"scan"}) > 0;
    return isScan ? std::optional(FinderSyncParameters()) : std::nullopt;
}

std::optional<IncomingURL::AutomationTestLoginCredentials>
IncomingURL::AutomationTestLoginCredentials::parse(std::string_view url) {
    const auto parts = partsFor<AutomationTestLoginCredentials>(url);
    if (!parts || parts->pathComponents.size() != 3 || parts->pathComponents[0] != "/") return std::nullopt;
    return AutomationTestLoginCredentials{parts->pathComponents[1], parts->pathComponents[2]};
}

std::optional<IncomingURL::AutomationPauseCredentials>
IncomingURL::AutomationPauseCredentials::parse(std::string_view url) {
    const auto parts = partsFor<AutomationPauseCredentials>(url);
    // `back` below needs at least one component. Just the last one is read, so "/x/300" pauses for
    // 300 seconds as "/300" does.
    if (!parts || parts->pathComponents.empty()) return std::nullopt;
    auto seconds = platform::signedNumberIn<std::int64_t>(parts->pathComponents.back());
    return seconds ? std::optional(AutomationPauseCredentials{*seconds}) : std::nullopt;
}

std::optional<IncomingURL::AutomationSendDiagnosticsParameters>
IncomingURL::AutomationSendDiagnosticsParameters::parse(std::string_view url) {
    const auto parts = partsFor<AutomationSendDiagnosticsParameters>(url);
    const QueryItem* email = parts ? firstNamed("email", parts->queryItems) : nullptr;
    if (!email || !email->value) return std::nullopt;
    const QueryItem* description = firstNamed("description", parts->queryItems);
    // The address is required, the description is not: without the item, or with an item that has
    // no value, it stays empty and the request still counts.
    return AutomationSendDiagnosticsParameters{*email->value, description ? description->value : std::nullopt};
}

// MARK: writing

namespace {

// What follows the host.

template <class Kind>
QueryItems query(const IncomingURL::WidgetAction<Kind>& action) {
    // The bare "action" comes along because `action` reads nothing without it. The kind is the
    // name of the second item and the location its value, as in "?action&connect" for a kind
    // without one.
    return {{"action"},
            {std::string(coding::rawValue(action.kind)), action.id ? std::optional(action.id->text()) : std::nullopt}};
}
template <coding::ListedEnum Error>
QueryItems query(Error error) {
    return {{"error", std::string(coding::rawValue(error))}};
}
QueryItems query(IncomingURL::HomeWidgetParameters::PresentSearch) { return {{"presentSearch"}}; }

std::string text(const QueryItems& items) { return "?" + platform::http::queryText(items); }

// Taken by each type that has no overload of its own below, since a plain function wins over a
// template. A type newly added to the variant lands here too and is written as its host alone,
// until it gets an overload.
std::string rest(const auto&) { return ""; }
std::string rest(const IncomingURL::WidgetParameters& widget) {
    return std::visit([](const auto& value) { return text(query(value)); }, widget.value);
}
std::string rest(const IncomingURL::HomeWidgetParameters& widget) {
    return std::visit([](const auto& value) { return text(query(value)); }, widget.value);
}
std::string rest(const IncomingURL::ShareExtensionParameters& shared) { return text({{"url", shared.url}}); }
std::string rest(const IncomingURL::SafariExtensionLink&) { return "/sitequeued"; }
std::string rest(const IncomingURL::FinderSyncParameters&) { return text({{"scan"}}); }

template <class Parameters>
const char* hostOf(const Parameters&) {
    return Parameters::host;
}
// `WebLink` is an enum and has no `host` member for the template above to use, so it borrows that
// of `AppLink`.
const char* hostOf(WebLink) { return AppLink::host; }

} // namespace

std::string IncomingURL::url() const {
    return std::visit([](const auto& value) { return std::string(scheme) + "://" + hostOf(value) + rest(value); },
                      value);
}

} // namespace kestovane
