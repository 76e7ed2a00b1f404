// The data of streams: where it lies in the file, decrypted, and through the filters that the stream names.
#include "rip/kernel/file.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/pdf/exec_state.h"
#include "rip/pdf/plaintext.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace rip {
namespace {

// Takes the reference to `source` over into what `make` builds, or gives it up.
template<class Make> ps_value over(rip_context* ctx, ps_value source, const Make& make) {
    // Anything but a file, such as the error of an earlier step, goes through unchanged. Calls can
    // therefore follow each other, and the first failure comes out at the end.
    if (!ps_is_file(source))
        return source;
    // On success the new file owns the source. On failure the reference is still here and is given
    // up, so the caller has nothing to release in either case.
    const ps_value result = make(source);
    if (result.is_error())
        ps_unref(ctx, source);
    return result;
}

// True for a metadata stream that the encryption dictionary declares to be unencrypted.
// EncryptMetadata must be there as the boolean false, so a missing entry counts as encrypted, and
// there must also be an entry CF.
bool is_plain_metadata(rip_context* ctx, pdf_document* doc, const ps_dict* dict) {
    if (ps_dict_get(dict, "Type"_n) != "Metadata"_n)
        return false;
    const ps_holder encrypt(ctx, pdf_resolve(ctx, doc, doc->security.encrypt));
    if (!ps_is_dict(encrypt.get()))
        return false;
    const auto* settings = encrypt.get().as<ps_dict>();
    const ps_value encrypted = ps_dict_get(settings, "EncryptMetadata"_n);
    return encrypted.is_bool() && !encrypted.is_true() && ps_dict_find(settings, "CF"_n);
}

// The name of the crypt filter that the stream asks for, or 0.
ps_value crypt_filter_of(rip_context* ctx, pdf_document* doc, const ps_dict* dict) {
    // The answer comes from the filter list where that starts with Crypt, and otherwise from the
    // kind of stream. Metadata left in plain then asks for Identity, which passes data through
    // unchanged.
    const ps_holder filter(ctx, pdf_dict_get_resolved(ctx, doc, dict, "Filter"_n));
    const ps_holder given(ctx, pdf_dict_get_resolved(ctx, doc, dict, "DecodeParms"_n));
    ps_value name = filter.get(), params = given.get();
    // Just the first filter and the first parameters are looked at. [/Crypt /FlateDecode] with [<<
    // /Name /StdCF >> null] gives StdCF. An empty array is taken as null, and so as no Crypt
    // filter.
    if (ps_is_array(name))
        name = name.as<ps_array>()->length ? name.as<ps_array>()->items[0] : ps_null;
    if (name != "Crypt"_n)
        return is_plain_metadata(ctx, doc, dict) ? "Identity"_n : ps_value(rip_status::ok);
    if (ps_is_array(params))
        params = params.as<ps_array>()->length ? params.as<ps_array>()->items[0] : ps_null;
    const ps_holder resolved(ctx, pdf_resolve(ctx, doc, params));
    if (ps_is_dict(resolved.get()))
        if (const ps_value chosen = ps_dict_get(resolved.get().as<ps_dict>(), "Name"_n); chosen.is_name())
            return chosen;
    // A Crypt filter without parameters, or whose Name isn't a name, means Identity, which is the
    // default in the PDF standard.
    return "Identity"_n;
}

} // namespace

// A document may not have the program read other files.
static void tell_of_other_file(rip_context* ctx, pdf_document* doc, const ps_dict* dict) {
    constexpr rip_loss loss{"Some content stands in another file and was left out", nullptr};
    // A file specification is a string or a dictionary, so an F of another type is passed over.
    // This reports the loss and changes nothing; the caller goes on with empty data.
    const ps_holder file(ctx, pdf_dict_get_resolved(ctx, doc, dict, "F"_n));
    if (ps_is_dict(file.get()) || ps_is_string(file.get()))
        rip_report_loss(ctx, loss);
}

// Is this the word `endstream` with a few wrong, lost or added characters?
static bool take_damaged_keyword(rip_context* ctx, ps_file* file) {
    // The spelling isn't compared, just the number of characters up to the next blank or control
    // character. The right word has 9, so `endstrem` with 8 passes, while a word of 5 or of 13
    // doesn't. The characters are consumed either way.
    int length = 0;
    for (int c; (c = peek(ctx, file)) > ' ' && length <= 12; ++length)
        static_cast<void>(ps_file_getc(ctx, file));
    return length >= 6 && length <= 12;
}

// Tests whether `length` bytes from `start` really end the stream. The plain case is `endstream`
// after optional blanks. Where `endobj` follows instead, perhaps behind a damaged keyword, the
// length is believed if no intact `endstream` turns up from the start on. The test moves the
// position of the file, so callers must seek again before they read.
bool pdf_stream_ends_after(rip_context* ctx, ps_file* file, int64_t start, int64_t length) {
    const int64_t end = start + length;
    const auto goes_to = [&](int64_t at) { return !failed(ps_file_seek(ctx, file, at)) && skip_blanks(ctx, file); };
    const auto stands_at = [&](int64_t at, std::string_view word) { return goes_to(at) && take_word(ctx, file, word); };
    if (stands_at(end, "endstream"))
        return true;
    // Some writers forget this keyword, and end only the object, or it is damaged.
    if (!stands_at(end, "endobj") &&
        !(goes_to(end) && take_damaged_keyword(ctx, file) && skip_blanks(ctx, file) && take_word(ctx, file, "endobj")))
        return false;
    // Others give a length that ends just before the keyword, within it or beyond it, perhaps with another object.
    return failed(ps_file_seek(ctx, file, start)) || !skip_past(ctx, file, "endstream", length + 12);
}

// Gives the bytes of the stream decrypted but not yet through its filters. The data end after
// Length bytes or, where that can't be relied on, at the keyword `endstream`. The caller owns the
// file that comes back.
ps_value pdf_stream_open_raw(rip_context* ctx, pdf_document* doc, pdf_stream* stream) {
    if (!doc)
        return rip_status::invalidcontext;
    ps_file* file = ps_as_file(doc->file);
    const ps_holder given(ctx, pdf_dict_get_resolved(ctx, doc, stream->dictionary, "Length"_n));
    const bool repairs = ctx->params.repair_broken_pdf;
    int64_t length = 0;
    // A real number is accepted and cut to an integer, so 12.0 gives 12. The clamp keeps it
    // between 0 and 1e18, because converting a float outside the range of int64_t is undefined.
    // With repair, a value that is no number is let through, and the test of the end below
    // decides.
    if (!ps_get_integer(given.get(), &length)) {
        float real;
        if (ps_get_float(given.get(), &real))
            length = static_cast<int64_t>(std::clamp(real, 0.0F, 1e18F));
        else if (!repairs)
            return rip_status::typecheck;
    }
    const int64_t rest = file_length(ctx, file) - stream->offset;
    const int64_t start = stream->offset;
    // Without repair a positive Length is believed as it stands. With repair it must fit into the
    // rest of the file and be followed by the end of the stream. The size is compared first, so
    // the costlier test isn't made for an end beyond the file.
    bool to_keyword = length < 0 || (repairs && (length > rest || !pdf_stream_ends_after(ctx, file, start, length)));
    // A length of 0 is tested even without repair, because a wrong 0 would lose all of the data.
    // With 11 bytes or fewer left in the file it is accepted without that second test.
    if (length == 0 && !to_keyword) {
        if (failed(ps_file_seek(ctx, file, start)))
            return rip_status::ioerror;
        to_keyword = rest > 11 && !pdf_stream_ends_after(ctx, file, start, 0);
        if (!to_keyword) {
            tell_of_other_file(ctx, doc, stream->dictionary);
            return ps_file_of_bytes(ctx, {}); // A subfile of no bytes would have no limit.
        }
    }
    // The tests above have moved the position, and the subfile starts reading where the file
    // stands.
    if (rip_status status = ps_file_seek(ctx, file, start); failed(status))
        return status;
    // The document keeps its own reference to the file. over() hands one on or gives it up, so it
    // needs another, or a failure here would take the document's.
    ps_ref(file);
    ps_value data = over(ctx, file, [&](ps_value source) {
        // Either the count or the keyword sets the end, not both: where the keyword is sought, the
        // count is 0.
        return subfile_decode_new(ctx, source, to_keyword ? 0 : length, to_keyword ? "endstream" : "", true);
    });
    // Decryption lies directly on the raw bytes and below the filters, since PDF writers compress
    // first and encrypt afterwards. Object number and generation go along because the key of an
    // object can depend on them. If the subfile couldn't be made, over() passes its error on.
    if (!doc->encrypted() || !doc->security.handler)
        return data;
    return over(ctx, data, [&](ps_value source) {
        return crypt_decode_new(ctx, source, &doc->security, stream->number, stream->generation,
                                crypt_filter_of(ctx, doc, stream->dictionary));
    });
}

// ----- filters

// Takes over the reference to the file, unless it fails.
static ps_value filter_apply(rip_context* ctx, pdf_document* doc, ps_value file, ps_value filter, ps_value given) {
    const ps_holder name(ctx, pdf_resolve(ctx, doc, filter));
    if (!name.get().is_name())
        return rip_status::typecheck;
    // The same reference goes back to the caller, who carries on with it as if a filter had been
    // added.
    if (name.get() == "Crypt"_n) // done where the data was opened
        return file;
    // Missing and null parameters both reach the filter as the value of status ok. Anything else
    // must be a dictionary.
    const ps_holder params(ctx, given == ps_no_value ? ps_null : pdf_resolve(ctx, doc, given));
    ps_value dict = params.get();
    if (dict.is_null() || dict == ps_no_value)
        dict = rip_status::ok;
    else if (!ps_is_dict(dict))
        return rip_status::typecheck;
    else
        for (const dict_entry& entry : *dict.as<ps_dict>()) {
            if (!entry.used())
                continue;
            // This changes the dictionary itself: references are replaced by what they lead to,
            // and 4.0 becomes 4, while 0.5 stays real. The key is already there, so the put
            // replaces a value and adds no entry while the loop runs.
            const ps_value value = pdf_dict_resolve_in_place(ctx, doc, dict.as<ps_dict>(), entry.key);
            // Some writers give all numbers a decimal point, but filters want integers.
            if (int32_t whole; value.is_real() && ps_get_int_exact(value, &whole))
                static_cast<void>(ps_dict_put(ctx, dict.as<ps_dict>(), entry.key, ps_value::of_int(whole)));
        }
    return filter_create_by_name(ctx, file, name.get(), dict);
}

namespace {

// A chain of filters with the parameters of each.
struct filter_list {
    // Both are views of arrays or of a variable in the calling function, which must keep them
    // alive while the list is in use.
    std::span<const ps_value> names, params;
    // When there are fewer parameters than filters, the last ones serve the rest. With two
    // parameters the third filter, i = 2, gets params[1], and a single dictionary serves them all.
    // Without any, the result is null.
    ps_value param(size_t i) const { return params.empty() ? ps_null : params[std::min(i, params.size() - 1)]; }
};

} // namespace

// Puts the filters on the file in the order of the list, each reading from the one before, and
// returns the last. Without filters the file itself comes back. On success the result owns the
// caller's reference; on failure the caller still has it, which is what over() relies on.
ps_value pdf_filters_apply(rip_context* ctx, pdf_document* doc, ps_value file, ps_value filter, ps_value params) {
    const ps_holder names(ctx, filter == ps_no_value ? ps_null : pdf_resolve(ctx, doc, filter));
    const ps_holder given(ctx, params == ps_no_value ? ps_null : pdf_resolve(ctx, doc, params));
    ps_value name = names.get(), param = given.get();
    if (name.is_null() || name == ps_no_value)
        return file;
    filter_list list{};
    // The length of an array isn't compared with the number of filters here; filter_list::param()
    // evens out the difference.
    if (ps_is_array(param)) {
        const auto* array = param.as<ps_array>();
        list.params = {array->items, array->length};
    } else if (!param.is_null() && param != ps_no_value) {
        // Filters ignore what isn't meant for them.
        if (ps_is_array(name) && name.as<ps_array>()->length != 1 && !ctx->params.repair_broken_pdf)
            return rip_status::typecheck;
        list.params = {&param, 1};
    }
    // A filter that is neither name nor array is put into the list too, and filter_apply() refuses
    // it with typecheck. An empty array leaves the file as it is.
    if (ps_is_array(name))
        list.names = {name.as<ps_array>()->items, name.as<ps_array>()->length};
    else
        list.names = {&name, 1};
    // The first filter takes over the caller's file; later ones take over the one before them.
    ps_value result = file;
    for (size_t i = 0; i < list.names.size(); ++i) {
        const ps_value next = filter_apply(ctx, doc, result, list.names[i], list.param(i));
        if (next.is_error()) {
            // Releasing the last filter also releases what lies below it, down to the caller's
            // file. The extra reference has to be taken first, or the file could be closed before
            // the caller gets it back. While `result` is still that file, there is nothing to
            // undo.
            if (result != file) { // keeps the caller's file open and his
                ps_ref(file);
                ps_unref(ctx, result);
            }
            return next;
        }
        result = next;
    }
    return result;
}

// Filter and DecodeParms are passed on as they stand in the dictionary, since pdf_filters_apply()
// resolves them. If a filter fails, over() closes the raw data.
ps_value pdf_stream_open_decoded(rip_context* ctx, pdf_document* doc, pdf_stream* stream) {
    return over(ctx, pdf_stream_open_raw(ctx, doc, stream), [&](ps_value file) {
        return pdf_filters_apply(ctx, doc, file, ps_dict_get(stream->dictionary, "Filter"_n),
                                 ps_dict_get(stream->dictionary, "DecodeParms"_n));
    });
}

// For callers that have no document at hand. If there is no current one, pdf_stream_open_raw()
// answers invalidcontext.
ps_value pdf_current_stream_open(rip_context* ctx, pdf_stream* stream) {
    return pdf_stream_open_decoded(ctx, pdf_current_document(ctx), stream);
}

// The last filter decides, because its output is what a reader gets: [/ASCII85Decode /DCTDecode]
// makes an image, [/DCTDecode /FlateDecode] doesn't. Names are compared in full and items aren't
// resolved, so abbreviations must have been expanded before.
bool pdf_filter_makes_image(ps_value filter) {
    if (ps_is_array(filter) && filter.as<ps_array>()->length)
        filter = filter.as<ps_array>()->items[filter.as<ps_array>()->length - 1];
    return filter == "DCTDecode"_n || filter == "JPXDecode"_n || filter == "JBIG2Decode"_n ||
           filter == "CCITTFaxDecode"_n;
}

// Page content consists of operators, so a stream that ends in an image filter is refused with
// typecheck before its data are opened.
ps_value pdf_content_stream_open(rip_context* ctx, pdf_document* doc, pdf_stream* stream) {
    const ps_holder filter(ctx, pdf_dict_get_resolved(ctx, doc, stream->dictionary, "Filter"_n));
    return pdf_filter_makes_image(filter.get()) ? ps_value(rip_status::typecheck)
                                                : pdf_stream_open_decoded(ctx, doc, stream);
}

// Decodes up to the filter `stop` and leaves that one out, so the caller gets data still encoded
// for it. With [/ASCII85Decode /DCTDecode] and DCTDecode as the stop, the result is the JPEG file
// itself. If `stop` isn't in the list, all filters are applied.
ps_value pdf_stream_open_decoded_until(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_value stop) {
    const ps_dict* dict = stream->dictionary;
    const ps_holder names(ctx, pdf_dict_get_resolved(ctx, doc, dict, "Filter"_n));
    // Inline images may shorten the key to DP, which is consulted when DecodeParms is absent.
    const ps_value key = ps_dict_get(dict, "DecodeParms"_n) == ps_no_value ? "DP"_n : "DecodeParms"_n;
    const ps_holder given(ctx, pdf_dict_get_resolved(ctx, doc, dict, key));
    ps_value name = names.get(), param = given.get();
    const bool no_params = param.is_null() || param == ps_no_value;
    if (name.is_null() || name == ps_no_value)
        return pdf_stream_open_raw(ctx, doc, stream);
    if ((!name.is_name() && !ps_is_array(name)) || (!no_params && !ps_is_dict(param) && !ps_is_array(param)))
        return rip_status::typecheck;
    filter_list list{{&name, 1}, {}};
    if (ps_is_array(name))
        list.names = {name.as<ps_array>()->items, name.as<ps_array>()->length};
    if (ps_is_array(param))
        list.params = {param.as<ps_array>()->items, param.as<ps_array>()->length};
    else if (!no_params)
        list.params = {&param, 1};
    // Stricter than pdf_filters_apply(): without repair, two filters with an array of one
    // parameter give rangecheck. With repair, the last parameters are repeated.
    if (!list.params.empty() && list.params.size() != list.names.size() && !ctx->params.repair_broken_pdf)
        return rip_status::rangecheck;
    // Both this name and those in the list are expanded, so that DCT and DCTDecode are recognised
    // as the same filter.
    stop = pdf_filter_name_expand(ctx, stop);
    ps_value file = pdf_stream_open_raw(ctx, doc, stream);
    // The loop also ends when opening or a filter has failed. `file` then holds the error, and
    // that is returned.
    for (size_t i = 0; i < list.names.size() && ps_is_file(file); ++i) {
        const ps_holder filter(ctx, pdf_resolve(ctx, doc, list.names[i]));
        if (pdf_filter_name_expand(ctx, filter.get()) == stop)
            break;
        file = over(ctx, file,
                    [&](ps_value source) { return filter_apply(ctx, doc, source, filter.get(), list.param(i)); });
    }
    return file;
}

// The decoder of JPEG 2000 images asks the profile how many components it has.
static void resolve_profile(rip_context* ctx, pdf_document* doc, ps_dict* image) {
    // Both steps write into the image's own objects, because filter_create_by_name() is given no
    // document with which to follow a reference. In [/ICCBased 12 0 R] it is item 1 that leads to
    // the profile. A failure is ignored here.
    const ps_value space = pdf_dict_resolve_in_place(ctx, doc, image, "ColorSpace"_n);
    if (ps_is_array(space) && space.as<ps_array>()->length > 1 && space.as<ps_array>()->items[0] == "ICCBased"_n)
        static_cast<void>(pdf_array_resolve_in_place(ctx, doc, space.as<ps_array>(), 1));
}

// Opens an image fully decoded. It differs from pdf_stream_open_decoded() in that JPXDecode
// receives the image's dictionary as its parameters, wherever it stands in the list.
ps_value pdf_image_stream_open(rip_context* ctx, pdf_document* doc, pdf_stream* stream, ps_dict* image) {
    const ps_dict* dict = stream->dictionary;
    const ps_holder names(ctx, pdf_dict_get_resolved(ctx, doc, dict, "Filter"_n));
    const ps_holder given(ctx, pdf_dict_get_resolved(ctx, doc, dict, "DecodeParms"_n));
    const ps_value name = names.get();
    if (name.is_null() || name == ps_no_value)
        return pdf_stream_open_raw(ctx, doc, stream);
    const bool none = given.get().is_null() || given.get() == ps_no_value;
    if (name == "JPXDecode"_n) { // It has no parameters of its own.
        resolve_profile(ctx, doc, image);
        // filter_apply() treats `image` like any parameters, so the references among its entries
        // are resolved in place as well.
        return over(ctx, pdf_stream_open_raw(ctx, doc, stream),
                    [&](ps_value file) { return pdf_filters_apply(ctx, doc, file, name, image); });
    }
    if (!ps_is_array(name))
        return name.is_name() ? pdf_stream_open_decoded(ctx, doc, stream) : ps_value(rip_status::typecheck);
    const auto* filters = name.as<ps_array>();
    // One dictionary for several filters is an error unless files are repaired. The ordinary way
    // is taken because pdf_filters_apply() answers it with typecheck.
    if (!none && !ps_is_array(given.get()) && filters->length > 1 && !ctx->params.repair_broken_pdf)
        return pdf_stream_open_decoded(ctx, doc, stream);
    const auto* before = ps_is_array(given.get()) ? given.get().as<ps_array>() : nullptr;
    // The parameters are laid out anew, one place for each filter, so that the array in the
    // document stays as it was.
    ps_array* after = ps_array_new(ctx, filters->length, ctx->vm_mode);
    if (!after)
        return rip_status::VMerror;
    const ps_holder held(ctx, after);
    for (uint32_t i = 0; i < filters->length; ++i) {
        const ps_holder filter(ctx, pdf_resolve(ctx, doc, filters->items[i]));
        if (filter.get() == "JPXDecode"_n) {
            resolve_profile(ctx, doc, image);
            after->items[i] = ps_ref(ps_value(image));
        } else if (before && before->length) {
            // The same rule as in filter_list::param(): of two parameters, the second also serves
            // the third filter, min(2, 1) = 1. Each place in the new array needs a reference of
            // its own.
            after->items[i] = ps_ref(before->items[std::min(i, before->length - 1)]);
        } else if (!none && !before) {
            after->items[i] = ps_ref(given.get());
        }
    }
    return over(ctx, pdf_stream_open_raw(ctx, doc, stream),
                [&](ps_value file) { return pdf_filters_apply(ctx, doc, file, name, after); });
}

// ----- into strings

ps_value pdf_file_read_all(rip_context* ctx, ps_file* file, int64_t expected, uint32_t global) {
    // A picture of a few bytes can claim any size. The other filters are stopped when they unpack too much, and the
    // meshes of large plots have hundreds of megabytes.
    constexpr std::array<ps_value, 4> of_pictures = {"DCTDecode"_n, "JPXDecode"_n, "JBIG2Decode"_n, "CCITTFaxDecode"_n};
    // The bounds are 256 MB and 2 GB. A picture may unpack to the expected size, but the limit
    // stays between 256 MB and 1 GB: expecting 1000 bytes still allows 256 MB, expecting 3 GB
    // allows 1 GB. Other data may have 2 GB whatever was expected.
    constexpr int64_t least = int64_t{1} << 28, most = int64_t{1} << 31;
    const bool is_picture = std::ranges::find(of_pictures, file->body->name) != of_pictures.end();
    const size_t limit = static_cast<size_t>(is_picture ? std::clamp(expected, least, most / 2) : most);
    std::vector<uint8_t> bytes;
    // The expected size is a claim, so no more than 1 MB is set aside in advance, and a negative
    // one counts as 0. Beyond that the vector grows with the data that really arrive.
    bytes.reserve(static_cast<size_t>(std::clamp<int64_t>(expected, 0, 1 << 20)));
    file_step step;
    do
        step = ps_file_gather(ctx, file, bytes, limit);
    while (step == file_step::wait);
    if (mem_was_excessive(ctx)) // The page has failed, so nobody needs what was read until then.
        return rip_status::VMerror;
    // With repair, a failure is forgiven once the expected bytes are there: 320 bytes read where
    // 300 were expected are kept. Without repair, or with nothing read, it is an ioerror.
    const auto size = static_cast<int64_t>(bytes.size());
    const bool enough = ctx->params.repair_broken_pdf && size >= expected;
    if (step == file_step::failed && (!enough || bytes.empty()))
        return rip_status::ioerror;
    // Some writers leave out the end mark behind the last byte.
    if ((size != expected || bytes.empty()) && (step == file_step::failed || file->body->cut_short))
        rip_report_loss(ctx, loss_of_data);
    ps_string* text = ps_string_from(ctx, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}, global);
    return text ? ps_value(text) : ps_value(rip_status::VMerror);
}

// The file is released as soon as its bytes are in the string. If it can't be opened, that error
// is the result.
ps_value pdf_stream_read_all(rip_context* ctx, pdf_document* doc, pdf_stream* stream, int64_t expected,
                             uint32_t global) {
    const ps_holder file(ctx, pdf_stream_open_decoded(ctx, doc, stream));
    return ps_is_file(file.get()) ? pdf_file_read_all(ctx, ps_as_file(file.get()), expected, global) : file.get();
}

ps_value pdf_profile_read(rip_context* ctx, pdf_document* doc, pdf_stream* stream, uint32_t global) {
    const ps_holder file(ctx, pdf_stream_open_decoded(ctx, doc, stream));
    if (!ps_is_file(file.get()))
        return ps_ref(file.get());
    // Nothing is known of the size, so 0 is expected. With repair, a single byte before a failure
    // is then enough, and broken profiles get as far as the test below.
    ps_holder data(ctx, pdf_file_read_all(ctx, ps_as_file(file.get()), 0, global));
    // The end of data that break off is often a curve's, and makes all black, even where their length is right.
    constexpr size_t part_of_header = 127;
    // This can be asked only after reading, when the filters have met the end of their data, and
    // while the holder still keeps the file open.
    const bool breaks_off = ps_as_file(file.get())->body->error || filter_is_cut_short(ps_as_file(file.get()));
    if (!breaks_off || !ps_is_string(data.get()))
        return data.release();
    // An ICC header has 128 bytes, so what is returned doesn't even hold a whole one, let alone
    // the curves behind it.
    ps_string* part = ps_string_from(ctx, data.get().as<ps_string>()->text().substr(0, part_of_header), global);
    return part ? ps_value(part) : ps_value(rip_status::VMerror);
}

// ----- abbreviations of inline images

static ps_value expand(rip_context* ctx, ps_value value, std::span<const std::pair<ps_value, ps_value>> names) {
    // A name that isn't in the table comes back unchanged, so full names may be passed too. Arrays
    // are changed in place, after vm_array_prepare_write() has allowed it; if it fails, the array
    // stays as it was. Names in nested arrays aren't looked up.
    if (value.is_name()) {
        for (const auto& [abbreviation, full] : names)
            if (value == abbreviation)
                return full;
    } else if (ps_is_array(value) && !failed(vm_array_prepare_write(ctx, value.as<ps_array>()))) {
        for (ps_value& item : *value.as<ps_array>())
            if (item.is_name())
                item = expand(ctx, item, names);
    }
    return value;
}

// [/A85 /DCT] becomes [/ASCII85Decode /DCTDecode], in the same array.
ps_value pdf_filter_name_expand(rip_context* ctx, ps_value value) {
    static constexpr std::pair<ps_value, ps_value> names[] = {
        {"AHx"_n, "ASCIIHexDecode"_n}, {"A85"_n, "ASCII85Decode"_n}, {"CCF"_n, "CCITTFaxDecode"_n},
        {"DCT"_n, "DCTDecode"_n},      {"Fl"_n, "FlateDecode"_n},    {"LZW"_n, "LZWDecode"_n},
        {"RL"_n, "RunLengthDecode"_n},
    };
    return expand(ctx, value, names);
}

// [/I /RGB 255 ...] becomes [/Indexed /DeviceRGB 255 ...], and items that aren't names are left
// alone.
ps_value pdf_colorspace_name_expand(rip_context* ctx, ps_value value) {
    static constexpr std::pair<ps_value, ps_value> names[] = {
        {"CMYK"_n, "DeviceCMYK"_n}, {"G"_n, "DeviceGray"_n}, {"RGB"_n, "DeviceRGB"_n}, {"I"_n, "Indexed"_n}};
    if (value == "I"_n) // An indexed space is always an array, so this is the name of a resource.
        return value;
    return expand(ctx, value, names);
}

} // namespace rip
