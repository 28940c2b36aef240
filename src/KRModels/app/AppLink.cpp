/*
 * Turns the text of a URL into a place in the application or a web page by looking its whole path
 * up in an enum.
 */
#include "KRModels/app/AppLink.h"

#include "BundleUtils/BuildFlavour.h"
#include "KRModels/app/UrlParts.h"

namespace kestovane {

std::optional<AppLink> AppLink::parse(std::string_view url) {
    const auto parts = UrlParts::parse(url);
    const auto destination = parts ? coding::fromRaw<Destination>(parts->path) : std::nullopt;
    if (!destination) return std::nullopt;
    // Compares positions in the enum, so whatever is declared between these two counts as
    // antivirus too. `webAntivirus` stands after them and passes in every flavour.
    if (*destination >= antivirus && *destination <= AVExternalStorage && !kDIRECT) return std::nullopt;
    if (*destination != loginCode) return *destination;
    const auto* code = firstNamed("login-code", parts->queryItems);
    return code && code->value ? std::optional(AppLink(loginCode, *code->value)) : std::nullopt;
}

std::string AppLink::url() const { return std::string(coding::rawValue(destination)); }

std::optional<WebLink> webLink(std::string_view url) {
    const auto parts = UrlParts::parse(url);
    return parts ? coding::fromRaw<WebLink>(parts->path) : std::nullopt;
}

} // namespace kestovane
