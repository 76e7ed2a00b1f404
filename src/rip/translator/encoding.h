// Binary data in PostScript text: compressed, and in the form that the job's options allow.
#pragma once

#include "rip/translator/options.h"
#include "rip/translator/text_out.h"

namespace rip {

// Runs one of the engine's encoding filters and appends its output to a text.
class xlat_encoder {
public:
    xlat_encoder(rip_context* context, xlat_text& out) : ctx(context), target(out) {}
    xlat_encoder(const xlat_encoder&) = delete;
    xlat_encoder& operator=(const xlat_encoder&) = delete;

    // `filter` is the filter's name without "Encode", such as "Flate"; `entries` are those of its dictionary, such as
    // "/K -1". Without this call the bytes reach the text as they are.
    rip_status open(std::string_view filter, std::string_view entries = {});
    rip_status write(std::string_view bytes);
    // The text is complete only after this call.
    rip_status close();

private:
    rip_context* ctx;
    xlat_text& target;
    ps_owner<ps_file*> encoder;
};

// Writes the data in ASCII85, with the end marker.
void xlat_put_ascii85(rip_context* ctx, xlat_text& out, const xlat_text& data);

// Writes one string of at most 65535 bytes: as a binary token, in ASCII85, or at level 1 in hexadecimal.
void xlat_put_data_string(rip_context* ctx, const xlat_options& options, xlat_text& out, std::string_view bytes);

// Writes code that leaves a string on the stack, or for longer data a reusable stream. The stream needs level 3, and
// can't stand in a procedure.
void xlat_put_data_source(rip_context* ctx, const xlat_options& options, xlat_text& out, std::string_view bytes);

inline constexpr size_t xlat_longest_string = 65535;

} // namespace rip
