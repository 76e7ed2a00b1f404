#include "common/support/unicodetext.h"

#include "controller/hostservices.h"
#include "controller/text/textencoding.h"

#include <algorithm>
#include <iterator>

namespace DIZ {

namespace {

struct ScriptRange {
    char32_t first, last;
    int32_t script;
};

// These are the line-break classes of Unicode Standard Annex #14. The pair table covers those of the first line.
// clang-format off
enum LineBreak : uint8_t {
    OP, CL, CP, QU, GL, NS, EX, SY, IS, PR, PO, NU, AL, ID, IN, HY, BA, BB, B2, ZW, CM, WJ, H2, H3, JL, JV, JT,
    BK, CR, LF, NL, SG, SP, CB, AI, SA, XX
};
// clang-format on

struct LineBreakRange {
    char32_t first;
    LineBreak value;
};

#include "common/support/unicodedata.inc"

// The table says whether a line may be broken between two classes: "_" always, "%" only after blanks, "#" only after
// blanks and before combining marks, and "^" and "!" never.
constexpr char pairTable[27][28] = {
    // clang-format off
    // OP CL CP QU GL NS EX SY IS PR PO NU AL ID IN HY BA BB B2 ZW CM WJ H2 H3 JL JV JT
    /* OP */ "^^^^^^^^^^^^^^^^^^^^!^^^^^^",
    /* CL */ "_^^%%^^^^%%____%%__^#^_____",
    /* CP */ "_^^%%^^^^%%%%__%%__^#^_____",
    /* QU */ "^^^%%%^^^%%%%%%%%%%^#^%%%%%",
    /* GL */ "%^^%%%^^^%%%%%%%%%%^#^%%%%%",
    /* NS */ "_^^%%%^^^______%%__^#^_____",
    /* EX */ "_^^%%%^^^______%%__^#^_____",
    /* SY */ "_^^%%%^^^__%___%%__^#^_____",
    /* IS */ "_^^%%%^^^__%%__%%__^#^_____",
    /* PR */ "%^^%%%^^^__%%%_%%__^#^%%%%%",
    /* PO */ "%^^%%%^^^__%%__%%__^#^_____",
    /* NU */ "%^^%%%^^^%%%%_%%%__^#^_____",
    /* AL */ "%^^%%%^^^__%%_%%%__^#^_____",
    /* ID */ "_^^%%%^^^_%___%%%__^#^_____",
    /* IN */ "_^^%%%^^^_____%%%__^#^_____",
    /* HY */ "_^^%_%^^^__%___%%__^#^_____",
    /* BA */ "_^^%_%^^^______%%__^#^_____",
    /* BB */ "%^^%%%^^^%%%%%%%%%%^#^%%%%%",
    /* B2 */ "_^^%%%^^^______%%_^^#^_____",
    /* ZW */ "___________________^_______",
    /* CM */ "%^^%%%^^^__%%_%%%__^#^_____",
    /* WJ */ "%^^%%%^^^%%%%%%%%%%^#^%%%%%",
    /* H2 */ "_^^%%%^^^_%___%%%__^#^___%%",
    /* H3 */ "_^^%%%^^^_%___%%%__^#^____%",
    /* JL */ "_^^%%%^^^_%___%%%__^#^%%%%_",
    /* JV */ "_^^%%%^^^_%___%%%__^#^___%%",
    /* JT */ "_^^%%%^^^_%___%%%__^#^____%",
    // clang-format on
};

int32_t scriptOf(char32_t c) {
    const auto* range = std::upper_bound(std::begin(scriptRanges), std::end(scriptRanges), c,
                                         [](char32_t c, const ScriptRange& range) { return c < range.first; });
    if (range == std::begin(scriptRanges) || c > (--range)->last)
        return scriptNone;
    if (range->script == scriptHan && std::binary_search(std::begin(simplifiedHan), std::end(simplifiedHan), c))
        return scriptSimplifiedHan;
    return range->script;
}

LineBreak lineBreakOf(char32_t c) {
    // The first range begins at 0.
    return std::upper_bound(std::begin(lineBreakRanges), std::end(lineBreakRanges), c,
                            [](char32_t c, const LineBreakRange& range) { return c < range.first; })[-1]
        .value;
}

char pairAction(LineBreak before, LineBreak after) {
    if (after > JT)
        return before == ZW ? '_' : '^';
    return pairTable[std::min(before, JT)][after];
}

bool isValid(const CEDLU32String& text, const char* function) {
    const bool valid = dizIsValidUtf32(text);
    if (!valid)
        dizDebugMessage(function, "Could not convert string from UTF32 to UTF8");
    return valid;
}

} // namespace

bool determineScriptsForCodepoints(const CEDLU32String& text, CEDLVector<int32_t>& scripts) {
    scripts.clear();
    if (!isValid(text, "DIZ::determineScriptsForCodepoints"))
        return false;
    scripts.setCapacity(uint32_t(text.size()));
    for (char32_t c : text)
        scripts.push_back(scriptOf(c));
    return true;
}

bool findLineBreakOpportunities(const CEDLU32String& text, CEDLVector<int32_t>& positions) {
    positions.clear();
    if (!isValid(text, "DIZ::findLineBreakOpportunities"))
        return false;
    const auto add = [&](int32_t position) {
        if (positions.empty() || positions.back() != position)
            positions.push_back(position);
    };
    LineBreak before = OP;
    for (int32_t i = 0; i < int32_t(text.size()); ++i) {
        const LineBreak after = lineBreakOf(text[size_t(i)]);
        switch (after) {
        case CP:
        case H2:
        case H3:
        case JL:
        case JV:
        case JT:
            break;
        case BK:
        case CR:
        case LF:
        case NL:
        case CB:
        case AI:
        case SA:
        case XX:
            add(i);
            break;
        case SP:
            add(i + 1);
            break;
        default:
            const char action = pairAction(before, after);
            if (action == '_' || (action == '%' && before == SP))
                add(i);
            else if (action == '#' && before == SP)
                add(i - 1);
        }
        before = after;
    }
    return true;
}

} // namespace DIZ
