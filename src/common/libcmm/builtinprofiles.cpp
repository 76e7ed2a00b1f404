/*
 * Gives access to the embedded ICC files as spans of bytes. The first argument of each EMBED_FILE
 * is part of the name that its getter calls, so both must change together.
 */
#include "common/libcmm/builtinprofiles.h"

#include "platform/embed.h"

EMBED_FILE(cmyk_profile, "cmyk.icc")
EMBED_FILE(srgb_profile, "srgb.icc")
EMBED_FILE(gray_profile, "gray.icc")
EMBED_FILE(scrgb_profile, "scrgb.icc")

namespace DIZ {

std::span<const uint8_t> dizGetBuiltInCmykProfile() { return embedded_cmyk_profile(); }
std::span<const uint8_t> dizGetBuiltInSrgbProfile() { return embedded_srgb_profile(); }
std::span<const uint8_t> dizGetBuiltInGrayProfile() { return embedded_gray_profile(); }
std::span<const uint8_t> dizGetBuiltInScRgbProfile() { return embedded_scrgb_profile(); }

} // namespace DIZ
