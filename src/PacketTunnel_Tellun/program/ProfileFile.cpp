/*
 * Reads a JSON profile written by a person, checks it, and makes of it the profile that the
 * tunnel's host works with. read() loads the file and has checkProfile() compare its objects with
 * tables of keys, in which each key has a Kind: a test, and the words for what it expects. A
 * ProfileFile comes into being just after that check, so isOnDemand() and install() read keys and
 * convert values without testing them again. install() puts the passwords into the keychain and
 * passes on references in their place.
 */
#include "PacketTunnel_Tellun/program/ProfileFile.h"

#include "KRModels/api/KRClusterType.h"
#include "KRModels/connection/ControlTransportPreference.h"
#include "KRModels/connection/KRVPNProviderConfiguration.h"
#include "KRModels/connection/VpnSettingsKey.h"
#include "KRSecurity/KeychainManager.h"
#include "engine/api/engine.h"
#include "platform/Dial.h"

#include <algorithm>
#include <fmt/format.h>
#include <fstream>
#include <sstream>
#include <strings.h>
#include <sys/stat.h>

namespace kestovane {

using coding::Json;
using platform::fail;
using platform::Property;
using platform::PropertyMap;
using platform::Result;

namespace {

using Check = bool (*)(const Json&);

// `expected` completes a report's "expected …". It is a bare pointer, so its text has to outlive
// the table: a literal, or a static string as in providerKeys().
struct Kind {
    const char* expected; // for people
    Check isGood;
};

template <class E>
bool isCase(const Json& value) {
    // The type is tested first, since get_ref() needs a value that is a string.
    return value.is_string() && coding::fromRaw<E>(value.get_ref<const std::string&>());
}

// Gives a text such as: one of "a" "b".
template <class E>
std::string caseList() {
    std::string list = "one of";
    for (E value : coding::allCases<E>()) list += fmt::format(" \"{}\"", coding::rawValue(value));
    return list;
}

// Accepts whole numbers that fit into 32 bits. 4294967297 shrinks to 1 when read as 32 bits,
// differs from its 64-bit reading and is refused. So is 10.0, which the parser takes for a
// floating-point number.
bool isNumber(const Json& value) {
    return value.is_number_integer() && value.get<std::int64_t>() == value.get<std::int32_t>();
}

const Kind text{"a text", [](const Json& v) { return v.is_string(); }};
const Kind filledText{"a text that isn't empty", [](const Json& v) { return v.is_string() && v != ""; }};
const Kind address{"an IPv4 address", [](const Json& v) {
                       return v.is_string() && platform::parseIPv4(v.get_ref<const std::string&>()).has_value();
                   }};
const Kind host{"a host name",
                [](const Json& v) { return v.is_string() && platform::isHostName(v.get_ref<const std::string&>()); }};
// An empty text passes here, unlike with `host`.
const Kind hostOrNone{"a host name", [](const Json& v) { return v == "" || host.isGood(v); }};
const Kind truth{"true or false", [](const Json& v) { return v.is_boolean(); }};
const Kind number{"a whole number", isNumber};
const Kind seconds{"a whole number of seconds", [](const Json& v) { return isNumber(v) && v >= 0; }};
const Kind positive{"a whole number above 0", [](const Json& v) { return isNumber(v) && v > 0; }};
// The text spells out the upper bound, so it has to change together with EngineMostWorkers.
const Kind workers{"a whole number from 1 to 64",
                   [](const Json& v) { return isNumber(v) && v > 0 && v <= EngineMostWorkers; }};
// Not held to 32 bits as `number` is, so that a mask can use higher bits.
const Kind mask{"a whole number", [](const Json& v) { return v.is_number_integer(); }};
const Kind port{"a port number", [](const Json& v) { return isNumber(v) && v > 0 && v < 65536; }};
const Kind object{"an object", [](const Json& v) { return v.is_object(); }};

/// Nothing but what is understood stands there: any other text would count as "0,0".
bool isOptions(const Json& value) {
    if (!value.is_string()) return false;
    const auto& text = value.get_ref<const std::string&>();
    const std::string understood = KRVPNProviderConfiguration::Options::parse(text).rawValue();
    // Parses the text and compares what was understood with what was written. "yes" is understood
    // as "0,0", which is neither "yes" nor "yes,0", so it is refused. The second comparison lets
    // the last number be left out: "1" passes if it is understood as "1,0".
    return ::strcasecmp(understood.c_str(), text.c_str()) == 0 || understood == text + ",0";
}
const Kind connectOptions{"two numbers, such as \"1,0\" for a VPN that comes back by itself", isOptions};

struct Key {
    const char* name;
    Kind kind;
    bool isRequired = false;
    // Keeps the value out of the report when it is of the wrong kind.
    bool isSecret = false;
};
using Keys = std::vector<Key>;

// The blocker's account is secret as a whole: if someone puts a bare text there instead of an
// object, that text may be the password.
const Keys& profileKeys() {
    static const Keys keys = {{"username", filledText, true},
                              {"password", filledText, true, true},
                              {"providerConfiguration", object, true},
                              {"webContentBlockerAccount", object, false, true},
                              {"startOptions", object}};
    return keys;
}
// Copies `filledText` while the program starts, so it must stay below it in this file.
const Keys accountKeys = {{"username", filledText, true}, {"password", filledText, true, true}};

const Keys& providerKeys() {
    using namespace VpnSettingsKey;
    // Static, and built before the table, because the table keeps pointers into these strings.
    static const std::string types = caseList<KRClusterType>(), transports = caseList<ControlTransportPreference>();
    // `port` by itself means the Kind of that name here, which is why the key is written with its
    // namespace.
    static const Keys keys = {
        {serverHostname, host, true},
        {serverTimeout, positive, true},
        {workerCount, workers, true},
        {serverIP, address},
        {serverType, {types.c_str(), isCase<KRClusterType>}},
        {options, connectOptions},
        {selfhealingAPIAddress, address},
        {selfhealingAPIHostname, hostOrNone},
        {selfhealingAPIPort, port},
        {selfhealingTimeout, positive},
        {selfhealingCheckInterval, seconds},
        {tunMTU, positive},
        {tellunControlTransport, {transports.c_str(), isCase<ControlTransportPreference>}},
        // The application's own, without a meaning for the tunnel.
        {vpnProtocol, text},
        {transportLayer, text},
        {VpnSettingsKey::port, number},
        {isPortObfuscated, truth},
        {serverAddress, text},
        {remoteIdentifier, text},
        {isCustomConfig, truth},
        {isRestricted, truth},
        {mtu, number},
    };
    return keys;
}

const Keys startKeys = {{VpnSettingsKey::isWebContentBlockerEnabled, truth},
                        {VpnSettingsKey::webContentBlockerInitialCategories, mask},
                        {VpnSettingsKey::webContentBlockerFilterApiAddress, address},
                        {"activationAttemptId", text}};

/// `place` stands before the key in the report: "providerConfiguration.".
Result<> check(const Json& values, const Keys& keys, const std::string& place) {
    // The given keys are checked first and the missing ones after, and the first mistake ends it.
    // A key that isn't in the table is a mistake too, or a misspelt optional one would go
    // unnoticed.
    for (const auto& [name, value] : values.items()) {
        auto key = std::find_if(keys.begin(), keys.end(), [&](const Key& key) { return key.name == name; });
        if (key == keys.end()) {
            std::string known;
            for (const Key& key : keys) known += known.empty() ? key.name : std::string(", ") + key.name;
            return fail(fmt::format("{}{}: there is no such key; expected one of: {}", place, name, known));
        }
        if (!key->kind.isGood(value))
            return fail(fmt::format("{}{}: {}; expected {}", place, name,
                                    key->isSecret ? "its value is of another kind" : coding::textOf(value),
                                    key->kind.expected));
    }
    for (const Key& key : keys)
        if (key.isRequired && !values.contains(key.name))
            return fail(fmt::format("{}{}: missing; expected {}", place, key.name, key.kind.expected));
    return {};
}

// For flat objects alone: what is neither boolean nor number is read as a string, which an object
// or a list can't be. The tables for "providerConfiguration" and "startOptions" admit no such
// values.
PropertyMap propertiesOf(const Json& values) {
    PropertyMap map;
    for (const auto& [name, value] : values.items()) {
        if (value.is_boolean())
            map.emplace(name, value.get<bool>());
        else if (value.is_number())
            map.emplace(name, value.get<std::int64_t>());
        else
            map.emplace(name, value.get<std::string>());
    }
    return map;
}

/// What is kept already isn't written again: the VPN also connects when the disk is full by now.
Result<platform::Bytes> store(const Json& account, const std::string& purpose) {
    // `account` is any object with a "username" and a "password". The purpose goes into the item
    // along with the name, as the same name may serve for the VPN and for the content blocker.
    const auto item = KeychainItem::profileCredentials(purpose, account["username"]);
    const auto keychain = KeychainManager().createKeychain(item);
    const std::string password = account["password"];
    // If the item can't be read or holds another password, this falls through to set(), so a
    // password changed in the file replaces the old one.
    if (auto kept = keychain.item(item.key); kept && platform::textOf(kept->value) == password)
        return kept->persistentReference;
    return keychain.set(item.key, password);
}

Result<Json> load(const std::filesystem::path& file) {
    std::ifstream stream(file);
    struct stat state{};
    if (!stream || ::stat(file.c_str(), &state) != 0) return fail(platform::lastPosixError("read"));
    // Any permission for the group or for others is enough to refuse: mode 640 leaves 040 under
    // this mask, mode 600 leaves nothing.
    if (state.st_mode & (S_IRWXG | S_IRWXO))
        return fail("it holds a password, and others may use the file. Make it yours alone: chmod 600 " +
                    file.string());
    std::ostringstream content;
    content << stream.rdbuf();
    return coding::parse(content.str());
}

// Goes from the outside in: the shape, then the keys of each object, then the rules between keys.
// The last step reads values with a fixed type and so needs the kinds checked before.
Result<> checkProfile(const Json& json) {
    if (!json.is_object()) return fail("expected an object with the keys username, password …");
    struct Part {
        const char* key;
        const Keys& keys;
    };
    if (auto good = check(json, profileKeys(), ""); !good) return good;
    // A part that is absent is skipped; if it was required, the check of the outer object has
    // reported it already.
    for (const auto& [key, keys] : {Part{"providerConfiguration", providerKeys()}, Part{"startOptions", startKeys},
                                    Part{"webContentBlockerAccount", accountKeys}})
        if (json.contains(key))
            if (auto good = check(json[key], keys, std::string(key) + "."); !good) return good;
    using namespace VpnSettingsKey;
    struct Set {
        const char* place;
        std::vector<const char*> keys; // some of them without the others would change nothing
    };
    for (const auto& [place, keys] :
         {Set{"providerConfiguration", {selfhealingAPIAddress, selfhealingAPIHostname, selfhealingAPIPort}},
          Set{"startOptions", {isWebContentBlockerEnabled, webContentBlockerInitialCategories}}}) {
        const Json values = json.value(place, Json::object());
        // None of the keys or all of them is fine. An address and a port without the host name
        // count 2 of 3 and are reported. An absent object counts as empty, hence 0.
        const auto given = std::ranges::count_if(keys, [&](const char* key) { return values.contains(key); });
        if (given != 0 && given != std::ssize(keys))
            return fail(fmt::format("{}: expected {} together", place, fmt::join(keys, " and ")));
    }
    // Blocking that is absent or false needs no account, and an account without blocking is
    // accepted.
    const Json start = json.value("startOptions", Json::object());
    if (start.value(isWebContentBlockerEnabled, false) && !json.contains("webContentBlockerAccount"))
        return fail("webContentBlockerAccount: missing; startOptions has web content blocked");
    return {};
}

} // namespace

Result<ProfileFile> ProfileFile::read(const std::filesystem::path& file) {
    auto json = load(file);
    if (!json) return fail(file.string(), json.error());
    if (auto good = checkProfile(*json); !good) return fail(file.string(), good.error());
    return ProfileFile(std::move(*json));
}

bool ProfileFile::isOnDemand() const {
    const auto configuration = KRVPNProviderConfiguration::from(propertiesOf(json_["providerConfiguration"]));
    return isOnDemandEnabled(configuration.options.connectOnDemandOption);
}

// Can be called again: while a password is unchanged, store() returns the reference that is
// already kept.
Result<platform::host::TunnelProfile> ProfileFile::install() const {
    const Json& provider = json_["providerConfiguration"];
    PropertyMap configuration = propertiesOf(provider);
    // The profile itself has "username" and "password" at its top level, so it serves as the
    // account here.
    auto password = store(json_, "vpn");
    if (!password) return fail("keep the password", password.error());
    if (json_.contains("webContentBlockerAccount")) {
        auto reference = store(json_["webContentBlockerAccount"], "webContentBlocker");
        if (!reference) return fail("keep the content blocker's password", reference.error());
        // emplace() wouldn't replace an existing entry, but there can't be one: providerKeys()
        // doesn't list this key, so a profile that sets it is refused.
        configuration.emplace(VpnSettingsKey::webContentBlockerCredentialsRef, *reference);
    }
    platform::host::TunnelProfile profile{.name = provider[VpnSettingsKey::serverHostname]};
    profile.protocol = {json_["username"].get<std::string>(), *password, std::move(configuration)};
    if (json_.contains("startOptions")) profile.startOptions = propertiesOf(json_["startOptions"]);
    return profile;
}

} // namespace kestovane
