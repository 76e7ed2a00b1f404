#include "rip/images/filters/jpx.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <tuple>

namespace rip {

namespace {

struct jpx_reader {
    std::span<const uint8_t> data;

    uint32_t number(size_t bytes) {
        uint32_t value = 0;
        for (uint8_t byte : take(bytes))
            value = value << 8 | byte;
        return value;
    }
    std::span<const uint8_t> take(size_t count) {
        if (data.size() < count)
            throw jpx_trouble{"Data end too early"};
        const auto taken = data.first(count);
        data = data.subspan(count);
        return taken;
    }
};

int32_t up(int64_t value, int64_t by) { return static_cast<int32_t>((value + by - 1) / by); }
int32_t up_shift(int64_t value, int by) { return static_cast<int32_t>((value + (int64_t{1} << by) - 1) >> by); }

} // namespace

// ----- boxes

jpx_file::jpx_file(std::span<const uint8_t> data) {
    if (data.size() >= 2 && data[0] == 0xff && data[1] == 0x4f) {
        codestream = data;
        return;
    }
    const auto read = [this](auto& self, std::span<const uint8_t> rest) -> void {
        while (rest.size() >= 8 && codestream.empty()) {
            jpx_reader in{rest};
            uint64_t size = in.number(4);
            const uint32_t type = in.number(4);
            if (size == 1)
                size = uint64_t{in.number(4)} << 32 | in.number(4);
            const size_t head = rest.size() - in.data.size();
            if (size == 0 || size > rest.size())
                size = rest.size();
            if (size < head)
                throw jpx_trouble{"Bad box"};
            in.data = in.data.first(static_cast<size_t>(size) - head);
            rest = rest.subspan(static_cast<size_t>(size));
            switch (type) {
            case 0x6a703268: // jp2h
                self(self, in.data);
                break;
            case 0x6a703263: // jp2c
                codestream = in.data;
                break;
            case 0x636f6c72: { // colr: the first enumerated one counts, else the last profile
                const int method = static_cast<int>(in.number(1));
                in.number(2);
                if (colour_method == 1 || method < 1 || method > 3)
                    break;
                colour_method = method;
                if (method == 1)
                    colour_space = in.number(4);
                else
                    profile = in.data;
                break;
            }
            case 0x63646566: // cdef
                for (uint32_t count = in.number(2); count > 0; --count) {
                    const int number = static_cast<int>(in.number(2)), kind = static_cast<int>(in.number(2));
                    channels.push_back({number, kind, static_cast<int>(in.number(2))});
                }
                break;
            case 0x70636c72: { // pclr
                const uint32_t entries = in.number(2);
                palette_columns = static_cast<int>(in.number(1));
                for (int i = 0; i < palette_columns; ++i)
                    palette_depths.push_back(static_cast<uint8_t>((in.number(1) & 127) + 1));
                for (uint32_t i = 0; i < entries; ++i)
                    for (uint8_t depth : palette_depths)
                        palette.push_back(static_cast<uint16_t>(in.number((depth + 7u) / 8)));
                break;
            }
            default:
                break;
            }
        }
    };
    read(read, data);
    if (codestream.empty())
        throw jpx_trouble{"No codestream"};
}

// ----- headers

jpx_codestream::jpx_codestream(std::span<const uint8_t> data) {
    jpx_reader in{data};
    if (in.number(2) != 0xff4f)
        throw jpx_trouble{"Not a codestream"};
    tile* current = nullptr;
    std::span<const uint8_t> part; // from its first marker on
    // Headers of packets: all tile parts' in the main header, or the tile part's own.
    std::vector<packed_part> packed;
    std::vector<uint8_t> all_packed;
    jpx_reader packed_left{};
    const auto join = [&packed](std::vector<uint8_t>& to) {
        std::stable_sort(packed.begin(), packed.end(),
                         [](const packed_part& a, const packed_part& b) { return a.number < b.number; });
        for (const packed_part& one : packed)
            to.insert(to.end(), one.data.begin(), one.data.end());
        packed.clear();
    };
    while (in.data.size() >= 4) {
        const std::span<const uint8_t> start = in.data;
        const uint32_t code = in.number(2);
        if (code == 0xffd9)
            break;
        if (code == 0xff93) { // the packets of a tile
            if (!current)
                throw jpx_trouble{"Bad marker"};
            if (!packed.empty()) {
                join(current->packed_headers);
                current->has_packed_headers = true;
            }
            const size_t used = static_cast<size_t>(in.data.data() - part.data());
            const auto packets = in.take(part.size() > used ? std::min(part.size() - used, in.data.size()) : 0);
            current->packets.insert(current->packets.end(), packets.begin(), packets.end());
            current = nullptr;
            continue;
        }
        const uint32_t length = in.number(2);
        if (code < 0xff00 || length < 2)
            throw jpx_trouble{"Bad marker"};
        jpx_reader segment{in.take(std::min<size_t>(length - 2, in.data.size()))};
        if (code == 0xff51) {
            read_size(segment.data);
        } else if (components.empty()) {
            throw jpx_trouble{"Missing image size"};
        } else if (code == 0xff90) {
            const uint32_t number = segment.number(2), size = segment.number(4);
            if (number >= tiles.size())
                throw jpx_trouble{"Bad tile"};
            current = &tiles[number];
            if (!current->seen) {
                current->settings = main;
                current->settings.runs.clear();
            }
            current->seen = true;
            if (!packed.empty()) {
                join(all_packed);
                packed_left.data = all_packed;
            }
            if (!all_packed.empty()) {
                const auto headers = packed_left.take(packed_left.number(4));
                current->packed_headers.insert(current->packed_headers.end(), headers.begin(), headers.end());
                current->has_packed_headers = true;
            }
            part = size ? start.first(std::min<size_t>(size, start.size())) : start;
        } else if (code == (current ? 0xff61 : 0xff60)) {
            const uint32_t number = segment.number(1);
            packed.push_back({number, segment.data});
        } else {
            read_setting(static_cast<int>(code), segment.data, current ? current->settings : main);
        }
    }
    if (components.empty())
        throw jpx_trouble{"Missing image size"};
}

void jpx_codestream::read_size(std::span<const uint8_t> segment) {
    jpx_reader in{segment};
    in.number(2);
    const auto coordinate = [&in] {
        const uint32_t value = in.number(4);
        if (value > INT32_MAX)
            throw jpx_trouble{"Bad image size"};
        return static_cast<int32_t>(value);
    };
    area.x1 = coordinate();
    area.y1 = coordinate();
    area.x0 = coordinate();
    area.y0 = coordinate();
    tile_width = coordinate();
    tile_height = coordinate();
    tile_x = coordinate();
    tile_y = coordinate();
    const uint32_t count = in.number(2);
    if (area.empty() || tile_width == 0 || tile_height == 0 || tile_x > area.x0 || tile_y > area.y0 || count < 1 ||
        count > 64 || !components.empty())
        throw jpx_trouble{"Bad image size"};
    for (uint32_t i = 0; i < count; ++i) {
        const uint32_t depth = in.number(1);
        jpx_component c{static_cast<int>(depth & 127) + 1, depth > 127, static_cast<int>(in.number(1)), 0};
        c.dy = static_cast<int>(in.number(1));
        if (c.dx == 0 || c.dy == 0 || c.precision > 31)
            throw jpx_trouble{"Bad image size"};
        components.push_back(c);
    }
    tiles_across = up(int64_t{area.x1} - tile_x, tile_width);
    tiles_down = up(int64_t{area.y1} - tile_y, tile_height);
    if (int64_t{tiles_across} * tiles_down > 65535)
        throw jpx_trouble{"Too many tiles"};
    tiles.resize(static_cast<size_t>(tiles_across) * static_cast<size_t>(tiles_down));
    main.coding.resize(count);
    main.quantisation.resize(count);
    main.own_coding.resize(count);
    main.own_quantisation.resize(count);
    main.region_shifts.resize(count);
}

void jpx_codestream::read_setting(int code, std::span<const uint8_t> segment, header& to) {
    jpx_reader in{segment};
    const auto read_component = [&] {
        const uint32_t number = in.number(components.size() < 257 ? 1 : 2);
        if (number >= components.size())
            throw jpx_trouble{"Bad component"};
        return size_t{number};
    };
    const auto read_coding = [&](bool has_precincts) {
        jpx_coding c;
        c.levels = static_cast<int>(in.number(1));
        c.block_width = static_cast<int>(in.number(1) & 15) + 2;
        c.block_height = static_cast<int>(in.number(1) & 15) + 2;
        c.style = static_cast<uint8_t>(in.number(1));
        c.reversible = in.number(1) == 1;
        if (c.levels > 32 || c.block_width > 10 || c.block_height > 10 || c.block_width + c.block_height > 12)
            throw jpx_trouble{"Bad coding style"};
        for (int i = 0; i <= c.levels; ++i)
            c.precincts[i] = has_precincts ? static_cast<uint8_t>(in.number(1)) : 0xff;
        return c;
    };
    const auto read_quantisation = [&] {
        jpx_quantisation q;
        const uint32_t style = in.number(1);
        q.style = static_cast<int>(style & 31);
        q.guard_bits = static_cast<int>(style >> 5);
        for (size_t i = 0; i < std::size(q.steps) && !in.data.empty(); ++i)
            q.steps[i] = static_cast<uint16_t>(q.style == 0 ? in.number(1) << 8 : in.number(2));
        if (q.style == 1) // the others follow from the first
            for (int i = 1; i < static_cast<int>(std::size(q.steps)); ++i)
                q.steps[i] =
                    static_cast<uint16_t>(std::max((q.steps[0] >> 11) - (i - 1) / 3, 0) << 11 | (q.steps[0] & 0x7ff));
        return q;
    };
    if (code == 0xff52) { // COD
        const uint32_t style = in.number(1);
        to.has_sop = style & 2;
        to.has_eph = style & 4;
        to.progression = static_cast<int>(in.number(1));
        to.layers = static_cast<int>(in.number(2));
        to.mixes_colours = in.number(1) & 1;
        const jpx_coding c = read_coding(style & 1);
        for (size_t i = 0; i < components.size(); ++i)
            if (!to.own_coding[i] || &to != &main)
                to.coding[i] = c;
    } else if (code == 0xff53) { // COC
        const size_t i = read_component();
        to.coding[i] = read_coding(in.number(1) & 1);
        to.own_coding[i] = true;
    } else if (code == 0xff5c) { // QCD
        const jpx_quantisation q = read_quantisation();
        for (size_t i = 0; i < components.size(); ++i)
            if (!to.own_quantisation[i] || &to != &main)
                to.quantisation[i] = q;
    } else if (code == 0xff5d) { // QCC
        const size_t i = read_component();
        to.quantisation[i] = read_quantisation();
        to.own_quantisation[i] = true;
    } else if (code == 0xff5e) { // RGN
        const size_t i = read_component();
        if (in.number(1) == 0)
            to.region_shifts[i] = static_cast<uint8_t>(in.number(1));
    } else if (code == 0xff5f) { // POC
        const size_t wide = components.size() < 257 ? 1 : 2;
        while (in.data.size() >= 5 + 2 * wide) {
            packet_run run{};
            run.first_resolution = static_cast<int>(in.number(1));
            run.first_component = static_cast<int>(in.number(wide));
            run.layers = static_cast<int>(in.number(2));
            run.end_resolution = static_cast<int>(in.number(1));
            run.end_component = static_cast<int>(in.number(wide));
            if (wide == 1 && run.end_component == 0)
                run.end_component = 256;
            run.order = static_cast<int>(in.number(1));
            to.runs.push_back(run);
        }
    }
}

jpx_rect jpx_codestream::tile_area(int number) const {
    const int64_t x = tile_x + int64_t{number % tiles_across} * tile_width;
    const int64_t y = tile_y + int64_t{number / tiles_across} * tile_height;
    return {static_cast<int32_t>(std::max<int64_t>(x, area.x0)), static_cast<int32_t>(std::max<int64_t>(y, area.y0)),
            static_cast<int32_t>(std::min<int64_t>(x + tile_width, area.x1)),
            static_cast<int32_t>(std::min<int64_t>(y + tile_height, area.y1))};
}

// ----- packets

namespace {

// After an 0xff come seven bits.
class packet_bits {
public:
    explicit packet_bits(std::span<const uint8_t> data) : data(data) {}
    uint32_t read(int count) {
        uint32_t value = 0;
        for (; count > 0; --count) {
            if (left == 0) {
                left = last == 0xff ? 7 : 8;
                next_byte();
            }
            value = value << 1 | (last >> --left & 1u);
        }
        return value;
    }
    std::span<const uint8_t> finish() {
        if (last == 0xff)
            next_byte();
        return data;
    }

private:
    void next_byte() {
        if (data.empty())
            throw jpx_trouble{"Data end too early"};
        last = data[0];
        data = data.subspan(1);
    }
    std::span<const uint8_t> data;
    uint8_t last = 0;
    int left = 0;
};

class tag_tree {
public:
    tag_tree() = default;
    tag_tree(int width, int height) {
        for (;;) {
            levels.push_back({width, nodes.size()});
            nodes.resize(nodes.size() + static_cast<size_t>(width) * static_cast<size_t>(height));
            if (width <= 1 && height <= 1)
                break;
            width = (width + 1) / 2;
            height = (height + 1) / 2;
        }
    }
    // Whether the leaf's value is known to be below the limit.
    bool is_below(packet_bits& in, int x, int y, int limit) {
        int least = 0;
        for (size_t level = levels.size(); level-- > 0;) {
            node& at =
                nodes[levels[level].first + static_cast<size_t>((y >> level) * levels[level].width + (x >> level))];
            at.least = std::max(at.least, least);
            while (!at.known && at.least < limit) {
                if (in.read(1))
                    at.known = true;
                else
                    ++at.least;
            }
            least = at.least;
            if (!at.known)
                return false;
        }
        return least < limit;
    }

private:
    struct node {
        int least = 0;
        bool known = false;
    };
    struct level {
        int width;
        size_t first;
    };
    std::vector<node> nodes;
    std::vector<level> levels;
};

struct band_precinct {
    int across = 0, down = 0; // blocks
    std::vector<jpx_block> blocks;
    tag_tree inclusion, empty_planes;
};
struct precinct {
    int component, resolution, number;
    int layers = 0; // that have been read
    int64_t x, y;   // in the image, for the order of packets
    int first_band, band_count;
    band_precinct bands[3];
};
struct band_place {
    jpx_rect area;
    int planes;
    float step;
};

// Coefficients of the region of interest lie above all others.
void lower_region(std::vector<int32_t>& values, int shift) {
    if (shift > 29)
        return;
    for (int32_t& value : values)
        if (std::abs(value) >= 2 << shift)
            value = value < 0 ? -(-value >> shift) : value >> shift;
}

} // namespace

std::vector<jpx_samples> jpx_codestream::decode_tile(int number) const {
    const tile& source = tiles[static_cast<size_t>(number)];
    const header& settings = source.settings;
    const jpx_rect whole = tile_area(number);
    std::vector<jpx_samples> result(components.size());
    std::vector<precinct> precincts;
    std::vector<std::vector<band_place>> bands(components.size()); // LL, then HL, LH, HH of each resolution

    for (size_t c = 0; c < components.size(); ++c) {
        const jpx_component& component = components[c];
        const jpx_rect area{up(whole.x0, component.dx), up(whole.y0, component.dy), up(whole.x1, component.dx),
                            up(whole.y1, component.dy)};
        result[c].area = area;
        if (!source.seen)
            continue;
        const jpx_coding& coding = settings.coding[c];
        const jpx_quantisation& quantisation = settings.quantisation[c];
        for (int r = 0; r <= coding.levels; ++r) {
            const int down = coding.levels - r;
            const jpx_rect level{up_shift(area.x0, down), up_shift(area.y0, down), up_shift(area.x1, down),
                                 up_shift(area.y1, down)};
            const int first_band = r ? 3 * r - 2 : 0, count = r ? 3 : 1;
            for (int b = 0; b < count; ++b) {
                const int kind = r ? b + 1 : 0, shift = r ? down + 1 : down;
                const int64_t off_x = kind & 1 ? int64_t{1} << (shift - 1) : 0,
                              off_y = kind & 2 ? int64_t{1} << (shift - 1) : 0;
                const uint16_t step = quantisation.steps[std::min(first_band + b, 96)];
                const int exponent = step >> 11;
                const int gain = coding.reversible ? (kind == 0 ? 0 : kind == 3 ? 2 : 1) : 0;
                bands[c].push_back({{up_shift(area.x0 - off_x, shift), up_shift(area.y0 - off_y, shift),
                                     up_shift(area.x1 - off_x, shift), up_shift(area.y1 - off_y, shift)},
                                    exponent + quantisation.guard_bits - 1 + settings.region_shifts[c],
                                    static_cast<float>(std::ldexp(1 + (step & 0x7ff) / 2048.0,
                                                                  component.precision + gain - exponent))});
            }
            if (level.empty())
                continue;
            const int pw = coding.precincts[r] & 15, ph = coding.precincts[r] >> 4;
            if (r && (!pw || !ph))
                throw jpx_trouble{"Bad precinct size"};
            const int px0 = level.x0 >> pw, py0 = level.y0 >> ph;
            const int across = up_shift(level.x1, pw) - px0, rows = up_shift(level.y1, ph) - py0;
            if (int64_t{across} * rows + std::ssize(precincts) > 1 << 22)
                throw jpx_trouble{"Too many precincts"};
            for (int i = 0; i < across * rows; ++i) {
                const int px = px0 + i % across, py = py0 + i / across;
                precinct& p = precincts.emplace_back();
                p.component = static_cast<int>(c);
                p.resolution = r;
                p.number = i;
                p.x = std::max<int64_t>(whole.x0, (int64_t{px} << pw << down) * component.dx);
                p.y = std::max<int64_t>(whole.y0, (int64_t{py} << ph << down) * component.dy);
                p.first_band = first_band;
                p.band_count = count;
                const int bw = r ? pw - 1 : pw, bh = r ? ph - 1 : ph;
                const int cw = std::min(coding.block_width, bw), ch = std::min(coding.block_height, bh);
                for (int b = 0; b < count; ++b) {
                    const band_place& band = bands[c][static_cast<size_t>(first_band + b)];
                    const jpx_rect part{static_cast<int32_t>(std::max<int64_t>(int64_t{px} << bw, band.area.x0)),
                                        static_cast<int32_t>(std::max<int64_t>(int64_t{py} << bh, band.area.y0)),
                                        static_cast<int32_t>(std::min<int64_t>((int64_t{px} + 1) << bw, band.area.x1)),
                                        static_cast<int32_t>(std::min<int64_t>((int64_t{py} + 1) << bh, band.area.y1))};
                    if (part.empty())
                        continue;
                    band_precinct& blocks = p.bands[b];
                    const int bx = part.x0 >> cw, by = part.y0 >> ch;
                    blocks.across = up_shift(part.x1, cw) - bx;
                    blocks.down = up_shift(part.y1, ch) - by;
                    blocks.inclusion = blocks.empty_planes = tag_tree(blocks.across, blocks.down);
                    blocks.blocks.resize(static_cast<size_t>(blocks.across) * static_cast<size_t>(blocks.down));
                    for (int k = 0; k < std::ssize(blocks.blocks); ++k) {
                        const int x = bx + k % blocks.across, y = by + k / blocks.across;
                        blocks.blocks[static_cast<size_t>(k)].area = {
                            std::max(x << cw, part.x0), std::max(y << ch, part.y0), std::min((x + 1) << cw, part.x1),
                            std::min((y + 1) << ch, part.y1)};
                    }
                }
            }
        }
    }

    std::span<const uint8_t> data = source.packets, apart = source.packed_headers;
    const auto read_packet = [&](precinct& p) {
        const int layer = p.layers++;
        const jpx_coding& coding = settings.coding[static_cast<size_t>(p.component)];
        if (data.size() >= 6 && data[0] == 0xff && data[1] == 0x91)
            data = data.subspan(6);
        std::span<const uint8_t>& head = source.has_packed_headers ? apart : data;
        if (head.empty())
            throw jpx_trouble{"Data end too early"};
        packet_bits in(head);
        struct piece {
            jpx_block* block;
            size_t segment, length;
        };
        std::vector<piece> pieces;
        if (in.read(1))
            for (int b = 0; b < p.band_count; ++b) {
                band_precinct& band = p.bands[b];
                for (int i = 0; i < std::ssize(band.blocks); ++i) {
                    jpx_block& block = band.blocks[static_cast<size_t>(i)];
                    const int x = i % band.across, y = i / band.across;
                    if (!(block.included ? in.read(1) : band.inclusion.is_below(in, x, y, layer + 1)))
                        continue;
                    if (!block.included) {
                        block.included = true;
                        int empty = 0;
                        while (!band.empty_planes.is_below(in, x, y, empty + 1))
                            if (++empty > 80)
                                throw jpx_trouble{"Bad packet"};
                        block.bit_planes =
                            bands[static_cast<size_t>(p.component)][static_cast<size_t>(p.first_band + b)].planes -
                            empty;
                    }
                    int passes = 1;
                    if (in.read(1) && ++passes && in.read(1)) {
                        uint32_t more = in.read(2);
                        passes = 3 + static_cast<int>(more);
                        if (more == 3) {
                            more = in.read(5);
                            passes = 6 + static_cast<int>(more);
                            if (more == 31)
                                passes = 37 + static_cast<int>(in.read(7));
                        }
                    }
                    while (in.read(1))
                        if (++block.length_bits > 32)
                            throw jpx_trouble{"Bad packet"};
                    while (passes > 0) {
                        if (block.segments.empty() || block.segments.back().passes == block.segments.back().most) {
                            int most = 1 << 20;
                            if (coding.style & 4)
                                most = 1;
                            else if (coding.style & 1)
                                most = block.segments.empty() ? 10 : block.segments.back().most == 2 ? 1 : 2;
                            block.segments.push_back({0, most, {}});
                        }
                        jpx_block::segment& segment = block.segments.back();
                        const int now = std::min(passes, segment.most - segment.passes);
                        const size_t length = in.read(std::min(
                            block.length_bits + static_cast<int>(std::bit_width(static_cast<unsigned>(now))) - 1, 32));
                        segment.passes += now;
                        passes -= now;
                        pieces.push_back({&block, block.segments.size() - 1, length});
                    }
                }
            }
        head = in.finish();
        if (head.size() >= 2 && head[0] == 0xff && head[1] == 0x92)
            head = head.subspan(2);
        for (const piece& piece : pieces) {
            std::vector<uint8_t>& to = piece.block->segments[piece.segment].data;
            const auto from = data.first(std::min(piece.length, data.size()));
            to.insert(to.end(), from.begin(), from.end());
            data = data.subspan(from.size());
        }
    };
    // Reads the layers of these precincts that haven't come yet.
    const auto read_run = [&](const packet_run& run) {
        std::vector<precinct*> order;
        for (precinct& p : precincts)
            if (p.resolution >= run.first_resolution && p.resolution < run.end_resolution &&
                p.component >= run.first_component && p.component < run.end_component)
                order.push_back(&p);
        const auto by = [&](auto key) {
            std::stable_sort(order.begin(), order.end(),
                             [&](const precinct* a, const precinct* b) { return key(*a) < key(*b); });
        };
        using std::tuple;
        switch (run.order) {
        case 0:
        case 1:
            by([](const precinct& p) { return tuple(p.resolution, p.component, p.number); });
            break;
        case 2:
            by([](const precinct& p) { return tuple(int64_t{p.resolution}, p.y, p.x, p.component, p.number); });
            break;
        case 3:
            by([](const precinct& p) { return tuple(p.y, p.x, int64_t{p.component}, p.resolution, p.number); });
            break;
        case 4:
            by([](const precinct& p) { return tuple(int64_t{p.component}, p.y, p.x, p.resolution, p.number); });
            break;
        default:
            throw jpx_trouble{"Unsupported order of packets"};
        }
        const int layers = std::min(run.layers, settings.layers);
        // Layers come first, or change within a resolution, or within a precinct.
        for (auto first = order.begin(); first != order.end();) {
            const auto last = run.order == 0 ? order.end() : std::find_if(first, order.end(), [&](const precinct* p) {
                return run.order == 1 ? p->resolution != (*first)->resolution : p != *first;
            });
            for (int layer = 0; layer < layers; ++layer)
                for (auto p = first; p != last; ++p)
                    if ((*p)->layers == layer)
                        read_packet(**p);
            first = last;
        }
    };
    try {
        const auto& runs = settings.runs.empty() ? main.runs : settings.runs;
        for (const packet_run& run : runs)
            read_run(run);
        if (runs.empty())
            read_run({0, 0, settings.layers, 33, static_cast<int>(components.size()), settings.progression});
    } catch (const jpx_trouble&) {
        // What has come is shown.
    }

    // Coefficients, the bands of each resolution around the one below.
    std::vector<int32_t> block;
    std::vector<std::vector<float>> fractions(components.size());
    for (size_t c = 0; c < components.size(); ++c) {
        const jpx_rect& area = result[c].area;
        const int64_t size = int64_t{area.width()} * area.height();
        if (size > int64_t{1} << 28)
            throw jpx_trouble{"Image is too large"};
        if (source.seen && !settings.coding[c].reversible)
            fractions[c].resize(static_cast<size_t>(size));
        else
            result[c].values.resize(static_cast<size_t>(size));
    }
    for (const precinct& p : precincts) {
        const size_t c = static_cast<size_t>(p.component), stride = static_cast<size_t>(result[c].area.width());
        const jpx_coding& coding = settings.coding[c];
        for (int b = 0; b < p.band_count; ++b) {
            const band_place& band = bands[c][static_cast<size_t>(p.first_band + b)];
            const int kind = p.resolution ? b + 1 : 0;
            // The band to the left or above has what the smaller resolution has.
            const int down = coding.levels - p.resolution + 1;
            const jpx_rect& area = result[c].area;
            const int left = kind & 1 ? up_shift(area.x1, down) - up_shift(area.x0, down) : 0;
            const int top = kind & 2 ? up_shift(area.y1, down) - up_shift(area.y0, down) : 0;
            for (const jpx_block& from : p.bands[b].blocks) {
                if (!from.included || from.bit_planes <= 0 || from.bit_planes > 30)
                    continue;
                jpx_decode_block(from, kind, coding.style, block);
                if (const int shift = settings.region_shifts[c])
                    lower_region(block, shift);
                const int width = from.area.width();
                const int32_t* value = block.data();
                for (int y = 0; y < from.area.height(); ++y, value += width) {
                    const size_t at = static_cast<size_t>(top + from.area.y0 - band.area.y0 + y) * stride +
                                      static_cast<size_t>(left + from.area.x0 - band.area.x0);
                    if (coding.reversible) {
                        int32_t* to = result[c].values.data() + at;
#pragma GCC ivdep
                        for (int x = 0; x < width; ++x)
                            to[x] = value[x] / 2;
                    } else {
                        float* to = fractions[c].data() + at;
                        const float half_step = band.step * 0.5f;
                        for (int x = 0; x < width; ++x)
                            to[x] = static_cast<float>(value[x]) * half_step;
                    }
                }
            }
        }
    }
    for (size_t c = 0; c < components.size() && source.seen; ++c) {
        const jpx_rect& area = result[c].area;
        for (int down = settings.coding[c].levels - 1; down >= 0; --down) {
            const jpx_rect level{up_shift(area.x0, down), up_shift(area.y0, down), up_shift(area.x1, down),
                                 up_shift(area.y1, down)};
            if (level.empty())
                continue;
            if (settings.coding[c].reversible)
                jpx_synthesize(result[c].values.data(), static_cast<size_t>(area.width()), level);
            else
                jpx_synthesize(fractions[c].data(), static_cast<size_t>(area.width()), level);
        }
    }

    // Colours, and the range of the samples. Plain pointers let the compiler take several samples at a time.
    const auto same_size = [&](const auto& a) { return a[0].size() == a[1].size() && a[0].size() == a[2].size(); };
    if (source.seen && settings.mixes_colours && components.size() >= 3) {
        if (settings.coding[0].reversible && result[0].values.size() == result[1].values.size() &&
            result[0].values.size() == result[2].values.size()) {
            int32_t *r = result[0].values.data(), *g = result[1].values.data(), *b = result[2].values.data();
            const size_t count = result[0].values.size();
#pragma GCC ivdep
            for (size_t i = 0; i < count; ++i) {
                const int32_t green = r[i] - ((g[i] + b[i]) >> 2), red = b[i] + green, blue = g[i] + green;
                r[i] = red, g[i] = green, b[i] = blue;
            }
        } else if (!settings.coding[0].reversible && same_size(fractions)) {
            float *r = fractions[0].data(), *g = fractions[1].data(), *b = fractions[2].data();
            const size_t count = fractions[0].size();
#pragma GCC ivdep
            for (size_t i = 0; i < count; ++i) {
                const float y = r[i], u = g[i], v = b[i];
                r[i] = y + v * 1.402f;
                g[i] = y - u * 0.344136f - v * 0.714136f;
                b[i] = y + u * 1.772f;
            }
        }
    }
    for (size_t c = 0; c < components.size(); ++c) {
        // Signed samples are moved up, too: there are no others outside.
        const int32_t half = 1 << (components[c].precision - 1), most = half - 1;
        if (!fractions[c].empty()) // takes the room of the component before
            result[c].values.resize(fractions[c].size());
        int32_t* values = result[c].values.data();
        const size_t count = result[c].values.size();
        if (!fractions[c].empty()) {
            const float* from = fractions[c].data();
            const float low = static_cast<float>(-half),
                        high = static_cast<float>(most - (most >> 23)); // as far as floats can tell
#pragma GCC ivdep
            for (size_t i = 0; i < count; ++i) {
                const float value = std::min(std::max(low, from[i]), high); // not a number: the lowest
                values[i] = static_cast<int32_t>(value + (value < 0 ? -0.5f : 0.5f)) + half;
            }
            fractions[c] = {};
        } else {
            for (size_t i = 0; i < count; ++i)
                values[i] = std::clamp(values[i], -half, most) + half;
        }
    }
    return result;
}

} // namespace rip
