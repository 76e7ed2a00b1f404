/*
 * Reads and rewrites default appearance strings, looks up inherited entries and fonts of form
 * fields, and breaks text into lines. The functions for the font in an appearance share
 * findFontOperands, whose views point into the caller's string, so a rewrite can replace one
 * operand and leave the rest as it was. Both layout functions build their lines with
 * appendCharacter and measure in whatever unit getAdvance uses. layOutLines measures each word
 * with layOutSingleLine before it decides where the word goes.
 */
#include "drunvexa/pdfdoc/forms/fieldtext.h"

#include "common/support/numberformat.h"
#include "common/support/unicodetext.h"
#include "controller/edlerror.h"

#include <charconv>
#include <cstring>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A no-break space isn't white space here, so it counts towards the visible width of a line.
bool isWhiteSpace(char32_t character) { return (character >= '\t' && character <= '\r') || character == ' '; }
bool isLineEnd(char32_t character) { return character == '\r' || character == '\n'; }

// Words between white space; a slash begins a new one.
std::vector<std::string_view> splitIntoTokens(std::string_view text) {
    // The tokens are views and stay valid only as long as the text does. A slash needs no space
    // before it: 0 g/Helv 12 Tf gives 0, g, /Helv, 12 and Tf.
    std::vector<std::string_view> tokens;
    for (size_t start = 0, end; start < text.size(); start = end) {
        end = start + 1;
        if (isWhiteSpace(uint8_t(text[start])))
            continue;
        while (end < text.size() && !isWhiteSpace(uint8_t(text[end])) && text[end] != '/')
            ++end;
        tokens.push_back(text.substr(start, end - start));
    }
    return tokens;
}

// Numbers with a sign are none.
std::optional<double> parseNumber(std::string_view token) {
    double number = 0;
    const char* end = token.data() + token.size();
    // The set of characters keeps out exponents and words such as inf, which from_chars would
    // accept. Comparing the end rejects a token that is only partly a number, such as 1.2.3.
    if (token.find_first_not_of("0123456789.") != token.npos || std::from_chars(token.data(), end, number).ptr != end)
        return std::nullopt;
    return number;
}

// The operands of the first Tf operator. The name has its slash.
struct CFontOperands {
    std::string_view name, size;
};
std::optional<CFontOperands> findFontOperands(std::string_view appearance) {
    const std::vector<std::string_view> tokens = splitIntoTokens(appearance);
    // Adding to i, not subtracting from size(), keeps the unsigned comparison right for fewer than
    // two tokens.
    for (size_t i = 0; i + 2 < tokens.size(); ++i)
        if (tokens[i].starts_with('/') && parseNumber(tokens[i + 1]) && tokens[i + 2].starts_with("Tf"))
            return CFontOperands{tokens[i], tokens[i + 1]};
    return std::nullopt;
}

// Names have some characters as hexadecimal numbers, such as #20 for a space.
CEDLString decodeFontName(std::string_view operand) {
    CEDLString name;
    for (size_t i = 1; i < operand.size(); ++i) {
        uint8_t code = 0;
        const char* const digits = operand.data() + i + 1;
        // Both digits must lie within the operand and both must be hexadecimal. Otherwise the #
        // stays as it is, so A#20B becomes A B, but A#2G is unchanged.
        const bool isNumber = operand[i] == '#' && i + 2 < operand.size() &&
                              std::from_chars(digits, digits + 2, code, 16).ptr == digits + 2;
        name += isNumber ? char(code) : operand[i];
        i += isNumber ? 2 : 0;
    }
    return name;
}
CEDLString encodeFontName(const CEDLString& name) {
    constexpr char digits[] = "0123456789ABCDEF";
    CEDLString operand = "/";
    for (const char character : name) {
        // The test against the space must come first: strchr also finds the terminating zero, so a
        // zero byte would count as a special character by accident. Bytes above 127 are encoded
        // whether char is signed or not.
        if (character > ' ' && character < 0x7F && !std::strchr("#%()/<>[]{}", character))
            operand += character;
        else
            operand += {'#', digits[uint8_t(character) >> 4], digits[character & 15]};
    }
    return operand;
}

void appendCharacter(CFieldLine& line, char32_t character, float advance) {
    line.text += character;
    line.width += advance;
    // Anything but white space sets this back to 0, so it measures only the run of spaces at the
    // very end.
    line.trailingSpace = isWhiteSpace(character) ? line.trailingSpace + advance : 0;
}

} // namespace

shared_ptr<IPDFObject> CInheritedFieldEntries::find(const CEDLString& key, size_t* level) {
    constexpr size_t mostFieldLevels = 100; // Parents may lead round in a circle.
    for (size_t i = 0; i < mostFieldLevels; ++i) {
        // Levels are fetched when first needed and kept for later calls. A null entry marks the
        // top of the tree, and the check below returns before anything asks it for a parent. The
        // list must start with one entry.
        if (i == m_levels.size())
            m_levels.push_back(dynamicCast<IPDFDictionary>(m_resolve(m_levels.back()->get("Parent"))));
        if (!m_levels[i])
            return nullptr;
        // The value is returned as it stands, so it may still be a reference. If nothing is found,
        // level is left untouched.
        const shared_ptr<IPDFObject> value = m_levels[i]->get(key);
        if (value && level)
            *level = i;
        if (value)
            return value;
    }
    return nullptr;
}

std::optional<CDefaultAppearanceFont> parseDefaultAppearanceFont(std::string_view appearance) {
    const std::optional<CFontOperands> font = findFontOperands(appearance);
    if (!font)
        return std::nullopt;
    // findFontOperands has already parsed the size, so the optional holds a number. A size of 0 is
    // passed on for the caller to interpret.
    return CDefaultAppearanceFont{decodeFontName(font->name), float(*parseNumber(font->size))};
}

CEDLString prependDefaultAppearanceFont(const CEDLString& appearance, const CDefaultAppearanceFont& font) {
    CEDLString size;
    dizDoubleToFixedString(font.size, 6, size);
    return encodeFontName(font.name) + " " + size + " Tf " + appearance;
}

CEDLString scaleDefaultAppearanceFont(const CEDLString& appearance, double factor) {
    const std::optional<CFontOperands> font = findFontOperands(appearance);
    if (!font)
        return appearance;
    CEDLString size;
    dizDoubleToString(*parseNumber(font->size) * factor, 6, size);
    CEDLString scaled = appearance;
    // The distance between the pointers is the operand's position in the copy, too. Scaling /Helv
    // 12 Tf by 0.5 replaces the two characters at position 6. A size of 0 stays 0.
    return scaled.replace(size_t(font->size.data() - appearance.data()), font->size.size(), size);
}

CEDLString renameDefaultAppearanceFont(const CEDLString& appearance, const std::map<CEDLString, CEDLString>& names) {
    const std::optional<CFontOperands> font = findFontOperands(appearance);
    // The map holds decoded names without a slash, so /A#20B is looked up as A B.
    const auto found = font ? names.find(decodeFontName(font->name)) : names.end();
    if (found == names.end())
        return appearance;
    CEDLString renamed = appearance;
    return renamed.replace(size_t(font->name.data() - appearance.data()), font->name.size(),
                           encodeFontName(found->second));
}

std::vector<double> parseDefaultAppearanceColor(std::string_view appearance) {
    constexpr std::pair<std::string_view, size_t> operators[] = {{"g", 1}, {"rg", 3}, {"k", 4}};
    std::vector<double> numbers;
    for (const std::string_view token : splitIntoTokens(appearance)) {
        if (const std::optional<double> number = parseNumber(token))
            numbers.push_back(*number);
        for (const auto& [name, operands] : operators) {
            if (token != name)
                continue;
            if (numbers.size() < operands)
                return {};
            // Only the last numbers belong to the operator. For /Helv 12 Tf 0 0 1 rg the list is
            // 12, 0, 0, 1, and the result is 0, 0, 1. The first colour operator decides.
            return {numbers.end() - ptrdiff_t(operands), numbers.end()};
        }
    }
    return {};
}

shared_ptr<IPDFObject> findFieldFont(const IPDFDictionary& form, const CEDLString& resourceName,
                                     const PDFResolver& resolve) {
    const auto resources = dynamicCast<IPDFDictionary>(resolve(form.get("DR")));
    const auto fonts = resources ? dynamicCast<IPDFDictionary>(resolve(resources->get("Font"))) : nullptr;
    // The font is returned unresolved, so a caller can keep the reference. findFieldFontName
    // resolves it itself.
    return fonts ? fonts->get(resourceName) : nullptr;
}

CEDLString findFieldFontName(const IPDFDictionary& form, const CEDLString& resourceName, const PDFResolver& resolve) {
    const auto font = dynamicCast<IPDFDictionary>(resolve(findFieldFont(form, resourceName, resolve)));
    const auto name = font ? dynamicCast<IPDFName>(resolve(font->get("BaseFont"))) : nullptr;
    return name ? name->getValue() : CEDLString();
}

bool isEmbeddedFont(const shared_ptr<IPDFObject>& font, const PDFResolver& resolve) {
    auto entries = dynamicCast<IPDFDictionary>(resolve(font));
    // A composite font keeps its descriptor in its descendant, not in its own dictionary.
    if (const auto parts = entries ? dynamicCast<IPDFArray>(resolve(entries->get("DescendantFonts"))) : nullptr)
        entries = parts->getLength() ? dynamicCast<IPDFDictionary>(resolve(parts->get(0))) : nullptr;
    const auto descriptor = entries ? dynamicCast<IPDFDictionary>(resolve(entries->get("FontDescriptor"))) : nullptr;
    return descriptor && (descriptor->get("FontFile") || descriptor->get("FontFile2") || descriptor->get("FontFile3"));
}

CFieldLine layOutSingleLine(const CEDLU32String& text, const GlyphAdvances& getAdvance) {
    CFieldLine line;
    char32_t previous = 0;
    for (const char32_t character : text) {
        const char32_t shown = isLineEnd(character) ? U' ' : character; // It still parts two words.
        // A carriage return has already given the space, so the line feed after it adds none: a,
        // CR, LF, b becomes a b.
        if (character != '\n' || previous != '\r')
            appendCharacter(line, shown, getAdvance(shown));
        previous = character;
    }
    return line;
}

std::vector<CFieldLine> layOutLines(const CEDLU32String& text, const GlyphAdvances& getAdvance, float lineWidth) {
    CEDLVector<int32_t> breaks;
    if (!findLineBreakOpportunities(text, breaks))
        throwError(errGeneral, "Internal Error: Could not determine break positions while generating text appearance");
    // There is one entry more than there are characters, because a break may also lie at the very
    // end. A position beyond that makes at() throw.
    std::vector<bool> beginsWord(text.size() + 1);
    for (const int32_t position : breaks)
        beginsWord.at(size_t(position)) = true;

    std::vector<CFieldLine> lines;
    CFieldLine line;
    const auto endLine = [&] { lines.push_back(std::exchange(line, {})); };
    for (size_t start = 0, end; start < text.size(); start = end) {
        end = start + 1;
        if (isLineEnd(text[start])) {
            // CR and LF together end one line, not two. Two line ends in a row give an empty line,
            // which keeps its place in the result.
            if (text.compare(start, 2, U"\r\n") == 0)
                ++end;
            endLine();
            continue;
        }
        while (end < text.size() && !beginsWord[end] && !isLineEnd(text[end]))
            ++end;
        const CFieldLine word = layOutSingleLine(text.substr(start, end - start), getAdvance);
        // Trailing space may hang over the edge. With a width of 10, a line of 4 and a word of 7
        // that ends in a space of 1, the sum is 10 and the word stays.
        if (!line.text.empty() && line.width + word.width - word.trailingSpace > lineWidth)
            endLine();
        for (const char32_t character : word.text) {
            const float advance = getAdvance(character);
            // A word wider than a whole line is split between characters. An empty line takes at
            // least one character, even one that is too wide, so no blank lines arise.
            if (!line.text.empty() && !isWhiteSpace(character) && line.width + advance > lineWidth)
                endLine();
            appendCharacter(line, character, advance);
        }
    }
    // A line end at the end of the text has already closed its line and adds no blank one after
    // it.
    if (!line.text.empty())
        endLine();
    return lines;
}

} // namespace DrunVexa
