/*
 * Turns CMap text into ranges of codes and finds the code, font and CID or name for the bytes of a
 * string. code_map::read() has parse() collect the ranges and sort them through finish(), and then
 * build_on() links the parent; the searches rely on that sorting. next() measures a code against
 * the codespace and passes it to look_up(), which tries the map's own ranges and then its
 * parent's. text_of() and code_of() use the same ranges for Unicode text and for the way back from
 * a CID. Finished maps are shared as const, and the font context caches them by name.
 */
#include "rip/fonts/cmap.h"

#include "rip/fonts/bytes.h"
#include "rip/fonts/font.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string>

namespace rip {

namespace {

// Sorts by length first, so that the ranges of one code length lie together, and then by lowest
// code. find_range() searches with the same order.
bool before(const code_map::range& a, const code_map::range& b) {
    return a.nbytes != b.nbytes ? a.nbytes < b.nbytes : a.low < b.low;
}

// Does each of the first `n` bytes of the code lie within those of the range?
bool within(const code_map::range& r, uint32_t code, int n) {
    for (int i = 0; i < n; ++i) {
        // The code has only `n` bytes while the range may have more, so each has its own shift.
        // `n` must not exceed r.nbytes, or this shift would become negative.
        const int shift = 8 * (r.nbytes - 1 - i);
        const uint8_t byte = static_cast<uint8_t>(code >> 8 * (n - 1 - i));
        if (byte < static_cast<uint8_t>(r.low >> shift) || byte > static_cast<uint8_t>(r.high >> shift))
            return false;
    }
    return true;
}

// The place of a code among those of a range. A range is a box with one side for each byte, and counts row by row.
// Some makers write plain intervals, such as <00FE> <0101>, which make no box.
std::optional<uint32_t> cmap_range_offset(uint32_t code, const code_map::range& r) {
    // For the box <2130> <227E>, the code <2231> is in the second row of 79 codes, so its place is
    // 1 * 79 + 1 = 80.
    if (code < r.low || code > r.high)
        return std::nullopt;
    // In a box, `low` lies within its own range. In <00FE> <0101> the last byte FE is above 01, so
    // this is an interval and <0100> has place 2.
    if (!within(r, r.low, r.nbytes))
        return code - r.low;
    // A code can lie between `low` and `high` as a number and still be outside the box, as <2180>
    // is for <2130> <227E>.
    if (!within(r, code, r.nbytes))
        return std::nullopt;
    uint32_t offset = 0;
    for (int shift = 8 * (r.nbytes - 1); shift >= 0; shift -= 8) {
        const auto byte = [shift](uint32_t v) { return v >> shift & 0xff; };
        offset = offset * (byte(r.high) - byte(r.low) + 1) + byte(code) - byte(r.low);
    }
    return offset;
}

void sort_ranges(std::vector<code_map::range>& ranges) {
    // The ranks must be taken before sorting, which loses the order given.
    for (uint32_t i = 0; i < ranges.size(); ++i)
        ranges[i].rank = i;
    std::ranges::stable_sort(ranges, before);
    for (size_t i = 0; i < ranges.size(); ++i) {
        const bool follows = i > 0 && ranges[i - 1].nbytes == ranges[i].nbytes;
        // `reach` is a running maximum that starts again with each code length. If 10 to 50 is
        // followed by 20 to 30, both have reach 50, so a search for 40 doesn't stop at the second
        // range.
        ranges[i].reach = std::max(ranges[i].high, follows ? ranges[i - 1].reach : 0);
    }
}

// Of the ranges that hold a code, the one that was given first counts. Without overlaps only one range is looked at.
const code_map::range* find_range(const std::vector<code_map::range>& ranges, uint32_t code, uint8_t nbytes) {
    const code_map::range* best = nullptr;
    // Only `low` and `nbytes` matter to before(); the other members are filler.
    const code_map::range wanted{code, code, 0, 0, nbytes, rip_status::ok};
    // The walk starts at the last range whose `low` is not above the code and goes backwards. Once
    // `reach` is below the code, no earlier range of this length can hold it.
    for (auto at = std::make_reverse_iterator(std::ranges::upper_bound(ranges, wanted, before));
         at != ranges.rend() && at->nbytes == nbytes && at->reach >= code; ++at)
        if ((!best || at->rank < best->rank) && cmap_range_offset(code, *at))
            best = &*at;
    return best;
}

} // namespace

// The codespace stays unsorted because next() goes through all of it.
void code_map::finish() {
    sort_ranges(cids);
    sort_ranges(notdefs);
}

// Needs `code` and `nbytes` to be set, and fills in the rest only on success. This map's own
// ranges, those of notdefs included, come before the parent's.
bool code_map::look_up(mapped_code& found) const {
    const range* r = find_range(cids, found.code, found.nbytes);
    // Only CIDs count upwards. In a notdef range the offset stays 0, so all its codes get the same
    // CID.
    const uint32_t offset = r ? *cmap_range_offset(found.code, *r) : 0;
    if (!r)
        r = find_range(notdefs, found.code, found.nbytes);
    if (!r)
        return parent && parent->look_up(found);
    found.font = r->font;
    found.name = r->name;
    found.cid = r->first + offset;
    return true;
}

mapped_code code_map::next(std::span<const uint8_t> text) const {
    // Takes the nearest codespace up the chain. build_on() leaves a map that has a parent without
    // one of its own, so that the search gets to the root.
    const code_map* spaces = this;
    while (spaces->codespace.empty() && spaces->parent)
        spaces = spaces->parent.get();
    // Makers forget the codespace: the codes that are mapped tell their lengths, too.
    const std::vector<range>& codespace = spaces->codespace.empty() ? cids : spaces->codespace;
    mapped_code result{0, 0, 0, 0, rip_status::ok};
    // The shortest code that a range holds. Else as many bytes as the range has that holds most of them.
    uint32_t code = 0;
    uint8_t length = 0, matched = 0, nearest = 0;
    // Codes have at most four bytes, which is what the 32 bits of `code` can hold.
    const auto most = static_cast<uint8_t>(std::min<size_t>(text.size(), 4));
    for (uint8_t n = 1; n <= most && !length; ++n) {
        code = code << 8 | text[n - 1U];
        for (const range& r : codespace)
            if (r.nbytes >= n && within(r, code, n)) {
                // As `n` grows from 1, the first full match is also the shortest.
                if (r.nbytes == n) {
                    length = n;
                    break;
                }
                // Of ranges that match equally many bytes, the first in the list decides the
                // length.
                if (n > matched) {
                    matched = n;
                    nearest = r.nbytes;
                }
            }
    }
    // Some makers write the codespace as an interval, too: <0020> <FFEF> is to hold <12FF>.
    for (uint8_t n = most; n > 0 && !length; --n) {
        // Here the bytes are compared as one number, and the longest code is tried first. <12FF>
        // fails as a box of <0020> <FFEF>, since FF is above EF, but lies between the two as a
        // number.
        const uint32_t whole = get_be_n(text.data(), n);
        const auto lies_between = [n, whole](const range& r) {
            return r.nbytes == n && whole >= r.low && whole <= r.high;
        };
        if (std::ranges::any_of(codespace, lies_between)) {
            code = whole;
            length = n;
        }
    }
    if (!length) {
        // Not even the first byte fits, so the shortest length in the codespace is taken.
        if (!nearest)
            for (const range& r : codespace)
                nearest = nearest ? std::min(nearest, r.nbytes) : r.nbytes;
        // At least one byte is taken, so that a caller stepping through a string moves on, and no
        // more than are left.
        result.nbytes = std::clamp<uint8_t>(nearest, 1, std::max<uint8_t>(most, 1));
        for (uint8_t n = 0; n < result.nbytes; ++n)
            result.code = result.code << 8 | text[n];
        // `mapped` and `in_codespace` are still false here, and the CID is 0.
        return result;
    }
    result.code = code;
    result.nbytes = length;
    result.in_codespace = true;
    // A code in the codespace may still have no range, and then `mapped` is false.
    result.mapped = look_up(result);
    return result;
}

std::u16string code_map::text_of(std::span<const uint8_t> code) const {
    mapped_code found{get_be_n(code.data(), static_cast<int>(code.size())), 0, 0, 0, rip_status::ok};
    const auto is_mapped = [&](size_t length) {
        // The length that succeeds stays in `found`, and the search for the beginning below uses
        // it. Longer codes are tried again as one byte, single bytes as two.
        found.nbytes = static_cast<uint8_t>(length);
        return look_up(found);
    };
    // Makers forget the codespace, and how long the codes of the font are.
    if (!is_mapped(code.size()) && !is_mapped(code.size() > 1 ? 1 : 2))
        return {};
    std::u16string text;
    for (const code_map* map = this; map; map = map->parent.get())
        if (const range* r = find_range(map->cids, found.code, found.nbytes)) {
            if (code.size() == 1 && r->high > UINT8_MAX) // The range was made for longer codes.
                return {};
            // The places count from 1 and belong to the map that holds the range, not to the one
            // asked.
            if (r->beginning)
                text = map->beginnings[r->beginning - 1];
            break;
        }
    // With a beginning, the value had more than two units' worth of room, so its upper unit
    // belongs to the text even if it is 0. Without one, <0041> gives one unit and <D83DDE00> gives
    // two.
    if (!text.empty() || found.cid > 0xFFFF)
        text += static_cast<char16_t>(found.cid >> 16);
    if (found.cid != 0)
        text += static_cast<char16_t>(found.cid);
    return text;
}

std::string code_map::code_of(uint32_t cid) const {
    for (const code_map* map = this; map; map = map->parent.get())
        for (const range& r : map->cids) {
            // The distance from `low` to `high` is only an upper bound, because a box may hold
            // fewer codes: <2130> <227E> spans 335 numbers but has 158 codes. Offsets past the box
            // give a wrong code, which the reading back below rejects. Intervals that make no box
            // are passed over.
            if (cid < r.first || cid - r.first > r.high - r.low || !within(r, r.low, r.nbytes))
                continue;
            std::string code(r.nbytes, '\0');
            uint32_t offset = cid - r.first;
            // Undoes cmap_range_offset(), last byte first. In <2130> <227E>, offset 80 leaves 80 %
            // 79 = 1, which gives 31, and then 80 / 79 = 1, which gives 22.
            for (size_t i = r.nbytes; i-- > 0;) {
                const size_t shift = 8 * (r.nbytes - 1 - i);
                const uint32_t low = r.low >> shift & 0xFF, side = (r.high >> shift & 0xFF) - low + 1;
                code[i] = static_cast<char>(low + offset % side);
                offset /= side;
            }
            // Another range may have taken the code.
            const mapped_code read = next({reinterpret_cast<const uint8_t*>(code.data()), code.size()});
            // The code must also be read back at its full length, so the codespace has a say here,
            // too.
            if (read.mapped && read.cid == cid && read.nbytes == code.size() && !read.name)
                return code;
        }
    return {};
}

// ----- files

namespace {

// `text` points into the parsed text, which must outlive the token.
struct cmap_token {
    enum kind_t : uint8_t { end, number, code, name, word, other } kind;
    std::string_view text; // That of a code is its digits.
    uint32_t value;
    uint8_t nbytes;
};

class cmap_reader {
public:
    explicit cmap_reader(std::string_view t) : text(t) {}

    cmap_token next() {
        // The lengths are given because the strings contain a zero byte, which would otherwise end
        // them.
        constexpr std::string_view blanks{" \t\r\n\f\0", 6}, ends{" \t\r\n\f\0/[]{}<>()%", 16};
        for (;;) {
            at = text.find_first_not_of(blanks, at);
            if (at == std::string_view::npos)
                return {cmap_token::end, {}, 0, 0};
            if (text[at] != '%')
                break;
            at = std::min(text.find_first_of("\r\n", at), text.size());
        }
        const size_t begin = at;
        if (text[at] == '<' && at + 1 < text.size() && text[at + 1] != '<') {
            cmap_token token{cmap_token::code, {}, 0, 0};
            int digits = 0;
            const size_t first_digit = ++at;
            for (; at < text.size() && text[at] != '>'; ++at)
                if (const int digit = hex_digit(text[at]); digit >= 0) {
                    // Digits beyond the last eight are shifted out, so a longer value keeps its
                    // last four bytes. beginning_of() gets the rest from `text`.
                    token.value = token.value << 4 | static_cast<uint32_t>(digit);
                    ++digits;
                }
            token.text = text.substr(first_digit, at - first_digit);
            ++at;
            // An odd digit counts as a byte. The limit keeps the length of a very long value from
            // wrapping round to a small one.
            token.nbytes = static_cast<uint8_t>(std::min((digits + 1) / 2, 255));
            return token;
        }
        if (text[at] == '(') {
            // Strings are skipped whole, so words inside them are not taken for keywords.
            at = ps_skip_string(text, at);
            return {cmap_token::other, {}, 0, 0};
        }
        // Searching from the next character gives every token at least one character, so the
        // reader moves on even at a lone bracket.
        at = std::min(text.find_first_of(ends, at + 1), text.size());
        const std::string_view found = text.substr(begin, at - begin);
        if (found[0] == '/')
            return {cmap_token::name, found.substr(1), 0, 0};
        int32_t v = 0;
        // The whole word must be a number: 12 is one, 12a is a word.
        if (const auto [end, error] = std::from_chars(found.data(), found.data() + found.size(), v);
            error == std::errc() && end == found.data() + found.size())
            return {cmap_token::number, found, static_cast<uint32_t>(v), 0};
        return {cmap_token::word, found, 0, 0};
    }

private:
    std::string_view text;
    size_t at = 0;
};

// Returns the units of UTF-16 that come before the last two of a ToUnicode map's value.
std::u16string beginning_of(const cmap_token& value) {
    std::u16string units;
    char16_t unit = 0;
    int digits = 0;
    for (const char c : value.text)
        if (const int digit = hex_digit(c); digit >= 0) {
            unit = static_cast<char16_t>(unit << 4 | digit);
            if (++digits % 4 == 0)
                units += unit;
        }
    // Taking the maximum first keeps the subtraction from going below zero for short values.
    return units.substr(0, std::max<size_t>(units.size(), 2) - 2);
}

// Reads the rows of one block, such as begincidrange, up to the first token that doesn't belong into it.
void read_range_block(cmap_reader& reader, std::string_view keyword, uint16_t font, code_map& map,
                      std::vector<code_map::range>& target) {
    constexpr size_t most_ranges = 1 << 20;
    const bool single = keyword.ends_with("char"), has_values = keyword != "begincodespacerange";
    for (cmap_token low = reader.next(); low.kind == cmap_token::code; low = reader.next()) {
        // A row of a "char" block has one code, which serves as both ends. Codespace rows have no
        // value and get a 0.
        const cmap_token high = single ? low : reader.next();
        const cmap_token first = has_values ? reader.next() : cmap_token{cmap_token::number, {}, 0, 0};
        if (high.kind != cmap_token::code)
            return;
        const auto add = [&](uint32_t from, uint32_t to, const cmap_token& value) {
            // Rows that can't be stored are dropped, but the reading goes on, so the rest of the
            // block stays in step.
            if (low.nbytes < 1 || low.nbytes > 4 || target.size() >= most_ranges)
                return;
            target.push_back({from, to, value.value, font, low.nbytes, rip_status::ok});
            if (value.kind == cmap_token::code && value.nbytes > sizeof value.value) {
                map.beginnings.push_back(beginning_of(value));
                // Taken after the push, the size is the place counted from 1; 0 is left to mean
                // that there is no beginning.
                target.back().beginning = static_cast<uint32_t>(map.beginnings.size());
            }
        };
        if (first.kind == cmap_token::number || first.kind == cmap_token::code) {
            add(low.value, high.value, first);
        } else if (first.text == "[") { // There is one value for each code.
            uint32_t code = low.value;
            // The closing bracket is a word and ends the loop.
            for (cmap_token v = reader.next(); v.kind == cmap_token::code; v = reader.next(), ++code)
                add(code, code, v);
        } else if (first.kind != cmap_token::name) {
            return;
        }
    }
}

// CIDs and Unicode values share one list, so the same search serves both kinds of map.
std::vector<code_map::range>* ranges_of_block(code_map& map, std::string_view keyword) {
    if (keyword == "begincodespacerange")
        return &map.codespace;
    if (keyword == "beginnotdefrange" || keyword == "beginnotdefchar")
        return &map.notdefs;
    if (keyword == "begincidrange" || keyword == "begincidchar" || keyword == "beginbfrange" ||
        keyword == "beginbfchar")
        return &map.cids;
    return nullptr;
}

} // namespace

bool code_map::parse(std::string_view text, std::string_view& parent_name) {
    cmap_reader reader(text);
    cmap_token previous{cmap_token::end, {}, 0, 0};
    bool any = false;
    uint16_t font = 0;
    // Operands come before their operator in PostScript, so one token of memory is enough for
    // usecmap, usefont and WMode.
    for (cmap_token token = reader.next(); token.kind != cmap_token::end; token = reader.next()) {
        const std::string_view word = token.kind == cmap_token::word ? token.text : "";
        if (word == "usecmap" && previous.kind == cmap_token::name) {
            parent_name = previous.text;
            any = true;
        } else if (word == "usefont" && previous.kind == cmap_token::number) {
            // The number holds for the blocks that follow, until the next usefont.
            font = static_cast<uint16_t>(previous.value);
        } else if (std::vector<range>* target = ranges_of_block(*this, word)) {
            read_range_block(reader, word, font, *this, *target);
            any = true;
        } else if (token.kind == cmap_token::number && previous.kind == cmap_token::name && previous.text == "WMode") {
            has_wmode = true;
            vertical = token.value == 1;
        }
        previous = token;
    }
    finish();
    // Without a block or a usecmap the text counts as no CMap, and read() returns null.
    return any;
}

// Maps are shared and const, so the chain is copied down to its root, and only the root's copy
// gets the new ranges.
std::shared_ptr<const code_map> code_map::with_codespace(const std::vector<range>& more) const {
    auto wider = std::make_shared<code_map>(*this);
    if (parent)
        wider->parent = parent->with_codespace(more);
    else
        wider->codespace.insert(wider->codespace.end(), more.begin(), more.end());
    return wider;
}

// PostScript allows no codespace beside usecmap, but files have it, and mean that of the parent with their own.
void code_map::build_on(std::shared_ptr<const code_map> base) {
    parent = std::move(base);
    if (!parent)
        return;
    const code_map* root = parent.get();
    while (root->parent)
        root = root->parent.get();
    // Ranges that the root already covers are dropped. If none is left, the parent can be shared
    // as it is, without copying.
    std::erase_if(codespace, [root](const range& own) {
        return std::ranges::any_of(root->codespace, [&own](const range& r) {
            return r.nbytes == own.nbytes && within(r, own.low, r.nbytes) && within(r, own.high, r.nbytes);
        });
    });
    // This must leave the map's own codespace empty, or next() would stop there and miss the
    // parent's.
    if (!codespace.empty())
        parent = parent->with_codespace(std::exchange(codespace, {}));
}

std::shared_ptr<const code_map> code_map_named(rip_context* ctx, std::string_view name, int depth) {
    // Keys that begin with % belong to code_map_of_collection(), which uses the same cache.
    if (name.empty() || name.find_first_of("%/") != std::string_view::npos)
        return nullptr;
    auto& known = ctx->fonts->code_maps;
    if (const auto found = known.find(name); found != known.end())
        return found->second;
    std::vector<uint8_t> data;
    // A map gets into the cache only after it is read, so maps that name each other would call
    // this without end but for the limit on depth.
    if (depth > 8 || failed(read_font_resource(ctx, "%resource%CMap/" + std::string(name), data)))
        return nullptr;
    auto map = code_map::read({reinterpret_cast<const char*>(data.data()), data.size()},
                              [&](std::string_view parent) { return code_map_named(ctx, parent, depth + 1); });
    // A null map is stored as well, so text that is no CMap is parsed only once.
    known.emplace(name, map);
    return map;
}

// The tables tell forms of one character apart by variation selectors. Whoever searches for it types none.
static std::string without_variation_selectors(std::string_view cmap) {
    std::string plain;
    for (size_t at = 0, end; at < cmap.size(); at = end + 1) {
        // Each piece ends at a '>' or, when none is left, at the last character of the text.
        end = std::min(cmap.find('>', at), cmap.size() - 1);
        std::string_view value = cmap.substr(at, end - at);
        const size_t digits = value.size() - (value.rfind('<') + 1);
        // The selectors from U+E0100 on are surrogate pairs that begin with DB40 DD, and those
        // from U+FE00 to U+FE0F are single units. Something must remain before them:
        // <8fbbdb40dd00> becomes <8fbb>, but a lone <fe00> stays. Only lower-case digits are
        // recognised.
        if (digits > 8 && value.substr(value.size() - 8).starts_with("db40dd"))
            value.remove_suffix(8);
        else if (digits > 4 && value.substr(value.size() - 4).starts_with("fe0"))
            value.remove_suffix(4);
        plain += value;
        plain += cmap[end];
    }
    return plain;
}

std::shared_ptr<const code_map> code_map_of_collection(rip_context* ctx, std::string_view ordering) {
    if (ordering.find_first_of("%/") != std::string_view::npos)
        return nullptr;
    // The entry is made before reading and stays null if that fails, so a collection without a
    // resource is looked for only once.
    const auto [known, added] =
        ctx->fonts->code_maps.try_emplace("%tounicode%Adobe-" + std::string(ordering) + "-UCS2");
    if (std::vector<uint8_t> data; added && !failed(read_font_resource(ctx, known->first, data)))
        known->second =
            code_map::read(without_variation_selectors({reinterpret_cast<const char*>(data.data()), data.size()}),
                           [](std::string_view) { return nullptr; });
    return known->second;
}

// ----- the PostScript object

cmap_record* cmap_record_new(rip_context* ctx, std::shared_ptr<const code_map> map) {
    auto* record = vm_new<cmap_record>(ctx, type_cmap, ctx->vm_mode);
    // The record holds a plain pointer, so the shared pointer itself is put on the heap until
    // cmap_record_release() deletes it.
    if (record)
        record->map = new std::shared_ptr<const code_map>(std::move(map));
    return record;
}

// Gives up only the record's share; the map lives on while the cache or a map built on it still
// holds it.
bool cmap_record_release(rip_context*, ps_object* object) {
    delete static_cast<cmap_record*>(object)->map;
    return true;
}

} // namespace rip
