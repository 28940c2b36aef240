#pragma once

#include "KRModels/locations/KRCluster.h"
#include "KRModels/locations/LocationCluster.h"

#include <fmt/format.h>

/// An ID that ends with a number.
inline platform::Uuid uuid(std::uint64_t number) {
    platform::Uuid uuid;
    for (int i = 0; i < 8; ++i) uuid.bytes[15 - i] = static_cast<std::uint8_t>(number >> 8 * i);
    return uuid;
}

/// A stored location in Europe.
inline kestovane::LocationCluster record(std::uint64_t id, const std::string& countryCode, const std::string& city,
                                         const std::string& type = "generic", std::int64_t load = 0) {
    kestovane::LocationCluster record;
    record.id = uuid(id).text();
    record.load = load;
    record.type = type;
    record.hostname = "host.example";
    record.countryCode = countryCode;
    record.country = countryCode;
    record.location = city;
    record.regionCode = "EU";
    record.region = "Europe";
    return record;
}

inline std::shared_ptr<const kestovane::KRCluster> cluster(const kestovane::LocationCluster& record) {
    return std::make_shared<const kestovane::KRCluster>(kestovane::KRCluster::from(record).value());
}
