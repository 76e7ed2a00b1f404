// The resident scalable fonts, and the names that they are known by.
#include "drunvexa/pclfonts/builtinfonts.h"

namespace DrunVexa {

namespace {

// The rows with symbol set 0 share this value, and the four rows with a symbol set of their own
// spell out theirs: ~1 sets every bit but the lowest, and ~0 sets all 64. The rows below are
// filled in by position, so they must follow the order of the fields in CBuiltInFontRow; style and
// typeface have the same type, and swapping them would still compile. The rows ascend by typeface,
// and their order counts in selection: a new row that is put before an equal one takes its place.
constexpr uint64_t textComplement = 0xFFFFFFFF0023FFFE;

// clang-format off
constexpr CBuiltInFontRow fontRows[] = {
    {"Courier", "NimbusMono-Regular", "NimbusMonoPS-Regular", false, 0.602482, 0, 4099, 0, 0, textComplement},
    {"Courier Bold", "NimbusMono-Bold", "NimbusMonoPS-Bold", false, 0.602482, 0, 4099, 3, 0, textComplement},
    {"Courier Italic", "NimbusMono-Italic", "NimbusMonoPS-Italic", false, 0.602482, 1, 4099, 0, 0, textComplement},
    {"Courier Bold Italic", "NimbusMono-BoldItalic", "NimbusMonoPS-BoldItalic", false, 0.602482, 1, 4099, 3, 0, textComplement},
    {"CG Times", "NimbusRomanNo4-Regular", "PrintRoman-Regular", true, 0.296288, 0, 4101, 0, 0, textComplement},
    {"CG Times Bold", "NimbusRomanNo4-Bold", "PrintRoman-Bold", true, 0.296288, 0, 4101, 3, 0, textComplement},
    {"CG Times Italic", "NimbusRomanNo4-Italic", "PrintRoman-Italic", true, 0.296288, 1, 4101, 0, 0, textComplement},
    {"CG Times Bold Italic", "NimbusRomanNo4-BoldItalic", "PrintRoman-BoldItalic", true, 0.296288, 1, 4101, 3, 0, textComplement},
    {"Letter Gothic", "LetterGothic-Regular", "PrintTypewriter-Regular", false, 0.50205, 0, 4102, 0, 0, textComplement},
    {"Letter Gothic Bold", "LetterGothic-Bold", "PrintTypewriter-Bold", false, 0.50205, 0, 4102, 3, 0, textComplement},
    {"Letter Gothic Italic", "LetterGothic-Italic", "PrintTypewriter-Italic", false, 0.50205, 1, 4102, 0, 0, textComplement},
    {"CG Omega", "URWClassico-Regular", "PrintFlare-Regular", true, 0.277727, 0, 4113, 0, 0, textComplement},
    {"CG Omega Bold", "URWClassico-Bold", "PrintFlare-Bold", true, 0.277727, 0, 4113, 3, 0, textComplement},
    {"CG Omega Italic", "URWClassico-Italic", "PrintFlare-Italic", true, 0.277727, 1, 4113, 0, 0, textComplement},
    {"CG Omega Bold Italic", "URWClassico-BoldItalic", "PrintFlare-BoldItalic", true, 0.277727, 1, 4113, 3, 0, textComplement},
    {"Coronet", "URWCorsica-Regular", "PrintScript-Regular", true, 0.203712, 1, 4116, 0, 0, textComplement},
    {"Clarendon Condensed", "URWClarendonCondensed-Bold", "PrintSlab-Bold", true, 0.222273, 4, 4140, 3, 0, textComplement},
    {"Univers Medium", "URWClassicSans-Regular", "PrintGrotesque-Regular", true, 0.333295, 0, 4148, 0, 0, textComplement},
    {"Univers Bold", "URWClassicSans-Bold", "PrintGrotesque-Bold", true, 0.333295, 0, 4148, 3, 0, textComplement},
    {"Univers Medium Italic", "URWClassicSans-RegularIt", "PrintGrotesque-Italic", true, 0.333295, 1, 4148, 0, 0, textComplement},
    {"Univers Bold Italic", "URWClassicSans-BoldItalic", "PrintGrotesque-BoldItalic", true, 0.333295, 1, 4148, 3, 0, textComplement},
    {"Univers Medium Condensed", "URWClassicSansCond-Regular", "PrintGrotesqueNarrow-Regular", true, 0.222273, 4, 4148, 0, 0, textComplement},
    {"Univers Bold Condensed", "URWClassicSansCond-Bold", "PrintGrotesqueNarrow-Bold", true, 0.222273, 4, 4148, 3, 0, textComplement},
    {"Univers Medium Condensed Italic", "URWClassicSansCond-Italic", "PrintGrotesqueNarrow-Italic", true, 0.222273, 5, 4148, 0, 0, textComplement},
    {"Univers Bold Condensed Italic", "URWClassicSansCond-BdItalic", "PrintGrotesqueNarrow-BoldItalic", true, 0.222273, 5, 4148, 3, 0, textComplement},
    {"Antique Olive", "AntiqueOlive-Regular", "PrintHumanist-Regular", true, 0.296288, 0, 4168, 0, 0, textComplement},
    {"Antique Olive Bold", "AntiqueOlive-Bold", "PrintHumanist-Bold", true, 0.333295, 0, 4168, 3, 0, textComplement},
    {"Antique Olive Italic", "AntiqueOlive-Italic", "PrintHumanist-Italic", true, 0.296288, 1, 4168, 0, 0, textComplement},
    {"Garamond Antiqua", "Garamond-Antiqua", "PrintOldStyle-Regular", true, 0.25928, 0, 4197, 0, 0, textComplement},
    {"Garamond Halbfett", "Garamond-Halbfett", "PrintOldStyle-Bold", true, 0.277727, 0, 4197, 3, 0, textComplement},
    {"Garamond Kursiv", "Garamond-Kursiv", "PrintOldStyle-Italic", true, 0.24072, 1, 4197, 0, 0, textComplement},
    {"Garamond Halbfett Kursiv", "Garamond-KursivHalbfett", "PrintOldStyle-BoldItalic", true, 0.25928, 1, 4197, 3, 0, textComplement},
    {"Marigold", "Mauritius-Regular", "PrintCalligraphy-Regular", true, 0.222273, 0, 4297, 0, 0, textComplement},
    {"Albertus Medium", "Algiers-Medium", "PrintGlyphic-Regular", true, 0.314849, 0, 4362, 1, 0, textComplement},
    {"Albertus Extra Bold", "Algiers-ExtraBold", "PrintGlyphic-Bold", true, 0.370417, 0, 4362, 4, 0, textComplement},
    {"Arial", "NimbusSansNo2-Regular", "OfficeSans-Regular", true, 0.277832, 0, 16602, 0, 0, textComplement},
    {"Arial Bold", "NimbusSansNo2-Bold", "OfficeSans-Bold", true, 0.277832, 0, 16602, 3, 0, textComplement},
    {"Arial Italic", "NimbusSansNo2-Italic", "OfficeSans-Italic", true, 0.277832, 1, 16602, 0, 0, textComplement},
    {"Arial Bold Italic", "NimbusSansNo2-BoldItalic", "OfficeSans-BoldItalic", true, 0.277832, 1, 16602, 3, 0, textComplement},
    {"Symbol", "Symbols", "StandardSymbolsPS", true, 0.25, 0, 16686, 0, 621, ~uint64_t{1}},
    {"Times New Roman", "NimbusRomanNo9-Regular", "OfficeSerif-Regular", true, 0.25, 0, 16901, 0, 0, textComplement},
    {"Times New Roman Bold", "NimbusRomanNo9-Bold", "OfficeSerif-Bold", true, 0.25, 0, 16901, 3, 0, textComplement},
    {"Times New Roman Italic", "NimbusRomanNo9-Italic", "OfficeSerif-Italic", true, 0.25, 1, 16901, 0, 0, textComplement},
    {"Times New Roman Bold Italic", "NimbusRomanNo9-BoldItalic", "OfficeSerif-BoldItalic", true, 0.25, 1, 16901, 3, 0, textComplement},
    {"NimbusMonoPS-Regular", "NimbusMonoPS-Regular", "NimbusMonoPS-Regular", false, 0.6, 0, 24579, 0, 0, textComplement},
    {"NimbusMonoPS-Bold", "NimbusMonoPS-Bold", "NimbusMonoPS-Bold", false, 0.6, 0, 24579, 3, 0, textComplement},
    {"NimbusMonoPS-Italic", "NimbusMonoPS-Italic", "NimbusMonoPS-Italic", false, 0.6, 1, 24579, 0, 0, textComplement},
    {"NimbusMonoPS-BoldItalic", "NimbusMonoPS-BoldItalic", "NimbusMonoPS-BoldItalic", false, 0.6, 1, 24579, 3, 0, textComplement},
    {"Helvetica", "NimbusSans-Regular", "NimbusSans-Regular", true, 0.278, 0, 24580, 0, 0, textComplement},
    {"Helvetica Bold", "NimbusSans-Bold", "NimbusSans-Bold", true, 0.278, 0, 24580, 3, 0, textComplement},
    {"Helvetica Oblique", "NimbusSans-Oblique", "NimbusSans-Italic", true, 0.278, 1, 24580, 0, 0, textComplement},
    {"Helvetica Bold Oblique", "NimbusSans-BoldOblique", "NimbusSans-BoldItalic", true, 0.278, 1, 24580, 3, 0, textComplement},
    {"Helvetica Narrow", "NimbusSansNarrow-Regular", "NimbusSansNarrow-Regular", true, 0.228, 4, 24580, 0, 0, textComplement},
    {"Helvetica Narrow Bold", "NimbusSansNarrow-Bold", "NimbusSansNarrow-Bold", true, 0.228, 4, 24580, 3, 0, textComplement},
    {"Helvetica Narrow Oblique", "NimbusSansNarrow-Oblique", "NimbusSansNarrow-Oblique", true, 0.228, 5, 24580, 0, 0, textComplement},
    {"Helvetica Narrow Bold Oblique", "NimbusSansNarrow-BdOblique", "NimbusSansNarrow-BoldOblique", true, 0.228, 5, 24580, 3, 0, textComplement},
    {"Palatino", "URWPalladio-Roman", "P052-Roman", true, 0.25, 0, 24591, 0, 0, textComplement},
    {"Palatino Bold", "URWPalladio-Bold", "P052-Bold", true, 0.25, 0, 24591, 3, 0, textComplement},
    {"Palatino Italic", "URWPalladio-Italic", "P052-Italic", true, 0.25, 1, 24591, 0, 0, textComplement},
    {"Palatino Bold Italic", "URWPalladio-BoldItalic", "P052-BoldItalic", true, 0.25, 1, 24591, 3, 0, textComplement},
    {"ITC Avant Garde Gothic Book", "URWGothic-Book", "URWGothic-Book", true, 0.277, 0, 24607, 0, 0, textComplement},
    {"ITC Avant Garde Gothic Demi", "URWGothic-Demi", "URWGothic-Demi", true, 0.28, 0, 24607, 2, 0, textComplement},
    {"ITC Avant Garde Gothic Book Oblique", "URWGothic-BookOblique", "URWGothic-BookOblique", true, 0.277, 1, 24607, 0, 0, textComplement},
    {"ITC Avant Garde Gothic Demi Oblique", "URWGothic-DemiOblique", "URWGothic-DemiOblique", true, 0.28, 1, 24607, 2, 0, textComplement},
    {"ITC Bookman Demi", "URWBookman-Demi", "URWBookman-Demi", true, 0.34, 0, 24623, 2, 0, textComplement},
    {"ITC Bookman Light", "URWBookman-Light", "URWBookman-Light", true, 0.32, 0, 24623, -3, 0, textComplement},
    {"ITC Bookman Demi Italic", "URWBookman-DemiItalic", "URWBookman-DemiItalic", true, 0.34, 1, 24623, 2, 0, textComplement},
    {"ITC Bookman Light Italic", "URWBookman-LightItalic", "URWBookman-LightItalic", true, 0.3, 1, 24623, -3, 0, textComplement},
    {"New Century Schoolbook Roman", "URWCentury-Roman", "C059-Roman", true, 0.278, 0, 24703, 0, 0, textComplement},
    {"New Century Schoolbook Bold", "URWCentury-Bold", "C059-Bold", true, 0.287, 0, 24703, 3, 0, textComplement},
    {"New Century Schoolbook Italic", "URWCentury-Italic", "C059-Italic", true, 0.278, 1, 24703, 0, 0, textComplement},
    {"New Century Schoolbook Bold Italic", "URWCentury-BdIta", "C059-BdIta", true, 0.287, 1, 24703, 3, 0, textComplement},
    {"Times Roman", "NimbusRoman-Regular", "NimbusRoman-Regular", true, 0.25, 0, 25093, 0, 0, textComplement},
    {"Times Bold", "NimbusRoman-Bold", "NimbusRoman-Bold", true, 0.25, 0, 25093, 3, 0, textComplement},
    {"Times Italic", "NimbusRoman-Italic", "NimbusRoman-Italic", true, 0.25, 1, 25093, 0, 0, textComplement},
    {"Times Bold Italic", "NimbusRoman-BoldItalic", "NimbusRoman-BoldItalic", true, 0.25, 1, 25093, 3, 0, textComplement},
    {"Wingdings", "URWDings", "PrintSigns-Regular", true, 1, 0, 31402, 0, 18540, ~uint64_t{0}},
    {"ITC Zapf Chancery Medium Italic", "URWChancery-MediumItalic", "Z003-MediumItalic", true, 0.22, 1, 45099, 0, 0, textComplement},
    {"ITC Zapf Dingbats", "Dingbats", "D050000L", true, 0.278, 0, 45101, 0, 460, ~uint64_t{1}},
    {"StandardSymbolsPS", "StandardSymbolsPS", "StandardSymbolsPS", true, 0.25, 0, 45358, 0, 621, ~uint64_t{1}},
};

// Names of 16 characters are those of PCL XL.
constexpr struct {
    // Each pair leads from another name to the first name of a row. In the names of 16 characters
    // the spaces are part of the name: "Arial" is followed by 11 of them, and "Arial         Bd"
    // has 9 between the family and the style. Cutting or adding a space makes the name unknown.
    // Several aliases may share a row, as "Univers     CdBd" and "Univers     CdBt" do. A target
    // must be spelled exactly like the name in its row, because a misspelt one compiles and then
    // finds nothing.
    std::string_view alias, name;
} fontAliases[] = {
    {"Albertus      Md", "Albertus Medium"},
    {"Albertus      Xb", "Albertus Extra Bold"},
    {"AntiqOlive      ", "Antique Olive"},
    {"AntiqOlive    Bd", "Antique Olive Bold"},
    {"AntiqOlive    It", "Antique Olive Italic"},
    {"Arial           ", "Arial"},
    {"Arial         Bd", "Arial Bold"},
    {"Arial         It", "Arial Italic"},
    {"Arial       BdIt", "Arial Bold Italic"},
    {"CG Omega        ", "CG Omega"},
    {"CG Omega      Bd", "CG Omega Bold"},
    {"CG Omega      It", "CG Omega Italic"},
    {"CG Omega    BdIt", "CG Omega Bold Italic"},
    {"CG Times        ", "CG Times"},
    {"CG Times      Bd", "CG Times Bold"},
    {"CG Times      It", "CG Times Italic"},
    {"CG Times    BdIt", "CG Times Bold Italic"},
    {"Clarendon   CdBd", "Clarendon Condensed"},
    {"Coronet         ", "Coronet"},
    {"Courier         ", "Courier"},
    {"Courier       Bd", "Courier Bold"},
    {"Courier       It", "Courier Italic"},
    {"Courier     BdIt", "Courier Bold Italic"},
    {"Courier Bold Oblique", "NimbusMonoPS-BoldItalic"},
    {"Courier Oblique", "NimbusMonoPS-Italic"},
    {"Garamond     Hlb", "Garamond Halbfett"},
    {"Garamond    Krsv", "Garamond Kursiv"},
    {"Garamond KrsvHlb", "Garamond Halbfett Kursiv"},
    {"LetterGothic    ", "Letter Gothic"},
    {"LetterGothic  Bd", "Letter Gothic Bold"},
    {"LetterGothic  It", "Letter Gothic Italic"},
    {"Marigold        ", "Marigold"},
    {"Symbol          ", "Symbol"},
    {"TimeNewRmn      ", "Times New Roman"},
    {"TimeNewRmn    Bd", "Times New Roman Bold"},
    {"TimeNewRmn    It", "Times New Roman Italic"},
    {"TimeNewRmn  BdIt", "Times New Roman Bold Italic"},
    {"TimesNewRmn     ", "Times New Roman"},
    {"TimesNewRmn   Bd", "Times New Roman Bold"},
    {"TimesNewRmn   It", "Times New Roman Italic"},
    {"TimesNewRmn BdIt", "Times New Roman Bold Italic"},
    {"Univers       Bd", "Univers Bold"},
    {"Univers       Md", "Univers Medium"},
    {"Univers     BdIt", "Univers Bold Italic"},
    {"Univers     CdBd", "Univers Bold Condensed"},
    {"Univers     CdBt", "Univers Bold Condensed"},
    {"Univers     CdMd", "Univers Medium Condensed"},
    {"Univers     MdIt", "Univers Medium Italic"},
    {"Univers   CdBdIt", "Univers Bold Condensed Italic"},
    {"Univers   CdMdIt", "Univers Medium Condensed Italic"},
    {"Wingdings       ", "Wingdings"},
};
// clang-format on

} // namespace

// The span views the constant table and copies nothing. The rows last as long as the process, so a
// caller may keep a pointer or a reference to one, as CBuiltInFace does with its row. The length
// comes from the array itself, and a new row therefore needs no count to be changed. Whoever walks
// the span must keep its order if the first of several equal rows is to win.
std::span<const CBuiltInFontRow> getBuiltInFontTable() { return fontRows; }

// The search goes through the aliases first and then through the rows. For "TimesNewRmn   Bd" the
// alias gives "Times New Roman Bold", the function calls itself with that name, no alias matches
// this time, and the row of that name is returned, whose file is OfficeSerif-Bold. The result
// points into the constant table, so it stays valid and must not be freed. Nothing is stored
// between calls, which lets several threads search at once.
const CBuiltInFontRow* findBuiltInFontRow(std::string_view name) {
    // The comparison takes in the length and the case of the name. "Arial" with its 5 characters
    // therefore doesn't match the alias of 16, and it is found among the rows instead. As the
    // aliases are tried first, an alias that is spelled like the name of a row would hide that
    // row. None of the present ones does so.
    for (const auto& entry : fontAliases) {
        // The call goes one level deep, because no target in the list is itself an alias. A new
        // pair must keep to this: a target that led back to its own alias would make the function
        // call itself without end. The result of the inner call is final, and if the target had no
        // row, null would be returned without trying the given name among the rows.
        if (entry.alias == name)
            return findBuiltInFontRow(entry.name);
    }
    // Both names of a row are tried before the next row, and the first match ends the search. If
    // two rows had a name in common, the later one could not be reached by it. New rows therefore
    // need names that no other row has in either column.
    for (const CBuiltInFontRow& row : fontRows) {
        // The file isn't compared, because several rows can share one. Courier and
        // NimbusMonoPS-Regular both read NimbusMonoPS-Regular, yet they differ in width and
        // typeface. Were the file compared too, that name would stop at Courier, which comes
        // earlier, and return typeface 4099 instead of 24579. In the same way StandardSymbolsPS
        // would end at Symbol. A name that occurs only as a file, such as PrintRoman-Regular,
        // finds nothing.
        if (row.name == name || row.faceName == name)
            return &row;
    }
    // An empty name ends here, and so does one that differs in case or spacing, such as "arial".
    // There is no nearest match or default font, so the caller has to test for null.
    // findBuiltInPclFontByName does this and throws errFontNotFound.
    return nullptr;
}

} // namespace DrunVexa
