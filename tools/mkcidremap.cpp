// mkcidremap CMAP-FOLDER OUTPUT-FOLDER
//
// Makes the engine's CIDRemap resources: from the characters of a CJK collection (CIDs) to codes that TrueType fonts
// know, so that such fonts can stand in for CID fonts. They are the published CMaps read backwards.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>
#include <string_view>
#include <vector>

using code_map = std::map<uint32_t, uint32_t>; // code -> CID

static std::string cmap_folder;

[[noreturn]] static void fail(const std::string& text) {
    std::fprintf(stderr, "mkcidremap: %s\n", text.c_str());
    std::exit(1);
}

// Returns the character that a CMap to Unicode gives in UTF-16, as in <d840dccc>, or 0 if it is none or several.
// Variation selectors, which may follow, are left out.
static uint32_t read_character(const std::string& token) {
    std::vector<uint32_t> characters;
    for (size_t at = 1; at + 4 < token.size(); at += 4) {
        const auto unit = static_cast<uint32_t>(std::strtoul(token.substr(at, 4).c_str(), nullptr, 16));
        const bool is_second_half = unit >= 0xdc00 && unit <= 0xdfff && !characters.empty();
        if (is_second_half)
            characters.back() = 0x10000 + ((characters.back() & 0x3ff) << 10) + (unit & 0x3ff);
        else
            characters.push_back(unit);
    }
    std::erase_if(characters, [](uint32_t c) { return (c & 0xfffffff0) == 0xfe00 || c >= 0xe0100; });
    return characters.size() == 1 && characters[0] != 0xfffd ? characters[0] : 0;
}

// Codes of all lengths; where a CMap builds on another, its own entries win. A CMap to Unicode leads from CIDs to
// characters, where 0 stands for none.
static code_map read_cmap(const std::string& name) {
    std::ifstream in(cmap_folder + '/' + name, std::ios::binary);
    if (!in)
        fail("no CMap " + name);
    std::string text{std::istreambuf_iterator<char>(in), {}};
    code_map codes;
    std::vector<std::string> operands;
    for (size_t at = 0; at < text.size();) {
        if (text[at] == '%') {
            at = std::min(text.find_first_of("\r\n", at), text.size());
            continue;
        }
        if (std::string_view(" \t\r\n").find(text[at]) != std::string_view::npos) {
            ++at;
            continue;
        }
        size_t end = text.find_first_of(text[at] == '<' && text[at + 1] != '<' ? ">" : " \t\r\n", at + 1);
        end = end == std::string::npos ? text.size() : end + (text[end] == '>');
        std::string token = text.substr(at, end - at);
        at = end;
        auto number = [](const std::string& t) {
            return static_cast<uint32_t>(std::strtoul(t.c_str() + (t[0] == '<'), nullptr, t[0] == '<' ? 16 : 10));
        };
        auto target = [&](const std::string& t) { return t[0] == '<' ? read_character(t) : number(t); };
        if (token == "usecmap") {
            codes = read_cmap(operands.back().substr(1));
        } else if (token.starts_with("begin")) {
            operands.clear();
        } else if (token == "endcidrange" || token == "endbfrange") {
            for (size_t i = 0; i + 2 < operands.size(); i += 3)
                for (uint32_t code = number(operands[i]), last = number(operands[i + 1]), to = target(operands[i + 2]);
                     code <= last; ++code, ++to)
                    codes[code] = to;
        } else if (token == "endcidchar" || token == "endbfchar") {
            for (size_t i = 0; i + 1 < operands.size(); i += 2)
                codes[number(operands[i])] = target(operands[i + 1]);
        } else {
            operands.push_back(token);
        }
    }
    return codes;
}

// Several codes may stand for one character; fonts rather have the ordinary one.
static int strangeness(uint32_t code) {
    struct {
        uint32_t first, last;
        int strangeness;
    } constexpr ranges[] = {{0x2e80, 0x2fdf, 2}, {0xe000, 0xf8ff, 3},   {0xf900, 0xfaff, 1}, {0xfe30, 0xfe4f, 1},
                            {0xff00, 0xffef, 1}, {0x2f800, 0x2fa1f, 1}, {0x00a0, 0x00a0, 1}};
    for (const auto& range : ranges)
        if (code >= range.first && code <= range.last)
            return range.strangeness;
    return 0;
}

// The codes of each CID, from the most usual one on.
using code_lists = std::vector<std::vector<uint32_t>>;

// Adds codes to the lists, behind those that are there.
static void invert(const code_map& codes, uint32_t most, code_lists& lists) {
    for (const auto& [code, cid] : codes) {
        if (code > most)
            continue;
        lists.resize(std::max<size_t>(lists.size(), cid + 1));
        lists[cid].push_back(code);
    }
}

static code_lists invert_unicode(const code_map& codes, uint32_t most) {
    code_lists lists;
    invert(codes, most, lists);
    for (std::vector<uint32_t>& all : lists) {
        // A sign that is also a fullwidth form is as wide as that, and narrow where fonts have it among Latin letters.
        const bool is_wide = std::any_of(all.begin(), all.end(), [](uint32_t c) { return c >= 0xff01 && c <= 0xffe6; });
        const auto rank = [is_wide](uint32_t c) { return is_wide && c < 0x300 ? 2 : strangeness(c); };
        std::stable_sort(all.begin(), all.end(), [&](uint32_t x, uint32_t y) { return rank(x) < rank(y); });
    }
    return lists;
}

static void put(std::string& out, uint32_t value, int bytes) {
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
        out += static_cast<char>(value >> shift);
}

// Numbers of four bits, from the high ones on.
class nibble_writer {
public:
    void put(int value) {
        if (is_half)
            bytes.back() = static_cast<char>(bytes.back() | value);
        else
            bytes += static_cast<char>(value << 4);
        is_half = !is_half;
    }
    std::string bytes;

private:
    bool is_half = false;
};

static void write(const std::string& folder, const std::string& name, const std::string& map, const char* script) {
    std::ofstream out(folder + '/' + name, std::ios::binary);
    out << "%!\n%%VMlocation: global\n/" << name << (script ? " << /CIDMap " : " ") << "currentfile " << map.size()
        << " string readstring " << map << " pop ";
    if (script)
        out << "/GSUB_Script /" << script << " >> ";
    out << "/CIDRemap defineresource pop\n";
    if (!out.flush())
        fail("can't write " + name);
}

int main(int argc, char** argv) {
    if (argc != 3)
        fail("usage: mkcidremap CMAP-FOLDER OUTPUT-FOLDER");
    const std::string folder = argv[2];
    std::filesystem::create_directories(folder);
    const struct {
        const char *collection, *resource, *script, *unicode;
        std::vector<const char*> legacy;
    } collections[] = {
        {"Adobe-CNS1", "Adobe-CNS1-0--", "hani", "UniCNS-UTF32-", {"B5pc-H"}},
        {"Adobe-GB1", "Adobe-GB1-1--", "hani", "UniGB-UTF32-", {"GBpc-EUC-H"}},
        {"Adobe-Japan1", "Adobe-Japan1-2--", "kana", "UniJIS-UTF32-", {"83pv-RKSJ-H", "90ms-RKSJ-H", "90pv-RKSJ-H"}},
        {"Adobe-Korea1", "Adobe-Korea1-1--", "hang", "UniKS-UTF32-", {"KSC-Johab-H", "KSCms-UHC-H", "KSCpc-EUC-H"}},
    };
    for (const auto& c : collections) {
        cmap_folder = std::string(argv[1]) + '/' + c.collection;
        for (const std::string name : c.legacy) {
            code_lists codes;
            invert(read_cmap(name), 0xffff, codes);
            // The ordinary form is better than none for vertical text.
            const std::string vertical = name.substr(0, name.size() - 1) + 'V';
            if (std::filesystem::exists(cmap_folder + '/' + vertical))
                invert(read_cmap(vertical), 0xffff, codes);
            std::string map("\0\0\0\2", 4); // plain, two bytes each
            for (const std::vector<uint32_t>& all : codes)
                put(map, all.empty() ? 0 : all[0], 2);
            write(folder, std::string(c.resource) + name, map, nullptr);
        }
        for (int bytes : {2, 4}) {
            const uint32_t most = bytes == 2 ? 0xffff : 0x10ffff;
            code_lists across = invert_unicode(read_cmap(c.unicode + std::string("H")), most);
            // Forms for vertical text: the font tells which glyph takes the place of the ordinary one.
            code_map turned = read_cmap(c.unicode + std::string("V"));
            for (const auto& [code, cid] : read_cmap(c.unicode + std::string("H")))
                if (turned[code] == cid)
                    turned.erase(code);
            code_lists down = invert_unicode(turned, most);
            // Unicode has no codes of their own for half-width Latin letters and other variants of characters.
            const code_map characters = read_cmap(c.collection + std::string("-UCS2"));
            const size_t count = std::max({across.size(), down.size(), size_t{characters.rbegin()->first} + 1});
            across.resize(count);
            down.resize(count);
            for (const auto& [cid, character] : characters)
                if (character != 0 && character <= most && across[cid].empty() && down[cid].empty())
                    across[cid].push_back(character);
            // Many fonts have only the ordinary space.
            constexpr uint32_t en_space = 0x2002;
            for (std::vector<uint32_t>& all : across)
                if (std::ranges::find(all, en_space) != all.end())
                    all.push_back(' ');

            // Where a CID has several codes, the font's first glyph counts: few fonts have them all.
            const int kind = bytes == 2 ? 1 : 3, several = 6;
            nibble_writer selectors, choices;
            std::string lists[2], counts;
            uint32_t largest = 0;
            for (size_t cid = 0; cid < count; ++cid) {
                // Few fonts have the presentation forms for vertical text as characters.
                const bool is_presentation_form =
                    !across[cid].empty() && across[cid][0] >= 0xfe10 && across[cid][0] <= 0xfe4f;
                if (!across[cid].empty() && !is_presentation_form)
                    down[cid].clear();
                const size_t codes = across[cid].size() + down[cid].size();
                if (codes > 1) {
                    selectors.put(several);
                    counts += static_cast<char>(codes);
                }
                for (const bool vertical : {true, false})
                    for (uint32_t code : vertical ? down[cid] : across[cid]) {
                        (codes > 1 ? choices : selectors).put(kind + vertical);
                        put(lists[vertical], code, bytes);
                        largest = std::max(largest, code);
                    }
                if (!codes)
                    selectors.put(0);
            }
            std::string map;
            put(map, 2, 2);
            put(map, 3U << kind | 1U << several, 2); // the two kinds of lists, and the choices among them
            put(map, static_cast<uint32_t>(count), 4);
            put(map, largest, 4);
            size_t place = 12 + 3 * 4 + 2 + selectors.bytes.size();
            for (const std::string& list : lists) {
                put(map, static_cast<uint32_t>(place), 4);
                place += list.size();
            }
            put(map, static_cast<uint32_t>(place), 4);
            put(map, 0, 2); // the code of what has none
            map += selectors.bytes + lists[0] + lists[1];
            put(map, static_cast<uint32_t>(counts.size()), 2);
            map += counts + choices.bytes;
            write(folder, std::string(c.resource) + (bytes == 2 ? "Unicode" : "Unicode4"), map, c.script);
        }
    }
    return 0;
}
