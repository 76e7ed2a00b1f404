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

// Codes of all lengths; where a CMap builds on another, its own entries win.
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
        if (token == "usecmap") {
            codes = read_cmap(operands.back().substr(1));
        } else if (token == "begincidrange" || token == "begincidchar") {
            operands.clear();
        } else if (token == "endcidrange") {
            for (size_t i = 0; i + 2 < operands.size(); i += 3)
                for (uint32_t code = number(operands[i]), last = number(operands[i + 1]), cid = number(operands[i + 2]);
                     code <= last; ++code, ++cid)
                    codes[code] = cid;
        } else if (token == "endcidchar") {
            for (size_t i = 0; i + 1 < operands.size(); i += 2)
                codes[number(operands[i])] = number(operands[i + 1]);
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

// CID -> code, 0 for none
static void invert(const code_map& codes, uint32_t most, bool unicode, std::vector<uint32_t>& result) {
    for (const auto& [code, cid] : codes) {
        if (code > most)
            continue;
        if (cid >= result.size())
            result.resize(cid + 1);
        uint32_t& known = result[cid];
        if (!known || (unicode && strangeness(code) < strangeness(known)))
            known = code;
    }
}

static void put(std::string& out, uint32_t value, int bytes) {
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
        out += static_cast<char>(value >> shift);
}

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
        const char *collection, *resource, *script, *unicode, *half_width;
        std::vector<const char*> legacy;
    } collections[] = {
        {"Adobe-CNS1", "Adobe-CNS1-0--", "hani", "UniCNS-UTF32-", nullptr, {"B5pc-H"}},
        {"Adobe-GB1", "Adobe-GB1-1--", "hani", "UniGB-UTF32-", nullptr, {"GBpc-EUC-H"}},
        {"Adobe-Japan1",
         "Adobe-Japan1-2--",
         "kana",
         "UniJIS-UTF32-",
         "UniJIS-UCS2-HW-H",
         {"83pv-RKSJ-H", "90ms-RKSJ-H", "90pv-RKSJ-H"}},
        {"Adobe-Korea1",
         "Adobe-Korea1-1--",
         "hang",
         "UniKS-UTF32-",
         nullptr,
         {"KSC-Johab-H", "KSCms-UHC-H", "KSCpc-EUC-H"}},
    };
    for (const auto& c : collections) {
        cmap_folder = std::string(argv[1]) + '/' + c.collection;
        for (const std::string name : c.legacy) {
            std::vector<uint32_t> codes;
            invert(read_cmap(name), 0xffff, false, codes);
            // The ordinary form is better than none for vertical text.
            const std::string vertical = name.substr(0, name.size() - 1) + 'V';
            if (std::filesystem::exists(cmap_folder + '/' + vertical))
                invert(read_cmap(vertical), 0xffff, false, codes);
            std::string map("\0\0\0\2", 4); // plain, two bytes each
            for (uint32_t code : codes)
                put(map, code, 2);
            write(folder, std::string(c.resource) + name, map, nullptr);
        }
        for (int bytes : {2, 4}) {
            const uint32_t most = bytes == 2 ? 0xffff : 0x10ffff;
            std::vector<uint32_t> across, down;
            invert(read_cmap(c.unicode + std::string("H")), most, true, across);
            if (c.half_width) {
                std::vector<uint32_t> half;
                invert(read_cmap(c.half_width), most, true, half);
                across.resize(std::max(across.size(), half.size()));
                for (size_t cid = 0; cid < half.size(); ++cid)
                    if (!across[cid])
                        across[cid] = half[cid];
            }
            // Forms for vertical text: the font tells which glyph takes the place of the ordinary one.
            code_map turned = read_cmap(c.unicode + std::string("V"));
            for (const auto& [code, cid] : read_cmap(c.unicode + std::string("H")))
                if (turned[code] == cid)
                    turned.erase(code);
            invert(turned, most, true, down);
            const size_t count = std::max(across.size(), down.size());
            across.resize(count);
            down.resize(count);

            const int kind = bytes == 2 ? 1 : 3, width = bytes == 2 ? 2 : 4;
            std::string selectors, lists[2];
            uint32_t bits = 0, largest = 0;
            int held = 0;
            for (size_t cid = 0; cid < count; ++cid) {
                // Few fonts have the presentation forms for vertical text as characters.
                const bool is_presentation_form = across[cid] >= 0xfe10 && across[cid] <= 0xfe4f;
                const bool vertical = down[cid] && (!across[cid] || is_presentation_form);
                const uint32_t code = vertical ? down[cid] : across[cid];
                bits = bits << width | static_cast<uint32_t>(code ? kind + vertical : 0);
                if (held += width; held == 8) {
                    selectors += static_cast<char>(bits);
                    held = 0;
                }
                if (code)
                    put(lists[vertical], code, bytes);
                largest = std::max(largest, code);
            }
            if (held)
                selectors += static_cast<char>(bits << (8 - held));
            std::string map;
            put(map, 2, 2);
            put(map, 3U << kind, 2); // the two kinds of lists
            put(map, static_cast<uint32_t>(count), 4);
            put(map, largest, 4);
            const size_t first = 12 + 2 * 4 + 2 + selectors.size();
            put(map, static_cast<uint32_t>(first), 4);
            put(map, static_cast<uint32_t>(first + lists[0].size()), 4);
            put(map, 0, 2); // the code of what has none
            write(folder, std::string(c.resource) + (bytes == 2 ? "Unicode" : "Unicode4"),
                  map + selectors + lists[0] + lists[1], c.script);
        }
    }
    return 0;
}
