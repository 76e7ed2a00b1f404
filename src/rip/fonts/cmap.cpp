#include "rip/fonts/cmap.h"

#include "rip/fonts/font.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <charconv>
#include <string>

namespace rip {

namespace {

bool before(const code_map::range& a, const code_map::range& b) {
    return a.nbytes != b.nbytes ? a.nbytes < b.nbytes : a.low < b.low;
}

// Does each of the first `n` bytes of the code lie within those of the range?
bool within(const code_map::range& r, uint32_t code, int n) {
    for (int i = 0; i < n; ++i) {
        const int shift = 8 * (r.nbytes - 1 - i);
        const uint8_t byte = static_cast<uint8_t>(code >> 8 * (n - 1 - i));
        if (byte < static_cast<uint8_t>(r.low >> shift) || byte > static_cast<uint8_t>(r.high >> shift))
            return false;
    }
    return true;
}

} // namespace

void code_map::finish() {
    std::stable_sort(cids.begin(), cids.end(), before);
    std::stable_sort(notdefs.begin(), notdefs.end(), before);
}

const code_map::range* code_map::find(const std::vector<range>& ranges, uint32_t code, uint8_t nbytes) const {
    auto after = std::upper_bound(ranges.begin(), ranges.end(), range{code, 0, 0, 0, nbytes, rip_status::ok}, before);
    // Ranges seldom overlap: the nearest one that begins before the code decides, or one of a few before it.
    for (int tries = 0; after != ranges.begin() && tries < 4; ++tries) {
        --after;
        if (after->nbytes != nbytes)
            break;
        if (code <= after->high && within(*after, code, nbytes))
            return &*after;
    }
    return nullptr;
}

mapped_code code_map::next(std::span<const uint8_t> text) const {
    const code_map* spaces = this;
    while (spaces->codespace.empty() && spaces->parent)
        spaces = spaces->parent.get();
    mapped_code result{0, 0, 0, 0, rip_status::ok};
    // The shortest code that a range holds. Else as many bytes as the range has that holds most of them.
    uint32_t code = 0;
    uint8_t length = 0, matched = 0, nearest = 0;
    const auto most = static_cast<uint8_t>(std::min<size_t>(text.size(), 4));
    for (uint8_t n = 1; n <= most && !length; ++n) {
        code = code << 8 | text[n - 1U];
        for (const range& r : spaces->codespace)
            if (r.nbytes >= n && within(r, code, n)) {
                if (r.nbytes == n) {
                    length = n;
                    break;
                }
                if (n > matched) {
                    matched = n;
                    nearest = r.nbytes;
                }
            }
    }
    if (!length) {
        if (!nearest)
            for (const range& r : spaces->codespace)
                nearest = nearest ? std::min(nearest, r.nbytes) : r.nbytes;
        result.nbytes = std::clamp<uint8_t>(nearest, 1, std::max<uint8_t>(most, 1));
        for (uint8_t n = 0; n < result.nbytes; ++n)
            result.code = result.code << 8 | text[n];
        return result;
    }
    result.code = code;
    result.nbytes = length;
    result.in_codespace = true;
    for (const code_map* map = this; map; map = map->parent.get())
        if (const range* r = map->find(map->cids, code, length)) {
            result.mapped = true;
            result.font = r->font;
            result.name = r->name;
            result.cid = r->first + (code - r->low);
            return result;
        }
    for (const code_map* map = this; map; map = map->parent.get())
        if (const range* r = map->find(map->notdefs, code, length)) {
            result.mapped = true;
            result.font = r->font;
            result.cid = r->first;
            break;
        }
    return result;
}

// ----- files

namespace {

struct cmap_token {
    enum kind_t : uint8_t { end, number, code, name, word, other } kind;
    std::string_view text;
    uint32_t value;
    uint8_t nbytes;
};

class cmap_reader {
public:
    explicit cmap_reader(std::string_view t) : text(t) {}

    cmap_token next() {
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
            for (++at; at < text.size() && text[at] != '>'; ++at)
                if (const int digit = hex_digit(text[at]); digit >= 0) {
                    token.value = token.value << 4 | static_cast<uint32_t>(digit);
                    ++digits;
                }
            ++at;
            token.nbytes = static_cast<uint8_t>(std::min((digits + 1) / 2, 255));
            return token;
        }
        if (text[at] == '(') {
            for (int depth = 0; at < text.size(); ++at) {
                if (text[at] == '\\')
                    ++at;
                else if (text[at] == '(')
                    ++depth;
                else if (text[at] == ')' && --depth == 0)
                    break;
            }
            at = std::min(at + 1, text.size());
            return {cmap_token::other, {}, 0, 0};
        }
        at = std::min(text.find_first_of(ends, at + 1), text.size());
        const std::string_view found = text.substr(begin, at - begin);
        if (found[0] == '/')
            return {cmap_token::name, found.substr(1), 0, 0};
        int32_t v = 0;
        if (const auto [end, error] = std::from_chars(found.data(), found.data() + found.size(), v);
            error == std::errc() && end == found.data() + found.size())
            return {cmap_token::number, found, static_cast<uint32_t>(v), 0};
        return {cmap_token::word, found, 0, 0};
    }

private:
    std::string_view text;
    size_t at = 0;
};

} // namespace

bool code_map::parse(std::string_view text, std::string_view& parent_name) {
    cmap_reader reader(text);
    cmap_token before{cmap_token::end, {}, 0, 0};
    bool any = false;
    uint16_t font = 0;
    constexpr size_t most_ranges = 1 << 20;
    for (cmap_token token = reader.next(); token.kind != cmap_token::end; token = reader.next()) {
        if (token.kind == cmap_token::word) {
            const std::string_view word = token.text;
            const bool space = word == "begincodespacerange",
                       range = word == "begincidrange" || word == "beginnotdefrange" || word == "beginbfrange",
                       single = word == "begincidchar" || word == "beginnotdefchar" || word == "beginbfchar";
            if (word == "usecmap" && before.kind == cmap_token::name) {
                parent_name = before.text;
                any = true;
            } else if (word == "usefont" && before.kind == cmap_token::number) {
                font = static_cast<uint16_t>(before.value);
            } else if (space || range || single) {
                any = true;
                std::vector<code_map::range>& target = space                               ? codespace
                                                       : word.find("notdef") < word.size() ? notdefs
                                                                                           : cids;
                for (;;) {
                    const cmap_token low = reader.next();
                    if (low.kind != cmap_token::code)
                        break;
                    const cmap_token high = single ? low : reader.next();
                    const cmap_token first = space ? cmap_token{cmap_token::number, {}, 0, 0} : reader.next();
                    if (high.kind != cmap_token::code)
                        break;
                    const auto add = [&](uint32_t from, uint32_t to, uint32_t value) {
                        if (low.nbytes >= 1 && low.nbytes <= 4 && target.size() < most_ranges)
                            target.push_back({from, to, value, font, low.nbytes, rip_status::ok});
                    };
                    if (first.kind == cmap_token::number || first.kind == cmap_token::code) {
                        add(low.value, high.value, first.value);
                    } else if (first.text == "[") { // one value for each code
                        uint32_t code = low.value;
                        for (cmap_token v = reader.next(); v.kind == cmap_token::code; v = reader.next(), ++code)
                            add(code, code, v.value);
                    } else if (first.kind != cmap_token::name) {
                        break;
                    }
                }
            }
        } else if (token.kind == cmap_token::number && before.kind == cmap_token::name && before.text == "WMode") {
            has_wmode = true;
            vertical = token.value == 1;
        }
        before = token;
    }
    finish();
    return any;
}

std::shared_ptr<const code_map> code_map_named(rip_context* ctx, std::string_view name, int depth) {
    if (name.find_first_of("%/") != std::string_view::npos)
        return nullptr;
    auto& known = ctx->fonts->code_maps;
    if (const auto found = known.find(name); found != known.end())
        return found->second;
    std::vector<uint8_t> data;
    if (depth > 8 || failed(read_font_resource(ctx, "%resource%CMap/" + std::string(name), data)))
        return nullptr;
    auto map = code_map::read({reinterpret_cast<const char*>(data.data()), data.size()},
                              [&](std::string_view parent) { return code_map_named(ctx, parent, depth + 1); });
    known.emplace(name, map);
    return map;
}

std::shared_ptr<const code_map> code_map_of_collection(rip_context* ctx, std::string_view ordering) {
    if (ordering.find_first_of("%/") != std::string_view::npos)
        return nullptr;
    const auto [known, added] =
        ctx->fonts->code_maps.try_emplace("%tounicode%Adobe-" + std::string(ordering) + "-UCS2");
    if (std::vector<uint8_t> data; added && !failed(read_font_resource(ctx, known->first, data)))
        known->second = code_map::read({reinterpret_cast<const char*>(data.data()), data.size()},
                                       [](std::string_view) { return nullptr; });
    return known->second;
}

// ----- the PostScript object

cmap_record* cmap_record_new(rip_context* ctx, std::shared_ptr<const code_map> map) {
    auto* record = vm_new<cmap_record>(ctx, type_cmap, ctx->vm_mode);
    if (record)
        record->map = new std::shared_ptr<const code_map>(std::move(map));
    return record;
}

bool cmap_record_release(rip_context*, ps_object* object) {
    delete static_cast<cmap_record*>(object)->map;
    return true;
}

} // namespace rip
