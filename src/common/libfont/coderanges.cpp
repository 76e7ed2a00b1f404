/*
 * Works out from a font's characters which Unicode blocks and which code pages it covers, as bits
 * in arrays of 32-bit words. Both functions take a map sorted by character and ask for the first
 * character at or after the start of a range; if it lies within the range, the bit is set. A
 * single character is enough, and the glyph numbers in the map play no part. The blocks come from
 * a fixed table, the code pages from sets that are built once, partly by hand and partly from
 * ICU's converters.
 */
#include "common/libfont/tttables.h"

#include <unicode/ucnv.h>
#include <unicode/uset.h>

#include <memory>
#include <span>

namespace DIZ::Font {

namespace {

// Where a block of Unicode begins, and the bits that stand for it.
struct Block {
    // A block ends where the next entry starts, so the table must stay in ascending order.
    uint32_t start;
    int8_t bit, otherBit; // A value of -1 means that there is none.
};
// Entries without a bit close the block before them. Without the one at 0x1380, a character 0x1390
// would count for the block at 0x1200 and set bit 75. A block with two bits sets both: 0x10330
// gives 57 and 86.
constexpr Block blocks[] = {
    {0x0, 0, -1},       {0x80, 1, -1},     {0x100, 2, -1},    {0x180, 3, -1},    {0x250, 4, -1},    {0x2B0, 5, -1},
    {0x300, 6, -1},     {0x370, 7, -1},    {0x400, 9, -1},    {0x530, 10, -1},   {0x590, 11, -1},   {0x600, 13, -1},
    {0x700, 71, -1},    {0x780, 72, -1},   {0x900, 15, -1},   {0x980, 16, -1},   {0xA00, 17, -1},   {0xA80, 18, -1},
    {0xB00, 19, -1},    {0xB80, 20, -1},   {0xC00, 21, -1},   {0xC80, 22, -1},   {0xD00, 23, -1},   {0xD80, 73, -1},
    {0xE00, 24, -1},    {0xE80, 25, -1},   {0xF00, 70, -1},   {0x1000, 74, -1},  {0x10A0, 26, -1},  {0x1100, 27, -1},
    {0x1200, 75, -1},   {0x1380, -1, -1},  {0x13A0, 76, -1},  {0x1400, 77, -1},  {0x1680, 78, -1},  {0x16A0, 79, -1},
    {0x1700, 84, -1},   {0x1720, -1, -1},  {0x1740, -1, -1},  {0x1760, -1, -1},  {0x1780, 80, -1},  {0x1800, 81, -1},
    {0x18B0, -1, -1},   {0x1E00, 29, -1},  {0x1F00, 30, -1},  {0x2000, 31, -1},  {0x2070, 32, -1},  {0x20A0, 33, -1},
    {0x20D0, 34, -1},   {0x2100, 35, -1},  {0x2150, 36, -1},  {0x2190, 37, -1},  {0x2200, 38, -1},  {0x2300, 39, -1},
    {0x2400, 40, -1},   {0x2440, 41, -1},  {0x2460, 42, -1},  {0x2500, 43, -1},  {0x2580, 44, -1},  {0x25A0, 45, -1},
    {0x2600, 46, -1},   {0x2700, 47, -1},  {0x27C0, 38, -1},  {0x27F0, 37, -1},  {0x2800, 82, -1},  {0x2900, 37, -1},
    {0x2980, 38, -1},   {0x2A00, -1, -1},  {0x2E80, 59, -1},  {0x2F00, 59, -1},  {0x2FF0, 59, -1},  {0x3000, 48, -1},
    {0x3040, 49, -1},   {0x30A0, 50, -1},  {0x3100, 51, -1},  {0x3130, 52, -1},  {0x3190, 59, -1},  {0x31A0, 51, -1},
    {0x31C0, -1, -1},   {0x31F0, 51, -1},  {0x3200, 54, -1},  {0x3300, 55, -1},  {0x3400, 59, -1},  {0x4DC0, -1, -1},
    {0x4E00, 59, -1},   {0xA000, 83, -1},  {0xA490, -1, -1},  {0xA4D0, -1, -1},  {0xAC00, 56, -1},  {0xD7B0, -1, -1},
    {0xE000, 60, -1},   {0xF900, 61, -1},  {0xFB00, 62, -1},  {0xFB50, 63, -1},  {0xFE00, 91, -1},  {0xFE20, 64, -1},
    {0xFE30, 65, -1},   {0xFE50, 66, -1},  {0xFE70, 67, -1},  {0xFF00, 68, -1},  {0xFFF0, 69, -1},  {0x10000, 57, -1},
    {0x10300, 57, 85},  {0x10330, 57, 86}, {0x10350, 57, -1}, {0x10400, 57, 87}, {0x10450, 57, -1}, {0x1D000, 57, 88},
    {0x1D100, 57, -1},  {0x1D200, 57, -1}, {0x1D400, 57, 89}, {0x1D800, 57, -1}, {0x20000, 57, 59}, {0x2A6D7, 57, -1},
    {0x2F800, 57, 61},  {0x2FA20, 57, -1}, {0xE0000, 57, 92}, {0xE0080, 57, -1}, {0xF0000, 57, 90}, {0x100000, 57, 90},
    {0x110000, 57, -1},
};

using CodePageSet = std::unique_ptr<const USet, decltype([](const USet* set) { uset_close(const_cast<USet*>(set)); })>;

// Returns the characters that show that a font is meant for a code page, or null if the bit has no code page.
CodePageSet makeSet(int bit) {
    struct Range {
        // Both ends belong to the range.
        uint16_t first, last;
    };
    // Characters that many code pages share say nothing about a font, so these pages list only their own.
    static constexpr Range cyrillic[] = {{0x401, 0x40c}, {0x40e, 0x44f}, {0x451, 0x45c},
                                         {0x45e, 0x45f}, {0x490, 0x491}, {0x2116, 0x2116}};
    static constexpr Range greek[] = {{0x384, 0x386}, {0x388, 0x38a}, {0x38c, 0x38c},
                                      {0x38e, 0x3a1}, {0x3a3, 0x3ce}, {0x2015, 0x2015}};
    static constexpr Range turkish[] = {{0x11e, 0x11f}, {0x130, 0x131}, {0x15e, 0x15f}};
    static constexpr Range thai[] = {{0xe01, 0xe3a}, {0xe3f, 0xe5b}};
    static constexpr Range macintosh[] = {{0x131, 0x131},   {0x2c7, 0x2c7},   {0x2d8, 0x2db},   {0x2dd, 0x2dd},
                                          {0x3c0, 0x3c0},   {0x2044, 0x2044}, {0x2126, 0x2126}, {0x2202, 0x2202},
                                          {0x2206, 0x2206}, {0x220f, 0x220f}, {0x2211, 0x2211}, {0x221a, 0x221a},
                                          {0x221e, 0x221e}, {0x222b, 0x222b}, {0x2248, 0x2248}, {0x2260, 0x2260},
                                          {0x2264, 0x2265}, {0x25ca, 0x25ca}, {0xfb01, 0xfb02}};
    static constexpr Range symbol[] = {{1, 0x1f}, {0xf020, 0xf0ff}};

    // The result owns the set; the plain pointer stays usable for filling it, even once the result
    // has been moved on.
    USet* set = uset_openEmpty();
    CodePageSet result(set);
    // Fills the set and hands it over. This can be done once per call of makeSet, as the result is
    // empty afterwards. The move must be spelled out, because the result is captured by reference
    // and can't be copied.
    auto add = [&](std::span<const Range> ranges) {
        for (const Range& range : ranges)
            uset_addRange(set, range.first, range.last);
        return std::move(result);
    };
    switch (bit) {
    case 2:
        return add(cyrillic);
    case 3:
        return add(greek);
    case 4:
        return add(turkish);
    case 16:
        return add(thai);
    case 29:
        return add(macintosh);
    case 31:
        return add(symbol);
    default:
        break;
    }
    // Johab (bit 21) has the characters of the other Korean code page.
    static constexpr struct {
        int bit;
        const char* name;
    } pages[] = {{0, "windows-1252"}, {1, "windows-1250"}, {5, "windows-1255"}, {6, "windows-1256"},
                 {7, "windows-1257"}, {8, "windows-1258"}, {17, "windows-932"}, {18, "windows-936"},
                 {19, "windows-949"}, {20, "windows-950"}, {21, "windows-949"}, {30, "ibm-437"},
                 {48, "ibm-869"},     {49, "ibm-866"},     {50, "ibm-865"},     {51, "ibm-864"},
                 {52, "ibm-863"},     {53, "ibm-862"},     {54, "ibm-861"},     {55, "ibm-860"},
                 {56, "ibm-857"},     {57, "ibm-855"},     {58, "ibm-852"},     {59, "ibm-775"},
                 {60, "ibm-737"},     {61, "iso-8859-6"},  {62, "ibm-850"},     {63, "ibm-437"}};
    // At most one row matches the bit. If none does, or ICU lacks the converter, the loop runs out
    // and the bit has no set, so no font claims it.
    for (const auto& page : pages) {
        UErrorCode error = U_ZERO_ERROR;
        UConverter* converter = page.bit == bit ? ucnv_open(page.name, &error) : nullptr;
        if (!converter)
            continue;
        // Takes the characters that survive the way to the code page and back, not those that are
        // merely replaced by a similar one.
        ucnv_getUnicodeSet(converter, set, UCNV_ROUNDTRIP_SET, &error);
        ucnv_close(converter);
        // Nearly every font has ASCII, which would make it claim almost all code pages. So ASCII
        // counts for bit 0 alone, where just the null character is taken out: a font with nothing
        // but 0x41 gets bit 0 and no other.
        if (bit)
            uset_removeRange(set, 0, 0x7f);
        else
            uset_remove(set, 0);
        return result;
    }
    return nullptr;
}

} // namespace

void getUnicodeRanges(const std::map<uint32_t, uint16_t>& glyphs, uint32_t ranges[4]) {
    std::fill_n(ranges, 4, 0);
    auto set = [&](int bit) {
        // Bit 87 lands in the third word as bit 23. The test keeps -1 from becoming a shift by a
        // negative amount.
        if (bit >= 0)
            ranges[bit / 32] |= 1u << bit % 32;
    };
    for (size_t i = 0; i < std::size(blocks); ++i) {
        auto first = glyphs.lower_bound(blocks[i].start);
        // The last block has no successor and is open at its end. That test has to come first, as
        // it keeps the index within the table.
        if (first != glyphs.end() && (i + 1 == std::size(blocks) || first->first < blocks[i + 1].start)) {
            set(blocks[i].bit);
            set(blocks[i].otherBit);
        }
    }
}

void getCodePageRanges(const std::map<uint32_t, uint16_t>& glyphs, uint32_t ranges[2]) {
    // Opening the converters is slow, so the sets are made in the first call and kept for later
    // ones. The place in the vector is the bit, so bits without a code page need their null entry.
    static const std::vector<CodePageSet> sets = [] {
        std::vector<CodePageSet> all;
        for (int bit = 0; bit < 64; ++bit)
            all.push_back(makeSet(bit));
        return all;
    }();
    std::fill_n(ranges, 2, 0);
    for (int bit = 0; bit < 64; ++bit) {
        // A bit without a set has a count of 0 and stays clear.
        for (int32_t i = 0, count = sets[size_t(bit)] ? uset_getItemCount(sets[size_t(bit)].get()) : 0; i < count;
             ++i) {
            UChar32 start, end;
            UErrorCode error = U_ZERO_ERROR;
            if (uset_getItem(sets[size_t(bit)].get(), i, &start, &end, nullptr, 0, &error) != 0)
                continue; // This item is a string, not a range of characters.
            // For the range 0x15e to 0x15f, a font whose next character is 0x160 fails, and one
            // with 0x15f passes.
            auto first = glyphs.lower_bound(uint32_t(start));
            if (first != glyphs.end() && first->first <= uint32_t(end)) {
                ranges[bit / 32] |= 1u << bit % 32;
                break;
            }
        }
    }
}

} // namespace DIZ::Font
