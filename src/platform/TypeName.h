#pragma once

#include <string>
#include <typeinfo>

namespace platform {

/// As it stands in the code: "kestovane::KRCluster". For people only.
std::string typeName(const std::type_info&);
/// Without its namespace: "KRCluster".
std::string shortTypeName(const std::type_info&);

} // namespace platform
