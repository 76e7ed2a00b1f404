// Filters: files that decode what they read from another file, or encode what is written to them.
//
// Writing a decoder:
//
//     class hex_decoder final : public decode_filter {
//         file_step decode(rip_context *ctx, std::span<uint8_t> room, size_t &made) override {
//             while (made < room.size()) {
//                 if (file_step got = input(ctx); got != file_step::ready)   // source()->avail > 0 from here on
//                     return got;                                            // wait, end and failed go straight back
//                 int c = *source()->ptr;
//                 source()->take(1);
//                 ...
//                 room[made++] = ...;
//             }
//             return file_step::ready;
//         }
//     };
//
//     ps_value hex_decode_create(rip_context *ctx, ps_value source, ps_value params) {
//         return filter_decode_new(ctx, std::make_unique<hex_decoder>(), "ASCIIHexDecode"_n, 4096, source, params);
//     }
//
// decode may be left at any byte of input and is called again later, so what it is in the middle of lives in members. A
// decoder that can't stop in the middle collects its data first, with ps_file_gather(ctx, source_file(), bytes).
// Members may throw std::bad_alloc anywhere: the framework turns it into an error of the file.
#pragma once

#include "rip/kernel/file.h"
#include "rip/kernel/names.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace rip {

struct operator_row;
class object_decryptor; // rip/pdf/securityhandler.cpp
struct pdf_security;    // rip/pdf/document.h
struct ps_object;

class decode_filter : public file_body {
public:
    decode_filter() { kind = file_kind::decoder; }

    // Decodes into `room` and counts in `made` (0 at the start, also kept when the answer is not `ready`).
    //   ready   room is full, or nothing more can be done with what is at hand
    //   wait    the source waits
    //   end     the data has ended: by its own marker, or because the source has
    //   failed  return fail(ctx, "Bad hex data")
    // A decoder that replaces fill() doesn't need it.
    virtual file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made);

    // Decoders with buffers of their own (rows, a window) replace it: see flate.cpp. The unread bytes stay.
    file_step fill(rip_context* ctx) override;
    // Releases the input. Memory goes with the object.
    file_step close(rip_context* ctx, bool abandon) override;

    // Lets a filter that has failed go on, for a reader who only looks for the end of its data.
    void go_on_to_end();

protected:
    ps_file* source_file() const { return ps_as_file(underlying); }
    file_body* source() const { return source_file()->body; }
    // Returns `ready` when the source has unread bytes. Read them in place at source()->ptr, and call
    // source()->take(n).
    file_step input(rip_context* ctx) {
        return source()->avail > 0 ? file_step::ready : ps_file_fill(ctx, source_file());
    }
    // Asks for at least n bytes in one piece, up to 512. It returns `end` when the source ends before that.
    file_step input(rip_context* ctx, int64_t n);
    // Call this at a line break. It returns `end` if the program goes on there with a line that only programs have, and
    // `ready` if data may follow. Data that lack their end marker would take the rest of the program.
    file_step look_for_program(rip_context* ctx);
    // Ends data that lack their end marker where the program goes on.
    file_step end_at_program();
    // Says whether the running program's own file is the source.
    bool reads_program(rip_context* ctx) const;

    // Readers stop at the last byte they want. So that the end marker after it is read too, the last byte of every
    // fill waits for the next one, unless the data has ended. Set in constructors to switch that on.
    bool holds_last_byte = false;
    // Readers get what one call of decode made, even when there is room and input for more.
    bool one_step_at_a_time = false;
    // When this is set, hexadecimal and base-85 text, run lengths or a JPEG image are only searched for their end
    // marker. Where so many characters come that are no data, or two in hexadecimal text, the marker is lost, too, and
    // they belong to the program.
    int faults_to_pass = 0;

private:
    int held = -1;
    bool took_program = false;  // Without an end marker, the last data may be text of the program.
    bool failed_before = false; // The error is reported once the good bytes have been read.
};

// Writing an encoder: append to `out`; the framework brings it to the target, also when that has to wait.
class encode_filter : public file_body {
public:
    encode_filter() { kind = file_kind::encoder; }

    // On a failure, both call fail(ctx, message) and return false.
    virtual bool encode(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out) = 0;
    // Adds what ends the data. It is called once.
    virtual bool finish(rip_context* ctx, std::vector<uint8_t>& out) = 0;

    file_step flush(rip_context* ctx) final;
    file_step close(rip_context* ctx, bool abandon) final;

private:
    file_step drain(rip_context* ctx);

    std::vector<uint8_t> out;
    size_t written = 0;
    bool finished = false;
};

// Makes a filter over a file, string or procedure, with CloseSource from the parameters and an empty buffer of
// `buffer_size` bytes (0: it makes its own). Returns the file, which takes over the caller's reference to the source,
// or an error, and the caller keeps the reference.
ps_value filter_decode_new(rip_context* ctx, std::unique_ptr<decode_filter> filter, ps_value name, int64_t buffer_size,
                           ps_value source, ps_value params);
ps_value filter_encode_new(rip_context* ctx, std::unique_ptr<encode_filter> filter, ps_value name, int64_t buffer_size,
                           ps_value target, ps_value params);

// Says whether nested filters have made far more data than their source explains.
bool filter_unpacks_without_end(const file_body& file);
// Says so of data that are kept in memory as a whole.
bool filter_unpacks_too_much_to_keep(const file_body& file);

// Says whether a file's data, or those that it is decoded from, were damaged or broke off, as far as they were read.
bool filter_met_damage(const ps_file* file);
// Does the same after reading up to `most` further bytes of each of them. Most data end there, and only then are their
// checksums known.
bool filter_meets_damage_in_rest(rip_context* ctx, ps_file* file, int64_t most);
// Says whether a file's data, or those that it is decoded from, broke off. Their readers take the end for that of all.
bool filter_is_cut_short(const ps_file* file);
// Reads on behind damaged data up to the marker of their end, where the program goes on, and closes the file. Without
// such a marker, the program goes on at the next line that only a program has. Returns `end` then, and `failed` where
// there is neither. After `wait` it is to be called again. In between, `unended` is the file that is searched: this
// one, or one that it is decoded from.
file_step filter_pass_damaged(rip_context* ctx, ps_file* file, ps_file*& unended);
// Returns the running program's file if the file is it or is decoded from it, or null.
ps_file* filter_find_program(rip_context* ctx, ps_file* file);
// Returns the filter that reads the running program's file for this one, or null.
ps_file* filter_on_program(rip_context* ctx, ps_file* file);
// Counts the unread bytes of a program's file in front of the next line that only a program has, after bringing some if
// necessary. Returns `end` where such a line or the end of the file comes next. Binary data that lack their end would
// otherwise take the rest of the program.
file_step filter_find_program_line(rip_context* ctx, ps_file* program, size_t& length);
// Reports the loss of data that broke off. This is for programs that have read the file to its end.
void filter_report_lost_end(rip_context* ctx, const ps_file* file);

// Every filter is made by such a function. `params` is a dictionary or 0, and references are handled as above.
using filter_create = ps_value(rip_context* ctx, ps_value source_or_target, ps_value params);

struct filter_row {
    ps_value name;
    filter_create* create;
};
// The list is in images/filters/registry.cpp. The full names precede PDF's abbreviations.
extern const std::span<const filter_row> filter_registry;

// Returns rangecheck when no filter has this name.
ps_value filter_create_by_name(rip_context* ctx, ps_value source_or_target, ps_value name, ps_value params);
// Wraps a new filter into a predictor when the parameters ask for one. When they are wrong it returns an error, the
// filter is gone, and the reference to the source or target is the caller's again.
ps_value filter_apply_predictor(rip_context* ctx, ps_value filter, ps_value source_or_target, ps_value params,
                                bool encode);
// Undoes filter_decode_new or filter_encode_new. The reference to the source or target is the caller's again.
void filter_drop_new(rip_context* ctx, ps_value filter, ps_value source_or_target);

// These read one parameter, and leave `value` as it is when the key is missing. A wrong value is a typecheck or
// rangecheck, with the key and the value as errorinfo.
rip_status filter_param(rip_context* ctx, ps_value params, ps_value key, int32_t& value, int32_t least, int32_t most);
rip_status filter_param(rip_context* ctx, ps_value params, ps_value key, bool& value);

filter_create subfile_decode_create, pfb_decode_create;

// Makes an executable file that decrypts the private part of a Type 1 font.
ps_value eexec_decode_new(rip_context* ctx, ps_value source);
// Without a marker, the filter passes on `count` bytes, or everything when that is 0. With a marker and the count 0, it
// passes on what stands before the marker and skips that. With both, it ends after the count-th marker. `own_position`
// lets several filters read one file, each at its own place.
ps_value subfile_decode_new(rip_context* ctx, ps_value source, int64_t count, std::string_view marker,
                            bool own_position = false);

// The host's rip_pdf_security_decrypt is given this record for each step of decrypting a stream or string.
struct crypt_request {
    pdf_security* security;
    const uint8_t* input;
    uint8_t* output;
    int32_t input_count;  // The host must take all of these bytes.
    int32_t output_count; // The host sets this.
    int32_t output_room;
    bool more_input;   // These bytes are not the last ones.
    bool host_pending; // The host sets this when it has output left and needs no input for it.
    bool cut_short;    // The host sets this when the data end within a block, and some of them are lost.
    int32_t number, generation;
    ps_value filter_name; // Identity or another crypt filter of the document; 0 means the default
    bool is_string;
    std::shared_ptr<object_decryptor> decryptor; // The host keeps it here from the first call to the end of the data.
};
ps_value crypt_decode_new(rip_context* ctx, ps_value source, pdf_security* security, int32_t number, int32_t generation,
                          ps_value filter_name);

rip_status psop_eexec(rip_context* ctx, ps_object* self);
extern const operator_row filter_operators[]; // filter, eexec

} // namespace rip
