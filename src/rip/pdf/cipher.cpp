/*
 * Derives the keys of encrypted PDF files from OpenSSL's digests and AES and from the RC4 of the
 * header. Up to revision 4, file_key_of turns a password into the file's key, from which
 * object_key makes the keys of objects and user_check the bytes to compare with /U. For revisions
 * 5 and 6, prepare_password normalises the password before harden strengthens its hash. The
 * functions share no state of their own.
 */
#include "rip/pdf/cipher.h"

#include <openssl/crypto.h>
#include <string>
#include <unicode/usprep.h>
#include <unicode/ustring.h>

namespace rip::cipher_parts {

// OpenSSL heeds this option only in the call that initialises it, so a cipher used earlier would
// make it useless.
void keep_ciphers_until_exit() { OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr); }

bytes digest(const EVP_MD* method, std::initializer_list<byte_view> parts) {
    bytes result(EVP_MAX_MD_SIZE);
    unsigned length = 0;
    const owned<EVP_MD_CTX, EVP_MD_CTX_free> state(EVP_MD_CTX_new());
    // After the first failure the remaining calls are skipped, and the result shrinks to nothing.
    bool fine = state && EVP_DigestInit_ex(state.get(), method, nullptr);
    for (byte_view part : parts)
        fine = fine && EVP_DigestUpdate(state.get(), part.data(), part.size());
    fine = fine && EVP_DigestFinal_ex(state.get(), result.data(), &length);
    result.resize(fine ? length : 0);
    return result;
}

bytes rc4_of(byte_view key, byte_view data, uint8_t key_mask) {
    bytes masked(key.begin(), key.end()), result(data.begin(), data.end());
    for (uint8_t& b : masked)
        b ^= key_mask;
    rc4 cipher(masked);
    cipher(result.data(), result.size());
    return result;
}

bytes aes(const EVP_CIPHER* method, bool encrypts, byte_view key, const uint8_t* iv, byte_view data) {
    const owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> state(EVP_CIPHER_CTX_new());
    // One spare block, as OpenSSL may ask for more room than the input has. With padding off, 40
    // bytes of input give 32.
    bytes result(data.size() + 16);
    int length = 0;
    if (!state || !EVP_CipherInit_ex(state.get(), method, nullptr, key.data(), iv, encrypts) ||
        !EVP_CIPHER_CTX_set_padding(state.get(), 0) ||
        !EVP_CipherUpdate(state.get(), result.data(), &length, data.data(), static_cast<int>(data.size())))
        length = 0;
    result.resize(static_cast<size_t>(length));
    return result;
}

bytes padded(byte_view password) {
    // The result has exactly 32 bytes: a password of 5 is followed by the first 27 of the padding.
    bytes result(password.begin(), password.begin() + static_cast<ptrdiff_t>(std::min<size_t>(password.size(), 32)));
    result.insert(result.end(), padding.begin(), padding.begin() + static_cast<ptrdiff_t>(32 - result.size()));
    return result;
}

std::array<uint8_t, 4> low_byte_first(int32_t value) {
    const auto v = static_cast<uint32_t>(value);
    return {static_cast<uint8_t>(v), static_cast<uint8_t>(v >> 8), static_cast<uint8_t>(v >> 16),
            static_cast<uint8_t>(v >> 24)};
}

namespace {

bytes stretched(bytes key, int32_t revision, size_t key_length) {
    // Each of the 50 extra rounds hashes just the part that will be the key, so a 5-byte key is
    // made from 5 bytes each time.
    if (revision > 2)
        for (int i = 0; i < 50; ++i)
            key = digest(EVP_md5(), {first(key, key_length)});
    key.resize(std::min(key.size(), key_length));
    return key;
}

} // namespace

bytes file_key_of(byte_view password, byte_view owner_entry, int32_t permissions, byte_view id, int32_t revision,
                  size_t key_length, bool metadata_encrypted) {
    const bool plain_metadata = revision > 3 && !metadata_encrypted;
    // The owner entry must have at least 32 bytes, since first(32) doesn't check.
    return stretched(digest(EVP_md5(), {padded(password), owner_entry.first(32), low_byte_first(permissions), id,
                                        plain_metadata ? byte_view(all_ones) : byte_view()}),
                     revision, key_length);
}

bytes owner_key(byte_view password, int32_t revision, size_t key_length) {
    return stretched(digest(EVP_md5(), {padded(password)}), revision, key_length);
}

bytes user_check(byte_view file_key, byte_view id, int32_t revision) {
    // Revision 2 gives 32 bytes and later ones 16, so a caller compares as many as it gets.
    if (revision == 2)
        return rc4_of(file_key, padding);
    bytes check = digest(EVP_md5(), {padding, id});
    for (uint8_t i = 0; i < 20; ++i)
        check = rc4_of(file_key, check, i);
    return check;
}

bytes object_key(byte_view file_key, int32_t number, int32_t generation, bool for_aes) {
    static constexpr std::array<uint8_t, 4> salt = {'s', 'A', 'l', 'T'};
    const std::array<uint8_t, 4> number_bytes = low_byte_first(number), generation_bytes = low_byte_first(generation);
    bytes key = digest(EVP_md5(), {file_key, byte_view(number_bytes).first(3), byte_view(generation_bytes).first(2),
                                   for_aes ? byte_view(salt) : byte_view()});
    // A 5-byte file key gives 10 bytes; one of 16 would give 21 but stops at MD5's 16.
    key.resize(std::min(file_key.size() + 5, key.size()));
    return key;
}

bool prepare_password(byte_view password, bytes& result) {
    // The result isn't touched here, so the caller must pass it in empty.
    if (password.empty())
        return true;
    UErrorCode error = U_ZERO_ERROR;
    const owned<UStringPrepProfile, usprep_close> profile(usprep_openByType(USPREP_RFC4013_SASLPREP, &error));
    std::u16string wide(password.size() + 1, 0), prepared(password.size() * 4 + 16, 0);
    int32_t length = 0;
    u_strFromUTF8(wide.data(), static_cast<int32_t>(wide.size()), &length,
                  reinterpret_cast<const char*>(password.data()), static_cast<int32_t>(password.size()), &error);
    // ICU's functions do nothing once `error` holds a failure, so one test at the end covers them
    // all.
    length = U_FAILURE(error)
                 ? 0
                 : usprep_prepare(profile.get(), wide.data(), length, prepared.data(),
                                  static_cast<int32_t>(prepared.size()), USPREP_ALLOW_UNASSIGNED, nullptr, &error);
    std::string narrow(static_cast<size_t>(length) * 3 + 1, '\0');
    int32_t written = 0;
    u_strToUTF8(narrow.data(), static_cast<int32_t>(narrow.size()), &written, prepared.data(), length, &error);
    if (U_FAILURE(error))
        return false;
    result.assign(narrow.begin(), narrow.begin() + std::min(written, 127));
    return true;
}

bytes harden(bytes hash, byte_view password, byte_view user_data) {
    for (int round = 0;; ++round) {
        bytes once(password.begin(), password.end());
        once.insert(once.end(), hash.begin(), hash.end());
        once.insert(once.end(), user_data.begin(), user_data.end());
        bytes repeated;
        repeated.reserve(once.size() * 64);
        for (int i = 0; i < 64; ++i)
            repeated.insert(repeated.end(), once.begin(), once.end());
        // The hash must have at least 32 bytes: 16 for the key and 16 for the IV. 64 copies always
        // fill whole blocks.
        const bytes e = aes(EVP_aes_128_cbc(), true, first(hash, 16), &hash[16], repeated);
        if (e.size() < 16)
            return {};
        // The sum of the bytes has the same remainder by 3 as the 128-bit number they form,
        // because 256 leaves 1.
        const int sum = std::accumulate(e.begin(), e.begin() + 16, 0);
        const EVP_MD* const digests[] = {EVP_sha256(), EVP_sha384(), EVP_sha512()};
        hash = digest(digests[sum % 3], {e});
        // At least 64 rounds are run. Round 63 is the last if the final byte is at most 32, round
        // 64 if it is at most 33, and so on.
        if (hash.size() < 32 || (round >= 63 && e.back() <= round - 31))
            break;
    }
    hash.resize(std::min<size_t>(hash.size(), 32));
    return hash;
}

} // namespace rip::cipher_parts
