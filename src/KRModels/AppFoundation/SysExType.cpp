/*
 * Maps each system extension to its bundle identifier and back, and each permission type to its
 * extension and the texts of its screen. The screen data stands in one table, `screens`, from
 * which `screen` picks the row that the public functions read. Descriptions, approve button and
 * video depend on the major version of the running system, asked for anew at each call, in three
 * steps: 15 and later, 13 and 14, and everything earlier.
 */
#include "KRModels/AppFoundation/SysExType.h"

#include "KRModels/AppFoundation/Constants.h"
#include "Localizations/Antivirus.h"
#include "Localizations/Connection.h"
#include "Localizations/Tarnwell.h"
#include "Localizations/WebContentBlocker.h"
#include "platform/Machine.h"

namespace kestovane {

std::string bundleIdentifier(SysExType type) {
    switch (type) {
    case SysExType::wireGuard: return Constants::VPN::bundleIdentifier(Constants::VPN::Manager::wireGuard);
    case SysExType::antivirus: return Constants::Antivirus::bundleIdentifier();
    case SysExType::transparentProxy: return Constants::TransparentProxy::bundleIdentifier();
    case SysExType::dnsProxy: return Constants::DNSProxy::bundleIdentifier();
    case SysExType::tellun: return Constants::VPN::bundleIdentifier(Constants::VPN::Manager::tellun);
    }
    // Reached only by a value outside the enumeration, as the cases above name every member.
    return "";
}

std::optional<SysExType> sysExType(const std::string& identifier) {
    // Goes through `bundleIdentifier` for each listed type, so both directions agree. A new
    // extension is found here only once it stands in `allSysExTypes`.
    for (SysExType type : allSysExTypes)
        if (bundleIdentifier(type) == identifier) return type;
    return std::nullopt;
}

namespace {

using Text = std::string (*)();

/// What stands on a screen, for the versions that the system's settings have changed with.
struct BySystem {
    // Functions rather than strings, so that a text is fetched when a screen asks for it and not
    // when the table is set up.
    Text sequoia, ventura, earlier;
    std::string text() const {
        int version = platform::SystemVersion::current().major;
        return (version >= 15 ? sequoia : version >= 13 ? ventura : earlier)();
    }
};

// Rows are found by position, so they must keep the order of `SysExPermissionType`: wireGuard,
// tellun, tarnwell, antivirus, webContentBlocker. A row moved or left out would give a type the
// texts of another.
const struct {
    SysExType extension;
    // `learnButtonTitle` may be null, for a screen without that button, and is tested before the
    // call; `title` is called untested and must be set.
    Text title, learnButtonTitle;
    BySystem description;
    const char* sequoiaVideo;
} screens[] = {
    {SysExType::wireGuard,
     L10n::Connection::wireguardSetupPermissionTitle,
     L10n::Connection::wireguardSetupLearnAboutWireguardButton,
     {L10n::Connection::wireguardSequoiaSetupPermissionDescription,
      L10n::Connection::wireguardVenturaSetupPermissionDescription,
      L10n::Connection::wireguardSetupPermissionDescription},
     "sequoiaWireguardSysExSetupVideo"},
    {SysExType::tellun,
     L10n::Connection::tellunSetupPermissionTitle,
     L10n::Connection::tellunSetupLearnAboutTellunButton,
     {L10n::Connection::tellunSequoiaSetupPermissionDescription,
      L10n::Connection::tellunVenturaSetupPermissionDescription, L10n::Connection::tellunSetupPermissionDescription},
     "sequoiaWireguardSysExSetupVideo"},
    {SysExType::transparentProxy,
     L10n::Tarnwell::tarnwellSetupPermissionTitle,
     nullptr,
     {L10n::Tarnwell::tarnwellSequoiaSetupPermissionDescription,
      L10n::Tarnwell::tarnwellVenturaSetupPermissionDescription, L10n::Tarnwell::tarnwellSetupPermissionDescription},
     "sequoiaTarnwellSysExSetupVideo"},
    {SysExType::antivirus,
     L10n::Antivirus::sysexPermissionTitle,
     L10n::Antivirus::avPermissionsScreensLearnButtonTitle,
     {L10n::Antivirus::sysexSequoiaPermissionDescription, L10n::Antivirus::sysexVenturaPermissionDescription,
      L10n::Antivirus::sysexPermissionDescription},
     "sequoiaAntivirusSysExSetupVideo"},
    {SysExType::dnsProxy,
     L10n::WebContentBlocker::wcbSetupPermissionTitle,
     nullptr,
     {L10n::WebContentBlocker::wcbSequoiaSetupPermissionDescription,
      L10n::WebContentBlocker::wcbVenturaSetupPermissionDescription,
      L10n::WebContentBlocker::wcbSetupPermissionDescription},
     "sequoiaWebContentBlockerSysExSetupVideo"},
};

// The type's number is the index and is not checked against the table, so a new type needs its row
// at the same time.
const auto& screen(SysExPermissionType type) { return screens[static_cast<int>(type)]; }

} // namespace

SysExType sysExType(SysExPermissionType type) { return screen(type).extension; }
std::string title(SysExPermissionType type) { return screen(type).title(); }
std::optional<std::string> learnButtonTitle(SysExPermissionType type) {
    Text title = screen(type).learnButtonTitle;
    return title ? std::optional(title()) : std::nullopt;
}
std::string description(SysExPermissionType type) { return screen(type).description.text(); }

std::string approveButtonTitle(SysExPermissionType) {
    // The same wording serves every extension, hence the unnamed parameter.
    return BySystem{L10n::Antivirus::sysexSequoiaButton, L10n::Antivirus::sysexVenturaButton,
                    L10n::Antivirus::sysexButton}
        .text();
}

std::string video(SysExPermissionType type) {
    int version = platform::SystemVersion::current().major;
    // Only from version 15 on does the row decide; on 13 or 14 each type gets
    // "venturaSysExSetupVideo".
    return version >= 15 ? screen(type).sequoiaVideo : version >= 13 ? "venturaSysExSetupVideo" : "sysExSetupVideo";
}

} // namespace kestovane
