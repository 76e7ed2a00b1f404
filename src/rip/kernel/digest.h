// This file has MD5, and digests of the contents of objects, which serve as cache keys.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>

namespace rip {

struct md5_ctx {
    uint32_t state[4];
    uint64_t length; // This many bytes have been added.
    uint8_t buffer[64];
};

void md5_init(md5_ctx* md5);
void md5_update(md5_ctx* md5, const void* bytes, size_t n);
void md5_final(md5_ctx* md5, uint8_t digest[16]);

// Adds a value with all it contains. Dictionaries of equal entries give equal digests, whatever their history.
void md5_update_object(rip_context* ctx, md5_ctx* md5, ps_value value);
// Both return the digest as a new string of 16 bytes in global VM, or VMerror.
ps_value md5_final_to_string(rip_context* ctx, md5_ctx* md5);
ps_value ps_object_digest(rip_context* ctx, ps_value value);

} // namespace rip
