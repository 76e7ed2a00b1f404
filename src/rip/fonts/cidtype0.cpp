// CIDFonts of type 0: glyphs and subroutines lie in one long run of bytes, or one by one in GlyphDirectory.
#include "rip/fonts/charstrings.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/entries.h"
#include "rip/kernel/file.h"

namespace rip {

namespace {

// The binary data follows the font's text in its file, which is closed soon afterwards.
rip_status read_cid_file(rip_context* ctx, ps_dict* font, byte_buffer& data) {
    ps_file* file = ps_as_file(font_entry(font, "CIDFile"_n));
    const int32_t length = font_int_entry(font, "GlyphData"_n, -1);
    if (length < 0)
        return rip_status::invalidfont;
    // Without CIDFileOffset the data start where the file stands now. That position is lost once
    // the file moves on or is closed, so the offset is stored in the font at the end for later
    // reads.
    const int64_t offset = font_int_entry(font, "CIDFileOffset"_n, static_cast<int32_t>((*file)->position()));
    const ps_holder own(ctx, ps_file_open(ctx, (*file)->file_name, mode_read));
    if (!ps_is_file(own.get()))
        return rip_status::invalidfont;
    ps_file* reopened = ps_as_file(own.get());
    if (failed(ps_file_seek(ctx, reopened, offset)) || failed(read_rest(ctx, reopened, data)) ||
        data.size() < static_cast<size_t>(length))
        return rip_status::invalidfont;
    data.resize(static_cast<size_t>(length));
    return ps_dict_give(ctx, font, "CIDFileOffset"_n, ps_value::of_int(offset));
}

// GlyphData can be a string, an array of strings, as one PostScript string holds at most 65535
// bytes, or the length of the data in CIDFile. With none of these, `data` stays empty without an
// error, and `read` then accepts the font only if it has a GlyphDirectory.
rip_status read_glyph_data(rip_context* ctx, ps_dict* font, byte_buffer& data) {
    const ps_value source = font_entry(font, "GlyphData"_n);
    const auto append = [&](font_bytes bytes) { data.insert(data.end(), bytes.begin(), bytes.end()); };
    if (ps_is_array(source))
        for (ps_value v : *source.as<ps_array>())
            append(string_bytes(v));
    else if (ps_is_string(source))
        append(string_bytes(source));
    else if (ps_is_file(font_entry(font, "CIDFile"_n)))
        return read_cid_file(ctx, font, data);
    return rip_status::ok;
}

// What the glyphs of a CIDFont are known by.
ps_value glyph_holder(const ps_dict* font) {
    const ps_value directory = font_entry(font, "GlyphDirectory"_n);
    return directory.is_object() ? directory : font_entry(font, "GlyphData"_n);
}

// Most requests go through `locate`, which finds a CID's charstring and the FDArray entry it
// belongs to; that entry's dict_charstrings then runs it. `read` must have succeeded first, since
// the other methods count on at least one part.
class cid_program final : public glyph_program {
public:
    cid_program(rip_context* ctx, const ps_dict* font)
        : listing(ctx, this, font_entry(font, "FDArray"_n), glyph_holder(font)),
          directory(font_entry(font, "GlyphDirectory"_n)) {
        from_job = !running_own_resource(ctx);
    }

    rip_status read(rip_context* ctx, ps_dict* font) {
        // The data must come before the parts, because `add_part` looks at them to decide where
        // subroutines are found.
        if (rip_status status = read_glyph_data(ctx, font, data); failed(status))
            return status;
        const int32_t offset = font_int_entry(font, "CIDMapOffset"_n, 0), cids = font_int_entry(font, "CIDCount"_n, -1);
        fd_bytes = font_int_entry(font, "FDBytes"_n, 0);
        gd_bytes = font_int_entry(font, "GDBytes"_n, 3);
        const bool has_directory = ps_is_array(directory) || ps_is_dict(directory);
        const ps_value fonts = font_entry(font, "FDArray"_n);
        // A GlyphDirectory of a wrong type is refused, not ignored. The limit of 256 parts lets
        // `export_glyph` put a part's number into a uint8_t.
        if (offset < 0 || cids < 0 || fd_bytes < 0 || fd_bytes > 4 || gd_bytes < 0 || gd_bytes > 4 ||
            (!has_directory && (directory != ps_no_value || data.empty())) || !ps_is_array(fonts) ||
            fonts.as<ps_array>()->length == 0 || fonts.as<ps_array>()->length > 256)
            return rip_status::invalidfont;
        map_at = static_cast<size_t>(offset);
        count = static_cast<uint32_t>(cids);
        for (ps_value v : *fonts.as<ps_array>()) {
            if (!ps_is_dict(v))
                return rip_status::invalidfont;
            add_part(ctx, v.as<ps_dict>());
        }
        // Either the parts' matrices lead to the em, or that of the CIDFont does.
        units = std::abs(parts[0].matrix.d) < 0.05F ? 1 : units_of_font_matrix(font);
        describe_font(ctx, font);
        return rip_status::ok;
    }

    bool draw(rip_context*, uint32_t cid, outline_builder& out, device_point& advance) override {
        const located found = locate(cid);
        if (found.charstring.empty())
            return false;
        const part& own = part_with_answers(cid, found);
        out.enter(own.matrix);
        // Dividing by the part's scale gives the em in charstring units: 1 / 0.001 and 1000 / 1
        // both come to 1000.
        const float em = units / std::hypot(own.matrix.c, own.matrix.d);
        const bool fine = own.charstrings->draw(work, found.charstring, em, out, advance);
        // The transform stands before `fine`, so the advance leaves charstring units even when the
        // drawing failed.
        return mtx_dtransform(own.matrix, advance.x, advance.y, advance.x, advance.y) && fine;
    }
    float units_per_em() const override { return units; }
    // A glyph whose data were cut off counts as present, so that it is known to be damaged.
    uint32_t glyph_present(uint32_t cid) override {
        const located found = locate(cid);
        return found.charstring.empty() && !found.is_cut_off ? 0 : cid;
    }
    program_kind kind() const override { return program_kind::charstrings; }
    const program_description* describe(rip_context*) override { return &description; }

    std::optional<charstring_call> open_call(uint32_t cid) override {
        const located found = locate(cid);
        if (found.charstring.empty() || !parts[found.dict].charstrings->has_own_procedures())
            return std::nullopt;
        // `part_with_answers` must be called inside the lambda. `program_answers::open_call` first
        // makes the glyph's entry; before that `answers.of` gives null, and the run would not stop
        // at the font's procedures.
        return answers.open_call(cid,
                                 [&] { part_with_answers(cid, found).charstrings->try_out(work, found.charstring); });
    }
    void answer_call(uint32_t cid, std::vector<double> results) override { answers.add(cid, std::move(results)); }
    void forget_glyphs() override {
        glyph_program::forget_glyphs();
        // The parts point into the map that `clear` empties, so these pointers go first.
        for (const part& p : parts)
            p.charstrings->answers = nullptr;
        answers.clear();
    }

    bool export_glyph(rip_context*, uint32_t cid, exported_glyph& out, std::optional<float> width) override {
        const located found = locate(cid);
        const bool fine = part_with_answers(cid, found).charstrings->flatten(work, found.charstring, width, out);
        out.dict = static_cast<uint8_t>(found.dict);
        return fine;
    }

private:
    struct part {
        rip_matrix matrix;
        std::unique_ptr<dict_charstrings> charstrings;
    };
    struct located {
        font_bytes charstring; // empty: there is none
        uint32_t dict = 0;
        bool is_cut_off = false;
    };

    // The part that draws the glyph knows what its procedures have answered.
    const part& part_with_answers(uint32_t cid, const located& glyph) {
        const part& own = parts[glyph.dict];
        // One part serves many glyphs, so this is set anew for each. Null for a glyph without
        // answers keeps it from using those of the previous one. Adding other glyphs to the
        // unordered_map doesn't move an entry.
        own.charstrings->answers = answers.of(cid);
        return own;
    }

    void add_part(rip_context* ctx, const ps_dict* dict) {
        auto charstrings = std::make_unique<dict_charstrings>(ctx, dict);
        const ps_dict* priv = font_dict_entry(dict, "Private"_n);
        const int32_t at = font_int_entry(priv, "SubrMapOffset"_n, -1), subrs = font_int_entry(priv, "SubrCount"_n, 0),
                      width = font_int_entry(priv, "SDBytes"_n, 0);
        // Without a usable map, `binary_subroutine` stays empty and the subroutines come from
        // Subrs. With the map at 100 and 3 bytes per offset, subroutine 2 begins at the offset
        // stored at 106 and ends at the one stored at 109.
        if (at >= 0 && subrs > 0 && width > 0 && width <= 4 && !data.empty())
            charstrings->binary_subroutine = [=, this](int number) {
                const size_t step = static_cast<size_t>(width);
                return number < subrs ? piece(static_cast<size_t>(at) + static_cast<size_t>(number) * step, step, width)
                                      : font_bytes();
            };
        calls_postscript = calls_postscript || charstrings->has_own_procedures();
        parts.push_back({font_matrix_entry(dict, "FontMatrix"_n).value_or(rip_matrix{0.001F, 0, 0, 0.001F, 0, 0}),
                         std::move(charstrings)});
    }

    void describe_font(rip_context* ctx, const ps_dict* font) {
        cff_build& to = description.font;
        describe_dictionary(ctx, font, to);
        const ps_dict* system = font_dict_entry(font, "CIDSystemInfo"_n);
        to.registry = font_text_entry(ctx, system, "Registry"_n);
        to.ordering = font_text_entry(ctx, system, "Ordering"_n);
        to.top.supplement = font_int_entry(system, "Supplement"_n, 0);
        to.top.cid_keyed = true;
        to.top.cid_count = static_cast<int32_t>(count);
        to.top.uid_base = font_int_entry(font, ps_name_intern(ctx, "UIDBase"), 0);
        for (ps_value dict : *font_entry(font, "FDArray"_n).as<ps_array>())
            to.dict_names.emplace_back(font_text_entry(ctx, dict.as<ps_dict>(), "FontName"_n));
        for (const part& p : parts) {
            cff_record& dict = to.dicts.emplace_back();
            // The exported matrices lead to an em of 1: a part's scale of 1 with 1000 units gives
            // 0.001, and so does 0.001 with 1 unit.
            mtx_concat(dict.font_matrix, p.matrix, {1 / units, 0, 0, 1 / units, 0, 0});
            dict.priv = p.charstrings->values;
        }
        estimate_from_zones(description);
    }

    // The bytes from the offset that lies at `at` to the offset that lies `step` further on.
    font_bytes piece(size_t at, size_t step, int width) const {
        // Two offsets are read, so the second has to lie inside the data too. Equal offsets mean
        // an empty entry, and a pair that runs backwards or past the end also gives no bytes.
        if (at + step + static_cast<size_t>(width) > data.size())
            return {};
        const size_t begin = get_be_n(data.data() + at, width), end = get_be_n(data.data() + at + step, width);
        return begin < end && end <= data.size() ? part_of(data, begin, end - begin) : font_bytes();
    }

    located locate(uint32_t cid) const {
        // A row of the map holds a part number and then an offset. With FDBytes 1, GDBytes 3 and
        // the map at 0, CID 5 has its part number at 20, its offset at 21 and its end in the next
        // row at 25.
        const auto prefix = static_cast<size_t>(fd_bytes), row = prefix + static_cast<size_t>(gd_bytes);
        located found;
        if (const font_bytes entry = string_bytes(numbered_entry(directory, cid)); entry.size() > prefix) {
            found = {entry.subspan(prefix), get_be_n(entry.data(), fd_bytes)};
        } else if (cid < count) {
            const size_t at = map_at + cid * row;
            found.charstring = piece(at + prefix, row, gd_bytes);
            // No bytes can mean an absent glyph or lost data. The data are cut off if they end
            // before the next row does, or before the glyph's end offset. The first test also
            // guards the read in the second.
            if (!found.charstring.empty())
                found.dict = get_be_n(data.data() + at, fd_bytes);
            else if (directory == ps_no_value)
                found.is_cut_off =
                    at + 2 * row > data.size() || get_be_n(&data[at + prefix + row], gd_bytes) > data.size();
        }
        // An unknown part number gives an empty result with part 0, so callers can index `parts`
        // without a check of their own.
        return found.dict < parts.size() ? found : located{};
    }

    program_listing listing;
    ps_value directory; // held by the listing where it is an object
    byte_buffer data;
    std::vector<part> parts;
    program_answers answers;
    program_description description;
    charstring_workspace work;
    size_t map_at = 0;
    uint32_t count = 0;
    int fd_bytes = 0, gd_bytes = 0;
    float units = 1;
};

} // namespace

rip_status cid_program_of(rip_context* ctx, ps_dict* font, glyph_program*& program) {
    // The search uses the same two objects that the constructor gives to its listing, so font
    // dictionaries that share them share one program.
    program = program_listing::find<cid_program>(ctx, font_entry(font, "FDArray"_n), glyph_holder(font),
                                                 [](cid_program&) { return true; });
    if (program)
        return rip_status::ok;
    auto made = std::make_unique<cid_program>(ctx, font);
    const rip_status status = made->read(ctx, font);
    // Only a program that was read successfully leaves the unique_ptr. After a failure it is
    // destroyed on return, and `program` stays null.
    if (!failed(status))
        program = made.release();
    return status;
}

} // namespace rip
