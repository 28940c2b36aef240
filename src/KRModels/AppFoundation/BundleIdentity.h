#pragma once
// What the application calls itself, in every process of the product, and the certificates that its bundles carry.

#include "platform/Bundle.h"

#include <memory>

struct x509_st;

namespace kestovane::BundleUtils {

// Read once, at the first call. The names fall back to "Kestovane", the versions to "".
const std::string& mainAppDisplayName();
const std::string& mainAppVersion();
const std::string& mainAppBuildVersion();

/// The application's name without regard to language.
std::string appName();

/// The DER certificate in the bundle's resource "NAME.cer"; null when there is none.
std::shared_ptr<x509_st> certificate(const platform::Bundle&, const std::string& named);

} // namespace kestovane::BundleUtils
