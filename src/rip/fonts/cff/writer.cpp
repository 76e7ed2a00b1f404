/*
 * Builds a whole CFF font in memory from a cff_build: number encoders at the bottom, then INDEX
 * and DICT writers, then cff_assemble, which joins the parts. A DICT names places in the file that
 * aren't known yet when it is written, so each offset first goes out as a number of fixed length
 * and is overwritten once its part has a place. One string_ids object numbers the strings of the
 * font, which can be written only after the last number has been given out. No local or global
 * subroutines are written, so the charstrings must not call any.
 */
#include "rip/fonts/cff/writer.h"

#include "rip/fonts/cff/opcodes.h"
#include "rip/kernel/names.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <unordered_map>

namespace rip {

// ----- numbers

void cff_put_fixed(byte_buffer& out, int32_t value) {
    const auto put = [&](std::initializer_list<int32_t> bytes) {
        for (int32_t b : bytes)
            out.push_back(static_cast<uint8_t>(b));
    };
    // The whole part of a 16.16 number lies in -32768..32767, so three bytes are enough if there
    // is no fraction. 1000 becomes 250 124: 1000 - 108 is 892, 892 >> 8 is 3, and the low byte of
    // 892 is 124. -200 becomes 251 92.
    const int32_t n = value >> 16;
    if (value & 0xffff)
        put({255, value >> 24, value >> 16, value >> 8, value});
    else if (n >= -107 && n <= 107)
        put({n + 139});
    else if (n >= 108 && n <= 1131)
        put({247 + ((n - 108) >> 8), n - 108});
    else if (n >= -1131 && n <= -108)
        put({251 + ((-n - 108) >> 8), -n - 108});
    else
        put({28, n >> 8, n});
}

// It takes five bytes whatever the value is. dict_writer::offset and patch rely on this, since a
// shorter form for small values would move all that follows.
void cff_put_longint(byte_buffer& out, int32_t value) {
    out.push_back(29);
    for (int shift = 24; shift >= 0; shift -= 8)
        out.push_back(static_cast<uint8_t>(value >> shift));
}

// Whole numbers below 32768 in size go out as integers, others as decimal text of up to six
// significant digits, packed two characters to the byte. 0.039625 becomes 30 and then the nibbles
// 0 a 0 3 9 6 2 5 f f, where the first f ends the number and the second fills the byte.
void cff_put_real(byte_buffer& out, double value) {
    if (value == std::trunc(value) && std::abs(value) < 32768) {
        cff_put_fixed(out, static_cast<int32_t>(value) * 65536);
        return;
    }
    char text[40];
    const char* const end = std::to_chars(text, text + sizeof text, value, std::chars_format::general, 6).ptr;
    byte_buffer nibbles;
    for (const char* p = text; p < end; ++p)
        if (*p == 'e')
            nibbles.push_back(*++p == '-' ? 0xc : 0xb); // The exponent's sign goes with it.
        else if (*p == '.')
            nibbles.push_back(0xa);
        else if (*p == '-')
            nibbles.push_back(0xe);
        else
            nibbles.push_back(static_cast<uint8_t>(*p - '0'));
    nibbles.push_back(0xf);
    if (nibbles.size() & 1)
        nibbles.push_back(0xf);
    out.push_back(30);
    for (size_t i = 0; i < nibbles.size(); i += 2)
        out.push_back(static_cast<uint8_t>(nibbles[i] << 4 | nibbles[i + 1]));
}

// Items of 3 and 5 bytes give the count 0 2, the width 1, the offsets 1 4 9 and then the data. If
// the items hold no byte at all, only the count 0 is written, as the format wants it for an empty
// INDEX.
void cff_build_index(byte_buffer& out, const std::vector<byte_buffer>& items) {
    size_t total = 0;
    for (const byte_buffer& item : items)
        total += item.size();
    const size_t count = total ? items.size() : 0;
    const auto put = [&](size_t value, int width) {
        while (width--)
            out.push_back(static_cast<uint8_t>(value >> 8 * width));
    };
    put(count, 2);
    if (!count)
        return;
    // The last offset is total + 1, so one byte is enough up to a total of 254.
    const int width = 1 + (total > 0xfe) + (total > 0xfffe) + (total > 0xfffffe); // Offsets count from 1.
    put(static_cast<size_t>(width), 1);
    size_t end = 1;
    put(end, width);
    for (const byte_buffer& item : items) {
        end += item.size();
        put(end, width);
    }
    for (const byte_buffer& item : items)
        out.insert(out.end(), item.begin(), item.end());
}

// ----- DICTs

namespace {

// Gives out string numbers. Those below 391 mean the standard strings; another text gets 391 plus
// its place in `items`, and the same number when it comes again. `items` becomes the String INDEX
// in this very order, so nothing in it may be moved or removed.
class string_ids {
public:
    int32_t id(std::string_view text, bool own = false) {
        // With `own` the text gets an entry in the font even if it is a standard string. An index
        // from 391 on can't be used, as it would clash with the numbers of the font's own strings.
        if (const int standard = system_name_index(text); !own && standard >= 0 && standard < 391)
            return standard;
        const auto [place, added] = known.try_emplace(std::string(text), static_cast<int32_t>(391 + items.size()));
        if (added)
            items.emplace_back(text.begin(), text.end());
        return place->second;
    }
    std::vector<byte_buffer> items;

private:
    std::unordered_map<std::string, int32_t> known;
};

constexpr rip_matrix usual_matrix{0.001F, 0, 0, 0.001F, 0, 0};

// A matrix that is all 0 stands for the usual one.
bool is_usual(const rip_matrix& m) { return m == usual_matrix || m == rip_matrix{0, 0, 0, 0, 0, 0}; }

struct dict_writer {
    byte_buffer out;

    void op(dict_op code) {
        if (code >= dict_op::copyright)
            put_operator(out, charstring_op::escape);
        out.push_back(static_cast<uint8_t>(code));
    }
    // A value that equals its default is left out. Both are compared as floats, because a default
    // that went through a float, such as 0.06F, no longer equals the double 0.06.
    void value(dict_op code, double v, double usual) {
        if (static_cast<float>(v) == static_cast<float>(usual))
            return;
        cff_put_real(out, v);
        op(code);
    }
    // Each number is written as its difference from the one before: -20 0 700 goes out as -20 20
    // 700. `unit` brings fixed-point values down to font units, so that 80 and 90.5 in 16.16 give
    // 80 10.5.
    template<class List> void deltas(dict_op code, const List& values, double unit = 1) {
        double last = 0;
        for (int32_t v : values) {
            cff_put_real(out, v / unit - last);
            last = v / unit;
        }
        if (values.count)
            op(code);
    }
    void string(dict_op code, string_ids& ids, std::string_view text) {
        if (text.empty())
            return;
        cff_put_real(out, ids.id(text));
        op(code);
    }
    void matrix(const rip_matrix& m) {
        for (float v : {m.a, m.b, m.c, m.d, m.tx, m.ty})
            cff_put_real(out, v);
        op(dict_op::font_matrix);
    }
    // Offsets take five bytes, so that they can be written when all lies in its place.
    size_t offset(dict_op code) {
        // This skips the prefix byte, so that the result points to the four bytes that patch
        // overwrites. It counts from the start of this DICT; the caller adds the place of the DICT
        // in the file.
        const size_t at = out.size() + 1;
        cff_put_longint(out, 0);
        op(code);
        return at;
    }
};

void patch(byte_buffer& out, size_t at, size_t value) {
    store_be_n(static_cast<uint32_t>(value), out.data() + at, 4, 0);
}

// The defaults here must be those of the CFF format, since a reader assumes them for entries that
// are left out. The stem widths are divided by 65536 because they are in 16.16, unlike the blue
// zones.
byte_buffer private_dict(const cff_private& p) {
    dict_writer d;
    d.deltas(dict_op::blue_values, p.blue_values);
    d.deltas(dict_op::other_blues, p.other_blues);
    d.deltas(dict_op::family_blues, p.family_blues);
    d.deltas(dict_op::family_other_blues, p.family_other_blues);
    d.value(dict_op::std_hw, p.std_hw / 65536.0, 0);
    d.value(dict_op::std_vw, p.std_vw / 65536.0, 0);
    d.deltas(dict_op::stem_snap_h, p.stem_snap_h, 65536);
    d.deltas(dict_op::stem_snap_v, p.stem_snap_v, 65536);
    d.value(dict_op::force_bold, p.force_bold, 0);
    d.value(dict_op::force_bold_threshold, p.force_bold_threshold, 0);
    d.value(dict_op::language_group, p.language_group == 1, 0);
    d.value(dict_op::expansion_factor, p.expansion_factor, 0.06);
    d.value(dict_op::blue_shift, p.blue_shift, 7);
    d.value(dict_op::blue_fuzz, p.blue_fuzz, 1);
    d.value(dict_op::blue_scale, p.blue_scale, 0.039625);
    // FreeType drops their fractions.
    d.value(dict_op::default_width, std::round(p.default_width), 0);
    d.value(dict_op::nominal_width, std::round(p.nominal_width), 0);
    return d.out;
}

void put_card16(byte_buffer& out, size_t value) {
    out.insert(out.end(), {static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)});
}

// Returns the shortest of three forms: a list, and rows of consecutive numbers with counts of one or two bytes.
byte_buffer charset_of(const std::vector<uint16_t>& ids) {
    // The first byte of each form is its format number, and glyph 0 is left out, as a charset
    // doesn't list .notdef. The ids 0 5 6 7 20 take 9 bytes as a list, 7 as rows (5 and 2 more, 20
    // and 0 more) and 9 as long rows, so the rows win.
    byte_buffer list{0}, rows{1}, long_rows{2};
    for (size_t i = 1; i < ids.size(); ++i)
        put_card16(list, ids[i]);
    const auto put_rows = [&ids](size_t longest, const auto& put) {
        for (size_t i = 1, n; i < ids.size(); i += n) {
            for (n = 1; n < longest && i + n < ids.size() && ids[i + n] == ids[i] + n;)
                ++n;
            put(ids[i], n - 1);
        }
    };
    put_rows(0x100, [&rows](size_t first, size_t more) {
        put_card16(rows, first);
        rows.push_back(static_cast<uint8_t>(more));
    });
    put_rows(0x10000, [&long_rows](size_t first, size_t more) {
        put_card16(long_rows, first);
        put_card16(long_rows, more);
    });
    return std::min({list, rows, long_rows},
                    [](const byte_buffer& a, const byte_buffer& b) { return a.size() < b.size(); });
}

// Returns the rows of glyphs that the same Font DICT draws.
byte_buffer dict_selection(const std::vector<cff_build::glyph>& glyphs) {
    // Three glyphs with the dicts 0 0 1 give the rows 0 0 and 2 1. The number 3 after them ends
    // the last row.
    byte_buffer rows;
    size_t count = 0;
    for (size_t i = 0; i < glyphs.size(); ++i)
        if (i == 0 || glyphs[i].dict != glyphs[i - 1].dict) {
            put_card16(rows, i);
            rows.push_back(glyphs[i].dict);
            ++count;
        }
    byte_buffer out{3};
    put_card16(out, count);
    out.insert(out.end(), rows.begin(), rows.end());
    put_card16(out, glyphs.size());
    return out;
}

// Returns the shorter of two forms: a list of codes, and rows of consecutive codes.
byte_buffer codes_in_order(const byte_buffer& codes, bool has_supplement) {
    // `rows` holds pairs of a code and the number of codes that follow on it, so the last byte is
    // the count of the open row. 65 66 67 68 becomes 65 3.
    byte_buffer rows;
    for (size_t i = 0; i < codes.size(); ++i)
        if (i > 0 && codes[i] == codes[i - 1] + 1)
            ++rows.back();
        else
            rows.insert(rows.end(), {codes[i], 0});
    const bool has_rows = rows.size() < codes.size();
    // The low bit chooses the form and the top bit announces a supplement. The length has to fit
    // in one byte, so there may be at most 255 codes, which encoding_of sees to.
    byte_buffer out{static_cast<uint8_t>(has_rows | has_supplement << 7),
                    static_cast<uint8_t>(has_rows ? rows.size() / 2 : codes.size())};
    const byte_buffer& form = has_rows ? rows : codes;
    out.insert(out.end(), form.begin(), form.end());
    return out;
}

// Codes in the order of their glyphs; further codes of a glyph follow as a supplement.
byte_buffer encoding_of(const cff_build& font, string_ids& ids) {
    // `font.encoding` is sorted by code, so the lowest code of a glyph comes first here and is the
    // one that may go into the main list.
    std::unordered_map<std::string_view, std::vector<uint8_t>> codes;
    for (const auto& [code, name] : font.encoding)
        if (!name.empty() && name != ".notdef")
            codes[name].push_back(static_cast<uint8_t>(code));
    byte_buffer list, more;
    bool all = true; // only the first glyphs can be encoded without gaps
    for (size_t i = 1; i < font.glyphs.size(); ++i) {
        const auto found = codes.find(font.glyphs[i].name);
        if (found == codes.end()) {
            all = false;
            continue;
        }
        // This is also the number of codes that the supplement skips. A place in the list stands
        // for a glyph number, so after one glyph without a code the later ones go to the
        // supplement. With A at 65, B at 66 and 98, C nowhere and D at 68, the list is 65 66, and
        // the supplement has 98 for B and 68 for D.
        const size_t first = all && list.size() < 255;
        all = all && first;
        if (first)
            list.push_back(found->second[0]);
        for (size_t k = first; k < found->second.size(); ++k) {
            more.push_back(found->second[k]);
            put_card16(more, static_cast<size_t>(ids.id(font.glyphs[i].name)));
        }
    }
    // The supplement's count is a single byte, so further entries are dropped. An entry takes
    // three bytes, and the cut falls between two of them.
    constexpr size_t most_supplements = 255;
    more.resize(std::min(more.size(), 3 * most_supplements));
    byte_buffer out = codes_in_order(list, !more.empty());
    if (!more.empty()) {
        out.push_back(static_cast<uint8_t>(more.size() / 3));
        out.insert(out.end(), more.begin(), more.end());
    }
    return out;
}

// The entries of the Top DICT that are not offsets.
dict_writer top_dict_values(const cff_build& font, string_ids& ids) {
    const cff_record& r = font.top;
    dict_writer top;
    // ROS has to be the first operator of the Top DICT, as it marks the font as CID-keyed.
    if (r.cid_keyed) {
        for (double v : {ids.id(font.registry, true), ids.id(font.ordering, true), r.supplement})
            cff_put_real(top.out, v);
        top.op(dict_op::ros);
        top.value(dict_op::cid_font_version, r.cid_version, 0);
        top.value(dict_op::cid_font_revision, r.cid_revision, 0);
        cff_put_longint(top.out, r.cid_count);
        top.op(dict_op::cid_count);
        if (r.uid_base) {
            cff_put_longint(top.out, r.uid_base);
            top.op(dict_op::uid_base);
        }
    }
    top.string(dict_op::version, ids, font.version);
    top.string(dict_op::notice, ids, font.notice);
    top.string(dict_op::copyright, ids, font.copyright);
    top.string(dict_op::full_name, ids, font.full_name);
    top.string(dict_op::family_name, ids, font.family_name);
    top.string(dict_op::weight, ids, font.weight);
    top.value(dict_op::is_fixed_pitch, r.fixed_pitch, 0);
    top.value(dict_op::italic_angle, r.italic_angle, 0);
    top.value(dict_op::underline_position, r.underline_position, -100);
    top.value(dict_op::underline_thickness, r.underline_thickness, 50);
    top.value(dict_op::paint_type, r.paint_type, 0);
    if (!is_usual(r.font_matrix))
        top.matrix(r.font_matrix);
    if (r.has_unique_id) {
        cff_put_longint(top.out, r.unique_id);
        top.op(dict_op::unique_id);
    }
    for (int32_t v : r.xuid)
        cff_put_longint(top.out, v);
    if (!r.xuid.empty())
        top.op(dict_op::xuid);
    if (r.bbox != std::array<float, 4>{}) {
        for (float v : r.bbox)
            cff_put_real(top.out, v);
        top.op(dict_op::font_bbox);
    }
    top.value(dict_op::stroke_width, r.stroke_width, 0);
    return top;
}

} // namespace

// ----- the font

void cff_take_top(const cff_font& from, cff_build& to) {
    // `top` refers to the copy in `to`, whose string numbers belong to the String INDEX of `from`.
    // The texts are therefore fetched here, and top_dict_values gives them new numbers. The name,
    // the glyphs and the Font DICTs are left to the caller.
    const cff_record& top = to.top = from.top();
    to.version = from.text(top.version);
    to.notice = from.text(top.notice);
    to.copyright = from.text(top.copyright);
    to.full_name = from.text(top.full_name);
    to.family_name = from.text(top.family_name);
    to.weight = from.text(top.weight);
    if (top.cid_keyed) {
        to.registry = from.text(top.registry);
        to.ordering = from.text(top.ordering);
    }
}

byte_buffer cff_assemble(const cff_build& font) {
    if (font.name.empty() || font.name.size() > 254 || font.glyphs.empty() || font.glyphs.size() > 0xffff)
        return {};
    const cff_record& r = font.top;
    string_ids ids;
    dict_writer top = top_dict_values(font, ids);

    std::vector<uint16_t> names;
    std::vector<byte_buffer> charstrings;
    for (const cff_build::glyph& g : font.glyphs) {
        names.push_back(r.cid_keyed ? g.cid : static_cast<uint16_t>(ids.id(g.name)));
        charstrings.push_back(g.charstring);
    }
    const byte_buffer charset = charset_of(names);
    const byte_buffer encoding = font.own_encoding && !r.cid_keyed ? encoding_of(font, ids) : byte_buffer();

    // These offsets are placeholders until the parts are appended below. dict_writer::offset
    // returns at least 1, so 0 can stand for an entry that isn't there.
    const size_t charset_at = top.offset(dict_op::charset),
                 encoding_at = encoding.empty() ? 0 : top.offset(dict_op::encoding),
                 glyphs_at = top.offset(dict_op::char_strings);
    size_t private_at = 0, dicts_at = 0, select_at = 0;
    const byte_buffer priv = private_dict(r.priv);
    if (r.cid_keyed) {
        dicts_at = top.offset(dict_op::fd_array);
        select_at = top.offset(dict_op::fd_select);
    } else {
        cff_put_real(top.out, static_cast<double>(priv.size()));
        private_at = top.offset(dict_op::private_dict);
    }

    // Ghostscript 10.00 draws no glyph whose Font DICT has no matrix beside others that have one.
    const bool names_matrices = !std::ranges::all_of(font.dicts, is_usual, &cff_record::font_matrix);
    std::vector<byte_buffer> dicts, privates;
    std::vector<size_t> places;
    for (size_t i = 0; r.cid_keyed && i < font.dicts.size(); ++i) {
        const cff_record& dict = font.dicts[i];
        privates.push_back(private_dict(dict.priv));
        dict_writer d;
        if (i < font.dict_names.size())
            d.string(dict_op::font_name, ids, font.dict_names[i]);
        // As soon as one Font DICT has an unusual matrix, each of them gets one, even the usual
        // one.
        if (names_matrices)
            d.matrix(is_usual(dict.font_matrix) ? usual_matrix : dict.font_matrix);
        cff_put_real(d.out, static_cast<double>(privates.back().size()));
        places.push_back(d.offset(dict_op::private_dict));
        dicts.push_back(d.out);
    }

    byte_buffer out{1, 0, 4, 4}; // This is version 1.0, with offsets of four bytes.
    cff_build_index(out, {byte_buffer(font.name.begin(), font.name.end())});
    cff_build_index(out, {top.out});
    // The Top DICT is the only item of its INDEX, so it fills the last bytes written so far.
    const size_t top_at = out.size() - top.out.size();
    // All strings must have their numbers by now: those of the Top DICT, the glyph names and the
    // names of the Font DICTs. A string added later would have a number but no text.
    cff_build_index(out, ids.items);
    out.insert(out.end(), {0, 0}); // no global subroutines
    // Points an offset of the Top DICT to the present end of the file, so it must run just before
    // its part is appended.
    const auto place = [&](size_t at) { patch(out, top_at + at, out.size()); };
    const auto add = [&](size_t at, const byte_buffer& part) {
        place(at);
        out.insert(out.end(), part.begin(), part.end());
    };
    if (encoding_at)
        add(encoding_at, encoding);
    add(charset_at, charset);
    place(glyphs_at);
    cff_build_index(out, charstrings);
    if (!r.cid_keyed) {
        add(private_at, priv);
        return out;
    }
    add(select_at, dict_selection(font.glyphs));
    place(dicts_at);
    cff_build_index(out, dicts);
    // The Font DICTs are the last bytes now, so walking back from the end finds where each begins,
    // and their places become places in the file. With 500 bytes and DICTs of 30 and 20 bytes,
    // these begin at 450 and 480. This must happen before the Private DICTs are appended.
    size_t at = out.size();
    for (size_t i = dicts.size(); i-- > 0;) {
        at -= dicts[i].size();
        places[i] += at;
    }
    for (size_t i = 0; i < dicts.size(); ++i) {
        patch(out, places[i], out.size());
        out.insert(out.end(), privates[i].begin(), privates[i].end());
    }
    return out;
}

} // namespace rip
