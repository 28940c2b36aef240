#pragma once
// Which secrets the product's programs share, and where each of them stands in the keychain.

#include "KRSecurity/KeychainHandle.h"

namespace kestovane {

struct AccessGroups {
    /// The group that the application and its extensions read each other's items in.
    static const std::string& applicationGroup();
};

/// The application's identifier followed by a suffix: the services' names.
struct Service {
    std::string name;

    static Service customLocation(const std::string& name) { return of(".custom." + name); }
    static Service tokens() { return of(".tokens"); }
    static Service tokensKey() { return of(".tokensKey"); }
    static Service vpnCrediantials() { return of(".vpnservice.credentials"); }
    static Service profileCredentials(const std::string& purpose) { return of(".profile." + purpose); }
    static Service dedicatedIpCredentials() { return of(".dedicatedIp.credentials"); }
    static Service manualConnectionInfo() { return of(".manualConnection"); }
    static Service userCredentials() { return of(".credentials"); }
    static Service wgClientKey() { return of(".vpnservice.wgkey"); }
    static Service dedicatedIpWgClientKey() { return of(".vpnservice.dedicatedIp.wgKey"); }
    static Service orvIDPhoneToken() { return of(".orvID.phoneToken"); }

private:
    static Service of(const std::string& suffix);
};

/// One kind of secret: its service and account.
struct KeychainItem {
    std::string service;
    std::string key; // the account
    bool isShared = true; // in the application group

    using Text = std::string;
    static KeychainItem tokens(const std::optional<Text>& serviceName = {}) {
        return {serviceName.value_or(Service::tokens().name), "Tokens"};
    }
    static KeychainItem tokensKey(const std::optional<Text>& serviceName = {}) {
        return {serviceName.value_or(Service::tokensKey().name), "TokensKey"};
    }
    static KeychainItem vpnCrediantials(Text key) { return {Service::vpnCrediantials().name, std::move(key)}; }
    /// Of a profile that the command line connects with: the application's accounts are not its business.
    static KeychainItem profileCredentials(const Text& purpose, Text key) {
        return {Service::profileCredentials(purpose).name, std::move(key)};
    }
    static KeychainItem manualConnectionInfo(Text key) {
        return {Service::manualConnectionInfo().name, std::move(key), false};
    }
    static KeychainItem userCredentials(Text key) { return {Service::userCredentials().name, std::move(key)}; }
    static KeychainItem customLocation(const Text& name) { return {Service::customLocation(name).name, "config"}; }
    static KeychainItem wgClientKey() { return {Service::wgClientKey().name, "wgClientKey"}; }
    static KeychainItem dedicatedIpWgClientKey() {
        return {Service::dedicatedIpWgClientKey().name, "dedicatedIpWgClientKey"};
    }
    static KeychainItem orvIDPhoneToken() { return {Service::orvIDPhoneToken().name, "orvIDPhoneToken"}; }
};

} // namespace kestovane
