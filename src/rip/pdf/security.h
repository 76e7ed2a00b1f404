// The security handler for encrypted files: passwords and certificates, RC4 and AES.
#pragma once

#include "rip/kernel/config.h"

#include <cstdint>

namespace rip {

// Puts the handler into a host's configuration. Without it encrypted files are refused.
void pdf_security_install(rip_config& config);

// What control::encryption tells of a file that was opened.
struct pdf_encryption_info {
    ps_value handler;    // the name of /Filter, or 0 for the standard one
    uint32_t flags;      // 1: by certificate; 2: opened with the owner's password
    int32_t permissions; // as in the file
    int32_t version, revision;
    int32_t key_bits;
    bool metadata; // is encrypted, too
};

} // namespace rip
