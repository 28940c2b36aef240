#pragma once
// What the application's widgets, extensions and test harness ask of it, as URLs: "kestovane://widget?action&connect".
//
// Each type reads the URLs of its own host, and gives nothing for any other URL, or for one that asks for nothing that
// it knows. Any program can send such a URL: whoever acts on one asks the user before a login or a pause.

#include "KRModels/app/AppLink.h"
#include "platform/Uuid.h"
#include "platform/http/Url.h"

#include <variant>

namespace kestovane {

struct IncomingURL {
    static constexpr const char* scheme = "kestovane";
    using QueryItems = std::vector<platform::http::QueryItem>;

    /// What a widget's button does.
    template <class Kind>
    struct WidgetAction {
        Kind kind{};
        std::optional<platform::Uuid> id = {}; // only with `connectAndMoveToBackground`, and not always
        bool operator==(const WidgetAction&) const = default;
    };

    struct WidgetParameters {
        static constexpr const char* host = "widget";
        CODING_NESTED_ENUM_NAMES(Error, unauthorized)
        // Raw values are the names in the query, in the order in which they are looked for.
        CODING_NESTED_ENUM_NAMES(ActionKind, connectAndMoveToBackground, connect)
        using Action = WidgetAction<ActionKind>;

        std::variant<Error, Action> value;
        bool operator==(const WidgetParameters&) const = default;
        static std::optional<WidgetParameters> parse(std::string_view url);
    };

    struct HomeWidgetParameters {
        static constexpr const char* host = "homewidget";
        CODING_NESTED_ENUM_NAMES(Error, unauthorized)
        CODING_NESTED_ENUM(ActionKind, std::string_view, (connectAndMoveToBackground, "connectAndMoveToBackground"),
                           (reconnectAndMoveToBackground, "reconnect"), (pause, "pause"), (connect, "connect"),
                           (disconnect, "disconnect"))
        using Action = WidgetAction<ActionKind>;
        struct PresentSearch {
            bool operator==(const PresentSearch&) const = default;
        };

        std::variant<Error, Action, PresentSearch> value;
        bool operator==(const HomeWidgetParameters&) const = default;
        static std::optional<HomeWidgetParameters> parse(std::string_view url);
        static std::optional<HomeWidgetParameters> parse(const QueryItems&);
    };

    struct ShareExtensionParameters {
        static constexpr const char* host = "shareextension";
        std::string url; // what the user shared: any text
        bool operator==(const ShareExtensionParameters&) const = default;
        static std::optional<ShareExtensionParameters> parse(std::string_view url);
    };

    /// The Safari extension has queued a site.
    struct SafariExtensionLink {
        static constexpr const char* host = "safariextension";
        bool operator==(const SafariExtensionLink&) const = default;
        static std::optional<SafariExtensionLink> parse(std::string_view url);
    };

    /// The Finder extension asks for a scan.
    struct FinderSyncParameters {
        static constexpr const char* host = "findersync";
        bool operator==(const FinderSyncParameters&) const = default;
        static std::optional<FinderSyncParameters> parse(std::string_view url);
    };

    // MARK: commands of the test harness, for test builds

    struct AutomationTestLoginCredentials {
        static constexpr const char* host = "login";
        std::string username;
        std::string password;
        bool operator==(const AutomationTestLoginCredentials&) const = default;
        static std::optional<AutomationTestLoginCredentials> parse(std::string_view url);
    };

    struct AutomationPauseCredentials {
        static constexpr const char* host = "pause";
        std::int64_t pauseDuration = 0; // seconds; any number
        bool operator==(const AutomationPauseCredentials&) const = default;
        static std::optional<AutomationPauseCredentials> parse(std::string_view url);
    };

    struct AutomationSendDiagnosticsParameters {
        static constexpr const char* host = "senddiagnostics";
        std::string email;
        std::optional<std::string> description;
        bool operator==(const AutomationSendDiagnosticsParameters&) const = default;
        static std::optional<AutomationSendDiagnosticsParameters> parse(std::string_view url);
    };

    // The host alone is the command.
    struct AutomationClearLogoutLink {
        static constexpr const char* host = "clearlogout";
        bool operator==(const AutomationClearLogoutLink&) const = default;
    };
    struct AutomationDefaultToIkeV2 {
        static constexpr const char* host = "enableikev2";
        bool operator==(const AutomationDefaultToIkeV2&) const = default;
    };
    struct AutomationResetVPNProfiles {
        static constexpr const char* host = "resetvpnprofiles";
        bool operator==(const AutomationResetVPNProfiles&) const = default;
    };

    std::variant<WidgetParameters, HomeWidgetParameters, ShareExtensionParameters, AppLink, WebLink,
                 AutomationTestLoginCredentials, AutomationPauseCredentials, AutomationSendDiagnosticsParameters,
                 SafariExtensionLink, FinderSyncParameters, AutomationClearLogoutLink, AutomationDefaultToIkeV2,
                 AutomationResetVPNProfiles>
        value;
    bool operator==(const IncomingURL&) const = default;

    /// Those of widgets and extensions read back as they were. All others hold the host alone: no user name or
    /// password, say, ever stands in a URL that is written here.
    std::string url() const;
};

} // namespace kestovane
