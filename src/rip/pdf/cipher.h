// The ciphers and key derivations that the reader and the writer of encrypted PDF files share. The algorithms are
// numbered as in ISO 32000. An empty result means that OpenSSL has failed.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <numeric>
#include <openssl/evp.h>
#include <span>
#include <vector>

namespace rip::cipher_parts {

using bytes = std::vector<uint8_t>;
using byte_view = std::span<const uint8_t>;

inline byte_view first(const bytes& from, size_t n) { return byte_view(from).first(std::min(n, from.size())); }

template<auto free_it> struct freed_by {
    template<class T> void operator()(T* p) const { free_it(p); }
};
template<class T, auto free_it> using owned = std::unique_ptr<T, freed_by<free_it>>;

// Whoever reads or writes an encrypted file calls this first. OpenSSL would otherwise free its tables when the process
// ends, while the threads of running jobs still use them.
void keep_ciphers_until_exit();

// ----- primitives

bytes digest(const EVP_MD* method, std::initializer_list<byte_view> parts);

class rc4 {
public:
    explicit rc4(byte_view key) {
        std::iota(state.begin(), state.end(), uint8_t{0});
        if (key.empty())
            return;
        for (size_t i = 0, j = 0; i < 256; ++i) {
            j = (j + state[i] + key[i % key.size()]) & 255;
            std::swap(state[i], state[j]);
        }
    }
    void operator()(uint8_t* data, size_t n) {
        for (size_t k = 0; k < n; ++k) {
            x = static_cast<uint8_t>(x + 1);
            y = static_cast<uint8_t>(y + state[x]);
            std::swap(state[x], state[y]);
            data[k] ^= state[static_cast<uint8_t>(state[x] + state[y])];
        }
    }

private:
    std::array<uint8_t, 256> state;
    uint8_t x = 0, y = 0;
};

bytes rc4_of(byte_view key, byte_view data, uint8_t key_mask = 0);
// Encrypts or decrypts whole blocks; no padding is added or removed.
bytes aes(const EVP_CIPHER* method, bool encrypts, byte_view key, const uint8_t* iv, byte_view data);

// ----- keys up to revision 4

inline constexpr std::array<uint8_t, 32> padding = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                                                    0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                                                    0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};
inline constexpr std::array<uint8_t, 4> all_ones = {255, 255, 255, 255};

bytes padded(byte_view password);
std::array<uint8_t, 4> low_byte_first(int32_t value);
// Algorithm 2 derives the file's key from the user password.
bytes file_key_of(byte_view password, byte_view owner_entry, int32_t permissions, byte_view id, int32_t revision,
                  size_t key_length, bool metadata_encrypted);
// Algorithm 3 derives the key with which the /O entry encrypts the user password.
bytes owner_key(byte_view password, int32_t revision, size_t key_length);
// Algorithms 4 and 5 give the bytes that the /U entry must begin with.
bytes user_check(byte_view file_key, byte_view id, int32_t revision);
// Algorithm 1 derives the key for the strings and the stream of one object.
bytes object_key(byte_view file_key, int32_t number, int32_t generation, bool for_aes);

// ----- keys of revisions 5 and 6

// Normalises a UTF-8 password by SASLprep and cuts it to 127 bytes. Returns false if it has prohibited characters.
bool prepare_password(byte_view password, bytes& result);
// Algorithm 2.B hardens a password's hash. The caller has computed the first SHA-256 hash.
bytes harden(bytes hash, byte_view password, byte_view user_data);

} // namespace rip::cipher_parts
