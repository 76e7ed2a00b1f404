// TrueType fonts in dictionaries: FontType 42 and CIDFontType 2.
//
// Drivers download such a font in one of two ways. Either its glyphs go into GlyphDirectory, or `sfnts` begins with
// empty `glyf`, `loca` and `hmtx` tables that they write into later. The strings of `sfnts` are joined once, so the
// bytes of a glyph are copied from them again whenever the glyph is asked for.
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/entries.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/truetype/font.h"
#include "rip/kernel/file.h"
#include "rip/kernel/losses.h"

#include <deque>

namespace rip {

namespace {

// The program of a font whose `sfnts` is [<00>].
class empty_program final : public glyph_program {
    bool draw(rip_context*, uint32_t, outline_builder&, device_point&) override { return false; }
};

class type42_program final : public face_program, tt_glyph_source {
public:
    type42_program(rip_context* ctx, const ps_dict* font)
        : start(start_of(font)), has_hints_off(ctx->params.disable_type42_hints),
          listing(ctx, this, font_entry(font, "sfnts"_n), font_entry(font, "GlyphDirectory"_n)),
          directory(font_entry(font, "GlyphDirectory"_n)),
          metrics_bytes(static_cast<size_t>(std::clamp(font_int_entry(font, "MetricsCount"_n, 0), 0, 4) & ~1) * 2) {
        from_job = !running_own_resource(ctx);
        grows = true;
    }

    static size_t start_of(const ps_dict* font) {
        const bool counts = !ps_is_array(font_entry(font, "sfnts"_n));
        return counts ? static_cast<size_t>(std::max(font_int_entry(font, "sfntfileoffset"_n, 0), 0)) : 0;
    }

    rip_status open(rip_context* ctx, ps_value source) {
        const bool has_directory = ps_is_array(directory) || ps_is_dict(directory);
        if (directory != ps_no_value && !has_directory)
            return rip_status::invalidfont;
        if (rip_status status = gather(ctx, source); failed(status))
            return status;
        int index = 0;
        if (be32_at(bytes, 0) == sfnt_tag("ttcf")) {
            const size_t count = std::min<size_t>(be32_at(bytes, 8), bytes.size() / 4);
            for (size_t i = 0; i < count; ++i)
                if (be32_at(bytes, 12 + i * 4) == start)
                    index = static_cast<int>(i);
        } else {
            bytes = part_of(bytes, start);
        }
        if (!read(bytes, index, this) || !is_sfnt())
            return rip_status::invalidfont;
        glyf = tables()->table(sfnt_tag("glyf"));
        loca = tables()->table(sfnt_tag("loca"));
        hmtx.open(*tables());
        offset_bytes = be16_at(tables()->table(sfnt_tag("head")), 50) ? 4 : 2;
        first_loca.assign(loca.begin(), loca.end());
        if (truetype() && loca.empty() && !has_directory)
            return rip_status::invalidfont;
        if (const font_bytes cmap = tables()->table(sfnt_tag("cmap")); !cmap.empty() && cmap.size() < 4)
            rip_warn(ctx, "Font 'cmap' table length is invalid, ignoring.");
        return prepare_hints(ctx) ? rip_status::ok : rip_status::invalidfont;
    }

    // Says whether the font has outlines, but tables that make no sense.
    bool is_damaged() const {
        sfnt_file file;
        return !truetype() && file.open(bytes, 0) && !file.table(sfnt_tag("glyf")).empty() &&
               !file.table(sfnt_tag("loca")).empty();
    }

    uint32_t glyph_present(uint32_t glyph) override {
        const bool lacking = truetype() && loca.empty() && !ps_is_string(numbered_entry(directory, glyph));
        return lacking ? 0 : face_program::glyph_present(glyph);
    }

    const size_t start;       // of the font in its file
    const bool has_hints_off; // This is what DisableType42Hints said when the font was defined.

private:
    struct piece {
        size_t at; // in `joined`
        font_bytes bytes;
    };

    rip_status gather(rip_context* ctx, ps_value source) {
        if (ps_is_string(source)) {
            bytes = string_bytes(source);
            return rip_status::ok;
        }
        if (ps_is_file(source)) {
            if (rip_status status = ps_file_rewind(ctx, ps_as_file(source)); failed(status))
                return status;
            if (rip_status status = read_rest(ctx, ps_as_file(source), joined); failed(status))
                return status;
        } else if (ps_is_array(source)) {
            for (ps_value v : *source.as<ps_array>()) {
                if (!ps_is_string(v))
                    return rip_status::invalidfont;
                // A string of odd length ends with a byte that doesn't count.
                const font_bytes part = string_bytes(v).first(string_bytes(v).size() & ~size_t{1});
                strings.emplace_back(ctx, ps_ref(v));
                pieces.push_back({joined.size(), part});
                joined.insert(joined.end(), part.begin(), part.end());
            }
        }
        bytes = joined;
        return rip_status::ok;
    }

    // Brings a part of the joined bytes up to date.
    font_bytes refreshed(font_bytes part) {
        if (part.empty() || pieces.empty())
            return part;
        const auto begin = static_cast<size_t>(part.data() - joined.data());
        const size_t end = begin + part.size();
        const auto after = [](size_t at, const piece& p) { return at < p.at; };
        for (auto p = std::upper_bound(pieces.begin(), pieces.end(), begin, after) - 1;
             p != pieces.end() && p->at < end; ++p) {
            const size_t from = std::max(begin, p->at);
            const font_bytes now = part_of(p->bytes, from - p->at, end - from);
            std::copy(now.begin(), now.end(), joined.begin() + static_cast<ptrdiff_t>(from));
        }
        return part;
    }

    std::optional<font_bytes> data_of(uint32_t glyph) override {
        if (const ps_value entry = numbered_entry(directory, glyph); ps_is_string(entry))
            return part_of(string_bytes(entry), metrics_bytes);
        const size_t at = size_t{glyph} * offset_bytes;
        const font_bytes offsets = refreshed(part_of(loca, at, 2 * offset_bytes));
        if (offsets.size() < 2 * offset_bytes)
            return std::nullopt;
        const auto offset = [&](size_t i) {
            return offset_bytes == 4 ? be32_at(offsets, i * 4) : be16_at(offsets, i * 2) * 2;
        };
        const size_t begin = offset(0), end = offset(1);
        const font_bytes data = refreshed(part_of(glyf, begin, end > begin ? end - begin : 0));
        // Where the offsets are as they came, the font knows best: they may be out of order.
        const bool changed =
            !std::equal(offsets.begin(), offsets.end(), first_loca.begin() + static_cast<ptrdiff_t>(at));
        return changed ? std::optional(data) : std::nullopt;
    }

    // With MetricsCount, the horizontal metrics stand right in front of the glyph's data.
    std::optional<tt_spacing> spacing_of(uint32_t glyph) override {
        const font_bytes entry = string_bytes(numbered_entry(directory, glyph));
        if (metrics_bytes && entry.size() >= metrics_bytes)
            return tt_spacing{be16_at(entry, metrics_bytes - 4), sbe16_at(entry, metrics_bytes - 2)};
        if (hmtx.count) {
            refreshed(part_of(hmtx.table, size_t{std::min(glyph, hmtx.count - 1)} * 4, 4));
            refreshed(part_of(hmtx.table, (size_t{glyph} + hmtx.count) * 2, 2));
        }
        return std::nullopt;
    }

    program_listing listing;
    ps_value directory;   // held by the listing
    size_t metrics_bytes; // in front of each glyph of the directory
    std::deque<ps_holder> strings;
    std::vector<piece> pieces;
    std::vector<uint8_t> joined, first_loca;
    font_bytes bytes, glyf, loca;
    sfnt_metrics hmtx;
    size_t offset_bytes = 2;
};

} // namespace

rip_status type42_program_of(rip_context* ctx, ps_dict* font, glyph_program*& program) {
    const ps_value source = font_entry(font, "sfnts"_n);
    if (const font_bytes only = string_bytes(numbered_entry(source, 0));
        ps_is_array(source) && source.as<ps_array>()->length == 1 && only.size() == 1 && only[0] == 0) {
        program = new empty_program;
        return rip_status::ok;
    }
    const size_t start = type42_program::start_of(font);
    program = program_listing::find<type42_program>(
        ctx, source, font_entry(font, "GlyphDirectory"_n),
        [&](type42_program& p) { return p.start == start && p.has_hints_off == ctx->params.disable_type42_hints; });
    if (program)
        return rip_status::ok;
    auto made = std::make_unique<type42_program>(ctx, font);
    const rip_status status = made->open(ctx, source);
    if (!failed(status)) {
        program = made.release();
    } else if (status == rip_status::invalidfont && made->is_damaged()) {
        // The font was sound when its driver wrote it. Its text is lost, but the job goes on.
        rip_report_loss(ctx, loss_damaged_glyphs, font_text_entry(ctx, font, "FontName"_n));
        program = new empty_program;
        return rip_status::ok;
    }
    return status;
}

} // namespace rip
