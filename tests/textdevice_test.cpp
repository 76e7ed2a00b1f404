// PostScript's text as a device that keeps text is told of it, and the glyphs that such a device takes from fonts.
#include "psinstance.h"
#include "platform/testhost.h"
#include "rip/fonts/description.h"
#include "rip/fonts/glyphmarkers.h"
#include "rip/fonts/installed.h"
#include "rip/fonts/textrun.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <sstream>

namespace {

using namespace rip;

// Writes down what it is told. It keeps the glyphs of procedures that may be cached.
struct Listener {
    std::ostringstream log;
    // Keyed by the selector alone, not by the font, so a letter that is kept for one font also
    // counts as kept for another. The test of procedures therefore takes a new letter for each
    // font that it makes: a, then b, then c.
    std::map<uint64_t, device_point> keptWidths;
    std::set<const glyph_program*> programs;
    std::vector<bool> embedded;
};
// The device's functions get no argument for data of the test, so they find the current fixture
// through this pointer. It points to nothing valid once that fixture is gone.
Listener* listener;

void note(rip_context* ctx, const text_glyph& g) {
    if (g.selector.is_name())
        listener->log << ps_name_chars(ctx, g.selector);
    else
        listener->log << g.selector.integer();
    listener->log << '@' << g.origin.x << ',' << g.origin.y << ' ';
}

// A run with `kept_width` is first of all a question. When the glyph has not been kept, `ok` lets
// its procedure run; otherwise the width is filled in and the run is logged like any other.
rip_status takeText(rip_context* ctx, const text_frame& frame, dev_node*) {
    const text_run& run = *frame.run;
    if (run.kept_width) {
        const auto kept = listener->keptWidths.find(run.glyphs[0].selector.bits);
        if (kept == listener->keptWidths.end())
            return rip_status::ok;
        *run.kept_width = kept->second;
    }
    listener->log << (run.positioned ? "[placed " : "[");
    for (const text_glyph& g : run.glyphs)
        note(ctx, g);
    listener->log << "] ";
    listener->programs.insert(run.glyphs[0].record()->program);
    listener->embedded.push_back(font_is_embedded(run.glyphs[0].font));
    return rip_status::handled;
}

rip_status takeControl(rip_context* ctx, const control_request& request, dev_node* node) {
    // Read only after the code has turned out to be `glyph_end`.
    const auto* glyph = request.as<control::glyph_end>();
    if (request.code == control::glyph_begin)
        listener->log << "begin ";
    if (request.code != control::glyph_end)
        return null_device.control(ctx, request, node);
    listener->log << (glyph->failed ? "failed " : "end ");
    // Such a glyph is not kept, so the next use of the letter runs its procedure again.
    if (!glyph->cacheable || glyph->failed)
        return rip_status::ok;
    listener->keptWidths[glyph->code->selector.bits] = glyph->widths.width;
    return rip_status::handled;
}

rip_status takePath(rip_context* ctx, rip_path* path, fill_rule, dev_node* node) {
    listener->log << "path ";
    // Hands on the text that the path came from. This is why `charpath` logs "path " and then a
    // run, while the triangle of a glyph procedure logs "path " alone.
    return dev_text_runs(ctx, path, node);
}

rip_status pushListener(rip_context* ctx, ps_object*) {
    dev_class device = null_device;
    device.text = takeText;
    device.control = takeControl;
    device.set_path = takePath;
    // With the identity as CTM the logged origins are plain units of the job.
    gs_set_ctm(ctx, identity_matrix);
    return dev_push(ctx, device);
}

rip_status showFromCode(rip_context* ctx, ps_object*) {
    // One glyph goes by name and one by code. The expected log has `b` and not 98, so the code
    // must have been looked up in the font's encoding before the device sees it.
    const chosen_glyph glyphs[] = {{"A"_n, {1, 2}}, {ps_value::of_int('b'), {30, 4}}};
    return text_show_glyphs(ctx, glyphs);
}

class TextDevice : public testing::Test {
protected:
    TextDevice() {
        listener = &own;
        EXPECT_EQ(ps_def_internal_op(instance.context, "listen", pushListener, -1), rip_status::ok);
        EXPECT_EQ(ps_def_internal_op(instance.context, "showfromcode", showFromCode, -1), rip_status::ok);
    }
    std::string told(const std::string& job) {
        // Only the log starts afresh. Kept widths, programs and embedded flags add up over the
        // calls of one test.
        own.log.str("");
        instance.runJob(R"(gsave listen 0 0 moveto /Courier 10 selectfont
            /type3 { /T << /BuildGlyph 3 index /FontType 3 /FontMatrix [ 1 0 0 1 0 0 ] /FontBBox [ 0 0 1 1 ]
                /Encoding StandardEncoding >> definefont setfont pop } def
            /reencoded { dup length dict copy dup /Encoding ISOLatin1Encoding put /R exch definefont } def )" +
                        job + " grestore\n");
        return own.log.str() + instance.takeOutput();
    }

    PsInstance instance{""};
    Listener own;
};

TEST_F(TextDevice, runsCarryFinalPlaces) {
    // Courier at 10 points advances by 6. In the `awidthshow` case the a takes 6 + 1 = 7 and the
    // space 6 + 4 + 1 = 11, which puts b at 18. `kshow` runs a procedure between the letters, so
    // they come as two runs.
    const std::pair<const char*, const char*> cases[] = {
        {"(ab) show (c) show", "[a@0,0 b@6,0 ] [c@12,0 ] "},
        {"4 0 32 1 0 (a b) awidthshow", "[a@0,0 space@7,0 b@18,0 ] "},
        {"(ab) [ 2 3 4 5 ] xyshow", "[placed a@0,0 b@2,3 ] "},
        {"{ pop pop 0 9 rmoveto } (ab) kshow", "[a@0,0 ] [b@6,9 ] "},
        {"/Courier [ 10 0 0 10 5 7 ] selectfont (ab) show", "[a@5,7 b@11,7 ] "},
        {"(ab) stringwidth pop =", "12\n"},
        {"showfromcode", "[placed A@1,2 b@30,4 ] "},
        {"(ab) false charpath stroke", "path [placed a@0,0 b@6,0 ] "},
    };
    for (const auto& [job, expected] : cases)
        EXPECT_EQ(told(job), expected) << job;
}

TEST_F(TextDevice, proceduresRunOnlyUntilTheDeviceHoldsTheirGlyphs) {
    const std::string mark = " 0 0 moveto 1 1 lineto 1 0 lineto fill } type3 ";
    // The first a is asked for, drawn by its procedure and kept, then told as text. The second is
    // found among the kept widths, 7 further on.
    EXPECT_EQ(told("{ pop pop 7 0 0 0 1 1 setcachedevice" + mark + "(aa) show"), "begin path end [a@0,0 ] [a@7,0 ] ");
    // `setcharwidth` makes a glyph that can't be cached: both letters run the procedure, and no
    // text is told.
    EXPECT_EQ(told("{ pop pop 7 0 setcharwidth" + mark + "(bb) show"), "begin path end begin path end ");
    EXPECT_EQ(told("{ pop pop 7 0 setcharwidth oops } type3 { (c) show } stopped { $error /errorname get = } if"),
              "begin failed invalidfont\n");
}

TEST_F(TextDevice, copiesOfAFontShareItsProgram) {
    told(R"(/Own << /FontType 1 /FontMatrix [ .001 0 0 .001 0 0 ] /FontBBox [ 0 0 1 1 ] /Encoding StandardEncoding
                    /Private << /lenIV -1 >> /CharStrings << /.notdef <8bf7c00d0e> >> >> definefont pop
            [ /Own /Courier ] { findfont dup setfont (a) show reencoded setfont (a) show } forall)");
    // Four runs, two for each font, but the re-encoded copies add no program of their own.
    EXPECT_EQ(own.programs.size(), 2U);
    EXPECT_EQ(own.embedded, (std::vector{true, true, false, false}));
}

// Returns the outline of a glyph as it is fitted to pixels.
auto fitted(rip_context* ctx, face_program& face, uint32_t glyph) {
    const ps_owner path = path_new(ctx, 32);
    // An em becomes 17 pixels, small enough for hints to move the outline.
    const float scale = 17 / face.units_per_em();
    outline_builder out(ctx, path, {scale, 0, 0, scale, 0, 0});
    out.for_pixels = true;
    device_point advance;
    EXPECT_TRUE(face.draw(ctx, glyph, out, advance));
    // The slots are copied because the path belongs to the owner, which ends here.
    return std::vector(path->slots, path->slots + path->count);
}

// A font that is put together from exported glyphs draws what its source draws.
TEST_F(TextDevice, exportedCharstringsMakeTheSameFont) {
    rip_context* ctx = instance.context;
    face_program* source = installed_font(ctx, "Times-Italic");
    ASSERT_TRUE(source);
    const program_description& description = *source->describe(ctx);
    EXPECT_NEAR(description.x_height, 435, 15);
    EXPECT_FALSE(description.straight_letters);
    cff_build font = description.font;
    for (uint32_t glyph = 0; glyph < source->glyph_count(); ++glyph) {
        exported_glyph exported;
        // Glyph 5 gets a width of its own, to show that the export can replace an advance without
        // touching the outline.
        ASSERT_TRUE(source->export_glyph(ctx, glyph, exported, glyph == 5 ? std::optional(77.5F) : std::nullopt));
        font.glyphs.push_back({std::string(source->glyph_name(glyph)), 0, 0, exported.data});
    }
    const std::unique_ptr<face_program> copy(face_program::open(cff_assemble(font)));
    ASSERT_TRUE(copy);
    // Fitted outlines show that the hints have come along, too.
    for (uint32_t glyph = 0; glyph < source->glyph_count(); ++glyph) {
        EXPECT_EQ(copy->advance(glyph), glyph == 5 ? 77.5F : source->advance(glyph)) << glyph;
        EXPECT_TRUE(fitted(ctx, *copy, glyph) == fitted(ctx, *source, glyph)) << glyph;
    }
}

// An installed font outlives the jobs, but not with the settings of the first one that shows it.
TEST_F(TextDevice, installedFontsFollowTheParametersOfEachJob) {
    rip_context* ctx = instance.context;
    const std::string file = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    const std::unique_ptr<face_program> face(face_program::open({file.begin(), file.end()}));
    ASSERT_TRUE(face);
    const uint32_t m = face->glyph_of_unicode(ctx, 'm');
    const auto letter = [&](bool hasHintsOff) {
        ctx->params.disable_type42_hints = hasHintsOff;
        return fitted(ctx, *face, m);
    };
    // Unhinted, hinted, unhinted on one face: the third outline equals the first only if nothing
    // fitted under the other setting is used again.
    const auto plain = letter(true);
    EXPECT_FALSE(letter(false) == plain);
    EXPECT_TRUE(letter(true) == plain);
}

} // namespace
