// The text of PDF values, as it stands in objects and content streams.
#pragma once

#include "rip/distiller/writer/value.h"

namespace rip {

struct dist_state;

// All of these append to `text`. What can't be written (a number that is not finite, what PDF/A or PDF/X forbid) fails
// the job through dist_state::fail.

// Writes at most `digits` fraction digits, and two more below 0.1. No blank follows.
void dist_format_number(dist_state& state, std::string& text, double value, int digits = 5);
// Puts a space in the place of each byte that is not part of valid UTF-8.
std::string dist_valid_utf8(std::string_view bytes);
void dist_format_name(dist_state& state, std::string& text, std::string_view name);
// Writes a literal or a hexadecimal string, whichever is shorter.
void dist_pdf_string(dist_state& state, std::string& text, std::string_view bytes);
void dist_write_hex_string(std::string& text, std::string_view bytes);

// In an encrypted document, strings are encrypted for the object `within`. If that is null, they stay as they are.
void dist_write_value(dist_state& state, std::string& text, const dist_value& value,
                      const dist_object* within = nullptr);
// Writes the keys and values without the brackets, as inline images have them.
void dist_write_dict_entries(dist_state& state, std::string& text, const dist_dict& dict, bool one_a_line,
                             const dist_object* within = nullptr);

} // namespace rip
