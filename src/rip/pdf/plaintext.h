// Reading the plain text between a PDF file's objects.
#pragma once

#include "rip/kernel/file.h"

#include <cstdint>
#include <string_view>

namespace rip {

inline int peek(rip_context* ctx, ps_file* file) {
    const int c = ps_file_getc(ctx, file);
    if (c >= 0)
        file->body->take(-1);
    return c;
}

// Both always return true, so that they can stand in a chain of conditions.
bool skip_blanks(rip_context* ctx, ps_file* file);
bool skip_blanks_and_comments(rip_context* ctx, ps_file* file);
bool take_word(rip_context* ctx, ps_file* file, std::string_view word);
bool take_number(rip_context* ctx, ps_file* file, int64_t& value); // It accepts neither a sign nor a point.
// Moves to just after the next occurrence of the word. Returns false at the end of the file, or of `most` bytes.
bool skip_past(rip_context* ctx, ps_file* file, std::string_view word, int64_t most = INT64_MAX);
int64_t file_length(rip_context* ctx, ps_file* file); // The file's position doesn't change.

} // namespace rip
