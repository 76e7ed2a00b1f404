/*
 * Reads a CFF font from its bytes into indexes, records and lookup tables for glyph names, CIDs
 * and character codes. Opening a font walks the INDEXes at its start, each of which begins where
 * the last one ended, and then interprets the chosen Top DICT, whose entries give the positions of
 * the charstrings, charset, encoding and Private DICT. A DICT is run like a small stack program:
 * numbers are pushed, and an operator takes them and fills in the record. Indexes and the DICT
 * selector are views into the caller's bytes, so these must outlive the font. The charset has to
 * be read before the encoding, which looks glyphs up in it.
 */
#include "rip/fonts/cff/reader.h"

#include "rip/fonts/cff/masters.h"
#include "rip/fonts/cff/opcodes.h"
#include "rip/fonts/cff/type2.h"
#include "rip/kernel/names.h"

#include <cmath>

namespace rip {

// ----- INDEX

ptrdiff_t cff_index_read(font_bytes font, size_t position, cff_index& index) {
    // Returns the position just after the INDEX, or -1 if it is damaged. An empty INDEX has only
    // its count of two bytes and leaves `index` untouched, so callers pass a fresh one.
    if (position + 2 > font.size())
        return -1;
    const uint32_t count = be16_at(font, position);
    if (!count)
        return static_cast<ptrdiff_t>(position + 2);
    const int32_t size = static_cast<int32_t>(byte_at(font, position + 2));
    // There is one offset more than there are items, because the last marks the end of the data.
    // Three items with offsets of 2 bytes take 8 bytes, and the data begins at position + 11.
    const size_t length = (size_t{count} + 1) * static_cast<size_t>(size);
    if (size < 1 || size > 4 || position + 3 + length > font.size())
        return -1;
    index.count = count;
    index.off_size = size;
    index.offsets = font.subspan(position + 3, length);
    index.data = font.subspan(position + 3 + length);
    // Offsets count from 1, so the end of the data is one less than the last offset. If that
    // points beyond the font, the position is held at the font's end.
    const uint32_t end = cff_index_offset(index, count);
    if (!end)
        return -1;
    return static_cast<ptrdiff_t>(position + 3 + length + std::min<size_t>(end - 1, index.data.size()));
}

uint32_t cff_index_offset(const cff_index& index, uint32_t i) {
    // As offsets count from 1, a result of 0 is free to mean that there is none.
    if (i > index.count || index.offsets.empty())
        return 0;
    return get_be_n(&index.offsets[size_t{i} * static_cast<size_t>(index.off_size)], index.off_size);
}

font_bytes cff_index::operator[](uint32_t i) const {
    if (i >= count)
        return {};
    // An item whose offsets are 0, equal or in falling order reads as empty.
    const uint32_t begin = cff_index_offset(*this, i), end = cff_index_offset(*this, i + 1);
    return begin && begin < end ? part_of(data, begin - 1, end - begin) : font_bytes();
}

// ----- DICT

namespace {

// Operands beyond this number are ignored, not treated as an error.
constexpr int most_operands = 48;

// Interprets a DICT and the DICTs that it refers to. All levels of the recursion share one operand
// stack and write to the same record.
class dict_reader {
public:
    dict_reader(font_bytes whole, const cff_index& all, cff_record& r) : font(whole), tops(all), record(r) {}

    bool parse(size_t position, size_t length, int depth);

private:
    // Damaged DICTs may lack operands: those read as 0.
    double top(int i = 0) const { return i < count ? operands[count - 1 - i] : 0; }
    // The value is clamped before the cast, since converting a double that is out of range is
    // undefined in C++. Index 0 is the operand that was pushed last.
    int32_t integer(int i = 0) const {
        return static_cast<int32_t>(std::clamp(std::trunc(top(i)), double{INT32_MIN}, double{INT32_MAX}));
    }
    float real(int i = 0) const { return static_cast<float>(top(i)); }
    void drop(int n) { count = std::max(count - n, 0); }
    void push(double v) {
        if (count < most_operands)
            operands[count++] = v;
    }
    // Each operand adds to the one before.
    template<class List> void deltas(List& list, double unit = 1) {
        // The operands 10, 20 and 5 become 10, 30 and 35. A `unit` of 65536 turns the sums into
        // 16.16 numbers.
        list = {};
        double sum = 0;
        for (int i = 0; i < count; ++i) {
            sum += std::trunc(operands[i]);
            list.push(static_cast<int32_t>(std::clamp(sum * unit, double{INT32_MIN}, double{INT32_MAX})));
        }
        // The whole stack is used up here, so the single operand that private_entry reports for
        // such a list changes nothing more.
        count = 0;
    }
    // Any fraction is cut off before scaling, so 84.7 becomes 84 * 65536. The limit of 32767 keeps
    // the product within 32 bits.
    static int32_t fixed(double v) {
        return static_cast<int32_t>(std::clamp(std::trunc(v), -32767.0, 32767.0) * 65536);
    }
    double read_real(font_bytes dict, size_t& at) const;
    // Without an operand the field keeps its value instead of becoming string 0.
    void sid(int32_t& field) const {
        if (count)
            field = integer();
    }
    void find_weights();
    bool apply(dict_op op, size_t position, int depth);
    bool read_private(int depth);
    bool read_synthetic_base(int depth);
    // Each of these returns how many operands the entry takes, or 0 for an entry that is not of its kind.
    int descriptive_entry(dict_op op);
    int structural_entry(dict_op op);
    int private_entry(dict_op op, size_t position);
    int master_entry(dict_op op);
    void matrix();

    font_bytes font;
    const cff_index& tops;
    cff_record& record;
    double operands[most_operands];
    int count = 0;
};

// Each byte holds two nibbles, and `at` moves on only after the low one. The bytes e7 a5 ff read
// as minus, 7, point, 5 and end: the mantissa is 75 with one decimal place, which gives -7.5.
double dict_reader::read_real(font_bytes dict, size_t& at) const {
    double mantissa = 0;
    int places = 0, exponent = 0, sign = 1, exponent_sign = 0;
    bool fraction = false;
    for (bool high = true; at < dict.size(); high = !high) {
        const int nibble = high ? dict[at] >> 4 : dict[at++] & 15;
        if (nibble == 15) {
            // If the end mark is in the high half, the low half is skipped with it, so that `at`
            // stands at the next whole byte.
            if (high)
                ++at;
            break;
        }
        if (nibble < 10 && exponent_sign) {
            // The limit keeps a long row of digits from overflowing the integer.
            exponent = std::min(exponent * 10 + nibble, 1000);
        } else if (nibble < 10) {
            mantissa = mantissa * 10 + nibble;
            // Only digits after the point count as decimal places.
            places += fraction;
        } else if (nibble == 10) {
            fraction = true;
        } else if (nibble == 11 || nibble == 12) {
            exponent_sign = nibble == 11 ? 1 : -1;
        } else if (nibble == 14) {
            sign = -1;
        }
    }
    // Without an exponent its sign is 0, and only the decimal places scale the mantissa.
    const double v = sign * mantissa * std::pow(10, exponent_sign * exponent - places);
    // Infinite, undefined and huge results read as 0. Among them is a mantissa of 0 with a huge
    // exponent, where 0 times infinity is not a number.
    return std::isfinite(v) && std::abs(v) < 1e30 ? v : 0;
}

void dict_reader::matrix() {
    // Six zeros mean that no matrix has been set yet. A later one, as when a synthetic font
    // changes its base, is combined with the one before rather than replacing it.
    const rip_matrix own{real(5), real(4), real(3), real(2), real(1), real(0)};
    if (record.font_matrix == rip_matrix{0, 0, 0, 0, 0, 0})
        record.font_matrix = own;
    else
        mtx_concat(record.font_matrix, own, record.font_matrix);
}

void dict_reader::find_weights() {
    // Both the master count and the design map lead here, as either may come first in the DICT.
    // Weights that the caller gave are left alone. The size of the list is the number of masters.
    if (!record.weights_given)
        record.weights = design_weights(design_normalised(record.design, record.design_map), record.weights.size());
}

int dict_reader::descriptive_entry(dict_op op) {
    switch (op) {
    case dict_op::version:
        sid(record.version);
        return 1;
    case dict_op::notice:
        sid(record.notice);
        return 1;
    case dict_op::full_name:
        sid(record.full_name);
        return 1;
    case dict_op::family_name:
        sid(record.family_name);
        return 1;
    case dict_op::weight:
        sid(record.weight);
        return 1;
    case dict_op::font_bbox:
        // Indexes count back from the last operand, so 3 is the first of the four.
        record.bbox = {real(3), real(2), real(1), real(0)};
        return 4;
    case dict_op::unique_id:
        record.unique_id = integer();
        record.has_unique_id = true;
        return 1;
    case dict_op::xuid:
        record.xuid.clear();
        // Running the index down to 0 keeps the operands in the order of the DICT.
        for (int i = count; i-- > 0;)
            record.xuid.push_back(integer(i));
        return count;
    case dict_op::copyright:
        sid(record.copyright);
        return 1;
    case dict_op::is_fixed_pitch:
        record.fixed_pitch = top() != 0;
        return 1;
    case dict_op::italic_angle:
        record.italic_angle = real();
        return 1;
    case dict_op::underline_position:
        record.underline_position = real();
        return 1;
    case dict_op::underline_thickness:
        record.underline_thickness = real();
        return 1;
    case dict_op::post_script:
        sid(record.post_script);
        return 1;
    case dict_op::base_font_name:
        sid(record.base_font_name);
        return 1;
    case dict_op::font_name:
        sid(record.font_name);
        return 1;
    default:
        return 0;
    }
}

int dict_reader::structural_entry(dict_op op) {
    switch (op) {
    case dict_op::charset:
        record.charset = integer();
        return 1;
    case dict_op::encoding:
        record.encoding = integer();
        return 1;
    case dict_op::char_strings:
        record.char_strings = integer();
        return 1;
    case dict_op::paint_type:
        record.paint_type = integer();
        return 1;
    case dict_op::charstring_type:
        record.charstring_type = integer();
        return 1;
    case dict_op::font_matrix:
        matrix();
        return 6;
    case dict_op::stroke_width:
        record.stroke_width = real();
        return 1;
    case dict_op::ros:
        record.registry = integer(count - 1);
        record.ordering = integer(count - 2);
        record.supplement = integer(count - 3);
        // read_private tolerates damage only once this is set, so there the order of the entries
        // matters.
        record.cid_keyed = true;
        return count;
    case dict_op::cid_font_version:
        record.cid_version = real();
        return 1;
    case dict_op::cid_font_revision:
        record.cid_revision = integer();
        return 1;
    case dict_op::cid_font_type: // Nothing depends on it.
        return 1;
    case dict_op::cid_count:
        record.cid_count = integer();
        return 1;
    case dict_op::uid_base:
        record.uid_base = integer();
        return 1;
    case dict_op::fd_array:
        record.fd_array = integer();
        return 1;
    case dict_op::fd_select:
        record.fd_select = integer();
        return 1;
    default:
        return 0;
    }
}

int dict_reader::private_entry(dict_op op, size_t position) {
    cff_private& p = record.priv;
    switch (op) {
    case dict_op::blue_values:
        deltas(p.blue_values);
        return 1;
    case dict_op::other_blues:
        deltas(p.other_blues);
        return 1;
    case dict_op::family_blues:
        deltas(p.family_blues);
        return 1;
    case dict_op::family_other_blues:
        deltas(p.family_other_blues);
        return 1;
    case dict_op::std_hw:
        p.std_hw = fixed(top());
        return 1;
    case dict_op::std_vw:
        p.std_vw = fixed(top());
        return 1;
    case dict_op::subrs:
        // The offset counts from the start of the DICT that holds it, hence the added `position`.
        // A failed read may have filled in part of the index, which is why it is emptied again.
        p.subrs = {};
        if (integer() <= 0 || cff_index_read(font, position + static_cast<size_t>(integer()), p.subrs) < 0)
            p.subrs = {};
        return 1;
    case dict_op::default_width:
        p.default_width = real();
        return 1;
    case dict_op::nominal_width:
        p.nominal_width = real();
        return 1;
    case dict_op::blue_scale:
        p.blue_scale = real();
        return 1;
    case dict_op::blue_shift:
        p.blue_shift = integer();
        return 1;
    case dict_op::blue_fuzz:
        p.blue_fuzz = integer();
        return 1;
    case dict_op::stem_snap_h:
        // Unlike the blue values, which stay whole units, stem widths are kept as 16.16 numbers.
        deltas(p.stem_snap_h, 65536);
        return 1;
    case dict_op::stem_snap_v:
        deltas(p.stem_snap_v, 65536);
        return 1;
    case dict_op::force_bold:
        p.force_bold = top() != 0;
        return 1;
    case dict_op::force_bold_threshold:
        p.force_bold_threshold = real();
        return 1;
    case dict_op::len_iv:
        p.len_iv = static_cast<int8_t>(integer());
        return 1;
    case dict_op::language_group:
        p.language_group = static_cast<uint8_t>(integer());
        return 1;
    case dict_op::expansion_factor:
        p.expansion_factor = real();
        return 1;
    case dict_op::initial_random_seed:
        p.random_seed = static_cast<uint32_t>(integer());
        return 1;
    default:
        return 0;
    }
}

int dict_reader::master_entry(dict_op op) {
    cff_private& p = record.priv;
    switch (op) {
    case dict_op::multiple_master:
        // The first operand is the number of masters and the rest are design coordinates: 4, 300
        // and 600 give four masters at {300, 600}. Resizing cuts weights that the caller gave, or
        // pads them with zeros, to fit that number.
        record.weights.resize(count ? static_cast<size_t>(std::clamp(operands[0], 0.0, 16.0)) : 0);
        record.design.clear();
        for (int i = count - 2; i >= 0; --i)
            record.design.push_back(real(i));
        find_weights();
        return count;
    case dict_op::blend_design_map:
        record.design_map.clear();
        for (int i = count; i-- > 0;)
            record.design_map.push_back(real(i));
        find_weights();
        return count;
    case dict_op::blend_axis_types:
        record.axis_types.clear();
        for (int i = count; i-- > 0;)
            record.axis_types.push_back(integer(i));
        return count;
    case dict_op::normalise_design_vector:
        p.ndv = integer();
        return 1;
    case dict_op::convert_design_vector:
        p.cdv = integer();
        return 1;
    case dict_op::len_build_char_array:
        // The limits keep a damaged font from asking for a negative or huge array.
        p.build_char_array = std::clamp(integer(), 0, 4096);
        return 1;
    default:
        return 0;
    }
}

// A CID-keyed font does without a damaged Private DICT.
bool dict_reader::read_private(int depth) {
    // The size comes before the position in the DICT, so it lies one deeper on the stack.
    record.private_size = integer(1);
    record.private_position = integer(0);
    if (record.private_size == 0) // Then the position means nothing.
        record.private_position = 0;
    drop(2);
    // The nested parse empties and overwrites the shared stack, so operands still waiting below
    // these two are put aside and restored afterwards.
    const std::vector<double> kept(operands, operands + count);
    const bool fine =
        record.private_size >= 0 && record.private_position >= 0 &&
        parse(static_cast<size_t>(record.private_position), static_cast<size_t>(record.private_size), depth + 1);
    std::ranges::copy(kept, operands);
    count = static_cast<int>(kept.size());
    // Zeros tell later readers of the record that there is no usable Private DICT.
    if (!fine)
        record.private_size = record.private_position = 0;
    return fine || record.cid_keyed;
}

// A synthetic font has another font's DICT, changed by the rest of its own.
bool dict_reader::read_synthetic_base(int depth) {
    // The operand is the number of another Top DICT. It is parsed into this same record, so
    // entries that follow here override those of the base. A font that names itself as its base is
    // stopped by the depth limit in parse.
    const font_bytes dict = tops[static_cast<uint32_t>(integer())];
    if (dict.empty() || !parse(static_cast<size_t>(dict.data() - font.data()), dict.size(), depth + 1))
        return false;
    // Operands that the base's DICT left over don't belong to the next operator.
    count = 0;
    return true;
}

bool dict_reader::apply(dict_op op, size_t position, int depth) {
    if (op == dict_op::private_dict)
        return read_private(depth);
    if (op == dict_op::synthetic_base)
        return read_synthetic_base(depth);
    // The four groups have no key in common, so at most one term isn't 0. A key that none of them
    // knows removes no operands.
    drop(descriptive_entry(op) + structural_entry(op) + private_entry(op, position) + master_entry(op));
    return true;
}

bool dict_reader::parse(size_t position, size_t length, int depth) {
    // The length is compared with the bytes that remain, because the sum of position and length
    // could overflow. The depth limit ends chains of DICTs that refer to each other.
    if (depth > 4 || position > font.size() || length > font.size() - position)
        return false;
    const font_bytes dict = font.subspan(position, length);
    count = 0;
    enum { last_operator = 21, short_integer = 28, long_integer, real_number, blend_program, repeat_integer = 255 };
    double last = 0;
    size_t at = 0;
    const auto next_byte = [&] { return static_cast<int>(byte_at(dict, at++)); };
    while (at < dict.size()) {
        const int b = next_byte();
        if (b <= last_operator) {
            // Operator 7 after the escape byte 12 becomes 0xc07, the key of the font matrix.
            const int key = b == static_cast<int>(charstring_op::escape) ? b << 8 | next_byte() : b;
            if (!apply(static_cast<dict_op>(key), position, depth))
                return false;
            continue;
        }
        if (b == real_number) {
            push(read_real(dict, at));
            continue;
        }
        if (b == blend_program) {
            // A charstring blends the operands of multiple masters.
            at += t2_run_dict(part_of(dict, at), record, operands, count, most_operands);
            continue;
        }
        // Only integers set `last`; real numbers leave it as it is. Byte 255 matches none of the
        // three branches, so the push below repeats the latest integer.
        if (b == short_integer) {
            last = sbe16_at(dict, at);
            at += 2;
        } else if (b == long_integer) {
            last = static_cast<int32_t>(be32_at(dict, at));
            at += 4;
        } else if (b != repeat_integer) {
            last = cff_small_integer(b, next_byte);
        }
        push(last);
    }
    return true;
}

} // namespace

bool cff_dict_parse(font_bytes font, size_t position, size_t length, const cff_index& tops, cff_record& record) {
    return dict_reader(font, tops, record).parse(position, length, 0);
}

std::string_view cff_sid_text(const cff_index& strings, int32_t sid) {
    // Lower numbers name the standard strings, and the font's own follow: 391 is the first item of
    // its String INDEX. The text is a view into the font's bytes in that case.
    constexpr int32_t standard = 391;
    if (sid < 0)
        return {};
    if (sid < standard)
        return system_names[sid];
    const font_bytes own = strings[static_cast<uint32_t>(sid - standard)];
    return {reinterpret_cast<const char*>(own.data()), own.size()};
}

// ----- predefined charsets and encodings

namespace {

// Stands for `count` successive string numbers, given to successive glyphs.
struct sid_run {
    uint16_t first, count;
};
constexpr sid_run expert_charset[] = {
#include "../data/fonts/cffexpert.inc"
};
constexpr sid_run expert_subset_charset[] = {
#include "../data/fonts/cffexpertsubset.inc"
};

// Maps successive codes to successive string numbers: {33, 229, 2} leads from 33 to 229 and from
// 34 to 230.
struct code_run {
    uint8_t code;
    uint16_t sid;
    uint8_t count;
};
constexpr code_run standard_codes[] = {{32, 1, 95},   {161, 96, 15}, {177, 111, 4}, {182, 115, 8}, {191, 123, 1},
                                       {193, 124, 8}, {202, 132, 2}, {205, 134, 4}, {225, 138, 1}, {227, 139, 1},
                                       {232, 140, 4}, {241, 144, 1}, {245, 145, 1}, {248, 146, 4}};
constexpr code_run expert_codes[] = {
    {32, 1, 1},    {33, 229, 2},  {36, 231, 8},  {44, 13, 3},   {47, 99, 1},   {48, 239, 10}, {58, 27, 2},
    {60, 249, 4},  {65, 253, 5},  {73, 258, 1},  {76, 259, 4},  {82, 263, 3},  {86, 266, 1},  {87, 109, 2},
    {89, 267, 3},  {93, 270, 34}, {161, 304, 3}, {166, 307, 5}, {172, 312, 1}, {175, 313, 1}, {178, 314, 2},
    {182, 316, 3}, {188, 158, 1}, {189, 155, 1}, {190, 163, 1}, {191, 319, 7}, {200, 326, 1}, {201, 150, 1},
    {202, 164, 1}, {203, 169, 1}, {204, 327, 52}};

uint32_t sid_of_code(std::span<const code_run> runs, uint32_t code) {
    // Codes that lie in no run give 0, which is .notdef. In the standard table, code 163 falls in
    // the run {161, 96, 15} and gives 96 + 163 - 161 = 98.
    for (const code_run& run : runs)
        if (code >= run.code && code < uint32_t{run.code} + run.count)
            return run.sid + code - run.code;
    return 0;
}

} // namespace

uint32_t cff_standard_code(uint32_t code) { return sid_of_code(standard_codes, code); }

// ----- fonts

void cff_font::read_charset(font_bytes data) {
    // Fills `charset` so that it holds a string number, or a CID in CID-keyed fonts, for each
    // glyph. Glyph 0 is entered beforehand, as the tables in the font leave it out.
    const size_t count = char_strings.count;
    charset.assign(1, 0);
    charset.reserve(count);
    const auto run = [&](uint32_t first, uint32_t length) {
        for (uint32_t i = 0; i < length && charset.size() < count; ++i)
            charset.push_back(static_cast<uint16_t>(first + i));
    };
    if (record.cid_keyed && record.charset <= 2) {
        run(1, 0xffff); // CIDs are glyph numbers
    } else if (record.charset <= 0) {
        // In this charset, glyphs 1 to 228 have string numbers equal to their own.
        run(1, 228);
    } else if (record.charset <= 2) {
        const std::span<const sid_run> runs =
            record.charset == 1 ? std::span<const sid_run>(expert_charset) : expert_subset_charset;
        charset.clear(); // they name .notdef, too
        for (const sid_run& r : runs)
            run(r.first, r.count);
    } else {
        size_t at = static_cast<size_t>(record.charset);
        const uint32_t format = byte_at(data, at++);
        while (format <= 2 && charset.size() < count && at + 2 <= data.size()) {
            const uint32_t first = be16_at(data, at);
            at += 2;
            // Formats 1 and 2 store how many glyphs follow the first, in one byte or two. Format 0
            // lists single glyphs, so there the value read is ignored.
            const uint32_t further = format == 1 ? byte_at(data, at) : be16_at(data, at);
            run(first, format == 0 ? 1 : 1 + further);
            // The number of the format is also the size of that count in bytes: 0, 1 or 2.
            at += format;
        }
    }
    // A charset that ends early is padded with 0. From here on, its size equals the number of
    // charstrings, which `open` has checked isn't 0.
    charset.resize(count); // glyphs without a name
    if (!record.cid_keyed)
        return;
    // The table reaches up to the highest CID in use, and CIDs without a glyph lead to 0.
    glyphs_of_cids.assign(size_t{*std::max_element(charset.begin(), charset.end())} + 1, 0);
    // Going backwards lets the lowest glyph win where several have the same CID.
    for (size_t glyph = count; glyph-- > 1;)
        glyphs_of_cids[charset[glyph]] = static_cast<uint16_t>(glyph);
    // Padded glyphs have the CID 0 as well and would otherwise take the place of .notdef.
    glyphs_of_cids[0] = 0;
}

uint32_t cff_font::glyph_of_sid(uint32_t sid) const {
    // String number 0 isn't searched for, and one that no glyph has also gives glyph 0.
    const auto found = sid ? std::find(charset.begin(), charset.end(), sid) : charset.end();
    return found == charset.end() ? 0 : static_cast<uint32_t>(found - charset.begin());
}

void cff_font::read_encoding(font_bytes data) {
    if (record.encoding <= 1) {
        // The predefined encodings use standard strings only, so 391 entries are enough. As with
        // CIDs, the backward loop prefers the lowest glyph.
        std::vector<uint16_t> glyphs(391);
        for (size_t glyph = charset.size(); glyph-- > 1;)
            if (charset[glyph] < glyphs.size())
                glyphs[charset[glyph]] = static_cast<uint16_t>(glyph);
        const std::span<const code_run> runs =
            record.encoding == 1 ? std::span<const code_run>(expert_codes) : standard_codes;
        for (uint32_t code = 0; code < 256; ++code)
            if (const uint32_t sid = sid_of_code(runs, code))
                codes[code] = glyphs[sid];
        return;
    }
    size_t at = static_cast<size_t>(record.encoding);
    // The low seven bits of the format tell single codes, 0, from runs. In the first case `runs`
    // is the number of codes.
    const uint32_t format = byte_at(data, at), runs = byte_at(data, at + 1);
    at += 2;
    // Codes are dealt out to the glyphs in order from glyph 1. A first run with code 65 and 25
    // more gives codes 65 to 90 to glyphs 1 to 26.
    uint32_t glyph = 1;
    for (uint32_t i = 0; i < runs; ++i) {
        const uint32_t first = byte_at(data, at++), more = format & 0x7f ? byte_at(data, at++) : 0;
        // `glyph` advances even when a code is beyond 255, so the runs after it keep their glyphs.
        for (uint32_t k = 0; k <= more; ++k, ++glyph)
            if (first + k < 256 && glyph < char_strings.count)
                codes[first + k] = static_cast<uint16_t>(glyph);
    }
    // The high bit announces extra codes for glyphs that have one already. Each takes three bytes,
    // a code and a string number, and overrides what the runs gave to that code.
    if (format & 0x80)
        for (uint32_t left = byte_at(data, at++); left--; at += 3)
            codes[byte_at(data, at)] = static_cast<uint16_t>(glyph_of_sid(be16_at(data, at + 1)));
}

std::unique_ptr<cff_font> cff_font::open(font_bytes data, int font, std::span<const float> weights) {
    const uint32_t header = byte_at(data, 2);
    cff_index names, tops;
    // The header's size is where the first INDEX begins, and it can't be less than the header's
    // four fixed bytes.
    if (header <= 3)
        return nullptr;
    ptrdiff_t at = cff_index_read(data, header, names);
    if (at >= 0)
        at = cff_index_read(data, static_cast<size_t>(at), tops);
    if (at < 0 || font < 0 || static_cast<uint32_t>(font) >= tops.count)
        return nullptr;
    auto made = std::make_unique<cff_font>();
    cff_font& f = *made;
    at = cff_index_read(data, static_cast<size_t>(at), f.strings);
    if (at < 0 || cff_index_read(data, static_cast<size_t>(at), f.global_subrs) < 0)
        return nullptr;

    // The weights must be in the record before the DICT is parsed, since find_weights would
    // otherwise replace them with its own.
    f.record.weights.assign(weights.begin(), weights.end());
    f.record.weights_given = !weights.empty();
    const auto parse = [&](font_bytes dict, cff_record& r) {
        // cff_dict_parse wants positions from the start of the font, not from that of the INDEX.
        return !dict.empty() &&
               cff_dict_parse(data, static_cast<size_t>(dict.data() - data.data()), dict.size(), tops, r);
    };
    // A font without charstrings is refused here, and read_charset relies on there being at least
    // one.
    if (!parse(tops[static_cast<uint32_t>(font)], f.record) || f.record.char_strings <= 0 ||
        cff_index_read(data, static_cast<size_t>(f.record.char_strings), f.char_strings) < 0 || !f.char_strings.count)
        return nullptr;
    // The subroutines that work out the weights lie behind the values that they blend, so those are read once more.
    if (design_vectors own{f.record.weights, {}, f.record.design};
        weights.empty() && !own.weights.empty() && design_normalise(f.record, f.global_subrs, own) &&
        design_convert(f.record, f.global_subrs, own) && own.weights != f.record.weights)
        return open(data, font, own.weights);
    const font_bytes name = names[static_cast<uint32_t>(font)];
    f.own_name = {reinterpret_cast<const char*>(name.data()), name.size()};

    if (f.record.cid_keyed) {
        cff_index dicts;
        if (f.record.fd_array <= 0 || cff_index_read(data, static_cast<size_t>(f.record.fd_array), dicts) < 0)
            return nullptr;
        // The selector stores a DICT's number in one byte, so no more than 256 can be reached.
        f.dicts.resize(std::min(dicts.count, 256U));
        // A damaged DICT still keeps its place, so the numbers of those after it stay right.
        for (uint32_t i = 0; i < f.dicts.size(); ++i)
            static_cast<void>(parse(dicts[i], f.dicts[i])); // a damaged one costs its glyphs
        if (f.dicts.empty())
            return nullptr;
        if (f.record.fd_select > 0)
            f.fd_select = part_of(data, static_cast<size_t>(f.record.fd_select));
    }
    f.read_charset(data);
    if (!f.record.cid_keyed)
        f.read_encoding(data);
    return made;
}

const cff_record& cff_font::dict_of(uint32_t glyph) const {
    if (dicts.empty())
        return record;
    // Without a selector, or with one of another format, each glyph uses the first DICT.
    uint32_t which = 0;
    if (const uint32_t format = byte_at(fd_select, 0); !fd_select.empty() && format == 0) {
        which = byte_at(fd_select, 1 + size_t{glyph});
    } else if (format == 3) {
        // The last range that begins at the glyph or before it.
        uint32_t low = 0, high = be16_at(fd_select, 1);
        // Each range has three bytes: its first glyph and its DICT. With ranges that begin at 0,
        // 10 and 40, glyph 25 moves `low` to 1 and then `high` to 2, so range 1 holds it.
        while (low + 1 < high) {
            const uint32_t middle = (low + high) / 2;
            if (be16_at(fd_select, 3 + size_t{middle} * 3) <= glyph)
                low = middle;
            else
                high = middle;
        }
        which = byte_at(fd_select, 5 + size_t{low} * 3);
    }
    // A number beyond the last DICT falls back to the first.
    return dicts[which < dicts.size() ? which : 0];
}

std::string_view cff_font::glyph_name(uint32_t glyph) const {
    // In CID-keyed fonts the charset holds CIDs, which must not be looked up as strings, so their
    // glyphs have no names.
    return glyph < charset.size() && !record.cid_keyed ? cff_sid_text(strings, charset[glyph]) : std::string_view();
}

uint32_t cff_font::glyph_of_standard_code(uint32_t code) const {
    const uint32_t sid = cff_standard_code(code);
    // The standard encoding leads to string numbers, so CID-keyed fonts can only answer with glyph
    // 0.
    return record.cid_keyed ? 0 : glyph_of_sid(sid);
}

} // namespace rip
