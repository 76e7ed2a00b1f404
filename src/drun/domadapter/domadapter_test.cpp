// Pages of the page model, drawn through a whole engine instance.
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/paint/domfunction.h"
#include "dom/geometry/domgeometry.h"
#include "dom/geometry/domgeometrybuilder.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/domgradient.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domsfnt.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domshading.h"
#include "common/font/cfffont.h"
#include "common/font/otfcompleter.h"
#include "common/libfont/fieldstream.h"
#include "common/libpack/imagecodec.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/domclone.h"
#include "dom/domtest.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/compositedpage.h"
#include "drun/domadapter/maskglyph.h"
#include "drun/domadapter/outputface.h"
#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/enginetest.h"
#include "drunvexa/renderparameters.h"
#include "platform/memory.h"
#include "dom/nodes/contentdetails.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/displaylist/list.h"
#include "rip/displaylist/store.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace DIZ {
namespace {

// Draws small page-model trees through a whole interpreter and compares pixels, messages, loss
// reports and memory figures with what is expected. SetUp starts an instance for each test and
// hangs `m_page` on it, so what one page leaves in the page context is there for the next page of
// the same test. `render` points the band device at a pixel vector, pushes the page and runs
// `domprocesspage`; `draw` turns the pixels into a text picture. The engine's poll hook records
// peaks in static members, which a test sets back before the drawing that it measures.
class DOMAdapterTest : public DOMTest {
protected:
    void SetUp() override {
        // SetUp runs for each test, but the library is initialised once in the process. An ASSERT
        // that fails in here leaves only the lambda; whether the instance has started is checked
        // on its own further down.
        static std::once_flag once;
        std::call_once(once, [] { ASSERT_EQ(rip::rip_init(), rip::rip_status::ok); });
        m_context = startTestEngine(m_messages, [](rip::rip_config& config) {
            config.release_user_object[0] = releaseSDKObject;
            // The engine gets the address of the vector and not its content. So `render` can put
            // another pixel buffer into it for each page without starting a new instance.
            config.buffers = &buffers;
            // The lambda captures nothing, so all that it measures has to go into static members.
            // These outlive a test, and a figure means something only if it was set back just
            // before the drawing.
            config.poll = [](rip::rip_context* ctx) {
                ctx->until_poll = 1; // It is called again for the next procedure.
                // Before a device is set up there may be no display lists. The measure then counts
                // as 0 and leaves the peak as it is.
                mostListBytes = std::max(mostListBytes, ctx->lists ? dl_total_bytes(ctx) : 0);
                // The heap is measured only while a test has put a start value here. With
                // `nullopt` the poll leaves it alone.
                if (mostHeapBytes)
                    mostHeapBytes = std::max(*mostHeapBytes, platform::heap_in_use());
                mostRampBytes = std::max(mostRampBytes, ctx->lists ? ctx->lists->ramp_bytes : 0);
            };
        });
        ASSERT_TRUE(m_context);
        ASSERT_EQ(registerDOMOperators(m_context), rip::rip_status::ok);
        // The page context belongs to the fixture and not to a single page. Fonts and other things
        // kept in it therefore last from one `render` to the next, which the tests about sharing
        // and forgetting rely on. Flags that a test sets in it hold until the end of that test
        // only.
        m_page.factory = factory;
        m_page.facts = std::make_shared<CPageFacts>();
        m_context->dom = &m_page;
    }
    void TearDown() override {
        // The order matters: the fonts are released while the context still points to `m_page`,
        // then that pointer is cleared, and the instance goes last. `m_page` is a member, so it is
        // still there during all of this.
        releaseFonts(m_context);
        m_context->dom = nullptr;
        rip::rip_instance_destroy(&m_context);
    }

    // The status of the feed isn't looked at. Errors show in `m_messages`, which `startTestEngine`
    // was given, and so tests compare that with an empty string after drawing.
    void run(const std::string& text) { rip::rip_feed(m_context, text.data(), text.size()); }

    shared_ptr<IDOMBrush> rgb(float r, float g, float b) {
        const float values[] = {r, g, b};
        return IDOMSolidColorBrush::createFromValues(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, values);
    }

    // Red, green and blue of all pixels, or with 32 bits black and the other inks.
    std::vector<uint8_t> render(const shared_ptr<IDOMFixedPage>& page, int bits = 24) {
        const int width = int(page->getWidth()), height = int(page->getHeight());
        // The buffer starts with 7 in each byte, which is neither paper nor ink. If the engine
        // wrote nothing, `draw` would show '#' everywhere, since 7 is not above 127, and a blank
        // page couldn't pass by mistake. A page of 12 by 6 units takes 12 * 6 * 3 = 216 bytes with
        // 24 bits.
        std::vector<uint8_t> pixels(size_t(width) * size_t(height) * size_t(bits / 8), 7);
        char device[300];
        // At 96 dpi one unit of the page is one pixel, so path coordinates can be read straight
        // off the expected pictures. The strides are in bytes without padding: a width of 12 gives
        // rows of 36 bytes with 24 bits, and of 48 with 32 bits. `draw` and the tests index the
        // pixels on that assumption.
        snprintf(device, sizeof device,
                 "<< /OutputDevice (filebanddirect;dpi=96;width=%dp;height=%dp;bits=%d;buffer=0;stride=%d;"
                 "pixelstride=%d) >> setpagedevice\n",
                 width, height, bits, width * bits / 8, bits / 8);
        // The vector must hold the pointer before the device is set up and the page is drawn. The
        // pixels are not resized after this, which would move them away from under the engine.
        buffers = {pixels.data()};
        run(device);
        m_messages.clear(); // of the start
        // The page context is told here whether the page needs compositing, judged over its whole
        // area. With `m_findsTransparency` off the check is skipped and the page passes for opaque
        // whatever is on it.
        m_page.pageHasTransparency =
            m_findsTransparency && isCompositedPage(factory, *page, {0, 0, page->getWidth(), page->getHeight()}, {});
        // The page goes onto the operand stack, and `domprocesspage` finds it there. The push must
        // come after the device string, which is a program of its own and uses the same stack.
        EXPECT_EQ(pushSDKObject(m_context, page.get()), rip::rip_status::ok);
        run("domprocesspage\n");
        return pixels;
    }

    // One character for each pixel: '.' white, '#' black, else the letters of the colours that it has.
    std::string draw(const shared_ptr<IDOMFixedPage>& page) {
        const int width = int(page->getWidth()), height = int(page->getHeight());
        const std::vector<uint8_t> pixels = render(page);
        std::string text;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const uint8_t* p = &pixels[size_t(y * width + x) * 3];
                // Each channel gives one bit: red 1, green 2, blue 4. The sum picks the letter, so
                // 255, 127, 127 has only the red bit and gives 'r', and red with green gives 3 and
                // thus 'y'. Anything up to 127 counts as dark. A gray of 153 is a '.' just like
                // white, so tests that care about shades look at the bytes from `render`.
                const int bright = (p[0] > 127) | (p[1] > 127) << 1 | (p[2] > 127) << 2;
                text += "#rgybmc."[bright];
            }
            text += '\n';
        }
        return text;
    }

    shared_ptr<IDOMPathGeometry> path(const char* text) {
        return IDOMPathGeometry::createFromAbbreviatedString(factory, text);
    }
    shared_ptr<IDOMFont> loadSans() {
        const CEDLString file = "/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf";
        return IDOMFontOpenType::create(factory, IInputStream::createFromFile(factory, file));
    }

    // The rows lie in the samples without gaps.
    shared_ptr<IDOMImage> makeImage(const shared_ptr<IDOMColorSpace>& space, uint16_t width, uint16_t height,
                                    uint8_t bits, eExtraChannelType extra, const CEDLVector<uint8_t>& samples) {
        IDOMTrivialImage::Data record;
        record.space = space;
        record.width = width;
        record.height = height;
        record.bitsPerComponent = bits;
        // The row length comes from the samples, which must hold a whole number of rows. An extra
        // channel lies behind the colour of each pixel: 4 gray pixels with a mask take 8 bytes in
        // one row.
        record.rowBytes = samples.size() / height;
        record.samples = samples;
        record.extraChannelType = extra;
        return createInstance<IDOMImage>(factory, classid::CDOMTrivialImage, &record);
    }

    // Its only glyph is a bitmap of this width, which fills the area.
    shared_ptr<IDOMType3Font> makeBitmapFont(uint16_t index, uint16_t width, const CEDLVector<uint8_t>& rows,
                                             const Rect& area) {
        // The height follows from the bytes: a width of 40 takes 5 bytes a row, so 200 bytes make
        // 40 rows. The width must be a multiple of 8, and at least 8, or the division goes wrong.
        // Bits that are set are painted.
        const auto mask = makeImage(IDOMColorSpaceDeviceGray::create(factory), width,
                                    uint16_t(rows.size() / (width / 8)), 1, eECNone, rows);
        IDOMGlyph::Data data;
        data.glyphIndex = index;
        data.bounds = area;
        const shared_ptr<IDOMGlyph> glyph = IDOMGlyph::create(factory, data);
        // The glyph is a rectangle filled through the bitmap as a stencil in black. The bitmap is
        // stretched over the whole area, whatever its number of pixels, so a test can choose the
        // size of a pixel freely.
        glyph->appendChild(IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, area),
                                                IDOMMaskedBrush::create(factory, mask, rgb(0, 0, 0), emptyRect, area)));
        IDOMType3Font::Data record;
        const auto font = createInstance<IDOMType3Font>(factory, classid::CDOMType3Font, &record);
        font->addGlyph(glyph);
        return font;
    }

    rip::rip_context* m_context = nullptr;
    CPageContext m_page;
    // A test turns this off to act as a caller that takes a page for opaque although something on
    // it is translucent.
    bool m_findsTransparency = true;
    std::string m_messages;
    static inline int64_t mostListBytes = 0;             // This is the most that display lists have taken together.
    static inline std::optional<uint64_t> mostHeapBytes; // It is measured where a test sets it.
    static inline size_t mostRampBytes = 0;              // And this is the most that the colours of shadings have.
    // It holds the address of the pixels of the latest `render` only. Device strings name entry 0,
    // the one that is put here.
    static inline std::vector<uint8_t*> buffers;
};

// Edges on whole units fall between pixels, so a path from 1 to 4 takes the pixels 1, 2 and 3 and
// leaves out the one at 4. The same holds for rows, and the other expected pictures count on it.
TEST_F(DOMAdapterTest, drawsFilledPaths) {
    auto page = IDOMFixedPage::create(factory, 12, 6);
    page->appendChild(IDOMPathNode::create(factory, path("M 1,1 L 4,1 4,4 1,4 Z"), rgb(1, 0, 0)));
    page->appendChild(IDOMPathNode::create(factory, path("M 6,2 L 10,2 10,5 6,5 Z"), rgb(0, 0, 0)));
    EXPECT_EQ(draw(page), "............\n"
                          ".rrr........\n"
                          ".rrr..####..\n"
                          ".rrr..####..\n"
                          "......####..\n"
                          "............\n");
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, coordinatesHaveNoEnd) {
    // The first outline reaches far beyond any device coordinate and must still cut the page
    // exactly at x = 2. The second is a plain square, which shows that ordinary marks are still
    // drawn after it.
    auto page = IDOMFixedPage::create(factory, 4, 3);
    for (const char* outline : {"M 2,-1e300 L 2,1e300 1e300,1e300 1e300,-1e300 Z", "M 0,0 L 1,0 1,1 0,1 Z"})
        page->appendChild(IDOMPathNode::create(factory, path(outline), rgb(0, 0, 0)));
    // The matrix and the points are finite, but their product isn't: 1e200 * 1e200 is more than a
    // double holds and becomes infinite. The red triangle lies far away from the page, so it must
    // neither leave a red pixel nor raise an error.
    const auto group = IDOMGroup::create(factory, Matrix{1e200, 0, 0, 1e200, 0, 0});
    group->appendChild(IDOMPathNode::create(factory, path("M 1e200,1 L 2,-1e200 3,3 Z"), rgb(1, 0, 0)));
    page->appendChild(group);
    EXPECT_EQ(draw(page), "#.##\n..##\n..##\n");
    EXPECT_EQ(m_messages, "");
}

// Those that don't show are left out. Some are closed and some are not.
TEST_F(DOMAdapterTest, aPathOfManyFiguresShowsThoseOnThePage) {
    std::string outline = "M 1,1 L 7,1 7,4 1,4 Z ";
    // Of these 400 figures, those with an odd number are open and lie below the page, which is 5
    // high. Those with an even number are closed and lie to the left of it. The two kinds
    // alternate, so dropping one must not disturb whether its neighbour is closed.
    for (int i = 0; i < 400; ++i)
        outline += i % 2 ? "M 0,9 L 9,9 9,12 " : "M -9,0 L -8,0 -8,4 Z ";
    // Areas covered twice are holes here. The open figure from 2,1 to 3,4 and the one from 4,2 to
    // 6,3 lie within the first rectangle and cut a column and a slot out of it. A figure that is
    // wrongly dropped or counted twice would change the picture.
    outline += "M 2,1 L 3,1 3,4 2,4 M 0,-9 L 9,-9 9,-8 M 4,2 L 6,2 6,3 4,3 M 9,9 L 12,9 12,12";
    auto page = IDOMFixedPage::create(factory, 8, 5);
    page->appendChild(IDOMPathNode::create(factory, path(outline.c_str()), rgb(0, 0, 0)));
    EXPECT_EQ(draw(page), "........\n"
                          ".#.####.\n"
                          ".#.#..#.\n"
                          ".#.####.\n"
                          "........\n");
}

TEST_F(DOMAdapterTest, nestsTransformsAndClips) {
    auto page = IDOMFixedPage::create(factory, 12, 6);
    // The clip is given in the group's own space: moved by 2,1 it lets x from 2 to 8 and y from 1
    // to 4 through. The inner group doubles, so the left edge of the blue path at 1 comes to lie
    // at 2 * 1 + 2 = 4. Blue is what both leave over, the pixels 4 to 7 in rows 1 to 3.
    auto outer = IDOMGroup::create(factory, Matrix{1, 0, 0, 1, 2, 1}, path("M 0,0 L 6,0 6,3 0,3 Z"));
    auto inner = IDOMGroup::create(factory, Matrix{2, 0, 0, 2, 0, 0});
    inner->appendChild(IDOMPathNode::create(factory, path("M 1,0 L 9,0 9,9 1,9 Z"), rgb(0, 0, 1)));
    outer->appendChild(inner);
    page->appendChild(outer);
    // Neither clip nor matrix of the group are left behind.
    page->appendChild(IDOMPathNode::create(factory, path("M 0,5 L 12,5 12,6 0,6 Z"), rgb(0, 1, 0)));
    EXPECT_EQ(draw(page), "............\n"
                          "....bbbb....\n"
                          "....bbbb....\n"
                          "....bbbb....\n"
                          "............\n"
                          "gggggggggggg\n");
}

TEST_F(DOMAdapterTest, strokesAndForms) {
    auto page = IDOMFixedPage::create(factory, 12, 6);
    // The bounds of the form clip its content: the path is 9 wide and only 3 of that show in each
    // instance. One form is placed twice, at 1,1 and 6,3, so the matrix of one instance must not
    // carry over to the other.
    auto form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 3, 3});
    form->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 9,0 9,1 0,1 Z"), rgb(1, 0, 0)));
    page->appendChild(IDOMFormInstance::create(factory, form, Matrix{1, 0, 0, 1, 1, 1}));
    page->appendChild(IDOMFormInstance::create(factory, form, Matrix{1, 0, 0, 1, 6, 3}));
    // A stroke has a thickness of 1 if nothing else is set. Centred on y = 5.5 it fills exactly
    // row 5.
    page->appendChild(IDOMPathNode::createStroked(factory, path("M 0,5.5 L 12,5.5"), rgb(0, 0, 0)));
    EXPECT_EQ(draw(page), "............\n"
                          ".rrr........\n"
                          "............\n"
                          "......rrr...\n"
                          "............\n"
                          "############\n");
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, dashesWithoutLengthOrEndAreASolidLine) {
    // Both lengths are traps for the loop that walks along the dashes. With 0 the whole pattern
    // has no length and would be walked for ever. Dashes count in units of the thickness, so 3e38
    // becomes 4.5e38, which is more than a float can hold. The gap is 0 in both cases, so the
    // right result is a solid line.
    for (const double length : {0.0, 3e38}) {
        auto page = IDOMFixedPage::create(factory, 6, 4);
        const auto line = IDOMPathNode::create(factory, path("M 1,2 L 5,2"), nullptr);
        line->setStroke(rgb(0, 0, 0));
        line->setStrokeThickness(1.5);
        line->setStrokeDashArray({length, 0});
        line->setStrokeDashOffset(length);
        page->appendChild(line);
        EXPECT_EQ(draw(page), "......\n.####.\n.####.\n......\n");
        EXPECT_EQ(m_messages, "");
    }
}

// The line runs from x = 2 to 12 and is 2 thick, and dash lengths are multiples of the thickness.
// So {1, 1, 0, 1} means 2 pixels on, 2 off, none on and 2 off. It paints 2 to 4 and, after a
// period of 6, 8 to 10.
TEST_F(DOMAdapterTest, dashesWithoutLengthShowOnlyTheirCaps) {
    const struct {
        CEDLVector<double> dashes;
        double offset;
        eLineCap start, dash;
        const char* pixels;
    } cases[] = {
        {{0, 2}, 0, eCapFlat, eCapFlat, "............"},         {{0, 2}, 0, eCapSquare, eCapFlat, ".#.........."},
        {{0, 2}, 0, eCapSquare, eCapSquare, ".##..##..##."},     {{1, 1, 0, 1}, 0, eCapFlat, eCapFlat, "..##....##.."},
        {{1, 1, 0, 1}, 0, eCapSquare, eCapFlat, ".###....##.."}, {{0, 1, 1, 1}, 0, eCapFlat, eCapFlat, "....##....##"},
        {{0, 1, 1}, 0.5, eCapFlat, eCapFlat, "...####....#"}};
    // In the last case the odd number of entries is gone through twice: 0 on, 1 off, 1 on, 0 off,
    // 1 on, 1 off. In pixels that is a period of 8 with ink from 2 to 6. The offset of 0.5 moves
    // it by 1 pixel, so ink lies from 1 to 5 along the line, which is x = 3 to 7, and again from x
    // = 11.
    for (const auto& c : cases) {
        auto page = IDOMFixedPage::create(factory, 12, 2);
        const auto line = IDOMPathNode::createStroked(factory, path("M 2,1 L 12,1"), rgb(0, 0, 0));
        line->setStrokeThickness(2);
        line->setStrokeDashArray(c.dashes);
        line->setStrokeDashOffset(c.offset);
        // The cap at the start of the line and those of the dashes are set apart from each other.
        // With a square start and flat dashes, {0, 2} shows only the half square in front of the
        // line, at x = 1, and nothing for the later dashes.
        line->setStrokeStartLineCap(c.start);
        line->setStrokeEndLineCap(c.dash);
        line->setStrokeDashCap(c.dash);
        page->appendChild(line);
        EXPECT_EQ(draw(page), std::string(c.pixels) + "\n" + c.pixels + "\n") << c.offset << c.start << c.dash;
    }
}

// A thickness of 0 means no line at all, unless the stroke is marked as thin. Then it is drawn as
// thin as the device can, one row of pixels here. The two must not be mixed up, since many output
// models take a width of 0 for a hairline.
TEST_F(DOMAdapterTest, onlyHairlinesNeedNoThickness) {
    for (const bool thin : {false, true}) {
        auto page = IDOMFixedPage::create(factory, 4, 1);
        const auto line = IDOMPathNode::createStroked(factory, path("M 0,0.5 L 4,0.5"), rgb(0, 0, 0));
        line->setStrokeThickness(0);
        line->setThinStroke(thin);
        page->appendChild(line);
        EXPECT_EQ(draw(page), thin ? "####\n" : "....\n");
    }
}

TEST_F(DOMAdapterTest, squareCapsShowWhereALineHasNoLength) {
    for (const eMiterStyle style : {eMiterClipped, eMiterBeveled}) { // The first is that of XPS, the other that of PDF.
        auto page = IDOMFixedPage::create(factory, 8, 4);
        // The first figure has no length, and its caps alone would make a square of 2 by 2 around
        // 2,2. The second has a length of 1 and gets its caps with either style: they reach from y
        // = -1 to 2, of which the page shows rows 0 and 1.
        const auto line = IDOMPathNode::createStroked(factory, path("M 2,2 L 2,2 M 6,0 L 6,1"), rgb(0, 0, 0));
        line->setStrokeThickness(2);
        line->setStrokeStartLineCap(eCapSquare);
        line->setStrokeEndLineCap(eCapSquare);
        line->setStrokeMiterStyle(style);
        page->appendChild(line);
        const bool shows = style == eMiterClipped;
        EXPECT_EQ(draw(page),
                  shows ? ".....##.\n.##..##.\n.##.....\n........\n" : ".....##.\n.....##.\n........\n........\n");
    }
}

// Pens would bevel the corner.
TEST_F(DOMAdapterTest, cornersOfLinesWithGapsLoseOnlyTheirTips) {
    const auto builder = IDOMPathGeometryBuilder::create();
    builder->moveTo({1, 2}, true);
    // The line goes out to x = 4 and comes straight back, so the corner there turns by 180
    // degrees. The last segment differs in its final flag and isn't drawn, so the figure has a
    // gap.
    builder->lineTo({4, 2}, true, true);
    builder->lineTo({1, 2}, true, true);
    builder->lineTo({0, 0}, true, false);
    auto page = IDOMFixedPage::create(factory, 8, 4);
    const auto line =
        IDOMPathNode::createStroked(factory, builder->createGeometry(factory, eFillNonZero), rgb(0, 0, 0));
    line->setStrokeThickness(2);
    // With a limit of 1 the corner is cut off half a thickness beyond its point, at x = 4 + 1 = 5,
    // and the picture shows ink up to pixel 4. A bevel would end at x = 4 and lose that column.
    line->setStrokeMiterLimit(1);
    page->appendChild(line);
    EXPECT_EQ(draw(page), "........\n.####...\n.####...\n........\n");
}

// A corner of 13 degrees is within the limit, though not if the curve were the lines that follow it.
TEST_F(DOMAdapterTest, cornersAtCurvesKeepTheirPoints) {
    auto page = IDOMFixedPage::create(factory, 64, 32);
    // The curve leaves 44,20 towards its first control point, 14.6 to the left and 3.4 down, which
    // makes the corner about 13 degrees. A limit of 10 allows corners down to about 11.5 degrees.
    // Lines that stand for the curve start off flatter than it does, and so could fall below this
    // and lose the point.
    const auto line =
        IDOMPathNode::createStroked(factory, path("M 2,20 L 44,20 C 29.4,23.4 14.1,17.8 6.8,5.4"), rgb(0, 0, 0));
    line->setStrokeThickness(4);
    line->setStrokeMiterLimit(10);
    page->appendChild(line);
    // Each row of the text has 64 pixels and a line break, so this is the pixel at x = 52 in row
    // 19. It is 8 to the right of the corner and far beyond a bevel. The full point would reach
    // about 17 units out, as its length is nearly 9 times half the thickness of 4.
    EXPECT_EQ(draw(page)[19 * 65 + 52], '#');
}

TEST_F(DOMAdapterTest, paintsInSpecialSpaces) {
    auto page = IDOMFixedPage::create(factory, 8, 1);
    const shared_ptr<IDOMColorSpace> rgbSpace = IDOMColorSpaceDeviceRGB::create(factory);
    // The tint function leads from white at 0 to red at 1. At these two ends the result doesn't
    // depend on the exponent, so leaving that unset does no harm.
    IDOMExponentialFunction::Data orange;
    orange.domain = {0, 1};
    orange.numOutputs = 3;
    orange.c0 = {1, 1, 1};
    orange.c1 = {1, 0, 0};
    const shared_ptr<IDOMFunction> tint = IDOMExponentialFunction::create(factory, orange);
    const shared_ptr<IDOMColorSpace> spaces[] = {
        IDOMColorSpaceDeviceN::createFromNames(factory, {"Spot"}, rgbSpace, tint),
        IDOMColorSpaceIndexed::createFromTable(factory, rgbSpace, {255, 0, 0, 0, 0, 255}),
        IDOMColorSpaceIndexed::createFromTable(factory, rgbSpace, CEDLVector<uint8_t>(3 * 5000)), // more than of use
    };
    // Each square is one pixel wide, and `value` is either a tint or an index into a table. Tint 1
    // gives red and tint 0 gives white, which looks like the bare paper. In the small table, index
    // 0 is red and 1 is blue.
    const auto square = [&](int x, const shared_ptr<IDOMColorSpace>& space, float value) {
        page->appendChild(IDOMPathNode::create(factory,
                                               path(("M " + std::to_string(x) + ",0 l 1,0 0,1 -1,0 Z").c_str()),
                                               IDOMSolidColorBrush::createFromValues(factory, space, 1, &value)));
    };
    square(1, spaces[0], 1);
    square(2, spaces[0], 0);
    square(3, spaces[1], 0);
    square(4, spaces[1], 1);
    // The table has 5000 entries, all black. An oversized table must still be accepted, and the
    // index looked up in it as usual.
    square(6, spaces[2], 1);
    EXPECT_EQ(draw(page), ".r.rb.#.\n");
    EXPECT_EQ(m_messages, "");
}

// Black text keeps to black ink when the pages become CMYK: no colour management touches it.
TEST_F(DOMAdapterTest, keepsPureBlack) {
    // Colours are now converted to CMYK, though the pixels that come back are still red, green and
    // blue. The red square beside the black one shows that other colours still go through that
    // conversion and come out recognisable.
    m_page.targetSpace = IDOMColorSpaceDeviceCMYK::create(factory);
    m_page.preserveBlackGraphics = true;
    auto page = IDOMFixedPage::create(factory, 4, 1);
    page->appendChild(IDOMPathNode::create(factory, path("M 1,0 L 2,0 2,1 1,1 Z"), rgb(0, 0, 0)));
    page->appendChild(IDOMPathNode::create(factory, path("M 2,0 L 3,0 3,1 2,1 Z"), rgb(1, 0, 0)));
    EXPECT_EQ(draw(page), ".#r.\n");
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, paintsImages) {
    const auto place = [&](const shared_ptr<IDOMBrush>& brush, const char* shape) {
        return IDOMPathNode::create(factory, path(shape), brush);
    };
    auto page = IDOMFixedPage::create(factory, 12, 6);
    const shared_ptr<IDOMColorSpace> rgbSpace = IDOMColorSpaceDeviceRGB::create(factory),
                                     gray = IDOMColorSpaceDeviceGray::create(factory);
    // The image has red and green above blue and black. It is drawn on 4 by 4 units, so that each
    // sample takes 2 by 2 pixels, but the path ends at y = 3. The lower samples therefore show in
    // one row only.
    const auto flag = makeImage(rgbSpace, 2, 2, 8, eECNone, {255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0});
    page->appendChild(place(IDOMImageBrush::create(factory, flag, Rect{0, 0, 2, 2}, Rect{0, 0, 4, 4}),
                            "M 0,0 L 4,0 4,3 0,3 Z")); // cuts the last row
    // Through its own mask, and a stencil in one colour.
    const auto holes = makeImage(gray, 4, 1, 8, eECMask, {0, 255, 0, 0, 0, 0, 0, 255});
    page->appendChild(
        place(IDOMImageBrush::create(factory, holes, Rect{0, 0, 4, 1}, Rect{6, 0, 4, 1}), "M 6,0 L 10,0 10,1 6,1 Z"));
    // The bits that are set are the 1st, 3rd, 6th and 8th. The stencil starts at x = 4, so blue
    // shows at 4, 6, 9 and 11. The path covers the whole page, and nothing may be painted outside
    // the stencil's own area.
    const auto stencil = makeImage(gray, 8, 1, 1, eECNone, {0xA5});
    page->appendChild(place(IDOMMaskedBrush::create(factory, stencil, rgb(0, 0, 1), Rect{0, 0, 8, 1}, Rect{4, 2, 8, 1}),
                            "M 0,0 L 12,0 12,6 0,6 Z"));
    // One bit per pixel is an index into the table: four times red and then four times blue. The
    // path is 12 wide and the image 8, so the last 4 pixels stay white.
    const auto indexed = makeImage(IDOMColorSpaceIndexed::createFromTable(factory, rgbSpace, {255, 0, 0, 0, 0, 255}), 8,
                                   1, 1, eECNone, {0x0F});
    page->appendChild(
        place(IDOMImageBrush::create(factory, indexed, Rect{0, 0, 8, 1}, Rect{0, 5, 8, 1}), "M 0,5 L 12,5 12,6 0,6 Z"));
    // A mask that lies elsewhere than its picture.
    const auto picture = IDOMImageBrush::create(factory, indexed, Rect{0, 0, 8, 1}, Rect{2, 3, 8, 1});
    page->appendChild(place(IDOMMaskedBrush::create(factory, stencil, picture, Rect{0, 0, 8, 1}, Rect{4, 3, 8, 1}),
                            "M 0,0 L 12,0 12,6 0,6 Z"));
    // Cutting images to what their paths show only saves work. The picture has to be the same with
    // and without it.
    for (const bool crops : {true, false}) {
        m_page.cropsImages = crops;
        EXPECT_EQ(draw(page), "rrgg..#..#..\n"
                              "rrgg........\n"
                              "bb##b.b..b.b\n"
                              "....r.b..b..\n"
                              "............\n"
                              "rrrrbbbb....\n");
    }
    EXPECT_EQ(m_messages, "");
}

// The usual library takes a coefficient behind the last one of a block for the last one.
TEST_F(DOMAdapterTest, codesThatNoEncoderWritesAreToldOfInJPEGImages) {
    const std::string zeros(64, '\0'), ones(64, '\1');
    // The length in a JPEG segment counts its own two bytes and not the marker, so a content of 9
    // bytes is given as 11. The high byte is fixed at 0, so contents must stay below 254 bytes.
    const auto segment = [](char marker, const std::string& content) {
        std::string text = "\xff";
        text.push_back(marker);
        text.push_back('\0');
        text.push_back(char(content.size() + 2));
        return text.append(content);
    };
    // Two gray blocks. The codes of coefficients are 0 for one behind 15 zeros, and 10 for the end of the block.
    std::string head = "\xff\xd8";
    head.append(segment('\xdb', zeros.substr(0, 1).append(ones)))
        .append(segment('\xc0', std::string("\x08\0\x08\0\x10\x01\x01\x11\0", 9)))
        .append(segment('\xc4', std::string("\0\x01", 2).append(zeros, 0, 16)))
        .append(segment('\xc4', std::string("\x10\x01\x01").append(zeros, 0, 14).append("\xf1").append(zeros, 0, 1)))
        .append(segment('\xda', std::string("\x01\x01\0\0\x3f\0", 6)));
    const auto lossesOf = [&](const std::string& codes) {
        const std::string file = std::string(head).append(codes).append("\xff\xd9");
        // The image is 16 by 8 samples, which makes the two blocks that the codes are for.
        const auto image = IDOMJPEGImage::create(
            factory, IInputStream::createFromMemory(factory, file.data(), std::ssize(file), true, false));
        const auto page = IDOMFixedPage::create(factory, 16, 8);
        const Rect all{0, 0, 16, 8};
        page->appendChild(IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, all),
                                               IDOMImageBrush::create(factory, image, all, all)));
        // Losses are reported to the scope that is open on the way. It has to be opened before the
        // page is rendered, because the image is decoded then. The first call must give an empty
        // report, or else sound images would be called damaged too.
        CLossReport losses;
        const CLossScope scope(&losses);
        render(page);
        return losses.describe();
    };
    EXPECT_EQ(lossesOf("\x4b"), std::vector<std::string>());
    EXPECT_EQ(lossesOf("\x2a\xaf"), std::vector<std::string>{"A JPEG image is damaged; parts of it are wrong"});
}

TEST_F(DOMAdapterTest, aThresholdMakesGrayImagesBlackAndWhite) {
    const auto image = makeImage(IDOMColorSpaceDeviceGray::create(factory), 4, 1, 8, eECNone, {0, 190, 210, 255});
    auto page = IDOMFixedPage::create(factory, 4, 1);
    page->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 4,0 4,1 0,1 Z"),
                                           IDOMImageBrush::create(factory, image, Rect{0, 0, 4, 1}, Rect{0, 0, 4, 1})));
    EXPECT_EQ(draw(page), "#...\n");
    // Without a threshold, 190 is light enough to count as white in the text picture. With 200
    // everything below becomes black, so the pixel of 190 changes sides, and that of 210 stays
    // white.
    m_context->params.threshold = 200;
    EXPECT_EQ(draw(page), "##..\n");
}

// The bridge may say that a page is opaque, and a soft edge on it needs transparency.
TEST_F(DOMAdapterTest, tellsWhatItCannotDrawAsItShould) {
    const auto image = makeImage(IDOMColorSpaceDeviceGray::create(factory), 2, 1, 8, eECAlpha, {0, 100, 0, 200});
    const auto page = IDOMFixedPage::create(factory, 4, 2);
    // Two images have the same soft edges, but the report below names the loss once. So equal
    // losses within one scope are told together, however many marks have them.
    for (const double y : {0, 1})
        page->appendChild(
            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, {0, y, 4, 1}),
                                 IDOMImageBrush::create(factory, image, Rect{0, 0, 2, 1}, Rect{0, y, 4, 1})));
    // The page passes for opaque, so nothing can be blended. The alphas of 100 and 200 have to
    // become none and full, which leaves the left half of each image white and makes the right
    // half black.
    m_findsTransparency = false;
    CLossReport report;
    const CLossScope scope(&report);
    EXPECT_EQ(draw(page), "..##\n..##\n");
    EXPECT_EQ(report.describe(),
              std::vector<std::string>{"Something could not be drawn as it should be (soft edges of images)"});
}

TEST_F(DOMAdapterTest, paintsPatterns) {
    auto page = IDOMFixedPage::create(factory, 12, 6);
    // The red dot is used by three brushes in this test. An uncoloured pattern takes only its
    // shape and paints it with the brush's own blue.
    const auto dot = IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,1 0,1 Z"), rgb(1, 0, 0));
    // Cells of 2 by 2 repeat in steps of 2, so dots come at x = 0, 2 and 4 in rows 0 and 2. The
    // path ends at 5,3 and cuts the cell after the last dot.
    page->appendChild(IDOMPathNode::create(
        factory, path("M 0,0 L 5,0 5,3 0,3 Z"),
        IDOMTilingPatternBrush::create(factory, dot, Rect{0, 0, 2, 2}, IDOMTilingPatternBrush::eColored, nullptr, 2, 2,
                                       IDOMTilingPatternBrush::eConstantSpacing, Matrix())));
    const float blue[] = {0, 0, 1};
    page->appendChild(
        IDOMPathNode::create(factory, path("M 6,0 L 12,0 12,3 6,3 Z"),
                             IDOMTilingPatternBrush::create(
                                 factory, dot, Rect{0, 0, 3, 1}, IDOMTilingPatternBrush::eUncolored,
                                 IDOMColor::createFromArray(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, blue),
                                 3, 2, IDOMTilingPatternBrush::eConstantSpacing, Matrix())));
    // A visual brush shows its drawing once unless told to repeat it. The view of 2 by 1 is
    // stretched over 4 by 1 units from x = 1, so the dot becomes 2 pixels wide, at 1 and 2. The
    // rest of the path stays white.
    page->appendChild(IDOMPathNode::create(
        factory, path("M 0,4 L 12,4 12,6 0,6 Z"),
        IDOMVisualBrush::create(factory, dot->cloneTree(factory), Rect{0, 0, 2, 1}, Rect{1, 4, 4, 1})));
    EXPECT_EQ(draw(page), "r.r.r.b..b..\n"
                          "............\n"
                          "r.r.r.b..b..\n"
                          "............\n"
                          ".rr.........\n"
                          "............\n");
    EXPECT_EQ(m_messages, "");
}

// The marks of a plot or a map take a few dozen colours in turn.
TEST_F(DOMAdapterTest, coloursThatComeAgainTakeLittleMemory) {
    constexpr int marks = 10000;
    const shared_ptr<IDOMColorSpace> grey = IDOMColorSpaceDeviceGray::create(factory);
    const auto bytesWith = [&](int colours) {
        const auto page = IDOMFixedPage::create(factory, 100, 100);
        for (int i = 0; i < marks; ++i) {
            // The level depends only on the remainder, so with 50 colours each one comes back
            // after 50 marks, and no two neighbours are alike. Storage that shared a colour only
            // with the mark just before would grow with the number of marks.
            const float level = float(i % colours) / 100;
            page->appendChild(IDOMPathNode::create(
                factory, IDOMPathGeometry::createFromRect(factory, {double(i % 100), double(i / 100), 1, 1}),
                IDOMSolidColorBrush::createFromValues(factory, grey, 1, &level)));
        }
        // The peak is static and would otherwise still hold the one of an earlier drawing. The
        // test then compares 50 colours with a single one for the same marks, so it depends on no
        // absolute size.
        mostListBytes = 0;
        draw(page);
        return mostListBytes;
    };
    EXPECT_LT(bytesWith(50), 2 * bytesWith(1));
}

TEST_F(DOMAdapterTest, manyPatternsWithImagesShareMemory) {
    constexpr int count = 60;
    const auto bytesWith = [&](int side, bool alike, const Matrix& turn) {
        const int rowBytes = side * 3, bytes = side * rowBytes;
        // The limit is one and a half images: with a side of 300 an image has 270,000 bytes and
        // the limit is 405,000. One pattern's image fits under it and a second one doesn't, so
        // lists have to be given up or moved out while the 60 patterns are drawn.
        m_page.patternListLimit = bytes * 3 / 2;
        const Rect cell{0, 0, double(side), double(side)};
        auto page = IDOMFixedPage::create(factory, count, 1);
        for (int x = 0; x < count; ++x) {
            CEDLVector<uint8_t> samples(static_cast<uint32_t>(bytes));
            // The first row and the first column stay black in each image, and all else gets the
            // number of the pattern, so that no two images are equal. With `alike` all samples
            // stay 0 and the images have the same content, although they are separate objects.
            for (int i = 0; !alike && i < bytes; ++i)
                if (i % rowBytes >= 3 && i >= rowBytes) // The page shows the black edges.
                    samples[uint32_t(i)] = uint8_t(x);
            const auto image = makeImage(IDOMColorSpaceDeviceRGB::create(factory), uint16_t(side), uint16_t(side), 8,
                                         eECNone, samples);
            // The second image is compared with the first one, which may lie in the file.
            const auto content = IDOMGroup::create(factory);
            for (int i = 0; i < 2; ++i)
                content->appendChild(IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, cell),
                                                          IDOMImageBrush::create(factory, image, cell, cell)));
            // Pattern x is moved to x and shows a single pixel, the corner of its cell. That one
            // is black whether or not the cell is transposed by `turn`, so the page must be a row
            // of '#' in all cases.
            page->appendChild(IDOMPathNode::create(
                factory, IDOMPathGeometry::createFromRect(factory, {double(x), 0, 1, 1}),
                IDOMTilingPatternBrush::create(factory, content, cell, IDOMTilingPatternBrush::eColored, nullptr,
                                               float(side), float(side), IDOMTilingPatternBrush::eConstantSpacing,
                                               concat(turn, Matrix(1, 0, 0, 1, x, 0)))));
        }
        mostListBytes = 0;
        EXPECT_EQ(draw(page), std::string(count, '#').append("\n"));
        return mostListBytes;
    };
    constexpr int64_t block = 256 << 10; // Several of the smaller images fit into one.
    for (const int side : {300, 100}) {
        const int64_t bytes = bytesWith(side, false, Matrix()), bytesOfImage = side * side * 3;
        // The lower bound makes sure that some images do stay in memory, and the upper one that
        // far fewer than 60 do. The block is added because small images share one: with a side of
        // 100 an image takes 30,000 bytes, and eight fit into 256 KB.
        EXPECT_GT(bytes, 4 * bytesOfImage);
        EXPECT_LT(bytes, 10 * bytesOfImage + block);
    }
    // One image is kept once for all patterns, though each has some records of its own.
    for (const Matrix& turn : {Matrix(), Matrix(0, 1, 1, 0, 0, 0)})
        EXPECT_LT(bytesWith(300, true, turn), 3 * 300 * 300 * 3);
}

// A map may have tens of thousands of hatched symbols. They share a pattern unless its steps have to be exact.
TEST_F(DOMAdapterTest, smallPatternsTakeLittleMemory) {
    constexpr int side = 50, count = side * side;
    m_page.patternListLimit = 100000; // The marks of most patterns are beyond it.
    const Rect cell{0, 0, 2, 2};
    const auto content = IDOMGroup::create(factory);
    // Column 0 is black and column 1 is red, as `x` is also the red component. One cell is
    // therefore "#r", and the first pixels of the page show whether cells repeat at their proper
    // places.
    for (const double x : {0, 1})
        content->appendChild(
            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, {x, 0, 1, 2}), rgb(x, 0, 0)));
    // The figures are bytes for each symbol. For 2500 symbols that allows 17.5 MB where the steps
    // must be exact and 2.25 MB where a pattern can be shared.
    for (const auto& [type, bytes] : {std::pair{IDOMTilingPatternBrush::eNoDistortion, uint64_t{7000}},
                                      std::pair{IDOMTilingPatternBrush::eConstantSpacing, uint64_t{900}}}) {
        const auto page = IDOMFixedPage::create(factory, 2 * side, 2 * side);
        for (int i = 0; i < count; ++i) {
            const double x = 2 * (i % side), y = 2 * (i / side);
            page->appendChild(IDOMPathNode::create(
                factory, IDOMPathGeometry::createFromRect(factory, {x, y, 2, 2}),
                IDOMTilingPatternBrush::create(factory, content, cell, IDOMTilingPatternBrush::eColored, nullptr, 2, 2,
                                               type, Matrix(1, 0, 0, 1, x, y))));
        }
        const uint64_t before = platform::heap_in_use();
        // The peak starts from the heap as it is with the page already built, so only the drawing
        // is counted. It can't fall below `before`, and the unsigned difference later on can't
        // wrap around.
        mostHeapBytes = before;
        const std::string pixels = draw(page);
        EXPECT_EQ(pixels.substr(0, 6), "#r#r#r");
        // The exchange takes the peak and switches the measuring off in one go, so that later
        // drawings are not measured against an old value.
        EXPECT_LT(*std::exchange(mostHeapBytes, std::nullopt) - before, bytes * count);
    }
}

// Of a photo on a map symbol, each cell would keep all samples, and convert their colours each time it is painted.
TEST_F(DOMAdapterTest, cellsKeepOneSampleForEachPixel) {
    constexpr int side = 300, bytes = side * side * 3;
    CEDLVector<uint8_t> samples(static_cast<uint32_t>(bytes));
    // The left half of each row gets 255 in its first component and is red, and the right half
    // gets it in the third and is blue.
    for (int i = 0; i < side * side; ++i)
        samples[uint32_t(3 * i + (i % side < side / 2 ? 0 : 2))] = 255;
    const auto image = makeImage(IDOMColorSpaceDeviceRGB::create(factory), side, side, 8, eECNone, samples);
    const Rect half{0, 0, 16, 32}, whole{0, 0, 32, 32};
    const auto content = IDOMGroup::create(factory);
    // The first image squeezes 300 samples into 16 pixels, 8 red and 8 blue. The second matrix
    // takes x to 32 - x, so its blue half comes at 16 to 24 and its red half at the end. Together
    // they give 8 red, 16 blue and 8 red.
    for (const Matrix& place : {Matrix(), Matrix(-1, 0, 0, 1, 32, 0)}) // The second one is a mirror image.
        content->appendChild(
            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, half, true, place),
                                 IDOMImageBrush::create(factory, image, Rect{0, 0, side, side}, half, place)));
    const std::string row = "rrrrrrrrbbbbbbbbbbbbbbbbrrrrrrrr";
    for (const bool isTurned : {false, true}) {
        // The turned pattern swaps x and y, so the same row has to be read downwards on a page
        // that is 1 wide and 32 high.
        auto page = IDOMFixedPage::create(factory, isTurned ? 1 : 32, isTurned ? 32 : 1);
        page->appendChild(IDOMPathNode::create(
            factory, IDOMPathGeometry::createFromRect(factory, whole),
            IDOMTilingPatternBrush::create(factory, content, whole, IDOMTilingPatternBrush::eColored, nullptr, 32, 32,
                                           IDOMTilingPatternBrush::eConstantSpacing,
                                           isTurned ? Matrix(0, 1, 1, 0, 0, 0) : Matrix())));
        std::string expected;
        for (const char pixel : row)
            expected.append(1, pixel).append(isTurned ? "\n" : "");
        mostListBytes = 0;
        EXPECT_EQ(draw(page), isTurned ? expected : expected + "\n");
        // The photo has 270,000 bytes. At one sample for each pixel the two images of 16 by 32
        // need about 3 KB together, so a quarter of the photo leaves ample room and still shows if
        // all samples were kept.
        EXPECT_LT(mostListBytes, bytes / 4);
    }
}

// An image as large as the pattern's steps doesn't fill the gaps between smaller cells.
TEST_F(DOMAdapterTest, cellsCutTheirImages) {
    const auto image = makeImage(IDOMColorSpaceDeviceRGB::create(factory), 2, 2, 8, eECNone,
                                 {255, 0, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0});
    const Rect whole{0, 0, 2, 2};
    const auto content = IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, whole),
                                              IDOMImageBrush::create(factory, image, whole, whole));
    // The steps remain 2 by 2 for all four cells, while the cells themselves are smaller or start
    // lower. Where a cell covers only half of its step, the other half must be white, although the
    // image would reach over it.
    const std::pair<Rect, const char*> cells[] = {{whole, "rbrb\n#r#r\nrbrb\n"},
                                                  {{0, 0, 1, 2}, "r.r.\n#.#.\nr.r.\n"},
                                                  {{0, 0, 2, 1}, "rbrb\n....\nrbrb\n"},
                                                  {{0, 1, 2, 1}, "....\n#r#r\n....\n"}};
    for (const auto& [cell, pixels] : cells) {
        const auto page = IDOMFixedPage::create(factory, 4, 3);
        page->appendChild(IDOMPathNode::create(
            factory, path("M 0,0 L 4,0 4,3 0,3 Z"),
            IDOMTilingPatternBrush::create(factory, content, cell, IDOMTilingPatternBrush::eColored, nullptr, 2, 2,
                                           IDOMTilingPatternBrush::eConstantSpacing, Matrix())));
        EXPECT_EQ(draw(page), pixels);
    }
    EXPECT_EQ(m_messages, "");
}

// Each clip shows other parts of the inner pattern's cell.
TEST_F(DOMAdapterTest, patternsWithinPatternsAreWholeInEveryClip) {
    const auto tiles = [&](const shared_ptr<IDOMNode>& content, const Rect& cell) {
        return IDOMTilingPatternBrush::create(factory, content, cell, IDOMTilingPatternBrush::eColored, nullptr,
                                              float(cell.width), float(cell.height),
                                              IDOMTilingPatternBrush::eConstantSpacing, Matrix());
    };
    // The inner cell starts at 10,10, and red fills all of it. Tiles without gaps make the whole
    // plane red, so any pixel that is missing within a clip is one the pattern has lost.
    const auto inner =
        tiles(IDOMPathNode::create(factory, path("M 10,10 L 30,10 30,30 10,30 Z"), rgb(1, 0, 0)), Rect{10, 10, 20, 20});
    const auto clips = IDOMGroup::create(factory, Matrix());
    // The first clip crosses the borders of inner cells at x = 10 and y = 10, and the second at x
    // = 10 only. If the inner cell were drawn just as far as the first clip shows it and then used
    // again, the second clip would have holes.
    for (const char* clip : {"M 6,6 L 14,6 14,14 6,14 Z", "M 6,16 L 14,16 14,24 6,24 Z"}) {
        const auto group = IDOMGroup::create(factory, Matrix(), path(clip));
        group->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 40,0 40,40 0,40 Z"), inner));
        clips->appendChild(group);
    }
    const auto page = IDOMFixedPage::create(factory, 40, 40);
    page->appendChild(
        IDOMPathNode::create(factory, path("M 0,0 L 40,0 40,40 0,40 Z"), tiles(clips, Rect{0, 0, 40, 40})));
    // Each clip is 8 by 8, and nothing outside of them may be red, so the count is exactly 128.
    EXPECT_EQ(std::ranges::count(draw(page), 'r'), 2 * 8 * 8);
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, paintsShadings) {
    auto page = IDOMFixedPage::create(factory, 8, 2);
    IDOMLinearGradientBrush::Data line;
    // Red fades to blue over 8 pixels. In the middle of pixel 3 red is still 1 - 3.5 / 8 = 0.56
    // and above half, and in pixel 4 it is 0.44. The change therefore shows exactly between them.
    line.startPoint = {0, 0};
    line.endPoint = {8, 0};
    const float colors[2][3] = {{1, 0, 0}, {0, 0, 1}};
    for (int i = 0; i < 2; ++i)
        line.stops.push_back(IDOMGradientStop::create(
            factory, IDOMColor::createFromArray(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, colors[i]), i));
    const auto brush = createFromRecord<IDOMLinearGradientBrush>(factory, classid::CDOMLinearGradientBrush, line);
    page->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 8,0 8,2 0,2 Z"), brush));
    EXPECT_EQ(draw(page), "rrrrbbbb\nrrrrbbbb\n");

    // Marks with one look share a shading, even if each has a brush of its own. A mesh may take megabytes.
    page = IDOMFixedPage::create(factory, 8, 2);
    // The brushes are copies with the same content at different addresses. They must be compared
    // by what they look like, since comparing pointers would make two shadings of them.
    for (const char* half : {"M 0,0 L 8,0 8,1 0,1 Z", "M 0,1 L 8,1 8,2 0,2 Z"})
        page->appendChild(IDOMPathNode::create(factory, path(half), cloneObject(*brush, factory)));
    const uint32_t before = m_context->lists->last_pattern_id;
    EXPECT_EQ(draw(page), "rrrrbbbb\nrrrrbbbb\n");
    // Patterns are numbered as they are made, so one step of the number means that both halves
    // used the same one.
    EXPECT_EQ(m_context->lists->last_pattern_id, before + 1);

    // Gradients that only lie elsewhere share the colours, and a shorter one has its own.
    const auto moved = [&](double x, double scale) {
        // The transform moves or shortens the gradient without touching its stops. The colours can
        // be shared between the moved ones, because only the length decides how many steps they
        // take.
        const shared_ptr<IDOMLinearGradientBrush> copy = cloneObject(*brush, factory);
        copy->setTransform(Matrix{scale, 0, 0, 1, x, 0});
        return copy;
    };
    size_t ofOne = 0;
    // The first round measures the colours of a single gradient. In the second, six gradients lie
    // side by side up to x = 48, and one of half the length fills the last 4 pixels.
    for (const int count : {1, 6}) {
        page = IDOMFixedPage::create(factory, 52, 1);
        for (int i = 0; i < count; ++i)
            page->appendChild(IDOMPathNode::create(
                factory, IDOMPathGeometry::createFromRect(factory, {8.0 * i, 0, 8, 1}), moved(8 * i, 1)));
        if (count > 1)
            page->appendChild(IDOMPathNode::create(factory, path("M 48,0 L 52,0 52,1 48,1 Z"), moved(48, 0.5)));
        mostRampBytes = 0;
        const std::string pixels = draw(page);
        if (count == 1)
            ofOne = mostRampBytes;
        else
            EXPECT_EQ(pixels, "rrrrbbbbrrrrbbbbrrrrbbbbrrrrbbbbrrrrbbbbrrrrbbbbrrbb\n");
    }
    EXPECT_GT(ofOne, 0U);
    // Seven gradients may take at most twice what one takes: one set of colours for the six of
    // equal length and another for the short one.
    EXPECT_LE(mostRampBytes, 2 * ofOne);

    // Only what the page shows of a huge pattern cell is drawn: all of it would fill the disk.
    constexpr double huge = 60000;
    // The cell is 60,000 units wide and centred on the origin, while the colours change only
    // between 0 and 8 in it. Left of that it is red and right of it blue.
    const Rect cell{-huge / 2, -huge / 2, huge, huge};
    const auto content = IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, cell), brush);
    const struct {
        // At 59,998 the tile before it has its origin at -2, so pixel 0 shows the gradient from 2
        // on, and only two pixels are still red. At 30,003 a tile begins at x = 3 with its red
        // end, and the pixels before it belong to the blue end of its neighbour.
        double x;
        const char* pixels;
    } places[] = {{huge - 2, "rrbbbbbb\n........\n"}, {huge / 2 + 3, "bbbrrrrr\n........\n"}};
    for (const auto& place : places) {
        const auto pattern = IDOMTilingPatternBrush::create(
            factory, content, cell, IDOMTilingPatternBrush::eColored, nullptr, huge, huge,
            IDOMTilingPatternBrush::eConstantSpacing, Matrix(1, 0, 0, 1, place.x, huge / 2 + 1));
        page = IDOMFixedPage::create(factory, 8, 2);
        page->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 8,0 8,1 0,1 Z"), pattern));
        EXPECT_EQ(draw(page), place.pixels) << place.x;
    }
    EXPECT_EQ(m_messages, "");
}

// Without profiles, the mark's black generation makes inks of its colours. The background of a shading is one of them,
// and what a pattern's cell shows isn't.
TEST_F(DOMAdapterTest, marksKeepTheirBlackGenerationToThemselves) {
    const shared_ptr<IDOMColorSpace> space = IDOMColorSpaceDeviceRGB::create(factory);
    IDOMExponentialFunction::Data constant;
    constant.domain = {0, 1};
    constant.numOutputs = 1;
    constant.c0 = constant.c1 = {0};
    // This function gives 0 for any input, so a mark that has it as its black generation prints no
    // black ink at all.
    const shared_ptr<IEDLObject> noBlack = IDOMExponentialFunction::create(factory, constant);
    constant.numOutputs = 3;
    constant.c0 = constant.c1 = {1, 1, 1};
    const float gray[] = {0.5F, 0.5F, 0.5F};
    IDOMShadingPatternType2Brush::Data axis;
    axis.shadingType = 2;
    axis.colorSpace = space;
    // The axis runs from 20 to 30 and isn't extended, so the page, which is 2 wide, shows nothing
    // but the gray background. The function's white would come into view only there.
    axis.background = IDOMColor::createFromArray(factory, space, 1, gray);
    axis.startPoint = {20, 0};
    axis.endPoint = {30, 0};
    axis.function = IDOMExponentialFunction::create(factory, constant);
    const shared_ptr<IDOMBrush> shading =
        createFromRecord<IDOMShadingPatternBrush>(factory, classid::CDOMShadingPatternType2Brush, axis);
    const auto cell = IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,1 0,1 Z"), rgb(0.5F, 0.5F, 0.5F));
    const shared_ptr<IDOMBrush> tiles =
        IDOMTilingPatternBrush::create(factory, cell, Rect{0, 0, 1, 1}, IDOMTilingPatternBrush::eColored, nullptr, 1, 1,
                                       IDOMTilingPatternBrush::eConstantSpacing, Matrix());
    // The mark with its own black generation comes first in one round and last in the other. Both
    // marks share a brush, so this finds a function that is still in force afterwards as well as a
    // shading kept from a mark with other functions.
    for (const bool comesFirst : {false, true}) {
        const auto blackOf = [&](const shared_ptr<IDOMBrush>& brush) {
            const auto page = IDOMFixedPage::create(factory, 2, 1);
            page->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,1 0,1 Z"), brush));
            page->appendChild(IDOMPathNode::create(factory, path("M 1,0 L 2,0 2,1 1,1 Z"), brush));
            (comesFirst ? page->firstChild() : page->lastChild())->setProperty("BG", PValue(noBlack));
            // With 32 bits a pixel has four bytes, black first. Bytes 0 and 4 are thus the black
            // of the two pixels. A gray of one half gives 128 with the usual function and 0 with
            // `noBlack`.
            const std::vector<uint8_t> inks = render(page, 32);
            return std::pair<int, int>(inks[0], inks[4]);
        };
        EXPECT_EQ(blackOf(shading), comesFirst ? std::pair(0, 128) : std::pair(128, 0));
        EXPECT_EQ(blackOf(tiles), std::pair(128, 128));
    }
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, paintsText) {
    auto page = IDOMFixedPage::create(factory, 30, 24);
    const shared_ptr<IDOMFont> font = loadSans();
    page->appendChild(IDOMGlyphs::create(factory, u"Hi", 12, Point{1, 10}, rgb(1, 0, 0), font));
    // Letters as a clip, and their outlines.
    const auto letters = [&](double x, double y) {
        auto run = IDOMGlyphs::create(factory, u"L", 12, Point{x, y}, nullptr, font);
        run->setCharPathMode(true);
        return run;
    };
    IDOMCharPathGroup::Data group;
    group.kind = IDOMCharPathGroup::eClipping;
    // The content would fill the whole page with blue. Only what lies within the "L" may be seen.
    group.clippedContent = IDOMPathNode::create(factory, path("M 0,0 L 30,0 30,24 0,24 Z"), rgb(0, 0, 1));
    auto clipping = createFromRecord<IDOMCharPathGroup>(factory, classid::CDOMCharPathGroup, group);
    clipping->appendChild(letters(1, 22));
    page->appendChild(clipping);
    IDOMCharPathGroup::Data stroked;
    // The path of this node has no lines, as the letters provide the outline. It is there for its
    // pen: the black brush and the usual thickness of 1.
    stroked.strokePath = IDOMPathNode::createStroked(factory, path("M 0,0"), rgb(0, 0, 0));
    auto outline = createFromRecord<IDOMCharPathGroup>(factory, classid::CDOMCharPathGroup, stroked);
    outline->appendChild(letters(15, 22));
    page->appendChild(outline);
    // The font's hints give the dot one pixel.
    EXPECT_EQ(draw(page), "..............................\n"
                          "..r.....r..r..................\n"
                          "..r.....r.....................\n"
                          "..r.....r.....................\n"
                          "..r.....r..r..................\n"
                          "..rrrrrrr..r..................\n"
                          "..r.....r..r..................\n"
                          "..r.....r..r..................\n"
                          "..r.....r..r..................\n"
                          "..r.....r..r..................\n"
                          "..............................\n"
                          "..............................\n"
                          "...............###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........###............\n"
                          ".bbb...........#######........\n"
                          ".bbbbbbb.......#######........\n"
                          "...............#######........\n"
                          "..............................\n");
    EXPECT_EQ(m_messages, "");
}

// Other readers refuse a letter when an operator lacks its operands, even if that comes behind the whole outline.
TEST_F(DOMAdapterTest, damagedLettersAreStrokedAsTheyAreFilled) {
    constexpr uint32_t tag = DIZ::Font::tagOf("CFF ");
    const auto table = readTableBlob(dynamicCast<IDOMFontOpenType>(loadSans())->getFontOpenTypeTableAccessor(0), tag);
    // The two letters differ only in `end`, the bytes behind the outline. Everything before them
    // is the same, so the pictures may only differ if the damage has an effect.
    const auto drawSquare = [&](const CEDLString& end) {
        CCFFFont program;
        program.initFromData({reinterpret_cast<const char*>(table->getStorage()), size_t(table->getPackedSize())});
        // The font program of a sound font serves as a frame: its glyphs are thrown away and two
        // new ones take their place. `.notdef` must be added first, because it has to be glyph 0,
        // and that makes "A" glyph 1.
        program.clearGlyphs();
        program.addGlyph("\x0e", ".notdef");
        const CEDLString zero = "\x8b", side = "\x1c\x01\xf4", back = "\x1c\xfe\x0c";
        program.addGlyph(zero + "\x16" + side + "\x06" + side + "\x07" + back + "\x06" + end, "A");
        const CEDLString written = program.write();
        CFontParts parts;
        parts.tables[tag] = {reinterpret_cast<const uint8_t*>(written.data()), written.size()};
        // The metrics must match the order of the glyphs in the program, with one entry for each
        // of the two. The character map then leads 'A' to glyph 1.
        parts.glyphs.resize(2, {500, 0, 0, 0, 500, 500});
        parts.characters['A'] = 1;
        const CEDLString file = completeOpenTypeFont(parts);
        const shared_ptr<IDOMFont> font = IDOMFontOpenType::create(
            factory, IInputStream::createFromMemory(factory, file.data(), int64_t(file.size()), true, false));

        IDOMCharPathGroup::Data stroked;
        stroked.strokePath = IDOMPathNode::createStroked(factory, path("M 0,0"), rgb(0, 0, 0));
        const auto outline = createFromRecord<IDOMCharPathGroup>(factory, classid::CDOMCharPathGroup, stroked);
        const auto letter = IDOMGlyphs::create(factory, u"A", 8, Point{1, 5}, nullptr, font);
        letter->setCharPathMode(true);
        outline->appendChild(letter);
        const auto page = IDOMFixedPage::create(factory, 6, 6);
        page->appendChild(outline);
        return draw(page);
    };
    const std::string square = drawSquare("\x0e");
    // Without this check two empty pictures would also be equal, and the test would pass if no
    // letter were drawn at all.
    EXPECT_NE(square.find('#'), square.npos);
    EXPECT_EQ(drawSquare("\x15\x0e"), square);
}

TEST_F(DOMAdapterTest, textThatCannotBeDrawnIsLeftOutAndTold) {
    for (const bool hasFont : {false, true}) {
        const auto page = IDOMFixedPage::create(factory, 4, 2);
        IDOMGlyphs::Data text;
        if (hasFont)
            text.font = loadSans();
        // The indices have entries for four glyphs, but the string has one character. Without a
        // font this fault isn't reached, and so the reports of the two rounds differ.
        text.indices = ";;;";
        text.unicodeString = u"A";
        text.fontRenderingEmSize = 2;
        text.fill = rgb(0, 0, 0);
        page->appendChild(createFromRecord<IDOMGlyphs>(factory, classid::CDOMGlyphs, text));
        // The black bar comes after the text that fails. It has to appear as usual, since an error
        // in one run may cost only that run.
        page->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,2 0,2 Z"), rgb(0, 0, 0)));
        CLossReport report;
        const CLossScope scope(&report);
        EXPECT_EQ(draw(page), "#...\n#...\n");
        EXPECT_EQ(
            report.describe(),
            std::vector<std::string>{CEDLString("Something could not be drawn as it should be (") +
                                     (hasFont ? "text with faulty glyph indices)" : "text without a usable font)")});
    }
}

TEST_F(DOMAdapterTest, gradientWithoutLengthShowsItsLastColor) {
    const float red[] = {1, 0, 0}, green[] = {0, 1, 0};
    const auto rgbSpace = IDOMColorSpaceDeviceRGB::create(factory);
    using Gradient = IDOMLinearGradientBrush;
    for (const auto spread : {Gradient::ePad, Gradient::eReflect, Gradient::eRepeat}) {
        Gradient::Data data;
        // Both ends are the same point, so no position can be worked out along the line, and a
        // division by its length would fail. All three ways to go on beyond the ends have to give
        // the last stop, green.
        data.startPoint = data.endPoint = {1, 1};
        data.spreadMethod = spread;
        data.stops = {IDOMGradientStop::create(factory, IDOMColor::createFromArray(factory, rgbSpace, 1, red), 0),
                      IDOMGradientStop::create(factory, IDOMColor::createFromArray(factory, rgbSpace, 1, green), 1)};
        const auto page = IDOMFixedPage::create(factory, 4, 1);
        page->appendChild(
            IDOMPathNode::create(factory, path("M 0,0 L 3,0 3,1 0,1 Z"),
                                 createFromRecord<Gradient>(factory, classid::CDOMLinearGradientBrush, data)));
        EXPECT_EQ(draw(page), "ggg.\n") << int(spread);
    }
}

// The stroke fails when a clip is set and the group that holds it with the fill is open.
TEST_F(DOMAdapterTest, faultyShapeDoesNotStopThePage) {
    const float yellow[] = {0, 0, 1};
    const auto unknownInks =
        IDOMSolidColorBrush::createFromValues(factory, IDOMColorSpaceDeviceCMY::create(factory), 1, yellow);
    // With an opacity of 1 fill and stroke are painted directly, and with 0.99 they need a group
    // around them. The second round thus fails with one more thing open, and 0.99 is still close
    // enough to 1 for red to look like red.
    for (const float opacity : {1.0f, 0.99f}) {
        const auto page = IDOMFixedPage::create(factory, 4, 2);
        const auto shape = IDOMPathNode::create(factory, path("M 0,0 L 2,0 2,2 0,2 Z"), rgb(1, 0, 0));
        shape->setStroke(unknownInks);
        shape->setStrokeThickness(1);
        // The shape is moved by 1 and clipped to its first unit, so the fill shows at x = 1 only.
        // The next mark lies at x = 3, outside of that clip, and would be missing or misplaced if
        // clip or matrix survived the error.
        shape->setRenderTransform({1, 0, 0, 1, 1, 0});
        shape->setClip(path("M 0,0 L 1,0 1,2 0,2 Z"));
        shape->setOpacity(opacity);
        page->appendChild(shape);
        page->appendChild(IDOMPathNode::create(factory, path("M 3,0 L 4,0 4,2 3,2 Z"), rgb(0, 0, 0)));
        CLossReport report;
        const CLossScope scope(&report);
        EXPECT_EQ(draw(page), ".r.#\n.r.#\n") << opacity;
        EXPECT_EQ(report.describe(),
                  std::vector<std::string>{"Something could not be drawn as it should be (a faulty shape)"});
        EXPECT_EQ(m_messages, "");
    }
}

// The mask's transfer function fails when the group that makes the mask is open. What comes later is in none.
TEST_F(DOMAdapterTest, aGroupThatCannotBeSetUpCostsOnlyItself) {
    // The square is 1 wide and 2 high and can be moved to the right by its matrix. It serves as
    // content of the mask and of the group alike.
    const auto square = [&](float x) {
        return IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,2 0,2 Z"), rgb(0, 0, 0), Matrix{1, 0, 0, 1, x, 0});
    };
    // The function claims to be an ordinary exponential one but throws when it is evaluated. It
    // gives no hash, so it can't be recognised as equal to a function that was sampled before.
    struct CFailing : IDOMFunction {
        const CClassID& getClassID() const override { return classid::CDOMExponentialFunction; }
        bool hash(uint64_t&) override { return false; }
        eFunctionType getFunctionType() const override { return eFunctionExponential; }
        uint32_t getNumInputs() const override { return 1; }
        uint32_t getNumOutputs() const override { return 1; }
        void getDomain(uint32_t, float&, float&) const override {}
        bool getRange(uint32_t, float&, float&) const override { return false; }
        void evaluate(const float*, float*) override { throwError(errGeneral); }
    };
    const auto content =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr, true, false);
    content->appendChild(square(0));
    const auto mask = IDOMSoftMaskBrush::create(factory, content, IDOMSoftMaskBrush::eAlpha, Matrix(), nullptr,
                                                new CRCObjectSingle<CFailing>);
    // The group would show a half-black square at x = 1. As its mask can't be made, nothing of it
    // may appear: without the mask it would show what was meant to be hidden.
    const auto group = IDOMTransparencyGroup::create(factory, Matrix{1, 0, 0, 1, 1, 0}, path("M 0,0 L 1,0 1,2 0,2 Z"),
                                                     0.5f, mask, eBlendNormal, nullptr, true, false);
    group->appendChild(square(0));
    const auto page = IDOMFixedPage::create(factory, 4, 2);
    page->appendChild(group);
    // Within a mask, transfer functions would not hold.
    const auto inverted = IDOMPathNode::create(factory, path("M 3,0 L 4,0 4,2 3,2 Z"), rgb(1, 1, 1));
    IDOMExponentialFunction::Data inversion;
    inversion.domain = {0, 1};
    inversion.numOutputs = 1;
    inversion.c0 = {1};
    inversion.c1 = {0};
    const shared_ptr<IEDLObject> function = IDOMExponentialFunction::create(factory, inversion);
    inverted->setProperty("TR0", PValue(function));
    page->appendChild(inverted);
    CLossReport report;
    const CLossScope scope(&report);
    EXPECT_EQ(draw(page), "...#\n...#\n");
    EXPECT_EQ(report.describe(),
              std::vector<std::string>{"Something could not be drawn as it should be (a faulty group)"});
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, tellsOfCapsThatLettersCannotHave) {
    const shared_ptr<IDOMPathNode> pen = IDOMPathNode::createStroked(factory, path("M 0,0"), rgb(0, 0, 0));
    // Only the start cap is set, so it differs from the end cap, and it is of a kind that letters
    // can't have either. Both faults are to be reported, in this order, even though the group
    // holds no letter.
    pen->setStrokeStartLineCap(eCapTriangle);
    IDOMCharPathGroup::Data data;
    data.strokePath = pen;
    const auto group = createFromRecord<IDOMCharPathGroup>(factory, classid::CDOMCharPathGroup, data);
    group->appendChild(IDOMGroup::create(factory));
    auto page = IDOMFixedPage::create(factory, 4, 4);
    page->appendChild(group);
    CLossReport report;
    const CLossScope scope(&report);
    render(page);
    EXPECT_EQ(report.describe(), (std::vector<std::string>{"Can't handle start and end line caps being different!",
                                                           "Unsupported line cap!"}));
}

TEST_F(DOMAdapterTest, strokedLettersFadeWithTheirBrush) {
    const shared_ptr<IDOMFont> font = loadSans();
    const auto stop = [&](float alpha, float offset) {
        const float black = 0;
        return IDOMGradientStop::create(
            factory, IDOMColor::createFromArray(factory, IDOMColorSpaceDeviceGray::create(factory), alpha, &black),
            offset);
    };
    IDOMLinearGradientBrush::Data fading;
    // The brush goes from opaque at the top to clear at y = 16. In row 5 black still has an
    // opacity of about 0.66 and looks dark, and in row 10 about 0.34, which `draw` shows as white.
    fading.startPoint = {0, 0};
    fading.endPoint = {0, 16};
    fading.stops = {stop(1, 0), stop(0, 1)};
    IDOMCharPathGroup::Data data;
    data.strokePath = IDOMPathNode::createStroked(
        factory, path("M 0,0"),
        createFromRecord<IDOMLinearGradientBrush>(factory, classid::CDOMLinearGradientBrush, fading));
    const auto group = createFromRecord<IDOMCharPathGroup>(factory, classid::CDOMCharPathGroup, data);
    const auto letter = IDOMGlyphs::create(factory, u"I", 20, Point{0, 15}, nullptr, font);
    letter->setCharPathMode(true);
    group->appendChild(letter);
    auto page = IDOMFixedPage::create(factory, 6, 16);
    page->appendChild(group);
    const std::string drawn = draw(page);
    // A row has 6 pixels and a line break, thus 7 characters. The first check looks at rows 0 to
    // 5, where some of the letter must be seen, and the second at everything from row 10 on, where
    // nothing may be dark.
    EXPECT_NE(drawn.substr(0, 7 * 6).find('#'), std::string::npos) << drawn;
    EXPECT_EQ(drawn.substr(7 * 10).find('#'), std::string::npos) << drawn;
}

TEST_F(DOMAdapterTest, forgetsFontsThatAreNoLongerShown) {
    const shared_ptr<IDOMFont> common = loadSans();
    const auto drawWith = [&](const std::vector<shared_ptr<IDOMFont>>& fonts) {
        auto page = IDOMFixedPage::create(factory, 4, 4);
        for (const shared_ptr<IDOMFont>& font : fonts)
            page->appendChild(IDOMGlyphs::create(factory, u"i", 4, Point{0, 4}, rgb(0, 0, 0), font));
        render(page);
    };
    // Each page shows the common font and a new one that no later page uses. Fewer than 20 may be
    // left after 50 pages, and the one that is on each page must be among them.
    for (int i = 0; i < 50; ++i)
        drawWith({common, loadSans()});
    EXPECT_LT(m_page.fonts.size(), 20U);
    EXPECT_TRUE(m_page.fonts.contains({common.get(), 0}));

    // The next band of a page needs all the fonts of the one before.
    std::vector<shared_ptr<IDOMFont>> many(40);
    std::ranges::generate(many, [&] { return loadSans(); });
    drawWith(many);
    drawWith({common});
    for (const shared_ptr<IDOMFont>& font : many)
        EXPECT_TRUE(m_page.fonts.contains({font.get(), 0}));
    drawWith({common});
    EXPECT_LT(m_page.fonts.size(), 20U);
}

// Some writers give each word a font dictionary of its own.
TEST_F(DOMAdapterTest, writtenFontsOverOneProgramShareWhatIsReadOfIt) {
    const auto program = IDOMFontSourceFromStream::create(
        factory, IInputStream::createFromFile(factory, CEDLString("/usr/share/fonts/type1/urw-base35/C059-Roman.t1")));
    // Each call makes a new font object with a name of its own over the same program. The char
    // strings are asked for here, so that they are read before the memory is measured.
    const auto open = [&](const std::string& name) {
        IDOMFontOpenType::Data data;
        data.name = name;
        data.embedded = true;
        data.fontSource = program;
        auto face = std::make_unique<domadapter::COutputFace>(m_context, m_page,
                                                              IDOMFontOpenType::createFromData(factory, data), 0);
        EXPECT_TRUE(face->getCharStrings());
        return face;
    };
    std::vector<std::unique_ptr<domadapter::COutputFace>> faces;
    faces.push_back(open("First"));
    // The first face has been opened and the shared program read by now, so the figure below
    // counts only what each further font adds. The faces stay in the vector, as releasing them
    // would hide what they take.
    const uint64_t before = platform::heap_in_use();
    constexpr int count = 20;
    for (int i = 0; i < count; ++i) {
        faces.push_back(open("Font" + std::to_string(i)));
        // The same address means that the char strings are shared and not merely equal.
        EXPECT_EQ(faces.back()->getCharStrings(), faces[0]->getCharStrings());
    }
    EXPECT_LT((platform::heap_in_use() - before) / count, 10'000U);
}

TEST_F(DOMAdapterTest, drawnFontsOverOneProgramShareItsFace) {
    const auto program = IDOMFontSourceFromStream::create(
        factory, IInputStream::createFromFile(factory, CEDLString("/usr/share/fonts/type1/urw-base35/C059-Roman.t1")));
    domadapter::CSharedFaces faces;
    // The fonts differ in their names and are separate objects, but have one source.
    // `CSharedFaces` must go by the source to hand out the same face for both.
    const auto open = [&](const char* name) {
        IDOMFontOpenType::Data data;
        data.name = name;
        data.fontSource = program;
        return faces.openForHints(IDOMFontOpenType::createFromData(factory, data), 0);
    };
    const auto first = open("First");
    ASSERT_TRUE(first);
    EXPECT_EQ(open("Second"), first);
}

TEST_F(DOMAdapterTest, compositesTransparentMarks) {
    auto page = IDOMFixedPage::create(factory, 8, 40);
    // Each case has a band of 4 rows across the page, which starts at `y`. The expected colours
    // are listed in the order of the bands, so a new case needs the next multiple of 4 and a
    // taller page.
    const auto rows = [&](int y, const shared_ptr<IDOMBrush>& brush, float opacity = 1,
                          eBlendMode mode = eBlendNormal) {
        return IDOMPathNode::create(factory, path(("M 0," + std::to_string(y) + " l 8,0 0,4 -8,0 Z").c_str()), brush,
                                    Matrix(), nullptr, opacity, mode);
    };
    const auto group = [&](float opacity, const shared_ptr<IDOMBrush>& mask, bool knockout) {
        return IDOMTransparencyGroup::create(factory, Matrix(), nullptr, opacity, mask, eBlendNormal, nullptr, true,
                                             knockout);
    };
    page->appendChild(rows(0, rgb(1, 0, 0), 0.5f));
    page->appendChild(rows(4, rgb(1, 1, 0)));
    page->appendChild(rows(4, rgb(0, 0.8f, 1), 1, eBlendMultiply));
    // A group is transparent as a whole: its marks hide each other.
    const auto whole = group(0.5f, nullptr, false);
    whole->appendChild(rows(8, rgb(0, 0, 0)));
    whole->appendChild(rows(8, rgb(0, 0, 1)));
    page->appendChild(whole);
    // In a knockout group a mark replaces those before it instead of lying on them. Blue at 0.2
    // meets the white paper and gives 204, 204, 255; over the black it would be almost black.
    const auto knockout = group(1, nullptr, true);
    knockout->appendChild(rows(12, rgb(0, 0, 0)));
    knockout->appendChild(rows(12, rgb(0, 0, 1), 0.2f));
    page->appendChild(knockout);
    // Masks by luminosity and by alpha; the first one covers half of what it masks.
    const auto light = group(1, nullptr, false), alpha = group(1, nullptr, false);
    light->setColorSpace(IDOMColorSpaceDeviceGray::create(factory));
    const float gray = 0.6f;
    light->appendChild(
        rows(16, IDOMSolidColorBrush::createFromValues(factory, IDOMColorSpaceDeviceGray::create(factory), 1, &gray)));
    alpha->appendChild(rows(24, rgb(0, 0, 0), 0.4f));
    const auto lit = group(1, IDOMSoftMaskBrush::create(factory, light, IDOMSoftMaskBrush::eLuminosity), false);
    lit->appendChild(rows(16, rgb(0, 0, 0)));
    lit->appendChild(rows(20, rgb(0, 0, 0)));
    page->appendChild(lit);
    const auto veiled = group(1, IDOMSoftMaskBrush::create(factory, alpha, IDOMSoftMaskBrush::eAlpha), false);
    veiled->appendChild(rows(24, rgb(0, 0, 0)));
    page->appendChild(veiled);
    // On bare paper there is no backdrop to blend with.
    page->appendChild(rows(28, rgb(0, 1, 0), 1, eBlendDifference));
    // A canvas without an opacity lets its content blend with what lies beneath it.
    IDOMCanvas::Data plain;
    const auto canvas = createFromRecord<IDOMCanvas>(factory, classid::CDOMCanvas, plain);
    canvas->appendChild(rows(32, rgb(0, 0.8f, 1), 1, eBlendMultiply));
    page->appendChild(rows(32, rgb(1, 1, 0)));
    page->appendChild(canvas);
    // An uncoloured pattern is as transparent as its colour.
    const float blue[] = {0, 0, 1};
    page->appendChild(
        rows(36, IDOMTilingPatternBrush::create(
                     factory, IDOMPathNode::create(factory, path("M 0,0 L 4,0 4,4 0,4 Z"), rgb(0, 0, 0)),
                     Rect{0, 0, 4, 4}, IDOMTilingPatternBrush::eUncolored,
                     IDOMColor::createFromArray(factory, IDOMColorSpaceDeviceRGB::create(factory), 0.4F, blue), 4, 4,
                     IDOMTilingPatternBrush::eConstantSpacing, Matrix())));

    // The bytes are compared and not the letters of `draw`, which couldn't tell 204 from white.
    const std::vector<uint8_t> picture = render(page);
    const uint8_t expected[][3] = {{255, 127, 127}, {0, 204, 0},     {127, 127, 255}, {204, 204, 255}, {102, 102, 102},
                                   {255, 255, 255}, {153, 153, 153}, {0, 255, 0},     {0, 204, 0},     {153, 153, 255}};
    for (size_t i = 0; i < std::size(expected); ++i)
        for (size_t c = 0; c < 3; ++c)
            EXPECT_NEAR(picture[(i * 4 + 1) * 8 * 3 + c], expected[i][c], 1) << "band " << i << ", channel " << c;
    EXPECT_EQ(m_messages, "");
}

// Each brush shows another part of the same drawing, and only the second part is translucent.
TEST_F(DOMAdapterTest, brushesThatShareADrawingAreLookedAtEach) {
    const auto visual = IDOMGroup::create(factory);
    visual->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 4,0 4,4 0,4 Z"), rgb(0, 0, 0)));
    const auto veil =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 0.4F, nullptr, eBlendNormal, nullptr, true, false);
    veil->appendChild(IDOMPathNode::create(factory, path("M 4,0 L 8,0 8,4 4,4 Z"), rgb(0, 0, 0)));
    visual->appendChild(veil);
    const auto page = IDOMFixedPage::create(factory, 8, 4);
    // Both brushes hold the same drawing and differ in the part they show. The left part is opaque
    // and comes first. If its answer were kept for the drawing as a whole, the right part would be
    // painted as opaque black instead of a light gray.
    for (const double x : {0, 4})
        page->appendChild(
            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, {x, 0, 4, 4}),
                                 IDOMVisualBrush::create(factory, visual, Rect{x, 0, 4, 4}, Rect{x, 0, 4, 4})));
    EXPECT_EQ(draw(page), "####....\n####....\n####....\n####....\n");
}

// The edges of such letters are painted twice.
// Thousands of marks may share a gradient of thousands of stops, and written masks stay in memory with the page.
TEST_F(DOMAdapterTest, marksThatShareATranslucentGradientShareWhatStandsForIt) {
    const auto makeGradient = [&](float alpha) {
        IDOMLinearGradientBrush::Data data;
        data.endPoint = {10, 0};
        for (const float stop : {0.0F, 1.0F})
            data.stops.push_back(IDOMGradientStop::create(
                factory, IDOMColor::createOneComponent(factory, IDOMColorSpaceDeviceGray::create(factory), alpha, stop),
                stop));
        return createFromRecord<IDOMBrush>(factory, classid::CDOMLinearGradientBrush, data);
    };
    // `makeOpaque` and `softMaskOf` both keep their results here. One object is passed to all
    // calls, as the marks of a page would do.
    domadapter::CSplitGradient last;
    const auto opaqueOf = [&](const shared_ptr<IDOMBrush>& brush) {
        return domadapter::makeOpaque(factory, brush, last);
    };
    const auto alphaOf = [&](const shared_ptr<IDOMBrush>& brush, const shared_ptr<IDOMColorSpace>& gray = nullptr) {
        const auto mask = domadapter::softMaskOf(factory, brush, {0, 0, 1, 1}, gray, false, last);
        // The mask is a group with a single path, and the fill of that path is the gradient that
        // stands for the opacity. That fill is compared here and not the mask, whose area may
        // differ from mark to mark.
        return static_cast<IDOMPathNode&>(*mask->getTransparencyGroup()->firstChild()).getFill();
    };
    const shared_ptr<IDOMBrush> first = makeGradient(0.25F), second = makeGradient(0.5F);
    const shared_ptr<IDOMBrush> opaque = opaqueOf(first), alpha = alphaOf(first);
    // Asking again for the same brush has to give the same objects. Another gray space or another
    // gradient must not be given what was kept, as the values would be wrong there.
    EXPECT_EQ(opaqueOf(first), opaque);
    EXPECT_EQ(alphaOf(first), alpha);
    EXPECT_NE(alphaOf(first, IDOMColorSpacesGray::create(factory)), alpha);
    EXPECT_NE(opaqueOf(second), opaque);
    const auto stops = dynamicCast<IDOMGradientBrush>(alphaOf(second))->getStops();
    // The opacity of a stop becomes the gray level of the mask at that place: 0.5 for both stops
    // of the second gradient.
    EXPECT_EQ(stops[0]->getColor()->getComponentValue(0), 0.5F);
}

TEST_F(DOMAdapterTest, simulatedBoldDoesNotShowThroughItself) {
    const auto veil =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 0.4F, nullptr, eBlendNormal, nullptr, true, false);
    veil->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 60,0 60,50 0,50 Z"), rgb(0, 0, 0)));
    const Rect area{0, 0, 60, 50};
    const auto run = IDOMGlyphs::create(factory, u"H", 60, Point{5, 45},
                                        IDOMVisualBrush::create(factory, veil, area, area), loadSans());
    // Bold is made by thickening the letter, which can mean painting it more than once. Black at
    // 0.4 on white gives 153. Where two layers met it would be 255 * 0.6 * 0.6, about 92, so the
    // darkest byte of the page tells whether any did.
    run->setStyleSimulations(IDOMGlyphs::eStyleBold);
    const auto page = IDOMFixedPage::create(factory, 60, 50);
    page->appendChild(run);
    const std::vector<uint8_t> pixels = render(page);
    EXPECT_NEAR(*std::ranges::min_element(pixels), 153, 1);
}

// Its pen draws all but the square at the start, which is filled.
TEST_F(DOMAdapterTest, longLinesDoNotShowThroughThemselves) {
    std::string there = "M 2,2";
    // The line goes back and forth 2000 times over the same place, 4000 segments in all. The
    // result must look like one layer at 0.4, which is 153, however the line is split up for
    // drawing.
    for (int i = 0; i < 2000; ++i)
        there += " L 6,2 L 2,2";
    const auto line = IDOMPathNode::createStroked(factory, path(there.c_str()), rgb(0, 0, 0));
    line->setStrokeThickness(2);
    line->setStrokeLineJoin(eJoinBevel);
    line->setStrokeStartLineCap(eCapSquare);
    line->setOpacity(0.4F);
    const auto page = IDOMFixedPage::create(factory, 8, 4);
    page->appendChild(line);
    const std::vector<uint8_t> pixels = render(page);
    // Row 1 is checked, half of a line that is 2 thick around y = 2. The square cap at the start
    // reaches to x = 1, and the bevelled turns end at x = 6, so the pixels 1 to 5 have ink and the
    // others are white.
    for (int x = 0; x < 8; ++x)
        EXPECT_NEAR(pixels[size_t(8 + x) * 3], x >= 1 && x < 6 ? 153 : 255, 1) << x;
}

// A form with many instances is looked at only a few times, and still is something that a clear mark can erase.
TEST_F(DOMAdapterTest, clearMarksEraseFormsOfKnockoutGroups) {
    const auto form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 4, 1});
    form->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 4,0 4,1 0,1 Z"), rgb(0, 0, 0)));
    const auto page = IDOMFixedPage::create(factory, 8, 1);
    // Twenty instances lie on top of each other at x = 4 to 8, so the form is well known before
    // the group uses it once more. What has been found out about it by then must still count as
    // something painted.
    for (int i = 0; i < 20; ++i)
        page->appendChild(IDOMFormInstance::create(factory, form, Matrix{1, 0, 0, 1, 4, 0}));
    const auto group =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr, true, true);
    // The form paints 0 to 4 within the knockout group. The mark after it has an opacity of 0 but
    // still replaces what lies under it, and so the pixels 0 and 1 become white again.
    group->appendChild(IDOMFormInstance::create(factory, form));
    group->appendChild(
        IDOMPathNode::create(factory, path("M 0,0 L 2,0 2,1 0,1 Z"), rgb(0, 0, 0), Matrix(), nullptr, 0));
    page->appendChild(group);
    EXPECT_EQ(draw(page), "..######\n");
}

TEST_F(DOMAdapterTest, masksImagesThatHaveAnAlphaOfTheirOwn) {
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    const shared_ptr<IDOMImage> veil = makeImage(gray, 1, 1, 8, eECAlpha, {0, 128}),
                                soft = makeImage(gray, 1, 1, 8, eECNone, {128}),
                                stencil = makeImage(gray, 1, 1, 1, eECNone, {0x80});
    const auto page = IDOMFixedPage::create(factory, 4, 8);
    // The upper image has both an alpha and a mask of about one half. They multiply to a quarter,
    // which leaves 191 of the white. The lower one has a stencil that lets everything through, so
    // its own alpha alone leaves 127.
    for (const int y : {0, 4}) {
        const Rect place{0, static_cast<double>(y), 4, 4};
        page->appendChild(IDOMPathNode::create(
            factory, IDOMPathGeometry::createFromRect(factory, place),
            IDOMMaskedBrush::create(factory, y == 0 ? soft : stencil,
                                    IDOMImageBrush::create(factory, veil, emptyRect, place), emptyRect, place)));
    }
    const std::vector<uint8_t> picture = render(page);
    EXPECT_NEAR(picture[1 * 4 * 3], 191, 1);
    EXPECT_NEAR(picture[5 * 4 * 3], 127, 1);
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, softMasksThatHideNothingAreNotComposited) {
    m_page.job_flags = rip::dom_render;
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    const shared_ptr<IDOMImage> black = makeImage(gray, 2, 2, 8, eECNone, {0, 0, 0, 0});
    struct {
        CEDLVector<uint8_t> mask;
        float opacity;
        bool composited;
        int lastPixel;
    } const cases[] = {
        {{255, 255, 255, 255}, 1, false, 0},
        {{255, 255, 255, 0}, 1, true, 255},
        {{255, 255, 255, 255}, 0.5, true, 127},
    };
    for (const auto& c : cases) {
        const auto page = IDOMFixedPage::create(factory, 2, 2);
        const Rect all{0, 0, 2, 2};
        const auto brush =
            IDOMMaskedBrush::create(factory, makeImage(gray, 2, 2, 8, eECNone, c.mask),
                                    IDOMImageBrush::create(factory, black, emptyRect, all), emptyRect, all);
        brush->setOpacity(c.opacity);
        page->appendChild(IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, all), brush));
        // The number of the last soft mask goes up when one is made and lives on in the page
        // context from case to case. So the value before the page is what it is compared with, and
        // not 0.
        const int32_t before = m_page.lastSoftMask;
        const std::vector<uint8_t> picture = render(page);
        EXPECT_EQ(m_page.lastSoftMask != before, c.composited);
        EXPECT_NEAR(picture[0], c.opacity == 1 ? 0 : 127, 1);
        EXPECT_NEAR(picture.back(), c.lastPixel, 1);
    }
}

// A caller may change what a raster operation has painted. The mark still says that it has the pixels of a printer.
TEST_F(DOMAdapterTest, printerPixelsMayBeReplacedByAnyImage) {
    const shared_ptr<IDOMColorSpace> space = IDOMColorSpaceDeviceRGB::create(factory),
                                     palette =
                                         IDOMColorSpaceIndexed::createFromTable(factory, space, {255, 0, 0, 0, 0, 255});
    const auto page = IDOMFixedPage::create(factory, 8, 3);
    const auto paint = [&](const shared_ptr<IDOMImage>& image, int y, float opacity) {
        // Images of 16 by 2 samples are drawn on 8 by 1 pixels, more samples than the output has.
        // The property claims that they match the printer's pixels, and this must not lead to a
        // wrong picture.
        const Rect place{0, double(y), 8, 1};
        const auto mark =
            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, place),
                                 IDOMImageBrush::create(factory, image, emptyRect, place, Matrix(), opacity));
        mark->setProperty("HasPrinterPixels", PValue(true));
        page->appendChild(mark);
    };
    paint(makeImage(palette, 16, 2, 1, eECNone, {0, 255, 0, 255}), 0, 1);
    // The first half is clear, and the second green.
    CEDLVector<uint8_t> samples(2 * 16 * 4);
    // Four bytes make a pixel, so `i / 4 % 16` is its column. Columns 0 to 7 get 0 as green and
    // alpha and are clear. The others get 255 in both, which is opaque green.
    for (size_t i = 0; i < samples.size(); i += 4)
        samples[i + 1] = samples[i + 3] = i / 4 % 16 < 8 ? 0 : 255;
    paint(makeImage(space, 16, 2, 8, eECAlpha, samples), 1, 1);
    // The image is black, and its opacity of 0.25 leaves 191 of the white paper. If the opacity
    // were overlooked because of the property, the row would be '#'.
    paint(makeImage(space, 16, 2, 8, eECNone, CEDLVector<uint8_t>(2 * 16 * 3)), 2, 0.25f);
    EXPECT_EQ(draw(page), "rrrrbbbb\n"
                          "....gggg\n"
                          "........\n");
}

// Each cell has the soft mask at its own place.
TEST_F(DOMAdapterTest, repeatsMasksWithTheirPattern) {
    auto page = IDOMFixedPage::create(factory, 8, 4);
    // The mask opens only the first pixel of each cell of 2 by 2, though the red square fills the
    // cell. If the mask stayed where the first cell lies, only one red pixel would be left on the
    // page.
    const auto veil =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr, true, false);
    veil->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,1 0,1 Z"), rgb(0, 0, 0)));
    const auto cell = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1,
                                                    IDOMSoftMaskBrush::create(factory, veil, IDOMSoftMaskBrush::eAlpha),
                                                    eBlendNormal, nullptr, true, false);
    cell->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 2,0 2,2 0,2 Z"), rgb(1, 0, 0)));
    page->appendChild(IDOMPathNode::create(
        factory, path("M 0,0 L 8,0 8,4 0,4 Z"),
        IDOMTilingPatternBrush::create(factory, cell, Rect{0, 0, 2, 2}, IDOMTilingPatternBrush::eColored, nullptr, 2, 2,
                                       IDOMTilingPatternBrush::eConstantSpacing, Matrix())));
    EXPECT_EQ(draw(page), "r.r.r.r.\n"
                          "........\n"
                          "r.r.r.r.\n"
                          "........\n");
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, bitmapGlyphsAreKnownByWhatTheyLookLike) {
    // The three arguments are varied one by one: the index of the glyph in its font, its dots, and
    // where its left edge lies.
    const auto fontOf = [&](uint16_t index, uint8_t dots, double left) {
        return makeBitmapFont(index, 8, {dots}, Rect{left, 0, 8, 1});
    };
    domadapter::CMaskGlyphs glyphs(factory);
    const std::optional<uint32_t> first = glyphs.findNumber(*fontOf(5, 0xC4, 0), 5);
    ASSERT_TRUE(first);
    EXPECT_EQ(glyphs.getOutline(*first).get_corners().size(), 8u); // two rectangles
    // Another font with another index gives the same number, as the glyph looks the same. One more
    // dot or a shifted edge makes it a different glyph, and an index that the font doesn't have
    // gives no number.
    EXPECT_EQ(glyphs.findNumber(*fontOf(9, 0xC4, 0), 9), first);
    EXPECT_NE(glyphs.findNumber(*fontOf(5, 0xC6, 0), 5), first);
    EXPECT_NE(glyphs.findNumber(*fontOf(5, 0xC4, 1), 5), first);
    EXPECT_FALSE(glyphs.findNumber(*fontOf(5, 0xC4, 0), 6));
}

// The same text may come in other runs, which are rounded otherwise.
TEST_F(DOMAdapterTest, lettersHalfwayBetweenPixelsAllGoTheSameWay) {
    const auto font = makeBitmapFont(1, 8, {0xA5}, Rect{0, 0, 8, 1});
    // The origin lies halfway between pixels, give or take 0.0001. Simple rounding would send
    // 1.4999 to 1 and 1.5001 to 2, so letters of one word could jump. All three must start at x =
    // 2 and stand in row 1.
    for (const double error : {-1e-4, 0.0, 1e-4}) {
        const auto page = IDOMFixedPage::create(factory, 12, 4);
        const auto run = IDOMGlyphs::create(factory, u"A", 1, {}, rgb(0, 0, 0), font, 0, IDOMGlyphs::eStyleNone,
                                            Matrix{1, 0, 0, 1, 1.5 + error, 2.5 + error});
        // The font has only numbered glyphs, so the run names its glyph directly and not by the
        // character "A".
        run->setIndices("1");
        page->appendChild(run);
        EXPECT_EQ(draw(page), "............\n"
                              "..#.#..#.#..\n"
                              "............\n"
                              "............\n")
            << error;
    }
}

// Printer drivers fill areas with such glyphs.
TEST_F(DOMAdapterTest, bitmapGlyphsThatMeetLeaveNoGaps) {
    const auto repeat = [&](double step, const CEDLVector<uint8_t>& rows) {
        const auto font = makeBitmapFont(1, 40, rows, Rect{0, 0, step, step});
        // The page ends at the last whole pixel that the nine glyphs cover together: three steps
        // of 12.4 are 37.2, so it is 37 wide and high.
        const double size = std::floor(3 * step);
        const auto page = IDOMFixedPage::create(factory, size, size);
        for (int i = 0; i < 9; ++i) {
            const auto run = IDOMGlyphs::create(factory, u"A", 1, {}, rgb(0, 0, 0), font, 0, IDOMGlyphs::eStyleNone,
                                                Matrix{1, 0, 0, 1, i % 3 * step, (i / 3 + 1) * step});
            run->setIndices("1");
            page->appendChild(run);
        }
        return draw(page);
    };
    CEDLVector<uint8_t> solid(5 * 40);
    std::fill(solid.begin(), solid.end(), 0xFF);
    for (const double step : {12.4, 66.4})
        EXPECT_EQ(std::ranges::count(repeat(step, solid), '#'), std::pow(std::floor(3 * step), 2)) << step;
    EXPECT_EQ(m_messages, "");
}

// A glyph in the text's colour has the weight of one with an outline, and looks the same at every place. One with
// colours of its own is a drawing: it lies exactly in its place and takes every pixel that it touches.
TEST_F(DOMAdapterTest, drawnGlyphsInTheTextsColorAreLetters) {
    for (const bool colored : {false, true}) {
        IDOMGlyph::Data data;
        data.glyphIndex = 1;
        data.bounds = Rect{0, 0, 4, 1};
        data.colored = colored;
        const shared_ptr<IDOMGlyph> glyph = IDOMGlyph::create(factory, data);
        glyph->appendChild(IDOMPathNode::create(factory, path("M 1.4,0 L 3.4,0 3.4,1 1.4,1 Z"), rgb(0, 0, 0)));
        IDOMType3Font::Data record;
        const auto font = createInstance<IDOMType3Font>(factory, classid::CDOMType3Font, &record);
        font->addGlyph(glyph);
        const auto page = IDOMFixedPage::create(factory, 12, 1);
        // The bar lies at 1.4 to 3.4 in the glyph, thus at 1.7 to 3.7 and at 7.2 to 9.2 on the
        // page. As a drawing it takes the three pixels that it touches each time. As a letter it
        // is placed as if its origin were at 0 and 6, and is two pixels wide both times.
        for (const double x : {0.3, 5.8}) {
            const auto run = IDOMGlyphs::create(factory, u"A", 1, {}, rgb(1, 0, 0), font, 0, IDOMGlyphs::eStyleNone,
                                                Matrix{1, 0, 0, 1, x, 1});
            run->setIndices("1");
            page->appendChild(run);
        }
        // An uncoloured glyph takes the red of the text although its path is black, and a coloured
        // one keeps its black.
        EXPECT_EQ(draw(page), colored ? ".###...###..\n" : ".rr....rr...\n");
    }
    EXPECT_EQ(m_messages, "");
}

TEST_F(DOMAdapterTest, loadsCMapsAndSkipsMissingOnes) {
    m_messages.clear();
    // `leftOver` isn't defined, so naming it raises an error. This happens only if the operator
    // has left something on the stack, and the message then gives it away. A map that can't be
    // found must cause no message either.
    run("[/UniJIS-UCS2-H /NoSuchMap] VexaEnsureUnicodeCIDMapsLoaded count 0 ne { leftOver } if\n");
    EXPECT_EQ(m_messages, "");
}

// Neither the machine's stack nor the interpreter's sets a limit.
TEST_F(DOMAdapterTest, nestsAsDeepAsItLikes) {
    auto page = IDOMFixedPage::create(factory, 2, 1);
    shared_ptr<IDOMNode> parent = page;
    // Each group holds just the next one, and the only mark is in the innermost. Reaching it takes
    // 100,000 levels of saved state, and when the test ends, the page has to be freed through as
    // many levels.
    for (int i = 0; i < 100000; ++i) {
        auto group = IDOMGroup::create(factory);
        parent->appendChild(group);
        parent = group;
    }
    parent->appendChild(IDOMPathNode::create(factory, path("M 0,0 L 1,0 1,1 0,1 Z"), rgb(0, 0, 0)));
    EXPECT_EQ(draw(page), "#.\n");
}

} // namespace
} // namespace DIZ
