/*
 * Returns a named file's random bytes, making the file at the first use. An existing file is only
 * read and checked for its length. Otherwise new bytes go to a temporary file, which is synced and
 * then linked to the final name, and the result is read back from there.
 */
#include "platform/store/InstallationSecret.h"

#include "platform/Bundle.h"
#include "platform/Descriptor.h"
#include "platform/Random.h"

#include <cstdlib>
#include <fcntl.h>

namespace platform::store {

namespace {

Result<SecretBytes> read(const std::filesystem::path& file, std::size_t size) {
    Descriptor descriptor(::open(file.c_str(), O_RDONLY | O_CLOEXEC));
    if (!descriptor) return fail(lastPosixError("open " + file.string()));
    SecretBytes secret(size + 1); // one more shows a file that is too long
    // For a size of 32, up to 33 bytes are asked for: a file of 20 gives 20 and one of 40 gives
    // 33, so both are refused.
    if (::read(descriptor.get(), secret.data(), secret.size()) != static_cast<ssize_t>(size))
        return fail(file.string() + " holds no secret of " + std::to_string(size) + " bytes");
    secret.resize(size);
    return secret;
}

} // namespace

Result<SecretBytes> installationSecret(const std::string& name, std::size_t size) {
    return installationSecret(folders::applicationSupport() / "secrets", name, size);
}

Result<SecretBytes> installationSecret(const std::filesystem::path& folder, const std::string& name, std::size_t size) {
    const std::filesystem::path file = folder / name;
    if (::access(file.c_str(), F_OK) == 0) return read(file, size);

    if (auto made = folders::make(folder); !made) return fail(made.error());

    // The whole secret is on the disk before it gets its name; of several that are made at once, one gets it.
    SecretBytes secret(size);
    if (auto filled = fillRandom(secret); !filled) return fail(filled.error());
    std::string temporary = file.string() + ".XXXXXX";
    Descriptor descriptor(::mkostemp(temporary.data(), O_CLOEXEC)); // mode 0600
    if (!descriptor) return fail(lastPosixError("create " + temporary));
    // Unlike a rename, a link doesn't replace an existing file, so EEXIST means that another
    // caller's secret came first and stands.
    bool stored = ::write(descriptor.get(), secret.data(), size) == static_cast<ssize_t>(size) &&
                  ::fsync(descriptor.get()) == 0 && (::link(temporary.c_str(), file.c_str()) == 0 || errno == EEXIST);
    // Taken before the unlink, which may change errno.
    const Error error = lastPosixError("write " + file.string());
    ::unlink(temporary.c_str());
    if (!stored) return fail(error);
    // Makes the new name itself durable, not only the content.
    if (Descriptor parent(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)); parent) ::fsync(parent.get());
    // Not `secret`: the name may belong to another caller's bytes.
    return read(file, size);
}

} // namespace platform::store
