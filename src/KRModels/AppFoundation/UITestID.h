/*
 * Declares string constants from lists of words, each constant holding its own name as text.
 * Constant and text come from the same word and so cannot drift apart, but renaming a word also
 * changes the string that a control is looked up by.
 */
#pragma once
// What interface tests find the application's controls by. An identifier's text is its own name; to add one, add a
// word.

#include "coding/ForEach.h"

// Both macros are undefined again at the end, since macros ignore namespaces and would otherwise
// reach every file that includes this one.
#define IDENTIFIERS(...) CODING_FOR_EACH(IDENTIFIER, , __VA_ARGS__)
// `#name` makes the text, so `settings_killSwitch` holds "settings_killSwitch". `inline` lets all
// source files share one definition.
#define IDENTIFIER(context, name) inline constexpr const char* name = #name;

namespace kestovane::UITestID {

// The lists share one namespace, so a word may stand only once in all of them; a second one would
// not compile.
IDENTIFIERS(settingsTabs, settings_autoconnectSwitch, settings_killSwitch, settings_accountInfo, settings_newsletter,
            settings_oltremark)
IDENTIFIERS(settingsCell_account, settingsCell_changePassword, settingsCell_tvLogin, settingsCell_newsletter,
            settingsCell_language, settingsCell_appAppearances, settingsCell_appUpdate, settingsCell_connectionProtocol,
            settingsCell_feature, settingsCell_autoConnect, settingsCell_preferences, settingsCell_help,
            settingsCell_contactUs, settingsCell_sendDiagnostics, settingsCell_myTickets, settingsCell_privacyPolicy,
            settingsCell_termsOfService, settingsCell_referFriend, settingsCell_debugView, settingsCell_resetProfiles,
            settingsCell_pushNotifications)
IDENTIFIERS(accountScreen_accountEmail, accountScreen_logoutBtn, accountScreen_subscribeNewsletterToggle,
            accountScreen_referFriendBtn)
IDENTIFIERS(locations_clusterCell, locations_clusterCell_countryLbl, locations_clusterCell_transitLbl,
            locations_clusterCell_favouriteBtn, locations_clusterFilterTabs, locations_searchBar)
IDENTIFIERS(table_header_title, table_header_infoIcon)
IDENTIFIERS(mainScreen_connectBtn, mainScreen_connectBtnTypeLbl, mainScreen_connectionCardArrow,
            mainScreen_connectionStatusLbl, mainScreen_ipAdrressExtBtn, mainScreen_ipAdrressTitleLbl,
            mainScreen_ipAdrressLbl, mainScreen_killSwitchInfoBtn, mainScreen_killSwitchTextLbl,
            mainScreen_killSwitchToggle, mainScreen_connectedTimerLbl, mainScreen_redirectedTrafficBtn,
            mainScreen_connectionDescContView, mainScreen_connectionDescView, mainScreen_destinationFlagImg,
            mainScreen_transitFlagImg)

} // namespace kestovane::UITestID

#undef IDENTIFIER
#undef IDENTIFIERS
