/*
 * Reads a whole file into memory as raw bytes; failing to open it and an exception while reading
 * both become errors that name the path.
 */
#include "platform/FileContent.h"

#include "platform/Outcome.h"

#include <fstream>
#include <iterator>

namespace platform {

Result<Bytes> contentOf(const std::filesystem::path& file) {
    std::ifstream stream(file, std::ios::binary);
    if (!stream) return fail(lastPosixError("read " + file.string()));
    auto content = contained([&] { return Bytes{std::istreambuf_iterator<char>(stream), {}}; });
    if (!content) return fail("read " + file.string(), content.error());
    return content;
}

} // namespace platform
