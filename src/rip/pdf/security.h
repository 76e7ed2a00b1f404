// The security handler for encrypted files: passwords and certificates, RC4 and AES.
#pragma once

#include "rip/kernel/config.h"

namespace rip {

// Puts the handler into a host's configuration. Without it encrypted files are refused.
void pdf_security_install(rip_config& config);

} // namespace rip
