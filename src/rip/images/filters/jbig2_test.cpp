// JBIG2 images from a small encoder of the test's own, whose files jbig2dec shows alike.
#include "rip/images/filters/jbig2.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace rip {
namespace {

using bytes = std::vector<uint8_t>;

class mq_encoder {
public:
    void encode(mq_context& context, int decision) {
        const mq_state& state = mq_states[context >> 1];
        const uint32_t probability = state.probability;
        const int more = context & 1;
        range -= probability;
        if (decision == more) {
            if (range & 0x8000) {
                code += probability;
                return;
            }
            if (range < probability)
                range = probability;
            else
                code += probability;
            context = static_cast<mq_context>(state.after_more << 1 | more);
        } else {
            if (range < probability)
                code += probability;
            else
                range = probability;
            context = static_cast<mq_context>(state.after_less << 1 | (more ^ state.swaps));
        }
        do {
            range <<= 1;
            code <<= 1;
            if (--count == 0)
                put_byte();
        } while (!(range & 0x8000));
    }
    bytes finish() {
        const uint32_t limit = code + range;
        code |= 0xffff;
        if (code >= limit)
            code -= 0x8000;
        for (int i = 0; i < 2; ++i) {
            code <<= count;
            put_byte();
        }
        if (out.back() != 0xff)
            out.push_back(0xff);
        out.push_back(0xac);
        out.erase(out.begin()); // what stood before the first byte
        return out;
    }

private:
    void put_byte() {
        bool stuffed = out.back() == 0xff;
        if (!stuffed && code >= 0x8000000) {
            ++out.back();
            stuffed = out.back() == 0xff;
            code &= 0x7ffffff;
        }
        const int shift = stuffed ? 20 : 19;
        out.push_back(static_cast<uint8_t>(code >> shift));
        code &= (1u << shift) - 1;
        count = stuffed ? 7 : 8;
    }

    bytes out{0};
    uint32_t code = 0, range = 0x8000;
    int count = 12;
};

struct number_encoder {
    std::array<mq_context, 512> contexts{};
    static constexpr int64_t out_of_band = INT64_MIN;

    void encode(mq_encoder& out, int64_t value) {
        int previous = 1;
        const auto bit = [&](int64_t decision) {
            out.encode(contexts[static_cast<size_t>(previous)], decision & 1);
            previous = previous < 256 ? previous << 1 | static_cast<int>(decision & 1)
                                      : ((previous << 1 | static_cast<int>(decision & 1)) & 511) | 256;
        };
        static constexpr int sizes[] = {2, 4, 6, 8, 12, 32};
        static constexpr int64_t firsts[] = {0, 4, 20, 84, 340, 4436, INT64_MAX};
        bit(value < 0);
        value = value == out_of_band ? 0 : std::abs(value);
        int range = 0;
        while (value >= firsts[range + 1])
            ++range;
        for (int i = 0; i < range; ++i)
            bit(1);
        if (range < 5)
            bit(0);
        for (int i = sizes[range] - 1; i >= 0; --i)
            bit((value - firsts[range]) >> i);
    }
};

// The context of each pixel by the standard's figures.
uint32_t context_of(const jbig2_bitmap& b, int32_t x, int32_t y, int shape, const std::array<jbig2_pixel, 4>& a) {
    uint32_t context = 0;
    int bit = 0;
    const auto add = [&](int32_t dx, int32_t dy) { context |= static_cast<uint32_t>(b.get(x + dx, y + dy)) << bit++; };
    const auto run = [&](int32_t from, int32_t to, int32_t dy) {
        for (; from >= to; --from)
            add(from, dy);
    };
    run(-1, shape == 0 || shape == 3 ? -4 : shape == 1 ? -3 : -2, 0);
    add(a[0].x, a[0].y);
    if (shape == 3) {
        run(1, -3, -1);
        return context;
    }
    run(shape == 2 ? 1 : 2, -2, -1);
    if (shape == 0) {
        add(a[1].x, a[1].y);
        add(a[2].x, a[2].y);
    }
    run(shape == 1 ? 2 : 1, -1, -2);
    if (shape == 0)
        add(a[3].x, a[3].y);
    return context;
}

jbig2_bitmap picture(int32_t width, int32_t height, uint32_t seed) {
    std::mt19937 random(seed);
    jbig2_bitmap bitmap(width, height);
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            if ((x * x / 37 + y * y / 11) % 9 < 3 || random() % 50 == 0)
                bitmap.row(y)[x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
    if (height > 12)
        std::copy_n(bitmap.row(10), bitmap.stride, bitmap.row(11)); // for typical prediction
    return bitmap;
}

constexpr std::array<jbig2_pixel, 4> usual[] = {{{{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}},
                                                {{{3, -1}, {}, {}, {}}},
                                                {{{2, -1}, {}, {}, {}}},
                                                {{{2, -1}, {}, {}, {}}}};

void encode_generic(mq_encoder& out, jbig2_contexts& contexts, const jbig2_bitmap& b, int shape, bool typical,
                    const std::array<jbig2_pixel, 4>& adaptive) {
    static constexpr uint32_t typical_contexts[] = {0x9b25, 0x0795, 0x00e5, 0x0195};
    bool repeats = false;
    for (int32_t y = 0; y < b.height; ++y) {
        if (typical) {
            const bool same = y > 0 && std::equal(b.row(y), b.row(y) + b.stride, b.row(y - 1));
            out.encode(contexts[typical_contexts[shape]], same != repeats);
            repeats = same;
            if (same)
                continue;
        }
        for (int32_t x = 0; x < b.width; ++x)
            out.encode(contexts[context_of(b, x, y, shape, adaptive)], b.get(x, y));
    }
}

void put(bytes& to, uint32_t value, int count) {
    while (count > 0)
        to.push_back(static_cast<uint8_t>(value >> 8 * --count));
}
void append(bytes& to, const bytes& more) { to.insert(to.end(), more.begin(), more.end()); }

bytes segment(uint32_t number, int type, const bytes& referred, const bytes& data) {
    bytes out;
    put(out, number, 4);
    out.push_back(static_cast<uint8_t>(type));
    out.push_back(static_cast<uint8_t>(referred.size() << 5));
    append(out, referred);
    out.push_back(1);
    put(out, static_cast<uint32_t>(data.size()), 4);
    append(out, data);
    return out;
}
bytes page_segment(int32_t width, int32_t height) {
    bytes data;
    put(data, static_cast<uint32_t>(width), 4);
    put(data, static_cast<uint32_t>(height), 4);
    put(data, 0, 4);
    put(data, 0, 4);
    put(data, 0, 3);
    return segment(1, 48, {}, data);
}
bytes region_start(int32_t width, int32_t height, int32_t x = 0, int32_t y = 0) {
    bytes data;
    for (int32_t value : {width, height, x, y})
        put(data, static_cast<uint32_t>(value), 4);
    data.push_back(0);
    return data;
}
bytes generic_segment(uint32_t number, const jbig2_bitmap& b, int shape, bool typical,
                      const std::array<jbig2_pixel, 4>& adaptive) {
    bytes data = region_start(b.width, b.height);
    data.push_back(static_cast<uint8_t>(shape << 1 | typical << 3));
    for (size_t i = 0; i < (shape ? 1 : 4); ++i) {
        data.push_back(static_cast<uint8_t>(adaptive[i].x));
        data.push_back(static_cast<uint8_t>(adaptive[i].y));
    }
    mq_encoder coder;
    jbig2_contexts contexts(65536);
    encode_generic(coder, contexts, b, shape, typical, adaptive);
    append(data, coder.finish());
    return segment(number, 38, {}, data);
}

bytes symbols_segment(const std::vector<jbig2_bitmap>& symbols) {
    bytes data;
    put(data, 0, 2);
    for (const jbig2_pixel& pixel : usual[0]) {
        data.push_back(static_cast<uint8_t>(pixel.x));
        data.push_back(static_cast<uint8_t>(pixel.y));
    }
    put(data, static_cast<uint32_t>(symbols.size()), 4);
    put(data, static_cast<uint32_t>(symbols.size()), 4);
    mq_encoder coder;
    number_encoder height, width, exported;
    jbig2_contexts contexts(65536);
    int32_t before = 0;
    for (const jbig2_bitmap& symbol : symbols) { // each a height of its own
        height.encode(coder, symbol.height - before);
        before = symbol.height;
        width.encode(coder, symbol.width);
        encode_generic(coder, contexts, symbol, 0, false, usual[0]);
        width.encode(coder, number_encoder::out_of_band);
    }
    exported.encode(coder, 0);
    exported.encode(coder, std::ssize(symbols));
    append(data, coder.finish());
    return segment(2, 0, {}, data);
}

jbig2_bitmap decoded(const bytes& data) {
    jbig2_decoder decoder;
    decoder.read(data);
    return decoder.page();
}

TEST(JBIG2, genericRegions) {
    const jbig2_bitmap source = picture(203, 60, 1);
    for (int shape = 0; shape < 4; ++shape)
        for (bool typical : {false, true}) {
            bytes file = page_segment(203, 60);
            append(file, generic_segment(2, source, shape, typical, usual[shape]));
            EXPECT_TRUE(decoded(file).bits == source.bits) << shape << typical;
            file.resize(file.size() - 40); // cut short
            EXPECT_EQ(decoded(file).height, 60);
        }
    std::array<jbig2_pixel, 4> far{{{-20, 0}, {100, -9}, {-128, -128}, {5, -2}}};
    bytes file = page_segment(203, 60);
    append(file, generic_segment(2, source, 0, false, far));
    EXPECT_TRUE(decoded(file).bits == source.bits);
}

TEST(JBIG2, text) {
    const std::vector<jbig2_bitmap> symbols{picture(9, 12, 3), picture(17, 14, 4), picture(5, 20, 5)};
    bytes file = symbols_segment(symbols);
    append(file, page_segment(150, 90));
    bytes data = region_start(150, 90);
    put(data, 1 << 4, 2); // top left corners
    put(data, 6, 4);
    mq_encoder coder;
    number_encoder dt, fs, ds;
    jbig2_contexts identifiers(4);
    jbig2_bitmap expected(150, 90);
    dt.encode(coder, 0);
    for (int line = 0; line < 2; ++line) {
        dt.encode(coder, line ? 40 : 3);
        fs.encode(coder, line ? -2 : 7);
        int32_t x = line ? 5 : 7;
        for (int i = 0; i < 3; ++i) {
            if (i) {
                ds.encode(coder, 10 - i);
                x += 10 - i;
            }
            const size_t id = static_cast<size_t>((i + line) % 3);
            uint32_t previous = 1;
            for (int bit = 1; bit >= 0; --bit) {
                coder.encode(identifiers[previous], id >> bit & 1);
                previous = previous << 1 | (id >> bit & 1);
            }
            expected.compose(symbols[id], x, line ? 43 : 3, jbig2_operator::or_);
            x += symbols[id].width - 1;
        }
        ds.encode(coder, number_encoder::out_of_band);
    }
    append(data, coder.finish());
    append(file, segment(3, 6, {2}, data));
    EXPECT_TRUE(decoded(file).bits == expected.bits);
}

TEST(JBIG2, composition) {
    std::mt19937 random(8);
    for (int i = 0; i < 300; ++i) {
        const jbig2_bitmap source = picture(1 + random() % 40, 1 + random() % 9, random());
        const jbig2_bitmap before = picture(1 + random() % 40, 1 + random() % 9, random());
        const int32_t x = static_cast<int32_t>(random() % 50) - 25, y = static_cast<int32_t>(random() % 12) - 6;
        const int op = static_cast<int>(random() % 5);
        jbig2_bitmap after = before;
        after.compose(source, x, y, static_cast<jbig2_operator>(op));
        for (int32_t v = 0; v < before.height; ++v)
            for (int32_t u = 0; u < before.width; ++u) {
                const int old = before.get(u, v), made = source.get(u - x, v - y);
                const bool inside = u >= x && v >= y && u < x + source.width && v < y + source.height;
                const int results[] = {old | made, old & made, old ^ made, !(old ^ made), made};
                ASSERT_EQ(after.get(u, v), inside ? results[op] : old) << op << " at " << u << ", " << v;
            }
    }
}

// Each leaves no code free, and its values follow one another.
TEST(JBIG2, standardTables) {
    for (int i = 1; i <= 15; ++i) {
        const jbig2_table table = jbig2_huffman_table::standard(i);
        double codes = 0;
        std::map<int64_t, int64_t> ranges;
        for (const auto& line : table->lines) {
            codes += std::ldexp(1.0, -line.prefix_length);
            if (line.kind == line.normal)
                ranges[line.low] = line.low + (int64_t{1} << line.range_length);
        }
        EXPECT_EQ(codes, 1) << "table " << i;
        for (auto next = ranges.begin(), range = next++; next != ranges.end(); range = next++)
            EXPECT_EQ(range->second, next->first) << "table " << i;
    }
}

TEST(JBIG2, damagedFilesEnd) {
    std::mt19937 random(7);
    bytes file = symbols_segment({picture(9, 12, 3), picture(17, 14, 4)});
    append(file, page_segment(100, 50));
    append(file, generic_segment(3, picture(100, 50, 2), 1, true, usual[1]));
    for (int i = 0; i < 1000; ++i) {
        bytes damaged = file;
        for (uint32_t n = 1 + random() % 4; n > 0; --n)
            damaged[random() % damaged.size()] = static_cast<uint8_t>(random() % 3 ? random() : 1u << random() % 8);
        try {
            EXPECT_LE(decoded(damaged).bits.size(), size_t{1} << 30);
        } catch (const jbig2_trouble&) {
        }
    }
}

} // namespace
} // namespace rip
