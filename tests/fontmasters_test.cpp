// Multiple-master fonts, and other charstrings that call for help.
#include "psfonts.h"

namespace {

// Charstrings are written with `code`: a string of the numbers and, as strings, the operators of an array.
const std::string tools = fontTools + R"(
    /code { % array code string
        /bytes 0 string def
        {
            dup type /integertype eq {
                dup 107 le { 139 add 1 string dup 0 4 -1 roll put } {
                    108 sub 2 string dup 0 3 index 256 idiv 247 add put dup 1 4 -1 roll 256 mod put
                } ifelse
            } if
            bytes exch .join /bytes exch def
        } forall bytes
    } def
    /type1 { % entries [ charstring ] type1 font
        code /glyph exch def
        << /FontType 1 /FontName /Own /PaintType 0 /FontMatrix matrix /FontBBox [ 0 0 1 1 ] /Encoding StandardEncoding
           /Private << /lenIV -1 >> /CharStrings << /.notdef glyph >> >> copy /Own exch definefont
    } def
    /call <0c10> def /result <0c11> def /hsbw <0d0e> def
)";

// The glyph is 100 units wide in the first master and 200 in the second.
const std::string type1Masters = tools + R"(
    /f << /WeightVector [ 1 0 ] /FontInfo << /BlendAxisTypes [ /Width ] /BlendDesignMap [ [ [ 300 0 ] [ 700 1 ] ] ] >>
          /Blend << /FontBBox { { 0 0 } { 0 0 } { 100 200 } { 9 9 } } /Private << /ForceBold [ false true ] >> >> >>
    [ 0 100 100 2 14 call result hsbw ] type1 def
    /setweights { 1183615869 internaldict /setweightvector get exec } def
)";

// With weights 0.25 and 0.75 the glyph's width is 100 + 100 * 0.75 = 175, as is the third number
// of /FontBBox, and the design map gives 300 + 0.75 * 400 = 600 for the name. The last width of
// the first job shows that `f` keeps its own weights. `$fbf` reuses a name it has already defined,
// so the second /Wide still gives 400 for [ 1 0 ]. Weights must match the masters in number and
// add up to 1: even 1.002 is a rangecheck.
TEST(MultipleMasters, type1Instances) {
    check({{"f [ 0.25 0.75 ] makeblendedfont dup /FontBBox get 2 get tell dup /Private get /ForceBold get = 1 use "
            "(a) width currentfont /SubstFontName get = f setfont (a) width",
            "175 true 175 Own_600_wd 100"},
           {"/Own copyof dup /WeightVector [ 0.25 0.75 ] put 1 use (a) width currentfont /FontBBox get 2 get tell "
            "currentfont /Private get /ForceBold get = f /Private get /ForceBold known =",
            "175 175 true false"},
           {"f setfont (a) width f [ 0.5 0.5 ] setweights (a) width", "100 150"},
           {"/Own_0_1 f [ 0 1 ] makeblendedfont definefont pop f 2 scalefont [ 0 1 ] setweights (a) width "
            "f setfont (a) width",
            "400 100"},
           {"f 2 scalefont setfont /Wide [ 0 1 ] $fbf (a) width /Wide [ 1 0 ] $fbf (a) width", "400 400"},
           {"{ f [ 1 ] makeblendedfont } fails { f [ 0.5 0.502 ] makeblendedfont } fails "
            "{ f [ /a 1 ] makeblendedfont } fails",
            "rangecheck rangecheck typecheck"},
           {"/Courier findfont dup [ 1 0 ] makeblendedfont eq =",
            "%%[ Warning: makeblendedfont called for non-MultipleMaster font ]%% true"}},
          type1Masters);
}

// A CFF font set of two masters on an axis from 0 to 100, designed at 25. Its glyph is 0 units wide in the first master
// and 100 in the second. Subroutine 0 makes all of the weight the second master's.
std::string cffMasters(const char* convertBy) {
    // Lengths and offsets are fixed numbers here. The glyphs start at byte 61 (1c003d) and the
    // private dictionary at 73 (1c0049), behind a top dictionary of 31 bytes. So `convertBy` must
    // come to exactly three bytes, as <0c2a 8b> and 0 <0c1c> do, because `code` turns the 0 into
    // one byte.
    return tools + R"(
        [ <01000401 0001010102> (M)
          <0001010120> 2 25 <0c18> 0 0 100 1 <0c19> <1c0187 0c1a> <1c003d 11> 2 <1c0049 12> )" +
           convertBy + R"( <0c2a 0c2a>
          <0001010107> (Weight) <0000 0000>
          <0001010108> 0 100 1 <10 0e 0e 0e>
          2 <13>
          <000101010d> 1 1 <0c14> 0 0 0 2 <0c08 0e 0e>
        ] code definefontset /M get /f exch def
    )";
}

// The design at 25 gives weights of 0.75 and 0.25, hence the width of 25; 60 becomes 0.4 and 0.6.
// The font's procedures need its dictionary on the dictionary stack: without `begin`, the last job
// ends in undefined.
TEST(MultipleMasters, cffInstances) {
    check({{"f 1000 scalefont setfont (a) width f /FontInfo get /BlendDesignMap get 0 get 1 get 0 get tell", "25 100"},
           {"f dup begin 60 NormalizeDesignVector ConvertDesignVector end 2 array astore makeblendedfont 1000 use (a) "
            "width",
            "60"},
           {"/M copyof dup /WeightVector [ 0.3 0.7 ] put 1000 use (a) width", "70"},
           {"/ndv f /NormalizeDesignVector get def { 1 ndv } fails", "undefined"}},
          cffMasters("<0c2a 8b>"));
    // Here subroutine 0 does the conversion, so even 0.1 gives the weights 0 and 1. They are
    // printed from the top of the stack, the second one first.
    check({{"f 1000 scalefont setfont (a) width f begin 0.1 ConvertDesignVector end tell tell", "100 1 0"}},
          cffMasters("0 <0c1c>"));
}

// With all the weight on master 2, the side bearing is 7 + 3 = 10 and the line is 10 + 50 = 60
// long, so the box ends at 70. The second job gives three weights for two widths. They stand
// before `entries`, which has /Weights again, as the first of two equal keys must win.
TEST(MultipleMasters, imitationsFitEachGlyphToItsWidth) {
    const std::string entries = "/$Emu [ 0 0 0 0 0 0 0 0 ] /Widths [ 0 300 ] /Weights [ 0 0 ] /$Case 4 /$Figs 2 ";
    // Master 0 is 200 wide, so 300 is all of master 2; the line is 10 long in master 0 and 50 longer in master 2.
    check({{"<< " + entries +
                ">> [ 1 0 7 0 3 0 200 7 20 call result result <0d> 0 <16> 10 0 50 0 4 14 call result <06> "
                "1 2 3 3 18 call result <07 090e> ] type1 setfont (a) dup width box",
            "300 10 0 70 1"},
           {"{ << /Weights [ 0 0 0 ] " + entries + ">> [ 0 1 hsbw ] type1 } fails", "invalidfont"}},
          tools);
}

// Arguments reach a procedure in reverse order, the first on top. So 9 2 needs `exch` to give 7,
// while 2 9 in the second job doesn't; times 10, each glyph is 70 wide. The name is printed once
// for two glyphs, since the width is remembered. The four empty procedures make the next one
// number 4. In the CID-keyed font, the procedures come from the /Private of the glyph's entry in
// /FDArray.
TEST(OtherSubrs, aFontsOwnProceduresRunOncePerGlyph) {
    check({{"<< >> [ 0 9 2 2 5 call result 1 4 call result hsbw ] type1 dup length dict copy "
            "dup /Private << /lenIV -1 /OtherSubrs [ 4 { {} } repeat { 10 mul } { FontName = exch sub } ] >> put "
            "1 use (aa) width",
            "Own 140"},
           {"<< /FontType 2 /Private << /OtherSubrs [ { sub 10 mul } ] >> "
            "/CharStrings << /.notdef <0e> /a [ 2 9 2 0 call result 0 <16 0e> ] code >> >> base copy 1 use (a) width",
            "70"},
           {"<< /CIDFontType 0 /CIDFontName /C /FontBBox [ 0 0 1 1 ] /CIDCount 2 /FDBytes 0 /GDBytes 1 /CIDMapOffset 0 "
            "/CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> "
            "/FDArray [ << /FontType 1 /FontMatrix matrix /Private << /lenIV -1 /OtherSubrs [ 4 { {} } repeat "
            "{ 10 mul } ] >> >> ] "
            "/GlyphDirectory << 0 [ 0 0 hsbw ] code 1 [ 0 7 1 4 call result hsbw ] code >> "
            ">> /C exch /CIDFont defineresource /F /Identity-H 3 -1 roll 1 array astore composefont setfont "
            "<00010001> width",
            "140"}},
          tools);
}

} // namespace
