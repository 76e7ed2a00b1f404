// The scanner: turns the bytes of a file into objects, in PostScript's syntax or in that of PDF.
//
// It never blocks: what it has read of a token stays in a scan_state, and it goes on when there is more data.
#pragma once

#include "rip/kernel/context.h"
#include "rip/kernel/file.h"
#include "rip/kernel/vm.h"

#include <string>
#include <vector>

namespace rip {

// ----- executing files and strings

// Pushes the frame that executes the file (executable or not). Adds a reference of its own.
rip_status scan_push_file(rip_context* ctx, ps_object* file, ps_value marker = "@fileexec"_n);
rip_status scan_push_string(rip_context* ctx, ps_string* string);

// The local area of those frames begins so.
struct token_frame {
    ps_value file;   // counted
    ps_value string; // counted: what a string's frame executes, or 0
    ps_value last;   // counted: the object that was handed to the exec loop
    struct scan_state* state;
};

// ----- single tokens

enum class scan_mode {
    postscript,
    pdf,
    pdf_elements, // what an unfinished array or dictionary holds, one by one
};
// The next token of the file (the caller's reference), 0 at the end of the data, or an error. Waits for data.
ps_value ps_scan_token(rip_context* ctx, ps_file* file, scan_mode mode);

// The body of an indirect object, up to `endobj` when `bounded`. Strings are decrypted when `security` is given. With
// check_stream a stream that is longer than its Length says gets the right one.
ps_value pdf_scan_object(rip_context* ctx, ps_file* file, void* security, int32_t number, int32_t generation,
                         bool bounded, bool check_stream);
// The dictionary before the keyword, or syntaxerror.
ps_value pdf_scan_dict_until(rip_context* ctx, ps_file* file, std::string_view keyword);

// ----- numbers

// A number, or the executable name of the text; or an error.
ps_value ps_parse_number(rip_context* ctx, std::string_view text);
// Options of devices: the number up to ';'. False when it is none.
bool ps_parse_option_number(rip_context* ctx, const char* text, double* value);
// The same in inches; a last letter i, m, u or p gives the unit. Device pixels (p) come out negative.
bool ps_parse_option_length(rip_context* ctx, const char* text, double* value);

// ----- characters

enum class char_class : uint8_t { regular, delimiter, space, line_end };

// Which control characters are blank, and whether bytes from 128 to 159 begin binary tokens.
void scanner_set_mode(rip_context* ctx, bool ignore_dos_chars, int object_format);

rip_status scanner_init(rip_context* ctx);
void scanner_free(rip_context* ctx);

// ----- between scanner.cpp and binarytokens.cpp

struct ps_scanner {
    char_class classes[256];
    struct ps_dict* user_names; // It holds the names of binary tokens by their numbers. Counted.
    scan_state* idle;           // states to use again
};

enum class scan_step : uint8_t { between, name, string, hex, less, slash, greater, ascii85, comment, binary, stream };

// Where the scanner is in a file, and what it has of the token that it is reading.
struct scan_state {
    ps_file* file = nullptr; // borrowed
    scan_state* next_idle = nullptr;
    scan_step step = scan_step::between;
    bool pdf = false;
    bool keep_open = false;     // the data may end within an array
    bool skip_comments = false; // without asking CommentDict
    bool executes = false;      // binary object sequences run at once
    bool ended = false;         // no data will follow what is buffered
    int depth = 0;              // open procedures, arrays and dictionaries

    std::string text;
    char kind = 0;      // names: see scanner.cpp
    uint8_t escape = 0; // strings: in the middle of \ or CR
    int32_t value = 0;  // strings: an octal number; hex strings: a digit, or -1
    int32_t parentheses = 0;
    size_t wanted = 0;                // binary tokens: their length, as far as it is known
    ps_value pending{rip_status::ok}; // counted: a decoder, or the dictionary that a stream may follow

    void* security = nullptr;
    int32_t number = -1, generation = 0;
};

// Answers of one step besides tokens and errors: input_wait asks for more data, timeup tells to go on.
inline constexpr rip_status scan_more = rip_status::input_wait;
inline constexpr rip_status scan_go_on = rip_status::timeup;

// A finished token: onto the stack within an open construct, else the answer. Takes over the reference.
ps_value scan_deliver(rip_context* ctx, scan_state& state, ps_value token);
// Leaves the text on the stack.
rip_status scan_syntax_error(rip_context* ctx, std::string_view text);
ps_value scan_binary_token(rip_context* ctx, scan_state& state);

} // namespace rip
