// Text and fonts in the distiller's files, as Poppler reads and draws them.
#include "distilled.h"
#include "platform/testhost.h"
#include "psinstance.h"
#include "rip/kernel/context.h"

#include <gtest/gtest.h>

namespace {

using testing::IsNotSubstring;
using testing::IsSubstring;

// "name type embedded subset" for each font, without subset tags.
std::string fontsOf(const PDFFile& file) {
    // The pipeline drops the two heading lines of pdffonts, the subset tag, the usual encodings
    // and the last columns with the Unicode flag and object number, then joins the lines with
    // semicolons. An encoding that sed doesn't list stays in the result, which is why some
    // expectations hold Identity-V or 90ms-RKSJ-H.
    return file.run("pdffonts $F | tail -n +3 | sed -E 's/^[A-Z]{6}[+]//; s/ +(Custom|WinAnsi|MacRoman|Identity-H)//; "
                    "s/ +(yes|no) +[0-9]+ +0$//; s/ +/ /g' | tr '\\n' ';'");
}

// Line ends and form feeds become spaces, and tr squeezes a run of them into one, so a page's text
// ends with a single space and expectations read "AB ". With -raw the words come in the order of
// the content stream, not by their place on the page.
std::string wordsOf(const PDFFile& file) { return file.run("pdftotext -raw $F - | tr -s '\\n\\f' '  '"); }

// The black pixels of `a` around which `b` is all white. Poppler moves glyphs to whole pixels, but not paths.
int strayPixels(const std::string& a, const std::string& b) {
    // A picture is one string with a slash after a row, so this is the distance from a pixel to
    // the one below it.
    const size_t row = a.find('/') + 1;
    int count = 0;
    // The bounds keep all nine characters around a pixel within both strings, which leaves out the
    // first and last rows. At the left and right edges a slash is among the nine, so pixels there
    // never match. The count goes one way, from `a` to `b`, so callers add both directions.
    for (size_t i = row + 1; i + row + 1 < std::min(a.size(), b.size()); ++i)
        count += a[i] == '#' && b.substr(i - row - 1, 3) + b.substr(i - 1, 3) + b.substr(i + row - 1, 3) == ".........";
    return count;
}

// Glyph `a` is a square; `b` is drawn between save and restore, as dvips does; `c` has a colour of its own.
const std::string squares = R"(
    /Squares << /FontType 3 /FontMatrix [0.01 0 0 0.01 0 0] /FontBBox [0 0 0 0] /Encoding StandardEncoding
        /BuildGlyph { exch pop << /a { 200 0 0 0 100 100 setcachedevice 0 0 100 100 rectfill }
            /b { save 200 0 0 0 100 100 setcachedevice 1 1 true [0.01 0 0 0.01 0 0] <80> imagemask restore }
            /c { 200 0 setcharwidth 0 1 0 setrgbcolor 0 0 100 100 rectfill } >> exch get exec } >> definefont pop
)";

// Each glyph shows the one before it twice.
TEST(DistillerText, glyphsWithinGlyphsComeToAnEnd) {
    // This is declared before the instance, so the limit is in place when the instance is made and
    // outlasts it.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    PsInstance instance({}, "%lib%distinit.ps");
    // From z, code 122, down to A, code 65, there are 57 steps, and the number of showings doubles
    // at each. That makes 2 to the power of 57 squares, so the job can't finish by itself in any
    // useful time.
    instance.runJob(R"(
        /T << /FontType 3 /FontMatrix [0.01 0 0 0.01 0 0] /FontBBox [0 0 99 99] /Encoding StandardEncoding
            /BuildChar { exch pop 99 0 setcharwidth dup 65 eq { pop 0 0 9 9 rectfill } {
                1 sub 1 string dup 0 4 -1 roll put 0 0 moveto /T 99 selectfont dup show show } ifelse } >> definefont pop
        /T 9 selectfont 9 9 moveto (z) show showpage)");
    // The job has to be stopped by the budget. If it ended for another reason, such as an error in
    // the glyph procedure, the budget would be left over and the test would fail.
    EXPECT_TRUE(instance.context->work.is_spent());
}

// Strings join in one text object as long as the line and the graphics state allow. Distances are
// in units of the font size, here 10: a gap of 2 points becomes -200 thousandths in TJ, and 12
// points down become -1.2 in Td.
TEST(DistillerText, showsJoinOnALine) {
    // In the xshow case the `a` moves 5 points instead of Courier's 6, hence the 100. The last
    // width has nothing after it and leaves no trace. In the ashow case four letters take 7 points
    // each, then come the gap of 2 and the `e` with 6, so the `f` starts at 36 points, or 3.6.
    // Text off the page and blanks at the end are dropped.
    const struct {
        const char *job, *content;
    } cases[] = {
        {"(a) show (b) show", "(ab)Tj"},
        {"(a) show 2 0 rmoveto (b) show 10 8 moveto (c) show", "[(a)-200(b)]TJ 0 -1.2 Td (c)Tj"},
        {"(abc) [5 6 7] xshow", "[(a)100(bc)]TJ"},
        {"1 0 (abcd) ashow 2 0 rmoveto (e) show 0.5 setgray (f) show",
         "0.1 Tc [(abcd)-200(e)]TJ 0.5 g 3.6 0 Td (f)Tj 0 Tc"},
        {"2 0 32 (a b c d) widthshow", "0.2 Tw (a b c d)Tj 0 Tw"},
        {"{ pop pop 0.5 setgray } (ab) kshow", "(a)Tj 0.5 g (b)Tj"},
        {"(ab) false charpath fill", "(ab)Tj"},
        {"(a) show -99 -99 moveto (outside) show 10 20 moveto (  ) show", "(a)Tj"},
    };
    // The whole content is compared, not a part of it, so an operator too many fails as well.
    for (const auto& c : cases)
        EXPECT_EQ(distil(std::string("false setstrokeadjust /Courier 10 selectfont 10 20 moveto ") + c.job).content(),
                  std::string("BT /F0 1 Tf 10 0 0 10 10 20 Tm ") + c.content + " ET")
            << c.job;
}

// Masks that repeat the one in force change nothing in the drawing. They go only if the
// environment asks for it.
TEST(DistillerText, repeatedCounterMasksGoOnRequest) {
    const std::string job = R"(
        /Masks << /FontType 2 /FontMatrix [.001 0 0 .001 0 0] /Encoding StandardEncoding /Private << >>
            % Two stems, the same counter mask three times, and a square.
            /CharStrings << /.notdef <0e> /a <8b9ff8609f01 14 c0 14 c0 14 c0 8b16 f888f888fc8806 0e> >>
        >> definefont 10 scalefont setfont 9 9 moveto (a) show)";
    // This file must be made before the variable is set below, as the setting then lasts to the
    // end of the test.
    const PDFFile whole = distil(job);
    EXPECT_EQ(countOf(whole.text(), "\x14\xc0"), 3);
    const platform::scoped_environment setting("D_REMOVE_DUPLICATE_CNTRMASK", "1");
    const PDFFile file = distil(job);
    EXPECT_EQ(countOf(file.text(), "\x14\xc0"), 1);
    // Removing the masks must leave the outline as it was.
    EXPECT_EQ(file.picture(), whole.picture());
}

// Some standards allow only UTF-8 in the names of the file, which then no longer fit those in the font program.
TEST(DistillerText, namesOfGlyphsAreASCII) {
    // The raw literal passes \344 on as it stands, and PostScript turns it into the byte 228,
    // which is outside ASCII. The same name serves as encoding entry and as key of the glyph.
    const PDFFile file = distil(R"(
        /name (b\344r) cvn def
        /Bear << /FontType 2 /FontMatrix [.001 0 0 .001 0 0] /Encoding 256 array dup 97 name put /Private << >>
            /CharStrings << /.notdef <0e> name <8b8b16 f888f888fc8806 0e> >>
        >> definefont 20 scalefont setfont 2 2 moveto (a) show)");
    // The file's encoding gets a substitute name, yet code 97 must still find its glyph, so the
    // picture is checked too.
    EXPECT_PRED_FORMAT2(IsSubstring, "[ 97 /missing ]", file.text());
    EXPECT_PRED_FORMAT2(IsSubstring, "##########", file.picture());
}

// The name is the fullwidth "MS" in Shift-JIS.
TEST(DistillerText, archivalFilesNameTheirFontsInUTF8) {
    // The bytes 6c and 72 of the name are the letters l and r. The two 82 bytes aren't ASCII and
    // are what the two kinds of file treat differently.
    const std::string job = R"(/F << /FontType 2 /FontName <826c8272> cvn /FontMatrix [.001 0 0 .001 0 0] /Private << >>
        /Encoding StandardEncoding /CharStrings << /.notdef <0e> /a <8b8b16f888f888fc8806 0e> >>
        >> definefont 20 scalefont setfont 2 2 moveto (a) show)";
    // By default the bytes survive, escaped as the names of a PDF file allow.
    EXPECT_PRED_FORMAT2(IsSubstring, "+#82l#82r", distil(job).text());
    // Here each byte 82 has become a hyphen, which leaves a name in plain ASCII and therefore in
    // valid UTF-8.
    EXPECT_PRED_FORMAT2(IsSubstring, "+-l-r", distil(job, "/CompatibilityLevel 1.7", true).text());
}

// A page model gives positions more exactly than a printer driver does.
TEST(DistillerText, kerningOfPageModelsIsAsFineAsAskedFor) {
    // At size 10 the move of 0.12345 points is 12.345 thousandths of the font size, so the number
    // of decimals in TJ shows the precision in use.
    const std::string job = "/Courier 10 selectfont 10 20 moveto (a) show 0.12345 0 rmoveto (b) show";
    EXPECT_PRED_FORMAT2(IsSubstring, "(a)-12(b)", distil(job).content());
    // An empty setting rounds to whole thousandths, 1 keeps one decimal and -1 keeps two.
    for (const auto& [digits, expected] : {std::pair{"", "(a)-12(b)"}, {"1", "(a)-12.3(b)"}, {"-1", "(a)-12.34(b)"}}) {
        // The variable is set anew in each round and put back at its end, so no value reaches the
        // next round.
        const platform::scoped_environment setting("D_KERN_PRECISION_DIGITS", digits);
        EXPECT_PRED_FORMAT2(IsSubstring, expected, distil(job, {}, true).content());
    }
}

// Other documents may refer to the tag, but two fonts must not share it.
TEST(DistillerText, subsetsKeepTheirTagAndWhatTheyDescribe) {
    // The procedure `subset` takes a charstring and defines a font with it, so the two fonts agree
    // in name, tag, encoding and descriptor but differ in the outline of their `a`. That
    // difference forbids merging them.
    const PDFFile file = distil(R"(
        /subset { /square exch def /F << /FontType 2 /FontName /ABCDEF+Sub /FontMatrix [.001 0 0 .001 0 0]
            /Encoding StandardEncoding /Private << >> /CharStrings << /.notdef <0e> /a square >>
            /FontDescriptor << /FontBBox [0 -9 700 800] >> >> definefont 10 scalefont setfont 9 9 moveto (a) show } def
        <8b8b15f888f888fc8806 0e> subset <8b8b15f788f788fb8806 0e> subset)");
    // Complaints come before the fonts in one string, so the comparison also fails if there are
    // any. Other tests here use the same form.
    EXPECT_EQ(file.complaints() + fontsOf(file), "Sub Type 1C yes yes;Sub Type 1C yes yes;");
    // One font keeps the tag it came with. The other must have received a different one, as both
    // are named Sub once the tags are removed.
    EXPECT_EQ(countOf(file.text(), "/BaseFont /ABCDEF+Sub"), 1);
    // The box comes from the job's descriptor, not from the outlines, so both fonts have the same.
    EXPECT_EQ(countOf(file.text(), "/FontBBox [ 0 -9 700 800 ]"), 2);
}

// The second page's a is that of the first, and the third one's another under its name. The b is damaged on all pages.
TEST(DistillerText, glyphsThatRestoreTakesAwayMakeRoomForOthers) {
    // The font is defined once, outside the save, and each page puts its own `a` into the same
    // CharStrings. The restore takes it out again, so neither the font nor the name of the glyph
    // tells whether an outline was seen before. The outline itself has to be compared.
    const PDFFile file = distil(R"(
        /F << /FontType 2 /FontName /F /FontMatrix [.001 0 0 .001 0 0] /Encoding StandardEncoding /Private << >>
            /CharStrings 5 dict dup /.notdef <0e> put dup /b <0a> put >> definefont pop
        /page { save exch /F findfont /CharStrings get exch /a exch put
                /F 20 selectfont 2 2 moveto (ab) show restore showpage } def
        <8b8b15f888f888fc8806 0e> page <8b8b15f888f888fc8806 0e> page <8b8b15f78ef78efb8e06 0e> page)");
    // The first two pages share a font. The third page's `a` can't take the name in it and needs a
    // second one.
    EXPECT_EQ(file.complaints() + fontsOf(file), "F Type 1C yes yes;F Type 1C yes yes;");
    // Squares of 10 by 10 pixels give 100, and the third page's smaller one, 5 by 5, gives 25. An
    // old `a` on the third page would give 100 again.
    for (const auto& [page, pixels] : {std::pair{1, 100}, {2, 100}, {3, 25}})
        EXPECT_EQ(countOf(file.picture(page), "#"), pixels) << page;
}

// This is the same rule for Type 3 fonts, where the thing to compare is a procedure. At size 10
// the first one fills 10 by 10 pixels and the second 5 by 5.
TEST(DistillerText, glyphProceduresThatRestoreTakesAwayMakeRoomForOthers) {
    const PDFFile file = distil(R"(
        /F << /FontType 3 /FontMatrix [1 0 0 1 0 0] /FontBBox [0 0 1 1] /Encoding StandardEncoding /CharProcs 1 dict
            /BuildGlyph { 1 0 0 0 1 1 setcachedevice exch /CharProcs get exch get exec } >> definefont pop
        /page { save exch /F findfont /CharProcs get exch /a exch put
                /F 10 selectfont 2 2 moveto (a) show restore showpage } def
        { 0 0 1 1 rectfill } page { 0 0 .5 .5 rectfill } page)");
    // How many fonts the file has is left open here. What counts is that each page draws its own
    // procedure.
    EXPECT_EQ(file.complaints(), "");
    for (const auto& [page, pixels] : {std::pair{1, 100}, {2, 25}})
        EXPECT_EQ(countOf(file.picture(page), "#"), pixels) << page;
}

// The glyphs have CIDs 0 and 5 with a gap between them, and the font must still be found by CID,
// not by its place among the glyphs that exist.
TEST(DistillerText, cidFontsOfType1CharstringsAreEmbedded) {
    const std::string job = R"(
        /F << /CIDFontType 0 /FontBBox [0 0 500 500] /CIDCount 9 /FDBytes 0 /GDBytes 1
              /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >>
              /FDArray [ << /FontType 1 /FontMatrix [.001 0 0 .001 0 0] /Private << /lenIV -1 >> >> ]
              /GlyphDirectory << 0 <8bf7c00d0e> 5 <8bf8ec0d 8b04 f88806 f88807 fc8806 09 0e> >> % a square
        >> /CIDFont defineresource /f exch def
        /C /Identity-H [f] composefont 20 scalefont setfont 2 2 moveto <00050005> show)";
    const PDFFile file = distil(job);
    // The name has no subset tag, so the last column says no although few of the CIDs have a
    // glyph.
    EXPECT_EQ(file.complaints() + fontsOf(file), "F-Identity-H CID Type 0C yes no;");
    // Ten pixels of square and two of space make a width of 12, or 600 thousandths at size 20.
    EXPECT_PRED_FORMAT2(IsSubstring, "..##########..##########..", file.picture());

    // Readers that take the em for another one see gaps within words.
    std::string smaller = job;
    // The 14 characters are exactly the start of the matrix in FDArray. Halving it halves glyphs
    // and widths while the charstrings stay as they are.
    smaller.replace(smaller.find("[.001 0 0 .001"), 14, "[.0005 0 0 .0005");
    // Fields 2 and 4 of the line are the left and right edges of the first character's box, so the
    // command yields its width as a reader sees it.
    const std::string firstBox = "mutool draw -q -F stext $F 2>/dev/null | grep -m 1 quad= | cut -d ' ' -f 2,4";
    // The box runs from 2 to 14, which is the width of 12 again.
    EXPECT_EQ(file.run(firstBox), "quad=\"2 14\n");
    // With half the matrix the box ends at 8, a width of 6. A font written with the usual em of
    // 1,000 units and unscaled widths would still give 14.
    EXPECT_EQ(distil(smaller).run(firstBox), "quad=\"2 8\n");
}

// The defaults leave out Helvetica, a standard font, and embed Palatino-Roman. The parameters then
// change that, with limits: NeverEmbed holds neither for Symbol nor for a copy whose encoding has
// an unusual letter.
TEST(DistillerText, parametersDecideWhatIsEmbedded) {
    // The font's encoding has a letter that a reader's own font may lack, though the text doesn't show it.
    const std::string signs = "/Palatino-Roman findfont dup length dict copy dup /Encoding StandardEncoding 256 array "
                              "copy dup 0 /abreve put put /Signs exch definefont pop ";
    // The third column is what fontsOf returns: name, type, embedded, subset. Signs keeps the
    // FontName of the font it was copied from, so it appears as Palatino-Roman and NeverEmbed is
    // tried with that name.
    const struct {
        const char *font, *parameters, *fonts;
    } cases[] = {
        {"Helvetica", "", "Helvetica Type 1 no no;"},
        {"Helvetica", "/EmbedBase14Fonts true", "Helvetica Type 1C yes yes;"},
        {"Helvetica", "/AlwaysEmbed [/Helvetica] /SubsetFonts false", "Helvetica Type 1C yes no;"},
        {"Palatino-Roman", "", "Palatino-Roman Type 1C yes yes;"},
        {"Palatino-Roman", "/NeverEmbed [/Palatino-Roman]", "Palatino-Roman Type 1 no no;"},
        {"Palatino-Roman", "/EmbedAllFonts false", "Palatino-Roman Type 1 no no;"},
        {"Symbol", "/NeverEmbed [/Symbol]", "Symbol Type 1C yes yes;"},
        {"My_Font", "/ReplaceUnderscoresInFontnames true", "My.Font Type 1C yes yes;"},
        {"Signs", "/NeverEmbed [/Palatino-Roman]", "Palatino-Roman Type 1C yes yes;"},
        // Its stand-in has widths that fit no other font.
        {"NoSuchFont", "", "NoSuchFont Type 1C yes yes;"},
    };
    // The definition of Signs precedes every job, though just one case selects it. It must not
    // change the result for the others.
    for (const auto& c : cases) {
        const PDFFile file = distil(signs + "/" + c.font + " 10 selectfont 9 9 moveto (ab) show", c.parameters);
        EXPECT_EQ(file.complaints() + fontsOf(file), c.fonts) << c.parameters;
    }
}

// Readers fit their substitute by letters such as m, which the text may not have. They know the standard fonts.
TEST(DistillerText, fontsThatAreNotEmbeddedTellTheWidthsOfUnusedLetters) {
    // The text has `a` and `c`, so `b` is an unused letter within the range of codes and `d` is
    // one beyond it.
    const auto widths = [](const std::string& font) {
        return distil("/" + font + " 10 selectfont 9 9 moveto (ac) show", "/EmbedAllFonts false").text();
    };
    // The widths of `b` and `d`, 553 and 611, are there too.
    EXPECT_PRED_FORMAT2(IsSubstring, "500 553 444 611", widths("Palatino-Roman"));
    // For a standard font the range ends at the last code shown, and the unused `b` has a 0.
    EXPECT_PRED_FORMAT2(IsSubstring, "/Widths [ 556 0 500 ]", widths("Helvetica"));
}

// Each round copies the font, gives it two codes and drops it with restore. Codes 0 and 1 mean
// other glyphs each time, so the file's font must assign codes of its own for the glyphs to fit in
// one.
TEST(DistillerText, oneProgramIsOneFontHoweverItIsEncoded) {
    const std::string job = R"(
        /recode { /Palatino-Roman findfont dup length dict copy dup /Encoding 4 -1 roll put /R exch definefont } def
        [[/a /b] [/b /abreve] [/fi /a]] { save exch recode 20 scalefont setfont 9 9 moveto <0001> show showpage restore }
        forall)";
    const PDFFile file = distil(job);
    EXPECT_EQ(file.complaints() + fontsOf(file), "Palatino-Roman Type 1C yes yes;");
    // The text of the third page, with the ligature, isn't compared.
    EXPECT_PRED_FORMAT2(IsSubstring, "ab bă ", wordsOf(file));
    // Here the output of pdffonts is unfiltered, so tags and object numbers must also come out the
    // same when the same job runs twice.
    EXPECT_EQ(file.run("pdffonts $F"), distil(job).run("pdffonts $F"));
}

// A simple font has 256 codes. The loop goes through 300 entries of CharStrings, passing over H,
// so the codes run out and a second font begins. H comes last and falls into that one.
TEST(DistillerText, moreGlyphsThanCodesShareOneProgram) {
    // The last glyph has its code in the second font.
    const PDFFile file = distil(R"(<< /PageSize [20 20] >> setpagedevice
        /Palatino-Roman 0.1 selectfont 1 1 moveto 0 currentfont /CharStrings get
        { pop dup /H eq { pop } { glyphshow } ifelse 1 add dup 300 eq { exit } if } forall pop
        /Palatino-Roman 20 selectfont 2 4 moveto /H glyphshow)");
    EXPECT_EQ(file.complaints() + fontsOf(file), "Palatino-Roman Type 1C yes yes;Palatino-Roman Type 1C yes yes;");
    // Both fonts refer to the same embedded program, so it is stored once.
    EXPECT_EQ(countOf(file.text(), "/FontFile3"), 1);
    // The other glyphs have a size of 0.1 and hardly leave a mark, so these pixels come from the
    // H. They would be missing if the second font led to the wrong glyph.
    EXPECT_GT(countOf(file.picture(), "#"), 20);
}

// Glyphs made with setcachedevice go into a Type 3 font once and are then shown as text. The `c`
// sets a colour and has to be drawn in place, which splits the string around it.
TEST(DistillerText, glyphProceduresAreKeptOnce) {
    // The first `a` and `b` lie outside the clip, which must not cut what is kept of them.
    const PDFFile file = distil(squares + R"(<< /PageSize [24 2] >> setpagedevice /Squares 2 selectfont
        gsave 0 0 1 1 rectclip -50 0 moveto (ab) show grestore 1 0 0 setrgbcolor 0 0 moveto (abcab) show)");
    EXPECT_EQ(file.complaints() + fontsOf(file), "[none] Type 3 yes no;");
    // One d1 each for `a` and `b`, however often they are shown.
    EXPECT_EQ(countOf(file.text(), " d1 "), 2);
    // These are the two halves of (abcab). The text outside the clip adds none.
    EXPECT_EQ(countOf(file.content(), "(ab)Tj"), 2);
    // At size 2 a glyph is 2 pixels wide and moves on by 4. The kept ones take the red of the
    // page, while the `c` keeps its own green.
    EXPECT_EQ(file.picture().substr(0, 21), "RR..RR..GG..RR..RR...");
}

// Each case is drawn twice, as text and as filled outlines, and the two must cover the same
// places. This catches wrong widths, origins and matrices in the embedded fonts, which would shift
// or distort the text alone.
TEST(DistillerText, embeddedGlyphsLieWhereTheirOutlinesDo) {
    const struct {
        const char *font, *text, *fonts, *words;
    } cases[] = {
        {"/Palatino-Roman", "(AB)", "Palatino-Roman Type 1C yes yes;", "AB"},
        {"/Serif", "(\\304B)", "Serif TrueType yes yes;", "ÄB"},
        {"/C /Identity-H [/SerifCID] composefont pop /C", "<00020001>", "SerifCID CID TrueType yes yes;", "ÄB"},
        {"/C /Identity-V [/SerifCID] composefont pop /C", "<00020001>", "SerifCID CID TrueType Identity-V yes yes;",
         "Ä"},
    };
    const std::string fonts = trueTypeFont() + "<< /PageSize [160 160] >> setpagedevice ";
    for (const auto& c : cases) {
        // The matrix slants the letters along both axes. The string and the distances 3 0 stay on
        // the stack for what is appended: ashow in one file, the loop over outlines in the other.
        const std::string start = fonts + c.font + " [50 5 8 50 0 0] selectfont 40 110 moveto 3 0 " + c.text;
        const PDFFile text = distil(start + " ashow");
        EXPECT_EQ(text.messages + text.complaints() + fontsOf(text), c.fonts);
        EXPECT_PRED_FORMAT2(IsSubstring, c.words, wordsOf(text));
        // Only the glyphs in use may be embedded. A file with the whole TrueType font takes more
        // than 100,000 bytes.
        EXPECT_LT(text.bytes.size(), 9000U) << c.font;

        // Ten characters of source are the hexadecimal strings, such as <00020001>, whose codes
        // have two bytes. The others have one byte per code.
        const std::string letters = std::string(c.text).size() == 10 ? "2" : "1";
        // The loop does what ashow does: it takes one code from the string, adds its outline to
        // the path and moves on by the same 3 0. The `clear` removes the string and the distances.
        const PDFFile outlines = distil(start + " 0 " + letters + " 2 index length 1 sub { 1 index exch " + letters +
                                        " getinterval false charpath 2 index 2 index rmoveto } for eofill clear");
        const std::string a = text.picture(), b = outlines.picture();
        // Two empty pages would agree as well, so there must be something to compare.
        EXPECT_GT(countOf(a, "#"), 200) << c.font;
        EXPECT_EQ(strayPixels(a, b) + strayPixels(b, a), 0) << c.font;
    }
}

TEST(DistillerText, lettersBelowEachOtherHaveTheirDistanceInCommon) {
    // Without /AutoRotatePages /None the page might be turned to suit vertical text, and the two
    // files could no longer be compared.
    const auto distilUpright = [start = trueTypeFont() + R"(<< /PageSize [160 160] >> setpagedevice
        /C /Identity-V [/SerifCID] composefont pop /C 20 selectfont 40 150 moveto )"](const char* job) {
        return distil(start + job, "/AutoRotatePages /None");
    };
    const PDFFile text = distilUpright("0 -4 <0002000100010001> ashow");
    // In vertical writing the extra distance goes down, so it stays negative: -4 points at size 20
    // give -0.2. One Tc serves the whole string instead of a number between each pair of letters.
    EXPECT_PRED_FORMAT2(IsSubstring, "-0.2 Tc <0002000100010001>Tj 0 Tc", text.content());
    // The same column as outlines: charpath moves the current point by the height of the letter
    // and rmoveto adds the 4 points of ashow.
    const PDFFile outlines =
        distilUpright("[<0002> <0001> <0001> <0001>] { false charpath 0 -4 rmoveto } forall eofill");
    const std::string a = text.picture(), b = outlines.picture();
    EXPECT_GT(countOf(a, "#"), 100);
    EXPECT_EQ(strayPixels(a, b) + strayPixels(b, a), 0);
}

TEST(DistillerText, outlinesJoinedWithOtherShapesStayAPath) {
    // The lines after charpath belong to the same path as the letter, and text can't express their
    // common filling.
    const PDFFile file = distil("/Helvetica 20 selectfont 9 9 moveto (l) false charpath 0 0 lineto 50 0 lineto fill");
    EXPECT_PRED_FORMAT2(IsNotSubstring, "BT", file.content());
}

// The names in the fonts are those the driver made up. Real names, Unicode values and Panose
// numbers come from HostFontInfo, found through OrigFontName for the first font and through
// dist_font_signature for the TrueType ones.
TEST(DistillerText, theHostNamesTheFontsOfDrivers) {
    // The table gidtounicode has two bytes per glyph. The name /MSTT31c5ab01 ends in 01, so the
    // code 97 is glyph 256 + 97, whose entry at byte 706 is 0416, the letter Ж.
    const PDFFile file = distil(trueTypeFont() + squares + R"(
        true setglobal /HostFontInfo /Generic /Category findresource dup length dict copy /Category defineresource pop
        false setglobal
        /FontNameToSignature << /fontname_6 << /Plain /plain >> >> /HostFontInfo defineresource pop
        /plain << /gidtounicode 1024 string dup 256 97 add 2 mul <0416> putinterval >> /HostFontInfo defineresource pop
        /P /Squares findfont dup length dict copy dup begin /FontName /MSTT31c5ab01 def /OrigFontName (Plain,Bold) def
            /OrigFontType /TrueType def end definefont 10 scalefont setfont 9 90 moveto (a) show

        /Serif findfont dup length dict copy dup /FontName /TT1Ao00 put /T exch definefont
        null dist_font_signature cvn << /psfontname (RealSerif)
            /os2_familyclass 0 /os2_panose <02060603050605020204> >> /HostFontInfo defineresource pop pop
        dup length dict copy /U exch definefont 10 scalefont setfont 9 9 moveto (B) show
        /SerifCID /CIDFont findresource dup length dict copy dup /CIDFontName /TT1Ao01 put /V exch /CIDFont defineresource
        10 scalefont setfont 9 50 moveto 1 glyphshow)");
    // Only the copy of /Serif has an entry under its signature, but the CID font made from the
    // same data gets the real name as well.
    EXPECT_EQ(file.messages + fontsOf(file),
              "[none] Type 3 yes no;RealSerif TrueType yes yes;RealSerif CID TrueType yes yes;");
    EXPECT_EQ(wordsOf(file), "Ж B B ");
    EXPECT_PRED_FORMAT2(IsSubstring, "/Panose <080002060603", file.text());
}

// The driver splits a large font into pieces of 256 glyphs. Both strings are (a), and the end of
// the piece's name tells them apart: 00 makes it glyph 97, or あ, and 01 makes it glyph 353, or い.
TEST(DistillerText, piecesOfAHostsFontForEastAsiaBecomeOneCIDFont) {
    const std::string job = R"(
        true setglobal /HostFontInfo /Generic /Category findresource dup length dict copy /Category defineresource pop
        false setglobal
        /FontNameToSignature << /fontname_6 << /Mincho /m >> >> /HostFontInfo defineresource pop
        /m << /psfontname (MS-Mincho) /cidcharset /Adobe-Japan1-2 /os2_familyclass 261 /os2_panose <02020609040205080304>
              /gidtounicode 1024 string dup 97 2 mul <3042> putinterval dup 256 97 add 2 mul <3044> putinterval
           >> /HostFontInfo defineresource pop
        /piece { findfont dup length dict copy dup begin exch /FontName exch def /Embedded true def
                 /OrigFontName (Mincho,Bold) def /OrigFontType /TrueType def end /P exch definefont 10 scalefont setfont } def
        9 9 moveto /MSTT31c5ab00 /Courier piece (a) show /MSTT31c5ab01 /Courier-Bold piece (a) show)";
    const PDFFile file = distil(job);
    // The substitute's outlines, from Courier, aren't embedded. The font is named after
    // psfontname, with the style from OrigFontName.
    EXPECT_EQ(file.messages + fontsOf(file), "MS-Mincho,Bold CID TrueType 90ms-RKSJ-H no no;");
    EXPECT_EQ(wordsOf(file), "あい ");
    // The two letters are CIDs 843 and 845 and share Courier's width of 600. The Panose entry
    // starts with the family class: 261 is 0105 in hexadecimal.
    for (const char* part : {"/Ordering (Japan1)", "/W [ 843 845 600 ]", "/Flags 262151", "/Panose <0105020206"})
        EXPECT_PRED_FORMAT2(IsSubstring, part, file.text());
    // The list has the name without its style, and that is enough for ",Bold" to be embedded too.
    EXPECT_PRED_FORMAT2(IsSubstring, "FontFile3", distil(job, "/AlwaysEmbed [/MS-Mincho]").text());
}

TEST(DistillerText, missingFontsForEastAsiaAreShownThroughCMapsThatReadersHave) {
    const std::string font =
        trueTypeFont() +
        "/J << common /CIDFontType 2 /CIDFontName /J /CIDCount 999 /GDBytes 2 /CIDMap 2 /Embedded false " +
        "/CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 6 >> >> /CIDFont defineresource ";
    // Level 1.4 gets a UCS2 map and 1.5 a UTF16 one. A CMap that the job chose itself is kept, and
    // the `pop` makes way for it by removing the font that defineresource left. CIDs 34 and 264
    // are both an A, but 264 is reached through a different map.
    const struct {
        const char *level, *show, *fonts, *codes;
    } cases[] = {
        {"1.4", "10 scalefont setfont 9 9 moveto 34 glyphshow", "J CID TrueType UniJIS-UCS2-H no no;", "<0041>Tj"},
        {"1.5", "10 scalefont setfont 9 9 moveto 34 glyphshow", "J CID TrueType UniJIS-UTF16-H no no;", "<0041>Tj"},
        {"1.5", "pop /C /90msp-RKSJ-H [/J] composefont 10 scalefont setfont 9 9 moveto (A A) show",
         "J CID TrueType 90msp-RKSJ-H no no;", "(A A)Tj"},
        {"1.4", "10 scalefont setfont 9 9 moveto 264 glyphshow", "J CID TrueType 90ms-RKSJ-H no no;", "(A)Tj"},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(font + c.show, std::string("/CompressObjects /Off /CompatibilityLevel ") + c.level);
        EXPECT_EQ(file.messages + fontsOf(file), c.fonts) << c.show;
        EXPECT_PRED_FORMAT2(IsSubstring, c.codes, file.content()) << c.show;
        // One letter is enough here, as one of the cases shows more than the A.
        EXPECT_EQ(wordsOf(file).substr(0, 1), "A") << c.show;
    }
    // The parameter fills in when the job's font tells no style of its own.
    EXPECT_PRED_FORMAT2(IsSubstring, "/Panose <000102030405060708090a0b>",
                        distil(font + cases[0].show, "/DefaultPanoseStyle <000102030405060708090a0b>").text());
}

TEST(DistillerText, nothingShowsThroughTheOutlineOfBlanks) {
    // The outline of blanks is empty, so clipping to it must hide everything. If the clip were
    // dropped for having no shape, the rectangle would appear.
    EXPECT_PRED_FORMAT2(
        IsNotSubstring, "re f",
        distil("/Helvetica 20 selectfont 9 9 moveto (  ) false charpath clip 0 0 50 50 rectfill").content());
}

// Filling, stroking or clipping by the outline of letters becomes text with a rendering mode: 1
// strokes, 2 fills and strokes, 3 is invisible, 7 clips. Where that would look different, a path
// remains, as with dashes or added lines.
TEST(DistillerText, outlinesOfTextStayText) {
    // Under "2 1 scale" the pen is an ellipse, so a cm has to stretch it by the root of 2 one way
    // and shrink it the other. The text matrix undoes this: 20 becomes 14.1421 and 28.2843.
    // StrokeWidth 25 is in thousandths of the size, so 0.5 at size 20. Where a clip repeats text
    // already shown, the clip is a path and just the letters not yet shown are added invisibly:
    // `b` starts at 9 + 11.12 = 20.12.
    const struct {
        const char *job, *content;
    } cases[] = {
        {"(ab) false charpath 2 setlinewidth stroke", "2 w BT /F0 1 Tf 20 0 0 20 9 9 Tm 1 Tr (ab)Tj ET"},
        {"(ab) false charpath 2 1 scale stroke",
         "cm BT /F0 1 Tf 14.1421 0 0 28.2843 6.364 12.7279 Tm 1 Tr (ab)Tj ET Q"},
        {"(a) false charpath reversepath fill", "20 0 0 20 9 9 Tm (a)Tj"},
        {"(ab) false charpath clip 0 0 50 50 rectfill",
         "q BT /F0 1 Tf 20 0 0 20 9 9 Tm 7 Tr (ab)Tj ET 0 Tr 0 0 50 50 re f Q"},
        {"(a) false charpath clip 9 9 moveto (b) show", "7 Tr (a)Tj ET 0 Tr BT 20 0 0 20 9 9 Tm (b)Tj"},
        {"gsave (ab) false charpath clip grestore", "q BT /F0 1 Tf 20 0 0 20 9 9 Tm 7 Tr (ab)Tj ET 0 Tr Q"},
        {"(ab) show 9 9 moveto (ab) false charpath clip 0 0 50 50 rectfill", "(ab)Tj ET q 19.7 9.98 m"},
        {"(a) show 9 9 moveto (ab) false charpath clip 0 0 50 50 rectfill",
         "(a)Tj ET q BT 20 0 0 20 20.12 9 Tm 3 Tr (b)Tj ET 19.7 9.98 m"},
        {"currentfont dup length dict copy dup /PaintType 2 put dup /StrokeWidth 25 put /H exch definefont setfont (a) "
         "show",
         "0.5 w BT /F0 1 Tf 20 0 0 20 9 9 Tm 1 Tr (a)Tj ET"},
        // Dashes are for the job's own lines.
        {"currentfont dup length dict copy dup /PaintType 2 put dup /StrokeWidth 25 put /H exch definefont setfont "
         "[3] 0 setdash (a) show 0 0 moveto 9 0 lineto stroke",
         "0.5 w BT /F0 1 Tf 20 0 0 20 9 9 Tm 1 Tr (a)Tj ET [3]0 d"},
        // Readers stroke text with a round pen.
        {"currentfont dup length dict copy dup /PaintType 2 put dup /StrokeWidth 25 put /H exch definefont "
         "[ 1 0 0 3 0 0 ] makefont setfont (l) show",
         "q 0.57735 0 0 1.73205 0 0 cm"},
        {"3 dist_settextrendermode ( ) show 2 dist_settextrendermode (a) show", "9 9 Tm 3 Tr ( )Tj 2 Tr (a)Tj ET"},
        {"(l) false charpath 5 5 lineto stroke", " l S"},
        {"(l) false charpath [3] 0 setdash stroke", " re S"},
        {"(l) show 9 9 moveto (l) false charpath << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray "
         "/Coords [0 0 9 9] /Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> >> matrix makepattern setpattern "
         "stroke",
         "(l)Tj ET /Pattern CS /PT0 SCN"},
        // The same glyphs filled and stroked are one mark, unless the strokes of neighbours touch.
        {"(ab) show 9 9 moveto (ab) true charpath 1 0 0 setrgbcolor 0.1 setlinewidth stroke",
         "9 9 Tm 1 0 0 RG 0.1 w 2 Tr (ab)Tj ET"},
        {"(ab) show 9 9 moveto (ab) true charpath 5 setlinewidth stroke", "9 9 Tm 5 w 2 Tr (ab)Tj ET"},
        {"(ab) show 9 9 moveto (ab) true charpath 1 0 0 setrgbcolor 5 setlinewidth stroke",
         "(ab)Tj ET 1 0 0 RG 5 w BT 20 0 0 20 9 9 Tm 1 Tr (ab)Tj"},
        {"(ab) show 9 9 moveto (a) true charpath 0.1 setlinewidth stroke",
         "(ab)Tj ET 0.1 w BT 20 0 0 20 9 9 Tm 1 Tr (a)Tj"},
        {"(ab) show 20.12 9 moveto (b) true charpath 0.1 setlinewidth stroke", "(a)Tj 0.1 w 2 Tr (b)Tj ET"},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(std::string("false setstrokeadjust /Helvetica 20 selectfont 9 9 moveto ") + c.job);
        // The messages are added so that an error of the job shows up in the failure. They don't
        // fail a case by themselves.
        EXPECT_PRED_FORMAT2(IsSubstring, c.content, file.content() + file.messages) << c.job;
    }
}

TEST(DistillerText, trueTypeFontsNameTheirEncoding) {
    // The A has code 65 in both standard encodings, so the Ä decides: 196 is its code in WinAnsi
    // and 128 in MacRoman. Codes 66 and 67 fit neither, so the file needs a ToUnicode map to keep
    // the text.
    const struct {
        const char *codes, *text, *encoding;
    } cases[] = {
        {"dup 65 /A put dup 196 /Adieresis put", "<41c4>", "/Encoding /WinAnsiEncoding"},
        {"dup 65 /A put dup 128 /Adieresis put", "<4180>", "/Encoding /MacRomanEncoding"},
        {"dup 66 /A put dup 67 /Adieresis put", "<4243>", "/ToUnicode"},
    };
    // This holds the picture of the case before. Whichever way a font is encoded, the same two
    // letters must be drawn.
    std::string picture;
    for (const auto& c : cases) {
        const PDFFile file = distil(trueTypeFont() + "/T << /Encoding [256 {/.notdef} repeat] " + c.codes +
                                    " common >> definefont 40 scalefont setfont 9 9 moveto " + c.text + " show");
        EXPECT_PRED_FORMAT2(IsSubstring, c.encoding, file.text());
        EXPECT_EQ(wordsOf(file), "AÄ ") << c.encoding;
        EXPECT_GT(countOf(file.picture(), "#"), 100);
        if (!picture.empty())
            EXPECT_EQ(file.picture(), picture) << c.encoding;
        picture = file.picture();
    }
}

// Readers would show the Windows character of a code that the font's own tables lack.
TEST(DistillerText, codesWithoutAGlyphShowTheSignForOne) {
    // The font has three glyphs. Code c4 is .notdef in its encoding, but stands for Ä in the
    // Windows one, so a wrong choice would show a letter here instead of the sign.
    const auto picture = [](const std::string& text) {
        return distil("<< /TrueTypeNotDef true >> setuserparams " + trueTypeFont() +
                      "/T << /Encoding [256 {/.notdef} repeat] dup 67 /Adieresis put dup 68 /ydieresis put "
                      "/CharStrings << /.notdef 0 /Adieresis 134 /ydieresis 193 >> common >> "
                      "definefont 40 scalefont setfont 9 9 moveto " +
                      text)
            .picture();
    };
    const std::string both = picture("<43c4> show");
    // The sign for a missing glyph leaves marks of its own beside the Ä.
    EXPECT_GT(countOf(both, "#"), countOf(picture("<43> show"), "#"));
    // Code 01 has no Windows character to confuse it with, so the same picture proves that c4
    // shows the sign.
    EXPECT_TRUE(both == picture("<4301> show"));
    EXPECT_TRUE(picture("/.notdef glyphshow <44> show") == picture("<0144> show")); // It may come without a code.
}

TEST(DistillerText, wholeTrueTypeFonts) {
    // Without subsetting the name has no tag and the file holds the whole font, far above the
    // 9,000 bytes that subsets stay below.
    const PDFFile file = distil(trueTypeFont() + "/Serif 10 selectfont 9 9 moveto (AB) show", "/SubsetFonts false");
    EXPECT_EQ(fontsOf(file) + wordsOf(file), "Serif TrueType yes no;AB ");
    EXPECT_GT(file.bytes.size(), 100000U);
}

// The CIDs are the numbers of the glyphs, and only the file's own character map tells what they stand for.
TEST(DistillerText, wholeTrueTypeFilesTellTheTextOfTheirCIDFonts) {
    // `piece` hands out the strings of sfnts one by one and then an empty one, which ends the data
    // for the filter. The codes 0024, 0044 and 0086 are glyphs 36, 68 and 134.
    const PDFFile file = distil(trueTypeFont() + R"(
        /n 0 def /piece { n sfnts length lt { sfnts n get /n n 1 add def } { () } ifelse } def
        /Own << /DataSource { piece } 0 () /SubFileDecode filter /CIDFont true >> definesfntfontset 0 get
        /CIDFont defineresource pop
        /C /Identity-H [/Own] composefont 10 scalefont setfont 9 9 moveto <002400440086> show)");
    EXPECT_EQ(wordsOf(file), "AaÄ ");
}

// The copy draws the same glyphs, but says that its A stands for an X.
TEST(DistillerText, copiesOfAFontHaveTheirOwnText) {
    // FID is removed so that the copy can be defined as a font of its own. The map has both /A and
    // 1 as keys, as one case finds the glyph by name and the other by CID.
    const std::string copy = R"( findresource dup length 2 add dict copy dup /FID undef
        dup /FontInfo << /GlyphNames2Unicode << /A <0058> 1 <0058> >> >> put )";
    const struct {
        std::string job, words;
    } cases[] = {
        {"/Copy /Serif /Font" + copy + "definefont pop /say { 10 selectfont (A) show } def /Serif", "A X A "},
        {"/Copy /SerifCID /CIDFont" + copy +
             "/CIDFont defineresource pop /say { /C /Identity-H 3 -1 roll 1 array astore "
             "composefont 10 scalefont setfont <0001> show } def /SerifCID",
         "B X B "},
    };
    // The order is original, copy, original. The last showing proves that the copy's text hasn't
    // replaced that of the font it shares its outlines with.
    for (const auto& [job, words] : cases)
        EXPECT_EQ(wordsOf(distil(trueTypeFont() + job + " dup 9 9 moveto say 40 9 moveto /Copy say 70 9 moveto say")),
                  words);
}

// Glyph 36, the A, is a square of 1,000 units that comes with its own width and bearing.
TEST(DistillerText, trueTypeFontsWithMetricsInTheirGlyphsNeedNoOthers) {
    // With MetricsCount 2 the width and bearing precede the glyph's data. The string that `search`
    // returns shares its memory with sfnts, so putinterval renames the hhea table in the font
    // itself, and the usual source of widths is gone.
    const PDFFile file = distil(trueTypeFont() + R"(
        /T /Serif findfont dup length 3 add dict copy dup /MetricsCount 2 put
            dup /GlyphDirectory << 0 <00000000> 36 <
                05dc0000 0001 0000 0000 03e8 03e8 0003 0000 01010101 0000 03e8 0000 fc18 0000 0000 03e8 0000 > >> put
            dup /sfnts [ 2 index /sfnts get aload pop ] put
            dup /sfnts get 0 get (hhea) search pop pop 0 (none) putinterval pop
        definefont 20.48 scalefont setfont 10 10 moveto (A) show)");
    EXPECT_EQ(file.messages + fontsOf(file) + wordsOf(file), "Serif TrueType yes yes;A ");
    // At size 20.48 and 2,048 units to the em, 1,000 units are 10 pixels, so the square has 100.
    // Taking the metrics for outline data would spoil it.
    EXPECT_EQ(countOf(file.picture(), "#"), 100);
}

// The driver's font has pictures of glyphs, by codes of its own.
TEST(DistillerText, fontsMayStandForTheTrueTypeFontBehindThem) {
    // ReverseCMap turns the driver's codes into those of the real font: 97 becomes 65 and 98
    // becomes 66, so (ab) reads as AB.
    const std::string job = trueTypeFont() + squares + R"(
        /codes 256 string dup 97 65 put dup 98 66 put def
        /like { findfont dup length 5 add dict copy dup /ReverseCMap codes put } def
        /show2 { /P exch definefont 10 scalefont setfont 9 9 moveto (ab) show } def )";
    // The advances of the driver's font remain. Those of Squares are 20 points at size 10, which a
    // reader takes for separate words, hence "A B ". An alias that names no font leaves the Type 3
    // font and its own codes in place.
    const struct {
        const char *job, *fonts, *words;
    } cases[] = {
        {"/Squares like dup /DistillerAlias /Serif put show2", "Serif TrueType yes yes;", "A B "},
        {"/Courier like dup /DistillerAlias /Serif put show2", "Serif TrueType yes yes;", "AB "},
        {"/Squares like dup /DistillerAlias /Missing put show2", "[none] Type 3 yes no;", "ab "},
        // Glyph 36 of the TrueType font is an A.
        {"/codes 256 string def /Squares like dup /DistillerAlias (Serif) put dup /distNTfont 5 put dup /Page 1 put "
         "/Serif findfont /CharStrings get dup /A 256 97 add put /B 256 98 add put show2",
         "Serif TrueType yes yes;", ""},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(job + c.job);
        EXPECT_EQ(file.messages + file.complaints() + fontsOf(file), c.fonts) << c.job;
        // An empty entry means that the text isn't checked, not that there should be none.
        if (*c.words)
            EXPECT_EQ(wordsOf(file), c.words) << c.job;
    }
}

TEST(DistillerText, proceduresThatShowOtherFontsAreTextOfThose) {
    // `begin1` stores the character code in the string `one`, so a procedure can show the same
    // code in another font. The entry T42Name points to Serif; the cases that draw with Helvetica
    // remove it first.
    const std::string job = trueTypeFont() + R"(
        /define { /proc exch def << /FontType 3 /FontMatrix matrix /FontBBox [0 0 0 0] /Encoding StandardEncoding
                  /BuildChar /proc load /T42Name /Serif /T42Font /Serif findfont >> } def
        /one 1 string def /begin1 { one 0 3 -1 roll put pop 0.7 0 0 0 0.7 0.7 setcachedevice 0 0 moveto } def
        /run { /W exch definefont 20 scalefont setfont 9 9 moveto (AB) show } def )";
    // The second case stroked the outline of the very character asked for, so it becomes Helvetica
    // text with mode 1. The third draws an x whatever the code, and calling that A or B in
    // Helvetica would be wrong.
    const struct {
        const char *job, *fonts, *content;
    } cases[] = {
        {"{ begin1 /Serif findfont setfont one show } define run", "Serif TrueType yes yes;", "(A"},
        {"{ begin1 /Helvetica 1 selectfont one false charpath 0.05 setlinewidth stroke } define dup /T42Name undef run",
         "Helvetica Type 1 no no;", "1 Tr"},
        // Another character's outline is just a drawing.
        {"{ begin1 /Helvetica 1 selectfont (x) false charpath 0.05 setlinewidth stroke } define dup /T42Name undef run",
         "[none] Type 3 yes no;", "(AB)Tj"},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(job + c.job);
        EXPECT_EQ(file.messages + file.complaints() + fontsOf(file), c.fonts) << c.job;
        EXPECT_PRED_FORMAT2(IsSubstring, c.content, file.content()) << c.job;
    }
}

// Their marks may differ from one showing to the next, so no font keeps them.
TEST(DistillerText, glyphsThatAreDrawnInPlaceAreFoundOnce) {
    // Both alphabets use setcharwidth without a cache, the first with colours and the second
    // showing Helvetica from within. The letter must be found once, not once for the outer font
    // and again for the inner one.
    const PDFFile file = distil("<< /PageSize [70 70] >> setpagedevice"
                                R"(
        /letter { /P exch def /Font3 << /FontType 3 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 700 700]
                  /Encoding StandardEncoding /BuildChar /P load >> definefont pop } def
        { exch pop 600 0 setcharwidth 97 eq { 1 0 0 } { 0 0 1 } ifelse setrgbcolor 0 0 500 700 rectfill } letter
        /Font3 20 selectfont 20 50 moveto (ab) show
        { exch pop 600 0 setcharwidth /Helvetica 1000 selectfont 0 0 moveto ( ) dup 0 4 -1 roll put show } letter
        /Font3 20 selectfont 20 20 moveto (cd) show showpage)");
    EXPECT_EQ(file.messages + file.complaints() + wordsOf(file), "ab cd ");
    // The `a` is a red rectangle of 10 by 14 pixels, 140 in all, so it must still be drawn beside
    // the text that makes it searchable.
    EXPECT_GT(countOf(file.picture(), "R"), 100);
}

TEST(DistillerText, visibleTextDoesNotRelyOnTheWidthsOfInvisibleGlyphs) {
    // The `a` sets a colour and is drawn in place, with invisible text over it. The `b` is visible
    // and gets its own position, 600 thousandths or 0.6 further on, instead of following from the
    // width of the `a`.
    EXPECT_PRED_FORMAT2(IsSubstring, "0.6 0 Td 0 Tr (b)Tj",
                        distil(R"(
        /Font3 << /FontType 3 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 700 700] /Encoding StandardEncoding
                  /BuildChar { exch pop 97 eq { 600 0 setcharwidth 1 0 0 setrgbcolor }
                                              { 600 0 0 0 500 700 setcachedevice } ifelse 0 0 500 700 rectfill }
        >> definefont pop
        /Font3 20 selectfont 20 50 moveto (ab) show)")
                            .text());
}

TEST(DistillerText, optionsKeepWhatIsUsuallyLeftOut) {
    // The number is the bit to set. In the first case `a` ends at 15 and the blanks start at 40,
    // so 25 points at size 10 make -2500.
    const struct {
        int option;
        const char *job, *kept;
    } cases[] = {
        {28, "/Courier 10 selectfont 9 9 moveto (a) show 40 9 moveto (  ) show", "-2500( )"},
        {29,
         "/Squares findfont dup length dict copy dup /FontBBox [0 -9 300 200] put /P exch definefont 10 scalefont "
         "setfont 9 9 moveto (a) show",
         "/FontBBox [ 0 -9 300 200 ]"},
    };
    for (const auto& c : cases) {
        const std::string option = "/OffDrunOptimizations " + std::to_string(1 << c.option);
        // Without the option the same job must lack the part, or the next check would prove
        // nothing.
        EXPECT_PRED_FORMAT2(IsNotSubstring, c.kept, distil(squares + c.job).text());
        EXPECT_PRED_FORMAT2(IsSubstring, c.kept, distil(squares + c.job, option).text());
    }
}

TEST(DistillerText, aSitesOwnCollectionBringsItsCharacters) {
    // The file's name consists of registry, ordering and the supplement in three digits. It must
    // be written before the glyph is shown, as that is when the collection's map is needed. Its
    // content then appears as it is in a stream of the PDF file.
    EXPECT_PRED_FORMAT2(IsSubstring, "stream site's own",
                        distil(trueTypeFont() + R"(
        << /Password () /GenericResourceDir (%ram%) >> setsystemparams
        (%ram%CMap/Acme-Signs-002) (w) file dup (site's own) writestring closefile
        /S << common /CIDFontType 2 /CIDFontName /S /CIDCount 99 /GDBytes 2 /CIDMap 2
              /CIDSystemInfo << /Registry (Acme) /Ordering (Signs) /Supplement 2 >> >> /CIDFont defineresource
        10 scalefont setfont 9 9 moveto 34 glyphshow)")
                            .text());
}

TEST(DistillerText, codesOfAReversedMap) {
    // The map goes from code to code by way of the glyph's name: 2 stands for /a, which the
    // encoding has at 7. Code 3 has no entry and gives 0.
    EXPECT_EQ(
        distil("[ 256 { /x } repeat ] dup 7 /a put << 2 /a >> distreversecmap dup 2 get = 3 get = 0 0 1 1 rectfill")
            .messages,
        "7\n0\n");
}

} // namespace
