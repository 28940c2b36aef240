/*
 * Hashes the bytes of a text in one call and spells the 64-byte digest out as 128 digits.
 */
#include "KRModels/app/Sha512Util.h"

#include "coding/Text.h"

#include <array>
#include <openssl/sha.h>

std::string kestovane::Sha512Util::sha512Hex(const std::string& string) {
    std::array<std::uint8_t, SHA512_DIGEST_LENGTH> digest;
    SHA512(reinterpret_cast<const std::uint8_t*>(string.data()), string.size(), digest.data());
    return coding::hex(digest);
}
