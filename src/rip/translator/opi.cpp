/*
 * Brackets pictures in the translated text with the comments of OPI 1.3 or 2.0, so that a server
 * can put its own picture there. xlat_opi_begin and xlat_opi_place push a level on
 * canvas.opi_levels; xlat_opi_end pops the newest and writes the closing text for its version, so
 * the calls must nest. A level is also pushed when OPI is off, which keeps the pairs matched.
 * Values are read and checked before any writer is touched, and then all writers of the canvas get
 * the same brackets. For version 2.0 the inks can also become a PostScript procedure, OPIimage.
 */
#include "rip/translator/opi.h"

#include "rip/fonts/entries.h"
#include "rip/kernel/names.h"
#include "rip/translator/canvas.h"
#include "rip/translator/encoding.h"
#include "rip/translator/job.h"

#include <algorithm>

namespace rip {
namespace {

// A key for which no name is found counts as absent.
ps_value entry(rip_context* ctx, const ps_dict* dict, std::string_view key) {
    const ps_value name = ps_name_find(ctx, key);
    return name.is_name() ? font_entry(dict, name) : ps_no_value;
}

std::string_view text_of(rip_context* ctx, ps_value value) {
    if (ps_is_string(value))
        return value.as<ps_string>()->text();
    return value.is_name() ? ps_name_chars(ctx, value) : std::string_view();
}

// ----- comments

void put_value(rip_context* ctx, ps_value value, xlat_text& out, int depth) {
    constexpr size_t longest_line = 150;
    if (value.is_int()) {
        out << value.integer();
    } else if (value.is_real()) {
        out << xlat_number{value.real(), 4, false};
    } else if (value.is_bool()) {
        out << (value.is_true() ? "true" : "false");
    } else if (ps_is_string(value)) {
        out << xlat_string{text_of(ctx, value)};
    } else if (value.is_name()) {
        out << xlat_comment{text_of(ctx, value)};
    } else if (ps_is_array(value) && depth < 2) {
        // Nested arrays are flattened and only two levels are followed. [[1 2] [3 4]] gives "1 2 3
        // 4", a third level is left out, and an array that contains itself can't recurse forever.
        for (const ps_value& element : *value.as<ps_array>()) {
            if (&element != value.as<ps_array>()->begin())
                out << (out.column() > longest_line ? "\n%%+ " : " ");
            put_value(ctx, element, out, depth + 1);
        }
    }
}

struct comment_row {
    const char *key, *comment;
};

void put_comments(rip_context* ctx, const ps_dict* values, std::string_view prefix, std::span<const comment_row> rows,
                  xlat_text& out) {
    for (const auto [key, comment] : rows)
        if (const ps_value value = entry(ctx, values, key); value != ps_no_value) {
            put_value(ctx, value, out << prefix << comment << ": ", 0);
            out << '\n';
        }
}

// A string, or a file specification.
rip_status read_file_name(rip_context* ctx, const ps_dict* values, std::string_view& name) {
    ps_value given = entry(ctx, values, "F");
    // The first key found replaces the dictionary, and the ps_is_dict test then skips the others:
    // of Mac and Unix, Mac is taken. A missing name isn't an error but an empty text.
    for (const char* key : {"F", "DOS", "Mac", "Unix"})
        if (ps_is_dict(given) && entry(ctx, given.as<ps_dict>(), key) != ps_no_value)
            given = entry(ctx, given.as<ps_dict>(), key);
    name = text_of(ctx, given);
    return ps_is_dict(given) ? rip_status::typecheck : rip_status::ok;
}

void put_version_1_3(rip_context* ctx, const ps_dict* values, std::string_view file, xlat_text& out) {
    static constexpr comment_row rows[] = {
        {"ID", "ALDImageID"},
        {"Comments", "ALDObjectComments"},
        {"Size", "ALDImageDimensions"},
        {"CropRect", "ALDImageCropRect"},
        {"CropFixed", "ALDImageCropFixed"},
        {"Position", "ALDImagePosition"},
        {"Resolution", "ALDImageResolution"},
        {"ColorType", "ALDImageColorType"},
        {"Color", "ALDImageColor"},
        {"Tint", "ALDImageTint"},
        {"Overprint", "ALDImageOverprint"},
        {"ImageType", "ALDImageType"},
        {"GrayMap", "ALDImageGrayMap"},
        {"Transparency", "ALDImageTransparency"},
    };
    out << "%ALDImageFileName: " << xlat_comment{file} << '\n';
    put_comments(ctx, values, "%", rows, out);
    out << "%%BeginObject: image\n";
}

// ----- version 2.0

struct ink_list {
    // This type holds when no inks are given, and then no OPIimage is defined.
    std::string_view type = "full_color";
    std::vector<std::pair<std::string_view, float>> inks;

    // The value is a name, or an array of the name and pairs of an ink and its tint. The comments of OPI, but not the
    // dictionaries of PDF, have the number of pairs behind the name.
    rip_status read(rip_context* ctx, ps_value given) {
        if (given == ps_no_value)
            return rip_status::ok;
        // A lone name is read as an array of one item.
        const std::span<const ps_value> items =
            ps_is_array(given) ? std::span<const ps_value>(*given.as<ps_array>()) : std::span(&given, 1);
        if (items.empty() || !items[0].is_name())
            return rip_status::typecheck;
        type = text_of(ctx, items[0]);
        // In [/monochrome 2 (Cyan) 0.5 (Black) 1] the count is skipped and the pairs begin at
        // index 2; without a count they begin at 1. The count isn't compared with the pairs, and a
        // last item without a partner is ignored.
        for (size_t i = items.size() > 1 && items[1].is_int() ? 2 : 1; i + 1 < items.size(); i += 2) {
            float tint = 0;
            if (!ps_is_string(items[i]) || !ps_get_unit_float(items[i + 1], &tint))
                return rip_status::typecheck;
            inks.emplace_back(text_of(ctx, items[i]), tint);
        }
        return type == "monochrome" && inks.empty() ? rip_status::rangecheck : rip_status::ok;
    }
};

// Defines OPIimage, with which a server paints a gray picture in the inks that are asked for.
class ink_procedure_writer {
public:
    ink_procedure_writer(const xlat_job& owner, xlat_text& text, xlat_uses& needs)
        : job(owner), out(text), uses(needs) {}

    // The order of the cases matters. A lone Black or a lone spot ink is handled before the
    // general cases, and DeviceN, which needs level 3, is left for more than four inks or a
    // mixture that isn't all process colorants.
    void write(const ink_list& list) {
        const auto& inks = list.inks;
        const auto is_process = [](const auto& ink) { return xlat_process_index(ink.first).has_value(); };
        if (list.type == "registration") {
            begin(2) << " [/Separation /All /DeviceCMYK { dup dup dup } ] setcolorspace \n";
        } else if (list.type != "monochrome") {
            return;
        } else if (inks.size() == 1 && inks[0].first == "Black") {
            if (inks[0].second < 1)
                return end_with_table(begin(2) << " [ /Indexed [ /DeviceGray ] 255 \n", {inks[0].second});
            begin(2) << "/DeviceGray setcolorspace \n";
        } else if (inks.size() == 1 && !is_process(inks[0])) {
            // The tint transform turns a tint t into 0 0 0 t, so a device without this ink shows
            // it as black.
            begin(2) << "[ /Separation " << xlat_string{inks[0].first}
                     << " /DeviceCMYK { 0 0 0 4 -1 roll } ] setcolorspace \n";
        } else if (inks.size() > 4 || !std::ranges::all_of(inks, is_process)) {
            return write_devicen(list);
        } else {
            // Inks that aren't listed stay 0, and a repeated ink keeps its last tint. The index
            // must follow the component order of DeviceCMYK, as the table is written in the order
            // of this vector.
            std::vector<float> tints(4);
            for (const auto& [name, tint] : inks)
                tints[*xlat_process_index(name)] = tint;
            return end_with_table(begin(2) << "[ /Indexed [ /DeviceCMYK ] 255 \n", tints);
        }
        end(false);
    }

private:
    // The procedure stays open until `end` closes it. The level is noted in the uses and is also
    // tested when the procedure runs.
    xlat_text& begin(int32_t level) {
        uses.need_level(level);
        return out << "userdict /OPIimage { languagelevel " << level << " lt { \n    (%%[This file requires a "
                   << (level == 2 ? "PostScript Level2" : "PostScript3")
                   << " compatible interpreter]%%)=flush stop } if\n";
    }

    void write_devicen(const ink_list& list) {
        std::vector<float> tints;
        begin(3) << "[/Indexed [ /DeviceN [ ";
        for (const auto& [name, tint] : list.inks) {
            out << xlat_string{name} << ' ';
            tints.push_back(tint);
        }
        out << "] \n /DeviceCMYK { ";
        // One pop for each ink clears the operands before the four CMYK values are pushed. Another
        // number of pops would leave the stack unbalanced.
        for (size_t i = 0; i < tints.size(); ++i)
            out << " pop ";
        end_with_table(out << " 0  0  0  1  } ] 255 \n", tints);
    }

    void end_with_table(xlat_text& text, const std::vector<float>& tints) {
        std::string table;
        // An entry has one byte for each tint, so four tints make 256 * 4 = 1024 bytes. Products
        // are cut to whole numbers: entry 255 at tint 0.5 gives 127.5 and is stored as 127.
        for (int entry = 0; entry < 256; ++entry)
            for (const float tint : tints)
                table += static_cast<char>(static_cast<int>(static_cast<float>(entry) * tint));
        xlat_put_data_string(job.ctx, job.options, text, table);
        text << " ] setcolorspace \n";
        end(true);
    }

    void end(bool indexed) {
        // If image was called with five operands, they are gathered into a dictionary, the last
        // one first because it is on top of the stack. Samples of an indexed space are table
        // indexes, so Decode runs to 255 instead of 1.
        out << " dup type /dicttype ne \n    {\n        7 dict begin\n        /DataSource exch def\n"
               "        /ImageMatrix exch def\n        /BitsPerComponent exch def\n        /Height exch def\n"
               "        /Width exch def\n        /Decode [ 0 "
            << (indexed ? 255 : 1) << " ] def\n        /ImageType 1 def\n        currentdict end\n    }\n";
        // A dictionary that came ready gets its Decode scaled, so [0 1] becomes [0 255]. A
        // read-only one is copied first, since the put would fail on it; the copy goes to global
        // or local memory, wherever the original is.
        if (indexed)
            out << "    {\n    dup wcheck not { currentglobal exch dup gcheck setglobal dup length dict copy exch "
                   "setglobal  } if \n    dup /Decode 2 copy get aload pop 255 mul cvi exch 255 mul cvi exch 2 array "
                   "astore put \n    }\n";
        // The operator is taken from systemdict, so a redefinition of image elsewhere isn't
        // called.
        out << (indexed ? "    ifelse\n" : "    if\n") << "    systemdict /image get exec \n} put\n";
    }

    const xlat_job& job;
    xlat_text& out;
    xlat_uses& uses;
};

void put_version_2_0(rip_context* ctx, const ps_dict* values, std::string_view file, const ink_list& inks,
                     xlat_text& out) {
    static constexpr comment_row rows[] = {{"MainImage", "MainImage"},
                                           {"Size", "ImageDimensions"},
                                           {"CropRect", "ImageCropRect"},
                                           {"Overprint", "ImageOverprint"}};
    out << "%%BeginOPI: 2.0\n%%ImageFileName: " << xlat_string{file} << '\n';
    put_comments(ctx, values, "%%", rows, out);
    if (entry(ctx, values, "Inks") == ps_no_value)
        return;
    out << "%%ImageInks: " << xlat_comment{inks.type};
    if (!inks.inks.empty())
        out << ' ' << inks.inks.size();
    for (const auto& [name, tint] : inks.inks)
        out << ' ' << xlat_string{name} << ' ' << xlat_number{tint, 4, false};
    out << '\n';
}

// A server finds the picture's place as the unit square. The stand-in sets a matrix of its own.
void open_included_image(xlat_writer& writer, const ps_dict* values, const ink_list& inks, const rip_matrix& square) {
    static constexpr comment_row rows[] = {{"IncludedImageDimensions", "IncludedImageDimensions"},
                                           {"IncludedImageQuality", "IncludedImageQuality"}};
    const xlat_canvas& canvas = writer.canvas;
    // The save comes before the enclosure is opened, and xlat_opi_end restores after closing it,
    // so that what the picture leaves in memory is undone.
    writer.out << "userdict /drunopisavestate save put ";
    writer.open_enclosure();
    writer.set_matrix(canvas.from_engine(square));
    writer.out << "0 0 1 1 rea W\n";
    ink_procedure_writer(canvas.job, writer.out, writer.uses).write(inks);
    writer.out << "%%BeginIncludedImage\n";
    put_comments(canvas.ctx, values, "%%", rows, writer.out);
    writer.set_matrix(identity_matrix);
    // Full-colour pictures get no OPIimage, so `where` looks for it first. undef is an operator of
    // level 2, hence the test of the level.
    writer.out << (canvas.job.options.level > 1 ? "/OPIimage where {/OPIimage undef }{}?\n" : "");
}

} // namespace

rip_status xlat_opi_begin(xlat_canvas& canvas, const ps_dict* versions, const rip_matrix& square,
                          bool ends_with_image) {
    rip_context* ctx = canvas.ctx;
    const ps_value old = entry(ctx, versions, "1.3"), recent = entry(ctx, versions, "2.0");
    const ps_value given = ps_is_dict(old) ? old : recent;
    if (!canvas.job.options.opi || !ps_is_dict(given)) {
        canvas.opi_levels.push_back({xlat_opi_version::none, ends_with_image});
        return rip_status::ok;
    }
    const ps_dict* values = given.as<ps_dict>();
    std::string_view file;
    ink_list inks;
    // Until the push below, an error leaves no level behind. Calling xlat_opi_end after such an
    // error would close an outer level instead.
    RETURN_IF_FAILED(read_file_name(ctx, values, file));
    RETURN_IF_FAILED(given == old ? rip_status::ok : inks.read(ctx, entry(ctx, values, "Inks")));
    for (xlat_writer& writer : canvas.writers)
        RETURN_IF_FAILED(writer.begin_mark());

    canvas.opi_levels.push_back({given == old ? xlat_opi_version::v1_3 : xlat_opi_version::v2_0, ends_with_image});
    for (xlat_writer& writer : canvas.writers) {
        writer.set_matrix(identity_matrix);
        // A comment ends with its line, and the rest of a broken one would run as PostScript.
        writer.out.wrap(0);
        if (given == old) {
            put_version_1_3(ctx, values, file, writer.out);
            writer.open_enclosure();
        } else {
            put_version_2_0(ctx, values, file, inks, writer.out);
            open_included_image(writer, values, inks, square);
        }
    }
    return canvas.status();
}

// The inks are checked even if OPI is off, so bad ones fail either way. No %%BeginOPI is written
// here, though xlat_opi_end writes %%EndOPI for this level, so the opening comments must already
// be in the text.
rip_status xlat_opi_place(xlat_canvas& canvas, ps_value given_inks, const rip_matrix& square) {
    ink_list inks;
    RETURN_IF_FAILED(inks.read(canvas.ctx, given_inks));
    if (!canvas.job.options.opi) {
        canvas.opi_levels.push_back({xlat_opi_version::none, false});
        return rip_status::ok;
    }
    for (xlat_writer& writer : canvas.writers)
        RETURN_IF_FAILED(writer.begin_mark());
    canvas.opi_levels.push_back({xlat_opi_version::v2_0, false});
    for (xlat_writer& writer : canvas.writers)
        open_included_image(writer, nullptr, inks, square);
    return canvas.status();
}

void xlat_opi_end(xlat_canvas& canvas) {
    if (canvas.opi_levels.empty())
        return;
    const xlat_opi_version version = canvas.opi_levels.back().version;
    canvas.opi_levels.pop_back();
    for (xlat_writer& writer : canvas.writers) {
        if (version == xlat_opi_version::v1_3) {
            writer.close_enclosure("");
            writer.out << "%%EndObject\n";
        } else if (version == xlat_opi_version::v2_0) {
            writer.close_enclosure("\n%%EndIncludedImage\n");
            writer.out << "userdict /drunopisavestate get restore\n%%EndOPI\n";
        }
    }
}

void xlat_opi_end_image(xlat_canvas& canvas) {
    // Only the newest level is looked at. If it doesn't end with an image, it stays open, and so
    // do those below it.
    if (!canvas.opi_levels.empty() && canvas.opi_levels.back().ends_with_image)
        xlat_opi_end(canvas);
}

// Levels that wrote nothing are dropped as well. It has to run before a canvas's text is taken, or
// a bracket would stay open in the file.
void xlat_opi_end_all(xlat_canvas& canvas) {
    while (!canvas.opi_levels.empty())
        xlat_opi_end(canvas);
}

void xlat_opi_comment(xlat_canvas& canvas, std::string_view prefix, std::string_view key, ps_value value) {
    for (xlat_writer& writer : canvas.writers) {
        if (!canvas.job.options.opi)
            return;
        // Pending output goes first, so that the comment keeps its place among the marks.
        writer.flush();
        writer.out.wrap(0);
        writer.out << prefix << xlat_comment{key} << (value == ps_no_value ? "" : ": ");
        put_value(canvas.ctx, value, writer.out, 0);
        writer.out << '\n';
    }
}

} // namespace rip
