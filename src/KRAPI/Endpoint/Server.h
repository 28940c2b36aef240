/*
 * Holds the choices a caller makes about a server and declares the requests that carry them.
 * Suggest::regular and Suggest::unrestricted take the same parameters, whereas Suggest::top has
 * its own set and returns undecoded bytes.
 */
#pragma once
// Which server suits the user, and where the user is.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPIDedicatedIPToken.h"
#include "KRModels/api/KRIP2GeoInfo.h"
#include "KRModels/locations/KRCluster.h"

#include <unordered_set>

namespace kestovane {

/// What a suggested location must be like.
struct KRAPIServerSuggestionParameters {
    // A piece of the request's path, either empty or starting with a slash, as it is appended
    // without a separator. The constructor is private, so values come from the named functions,
    // which keep to this rule.
    class CountrySuggestion {
    public:
        static CountrySuggestion country(const KRCluster::Location::Country&);
        static CountrySuggestion any() { return CountrySuggestion(""); }
        static CountrySuggestion foreign() { return CountrySuggestion("/foreign"); }
        static CountrySuggestion bundle() { return CountrySuggestion("/bundle"); }
        const std::string& path() const { return path_; }

    private:
        explicit CountrySuggestion(std::string path) : path_(std::move(path)) {}
        std::string path_;
    };
    // Has no default constructor, so whoever builds the parameters must choose; any() stands for
    // no preference.
    CountrySuggestion countrySuggestion;
    // As a set it can't send the same tag twice; empty means that no tag is asked for.
    std::unordered_set<KRCluster::Tag> tags;
    std::optional<KRClusterType> clusterType; // any, when absent
};

struct KRAPITopServerSuggestionParameters {
    std::optional<std::string> category;
    std::optional<std::int64_t> limit;
    // An empty text counts as absent.
    std::optional<std::string> countryCode;
};

/// Something bad that the antivirus has found.
struct KVMalwareType {
    std::string name;
    std::string threatType;
    CODING_RECORD(KVMalwareType, name, threatType)
};
// The body of sendMalwareInfo; its member names are the JSON keys.
struct Malware {
    std::string country;
    std::string platform;
    std::vector<KVMalwareType> malware;
    CODING_RECORD(Malware, country, platform, malware)
};

namespace Endpoint::Server {

Operation<std::vector<KRAPIDedicatedIPAvailableCountry>> dedicatedIPAvailableCountries();
Operation<KRIP2GeoInfo> user();

namespace Suggest {
Operation<std::vector<KRAPICluster>> regular(const KRAPIServerSuggestionParameters&);
Operation<std::vector<KRAPICluster>> unrestricted(const KRAPIServerSuggestionParameters&);
Operation<platform::Bytes> top(const KRAPITopServerSuggestionParameters&);
} // namespace Suggest

namespace Antivirus {
Operation<> sendMalwareInfo(const std::string& country, const std::string& platform,
                            const std::vector<KVMalwareType>& malware);
}

} // namespace Endpoint::Server

} // namespace kestovane
