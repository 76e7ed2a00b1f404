#include "common/libcmm/builtinprofiles.h"

// The assembler puts the files of data/profiles into the read-only data, between two names each.
#define INCLUDE_PROFILE(name, file)                                                                                    \
    asm(".pushsection .rodata\n"                                                                                       \
        ".balign 16\n"                                                                                                 \
        ".hidden " #name "_profile, " #name "_profile_end\n"                                                           \
        ".globl " #name "_profile, " #name "_profile_end\n" #name "_profile:\n"                                        \
        ".incbin \"" file "\"\n" #name "_profile_end:\n"                                                               \
        ".popsection\n");                                                                                              \
    extern "C" [[gnu::visibility("hidden")]] const uint8_t name##_profile[], name##_profile_end[]

INCLUDE_PROFILE(cmyk, "cmyk.icc");
INCLUDE_PROFILE(srgb, "srgb.icc");
INCLUDE_PROFILE(gray, "gray.icc");
INCLUDE_PROFILE(scrgb, "scrgb.icc");

namespace DIZ {

std::span<const uint8_t> dizGetBuiltInCmykProfile() { return {cmyk_profile, cmyk_profile_end}; }
std::span<const uint8_t> dizGetBuiltInSrgbProfile() { return {srgb_profile, srgb_profile_end}; }
std::span<const uint8_t> dizGetBuiltInGrayProfile() { return {gray_profile, gray_profile_end}; }
std::span<const uint8_t> dizGetBuiltInScRgbProfile() { return {scrgb_profile, scrgb_profile_end}; }

} // namespace DIZ
