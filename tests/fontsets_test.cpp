// Fonts from TrueType and CFF data: in Type 42 dictionaries, and as whole files.
#include "pdftext.h"
#include "psfonts.h"
#include "platform/testhost.h"
#include "rip/fonts/cff/writer.h"

#include <ctime>
#include <map>

namespace {

// Big-endian numbers of 16 bits.
std::string words(std::initializer_list<size_t> values) {
    std::string bytes;
    for (size_t v : values)
        bytes += {static_cast<char>(v >> 8), static_cast<char>(v)};
    return bytes;
}

std::string hex(std::string_view bytes) {
    std::string digits;
    for (unsigned char c : bytes)
        digits += {"0123456789abcdef"[c >> 4], "0123456789abcdef"[c & 15]};
    return digits;
}
std::string literal(std::string_view bytes) { return " <" + hex(bytes) + "> "; }

// A square of this size at 0 0, in an em of 1000 units.
std::string square(size_t size, const std::string& instructions = {}) {
    return words({1, 0, 0, size, size, 3, instructions.size()}) + instructions + "\1\1\1\1" +
           words({0, size, 0, 0x10000 - size, 0, 0, size, 0});
}

// A table "cmap" with the glyphs of Unicode characters. Each is a segment of its own.
std::string characterMap(const std::map<size_t, size_t>& glyphs) {
    std::string codes, deltas;
    for (const auto& [code, glyph] : glyphs) {
        codes += words({code});
        deltas += words({0x10000 + glyph - code});
    }
    codes += words({0xffff});
    deltas += words({1});
    return words({0, 1, 3, 1, 0, 12, 4, 16 + 4 * codes.size(), 0, codes.size(), 0, 0, 0}) + codes + words({0}) + codes +
           deltas + std::string(codes.size(), 0);
}

using Tables = std::map<std::string, std::string>;

// Glyph n is a square of 100 (n + 1) units, and as wide. A is glyph 1, B glyph 2, and the kana "a" and the fullwidth
// opening parenthesis are glyph 3. Empty tables among the changes are left out.
Tables tables(Tables changes = {}, const std::string& name = "Own") {
    Tables own{{"head",
                words({1, 0, 0, 0, 0, 0, 0, 0, 0, 1000}) + std::string(16, 0) + words({0, 0, 500, 400, 0, 0, 0, 0, 0})},
               {"hhea", std::string(34, 0) + words({5})},
               {"maxp", words({1, 0, 5, 4, 1, 0, 0, 2, 0, 0, 0, 0, 8, 0, 0, 0})},
               {"name", words({0, 1, 18, 1, 0, 0, 6, name.size(), 0}) + name},
               {"post", words({3, 0}) + std::string(28, 0)},
               {"cmap", characterMap({{'A', 1}, {'B', 2}, {0x3042, 3}, {0xff08, 3}})},
               {"loca", words({0})}};
    for (size_t size = 100; size <= 500; size += 100) {
        own["glyf"] += square(size);
        own["loca"] += words({own["glyf"].size() / 2});
        own["hmtx"] += words({size, 0});
    }
    changes.merge(own);
    std::erase_if(changes, [](const auto& table) { return table.second.empty(); });
    return changes;
}

// `start` is where the font is going to lie in its file.
std::string sfnt(const Tables& all = tables(), size_t start = 0) {
    std::string directory = words({1, 0, all.size(), 0, 0, 0}), data;
    for (const auto& [tag, bytes] : all) {
        directory += tag + words({0, 0, 0, start + 12 + all.size() * 16 + data.size(), 0, bytes.size()});
        data += bytes + std::string(-bytes.size() & 3, 0);
    }
    return directory + data;
}

std::string withTables(const Tables& changes) { return literal(sfnt(tables(changes))); }

const std::string tools = fontTools + R"(
    /type42 { base dup /FontType 42 put dup /CharStrings << /.notdef 0 /A 1 /B 2 >> put copy /f 1 index def 1000 use } def
    /set { dup /DataSource known not { dup /DataSource program put } if definesfntfontset } def
    /one { set 0 get /f 1 index def } def
    /cids { /C /Identity-H [ 4 -1 roll ] composefont 1000 scalefont setfont } def
    /japanese { << /Registry (Adobe) /Ordering (Japan1) /Supplement 4 >> } def
    /program)" + literal(sfnt()) +
                          "def ";

TEST(Type42, glyphsArriveAfterDefinefont) {
    const Tables blank = tables({{"glyf", std::string(100, 0)}, {"loca", std::string(12, 0)}});
    const std::string file = sfnt(blank), shell = withTables({{"glyf", ""}, {"loca", ""}});
    const size_t glyf = 12 + blank.size() * 16 + blank.at("cmap").size();
    const size_t loca = file.size() - 32 - 24 - 32 - 12; // post, name and maxp follow it
    const std::string small = " /Test 10 selectfont 0 0 moveto (A) show ";
    const std::string rows = "................ ................ ..##............ ..##............";
    check(
        {{"<< /sfnts [" + shell + "] /GlyphDirectory 5 dict >> type42" + small + "2 0 moveto " +
              "f /GlyphDirectory get 1" + literal(square(200)) + "put (A) show picture",
          rows},
         {"<< /sfnts [" + literal(file.substr(0, glyf + 8) + "x") + literal(file.substr(glyf + 8)) + "] >> type42" +
              small + "2 0 moveto f /sfnts get 1 get dup 0" + literal(square(200)) + "putinterval " +
              std::to_string(loca - glyf - 6) + literal(words({4, 21})) + "putinterval (A) show picture",
          rows},
         {"<< /sfnts [" + shell + "] /GlyphDirectory 5 dict >> type42 /Test 10 selectfont 0 0 moveto " +
              "save f /GlyphDirectory get 1" + literal(square(200)) + "put (A) show restore 8 0 moveto " +
              "f /GlyphDirectory get 1" + literal(square(400)) + "put (A) show picture",
          "........####.... ........####.... ##......####.... ##......####...."},
         {"<< /CIDFontType 2 /sfnts" + shell + "/GlyphDirectory << 3" + literal(words({77, 5}) + square(200)) +
              ">> /MetricsCount 2 /CIDMap << 9 3 >> /FontMatrix matrix >> /F exch definefont cids <0009> dup width box",
          "77 5 0 205 200"},
         {"{ << /sfnts [" + shell + "] >> type42 } fails << /sfnts [ <00> ] >> type42 (A) width", "invalidfont 0"},
         // A font that was damaged on its way costs its text, and not the job.
         {"<< /sfnts" + withTables({{"head", std::string(54, 0)}}) + ">> type42 (A) width", "0"}},
        tools);
}

TEST(Type42, cidMapsOfAllForms) {
    const auto job = [](const std::string& entries) {
        return "/F << /CIDFontType 2 /FontMatrix matrix /sfnts program " + entries + " >> definefont cids <0001> width";
    };
    check({{job("/GDBytes 1 /CIDMap <000400>"), "500"},
           {job("/GDBytes 2 /CIDMap [ <000000> <03> ]"), "400"},
           {job("/GDBytes 2 /CIDMap 1"), "300"},
           {job("/GDBytes 2 /CIDMap <00>"), "100"}},
          tools);
}

TEST(Type42, missingGlyphsAndBrokenHints) {
    const std::string small = " type42 /Test 10 selectfont 0 0 moveto ", warning = "%%[ Warning: Invalid TrueType ";
    const std::string broken = "\x2d"; // the end of a function that never began
    const std::string glyph = square(200, broken + broken);
    const std::string brokenGlyph =
        "<< /sfnts" + withTables({{"glyf", glyph}, {"loca", words({0, 0, glyph.size() / 2})}}) + ">>" + small;
    const std::string strict = "<< /SkipBrokenType42Hints false >> setuserparams ";
    check({{"<< /sfnts program >>" + small + "(Z) show << /TrueTypeNotDef true >> setuserparams (Z) show picture",
            "................ ................ ................ .#.............."},
           {"<< /sfnts" + withTables({{"fpgm", broken}}) + ">>" + small + "(A) show",
            warning + "Font Program: Hinting disabled for current font ]%%"},
           {"<< /sfnts" + withTables({{"prep", broken}}) + ">>" + small + "(AB) show",
            warning + "CVT Program: Hinting disabled for current font ]%%"},
           {brokenGlyph + "(A) show picture",
            warning + "Font Program: Hinting ignored for current glyph ]%% "
                      "................ ................ ##.............. ##.............."},
           {strict + brokenGlyph + "{ (A) show } fails", "invalidfont"},
           {strict + "{ << /sfnts" + withTables({{"fpgm", broken}}) + ">> type42 } fails", "invalidfont"},
           {strict + "<< /sfnts" + withTables({{"prep", broken}}) + ">>" + small + "{ (A) show } fails", "invalidfont"},
           {"<< /DisableType42Hints true >> setuserparams << /sfnts" + withTables({{"fpgm", broken}}) + ">>" + small +
                "(A) show",
            ""}},
          tools);
}

TEST(Type42, blankGlyphsMayBeAFewZeros) {
    constexpr size_t wordsAndOffsets = 3, moreParts = 0x20;
    const std::string parts =
        words({0xffff, 0, 0, 200, 200, wordsAndOffsets | moreParts, 2, 0, 0, wordsAndOffsets, 3, 0, 0});
    const std::string font =
        withTables({{"glyf", parts + std::string(4, 0) + square(200)}, {"loca", words({0, 0, 13, 15, 32, 32})}});
    check({{"<< /DisableType42Hints true >> setuserparams << /sfnts" + font +
                ">> type42 /Test 10 selectfont 0 0 moveto (A) show picture",
            "................ ................ ##.............. ##.............."}},
          tools);
}

// Shows a square of 200 units, whose top edge goes up by what a program computes, in 1/64 pixel.
std::string raised(const std::string& matrix, const std::string& amount, const std::string& program = {}) {
    const std::string up(1, 0);
    std::string glyph = square(200, up + "\xb2\x02\x03\x02\x17" + amount + up + "\x38");
    glyph.resize((glyph.size() + 1) & ~size_t{1});
    const std::string limits = words({1, 0, 5, 4, 1, 0, 0, 2, 1, 1, 0, 1, 8, 0, 0, 0});
    return "<< /sfnts" +
           withTables(
               {{"glyf", glyph}, {"loca", words({0, 0, glyph.size() / 2})}, {"maxp", limits}, {"fpgm", program}}) +
           ">> type42 /Test [ " + matrix + " 0 0 ] selectfont 0 0 moveto (A) show picture";
}

TEST(Type42, instructionsLearnWhoRunsThem) {
    const std::string pixels = "\xb8\x10" + std::string(1, 0) + "\x63"; // times 64
    const std::string version = "\xb0\x01\x88" + pixels;
    // Whether both axes have one size, by way of the storage area
    const std::string even = "\xb1" + std::string(2, 0) + "\x4b\x01\x4b\x54\x42\x43" + pixels;
    check({{raised("10 0 0 10", version), "................ ##.............. ##.............. ##.............."},
           {raised("10 0 0 5", even), "................ ................ ##.............. ##.............."},
           // The font defines instruction A4, which pushes 64, and has no room for another one.
           {raised("10 0 0 10", "\xa4", "\xb0\xa4\x89\xb0\x40\x2d"),
            "................ ##.............. ##.............. ##.............."},
           {raised("10 0 0 10", "\xb0\x40", "\xb1\xa5\xa4\x89\x2d\x89\x2d"),
            "%%[ Warning: Invalid TrueType Font Program: Hinting disabled for current font ]%% "
            "................ ................ ##.............. ##.............."},
           {raised("10 0 0 10", "\x21\x21"),
            "%%[ Warning: Invalid TrueType Font Program: Hinting ignored for current glyph ]%% "
            "................ ................ ##.............. ##.............."}},
          tools);
}

TEST(Type42, instructionsJumpRoundAndFlip) {
    const auto program = [](std::initializer_list<int> codes) { return std::string(codes.begin(), codes.end()); };
    const std::string higher = "................ ##.............. ##.............. ##..............";
    // Two instructions that would fail are jumped over; what follows them pushes 64.
    const std::string over = "\x21\x21\xb0\x40";
    // The upper right corner becomes the control point of a curve, or both upper corners do.
    const std::string bent = "#########....... ##############.. ###############. ################";
    const std::string arch = "....########.... .##############. ################ ################";
    const std::string whole = "################ ################ ################ ################";
    const std::string flatten = program({0x00, 0xbb, 0, 2, 0xff, 0xff, 0, 3, 0xff, 0xff, 0xe0, 0xe0, 0xb0, 0});
    const std::string bar = "................ ................ ................ ##..............";
    const std::string square200 = "................ ................ ##.............. ##..............";
    check(
        {{raised("10 0 0 10", program({0xb0, 3, 0x1c}) + over), higher},
         {raised("10 0 0 10", program({0xb1, 3, 1, 0x78}) + over), higher},
         {raised("10 0 0 10", program({0xb1, 3, 0, 0x79}) + over), higher},
         {raised("10 0 0 10", program({0xb1, 3, 0, 0x78, 0xb1, 3, 1, 0x79, 0xb0, 64})), higher},
         // 33 is rounded to a multiple of 64, or to one of 45, in whose place the program then puts 64.
         {raised("10 0 0 10", program({0xb0, 0x48, 0x76, 0xb0, 33, 0x68})), higher},
         {raised("10 0 0 10", program({0xb0, 0x48, 0x77, 0xb0, 33, 0x68, 0xb0, 45, 0x54, 0xb8, 16, 0, 0x63})), higher},
         {raised("80 0 0 20", program({0xb0, 2, 0x80, 0xb0, 0})), arch},
         {raised("80 0 0 20", program({0xb1, 2, 2, 0x82, 0xb0, 0})), bent},
         {raised("80 0 0 20", program({0xb1, 2, 2, 0x82, 0xb1, 0, 3, 0x81, 0xb0, 0})), whole},
         // The upper corners move to a distance of 0, unless the single width of two pixels is less than the cut-in
         // away. What has no height left is still drawn.
         {raised("10 0 0 10", program({0xb1, 64, 200, 0x1f, 0x1e}) + flatten), bar},
         {raised("10 0 0 10", program({0xb1, 129, 200, 0x1f, 0x1e}) + flatten), square200},
         // The corners on the left meet half-way.
         {raised("80 0 0 20", program({0xb1, 0, 3, 0x27, 0xb0, 2, 0x29, 0xb0, 0})),
          "............#### ################ ....############ ............####"}},
        tools);
}

// Stems would vanish, cross or leave the grid in much-used fonts if one of these didn't hold.
TEST(Type42, instructionsRememberTheOutlineAsItWas) {
    const auto program = [](std::initializer_list<int> codes) { return std::string(codes.begin(), codes.end()); };
    const std::string higher = "................ ##.............. ##.............. ##..............";
    check(
        {// The advance width of 2.4 pixels is rounded; the difference counts 16 times.
         {raised("12 0 0 12", program({0x01, 0xb0, 5, 0x46, 0xb0, 128, 0x61, 0xb8, 4, 0, 0x63})),
          "................ ................ ##.............. ##.............."},
         // A point of the twilight zone is set to 0 and moved to 64. It was at 0 before.
         {raised("10 0 0 10", program({0xb0, 0,    0x14, 0xb1, 0,    0,    0x3a, 0xb0, 0,    0x15, 0xb1, 0,
                                       64,   0x48, 0xb0, 0,    0x47, 0xb0, 64,   0x23, 0x61, 0xb0, 1,    0x15})),
          higher},
         // The lower right corner goes up for a moment. The distance along the edge as it was is two pixels.
         {raised("10 0 0 10", program({0xb1, 1,   128,  0x48, 0xb1, 1, 0,    0x86, 0xb1, 1, 0, 0x4a,
                                       0xb0, 124, 0x61, 0xb8, 4,    0, 0x63, 0x00, 0xb1, 1, 0, 0x48})),
          higher},
         // The upper corners move to a distance of 0, which the minimum makes a pixel.
         {raised("10 0 0 10", program({0x00, 0xbb, 0, 2, 0xff, 0xff, 0, 3, 0xff, 0xff, 0xe8, 0xe8, 0xb0, 0})),
          "................ ................ ................ ##.............."}},
        tools);
}

TEST(SfntSets, baseFontsGetNamesAndCodes) {
    const auto post = [](const std::string& names) {
        return "<< /DataSource" +
               withTables({{"post", words({2, 0}) + std::string(28, 0) + words({5, 0, 36, 258, 3, 3}) + names}});
    };
    const std::string codes = " >> one 1000 scalefont setfont f /Encoding get dup 65 get = 66 get = (B) width";
    check(
        {{"<<" + codes + " f /FontBBox get 2 get = /Own findfont f eq =", "A B 300 0.5 true"},
         {"<< /DataSource" + withTables({{"post", ""}}) + codes, ".null nonmarkingreturn 300"},
         {post("\4mine") + codes, "A mine 300"},
         {post("\7cut") + codes, "%%[ Warning: TrueType 'post' table glyph names point beyond the table. Using notdef "
                                 "for an out of range name. ]%% A .notdef 100"},
         {"/Same [ 256 { /x } repeat ] /Encoding defineresource pop << /Encoding [ /None /Same ]" + codes +
              " f /OrigEncoding get =",
          "x g2 300 false"},
         {"currentfile readhexsfnt " + hex(sfnt()) + " dup /FID known = 1000 use (A) width", "false 200"}},
        tools);
}

// The codes of one table must not stand for the characters that another one lacks: 8E is a Z with a caron here, and an
// accented e for old Macs. The notdef glyph is one pixel high, A two and the e three.
TEST(SfntSets, pdfTextFindsItsCharacters) {
    const auto job = [](const std::string& cmap, const std::string& encoding) {
        return jobOfPDF(
            PdfText(onePage("BT /F 10 Tf <418e> Tj ET", "/Font << /F 5 0 R >>", "/MediaBox [ 0 0 16 4 ]",
                            {"<< /Type /Font /Subtype /TrueType /BaseFont /Own /FirstChar 65 /Widths [ 300 ] " +
                                 encoding + "/FontDescriptor << /MissingWidth 300 /Flags 4 /FontFile2 6 0 R >> >>",
                             stream("", sfnt(tables({{"cmap", cmap}})))}))
                .withTable(),
            "PDFfile 1 PDFpage picture");
    };
    const std::string lines = "................ ................ ##.............. ##.#............";
    const std::string both = words({0, 2, 1, 0, 0, 20, 3, 1, 0, 32}) + words({6, 12, 0, 0x8e, 1, 2});
    check({{job(both + characterMap({{'A', 1}}).substr(12), "/Encoding /WinAnsiEncoding "), lines},
           {job(characterMap({{0xf041, 1}}), ""), lines}},
          tools);
}

TEST(SfntSets, namesBeyondTheirTableMayBeAnError) {
    const platform::scoped_environment setting("VEXA_ERROR_ON_OUT_OF_BOUNDS_POST_STRING", "1");
    const std::string post = words({2, 0}) + std::string(28, 0) + words({5, 0, 36, 258, 3, 3}) + "\7cut";
    check({{"{ << /DataSource" + withTables({{"post", post}}) + " >> one } stopped { $error /errorname get = } if",
            "%%[ Error: TrueType 'post' table glyph names point beyond the table. ]%% invalidfont"}},
          tools);
}

TEST(SfntSets, optionsChooseAndCompleteFonts) {
    const std::string first = sfnt(tables({}, "One"), 20), second = sfnt(tables({}, "Two"), 20 + first.size());
    const std::string both =
        "<< /DataSource" + literal("ttcf" + words({1, 0, 0, 2, 0, 20, 0, 20 + first.size()}) + first + second);
    const std::string names = " >> set { /FontName get = } forall";
    check({{both + names, "One Two"},
           {both + "/Index 1" + names, "Two"},
           {both + "/FontName [ /Two /Three ]" + names, "Two"},
           {both + "/Filter { 1 index /Two eq { pop null } if }" + names, "One"},
           {"{ " + both +
                "/Index 2 >> set } fails { << /Filter 1 >> set } fails { 1 dict definesfntfontset } fails "
                "{ << /DataSource (junk) >> set } fails { program PDFdefinesfntfontset } fails",
            "rangecheck typecheck rangecheck invalidfont invalidfont"},
           {"<< /XUID [ 4 ] /Embedded false /FontInfo << /IsSubset true >> >> one dup /XUID get 0 get = "
            "dup /Embedded get = /FontInfo get /IsSubset get =",
            "4 false true"},
           {"/m 9 dict def << /CIDFont true /EnumCMaps { dup 16#30001 m put } >> one pop "
            "/C m [ /Own ] composefont 1000 scalefont setfont <0042 3042> width m /CMapName known =",
            "700 true"}},
          tools);
}

TEST(SfntSets, collectionsAreMappedThroughCodes) {
    const std::string kana = " >> one cids <034b> width";         // CID 843
    const std::string cutMap = tables().at("cmap").substr(0, 62); // The last entry of the kana is lost.
    check({{"<< /CIDSystemInfo japanese" + kana + " /Own /CIDFont resourcestatus = pop pop", "400 true"},
           {"<< /CIDSystemInfo japanese /DataSource" + withTables({{"cmap", cutMap}}) + kana, "100"},
           {"<< /CIDSystemInfo japanese /CIDToGIDMap [ 843 4 99999 1 ]" + kana, "500"},
           {"<< /CIDSystemInfo japanese /CIDToGIDMap { = dup 1687 1 put }" + kana, "2 200"},
           {"<< /CIDFont true >> one dup /CIDCount get = /CIDSystemInfo get /Ordering get =", "5 Identity"},
           {"<< /CIDSystemInfo << /Registry (Adobe) /Ordering (CNS1) /Supplement 0 >> /DataSource" +
                withTables({{"cmap", words({0, 1, 1, 2, 0, 12, 6, 12, 0, 0xa440, 1, 3})}}) +
                ">> one cids <0253> width", // the first ideograph of Big5
            "400"},
           {"<< /DataSource" + withTables({{"OS/2", words({1}) + std::string(76, 0) + words({2, 0, 0, 0})}}) + kana +
                " f /CIDSystemInfo get /Ordering get =",
            "400 Japan1"},
           {"{ << /CIDSystemInfo << /Registry (Foo) /Ordering (Bar) /Supplement 7 >> >> set } fails",
            "undefinedresource"},
           {"/X /90ms-RKSJ-H [ /Ryumin-Light ] composefont 100 scalefont setfont <82a0> width",
            "%%[ Ryumin-Light CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% 100"},
           {"/X /90ms-RKSJ-H [ /HeiseiMin-W3 /CIDFont findresource ] composefont 100 scalefont setfont <82a0> width",
            "%%[ HeiseiMin-W3 CIDFont resource not found, using NimbusSansFallback-Japan1 ]%% 100"}},
          tools);
}

// Reading each segment by itself took minutes.
TEST(SfntSets, thousandsOfOverlappingSegmentsAreSoonRead) {
    constexpr size_t count = 7000;
    std::string starts, ends, deltas;
    for (size_t i = 0; i < count; ++i) {
        starts += words({65000 - 65000 * i / count});
        ends += words({65534 - i % 7});
        deltas += words({0x10000 + 1 - 'A'});
    }
    const std::string cmap = words({0, 1, 3, 1, 0, 12, 4, 0xffff, 0, 2 * count + 2, 0, 0, 0}) + ends +
                             words({0xffff, 0}) + starts + words({0xffff}) + deltas + words({1}) +
                             std::string(2 * count + 2, 0);
    const std::clock_t start = std::clock();
    check({{"<< /DataSource" + withTables({{"cmap", cmap}}) + ">> one 1000 scalefont setfont (AB) width", "500"}},
          tools);
    EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 40); // The thread sanitizer needs 10 s.
}

// In Shift-JIS, A takes one byte and the kana two. The character map is also made a CMap. The first syllable of Korean
// has three codes, one for each kind of map.
TEST(SfntSets, characterMapsOfEastAsianCodes) {
    std::string keys(512, 0);
    keys[2 * 0x82 + 1] = 8;
    const std::string mixed = words({0, 1, 3, 2, 0, 12, 2, 538, 0}) + keys +
                              words({'A', 1, 0, 10, 0xa0, 1, 1, 4, 1, 2}); // two sub-headers, two glyphs
    const auto korean = [](size_t platform, size_t encoding, size_t code) {
        return "<< /CIDSystemInfo << /Registry (Adobe) /Ordering (Korea1) /Supplement 1 >> /DataSource" +
               withTables({{"cmap", words({0, 1, platform, encoding, 0, 12, 6, 12, 0, code, 1, 3})}}) +
               ">> one cids <043e> width";
    };
    check({{"<< /CIDSystemInfo japanese /DataSource" + withTables({{"cmap", mixed}}) + ">> one cids <034b 0108> width",
            "600"},
           {"/m 9 dict def << /CIDFont true /EnumCMaps { dup 16#30002 m put } /DataSource" +
                withTables({{"cmap", mixed}}) +
                ">> one pop /C m [ /Own ] composefont 1000 scalefont setfont <41 82a0> width <42> width",
            "600 100"},
           {korean(1, 3, 0xb0a1), "400"},
           {korean(3, 5, 0xb0a1), "400"},
           {korean(3, 6, 0x8861), "400"}},
          tools);
}

// The ideographic space and the wide minus each have two codes, and fonts may know either.
TEST(SfntSets, charactersAreFoundByAnyOfTheirCodes) {
    const auto job = [](size_t space, size_t minus) {
        const std::string cmap = characterMap({{space, 3}, {minus, 4}});
        return "<< /CIDSystemInfo japanese /DataSource" + withTables({{"cmap", cmap}}) +
               ">> one cids <0279> width <02b5> width";
    };
    check({{job(0x3000, 0xff0d), "400 500"}, {job(0x2003, 0x2212), "400 500"}}, tools);
}

// Dots lie at half the height of the ideographs, and dashes join.
TEST(SfntSets, theFallbackFontHasSignsForEastAsia) {
    check({{"/C /UniGB-UTF16-H [ /NimbusSansFallback-GB1 /CIDFont findresource ] composefont 1000 scalefont setfont "
            "<2026> box <2014> box",
            "109 328 891 434 0 344 1000 418"}},
          tools);
}

// These CMaps lead to letters and spaces of half the width, for which Unicode has no codes of their own.
TEST(SfntSets, theFallbackFontShowsLatinTextInAllCodes) {
    check({{"[ /NimbusSansFallback-Japan1-90ms-RKSJ-H /NimbusSansFallback-GB1-GBK-EUC-H "
            "/NimbusSansFallback-CNS1-ETen-B5-H /NimbusSansFallback-Korea1-KSCms-UHC-HW-H ] "
            "{ findfont 1000 scalefont setfont <20> width <41> width } forall",
            "262 652 262 652 262 652 262 652"}},
          tools);
}

// A name that stands in the languages of several collections speaks for none.
TEST(SfntSets, languagesOfNamesTellTheCollection) {
    const auto job = [](const std::vector<size_t>& languages) {
        std::string names = words({0, languages.size() + 1, 18 + 12 * languages.size(), 1, 0, 0, 6, 3, 0});
        for (const size_t language : languages)
            names += words({3, 1, language, 1, 2, 0});
        return "<< /CIDFont true /DataSource" + withTables({{"name", names + "Own"}}) +
               ">> one /CIDSystemInfo get /Ordering get =";
    };
    check({{job({1041}), "Japan1"}, {job({1033, 2052}), "GB1"}, {job({1041, 2052}), "Identity"}}, tools);
}

// A collection that the job brings: CIDs 1 to 4 are A, B, the kana and the parenthesis. The font's own table turns the
// last two into glyph 4 where the collection calls them vertical.
TEST(SfntSets, collectionsOfTheJobsOwn) {
    const std::string turns = words({1, 0, 10, 30, 44, 1}) + "DFLT" + words({8, 4, 0, 0, 0xffff, 1, 0, 1}) + "vert" +
                              words({8, 0, 1, 0, 1, 4, 1, 0, 1, 8, 1, 6, 1, 1, 1, 3});
    const auto job = [&](const std::string& remap) {
        return "/Foo-Bar-7--Unicode " + remap +
               " /CIDRemap defineresource pop { << /CIDSystemInfo << /Registry (Foo) /Ordering (Bar) /Supplement 7 >> "
               "/DataSource" +
               withTables({{"GSUB", turns}}) +
               ">> one } stopped { $error /errorname get = } { cids <0001> width <0003> width <0004> width } ifelse";
    };
    const std::string map = "<00000002 0000 0041 0042 3042 ff08>";
    check({{job(map), "200 400 400"},
           {job("<< /CIDMap " + map + " /VerticalAlt <08> >>"), "200 400 500"},
           {job("<< /CIDMap " + map + " /VerticalAlt [ 3 true 4 false ] >>"), "200 500 400"},
           {job("<< /CIDMap " + map + " /VerticalAlt [ 3 <40> true ] >>"), "200 400 500"},
           {job("<< /CIDMap <00030002 0000 0041> >>"), "rangecheck"},
           {job("<< /CIDMap 1 >>"), "typecheck"}},
          tools);
}

// CID 1 is an A, and CID 2 an A with variation selector 1, for which the font has glyph 4.
TEST(SfntSets, collectionsAskForVariations) {
    const std::string plain = tables().at("cmap").substr(12);
    const std::string cmap = words({0, 2, 0, 5, 0, 20, 3, 1, 0, 50, 14, 0, 30, 0, 1}) + std::string("\0\xfe\0", 3) +
                             words({0, 0, 0, 21, 0, 1}) + std::string("\0\0A", 3) + words({4}) + plain;
    const auto job = [](const std::string& table) {
        return "/Foo-Bar-7--Unicode << /CIDMap <00020022 00000003 00000041 00000018 0000001c 0000 0150 00410041 "
               "0100fe0001> >> "
               "/CIDRemap defineresource pop << /CIDSystemInfo << /Registry (Foo) /Ordering (Bar) /Supplement 7 >> "
               "/DataSource" +
               withTables({{"cmap", table}}) + ">> one cids <0001> width <0002> width";
    };
    check({{job(cmap), "200 500"}, {job(tables().at("cmap")), "200 200"}}, tools);
}

// Each table puts glyph 4 in the place of glyph 3, the parenthesis, whose vertical form is CID 7899.
TEST(SfntSets, verticalFormsComeFromTheFont) {
    const auto job = [](const std::string& tag, const std::string& table) {
        return "<< /CIDSystemInfo japanese /DataSource" + withTables({{tag, table}}) + ">> one cids <1edb> width";
    };
    const auto gsub = [](const char* script, const char* feature, const std::string& lookup) {
        return words({1, 0, 10, 30, 44, 1}) + script + words({8, 4, 0, 0, 0xffff, 1, 0, 1}) + feature +
               words({8, 0, 1, 0, 1, 4}) + lookup;
    };
    const std::string byDelta = words({1, 6, 1, 1, 1, 3}), byList = words({2, 8, 1, 4, 2, 1, 3, 3, 0});
    const auto morx = [](size_t coverage, const std::string& lookup) {
        return words({2, 0, 0, 1, 0, 0, 0, 40 + lookup.size(), 0,        1, 0, 1,
                      4, 0, 0, 1, 0, 0, 0, 12 + lookup.size(), coverage, 4, 0, 1}) +
               lookup;
    };
    check({{job("GSUB", gsub("kana", "vert", words({1, 0, 1, 8}) + byDelta)), "500"},
           {job("GSUB", gsub("DFLT", "vrt2", words({7, 0, 1, 8, 1, 1, 0, 8}) + byList)), "500"},
           {job("GSUB", gsub("latn", "vert", words({1, 0, 1, 8}) + byDelta)), "400"},
           {job("morx", morx(0x8000, words({6, 4, 1, 0, 0, 0, 3, 4}))), "500"},
           {job("morx", morx(0x8000, words({4, 6, 1, 0, 0, 0, 3, 2, 18, 2, 4}))), "500"},
           {job("morx", morx(0, words({8, 3, 1, 4}))), "400"},
           {job("mort", words({1, 0, 0, 1, 0, 1, 0, 28, 0, 1, 16, 0x8004, 0, 1, 8, 3, 1, 4})), "500"}},
          tools);
}

// Glyph 1, which is named A or has CID 7, is 500 units wide.
std::string cff(bool byCid) {
    rip::cff_build font;
    font.name = "Compact";
    font.registry = "Adobe";
    font.ordering = "Korea1";
    font.top.cid_keyed = byCid;
    font.top.has_unique_id = true;
    font.top.unique_id = 77;
    font.dicts.resize(byCid);
    font.dict_names = {"Part"};
    font.glyphs = {{".notdef", 0, 0, {14}}, {"A", 7, 0, {0xf8, 0x88, 14}}};
    const rip::byte_buffer bytes = rip::cff_assemble(font);
    return {bytes.begin(), bytes.end()};
}

TEST(CffSets, fontsAndCidFonts) {
    const std::string named = "<< /DataSource" + literal(cff(false)), keyed = "<< /DataSource" + literal(cff(true));
    const std::string font = " >> definefontset /Compact get /f 1 index def ";
    check({{named + "/XUID [ 3 ]" + font + "1000 scalefont setfont (A) width f /UniqueID get = f /XUID known =",
            "500 77 true"},
           {named + "/FontName /Other >> definefontset length =", "0"},
           {named + "/CIDFont true" + font + "cids <0001> width f /FDArray get 0 get /FontMatrix get 0 get =",
            "500 0.001"},
           {keyed + font + "cids <0007> width <0001> width f /CIDSystemInfo get /Ordering get =", "500 0 Korea1"},
           {keyed + font + "/FDArray get 0 get /FontName get =", "Part"},
           {keyed + "/CIDToGIDMap /Identity" + font + "cids <0001> width", "500"},
           {keyed + "/CIDToGIDMap <000001> /GDBytes 1" + font + "cids <0002> width", "500"},
           // In an OpenType font the widths of `hmtx` count, which are others here.
           {"<< /DataSource" + withTables({{"CFF ", cff(false)}}) +
                ">> one dup /FontType get = 1000 scalefont setfont (A) width",
            "2 200"},
           {"{ (junk) definefontset } fails { 1 definefontset } fails { (junk) PDFdefinefontset } fails",
            "invalidfont typecheck invalidfont"},
           {"/d 1 dict def d /DataSource { d /DataSource null put () } 0 () /SubFileDecode filter put "
            "{ d definefontset } fails",
            "invalidfont"}},
          tools);
}

TEST(CffSets, widthsFollowTheMatricesOfTheParts) {
    rip::cff_build font;
    font.name = "Compact";
    font.top.cid_keyed = true;
    font.dicts.resize(2);
    font.dicts[0].font_matrix = {0.001F, 0, 0, 0.001F, 0, 0};
    font.dicts[1].font_matrix = {0.0005F, 0, 0, 0.0005F, 0, 0};
    const rip::byte_buffer wide{0xf8, 0x88, 14}; // 500 units
    font.glyphs = {{".notdef", 0, 0, {14}}, {"", 1, 0, wide}, {"", 2, 1, wide}};
    const rip::byte_buffer bytes = rip::cff_assemble(font);
    check({{literal({reinterpret_cast<const char*>(bytes.data()), bytes.size()}) +
                "definefontset /Compact get cids <0001> width <0002> width",
            "500 250"}},
          tools);
}

// The job's text comes in pieces, which may end anywhere.
TEST(CffSets, fontsInTheJobAreWaitedFor) {
    PsInstance instance("");
    const auto run = [&](const std::string& operation, const std::string& font) {
        const std::string digits = hex(font);
        instance.feed(tools + "{ currentfile /ASCIIHexDecode filter " + operation + " length = } exec\n" +
                      digits.substr(0, 41));
        instance.feed(digits.substr(41, 40));
        instance.runJob(digits.substr(81) + ">(next) =\n");
        return instance.takeOutput();
    };
    EXPECT_EQ(run("definefontset", cff(false)), "1\nnext\n");
    EXPECT_EQ(run("definesfntfontset", sfnt()), "1\nnext\n");
}

// Base has a square as its A, and PostScript of its own: /FSType 4 def /Ran (yes) def. Slanted is Base with another
// matrix.
TEST(CffSets, fontsMayRunPostScriptAndBorrowGlyphs) {
    const std::string pair =
        "0100040200020200010005000c42617365536c616e7465640002020001001f00441d000001870c151d000000900f1d000000"
        "93111d000000001d000000a9121d000000000c141e0a001f1d000000001e0a0005ff1e0a001f1d000000001d000000000c07"
        "0002020001001d00222f465354797065203420646566202f52616e20287965732920646566412e616c740000000022000202"
        "00010002000e0ef8888b8b15ef06ef0727060e";
    check({{"<" + pair + "> definefontset pop /Base findfont dup /Ran get = /FSType get = /Base 100 selectfont (A) box",
            "yes 4 0 0 10 10"},
           {"<" + pair + "> definefontset pop /Slanted 100 selectfont (A) box", "0 0 15 10"}},
          tools);
}

// A PDF page may hold PostScript, which then defines fonts as the PDF reader does.
TEST(CffSets, fontsOfPdfPagesHaveTheNamesOfTheirResources) {
    const std::string program =
        "<< /BaseFont /Mine /DataSource" + literal(cff(false)) +
        ">> PDFdefinefontset { /FontName get = = } forall /Mine findfont 1000 scalefont setfont "
        "(A) width { << /BaseFont 1 >> PDFdefinefontset } fails";
    const std::string pdf =
        PdfText(onePage("/X Do", "/XObject << /X 5 0 R >>", "", {stream("/Subtype /PS", program)})).withTable();
    check({{jobOfPDF(pdf), "Mine Mine 500 typecheck"}}, tools);
}

} // namespace
