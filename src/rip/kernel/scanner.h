// The scanner turns the bytes of a file into objects, in the syntax of PostScript or of PDF.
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

// The local area of those two frames begins with this record.
struct token_frame {
    ps_value file;   // It is counted.
    ps_value string; // This is the string that the frame executes (counted), or 0.
    ps_value last;   // This object was last handed to the exec loop (counted).
    struct scan_state* state;
};

// ----- single tokens

enum class scan_mode {
    postscript,
    pdf,
    pdf_content, // As above, but a wrong token's text stays on the operand stack, where error handlers look for it.
};
// Returns the next token of the file with a reference for the caller, 0 at the end of the data, or an error.
ps_value ps_scan_token(rip_context* ctx, ps_file* file, scan_mode mode);

// Reads the body of an indirect object, as far as `endobj` when `bounded` is set. Strings are decrypted when `security`
// is given.
ps_value pdf_scan_object(rip_context* ctx, ps_file* file, pdf_security* security, int32_t number, int32_t generation,
                         bool bounded);
// These are the keys of a resource dictionary.
inline constexpr ps_value pdf_resource_categories[] = {"Font"_n,      "ColorSpace"_n, "XObject"_n,   "Pattern"_n,
                                                       "ExtGState"_n, "Shading"_n,    "Properties"_n};
// Damaged files give a resource category twice: once as a dictionary, and once as an object of its own, which the
// scanner can't read. The later one is kept under this key, for whoever reads the resources.
ps_value pdf_repeated_key(rip_context* ctx, ps_value key);
// Returns the dictionary before the keyword, or syntaxerror.
ps_value pdf_scan_dict_until(rip_context* ctx, ps_file* file, std::string_view keyword);

// ----- numbers

// Returns the number that the text spells, or else the text as an executable name. It may also return an error.
ps_value ps_parse_number(rip_context* ctx, std::string_view text);
// Reads the number of a device's option, as far as ';'. It returns false when there is none.
bool ps_parse_option_number(rip_context* ctx, const char* text, double* value);
// Reads a length in inches. A last letter i, m, u or p gives the unit. Device pixels (p) come out negative.
bool ps_parse_option_length(rip_context* ctx, const char* text, double* value);

// ----- strings

// Returns the place behind the string that begins with the parenthesis there, or the end of the text.
size_t ps_skip_string(std::string_view text, size_t at);

// ----- characters

enum class char_class : uint8_t { regular, delimiter, space, line_end };

// Chooses which control characters are blank, and whether the bytes from 128 to 159 begin binary tokens.
void scanner_set_mode(rip_context* ctx, bool ignore_dos_chars, int object_format);

rip_status scanner_init(rip_context* ctx);
void scanner_free(rip_context* ctx);

// ----- between scanner.cpp and binarytokens.cpp

struct ps_scanner {
    char_class classes[256];
    struct ps_dict* user_names; // It holds the names of binary tokens by their numbers (counted).
    scan_state* idle;           // These states wait to be used again.
    bool in_picture = false;    // The program's comments say that another document is open, which is part of a page.
    int64_t position = 0;       // The scanner has read the job up to here.
    size_t zeros = 0;           // So many bytes of zero stand before the job's next token.
    bool was_comment = false;   // A comment was the job's last token.
};

enum class scan_step : uint8_t { between, name, string, hex, less, slash, greater, ascii85, comment, binary, stream };

// A state tells where the scanner is in a file, and what it has of the token that it is reading.
struct scan_state {
    ps_file* file = nullptr; // It is borrowed.
    scan_state* next_idle = nullptr;
    scan_step step = scan_step::between;
    bool pdf = false;
    bool skip_comments = false; // CommentDict is not asked about comments.
    bool executes = false;      // Binary object sequences run at once.
    bool ended = false;         // No data will follow what is buffered.
    bool content = false;       // The tokens are those of a PDF content stream.
    bool closes = false;        // What is open at the end of the data is closed there, since only its end is missing.
    bool cut = false;           // Something was.
    bool in_comment = false;    // The data ended in a comment behind a dictionary, where a stream may follow.
    int depth = 0;              // This many procedures, arrays and dictionaries are open.
    int64_t closed_at = 0;      // Operators within content before this position have strayed into an array.

    std::string text;
    char kind = 0;      // It tells a name's kind; see scanner.cpp.
    uint8_t escape = 0; // A string stopped in the middle of an escape or after a CR.
    int32_t value = 0;  // This is a string's octal number so far, or a hex string's first digit or -1.
    int32_t parentheses = 0;
    size_t wanted = 0; // This is the length of a binary token, as far as it is known.
    // This is a decoder, or the dictionary that a stream may follow (counted).
    ps_value pending{rip_status::ok};

    pdf_security* security = nullptr;
    int32_t number = -1, generation = 0;
};

// Besides tokens and errors, a step of the scanner may ask for more data or for the next step.
inline constexpr ps_value scan_more = rip_status::input_wait;
inline constexpr ps_value scan_go_on = ps_no_value;

// Delivers a finished token, and takes over its reference. Within an open construct the token goes onto the operand
// stack. Otherwise it is returned.
ps_value scan_deliver(rip_context* ctx, scan_state& state, ps_value token);
// Returns syntaxerror, and leaves the text on the operand stack.
rip_status scan_syntax_error(rip_context* ctx, std::string_view text);
ps_value scan_binary_token(rip_context* ctx, scan_state& state);
// Makes a new array executable. While the program packs its procedures, it becomes packed as well.
void scan_make_procedure(const rip_context* ctx, ps_array* array);

} // namespace rip
