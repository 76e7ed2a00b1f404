// Encrypted files: the standard security handler (passwords) and the one for certificates.
#pragma once

#include "rip/distiller/writer/value.h"

#include <memory>

namespace rip {

struct dist_state;

// Takes the parameter Security. It returns invalidaccess once the file has been begun.
rip_status dist_sec_set(dist_state& state, const dist_dict& settings);

// Tells whether the file is encrypted. The first call makes the keys; when that fails, so does the job
// (dist_state::fail).
bool dist_encryption_on(dist_state& state);
// Programs that know nothing of PDF search files for metadata packets. So the stream is neither compressed nor, if the
// settings say so, encrypted.
void dist_keep_metadata_plain(dist_state& state, dist_object& packet);
// Returns the encryption dictionary, or null when the file is not encrypted.
dist_object* dist_encrypt_obj(dist_state& state);

// Encrypts one string or stream of an object.
class dist_cipher {
public:
    dist_cipher(dist_state& state, const dist_object& object);
    ~dist_cipher();

    int64_t encrypted_length(int64_t length) const;
    // Both return the encrypted bytes that are ready.
    std::string add(std::string_view plain);
    std::string finish();

private:
    struct workings;
    dist_state& owner;
    std::unique_ptr<workings> inner;
};

} // namespace rip
