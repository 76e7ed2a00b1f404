/*
 * Finds built-in symbol sets by number and maps their codes to Unicode and to the master symbol
 * list (MSL). IBuiltInSymbolSet::find pairs a row of symbolSetRows, which holds the type, ranges
 * and requirements, with the code table of the same number, and wraps both in an object that only
 * refers to them. The MSL code of a character isn't stored for each set but is looked up from its
 * Unicode value in masterSymbols, which mslToUnicode searches in the other direction.
 */
#include "drunvexa/pclfonts/symbolsets.h"

#include "controller/edlerror.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The array is indexed by the character code itself, so no range in symbolSetRows may go beyond
// 255.
struct CCodeTable {
    int32_t value;
    uint16_t unicode[256];
};
struct CMasterSymbol {
    uint16_t msl, unicode;
};
#include "../data/pcl/symbolsets.inc"

struct CCodeRange {
    uint16_t first, last;
    bool contains(uint16_t code) const { return code >= first && code <= last; }
};

// The value is 32 times the set's number plus its letter's place in the alphabet: 10U gives 10 *
// 32 + 21 = 341. An mslCodes range that ends at 0 means that the row has none of its own, and
// mapToMSL then uses unicodeCodes. Rows with supportsMSL off throw when asked for anything about
// MSL.
struct CSymbolSetRow {
    int32_t value;
    int32_t type;
    CCodeRange unicodeCodes, mslCodes;
    uint64_t unicodeRequirements, mslRequirements;
    bool supportsMSL = true;
};

constexpr int32_t symbolSetHebrew = symbolSetValue(15, 'H');
// Has its own row but no code table of its own; find gives it the table of symbolSetHebrew.
constexpr int32_t symbolSetHebrewToo = symbolSetValue(15, 'Q');

constexpr CSymbolSetRow symbolSetRows[] = {
    {4, 0, {32, 127}, {32, 127}, 0xC2000001, 0x8000000000000000},     // 0D
    {9, 0, {32, 127}, {32, 127}, 0xC0000001, 0x8000000000000000},     // 0I
    {14, 1, {32, 255}, {32, 255}, 0xC4000001, 0x8000000000000000},    // 0N
    {19, 0, {32, 127}, {32, 127}, 0xC0000001, 0x8000000000000000},    // 0S
    {21, 0, {32, 127}, {32, 127}, 0x80000001, 0x8000000000000000},    // 0U
    {37, 0, {32, 127}, {32, 127}, 0xC2000001, 0x8000000000000000},    // 1E
    {38, 0, {32, 127}, {32, 127}, 0xC0000001, 0x8000000000000000},    // 1F
    {39, 0, {32, 127}, {32, 127}, 0xC0000001, 0x8000000000000000},    // 1G
    {53, 0, {32, 127}, {32, 127}, 0x82000001, 0x8000000000000000},    // 1U
    {78, 1, {32, 255}, {32, 255}, 0xA0000001, 0xC000000000000000},    // 2N
    {83, 0, {32, 127}, {32, 127}, 0xC0000001, 0x8000000000000000},    // 2S
    {149, 1, {32, 254}, {0, 0}, 0xC2000001, 0x0000000000000000},      // 4U
    {173, 1, {32, 254}, {32, 254}, 0x80080001, 0x8000000400000000},   // 5M
    {174, 1, {32, 255}, {32, 255}, 0x94000001, 0xA000000000000000},   // 5N
    {180, 2, {32, 255}, {32, 255}, 0x98000001, 0xA000000000000000},   // 5T
    {202, 2, {32, 248}, {32, 248}, 0x00040001, 0x8000000600000000},   // 6J
    {206, 1, {32, 255}, {32, 255}, 0x80100001, 0x1000000000000000},   // 6N
    {234, 1, {32, 254}, {32, 254}, 0xCE000001, 0x8000000200000000},   // 7J
    {269, 1, {32, 254}, {32, 254}, 0x80080001, 0x8000000400000000},   // 8M
    {277, 1, {32, 254}, {32, 254}, 0xC2000001, 0x8000000000000000},   // 8U
    {293, 2, {32, 255}, {32, 255}, 0xA8000001, 0xC000000000000000},   // 9E
    {298, 2, {4, 255}, {4, 255}, 0xCC000001, 0x8000000000000000},     // 9J
    {302, 1, {32, 255}, {0, 0}, 0xC4000001, 0x0000000000000000},      // 9N
    {308, 2, {1, 255}, {1, 255}, 0x90400001, 0xA000000200000000},     // 9T
    {309, 2, {32, 255}, {32, 255}, 0xC4000001, 0x8000000000000000},   // 9U
    {330, 1, {32, 251}, {32, 251}, 0xCC800001, 0x8000000000000000},   // 10J
    {341, 2, {1, 255}, {1, 255}, 0xC0400001, 0x8000000200000000},     // 10U
    {373, 2, {1, 255}, {1, 255}, 0xC0400001, 0x8000000200000000},     // 11U
    {394, 2, {32, 255}, {32, 255}, 0xC9000001, 0x8000000600000000},   // 12J
    {405, 2, {1, 255}, {1, 255}, 0xC4400001, 0x8000000200000000},     // 12U
    {437, 2, {1, 255}, {0, 0}, 0xC4400001, 0x0000000000000000},       // 13U
    {460, 2, {32, 255}, {0, 0}, 0x00000000, 0x0000000000000000},      // 14L
    {501, 1, {32, 127}, {32, 127}, 0x80080001, 0x8000000400000000},   // 15U
    {565, 2, {1, 255}, {1, 255}, 0xA0400001, 0xC000000200000000},     // 17U
    {620, 2, {32, 255}, {32, 254}, 0x88100001, 0x1000000000000000},   // 19L
    {621, 1, {32, 254}, {0, 0}, 0x00000000, 0x0000000000000000},      // 19M
    {629, 2, {32, 255}, {32, 255}, 0xC8000001, 0x8000000000000000},   // 19U
    {853, 2, {1, 255}, {1, 254}, 0x80500001, 0x1000000200000000},     // 26U
    {18540, 2, {32, 255}, {33, 254}, 0x00000000, 0x0000000000000000}, // 579L
    {symbolSetValue(12, 'N'), 1, {32, 254}, {}, ~uint64_t{0}, 0, false},
    {symbolSetHebrew, 2, {0, 255}, {}, ~uint64_t{0}, 0, false},
    {symbolSetHebrewToo, 2, {0, 255}, {}, ~uint64_t{0}, 0, false},
};

uint16_t unicodeToMsl(uint16_t unicode) {
    // The list has these characters only once where Unicode has two.
    constexpr std::pair<uint16_t, uint16_t> twins[] = {
        {0x00A0, 0x0020}, {0x0110, 0x00D0}, {0x0394, 0x2206}, {0x2044, 0x2215}, {0x2126, 0x03A9}, {0x2219, 0x00B7},
    };
    // No listed value is itself a twin, so a character is replaced at most once: 0x2126 becomes
    // 0x03A9 and stays so. A new pair must keep to this, or the result would depend on the order
    // of the pairs.
    for (const auto& [twin, listed] : twins) {
        if (unicode == twin)
            unicode = listed;
    }
    // The list is sorted by MSL code, not by Unicode, so this search has to be linear. If several
    // entries had the same Unicode value, the one with the lowest MSL code would win.
    const auto found = std::ranges::find(masterSymbols, unicode, &CMasterSymbol::unicode);
    return found == std::end(masterSymbols) ? undefinedCharacter : found->msl;
}

class CBuiltInSymbolSet : public IBuiltInSymbolSet {
public:
    // Keeps references, so the row and the table must outlive the object. find passes elements of
    // constant tables.
    CBuiltInSymbolSet(const CSymbolSetRow& row, const CCodeTable& table) : m_row(row), m_table(table) {}

    eSymbolSetType getType() const override { return eSymbolSetType(m_row.type); }
    bool supportsMSL() const override { return m_row.supportsMSL; }
    uint64_t getUnicodeRequirements() const override { return m_row.unicodeRequirements; }
    // Callers should ask supportsMSL first, since this throws for sets that have only Unicode.
    uint64_t getMSLRequirements() const override {
        if (!m_row.supportsMSL)
            throwError(errGeneral, "Internal Error: Attempted to get MSL character requirements from a symbol set "
                                   "that only supports Unicode");
        return m_row.mslRequirements;
    }
    uint16_t mapToUnicode(uint16_t code) const override {
        // The range check also guards the array index, as code can be any 16-bit value. Codes
        // outside the range give 0.
        return m_row.unicodeCodes.contains(code) ? m_table.unicode[code] : 0;
    }
    uint16_t mapToMSL(uint16_t code) const override {
        if (!m_row.supportsMSL)
            throwError(errGeneral,
                       "Internal Error: Attempted to map to MSL from a symbol set that only supports Unicode");
        // Sets that are younger than the master symbol list say nothing of it. It has nearly all of their characters.
        const CCodeRange& codes = m_row.mslCodes.last ? m_row.mslCodes : m_row.unicodeCodes;
        // There are two kinds of failure: a code outside the range gives 0, while a character that
        // the master list lacks gives undefinedCharacter. For 13U, whose own range is {0, 0}, code
        // 65 is checked against 1 to 255 and then looked up.
        return codes.contains(code) ? unicodeToMsl(m_table.unicode[code]) : 0;
    }

private:
    const CSymbolSetRow& m_row;
    const CCodeTable& m_table;
};

// Stands for symbolSetUnicode, where codes need no table: each maps to itself, and no requirements
// are stated.
class CIdentitySymbolSet : public IBuiltInSymbolSet {
public:
    eSymbolSetType getType() const override { return eSymbolSetType::everyCode; }
    bool supportsMSL() const override { return true; }
    uint64_t getUnicodeRequirements() const override { return 0; }
    uint64_t getMSLRequirements() const override { return 0; }
    uint16_t mapToUnicode(uint16_t code) const override { return code; }
    uint16_t mapToMSL(uint16_t code) const override { return code; }
};

} // namespace

shared_ptr<IBuiltInSymbolSet> IBuiltInSymbolSet::find(int32_t value) {
    if (value == symbolSetUnicode)
        return new CRCObjectSingle<CIdentitySymbolSet>;
    const auto row = std::ranges::find(symbolSetRows, value, &CSymbolSetRow::value);
    const auto table =
        std::ranges::find(codeTables, value == symbolSetHebrewToo ? symbolSetHebrew : value, &CCodeTable::value);
    // A set needs both its row and its code table. A number that has only one of them is treated
    // like an unknown one.
    if (row == std::end(symbolSetRows) || table == std::end(codeTables))
        return nullptr;
    return new CRCObjectSingle<CBuiltInSymbolSet>(*row, *table);
}

// For callers that can't go on without the set: where find returns null, this throws
// errSymbolSetNotFound.
shared_ptr<IBuiltInSymbolSet> IBuiltInSymbolSet::create(int32_t value) {
    const shared_ptr<IBuiltInSymbolSet> set = find(value);
    if (!set)
        throwError(errSymbolSetNotFound);
    return set;
}

std::optional<uint16_t> mslToUnicode(uint16_t msl) {
    // The binary search needs masterSymbols in ascending order of msl. It stops at the first entry
    // that isn't smaller, so the code must still be compared: among 5 and 9, a search for 7 stops
    // at 9 and gives nothing.
    const auto found = std::ranges::lower_bound(masterSymbols, msl, {}, &CMasterSymbol::msl);
    return found != std::end(masterSymbols) && found->msl == msl ? std::optional(found->unicode) : std::nullopt;
}

// Replaces control characters below 0x20, surrogates, 0xFFFE, 0xFFFF and values above 0x10FFFF
// with a space. The ranges kept are those that XML 1.0 allows, less tab, line feed and carriage
// return, so these three become spaces too.
char32_t toTextCharacter(char32_t character) {
    const bool allowed = (character >= 0x20 && character < 0xD800) || (character >= 0xE000 && character <= 0xFFFD) ||
                         (character >= 0x10000 && character <= 0x10FFFF);
    return allowed ? character : U' ';
}

} // namespace DrunVexa
