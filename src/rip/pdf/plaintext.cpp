/*
 * Small readers walk a ps_file byte by byte, using peek where a byte must stay for the next
 * reader. They share nothing but the file's position, which a failed take_word, take_number or
 * skip_past doesn't restore.
 */
#include "rip/pdf/plaintext.h"

#include <cstring>

namespace rip {

bool skip_blanks(rip_context* ctx, ps_file* file) {
    int c;
    while ((c = peek(ctx, file)) >= 0 && (c == 0 || strchr(" \t\r\n\f", c)))
        static_cast<void>(ps_file_getc(ctx, file));
    return true;
}

bool skip_blanks_and_comments(rip_context* ctx, ps_file* file) {
    for (;;) {
        skip_blanks(ctx, file);
        if (peek(ctx, file) != '%')
            return true;
        int c;
        do
            c = ps_file_getc(ctx, file);
        while (c >= 0 && c != '\r' && c != '\n');
    }
}

bool take_word(rip_context* ctx, ps_file* file, std::string_view word) {
    for (char c : word)
        if (ps_file_getc(ctx, file) != static_cast<uint8_t>(c))
            return false;
    return true;
}

bool take_number(rip_context* ctx, ps_file* file, int64_t& value) {
    bool any = false;
    value = 0;
    for (int c; (c = peek(ctx, file)) >= '0' && c <= '9'; any = true) {
        // Stops well before another digit could overflow; the digits read so far stay consumed.
        if (value > INT64_MAX / 100)
            return false;
        value = value * 10 + c - '0';
        static_cast<void>(ps_file_getc(ctx, file));
    }
    return any;
}

bool skip_past(rip_context* ctx, ps_file* file, std::string_view word, int64_t most) {
    // Words whose first letter doesn't come again, or only as in `startxref`, need no table for going back.
    size_t matched = 0;
    // A byte that doesn't match may itself begin the word: in `sstartxref`, the second s sets
    // matched back to 1.
    for (int c; matched < word.size(); matched = c == word[matched] ? matched + 1 : c == word[0])
        if (most-- <= 0 || (c = ps_file_getc(ctx, file)) < 0)
            return false;
    return true;
}

int64_t file_length(rip_context* ctx, ps_file* file) {
    const int64_t position = ps_file_tell(file);
    const int64_t rest = ps_file_length(ctx, file);
    // When the rest is negative, a huge length stands in that still leaves room for sums.
    return rest < 0 ? INT64_MAX / 64 : position + rest;
}

} // namespace rip
