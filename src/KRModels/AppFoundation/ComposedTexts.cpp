/*
 * Builds finished texts by passing names, button titles and other localized texts into the
 * table-made overloads of the same names. Most functions only gather the arguments; the
 * reconnection message also picks their order by language, and the covenant becomes three styled
 * runs whose list is indented by a measured width.
 */
#include "KRModels/AppFoundation/ComposedTexts.h"

#include "KRModels/AppFoundation/Locale.h"
#include "Localizations/Connection.h"
#include "Localizations/DataUsageCovenant.h"
#include "Localizations/Error.h"
#include "Localizations/Onboarding.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace kestovane::L10n {

std::string Connection::clusterFullTitle(const KRCluster& cluster) {
    return clusterFullTitle(cluster.location.country.localizedName, cluster.location.localizedName);
}

std::string Connection::multihopConnectionDescription(const KRCluster& cluster) {
    const std::string& entry = cluster.location.country.localizedName;
    return cluster.exitCluster
               ? multihopConnectionDescription(entry, cluster.exitCluster->location.country.localizedName)
               : entry;
}

// The calls below pass texts first, so they reach the table's overload and not this template,
// which accepts only a bool there.
std::string Error::vpnReconnectionNeededMessage(std::same_as<bool> auto isEnabled, std::string_view featureName) {
    const std::string state = isEnabled ? vpnReconnectionNeededEnableWord() : vpnReconnectionNeededDisableWord();
    const std::string language = Locale::currentPreferred(); // that of the texts
    // The hyphen keeps out other codes that merely begin with the same letters: "de-AT" counts,
    // "den" does not.
    const bool isGerman = language == "de" || language.starts_with("de-");
    // The German text takes the feature before the state, the others the state before the feature.
    // Both are texts, so the compiler would not notice a swap.
    return isGerman ? vpnReconnectionNeededMessage(featureName, state)
                    : vpnReconnectionNeededMessage(state, featureName);
}
// The template's body is visible only in this file, so callers elsewhere link against this
// instance. One is enough, as the constraint admits no type but bool.
template std::string Error::vpnReconnectionNeededMessage(bool, std::string_view);

std::string Onboarding::permissionsNeagentDescription() {
    return permissionsNeagentDescription(permissionsNeagentSystemPasswordText(),
                                         permissionsNeagentAlwaysAllowButtonTitle());
}

std::string Onboarding::permissionsVpnConfigurationDescription() {
    return permissionsVpnConfigurationDescription(permissionsVpnConfigurationAllowAddButtonTitle());
}

/// What stands before the first letter: a bullet and its space. Nothing when there is no letter.
static std::string bullet(const std::string& text) {
    // `begin` is where the current character starts and `end` where the next one does, so the cut
    // never splits a UTF-8 sequence. "• Keep" gives "• ", four bytes. Malformed bytes read as
    // U+FFFD, which is no letter, and are passed over.
    for (std::size_t begin = 0, end = 0; end < text.size(); begin = end) {
        UChar32 character;
        U8_NEXT_OR_FFFD(text.data(), end, text.size(), character);
        if (u_isalpha(character)) return text.substr(0, begin);
    }
    return "";
}

AttributedText DataUsageCovenant::dataUsageCovenantAttributedString(
    const std::string& font, const std::string& color, bool isUserAuthorized,
    const std::function<double(const std::string&, const TextAttributes&)>& width) {
    const std::string items =
        isUserAuthorized ? dataUsageCovenantTextPart2WhithoutEmail() : dataUsageCovenantTextPart2();
    const TextAttributes plain{font, color, {}}, spaced{font, color, {.paragraphSpacingBefore = 16}};
    TextAttributes list = spaced;
    // Wrapped lines start under the first letter, not under the bullet. One width, that of the
    // first bullet, serves the whole run, so the items should share the same bullet. Without a
    // bullet, `width` is not called.
    if (std::string prefix = bullet(items); !prefix.empty()) list.paragraph.headIndent = width(prefix, spaced);
    return {{{dataUsageCovenantTextPart1(), plain}, {items, list}, {dataUsageCovenantTextPart3(), spaced}}};
}

} // namespace kestovane::L10n
