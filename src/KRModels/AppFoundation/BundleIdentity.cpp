/*
 * Answers questions about the application's identity by searching bundle dictionaries in a fixed
 * order of preference, and loads certificates from bundle resources. The display name and the two
 * versions are kept in function statics, so later changes to a bundle go unseen until the process
 * restarts; appName() searches anew at each call.
 */
#include "KRModels/AppFoundation/BundleIdentity.h"

#include "BundleUtils/BundleUtils.h"

#include <fstream>
#include <openssl/x509.h>
#include <sstream>

namespace kestovane::BundleUtils {

using platform::Bundle;

namespace {

using Values = std::map<std::string, std::string>;

/// The first of the places that has the key.
std::string lookUp(const std::string& otherwise, std::initializer_list<std::pair<const Values&, const char*>> places) {
    for (const auto& [values, key] : places)
        if (auto found = values.find(key); found != values.end()) return found->second;
    return otherwise;
}

std::string version(const char* key) {
    // Whatever mainApp() returns lives until this full expression ends, so the references in the
    // list stay valid during the search.
    return lookUp("", {{mainApp().localizedInfo, key}, {Bundle::main().info, key}});
}

} // namespace

const std::string& mainAppDisplayName() {
    static const std::string name = [] {
        Bundle app = mainApp();
        // The key outranks the language: an unlocalized display name wins over a localized
        // CFBundleName.
        return lookUp("Kestovane", {{app.localizedInfo, "CFBundleDisplayName"},
                                    {app.info, "CFBundleDisplayName"},
                                    {app.localizedInfo, "CFBundleName"},
                                    {app.info, "CFBundleName"}});
    }();
    return name;
}
const std::string& mainAppVersion() {
    static const std::string text = version("CFBundleShortVersionString");
    return text;
}
const std::string& mainAppBuildVersion() {
    static const std::string text = version("CFBundleVersion");
    return text;
}

std::string appName() { return lookUp("Kestovane", {{mainApp().info, "CFBundleName"}}); }

std::shared_ptr<x509_st> certificate(const Bundle& bundle, const std::string& named) {
    std::ostringstream content;
    // A file that can't be opened leaves the text empty; parsing then yields null, which X509_free
    // accepts.
    content << std::ifstream(bundle.resources / (named + ".cer"), std::ios::binary).rdbuf();
    const std::string der = std::move(content).str();
    // d2i_X509 moves the pointer it is given, so it gets one of its own.
    auto* next = reinterpret_cast<const unsigned char*>(der.data());
    return {d2i_X509(nullptr, &next, static_cast<long>(der.size())), X509_free};
}

} // namespace kestovane::BundleUtils
