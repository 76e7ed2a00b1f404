/*
 * Turns a finished image, whose samples are already filtered, into the PostScript text that paints
 * it. On an ordinary page the operands go first and the data follow the operator inline; in a
 * captured procedure the data become an array of strings; a kept image has its data defined as
 * resources and its operands refer to them by key. Each route first records which parts and
 * language level the call needs. Write failures gather in the output text, so the steps run on
 * without checking one another.
 */
#include "rip/translator/imagetext.h"

#include "rip/translator/canvas.h"
#include "rip/translator/job.h"

namespace rip {
namespace {

// Any layout other than plain or delta counts as masked, including one added to the enumeration
// later.
bool has_mask_in_rows(const xlat_sample_format& format) {
    return format.layout != xlat_row_layout::plain && format.layout != xlat_row_layout::delta;
}

void note_needs(const xlat_options& options, const xlat_image_call& call, xlat_uses& uses) {
    const bool masked = call.mask || has_mask_in_rows(call.samples->format);
    uses.need(xlat_part::images);
    // An unmasked image asks for level 2 at most, even in a level 3 job; a Flate filter then asks
    // for level 3 separately.
    uses.need_level(masked ? options.level : std::min(options.level, 2));
    if (masked)
        uses.need(xlat_part::masked_images);
    if (call.samples->filter.name == "Flate")
        uses.need_level(3);
    if (call.spot)
        uses.need(xlat_part::custom_colour_images);
    if (call.is_hifi)
        uses.need(xlat_part::hifi_colour_images);
    uses.cmyk_extension |= options.level == 1 && (call.samples->format.components > 1 || call.spot);
}

void put_decode_values(const xlat_image_call& call, xlat_text& out) {
    // An empty decode array stands for 0 1 per component, so three components give 0 1 0 1 0 1. A
    // filled one must hold two values for each component.
    for (size_t i = 0; i < 2 * static_cast<size_t>(call.samples->format.components); ++i)
        out << xlat_real{call.decode.empty() ? static_cast<float>(i % 2) : call.decode[i]} << ' ';
}

// The operands behind the filters, for level 2 and above.
void put_operands(const xlat_image_call& call, xlat_text& out) {
    const xlat_sample_format& format = call.samples->format;
    if (call.is_stencil) {
        out << int{call.interpolate} << ' ' << format.width << ' ' << format.height;
        return;
    }
    // The last number tells the two forms apart: 1 stands alone for 8 bits with default decoding,
    // while 0 lies above the decode values and the depth. One 4-bit component with default
    // decoding gives 0 1 4 0.
    if (call.decode.empty() && format.bits == 8) {
        out << " 1 ";
    } else {
        put_decode_values(call, out);
        out << format.bits << "  0 ";
    }
    out << int{call.interpolate} << ' ';
    if (call.mask || has_mask_in_rows(format))
        out << int{call.mask_interpolate} << ' ';
    out << format.width << ' ' << format.height << ' ';
    if (call.mask)
        out << call.mask->format.width << ' ' << call.mask->format.height << ' ';
    out << format.components;
}

// The data lie between two comments, so that programs which rearrange pages can step over them.
void put_data_section(const xlat_options& options, xlat_text& section, const char* kind, xlat_text& out) {
    // The size counts the whole section, operator line and closing newline included, and is taken
    // before the section is spliced away.
    if (options.comments)
        out << "%%BeginData: " << section.size() << ' ' << kind << " Bytes\n";
    out.splice(section);
    if (options.comments)
        out << "%%EndData\n";
}

// ----- in the page's own file

// Decoders may read more or less than their data, so a filter with a certain end lies beneath them.
void put_filters(const xlat_options& options, const xlat_samples& samples, xlat_text& out) {
    // The image's own filter is named before the transport filter, so unparametrised Flate in a
    // text job gives /FlateDecode /ASCII85Decode. Only the opening bracket is written, which
    // leaves a mark on the stack below the names.
    const xlat_filter& filter = samples.filter;
    out << '[';
    if (!filter.name.empty())
        out << '/' << filter.name << "Decode" << (filter.decode.empty() ? " " : "<<" + filter.decode + ">>");
    // The byte count comes from the samples, so this must run before put_data splices them out.
    if (options.binary)
        out << "/SubFileDecode<</EODString()/EODCount " << samples.data.size() << ">>";
    else
        out << "/ASCII85Decode ";
}

void put_data(const xlat_job& job, xlat_samples& samples, xlat_text& out) {
    if (job.options.binary)
        out.splice(samples.data);
    else if (job.options.level > 1)
        xlat_put_ascii85(job.ctx, out, samples.data);
    else
        out.fail(
            samples.data.read([&out](std::string_view piece) { return (out << xlat_hex{piece} << "\n").status(); }));
}

// The layout decides first: a mask within the rows outranks every other property. After that a
// separate mask outranks a stencil, then hifi, then spot colour.
const char* procedure_of(const xlat_image_call& call) {
    switch (call.samples->format.layout) {
    case xlat_row_layout::runs:
        return "bmask";
    case xlat_row_layout::mask_bits:
        return "mskimg2";
    case xlat_row_layout::mask_bytes:
        return "mskimg";
    default:
        if (call.mask || call.is_stencil)
            return call.mask ? "mskimg3" : "msk";
        if (call.is_hifi)
            return "hfimg";
        return call.spot ? "ccimg" : "img";
    }
}

// Writes the operands to `out` but returns the operator's name, because the caller must put that
// inside the counted data section.
const char* put_level1_operands(const xlat_options& options, const xlat_image_call& call, xlat_text& out) {
    const xlat_sample_format& format = call.samples->format;
    if (static_cast<size_t>(format.width) > xlat_longest_string)
        out.fail(rip_status::limitcheck);
    out << format.width << ' ' << format.height << ' ';
    // One component is written as 8, several as their number: 100 by 50 pixels give 100 50 8 or,
    // with three components, 100 50 3.
    if (!call.is_stencil)
        out << (format.components == 1 ? 8 : format.components) << ' ';
    out << "/rd" << (options.binary ? "" : "h") << (format.layout == xlat_row_layout::delta ? "enc\n" : "\n");
    if (call.is_stencil || format.components > 1)
        return call.is_stencil ? "msk1" : "cimg1";
    return call.spot ? "ccimg1" : "img1";
}

void put_in_file(xlat_job& job, const xlat_image_call& call, xlat_text& out) {
    const xlat_options& options = job.options;
    // The section is built apart because its length has to be known before the comment that opens
    // it.
    xlat_text section(job.spool);
    if (call.spot)
        out << xlat_string{*call.spot};
    if (options.level == 1) {
        section << put_level1_operands(options, call, out) << '\n';
    } else {
        put_filters(options, *call.samples, out);
        if (call.mask)
            put_filters(options, *call.mask, out);
        put_operands(call, out);
        out << '\n';
        section << procedure_of(call) << '\n';
    }
    // The mask's data precede the image's, although its filters were written after them.
    if (call.mask)
        put_data(job, *call.mask, section);
    put_data(job, *call.samples, section);
    section << '\n';
    const char* text_kind = options.level == 1 ? "Hex" : "ASCII";
    put_data_section(options, section, options.binary ? "Binary" : text_kind, out);
}

// ----- in procedures, where the data are an array of strings

void put_strings(const xlat_job& job, const xlat_text& data, xlat_text& out) {
    // Strings are filled to this length across piece boundaries. At level 2, 120000 bytes become
    // strings of 52424, 52424 and 15152.
    const size_t longest = job.options.level == 1 ? 32763 : 52424;
    std::string string;
    const auto end_string = [&] {
        xlat_put_data_string(job.ctx, job.options, out, string);
        out << '\n';
        string.clear();
    };
    out << '[';
    out.fail(data.read([&](std::string_view piece) {
        while (!piece.empty()) {
            const size_t taken = std::min(piece.size(), longest - string.size());
            string += piece.substr(0, taken);
            piece.remove_prefix(taken);
            if (string.size() == longest)
                end_string();
        }
        return out.status();
    }));
    if (!string.empty())
        end_string();
    out << "()] /ilarray ~ /ilindex 0 ;\n";
}

void put_in_procedure(xlat_job& job, const xlat_image_call& call, xlat_text& out) {
    // Each call yields the string at ilindex and moves the index on by one, starting from the 0
    // that put_strings writes. A procedure is scanned whole before it runs, so data could not
    // follow the operator inline.
    constexpr std::string_view source = "{ilarray ilindex get ilindex 1 add /ilindex ~}";
    const xlat_sample_format& format = call.samples->format;
    const xlat_filter& filter = call.samples->filter;
    xlat_text matrix;
    // Maps the unit square to the sample grid, with the first row at y = 0.
    matrix << '[' << format.width << " 0 0 " << format.height << " 0 0]";
    put_strings(job, call.samples->data, out);
    if (job.options.level == 1) {
        out << format.width << ' ' << format.height;
        if (!call.is_stencil)
            out << ' ' << (format.components == 1 ? 8 : format.components);
        out << matrix << source;
    } else {
        out << "<< /ImageType 1/Width " << format.width << "/Height " << format.height << "/BitsPerComponent "
            << format.bits << (call.interpolate ? "/Interpolate true" : "") << "/Decode [";
        // In an image mask, this decoding paints the samples that are 1.
        if (call.is_stencil)
            out << "1 0";
        else
            put_decode_values(call, out);
        out << "]\n/ImageMatrix " << matrix << "/DataSource\n" << source << " bind ";
        // Here the filter is applied on the spot, so its parameters come before its name, the
        // reverse of put_filters.
        if (!filter.name.empty())
            out << (filter.decode.empty() ? "" : "<<" + filter.decode + ">> ") << '/' << filter.name
                << "Decode filter ";
        out << ">>";
    }
    if (call.is_stencil)
        out << (job.options.level == 1 ? "ilmsk\n" : "ilcmsk\n");
    else
        out << (format.components == 1 ? "ilimg\n" : "ilcimg\n");
}

} // namespace

void xlat_put_image(xlat_writer& writer, const xlat_image_call& call) {
    xlat_job& job = writer.canvas.job;
    note_needs(job.options, call, writer.uses);
    if (writer.canvas.is_captured())
        put_in_procedure(job, call, writer.out);
    else
        put_in_file(job, call, writer.out);
}

// `uses` is a copy, so the level 3 added below goes with this resource and leaves the caller's
// needs alone.
static const xlat_resource& keep_data(xlat_job& job, xlat_samples& samples, xlat_uses uses) {
    const xlat_filter& filter = samples.filter;
    xlat_text entry(job.spool), section(job.spool);
    // The two arrays run in step, names and then parameters, in decoding order. Flate without
    // parameters gives [/ASCII85Decode /FlateDecode] [null null].
    if (filter.name.empty())
        entry << "[/ASCII85Decode] [null]\n";
    else
        entry << "[/ASCII85Decode /" << filter.name << "Decode] [null "
              << (filter.decode.empty() ? "null" : "<<" + filter.decode + ">>") << "]\n";
    put_data(job, samples, section << "rimgd\n");
    put_data_section(job.options, section << '\n', "ASCII", entry);
    uses.need_level(3);
    return job.resources.define(xlat_kind::image, entry, uses);
}

// Builds text that can be written again for each repeat: the operands, the mask's key if there is
// one, the image's key, then the operator. The image's own needs travel with the resources, and
// `uses` receives just those resources.
void xlat_keep_image(xlat_job& job, const xlat_image_call& call, xlat_text& operands, xlat_uses& uses) {
    xlat_uses needs;
    note_needs(job.options, call, needs);
    put_operands(call, operands);
    const auto keep = [&](xlat_samples& samples) {
        const xlat_resource& resource = keep_data(job, samples, needs);
        // Carries a failed definition into the operands, where the caller can find it.
        operands.fail(resource.definition.status());
        operands << ' ' << xlat_key{resource};
        uses.need(resource);
    };
    if (call.mask)
        keep(*call.mask);
    keep(*call.samples);
    if (call.mask)
        operands << " rmskimg3\n";
    else
        operands << (has_mask_in_rows(call.samples->format) ? " rbmask\n" : " rimg\n");
}

} // namespace rip
