/*
 * Derives the application's identifier from the running program's by cutting out helper suffixes,
 * then reads the build flavour from what is left to name the shared groups. Nothing is cached:
 * each call starts again from the main bundle.
 */
#include "BundleUtils/BundleUtils.h"

#include <string_view>

namespace kestovane::BundleUtils {

using platform::Bundle;

namespace {

constexpr std::string_view teamIdentifier = "KSTVN7E4NE";

/// What the application's helpers add to its identifier. Removed in this order.
constexpr std::string_view processSuffixes[] = {
    ".launchAgent",
    ".PacketTunnel-OpenVPN",
    ".PacketTunnel-WireGuard",
    ".PacketTunnel-Tellun",
    ".PacketTunnel-DNSProxy",
    ".TransparentProxy",
    ".KestovaneWidget",
    ".Antivirus",
    ".KestovaneFinderExtension",
};

} // namespace

std::string teamIdentifierPrefix() { return std::string(teamIdentifier) + "."; }

std::string mainAppBundleIdentifier() {
    std::string identifier = Bundle::main().identifier.value_or("");
    // Cuts every occurrence, also in the middle: "com.kestovane.vpn.Antivirus.dev" becomes
    // "com.kestovane.vpn.dev", so the flavour survives.
    for (std::string_view suffix : processSuffixes)
        for (std::size_t at = 0; (at = identifier.find(suffix, at)) != std::string::npos;)
            identifier.erase(at, suffix.size());
    return identifier;
}

// A bundle without an identifier is never the main application, even when the derived identifier
// is empty.
bool isMainApp(const Bundle& bundle) { return bundle.identifier && *bundle.identifier == mainAppBundleIdentifier(); }

Bundle mainApp() { return Bundle::main(); }

Bundle resources() {
    Bundle application = mainApp();
    application.path = application.resources;
    return application;
}

std::string applicationGroup() { return appendTargetSuffixTo("com.kestovane.vpn"); }

std::string tunnelGroup() { return appendTargetSuffixTo(teamIdentifierPrefix() + "com.kestovane.vpn.tunnel"); }

std::string appendTargetSuffixTo(const std::string& name) {
    std::string identifier = mainAppBundleIdentifier();
    // A flavour must end the identifier or be followed by a dot, so ".developer" does not count as
    // ".dev". The first match wins, and at most one suffix is added.
    for (std::string_view suffix : {".dev", ".direct"})
        if (identifier.ends_with(suffix) || identifier.contains(std::string(suffix) + "."))
            return name + std::string(suffix);
    return name;
}

Bundle framework(const std::string& name) { return {"com.kestovane.fmwk." + name, {}, {}, {{"CFBundleName", name}}}; }

} // namespace kestovane::BundleUtils
