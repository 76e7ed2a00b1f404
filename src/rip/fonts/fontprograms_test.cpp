/*
 * Checks the font readers, converters and hinters against FreeType, against results worked out by
 * hand, and with damaged or excessive input. Where outlines are compared with FreeType's, both
 * sides become lists of points of type drawn, and near() allows a small distance between them. The
 * fixture gives each of its tests a FreeType library of its own, whose faces read straight from
 * the caller's bytes, so those bytes must outlive the face. Other tests assemble tiny fonts in
 * memory, often with charstrings written as words and translated by charstring(). Several tests
 * need the font packages to be installed.
 */
#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/cff/hints.h"
#include "rip/fonts/cff/type1file.h"
#include "rip/fonts/cff/type2.h"
#include "rip/fonts/program.h"
#include "rip/fonts/truetype/cidmap.h"
#include "rip/fonts/truetype/hinter.h"
#include "rip/fonts/truetype/writer.h"
#include "platform/testhost.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_MODULE_H
#include FT_OUTLINE_H
#include <gtest/gtest.h>

#include <array>
#include <cctype>
#include <cmath>
#include <filesystem>
#include <iterator>
#include <map>
#include <random>
#include <sstream>

namespace rip {

namespace {

namespace fs = std::filesystem;

std::vector<uint8_t> read(const fs::path& path) { return platform::read_bytes<std::vector<uint8_t>>(path); }

// Fonts of the packages that scripts/setup installs.
std::vector<fs::path> installed_fonts(std::string_view suffix) {
    std::vector<fs::path> found;
    for (const fs::path path :
         {"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", "/usr/share/fonts/truetype/dejavu/DejaVuSerif-Bold.ttf",
          "/usr/share/fonts/opentype/urw-base35/C059-BdIta.otf",
          "/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf",
          "/usr/share/fonts/opentype/urw-base35/Z003-MediumItalic.otf",
          "/usr/share/fonts/type1/urw-base35/C059-BdIta.t1",
          "/usr/share/fonts/type1/urw-base35/NimbusMonoPS-Regular.t1", "/usr/share/fonts/X11/Type1/P052-Roman.pfb"}) {
        // Each call checks the whole list, whatever the suffix. A missing package thus fails every
        // test that asks for fonts, even if the test would not have used that file. The path is
        // still returned if its suffix fits.
        EXPECT_TRUE(fs::exists(path)) << path << " is missing: run scripts/setup test";
        if (path.extension() == suffix)
            found.push_back(path);
    }
    return found;
}

// An outline as a list of points, without lines of no length and contours of one point: nobody sees those.
struct drawn {
    std::vector<device_point> points;

    // Starting a contour ends the one before, so a source of outlines needn't close its contours.
    // Only the last one is left for drawn_by to close.
    void move(float x, float y) {
        close();
        first = points.size();
        open = true;
        points.push_back({x, y});
    }
    // Looks at the last point, so a move must have come before.
    void line(float x, float y) {
        if (!(points.back() == device_point{x, y}))
            points.push_back({x, y});
    }
    // Control points are stored like any others. Two outlines are therefore alike only if they use
    // the same kinds of curves in the same order, or at least the same number of points.
    void quad(float x1, float y1, float x, float y) { points.insert(points.end(), {{x1, y1}, {x, y}}); }
    void curve(float x1, float y1, float x2, float y2, float x, float y) {
        points.insert(points.end(), {{x1, y1}, {x2, y2}, {x, y}});
    }
    void close() {
        if (!open)
            return;
        open = false;
        // Draws the closing line unless the contour is back at its start already. The corners
        // (0,0), (10,0), (10,10) become four points, and so does the same contour with an explicit
        // line back to (0,0). If one point is all there is, it is removed.
        line(points[first].x, points[first].y);
        if (points.size() == first + 1)
            points.pop_back();
    }
    bool near(const drawn& o, float most) const {
        // With both ends given, lists of different lengths are unequal. The distance is measured
        // for each axis by itself.
        return std::equal(points.begin(), points.end(), o.points.begin(), o.points.end(),
                          [&](auto a, auto b) { return std::abs(a.x - b.x) <= most && std::abs(a.y - b.y) <= most; });
    }

private:
    size_t first = 0;
    bool open = false;
};

drawn drawn_by(const glyph_shape& shape) {
    drawn d;
    shape.replay(d);
    // Closes the last contour. If that is closed already, nothing happens.
    d.close();
    return d;
}

drawn drawn_by(FT_Outline& outline, float unit) {
    // FreeType's callbacks are plain functions that can't capture anything. The list and the scale
    // therefore travel together through the void pointer that FT_Outline_Decompose hands to each
    // callback.
    struct target {
        drawn d;
        float unit;
    } to{{}, unit};
    // Static, so that the callbacks below can use it without a capture. The same goes for d.
    static const auto at = [](const FT_Vector* v, void* t) {
        const float u = static_cast<target*>(t)->unit;
        return device_point{static_cast<float>(v->x) * u, static_cast<float>(v->y) * u};
    };
    static const auto d = [](void* t) -> drawn& { return static_cast<target*>(t)->d; };
    // Each callback returns 0 after the comma, since any other value would make FreeType stop. The
    // two zeros at the end mean that coordinates are neither shifted nor moved before the
    // callbacks see them.
    const FT_Outline_Funcs functions{
        [](const FT_Vector* v, void* t) { return d(t).move(at(v, t).x, at(v, t).y), 0; },
        [](const FT_Vector* v, void* t) { return d(t).line(at(v, t).x, at(v, t).y), 0; },
        [](const FT_Vector* a, const FT_Vector* v, void* t) {
            return d(t).quad(at(a, t).x, at(a, t).y, at(v, t).x, at(v, t).y), 0;
        },
        [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* v, void* t) {
            return d(t).curve(at(a, t).x, at(a, t).y, at(b, t).x, at(b, t).y, at(v, t).x, at(v, t).y), 0;
        },
        0,
        0};
    FT_Outline_Decompose(&outline, &functions, &to);
    to.d.close();
    return to.d;
}

class FontPrograms : public testing::Test {
protected:
    FontPrograms() {
        FT_Init_FreeType(&library);
        // Version 35 of the interpreter moves points in both directions as the instructions say.
        // Later ones ignore much of the horizontal hinting, and tt_hinter could not be compared
        // with them.
        FT_UInt classic = 35;
        FT_Property_Set(library, "truetype", "interpreter-version", &classic);
    }
    // This also frees the faces that a test left open when an ASSERT made it return early.
    ~FontPrograms() override { FT_Done_FreeType(library); }
    // FreeType doesn't copy the data, so the vector has to live until the face is done. The result
    // is null if the font can't be opened, which the tests check.
    FT_Face open(const std::vector<uint8_t>& data) {
        FT_Face face = nullptr;
        FT_New_Memory_Face(library, data.data(), static_cast<FT_Long>(data.size()), 0, &face);
        return face;
    }
    FT_Library library = nullptr;
};

} // namespace

TEST_F(FontPrograms, drawInstalledFontsAsFreeTypeDoes) {
    for (const char* suffix : {".ttf", ".otf", ".t1", ".pfb"}) {
        int glyphs = 0, different = 0;
        for (const fs::path& path : installed_fonts(suffix)) {
            const std::vector<uint8_t> data = read(path);
            const FT_Face face = open(data);
            const std::unique_ptr<face_program> own(face_program::open(data));
            ASSERT_TRUE(face && own) << path;
            EXPECT_EQ(own->units_per_em(), face->units_per_EM);
            EXPECT_STREQ(own->name(), FT_Get_Postscript_Name(face));
            EXPECT_EQ(own->glyph_count(), face->num_glyphs);
            for (uint32_t glyph = 0; glyph < own->glyph_count(); ++glyph) {
                uint32_t same = glyph; // Type 1 glyphs are numbered in the file's order
                // FreeType may number the glyphs of a Type 1 font differently, so the partner is
                // found by name. In an sfnt file the glyph index means the same to both.
                if (own->has_glyph_names() && !own->is_sfnt())
                    same = FT_Get_Name_Index(face, std::string(own->glyph_name(glyph)).c_str());
                // Without scaling, FreeType gives coordinates in font units, which is also what
                // outline() gives. A scale of 1 and a tolerance of one unit therefore fit below.
                ASSERT_EQ(FT_Load_Glyph(face, same, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING), 0);
                const glyph_shape* shape = own->outline(glyph);
                ++glyphs;
                if (!shape || !drawn_by(*shape).near(drawn_by(face->glyph->outline, 1), 1)) {
                    ++different;
                    ADD_FAILURE() << path << " glyph " << glyph;
                }
            }
            // Runs for sfnt fonts only. Characters that the font lacks are compared, too: FreeType
            // answers them with glyph 0, and so must glyph_of_unicode.
            for (uint32_t code = 32; code < 0x3000 && own->is_sfnt(); ++code)
                ASSERT_EQ(own->glyph_of_unicode(nullptr, code), FT_Get_Char_Index(face, code)) << path << code;
            FT_Done_Face(face);
        }
        std::printf("%s: %d glyphs compared, %d differ\n", suffix, glyphs, different);
    }
}

// Diagonal strokes differ by design.
TEST_F(FontPrograms, hintTrueTypeMuchLikeTheClassicInterpreter) {
    int glyphs = 0, different = 0;
    for (const fs::path& path : installed_fonts(".ttf")) {
        const std::vector<uint8_t> data = read(path);
        const std::unique_ptr<tt_font> font = tt_font::open(data);
        const FT_Face face = open(data);
        ASSERT_TRUE(font && face) << path;
        tt_hinter hinter(*font);
        for (const FT_UInt pixels : {9U, 17U, 50U}) {
            FT_Set_Pixel_Sizes(face, 0, pixels);
            // The scale is in pixels per font unit. With 2048 units in the em, 17 pixels give
            // about 0.0083.
            hinter.set_size(double{1} * pixels / font->units_per_em(), double{1} * pixels / font->units_per_em());
            // If the hinter stops being usable, the remaining glyphs of this size are left out of
            // both counts.
            for (uint32_t glyph = 0; hinter.usable() && glyph < std::min(font->glyph_count(), 3000U); ++glyph) {
                glyph_shape shape;
                const bool fine = hinter.draw(glyph, shape);
                // The mono target asks for full hinting. Embedded bitmaps are refused, since a
                // glyph loaded as one would have no outline to compare.
                ASSERT_EQ(FT_Load_Glyph(face, glyph, FT_LOAD_TARGET_MONO | FT_LOAD_NO_BITMAP), 0);
                ++glyphs;
                // FreeType's scaled outlines are in 64ths of a pixel, hence the unit. Points may
                // be half a pixel apart, and a glyph that the hinter fails to draw counts as
                // different.
                different += !fine || !drawn_by(shape).near(drawn_by(face->glyph->outline, 1.0F / 64), 0.5F);
            }
        }
        FT_Done_Face(face);
    }
    std::printf("%d hinted glyphs compared, %d differ\n", glyphs, different);
    // One glyph in twenty may differ, so 1000 compared glyphs allow 50.
    EXPECT_LE(different, glyphs / 20);
}

// What PDF files embed: the same glyphs, in a font file that others read.
TEST_F(FontPrograms, becomeCffWithTheSameGlyphs) {
    for (const fs::path& path : installed_fonts(".t1")) {
        const std::vector<uint8_t> data = read(path);
        const held_face type1(face_program::open(data));
        ASSERT_TRUE(type1) << path;
        // The em stays the same, so the outlines and the advance widths can be compared without
        // scaling.
        const byte_buffer written = type1->to_cff(type1->units_per_em());
        const FT_Face before = open(data), after = open(written);
        ASSERT_TRUE(before && after) << path;
        for (uint32_t glyph = 0; glyph < type1->glyph_count(); ++glyph) {
            const std::string name(type1->glyph_name(glyph));
            // Glyphs are looked up by name in both fonts, so the converter is free to put them in
            // another order. The points are copied out because the next FT_Load_Glyph for a face
            // overwrites its glyph slot.
            const auto load = [&](FT_Face face) {
                EXPECT_EQ(FT_Load_Glyph(face, FT_Get_Name_Index(face, name.c_str()), FT_LOAD_NO_SCALE), 0) << name;
                return drawn_by(face->glyph->outline, 1);
            };
            const drawn was = load(before);
            EXPECT_TRUE(load(after).near(was, 1)) << path << " " << name;
            // Relies on the two loads just above: each face's slot still holds this glyph, with
            // its advance in font units.
            EXPECT_EQ(after->glyph->metrics.horiAdvance, before->glyph->metrics.horiAdvance) << name;
        }
        // Fonts without an encoding of their own have no such charmap, and for them this part is
        // skipped.
        if (FT_Select_Charmap(before, FT_ENCODING_ADOBE_CUSTOM) == 0) {
            for (uint32_t code = 0; code < 256; ++code) {
                char name[64] = {};
                FT_Get_Glyph_Name(before, FT_Get_Char_Index(before, code), name, sizeof name);
                // For a code without a glyph FreeType gives index 0, so the name expected here is
                // that of its first glyph.
                EXPECT_EQ(type1->glyph_name(type1->glyph_of_builtin_code(code)), name) << path << " " << code;
            }
        }
        FT_Done_Face(before);
        FT_Done_Face(after);
    }
}

// The codes are written as a list or as rows, whichever is shorter; a second code of a glyph stands beside them.
TEST_F(FontPrograms, cffFontsFindTheirGlyphsByCode) {
    // The first set is one unbroken run, the second has scattered codes out of order, and the
    // third mixes a run of three with a single code.
    for (const std::vector<size_t>& codes : {std::vector<size_t>{1, 2, 3, 4, 5}, {9, 200, 5}, {7, 8, 9, 80}}) {
        cff_build font;
        font.name = "Codes";
        font.own_encoding = true;
        // The single byte 14 is endchar, a complete program for a blank glyph. The outlines don't
        // matter here.
        font.glyphs.push_back({".notdef", 0, 0, {14}});
        for (const size_t code : codes) {
            font.glyphs.push_back({"g" + std::to_string(code), 0, 0, {14}});
            // The second code is 100 higher and wraps at 256, so 200 also gets 44. The sets are
            // chosen so that no second code meets another code of its set.
            font.encoding[code] = font.encoding[(code + 100) % 256] = font.glyphs.back().name;
        }
        const byte_buffer written = cff_assemble(font);
        const FT_Face face = open(written);
        ASSERT_TRUE(face);
        ASSERT_EQ(FT_Select_Charmap(face, FT_ENCODING_ADOBE_CUSTOM), 0);
        // Glyph 0 is .notdef, so the glyph for codes[0] has index 1.
        for (size_t glyph = 1; glyph <= codes.size(); ++glyph)
            for (const size_t code : {codes[glyph - 1], (codes[glyph - 1] + 100) % 256})
                EXPECT_EQ(FT_Get_Char_Index(face, code), glyph) << code;
        FT_Done_Face(face);
    }
}

// An accented letter may name the codes of its two parts in StandardEncoding.
TEST(Type2Charstrings, accentsStandWhereTheirLetterWantsThem) {
    cff_build build;
    build.name = "Accents";
    // A byte from 32 to 246 stands for itself less 139: 239 is 100 and 149 is 10. Larger numbers
    // take two bytes, as 247 86 does: 86 + 108 = 194. In StandardEncoding 65 is A and 194 is
    // acute, so Aacute puts the accent at 20, 50.
    build.glyphs = {{".notdef", 0, 0, {14}},
                    {"A", 0, 0, {139, 139, 21, 239, 6, 239, 7, 14}},     // 0 0 rmoveto 100 hlineto 100 vlineto
                    {"acute", 0, 0, {139, 139, 21, 149, 6, 149, 7, 14}}, // the same with 10
                    {"Aacute", 0, 0, {159, 189, 204, 247, 86, 14}}};     // 20 50 65 194 endchar
    const byte_buffer bytes = cff_assemble(build);
    const std::unique_ptr<cff_font> font = cff_font::open(bytes);
    ASSERT_TRUE(font);
    t2_machine machine;
    t2_hints hints;
    hints.set_size({0.1F, 0, 0, 0.1F, 0, 0});
    // Draws the accented letter twice: without hints in font units, then with hints at a tenth of
    // that size, where the accent should start at 2, 5 and the letter reach row 10.
    for (t2_hints* used : {static_cast<t2_hints*>(nullptr), &hints}) {
        glyph_shape shape;
        ASSERT_TRUE(machine.draw(*font, 3, shape, used));
        const float unit = used ? 0.1F : 1;
        // Each of the two parts has three corners, so fewer than six points would mean that one
        // part is missing.
        ASSERT_GT(shape.points.size(), 5U);
        EXPECT_NEAR(shape.points.front().x, 20 * unit, 0.01F); // The accent comes first.
        EXPECT_NEAR(shape.points.front().y, 50 * unit, 0.01F);
        // The last point belongs to the letter, whose outline ends at its upper corner, 100 units
        // up.
        EXPECT_EQ(shape.points.back().y, 100 * unit);
    }
}

// Type 2 operators by these names, and those that Type 1 has in common with them.
static byte_buffer charstring(const std::string& program) {
    static const std::map<std::string, std::string> operators = {
        {"and", "\x0c\x03"},    {"hstem", "\x01"},     {"seac", "\x0c\x06"},   {"or", "\x0c\x04"},
        {"not", "\x0c\x05"},    {"abs", "\x0c\x09"},   {"add", "\x0c\x0a"},    {"sub", "\x0c\x0b"},
        {"div", "\x0c\x0c"},    {"neg", "\x0c\x0e"},   {"eq", "\x0c\x0f"},     {"call", "\x0c\x10"},
        {"pop", "\x0c\x11"},    {"drop", "\x0c\x12"},  {"put", "\x0c\x14"},    {"get", "\x0c\x15"},
        {"ifelse", "\x0c\x16"}, {"mul", "\x0c\x18"},   {"sqrt", "\x0c\x1a"},   {"dup", "\x0c\x1b"},
        {"exch", "\x0c\x1c"},   {"index", "\x0c\x1d"}, {"roll", "\x0c\x1e"},   {"point", "\x0c\x21"},
        {"hflex", "\x0c\x22"},  {"flex", "\x0c\x23"},  {"hflex1", "\x0c\x24"}, {"flex1", "\x0c\x25"},
        {"rlineto", "\x05"},    {"hlineto", "\x06"},   {"closepath", "\x09"},  {"hsbw", "\x0d"},
        {"endchar", "\x0e"},    {"rmoveto", "\x15"},   {"vvcurveto", "\x1a"},  {"hhcurveto", "\x1b"},
        {"hvcurveto", "\x1f"}};
    // Words are separated by white space. One that is neither in the table nor a number makes
    // std::stoi throw, which fails the test that has the typing error.
    std::istringstream words(program);
    byte_buffer code;
    for (std::string word; words >> word;) {
        if (const auto known = operators.find(word); known != operators.end())
            code.insert(code.end(), known->second.begin(), known->second.end());
        else
            code.push_back(static_cast<uint8_t>(std::stoi(word) + 139)); // -107 to 107
    }
    return code;
}

TEST_F(FontPrograms, type2OperatorsDrawAsInFreeType) {
    // The arithmetic leaves operands for hlineto, which draws horizontal and vertical lines by
    // turns. The first program leaves 10 0 0 40. The fourth drops 3 and 4, makes 80 of the 2,
    // stores 30 in place 7, swaps, and fetches it: 80 1 30. In the fifth, ifelse keeps its first
    // value when the third operand is not above the fourth, so it leaves 10 40 50 9.
    const char* const programs[] = {
        "7 3 and 10 mul 5 0 and 20 mul 0 0 or 30 mul 0 9 or 40 mul hlineto",
        "0 not 50 mul 7 not 1 add 60 mul -70 abs 30 abs hlineto",
        "100 3 sub 90 4 div 45 neg 4 4 eq 5 6 eq add 17 mul hlineto",
        "1 2 3 4 drop drop 40 mul 30 7 put exch 7 get hlineto",
        "10 20 1 2 ifelse 30 40 2 1 ifelse 50 60 3 3 ifelse 81 sqrt hlineto", "50 dup add 10 20 30 2 index hlineto",
        "10 20 30 40 4 1 roll hlineto", "10 20 30 40 50 5 -2 roll drop hlineto",
        "10 20 30 40 -1 index drop 3 0 roll hlineto", "20 30 15 40 40 30 20 hflex", "20 5 30 15 40 40 30 -12 20 hflex1",
        "20 5 30 15 40 3 40 -3 30 -12 20 -6 50 flex", "20 5 30 15 40 3 40 -3 30 -12 20 flex1",
        "5 20 15 30 3 40 -3 40 -12 30 20 flex1",
        // These have too many operands.
        "70 60 5 20 30 15 40 hhcurveto", "70 60 20 30 15 40 vvcurveto", "70 60 20 30 15 40 5 hvcurveto"};
    cff_build build;
    build.name = "Operators";
    build.glyphs = {{".notdef", 0, 0, {14}}};
    // Every program starts at 7, 9 and ends with one more line. That line begins wherever the
    // program left the current point, so a wrong end point shows up as well. Glyph 0 is .notdef,
    // so programs[0] is glyph 1.
    for (const char* const program : programs)
        build.glyphs.push_back({"g" + std::to_string(build.glyphs.size()), 0, 0,
                                charstring(std::string("7 9 rmoveto ") + program + " 11 60 rlineto endchar")});
    const byte_buffer bytes = cff_assemble(build);
    const std::unique_ptr<cff_font> font = cff_font::open(bytes);
    const FT_Face face = open(bytes);
    ASSERT_TRUE(font && face);
    t2_machine machine;
    for (uint32_t glyph = 1; glyph <= std::size(programs); ++glyph) {
        glyph_shape shape;
        // Without hints the outline stays in font units, like the one that FreeType gives with
        // FT_LOAD_NO_SCALE.
        ASSERT_TRUE(machine.draw(*font, glyph, shape, nullptr)) << programs[glyph - 1];
        ASSERT_EQ(FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING), 0) << programs[glyph - 1];
        EXPECT_TRUE(drawn_by(shape).near(drawn_by(face->glyph->outline, 1), 1)) << programs[glyph - 1];
    }
    FT_Done_Face(face);
}

// A charstring among the operands blends those of the masters.
TEST(Type2Charstrings, blendTheOperandsOfDictionaries) {
    static constexpr uint8_t data[] = {
        1,   0,   4,  0,                                       // a header whose size of offsets is wrong and unused
        0,   1,   1,  1,   2,   'M', 0,   1,   1,   1,  15,    // a name and a dictionary
        139, 139, 31, 239, 247, 92,  189, 199, 141, 16, 14, 5, // 0 0 { 100 200 50 60 2 blend endchar } FontBBox
        172, 17,                                               // 33 CharStrings
        0,   0,   0,  0,   0,   1,   1,   1,   2,   14         // neither strings nor subroutines, and a blank glyph
    };
    const std::unique_ptr<cff_font> font = cff_font::open(data, 0, std::vector{0.5F, 0.5F});
    ASSERT_TRUE(font);
    // blend takes two values, then a difference for each, then their number. With a weight of 0.5
    // for the second master, 100 + 0.5 * 50 gives 125 and 200 + 0.5 * 60 gives 230. The two zeros
    // in front are not blended.
    EXPECT_EQ(font->top().bbox, (std::array{0.0F, 0.0F, 125.0F, 230.0F}));
}

TEST_F(FontPrograms, keepNamesInAllScripts) {
    const std::vector<uint8_t> data = read("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    sfnt_file source, written;
    ASSERT_TRUE(source.open(data));
    tt_build font;
    // Has an accented Latin letter, two Chinese characters, characters that PostScript names can't
    // contain, and one character beyond the first 65536, which takes two units in UTF-16.
    font.name = "Caf\u00E9-\u5FAE\u8F6F(Sans)/\U00020BB7";
    ASSERT_TRUE(tt_copy_tables(source, font));
    font.glyphs[0]; // Every font has this glyph.
    font.codes.emplace();
    const byte_buffer bytes = tt_assemble(font);
    ASSERT_TRUE(written.open(bytes));
    EXPECT_EQ(sfnt_name(written), font.name);
    const font_bytes names = written.table(sfnt_tag("name"));
    // The name table keeps the text as big-endian UTF-16, in which the two Chinese characters are
    // these four bytes. Looking for them in the raw table shows that the full name was written
    // there, and not just something that sfnt_name can turn back.
    EXPECT_NE(std::string(names.begin(), names.end()).find("\x5F\xAE\x8F\x6F"), std::string::npos);
}

// Stems get whole pixels, and flat and round letters stand on one row.
TEST_F(FontPrograms, hintTheStemsOfCff) {
    const std::vector<uint8_t> data = read("/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf");
    sfnt_file file;
    ASSERT_TRUE(file.open(data));
    const std::unique_ptr<cff_font> font = cff_font::open(file.table(sfnt_tag("CFF ")));
    ASSERT_TRUE(font);
    t2_machine machine;
    t2_hints hints;
    // At 0.016 pixels per unit, an em of 1000 units is 16 pixels high.
    hints.set_size({0.016F, 0, 0, 0.016F, 0, 0});
    const auto box = [&](char letter) {
        glyph_shape shape;
        EXPECT_TRUE(machine.draw(*font, font->glyph_of_standard_code(letter), shape, &hints)) << letter;
        // The box starts inside out, so the first point sets all four sides. It holds left,
        // bottom, right and top. Control points count as well.
        std::array<float, 4> b{1e9F, 1e9F, -1e9F, -1e9F};
        for (const device_point& p : shape.points)
            b = {std::min(b[0], p.x), std::min(b[1], p.y), std::max(b[2], p.x), std::max(b[3], p.y)};
        return b;
    };
    // H, E and x are flat, and O and o are round. Unhinted, round letters reach a little beyond
    // flat ones at both ends. Here they must all stand on row 0 and end on the same row as the
    // flat letters of their case: 12 for capitals and 9 for small letters.
    for (const char letter : std::string_view("HEOxo")) {
        const std::array<float, 4> b = box(letter);
        EXPECT_EQ(b[1], 0) << letter;
        EXPECT_EQ(b[3], std::isupper(letter) ? 12 : 9) << letter;
    }
    // This letter is a single upright stem, so its box is the stem: it starts on a pixel's edge
    // and is one pixel wide.
    const std::array<float, 4> l = box('l');
    EXPECT_EQ(l[0], std::round(l[0]));
    EXPECT_EQ(l[2] - l[0], 1);

    // From the lowest stem of a slanted E to its highest, at row 11, its back leans by two whole pixels.
    hints.set_size({0.016F, 0, 0.0032F, 0.016F, 0, 0});
    glyph_shape leaning;
    EXPECT_TRUE(machine.draw(*font, font->glyph_of_standard_code('E'), leaning, &hints));
    // foot becomes the leftmost x on the base line and head the one on the top row, 12. These are
    // the two ends of the letter's back.
    float foot = 1e9F, head = 1e9F;
    for (const device_point& p : leaning.points)
        if (p.y == 0 || p.y == 12)
            (p.y == 0 ? foot : head) = std::min(p.y == 0 ? foot : head, p.x);
    EXPECT_EQ(foot, std::round(foot));
    // The slant is 0.0032 / 0.016, a fifth of a pixel for each row. Over 11 rows that makes 2.2,
    // which is rounded to 2. Carried on to row 12, the lean is 2 * 12 / 11, about 2.18.
    EXPECT_NEAR(head - foot, 2.0F * 12 / 11, 1e-3F);
}

// The family's zone begins where the font's does, but is so much taller that it may be a mistake.
TEST(Type2Hints, veryTallFamilyZonesAreFollowedUpToALimit) {
    // Both lists hold pairs of edges. The upper zone is 700 to 720 in the font and 700 to 1000 in
    // its family, so the family's zone is 300 units tall.
    cff_private values;
    for (const int32_t edge : {0, 0, 700, 720})
        values.blue_values.push(edge);
    for (const int32_t edge : {0, 0, 700, 1000})
        values.family_blues.push(edge);
    // 0 50 620 50 hstem 0 hmoveto 500 720 -500 hlineto endchar
    const uint8_t square[] = {139, 189, 249, 0, 189, 1, 139, 22, 248, 136, 249, 100, 252, 136, 6, 14};
    // Each call makes new hints, so nothing computed under the earlier setting can affect the
    // second measurement.
    const auto height = [&] {
        t2_hints hints;
        hints.set_size({0.05F, 0, 0, 0.05F, 0, 0});
        glyph_shape shape;
        EXPECT_TRUE(t2_machine().draw(square, values, shape, &hints));
        return std::ranges::max(shape.points, {}, &device_point::y).y;
    };
    // The square's upper edge, at 720, follows the family's zone to its top: 1000 * 0.05 = 50.
    EXPECT_EQ(height(), 50);
    // The family's zone is 300 tall, one more than this limit, so it is ignored and the font's own
    // zone decides: 720 * 0.05 = 36. The setting lasts until the end of the test.
    const platform::scoped_environment setting("D_CFF_HINTS_MAX_ALIGNMENT_HEIGHT", "299");
    EXPECT_EQ(height(), 36);
}

// The first contour runs from an edge without a stem to one with a stem, so the first edge gets one, too. The second
// contour shows where that stem ends.
// Nearly flat curves in pairs have seven points, of which the first is for reference only, and a height. The last glyph
// puts one of them on another, as accented letters do.
TEST_F(FontPrograms, type1FlexesAndAccentsDrawAsInFreeType) {
    // Type 1 readers skip the first four bytes of decrypted text, so four have to be put in front.
    // For the eexec part, a reader takes the data for hexadecimal if the first four bytes all are
    // such digits. An x under the key 55665 becomes 0xA1, which is none.
    static const auto encrypted = [](std::string text, uint16_t key) {
        text.insert(0, 4, 'x');
        const byte_buffer bytes = t1_encrypt({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, key);
        return std::string(bytes.begin(), bytes.end());
    };
    // Each string has seven pairs of x and y distances and then the height, fifteen numbers in
    // all.
    const char* const curves[] = {
        "50 0 -30 0 20 4 10 0 15 0 25 -4 20 0 50",   "50 0 -30 1 20 4 10 0 15 0 25 -3 20 -2 50",
        "50 3 -30 1 20 4 10 1 15 -1 25 -3 20 -2 50", "3 50 1 -30 4 20 1 10 -1 15 -3 25 -2 20 50",
        "50 3 -30 1 20 4 10 1 15 -1 25 -3 20 9 50",  "50 0 -30 0 20 4 10 0 15 0 25 -4 20 0 70"};
    std::string glyphs;
    const auto add = [&glyphs](size_t number, const std::string& program) {
        const byte_buffer code = charstring(program);
        const std::string glyph = encrypted({code.begin(), code.end()}, 4330);
        // The glyphs are named a, b, c and so on in the order they are added. The length in front
        // of RD counts the encrypted bytes, including the four at their start.
        glyphs += "/" + std::string(1, static_cast<char>('a' + number)) + " " + std::to_string(glyph.size()) + " RD " +
                  glyph + " ND\n";
    };
    for (const char* const& curve : curves) {
        std::istringstream numbers(curve);
        std::string program = "0 100 hsbw 5 7 rmoveto 0 1 call ", x, y;
        // i is tested before anything is read. After seven pairs the loop stops without touching
        // the stream, and the height is still there for the next line.
        for (int i = 0; i < 7 && numbers >> x >> y; ++i)
            program += x + " " + y + " rmoveto 0 2 call ";
        numbers >> x;
        // curve is a reference into the array, so the difference of the addresses is its index.
        add(static_cast<size_t>(&curve - curves),
            program + x + " 0 0 3 0 call pop pop point 10 60 rlineto closepath endchar");
    }
    // The seventh glyph, g, puts d on a, moved by 20 and 30. std::to_string turns the letters into
    // their codes, 97 and 100, which are small enough for charstring() to write in one byte.
    add(std::size(curves), "0 100 hsbw 0 20 30 " + std::to_string('a') + " " + std::to_string('d') + " seac");
    const std::string clear =
        "%!PS-AdobeFont-1.0: Flex\n11 dict begin /FontInfo 1 dict dup begin end readonly def /FontName /Flex def "
        "/PaintType 0 def /FontType 1 def /FontMatrix [0.001 0 0 0.001 0 0] readonly def /Encoding StandardEncoding "
        "def "
        "/FontBBox {0 0 200 200} readonly def currentdict end\ncurrentfile eexec\n";
    const std::string secret =
        encrypted("dup /Private 8 dict dup begin /RD {string currentfile exch readstring pop} executeonly def /ND "
                  "{noaccess def} executeonly def /NP {noaccess put} executeonly def /BlueValues [] def /password 5839 "
                  "def 2 index /CharStrings 7 dict dup begin\n" +
                      glyphs +
                      "end end readonly put noaccess put dup /FontName get exch definefont pop mark currentfile "
                      "closefile\n",
                  55665);
    std::string digits;
    // char may be signed, so both halves are masked after the shift: 0xA1 gives a and 1 in either
    // case.
    for (const char c : secret)
        digits += {"0123456789abcdef"[c >> 4 & 15], "0123456789abcdef"[c & 15]};
    // The encrypted part may stand in the file as bytes or as hexadecimal digits. The same font is
    // read in both forms.
    for (const std::string& text : {clear + secret, clear + digits}) {
        const std::vector<uint8_t> data(text.begin(), text.end());
        const std::unique_ptr<face_program> font(face_program::open(data));
        const FT_Face face = open(data);
        ASSERT_TRUE(font && face);
        ASSERT_GT(font->glyph_count(), std::size(curves));
        for (uint32_t glyph = 0; glyph < font->glyph_count(); ++glyph) {
            const std::string name(font->glyph_name(glyph));
            // The font defines no .notdef of its own, so one that shows up was added by the reader
            // and has nothing to be compared with.
            if (name == ".notdef")
                continue;
            const glyph_shape* const shape = font->outline(glyph);
            ASSERT_TRUE(shape) << name;
            ASSERT_EQ(FT_Load_Glyph(face, FT_Get_Name_Index(face, name.c_str()), FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING),
                      0);
            // Two curves alone have six points. This makes sure that the flex was really drawn and
            // that two outlines don't agree merely because both are nearly empty.
            EXPECT_GT(shape->points.size(), 7U) << name;
            drawn own = drawn_by(*shape), other = drawn_by(face->glyph->outline, 1);
            // The order of the two parts is the one difference allowed. Sorting both lists by
            // position takes it away, at the price of not checking the order of points within this
            // glyph.
            if (name == "g") // FreeType draws the accent last.
                for (drawn* const d : {&own, &other})
                    std::ranges::sort(d->points, {}, [](device_point p) { return std::pair(p.x, p.y); });
            EXPECT_TRUE(own.near(other, 1)) << name;
        }
        FT_Done_Face(face);
    }
}

// The converter does what PostScript procedures of a multiple-master font would do.
TEST(Type1Charstrings, otherSubroutinesCalculate) {
    struct masters final : t1_font {
        // shares is ready here although it is declared further down, since members are initialised
        // before the constructor's body runs.
        masters() { weights = shares; }
        byte_buffer subroutine(int) override { return {}; }
        byte_buffer standard_glyph(int) override { return {}; }
        const std::array<float, 2> shares{0.25F, 0.75F};
    } font;
    // In front of call stand the number of operands and the number of the routine. For example, 24
    // stores 33 in place 5 and 25 fetches it. Routine 27 gives its first operand if the third is
    // not above the fourth, and otherwise the second: with 1 and 2 it chooses 5, with 2 and 1 it
    // chooses 6.
    const struct {
        const char *program, *result;
    } cases[] = {{"10 40 2 14 call pop", "40"},             // 10 + 0.75 * 40
                 {"10 20 40 8 4 15 call pop pop", "40 26"}, // 10 + 0.75 * 40, and 20 + 0.75 * 8
                 {"3 4 2 20 call pop", "7"},
                 {"3 4 2 21 call pop", "-1"},
                 {"3 4 2 22 call pop", "12"},
                 {"12 4 2 23 call pop", "3"},
                 {"33 5 2 24 call 5 1 25 call pop", "33"},
                 {"6 1 19 call 7 1 25 call pop 4 2 22 call pop", "3"}, // the second weight, times 4
                 {"5 6 1 2 4 27 call pop", "5"},
                 {"5 6 2 1 4 27 call pop", "6"}};
    for (const auto& c : cases) {
        // The numbers end up among the operands of the first rlineto. Whole converted programs are
        // compared, so a calculation passes only if it gives the very bytes that its plain result
        // gives.
        const auto converted = [&font](const std::string& numbers) {
            t1_converter converter;
            EXPECT_TRUE(converter.convert(
                font, charstring("0 100 hsbw 5 7 rmoveto " + numbers + " 60 50 rlineto 9 9 rlineto closepath endchar")))
                << numbers;
            return converter.result();
        };
        EXPECT_EQ(converted(c.program), converted(c.result)) << c.program;
    }
}

// The list has the number of groups, and pairs of a distance and a width, of which the last is negative.
TEST(Type1Charstrings, listedCountersBecomeMasks) {
    struct plain final : t1_font {
        byte_buffer subroutine(int) override { return {}; }
        byte_buffer standard_glyph(int) override { return {}; }
    } font;
    t1_converter converter;
    // The list reads: one group of horizontal stems, the pairs 0 20, 20 20 and 40 -20, and no
    // group of vertical ones. The first stem is 0 to 20, and the second starts 20 above it, at 40.
    // The third pair goes from 60 up to 100 and then back by 20, which gives the stem from 80 to
    // 100. These are the three hstem hints.
    ASSERT_TRUE(converter.convert(
        font, charstring("0 100 hsbw 0 20 hstem 40 20 hstem 80 20 hstem 1 0 20 20 20 40 -20 0 8 13 call "
                         "5 7 rmoveto 60 50 rlineto 9 9 rlineto closepath endchar")));
    // A mask has one bit for each stem, from the highest bit down. Three stems set 1110 0000,
    // which is 0xe0.
    const byte_buffer mask{static_cast<uint8_t>(charstring_op::cntrmask), 0xe0}; // all three stems
    EXPECT_FALSE(std::ranges::search(converter.result(), mask).empty());
}

TEST(Type1Charstrings, thatTakeTooLongAreGivenUp) {
    struct one_subroutine final : t1_font {
        byte_buffer code;
        byte_buffer subroutine(int) override { return code; }
        byte_buffer standard_glyph(int) override { return {}; }
    } font;
    // Builds a glyph that calls subroutine 0 as often as asked and does nothing else, then tells
    // whether the converter accepts it.
    const auto converts = [&](const byte_buffer& subroutine, int calls) {
        font.code = subroutine;
        byte_buffer glyph = charstring("0 100 hsbw");
        for (int i = 0; i < calls; ++i)
            glyph.insert(glyph.end(), {139, 10}); // 0 callsubr
        glyph.push_back(14);
        return t1_converter().convert(font, glyph);
    };
    // Even so, the limit has to take the length of the subroutine into account: 100 calls stand
    // for 10 million bytes and pass, 400 stand for 40 million and don't.
    const byte_buffer long_one(100'000, 11); // It returns at once.
    EXPECT_TRUE(converts(long_one, 100));
    EXPECT_FALSE(converts(long_one, 400));
    // Here the subroutine is short, but each call hands over 22 more numbers for counters. 100
    // calls bring 2200 of them, which is fine, and 4000 calls bring 88000, which is too many.
    byte_buffer counters = charstring("1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 22 12 call");
    counters.push_back(11);
    EXPECT_TRUE(converts(counters, 100));
    EXPECT_FALSE(converts(counters, 4000));
}

TEST(Type1Charstrings, ideographsGetTheStemsThatTheyLack) {
    struct ideograph final : t1_font {
        ideograph() { ideographic = true; }
        byte_buffer subroutine(int) override { return {}; }
        byte_buffer standard_glyph(int) override { return {}; }
    } font;
    // 0 1000 hsbw 0 50 hstem 300 vmoveto 500 hlineto -300 vlineto -500 hlineto closepath
    // 340 vmoveto 300 hlineto 100 vlineto -300 hlineto closepath endchar
    const byte_buffer glyph{0x8b, 0xfa, 0x7c, 0x0d, 0x8b, 0xbd, 0x01, 0xf7, 0xc0, 0x04, 0xf8,
                            0x88, 0x06, 0xfb, 0xc0, 0x07, 0xfc, 0x88, 0x06, 0x09, 0xf7, 0xe8,
                            0x04, 0xf7, 0xc0, 0x06, 0xef, 0x07, 0xfb, 0xc0, 0x06, 0x09, 0x0e};
    t1_converter converter;
    EXPECT_TRUE(converter.convert(font, glyph));
    // The second stem is written relative to the end of the first: 50 + 250 = 300, and 40 more is
    // 340. So the upper edge of the first rectangle gets a stem that ends where the second
    // rectangle begins.
    const byte_buffer start{0xf7, 0xf2, 0x8b, 0xbd, 0xf7, 0x8e, 0xb3}; // 350 0 50 250 40: from 0 to 50, and 300 to 340
    ASSERT_GT(converter.result().size(), start.size());
    EXPECT_EQ(byte_buffer(converter.result().begin(), converter.result().begin() + 7), start);
    // Without the search just the given stem remains. The first four bytes are 350, 0 and 50
    // again, and the operator follows directly as the fifth.
    converter.finds_counters = false;
    EXPECT_TRUE(converter.convert(font, glyph));
    EXPECT_EQ(converter.result()[4], static_cast<uint8_t>(charstring_op::hstem));
}

TEST(CidMap, readsCodesOfSeveralKinds) {
    // Codes 0 to 3 show glyphs 10 to 13.
    const std::vector<uint8_t> glyphs{0, 10, 0, 11, 0, 12, 0, 13};
    // The glyph list has two bytes for each code. The function stands in for the font's vertical
    // forms: it adds 100 to the glyph, so those can be told from plain ones.
    const cid_map_font font{glyphs, 2, {}, [](uint32_t glyph) { return glyph + 100; }};
    const std::vector<uint8_t> map{0, 2, 0,          0b110, 0, 0, 0, 4,
                                   0, 0, 0,          3,                  // two kinds, four CIDs, codes up to 3
                                   0, 0, 0,          23,    0, 0, 0, 27, // where their codes lie
                                   0, 1, 0b01100100,                     // code 1 is the usual one; kinds 1 2 1 0
                                   0, 3, 0,          9,                  // plain: 3, and one beyond the font
                                   0, 2};                                // vertical: 2
    // One glyph of two bytes for each CID. The first is of kind 1 and takes plain code 3, glyph
    // 13. The second is of kind 2 and takes vertical code 2, glyph 12 + 100. The third takes plain
    // code 9, which the font lacks, so it gets 0. The last is of kind 0 and takes the usual code
    // 1, glyph 11.
    EXPECT_EQ(cid_map_expand(map, font), (std::vector<uint8_t>{0, 13, 0, 112, 0, 0, 0, 11}));
    // Eleven bytes end inside the field with the highest code, so the header is incomplete and
    // nothing is expanded.
    EXPECT_TRUE(cid_map_expand({map.data(), 11}, font).empty());
}

TEST(CidMap, prefersAlternativesToSequencesThatTheFontLacks) {
    // sequence has one entry: code 1 in three bytes and glyph 99 in two.
    const std::vector<uint8_t> glyphs{0, 10, 0, 11, 0, 12}, sequence{0, 0, 1, 0, 99};
    const std::vector<uint8_t> map{
        0, 2, 0,    0b1100010, 0,    0, 0, 1,  0, 0, 0, 2,  // codes, sequences and alternatives; one CID; codes up to 2
        0, 0, 0,    27,        0,    0, 0, 31, 0, 0, 0, 36, // where their data lie
        0, 0, 0x60,                                         // the CID has alternatives
        0, 1, 0,    2,                                      // the codes 1 and 2
        1, 0, 0xfe, 0,         0x01,                        // one selector, which goes with a short code
        0, 1, 2,    0x51};                                  // two alternatives: a sequence, then a code
    // The first alternative is code 1 with the selector 0xfe00. This font has that sequence, so
    // its glyph 99 wins over the plain code.
    EXPECT_EQ(cid_map_expand(map, {glyphs, 2, {{0xfe00, sequence}}}), (std::vector<uint8_t>{0, 99}));
    // Without any sequences the first alternative fails, and the second, code 2, gives glyph 12.
    EXPECT_EQ(cid_map_expand(map, {glyphs, 2, {}}), (std::vector<uint8_t>{0, 12}));
}

TEST(Type1File, endsInsideANumber) {
    const std::string_view text = "%!FontType1 /FontName /A def /FontMatrix [0.001";
    // A string literal has a zero behind it, which would stop a reader that goes on too far. The
    // vector ends right after the last digit.
    const std::vector<uint8_t> exact(text.begin(), text.end()); // the sanitizers watch its end
    EXPECT_FALSE(t1_file::open(exact));
}

// Behind a damaged byte the encrypted text of a font is nonsense, in which no glyph is found.
TEST(Type1File, isOfNoUseWithFewOfItsGlyphs) {
    // A lenIV of -1 means that the charstrings are not encrypted, so they can stand here in plain
    // bytes: 0x8b is the number 0 and 0x0e is endchar. The 2 is their length.
    const std::string head = "%!FontType1 /FontName /A def /lenIV -1 def /CharStrings 4 dict dup begin ",
                      first = "/.notdef 2 RD \x8b\x0e ND ", second = "/a 2 RD \x8b\x0e ND ";
    const auto open = [](const std::string& text) {
        return t1_file::open({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    };
    // One glyph of the four that were announced, followed by text that makes no sense: the font is
    // refused.
    EXPECT_FALSE(open(head + first + "nonsense"));
    // With two of four the font is still used, but it is marked as cut off.
    EXPECT_TRUE(open(head + first + second + "nonsense")->is_cut_off());
    EXPECT_FALSE(open(head + first + "end")->is_cut_off()); // Subsets may announce more than they have.
}

// A blank has no data, and neither has a glyph behind the end of the file.
TEST_F(FontPrograms, glyphsThatTheFileHasLostAreNotBlank) {
    const std::vector<uint8_t> data = read("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    const std::unique_ptr<face_program> whole(face_program::open(data));
    // An sfnt file begins with a header of 12 bytes, followed by entries of 16: a tag, a checksum,
    // the table's place and its length.
    constexpr size_t directory = 12, entry_size = 16, place_at = 8, length_at = 12, most_padding = 3;
    size_t entry = directory;
    while (be32_at(data, entry) != sfnt_tag("glyf"))
        entry += entry_size;
    const uint32_t length = be32_at(data, entry + length_at);
    const font_bytes glyphs = part_of(data, be32_at(data, entry + place_at), length);
    // Makes a copy whose glyph table stands at the very end of the file, with just its first
    // bytes. The directory still gives the full length, as in a file whose end was lost.
    const auto ending_after = [&](size_t kept) {
        std::vector<uint8_t> moved = data;
        // The new place is the old end of the file, since that is where the next line appends the
        // bytes.
        store_be_n(static_cast<uint32_t>(data.size()), &moved[entry + place_at], 4, 0);
        moved.insert(moved.end(), glyphs.begin(), glyphs.begin() + static_cast<ptrdiff_t>(kept));
        return std::unique_ptr<face_program>(face_program::open(std::move(moved)));
    };
    const std::unique_ptr<face_program> cut = ending_after(100'000);
    ASSERT_TRUE(whole && cut);
    const uint32_t blank = whole->glyph_of_unicode(nullptr, ' '), letter = whole->glyph_of_unicode(nullptr, 'a'),
                   last = whole->glyph_count() - 1;
    // The blank and the letter lie within the first 100,000 bytes and have to be found. The blank
    // has an outline without points, which is not the same as having none.
    ASSERT_TRUE(cut->outline(blank) && cut->outline(letter));
    EXPECT_EQ(cut->outline(letter)->points.size(), whole->outline(letter)->points.size());
    // The last glyph lies beyond the end, so the answer is null and not an empty shape that would
    // pass for a blank.
    EXPECT_FALSE(cut->outline(last));
    EXPECT_TRUE(cut->is_cut_off());
    EXPECT_FALSE(whole->is_cut_off());
    // Up to three bytes may be mere padding after the last glyph. A file that lacks just those
    // isn't reported as cut off.
    EXPECT_FALSE(ending_after(length - most_padding)->is_cut_off());
}

// A blank must not show the glyph that follows it in the file.
TEST_F(FontPrograms, glyphsInAnyOrderKeepTheirOutlines) {
    std::vector<uint8_t> data = read("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    const std::unique_ptr<face_program> whole(face_program::open(data));
    constexpr size_t directory = 12, entry_size = 16, place_at = 8, moved = 1000;
    // The number of tables is at byte 4 of the header. The loop goes through the directory and, in
    // the table of glyph places, sets the entry of glyph 1000 to 0. The entries are four bytes
    // long.
    for (size_t at = directory; at < directory + be16_at(data, 4) * entry_size; at += entry_size)
        if (be32_at(data, at) == sfnt_tag("loca"))
            std::fill_n(&data[be32_at(data, at + place_at) + moved * 4], 4, uint8_t{0});
    const std::unique_ptr<face_program> face(face_program::open(data));
    ASSERT_TRUE(whole && face);
    // A glyph ends where the next one's entry says, so the change also spoils the end of glyph
    // 999. The loop therefore stops at 998.
    for (uint32_t glyph = 0; glyph < moved - 1; ++glyph)
        EXPECT_EQ(face->outline(glyph)->points.size(), whole->outline(glyph)->points.size()) << glyph;
}

TEST_F(FontPrograms, glyphsWithPointsFarOutsideTheirBoxAreDamaged) {
    struct {
        uint8_t side, x;
        bool isSound;
    } const cases[] = {{9, 0x01, true}, {9, 0x70, false}, {9, 0x90, false}, {0, 0x70, true}}; // The last has no box.
    for (const auto& [side, x, isSound] : cases) {
        // The box goes from 0, 0 to side, side. x is the high byte of the second point's
        // horizontal distance: 0x01 gives 256, 0x70 gives 28672 and 0x90, being negative, gives
        // -28672. A distance of 256 from a box 9 units wide is still accepted, the two large ones
        // are not.
        const uint8_t glyph[] = {0, 1, 0, 0, 0, 0, 0, side, 0, side, // one contour
                                 0, 2, 0, 0, 1, 1, 1,                // three points on the curve
                                 0, 0, x, 0, 0, 0, 0, 0,    0, 9,    0, 0};
        std::vector<tt_point> points;
        EXPECT_EQ(tt_read_points(glyph, points), isSound) << int{side} << ' ' << int{x};
    }
}

TEST_F(FontPrograms, tablesAreAtLeastAsLongAsTheyMustBe) {
    std::vector<uint8_t> data = read("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    const std::unique_ptr<face_program> whole(face_program::open(data));
    ASSERT_TRUE(whole);
    constexpr size_t directory = 12, entry_size = 16, length_at = 12;
    // Sets the length of these four tables to 0 in the directory and leaves their places and
    // contents alone. The reader has to go by what such tables must contain.
    for (size_t at = directory; at < directory + be16_at(data, 4) * entry_size; at += entry_size)
        for (const uint32_t tag : {sfnt_tag("head"), sfnt_tag("hhea"), sfnt_tag("loca"), sfnt_tag("maxp")})
            if (be32_at(data, at) == tag)
                std::fill_n(&data[at + length_at], 4, uint8_t{0});
    const std::unique_ptr<face_program> face(face_program::open(data));
    ASSERT_TRUE(face);
    ASSERT_EQ(face->glyph_count(), whole->glyph_count());
    // Every hundredth glyph is enough. Outlines depend on head, loca and maxp, and advances on
    // hhea.
    for (uint32_t glyph = 0; glyph < face->glyph_count(); glyph += 100) {
        EXPECT_EQ(face->outline(glyph)->points.size(), whole->outline(glyph)->points.size()) << glyph;
        EXPECT_EQ(face->advance(glyph), whole->advance(glyph)) << glyph;
    }
}

// An OpenType font has its widths in one unit, while each Font DICT may draw in a unit of its own.
TEST(OpenTypeFonts, charstringsAreCopiedWithWidthsInTheirOwnUnits) {
    for (const bool is_first_usual : {true, false}) {
        cff_build build;
        build.name = build.registry = build.ordering = "Units";
        build.top.cid_keyed = true;
        build.dicts.resize(2);
        // This matrix makes 2000 units to the em. In the second round the first Font DICT gets it,
        // too, so no dictionary is left with the usual 1000.
        build.dicts[1].font_matrix = {0.0005F, 0, 0, 0.0005F, 0, 0};
        if (!is_first_usual)
            build.dicts[0] = build.dicts[1];
        build.glyphs = {{{}, 0, 0, {14}}, {{}, 1, 1, {14}}};
        // The map keeps the tables sorted by tag, which is the order the directory needs. The
        // bytes 1 and 144 are 256 + 144 = 400.
        std::map<std::string, byte_buffer> tables{{"CFF ", cff_assemble(build)},
                                                  {"head", byte_buffer(54)},
                                                  {"hhea", byte_buffer(36)},
                                                  {"hmtx", {1, 144, 0, 0, 1, 144, 0, 0}}}; // Both glyphs are 400 wide.
        // These are the units per em in head and the number of widths in hhea. All other fields of
        // the two tables stay 0.
        store_be_n(1000, &tables["head"][18], 2, 0);
        store_be_n(2, &tables["hhea"][34], 2, 0);

        byte_buffer font{'O', 'T', 'T', 'O', 0, static_cast<uint8_t>(tables.size()), 0, 0, 0, 0, 0, 0};
        // Room for the directory is made first. Each table is then appended at the current end, so
        // the size before the insertion is its place. The checksums stay 0.
        font.resize(12 + 16 * tables.size());
        for (size_t entry = 12; const auto& [tag, table] : tables) {
            std::ranges::copy(tag, &font[entry]);
            store_be_n(static_cast<uint32_t>(font.size()), &font[entry + 8], 4, 0);
            store_be_n(static_cast<uint32_t>(table.size()), &font[entry + 12], 4, 0);
            font.insert(font.end(), table.begin(), table.end());
            entry += 16;
        }
        const std::unique_ptr<face_program> face(face_program::open(font));
        ASSERT_TRUE(face);
        // 400 of 1000 units are 800 of 2000. A glyph whose dictionary draws in 2000 units gets its
        // advance doubled, to match its charstring.
        for (const auto& [glyph, width] : {std::pair{0U, is_first_usual ? 400.0F : 800.0F}, {1U, 800.0F}}) {
            exported_glyph copy;
            EXPECT_TRUE(face->export_glyph(nullptr, glyph, copy));
            EXPECT_EQ(copy.advance, width) << glyph << is_first_usual;
        }
    }
}

// FreeType drops the fractions of these two, and its widths would be off by one.
TEST(CFFFonts, haveWholeNumbersForTheirUsualWidths) {
    cff_build build;
    build.name = "Half";
    // A charstring gives its width as a difference from the nominal width, or leaves it out if it
    // has the default one. The fractions here show whether writer and reader use the same numbers.
    build.top.priv.nominal_width = 300.7F;
    build.top.priv.default_width = 500.4F;
    build.glyphs = {{".notdef", 0, 0, t2_writer().finish(500, build.top.priv)},
                    {"a", 0, 0, t2_writer().finish(500.4F, build.top.priv)}};
    const byte_buffer bytes = cff_assemble(build);
    const std::unique_ptr<cff_font> font = cff_font::open(bytes);
    ASSERT_TRUE(font);
    // 300.7 is rounded up, not cut down to 300.
    EXPECT_EQ(font->top().priv.nominal_width, 301);
    t2_writer copy;
    EXPECT_EQ(t2_walk(*font, 0, copy), 500);
    // The width equals the default as it was given, fraction included, and must come back with
    // that fraction. A missing width counts as 0 here and fails.
    EXPECT_NEAR(t2_walk(*font, 1, copy).value_or(0), 500.4, 0.001);
}

// The first Font DICT sets the em. One without a matrix still draws in thousandths, and written fonts say so.
TEST(CIDFonts, fontDictsWithAndWithoutAMatrixDrawInOneSize) {
    cff_build build;
    build.name = build.registry = build.ordering = "Units";
    build.top.cid_keyed = true;
    build.dicts.resize(2);
    // Half the usual number of units, 500 to the em. The triangle of 350 in this dictionary is
    // thus as high as the one of 700 in the other: 0.7 of the em.
    build.dicts[0].font_matrix = {0.002F, 0, 0, 0.002F, 0, 0};
    for (const int height : {350, 700}) {
        t2_writer triangle;
        triangle.move({0, 0});
        // The writer takes fixed-point numbers with 16 bits for the fraction.
        triangle.line({500 << 16, 0});
        triangle.line({0, height << 16});
        const auto number = static_cast<uint16_t>(build.glyphs.size());
        build.glyphs.push_back({{}, number, static_cast<uint8_t>(number), triangle.finish(0, {})});
    }
    byte_buffer font = cff_assemble(build);
    // 12 7 is the operator behind a matrix in a dictionary, and 12 8 the one behind a stroke
    // width.
    constexpr std::array<uint8_t, 2> font_matrix{12, 7}, stroke_width{12, 8};
    const auto first = std::ranges::search(font, font_matrix), last = std::ranges::find_end(font, font_matrix);
    // The two places must differ, which shows that the matrix was written for the second
    // dictionary as well, though the build gave it none.
    ASSERT_NE(first.begin(), last.begin());
    // The order matters: the second round changes the font for good. It turns the last matrix into
    // a stroke width, so the second dictionary has no matrix any more, and the glyph must still
    // have the same height.
    for (const bool is_named : {true, false}) {
        if (!is_named)
            std::ranges::copy(stroke_width, last.begin());
        const std::unique_ptr<face_program> face(face_program::open({font.begin(), font.end()}));
        ASSERT_TRUE(face);
        for (const uint32_t glyph : {0, 1})
            EXPECT_NEAR(std::ranges::max(face->outline(glyph)->points, {}, &device_point::y).y / face->units_per_em(),
                        0.7, 0.001)
                << glyph << is_named;
    }
}

// A few bytes of a glyph's program can ask for the work of minutes. Such a glyph is given up.
TEST_F(FontPrograms, leaveGlyphsThatTakeTooLong) {
    // Answers with the same bytes whatever glyph is asked for, and has no spacing of its own to
    // offer.
    struct one_glyph final : tt_glyph_source {
        std::vector<uint8_t> glyph;
        std::optional<font_bytes> data_of(uint32_t) override { return glyph; }
        std::optional<tt_spacing> spacing_of(uint32_t) override { return std::nullopt; }
    } source;
    const std::vector<uint8_t> data = read(installed_fonts(".ttf").front());
    const std::unique_ptr<tt_font> font = tt_font::open(data, 0, &source);
    ASSERT_TRUE(font);
    const auto draws = [&](int shifts) { // of all the glyph's points, of which there are 235 * 256
        const int length = 3 * shifts;
        // One contour with an empty box, whose last point has the number 234 * 256 + 255. Counted
        // from 0, that makes 60160 points. The last two bytes are the length of the instructions.
        source.glyph = {
            0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 234, 255, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)};
        for (int i = 0; i < shifts; ++i)
            source.glyph.insert(source.glyph.end(), {0xB0, 1, 0x36}); // PUSHB 1 SHZ
        // Each pair is a flag and a repeat count, good for 256 points. The flag also says that
        // neither coordinate changes, so no coordinates follow.
        for (int i = 0; i < 235; ++i)
            source.glyph.insert(source.glyph.end(), {0x39, 255});
        tt_hinter hinter(*font);
        hinter.set_size(0.01, 0.01);
        glyph_shape shape;
        return hinter.draw(3, shape);
    };
    // 20 shifts move about 1.2 million points, which is allowed. 80 move about 4.8 million with a
    // program of just 240 bytes, and the glyph is given up.
    EXPECT_TRUE(draws(20));
    EXPECT_FALSE(draws(80));
}

// Damaged fonts cost their glyphs, not the run. VEXA_DAMAGED_FONTS=N tries more copies of each.
TEST_F(FontPrograms, surviveDamage) {
    const char* const more = std::getenv("VEXA_DAMAGED_FONTS");
    const int copies = more ? std::atoi(more) : 4;
    for (const char* suffix : {".ttf", ".otf", ".t1"})
        for (const fs::path& path : installed_fonts(suffix)) {
            const std::vector<uint8_t> whole = read(path);
            for (int copy = 0; copy < copies; ++copy) {
                // The seed is the copy's number, so a failure comes back in the next run with the
                // same damage.
                std::mt19937 random(static_cast<uint32_t>(copy));
                std::vector<uint8_t> data = whole;
                // Half of the damage hits the tables at the beginning, on which the rest depends.
                for (int i = copy % 40; i >= 0; --i)
                    data[random() % (i & 1 ? data.size() : std::min<size_t>(data.size(), 3000))] =
                        static_cast<uint8_t>(random());
                // Every fifth copy, starting with number 4, also loses its end at a random place.
                if (copy % 5 == 4)
                    data.resize(random() % data.size());
                const std::unique_ptr<face_program> face(face_program::open(data, copy & 1));
                // Refusing a damaged font is a good outcome.
                if (!face)
                    continue;
                // Spreads about 300 glyphs over the font: with 6000 glyphs the step is 21, which
                // gives 286. Adding 1 keeps the step from being 0 in small fonts.
                const uint32_t step = face->glyph_count() / 300 + 1;
                for (uint32_t glyph = 0; glyph < face->glyph_count(); glyph += step) {
                    // The results don't matter. The test passes if all the calls come back,
                    // whatever they return.
                    face->outline(glyph);
                    face->glyph_name(glyph);
                    face->glyph_of_code(3, 1, glyph);
                    face->glyph_of_code(1, 0, glyph);
                }
                glyph_shape shape;
                // The hinter and the charstring machine are also run directly on the same bytes,
                // since outline() alone would not exercise their hints at a given size.
                if (const std::unique_ptr<tt_font> font = tt_font::open(data)) {
                    tt_hinter hinter(*font);
                    hinter.set_size(0.01, 0.012);
                    for (uint32_t glyph = 0; glyph < font->glyph_count(); glyph += step) {
                        shape.clear();
                        hinter.draw(glyph, shape);
                    }
                }
                sfnt_file file;
                t2_machine machine;
                t2_hints hints;
                // The negative scale turns the glyphs upside down, and 3 and 4 move them.
                hints.set_size({0.01F, 0, 0, -0.01F, 3, 4});
                if (file.open(data))
                    if (const auto cff = cff_font::open(file.table(sfnt_tag("CFF "))))
                        for (uint32_t glyph = 0; glyph < cff->glyph_count(); glyph += step) {
                            shape.clear();
                            machine.draw(*cff, glyph, shape, &hints);
                        }
            }
        }
}

} // namespace rip
