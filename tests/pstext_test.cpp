// Font dictionaries, and the operators that show text.
#include "psfonts.h"

namespace {

TEST(FontDictionaries, standardFontsDescribeThemselves) {
    // Each pair holds a program and the text that it has to print; fontTools supplies the helpers
    // that the programs use. In the first, `3 -1 roll` brings the lower edge of the box to the
    // top, so that `sub` yields its height, which has to exceed 1000 units. A name that no font
    // has gets Helvetica in its place, and SubstFontName tells so, whereas Times-Roman names
    // itself.
    check({{"/Times-Roman findfont /FontBBox get aload pop 3 -1 roll sub 1000 gt = pop pop", "true"},
           {"/Times-Italic findfont /FontInfo get dup /UnderlinePosition get 0 lt = /ItalicAngle get 0 lt =",
            "true true"},
           {"/Courier findfont dup /Encoding get StandardEncoding eq = /FontInfo get /isFixedPitch get =", "true true"},
           {"[ /Times-Roman /Unheard ] { findfont /SubstFontName get = } forall", "Times-Roman Helvetica"},
           {"/Symbol findfont /Encoding get 97 get =", "alpha"},
           // a code without a glyph
           {"[ /Symbol /ZapfDingbats ] { 1000 selectfont (\\001) stringwidth pop tell } forall", "250 278"}},
          fontTools);
}

// A glyph within a square that runs counterclockwise would be a hole if it ran clockwise.
TEST(FontDictionaries, contoursOfStandardFontsRunCounterclockwise) {
    // The square goes right, up and left, so it counts as one turn around each point within. A
    // glyph that runs the same way makes that two, and 250 268 is inside by the nonzero rule; one
    // that runs the other way makes it zero, and `infill` gives false. The point therefore has to
    // lie in the ink of all three glyphs. The names and strings are taken from the stack in pairs,
    // ZapfDingbats first.
    check(
        {{"/Helvetica (-) /Symbol (-) /ZapfDingbats (n) 3 { exch 1000 selectfont newpath -500 -500 moveto "
          "2000 0 rlineto 0 2000 rlineto -2000 0 rlineto closepath 0 0 moveto true charpath 250 268 infill = } repeat",
          "true true true"}},
        fontTools);
}

TEST(FontDictionaries, entriesOfWrongTypesAreRefused) {
    // `fails` prints the name of the error, or "fine" if there was none. A FontBBox that isn't an
    // array is a typecheck, but one with three numbers instead of four is let through. The other
    // three entries give invalidfont.
    check({{"{ /FontBBox 5 times } fails { /FontBBox [ 1 2 3 ] times } fails { /PaintType /a times } fails "
            "{ /Encoding [ 1 ] times } fails { /CIDFontType 3 times } fails",
            "typecheck fine invalidfont invalidfont invalidfont"}},
          fontTools);
}

TEST(FontDictionaries, scaledFontsAreKeptUntilRestore) {
    // `eq` compares dictionaries by identity, so true means that `makefont` returned the very font
    // that `scalefont` had made. What a program writes into a FontMatrix must not show in the next
    // request: the second round prints 3 again after the first stored 9. ScaleMatrix gathers
    // successive scalings, 2 times 3 being 6, and OrigFont stays the unscaled font. A font made
    // after `save` is gone with `restore`, so the same request has to make a new one then instead
    // of returning the old.
    check({{"/Times-Roman findfont dup 10 scalefont exch [ 10 0 0 10 0 0 ] makefont eq =", "true"},
           {"2 { /Courier findfont 3 scalefont /FontMatrix get dup 3 get 1000 mul tell 3 9 put } repeat", "3 3"},
           {"/Times-Roman findfont dup 2 scalefont 3 scalefont dup /ScaleMatrix get 0 get tell /OrigFont get eq =",
            "6 true"},
           {"/X /Times-Roman copyof dup /FontName /Own put definefont /OrigFont get dup /FontName get = "
            "/FID get type =",
            "Own fontIDtype"},
           {"/L /Times-Roman copyof definefont /f exch def save f 9 scalefont pop restore f 9 scalefont length 9 gt =",
            "true"},
           {"<< /MaxFontCache 131072 >> setsystemparams 999 setcachelimit currentcacheparams = pop = pop "
            "currentuserparams /MaxFontItem get = /Courier 9 selectfont 0 0 moveto (a) show "
            "currentsystemparams /CurFontCache get 0 gt =",
            "999 131072 999 true"}},
          fontTools);
}

TEST(FontDictionaries, metricsMoveAndWidenGlyphs) {
    // Unchanged, the l is 278 wide with the box 19 0 257 683. A number in Metrics sets the width
    // alone; two numbers also set the side bearing, so 100 moves the box right by 81, to 100 and
    // 338. `tell` prints the top of the stack first, hence 4 before 500. CDevProc runs once for
    // each different glyph: "ala" prints a and l, and the doubled widths 888, 556 and 888 make
    // 2332. A StrokeWidth of 38 adds 19 on every side, which takes the left edge from 19 to 0 and
    // the foot to -19.
    check({{"/Times-Roman [ 1000 0 0 1000 5 7 ] selectfont (l) box", "24 7 262 690"},
           {"/Metrics << /l 400 >> times (l) dup width box", "400 19 0 257 683"},
           {"/Metrics << /l [ 100 500 ] >> times (l) dup width box", "500 100 0 338 683"},
           {"/Metrics << /l [ 100 9 500 4 ] >> times (l) dup stringwidth tell tell box", "4 500 100 9 338 692"},
           {"/CDevProc { = 10 -1 roll 2 mul 10 1 roll } times (ala) width", "a l 2332"},
           {"/Times-Roman copyof dup /WMode 1 put dup /Metrics2 << /l [ 0 -900 19 683 ] >> put 1000 use "
            "(l) dup stringwidth tell tell box",
            "-900 0 0 -683 238 0"},
           {"/Times-Roman copyof dup /PaintType 2 put dup /StrokeWidth 38 put 1000 use 1 setlinejoin "
            "0 0 moveto (l) true charpath pathbbox pop pop tell tell",
            "-19 0"},
           {"/Helvetica copyof dup /PaintType 2 put dup /StrokeWidth 38 put 1000 use 1 setlinejoin "
            "0 0 moveto (V) true charpath pathbbox tell tell tell tell",
            "748 672 -19 3"},
           // The lines are as much higher than wide as the letters.
           {"/Times-Roman copyof dup /PaintType 2 put dup /StrokeWidth 38 put /Test exch definefont "
            "[ 1000 0 0 3000 0 0 ] makefont setfont 0 0 moveto (l) true charpath pathbbox pop pop tell tell "
            "matrix currentmatrix 0 get matrix defaultmatrix 0 get eq =",
            "-57 0 true"}},
          fontTools);
}

TEST(FontDictionaries, charStringsHoldCharstringsOrProcedures) {
    // Expects the new entry for /a on the stack. The CharStrings are copied before the entry is
    // put in, as the dictionary of Times-Roman itself is shared with whoever finds that font next.
    const std::string with = "/with { /Times-Roman findfont /CharStrings get dup length dict copy dup /a 4 -1 roll put "
                             "/CharStrings exch times } def ";
    // In a Type 2 font with few subroutines the number is biased by 107: the byte 20 means -107,
    // which calls subroutine 0. That one pushes 500, and `endchar` takes it as the difference from
    // nominalWidthX, so the width is 510. In the last case a procedure stands in for a charstring.
    // It gets the code 97 and finds FontName because the font is on the dictionary stack; the
    // count of 3 shows that the font is taken off again. Its width of 7 and the 278 of the l add
    // up to 285.
    check({{"<< /FontType 2 /Private << /nominalWidthX 10 /Subrs [ <f8880b> ] >> "
            "/CharStrings << /.notdef <0e> /a <200a0e> >> >> base copy 1 use (a) width",
            "510"},
           {with + "<9f04 f8248cfc2406 0e> with (l) width (a) box", "278 0 20 400 21"},
           {with + "{ = FontName = 7 0 setcharwidth } with (al) width countdictstack =", "97 Times-Roman 285 3"}},
          fontTools);
}

TEST(FontDictionaries, accentedLettersArePutTogether) {
    // `seac` places the accent by its side bearing, which is why its first operand repeats the 20
    // of the acute. The accent thus starts at 750 and ends at 1000 in both directions, which gives
    // the box 0 0 1000 1000.
    const std::string type1 = R"(<< /FontType 1 /Private << /lenIV -1 >> /CharStrings << /.notdef <0e>
        /A <8bf8ec0d f88806 f88807 fc8806 09 0e> % 0 600 hsbw 500 hlineto 500 vlineto -500 hlineto closepath endchar
        /acute <9ff7c00d f78e06 f78e07 fb8e06 09 0e> % 20 300 hsbw 250 hlineto 250 vlineto -250 hlineto closepath endchar
        /B <8bf9500d 9ff982f982ccf7560c06> % 0 700 hsbw 20 750 750 65 194 seac
        /C <8bf9500d 9ff982f982ccf7550c06> % the same with 193, which the font lacks
    >>)";
    // Here `endchar` with four more operands does the work of `seac`, but it moves the accent's
    // origin, not its side bearing. The acute starts at 20, so 730 is needed to bring it to the
    // same 750 as above. The first number of each charstring is the width, as there is no
    // nominalWidthX to add.
    const std::string type2 = R"(<< /FontType 2 /Private << >> /CharStrings << /.notdef <0e>
        /A <f8ec8b16 f888f888fc8806 0e> % 600 0 hmoveto 500 500 -500 hlineto endchar
        /acute <f7c09f16 f78ef78efb8e06 0e> % 300 20 hmoveto 250 250 -250 hlineto endchar
        /B <f950f96ef982ccf7560e> % 700 730 750 65 194 endchar
        /C <f950f96ef982ccf7550e>
    >>)";
    // Both formats have to give the same result. B has the width 700 of its own charstring, not
    // the 600 of A. For C, whose accent is missing, the base letter is still drawn and the box
    // ends at 500. At 4 pixels an em, A covers 2 x 2 pixels and the acute the single one at column
    // 3 of the top row.
    for (const std::string& font : {type1, type2})
        check(
            {{"base dup " + font +
                  " /FontMatrix [ .001 0 0 .001 0 0 ] >> exch copy pop 1000 use (B) dup width box (C) dup width box "
                  "/Test 4 selectfont 0 0 moveto (B) show picture",
              "700 0 0 1000 1000 700 0 0 500 500 ...#............ ................ ##.............. ##.............."}},
            fontTools);
}

// The glyph is a bar of 400 x 1 units, which is a hundredth of a pixel high.
TEST(FontDictionaries, cjkBadHintsKeepsTheThinnestStrokes) {
    // The argument is the LanguageGroup, the one thing in which the fonts differ. At a scale of
    // 0.01 the 400 units are 4 pixels, so the bar shows as four marks in the lowest row or not at
    // all.
    const auto barOf = [](const std::string& group) {
        return "<< /FontType 2 /Private << /LanguageGroup " + group +
               " >> /CharStrings << /.notdef <9f04 f8248cfc2406 0e> >> >> base copy 0.01 use 0 0 moveto (a) show "
               "picture";
    };
    // Other groups than 0 and 1 are those of ideographs where the hints are bad.
    const std::string bar = barOf("1"), another = barOf("2");
    // A picture is printed as four rows of 16 pixels from the top down. These are the upper three,
    // which stay blank throughout.
    const std::string rows = "................ ................ ................ ";
    // The last two programs show the same glyph before and after the parameter changes. The second
    // picture must differ from the first, so a bitmap that was cached under the old setting must
    // not be used again.
    check({{bar, rows + "................"},
           {"<< /CJKBadHints true >> setuserparams " + bar, rows + "####............"},
           {bar + " << /CJKBadHints true >> setuserparams 0 0 moveto (a) show picture",
            rows + "................ " + rows + "####............"},
           {another + " << /CJKBadHints true >> setuserparams 0 0 moveto (a) show picture",
            rows + "................ " + rows + "####............"}},
          fontTools);
}

// The glyph is a box of 8 x 20 units.
TEST(FontDictionaries, linesOfStrokedFontsAreRoundedToPixels) {
    // The box is placed at 3 -8 and reaches from 8 below the page to 12 above its foot. With four
    // rows visible, its two upright sides are all that shows, and the rows are alike.
    const auto row = [](const std::string& row) { return row + ' ' + row + ' ' + row + ' ' + row; };
    // The sides are centred on x = 3 and x = 11. The widths 1.6 and 2.4 both round to two pixels,
    // and 3 gives three. Without the adjustment a line of 2.4 would reach from 1.8 to 4.2 and
    // touch four columns.
    const std::pair<std::string, std::string> cases[] = {
        {"1.6", row("..##......##....")},
        {"2.4", row("..##......##....")},
        {"3", row("..###.....###...")},
    };
    for (const auto& [width, picture] : cases)
        check({{"true setstrokeadjust << /FontType 1 /Private << /lenIV -1 >> "
                "/CharStrings << /.notdef <8b8b0d 8b04 9306 9f07 8306 09 0e> >> >> base copy dup /PaintType 2 put dup "
                "/StrokeWidth " +
                    width + " put 1 use 3 -8 moveto (a) show picture",
                picture}},
              fontTools);
}

TEST(FontDictionaries, userParametersChangeHints) {
    // A ladder of four unevenly spaced rungs, and a box of which one half is a step of 20 units higher.
    const std::string
        ladder = "8bfa7c0d8bbd01f798bd01f86abd01f950bd01ef16f95006f98207fd500609effd50158b04f76607f88806fb660709fc"
                 "8816f79804f73407f88806fb340709fc8816f76604f74807f88806fb480709fc88160e",
        box = "8bfa7c0d8bbd01f8749f01ef16f95006f87407fbf2069f07fbf206090e";
    // Returns the bytes of a rendered page, so that two settings can be compared without saying
    // how the glyphs should look. Each call has an instance of its own; neither parameters nor
    // cached glyphs carry over from one call to the next.
    const auto letters = [&](const std::string& parameters, int group) {
        PsInstance instance{""};
        // The file name goes through the page device, where a percent sign has to be doubled; it
        // is read back as %ram%page below. Hints move edges by parts of a pixel, and two settings
        // may agree at one size by chance, so the letters are shown at sizes from 7 upwards.
        instance.runJob(
            "<< " + parameters +
            " >> setuserparams << /PageSize [400 40] /OutputDevice (filepage;dpi=72;bits=8;format=vexaraw;"
            "filename=%%ram%%page) >> setpagedevice /X << /FontType 1 /PaintType 0 /FontMatrix [.001 0 0 .001 0 0] "
            "/FontBBox [0 0 1 1] /Encoding StandardEncoding /Private << /lenIV -1 /LanguageGroup " +
            std::to_string(group) + " >> /CharStrings << /.notdef <8b8b0d0e> /a <" + ladder + "> /b <" + box +
            "> >> >> definefont pop 0 5 moveto 7 1 26 { /X exch selectfont (ab) show } for showpage\n");
        // An error message would end up in the output. Without this check, two jobs that both
        // failed would yield equal pages and could pass for a match.
        EXPECT_EQ(instance.output, "");
        return instance.readFile("%ram%page");
    };
    // The rungs are 50 units high and leave gaps of 210, 160 and 180 units. How these gaps are
    // evened out is where the groups 0 and 1 can differ.
    const std::string letter = letters("", 0), ideograph = letters("", 1);
    EXPECT_NE(letter, ideograph);
    // By default group 2 is treated as letters are; the last expectation shows that CJKBadHints
    // moves it to the side of group 1.
    EXPECT_EQ(letters("", 2), letter);
    // Together with the next line: the parameter leaves group 0 alone and changes group 1, so a
    // difference in both or in neither would be wrong.
    EXPECT_EQ(letters("/DisableCounterHintGeneration true", 0), letter);
    EXPECT_NE(letters("/DisableCounterHintGeneration true", 1), ideograph);
    // The box has a stem hint at 480 that is 20 units high, just the height of its step. It is
    // this hint that the parameter can make count differently.
    EXPECT_NE(letters("/UsePositiveT1GhostHints true", 0), letter);
    EXPECT_NE(letters("/CJKBadHints true", 0), letter);
    EXPECT_EQ(letters("/CJKBadHints true", 2), letters("/CJKBadHints true", 1));
}

// The glyph is a square whose foot lies a pixel below the line that its alignment zone puts it on. The page shows a
// row below that line.
TEST(FontDictionaries, farTooLargeBlueScalesAreMistakes) {
    // The square reaches from -25 to 35 units. At 39 pixels an em, 25 units are 0.975 of a pixel,
    // and the scale 0.039 is just below the first value, so the foot is pulled up to the baseline
    // in row 1. The second value must give the same picture.
    for (const char* scale : {"0.039625", "0.5"})
        check({{std::string(
                    "<< /FontType 2 /FontMatrix [ .001 0 0 .001 0 0 ] /Private << /BlueValues [ -25 0 ] /BlueScale ") +
                    scale +
                    " >> /CharStrings << /.notdef <72c701 7204 c7c74f06 0e> >> >> base copy 39 use 0 1 moveto (a) show "
                    "picture",
                "................ ##.............. ##.............. ................"}},
              fontTools);
}

// `runs` counts how often a glyph procedure is executed, which tells whether a glyph came from the
// cache. BuildChar drops the font and the code, so every character looks the same. It looks up
// `glyph` by name when it runs: after another call of `type3`, fonts made before draw the new
// glyph too, unless it is cached already.
const std::string type3 = fontTools + R"(
    /runs [ 0 ] def
    /type3 { % procedure type3 -
        /glyph exch def
        base dup /FontType 3 put dup /BuildChar { pop pop runs 0 2 copy get 1 add put glyph } put 1 use 0 0 moveto
    } def
)";

TEST(ProcedureGlyphs, areCachedCutAndColourless) {
    // The bytes are the rows #.., ##. and ###. The matrix has a negative fourth entry and an
    // offset of 3, so the first row is the uppermost.
    const std::string triangle = "3 3 true [ 1 0 0 -1 0 3 ] { <80 c0 e0> } imagemask";
    // After `setcachedevice` a glyph is run once for all four characters, and its colours are
    // ignored, though their operands must still be taken off the stack. After `setcharwidth` it
    // runs for each character, and its grey shows, but doesn't stay for the `rectfill` that
    // follows. A box that is all zeros doesn't cut anything. A `gsave` left open must not disturb
    // the next character, and widths are measured in the scaled space: 2 units at `2 3 scale`
    // advance by 4. The `cachestatus` case finds that fonts taken away by `restore` leave no
    // entries behind.
    check({{"{ 4 0 0 0 3 3 setcachedevice " + triangle + " } type3 (aaa) show (a) show runs 0 get = picture",
            "1 ................ #...#...#...#... ##..##..##..##.. ###.###.###.###."},
           // The box grows by a unit on each side.
           {"{ 8 0 0 0 2 1 setcachedevice 0.5 setgray 0 0 7 4 rectfill } type3 (a) show picture",
            "................ ................ ###............. ###............."},
           {"{ 8 0 0 0 0 0 setcachedevice /DeviceRGB setcolorspace 1 0 0 setcolor 0 0 2 1 rectfill } type3 (a) show "
            "picture",
            "................ ................ ................ ##.............."},
           {"{ 8 0 0 0 0 0 setcachedevice [ /Lab << /WhitePoint [ 1 1 1 ] >> ] setcolorspace 50 0 0 setcolor } type3 "
            "(a) show count =",
            "0"},
           {"{ 4 0 setcharwidth 0.5 setgray 0 0 2 1 rectfill } type3 (aa) show 9 0 1 1 rectfill runs 0 get = picture",
            "2 ................ ................ ................ ++..++...#......"},
           // Strokes of a bitmap that is shown smaller than it was made don't get lost.
           {"{ 4 0 0 0 2 2 setcachedevice 8 8 true [ 4 0 0 4 0 0 ] { <c0> } imagemask } type3 (a) show picture",
            "................ ................ #............... #..............."},
           {"{ 4 0 0 0 3 3 setcachedevice gsave 1 1 2 3 rectfill } type3 (aa) box", "1 1 7 4"},
           {"{ 2 3 scale 2 0 0 0 1 1 setcachedevice 0 0 1 1 rectfill } type3 (aa) dup width show picture",
            "8 ................ ##..##.......... ##..##.......... ##..##.........."},
           {"{ 2 3 scale 2 0 setcharwidth 0 0 1 1 rectfill } type3 (aa) width", "8"},
           {"{ 4 0 setcharwidth 2 setlinewidth 0 0 moveto 3 0 lineto stroke } type3 (a) true charpath pathbbox "
            "tell tell tell tell",
            "1 3 -1 0"},
           {"{ 4 0 setcharwidth << /FormType 1 /BBox [ 0 0 999 999 ] /Matrix matrix /PaintProc { pop /Times-Roman 1000 "
            "selectfont 0 0 moveto (l) show } >> execform } type3 (a) box",
            "19 0 257 683"},
           {"showpage cachestatus 4 { pop } repeat /sizes exch def pop pop "
            "9 { save { 4 0 0 0 3 3 setcachedevice } type3 (a) show restore showpage } repeat "
            "cachestatus 4 { pop } repeat sizes sub = pop pop",
            "0"},
           {"{ 1 0 setcharwidth 1 0 setcharwidth } type3 { (a) show } fails { 1 0 setcharwidth } fails",
            "invalidfont undefined"},
           {"/dot { 1 1 8 matrix { <00> } image } def { 1 0 setcharwidth dot } type3 (a) show "
            "{ 1 0 0 0 1 1 setcachedevice dot } type3 (a) box { (a) show } fails",
            "1 0 1 0 invalidfont"},
           {"/Inner base dup /FontType 3 put dup /BuildGlyph { pop pop 4 0 0 0 3 2 setcachedevice 0 0 3 2 rectfill } "
            "put definefont pop { 4 0 0 0 3 3 setcachedevice /Inner 1 selectfont 0 0 moveto (b) show } type3 (aa) show "
            "picture",
            "................ ................ ###.###......... ###.###........."},
           // A font that only knows codes draws the name's code, or that of .notdef.
           {"/Coded base dup /FontType 3 put dup /BuildChar { 4 0 0 0 3 3 setcachedevice exch pop 65 eq { 3 } { 1 } "
            "ifelse 0 0 3 -1 roll 1 rectfill } put definefont pop /Coded 1 selectfont 0 0 moveto /A glyphshow /unknown "
            "glyphshow picture",
            "................ ................ ................ ###.#..........."}},
          type3);
}

// Each job gives the permanent fonts a glyph under a name of its own, which takes the number of the last job's name.
TEST(ProcedureGlyphs, thatAJobAddsToAnOlderFontGoWithTheJob) {
    // `startjob` with true makes what follows permanent. Otherwise both fonts would vanish at the
    // end of this job, and the next two jobs couldn't find them.
    const std::string fonts = "true 0 startjob pop " + fontTools +
                              "/Drawn base dup /FontType 3 put dup /Glyphs 1 dict put "
                              "dup /BuildGlyph { exch /Glyphs get exch get exec } put definefont pop "
                              "/Coded << /FontType 2 /Private << >> /CharStrings << /.notdef <0e> >> >> base copy "
                              "definefont pop";
    // `add` takes a procedure, a charstring and a name. It stores the charstring in /Coded and the
    // procedure in /Drawn, then shows the glyph in both, where `advance` prints how far the
    // current point moved.
    const std::string add = "/advance { findfont setfont 0 0 moveto glyphshow currentpoint pop tell } def "
                            "/add { /n exch def /Coded findfont /CharStrings get /n load 3 -1 roll put "
                            "/Drawn findfont /Glyphs get /n load 3 -1 roll put "
                            "/n load /Drawn advance /n load /Coded advance } def ";
    // The charstrings push 3 and 5 as widths, the same as the procedures give, so each job prints
    // its number twice. If anything cached under the reused number of the name survived the first
    // job, the second would print a 3.
    check({{fonts, ""},
           {add + "{ 3 0 0 0 1 1 setcachedevice } <8e0e> /firstGlyph add", "3 3"},
           {add + "{ 5 0 0 0 1 1 setcachedevice } <900e> /otherGlyph add", "5 5"}},
          fontTools);
}

TEST(ProcedureGlyphs, thatRestoreTakesAwayMakeRoomForOthers) {
    // The first glyph is a flat bar, 3 x 1, defined after `save` and shown. `restore` removes it
    // from CharProcs but not from the page. The second has the same font and name and must appear
    // as the upright bar at column 8, not as the cached flat one.
    check({{"/Drawn base dup /FontType 3 put dup /CharProcs 1 dict put dup /BuildGlyph { 4 0 0 0 3 3 setcachedevice "
            "exch /CharProcs get exch get exec } put definefont pop "
            "/add { /Drawn findfont /CharProcs get /a 3 -1 roll put /Drawn 1 selectfont (a) show } def "
            "0 0 moveto save { 0 0 3 1 rectfill } add restore 8 0 moveto { 0 0 1 3 rectfill } add picture",
            "................ ........#....... ........#....... ###.....#......."}},
          fontTools);
}

TEST(ShowOperators, proceduresBetweenCharacters) {
    // `kshow` runs its procedure between characters, so once for "ab": two widths of 5.56 and the
    // 100 make 111.12. A font chosen there holds for the characters that remain, 6 + 12 + 12 = 30,
    // but the old one is back afterwards, as the width of 6 shows. `exit` may leave `cshow` early
    // and keeps the code 97 on the stack. For a composite font the procedure sees the descendant
    // as the current font, type 11, and the whole as `rootfont`, type 0.
    check({{"/Helvetica 10 selectfont 0 0 moveto { pop pop 100 0 rmoveto } (ab) kshow currentpoint pop =", "111.12"},
           {"/Courier 10 selectfont 0 0 moveto { pop pop /Courier 20 selectfont } (abc) kshow currentpoint pop tell "
            "(a) width",
            "30 6"},
           {"/Courier 10 selectfont { = pop exit } (abc) cshow =", "0 97"},
           {"/C /Identity-H [ /NimbusSansFallback /CIDFont findresource ] composefont 10 scalefont setfont "
            "{ pop exch 1 string dup 0 4 -1 roll put stringwidth pop eq = currentfont /FontType get = "
            "rootfont /FontType get = } <0901> cshow",
            "true 11 0"}},
          fontTools);
}

TEST(ShowOperators, anythingExecutableServesAsProcedure) {
    // A bare operator works as well as an array. `kshow` pushes 97 and 98, which `add` turns into
    // 195. `cshow` pushes the code and both parts of the width; `pop` removes the vertical one, so
    // 6 and then 97 are left to print.
    check({{"{ (a) [ 1 ] noaccess xshow } fails", "invalidaccess"},
           {"/Courier 10 selectfont 0 0 moveto /add load (ab) kshow = /pop cvx (a) cshow tell =", "195 6 97"}},
          fontTools);
}

// Such a colour is painted after the operator has done its part.
TEST(ShowOperators, paintWithShadings) {
    // The glyph is a box of 3 x 2 units that advances by 4, once filled and once outlined. Both
    // ends of the shading's function are 0, so it paints plain black and shows as the same marks
    // as any black would.
    const std::string font = fontTools + R"(
        /font { % name paint-type font font
            base dup 3 -1 roll /PaintType exch put dup /FontType 1 put dup /Private << /lenIV -1 >> put dup /CharStrings
            << /.notdef <8b8b0d0e> /a <8b8f0d 8b04 8e06 8d07 8806 09 0e> >> put dup /StrokeWidth 0.2 put definefont
        } def /Filled 0 font pop /Stroked 2 font pop
        << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray /Coords [ 0 0 9 0 ] /Function
        << /FunctionType 2 /Domain [ 0 1 ] /C1 [ 0 ] /N 1 >> /Extend [ true true ] >> >> matrix makepattern setpattern
    )";
    // In the first program the colour changes between the two letters, yet both must be painted.
    // In the second the high byte of a code chooses the font, so filled, outlined and filled boxes
    // follow each other within one string.
    check({{"/Stroked 1 selectfont 1.5 1.5 moveto { pop pop 0 setgray } (aa) kshow picture",
            ".########....... .#..##..#....... .########....... ................"},
           {"/Both << /FontType 0 /FMapType 2 /FontMatrix matrix /Encoding [ 0 1 ] /FDepVector [ /Filled findfont "
            "/Stroked findfont ] >> definefont setfont 1.5 1.5 moveto <0061 0161 0061> show picture",
            "..#######.###... ..####..#.###... .....####....... ................"}},
          font);
}

TEST(ShowOperators, leaveTheCurrentPointFinite) {
    // Two steps of 3e38 would exceed the largest single-precision number, about 3.4e38. The
    // operator fails, and the current point must still be where it was before, at 0 0.
    check({{"/Courier 10 selectfont 0 0 moveto { 3e38 0 (aa) ashow } fails currentpoint tell tell", "rangecheck 0 0"}},
          fontTools);
}

TEST(ShowOperators, proceduresAreFreedAfterTheyRan) {
    // The procedure runs once before the first measurement, so that what is allocated just once
    // doesn't count. Then the memory in use is taken before and after a second run, and true is
    // printed if it grew by more than 1000 bytes.
    const std::string grows = "/used { vmstatus pop exch pop } def /grows { dup exec used exch exec used exch sub 1000 "
                              "gt = } def ";
    // Spread over 99 rounds, the limit allows about ten bytes a round, too little for a procedure
    // that stays behind. The BeginPage procedure pushes a 1 and pops twice, which also removes the
    // page count that it is given.
    check(
        {{grows + "/Courier 10 selectfont { 0 0 moveto 99 { [ /pop cvx dup ] cvx (ab) kshow } repeat } grows", "false"},
         {grows + "{ 99 { << /BeginPage [ 1 /pop cvx dup ] cvx >> setpagedevice } repeat } grows", "false"}},
        fontTools);
}

// Each base font prints its letter and the code that it is asked for.
const std::string composites = fontTools + R"(
    /letter { % name letter font
        base dup /FontType 3 put dup /BuildChar { exch /FontName get =print = 0 0 setcharwidth } put definefont
    } def
    /A /A letter def /B /B letter def /C /C letter def
    /composite { % map-type [ fonts ] composite font
        /fonts exch def
        /N << /FMapType 4 -1 roll /FontType 0 /FontMatrix matrix /FDepVector fonts /SubsVector <00 10>
              /Encoding [ 0 1 fonts length 1 sub { } for ] >> definefont
    } def
    /codes { exch setfont 0 0 moveto show } def
)";

TEST(CompositeFonts, codesChooseDescendants) {
    // With map type 4 the top bit chooses the font: 81 goes to the second, where 01 chooses C and
    // 07 is the code. Type 5 takes nine bits for the font, so 0087 is font 1 with code 7. Type 6
    // counts by SubsVector, whose first range has 16 codes; 11 thus falls into the second. In type
    // 7 a doubled ff adds 256, which makes ffff00 font 256, the C after 255 times B. For
    // `widthshow` the character is font times 256 plus code, so 16#0107 matches B7 but not A7.
    check(
        {{"4 [ A 2 [ B C ] composite ] composite <05 8107> codes", "A5 C7"},
         {"5 [ A 4 [ B C ] composite ] composite <0005 0087> codes", "A5 B7"},
         {"6 [ A 2 [ B C ] composite ] composite <05 1107> codes", "A5 C7"},
         {"8 [ A B ] composite <01 0e02 0f03> codes", "A1 B2 A3"},
         // Down into the inner font, across within it, and up again.
         {"3 [ A 3 [ B C ] composite ] composite <01 ff01 02 ff01 03 ffff00 04 ff01ff01 05> codes", "A1 B2 C3 A4 C5"},
         {"7 [ A 255 { B } repeat C ] composite <ff09 01 ffff00 02> codes", "B1 C2"},
         {"3 [ A ] composite <01 ff09> codes { <ff09 01> show } fails", "A1 rangecheck"},
         {"2 [ A B ] composite setfont 0 0 moveto 5 0 16#0107 <0007 0107> widthshow currentpoint pop tell", "A7 B7 5"},
         {"{ 3 [ A ] composite <ff> codes } fails { 2 [ A ] composite <0100> codes } fails", "rangecheck rangecheck"},
         {"{ 2 [ 3 [ A ] composite ] composite } fails { 3 [ 8 [ A ] composite ] composite } fails",
          "invalidfont invalidfont"},
         // A copy of a scaled font is scaled once, not once more through its descendants.
         {"2 [ 2 [ /Courier findfont ] composite ] composite 10 scalefont dup /FDepVector get 0 get /FontMatrix get "
          "0 get tell dup length dict copy 1 use <000061> width",
          "10 6"}},
        composites);
}

TEST(CompositeFonts, cmapRangesCountByRowsAndMayOverlap) {
    // `space` is the codespace, two-byte codes unless given. The finished CMap is combined with
    // the font A, so the output is an A with the number that a code was mapped to, and A0 where
    // nothing matched.
    const auto job = [](const std::string& ranges, const std::string& text,
                        const std::string& space = "<0000> <ffff>") {
        return "/CIDInit /ProcSet findresource begin 9 dict begin begincmap 1 begincodespacerange " + space +
               " endcodespacerange " + ranges +
               " endcmap currentdict end end "
               "/X exch [ A ] composefont " +
               text + " codes";
    };
    // From <0110> to <0213> the last byte runs from 10 to 13, four codes a row: 0113 is 1 + 3 = 4,
    // 0210 starts the next row with 5, and 0114 lies outside. If the last byte of the end is
    // smaller than that of the start, as in <00fe> to <0101>, codes are counted straight on. Where
    // ranges overlap, the first mapping wins, whether a single code or a range: 0003 keeps 77, and
    // 0004 keeps 104. An array with one entry counts on from it, 65 + 2 = 67, but a longer one
    // that runs out gives 0.
    check({{job("1 begincidrange <0110> <0213> 1 endcidrange", "<0113 0210 0114>"), "A4 A5 A0"},
           {job("1 begincidrange <00fe> <0101> 1 endcidrange", "<00ff 0101>"), "A2 A4"},
           {job("1 begincidrange <12f0> <12ff> 1 endcidrange", "<12f1 12ff>", "<0020> <ffef>"), "A2 A16"},
           {job("1 begincidchar <0003> 77 endcidchar 1 begincidrange <0000> <00ff> 100 endcidrange "
                "5 begincidchar <0004> 1 <0005> 1 <0006> 1 <0007> 1 <0008> 1 endcidchar",
                "<0003 0004 0009>"),
            "A77 A104 A109"},
           // More and fewer than announced
           {job("1 begincidrange <0000> <0002> 5 <0003> <0004> 20 endcidrange 9 begincidchar <0005> 7 endcidchar",
                "<0001 0004 0005>", "<0000> <0003> <0004> <00ff>"),
            "A6 A21 A7"},
           // A base font's character is known by its own code, a CIDFont's by what the string says.
           {job("1 beginbfchar <0050> <07> endbfchar",
                "dup setfont 0 0 moveto 5 0 7 <0050> widthshow currentpoint pop tell <0050>"),
            "A7 5 A7"},
           {job("2 beginbfrange <0020> <0022> [ 65 ] <0030> <0032> [ 1 2 ] endbfrange", "<0022 0031 0032>"),
            "A67 A2 A0"}},
          composites);
}

TEST(CompositeFonts, rearrangedFontsTakeRangesFromOthers) {
    // The first font in the array is the one that codes fall back to; the others are chosen by
    // `usefont` with their index.
    const std::string begin = "/R [ 2 [ A B ] composite C 2 [ C A ] composite ] /CIDInit /ProcSet findresource begin "
                              "beginrearrangedfont ";
    // 21 is the second code of the range that starts at 41, hence 66 in font C. 0130 becomes 0109
    // in the third font, whose second member is A. 0131 and 0002 are not rearranged and go to the
    // first font as they are, giving B49 and A2. The failing job stops halfway, so two `end`s are
    // needed to take its dictionaries off the stack.
    check(
        {{begin + "1 usefont 1 beginbfrange <20> <22> <41> endbfrange 2 usefont 1 beginbfchar <0130> <0109> endbfchar "
                  "endrearrangedfont end <21 0130 0131 0002> codes",
          "C66 A9 B49 A2"},
         {"{ " + begin + "1 usefont 1 beginbfrange <0000> <01ff> <41> endbfrange endrearrangedfont } fails end end",
          "invalidfont"}},
        composites);
}

TEST(BitmapFonts, glyphsComeAndGo) {
    // The array holds the advance and then the box of the bitmap. CID 0 is a single dot with an
    // advance of 2, CID 7 a shape of 3 x 3 pixels that starts one pixel above the baseline. Its
    // rows run from the bottom up: e0 is the bar at its foot.
    const std::string font = fontTools + R"(
        /f /F << /CIDFontType 4 /FontMatrix matrix /FontBBox [ 0 0 0 0 ] >> /CIDFont defineresource def
        /C /Identity-H [ f ] composefont setfont 0 0 moveto /BitmapFontInit /ProcSet findresource begin
        [ 2 0 0 0 1 1 ] <80> 0 f addglyph [ 4 0 0 1 3 4 ] <e0 40 40> 7 f addglyph
    )";
    // A glyph added under a number in use replaces the old one, as the second character shows at
    // column 4. Once 7 is removed, CID 0 is drawn in its place, the dot at column 8, and after
    // `removeall` nothing is. A bitmap of 9 x 2 needs two bytes a row, so three bytes are too few.
    // These glyphs live under the cache limit, and with a limit of 0 none can be added.
    check({{"<0007> show [ 4 0 0 0 2 1 ] <c0> 7 f addglyph <0007> show 7 9 f removeglyphs <0007> show "
            "f removeall <0007> show picture",
            ".#.............. .#.............. ###............. ....##..#......."},
           {"{ [ 1 0 0 0 9 2 ] <ffffff> 1 f addglyph } fails { 7 3 f removeglyphs } fails "
            "{ /Courier findfont removeall } fails 0 setcachelimit { [ 1 0 0 0 1 1 ] <80> 1 f addglyph } fails",
            "rangecheck rangecheck invalidfont limitcheck"}},
          font);
}

// The glyph is a square of 500 units at 0 0, 600 wide; CID 0 is blank and 300 wide.
const std::string cidFont = fontTools + R"(
    /square <8bf8ec0d 8b04 f88806 f88807 fc8806 09 0e> def
    /cidfont { % entries cidfont -
        << /CIDFontType 0 /FontBBox [ 0 0 1 1 ] /CIDCount 9 /FDBytes 0 /GDBytes 1 /CIDMapOffset 0
           /FDArray [ << /FontType 1 /FontMatrix [ .001 0 0 .001 0 0 ] /Private << /lenIV -1 >> >> ] >> copy
        /F exch /CIDFont defineresource /f exch def
    } def
    /writing { /C exch [ f ] composefont 1000 scalefont setfont } def
)";

TEST(CidFonts, glyphsAreLookedUpWhenTheyAreShown) {
    // CID 5 is first missing and shown as CID 0, 300 wide; that must not be remembered, since it
    // is 600 wide once it is put in. Vertical writing without metrics of its own moves the origin
    // by half the width and 880, so the square starts at -300 -880. GlyphData may be a length:
    // offsets then count from the file's position, after "head", and the glyph must still be found
    // when the file is closed. In the fourth case the three glyph offsets take 6 bytes, after
    // which the subroutine's two follow; it lies from 22 to 36.
    check(
        {{"<< /GlyphDirectory << 0 <8bf7c00d0e> >> >> cidfont /Identity-H writing <0005> width "
          "f /GlyphDirectory get 5 square put <0005> dup width box",
          "300 600 0 0 500 500"},
         {"<< /GlyphDirectory [ square ] >> cidfont /Identity-V writing <0000> dup stringwidth tell tell box",
          "-1000 0 -300 -880 200 -380"},
         {"(%ram%cid) (w) file dup (head) writestring dup <030308> writestring dup <8bf8ec0d0e> writestring closefile "
          "<< /GlyphData 8 /CIDFile (%ram%cid) (r) file dup 4 setfileposition >> cidfont /Identity-H writing "
          "f /CIDFile get closefile <0001> width",
          "600"},
         // The charstring calls a subroutine, which lies among the glyphs.
         {"<< /GlyphData <000a000f0016001600248bf8880d0e8bf8880d8b0a0eefef15f7c006f7c007fbc006090b> /CIDCount 2 "
          "/GDBytes 2 "
          "/FDArray [ << /FontType 1 /FontMatrix [ .001 0 0 .001 0 0 ] /Private << /lenIV -1 /SubrMapOffset 6 "
          "/SubrCount 1 /SDBytes 2 >> >> ] >> cidfont /Identity-H writing <0001> dup width box",
          "500 100 100 400 400"},
         // The glyphs are outlined if the part says so.
         {"<< /GlyphDirectory [ square ] /PaintType 0 /FDArray [ << /FontType 1 /FontMatrix [ .001 0 0 .001 0 0 ] "
          "/PaintType 2 /StrokeWidth 40 /Private << /lenIV -1 >> >> ] >> cidfont /Identity-H writing "
          "0 0 moveto <0000> true charpath pathbbox tell tell tell tell",
          "520 520 -20 -20"},
         {"{ << /GlyphDirectory 5 >> cidfont } fails", "invalidfont"}},
        cidFont);
}

// The matrix that makes a thousand units an em stands in the font, in its part, or is shared out among both. Either may
// lack its own.
TEST(CidFonts, metricsAreInTheUnitsOfTheGlyphs) {
    // The first number is for the font and the second for its part, and null removes the entry.
    // All seven have to give the same advances at 1000 units, so -800 must not be scaled by one of
    // the two matrices alone. The preamble ends with a mark, from which `with` counts the entries
    // that a program lists. The glyph is blank and 500 wide. A CDevProc that just pops the CID
    // passes on what Metrics2 says, -700; the one without Metrics2 discards the old values and
    // supplies its own.
    for (const char* matrices : {"1 0.001", "0.001 1", "0.5 0.002", "1 null", "0.001 null", "null 0.001", "null null"})
        check(
            {{"/Unused 0 with f /CDevProc get 6 get =", "-1000 0 -1000"},
             {"/CDevProc { pop pop pop pop pop 0 -800 7 index 2 div 880 } with", "-800 0"},
             {"/CDevProc { 5 { pop } repeat 0 -600 0 0 } with", "-600 0"},
             {"/Metrics2 << 0 [ 0 -700 250 880 ] >> with", "-700 0"},
             {"/Metrics2 << 0 [ 0 -700 250 880 ] >> /CDevProc { pop } with", "-700 0"}},
            cidFont + matrices +
                R"( /sized { dup null ne { /s exch def [ s 0 0 s 0 0 ] } if } def /part exch sized def /whole exch sized def
                  /with { % mark key value ... with -
                      counttomark 2 idiv dict begin { counttomark 0 eq { pop exit } if def } loop
                      /FontMatrix whole def /CIDCount 1 def /GlyphData <02078bf8880d0e> def
                      /FDArray [ << /FontType 1 /FontMatrix part /Private << /lenIV -1 >> >> ] def
                      whole null eq { currentdict /FontMatrix undef } if
                      part null eq { FDArray 0 get /FontMatrix undef } if
                      currentdict end cidfont /Identity-V writing <0000> stringwidth tell tell
                  } def mark )");
}

} // namespace
