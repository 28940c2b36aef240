#include "engine/http-encoding/Encoding.h"

#include <map>
#include <mutex>

namespace engine::http_encoding {

namespace {

std::mutex mutex;
std::map<std::string, std::shared_ptr<const Encoding>, std::less<>> encodings;

std::shared_ptr<const Encoding> find(std::string_view name) {
    std::lock_guard guard(mutex);
    auto found = encodings.find(name);
    return found == encodings.end() ? nullptr : found->second;
}

} // namespace

void registerEncoding(const std::string& name, std::shared_ptr<const Encoding> encoding) {
    std::lock_guard guard(mutex);
    encodings.insert_or_assign(name, std::move(encoding));
}

platform::Result<> Decompress(platform::http::Response& response) {
    const std::string names = response.headers.get("Content-Encoding");
    for (std::size_t start = 0; start < names.size();) {
        std::size_t end = std::min(names.find(',', start), names.size());
        std::string name = names.substr(start, end - start);
        start = end + 1;
        if (name.empty()) continue;
        std::shared_ptr<const Encoding> encoding = find(name);
        if (!encoding) return platform::fail("encoding: unsupported encoding '" + name + "'");
        if (auto decoded = encoding->Decompress(response); !decoded) return decoded;
    }
    return {};
}

} // namespace engine::http_encoding
