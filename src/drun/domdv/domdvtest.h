// For tests of the DOM device: an engine instance whose pages come as DOM pages, and pages as short texts.
#pragma once

#include "drun/domdv/hostrecord.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/text/textencoding.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domtilingbrush.h"
#include "drun/druninstance.h"
#include "drun/enginetest.h"
#include "drunvexa/idrunvexa.h"
#include "common/pdfobjects/pdfobject.h"

#include <gtest/gtest.h>

namespace DrunVexa {

// A test feeds a program or a PDF to the engine through draw or drawPdf, gets back the page that
// the device left in m_host, and compares the text from describe with what it expects. The
// describe functions leave out values that are at their defaults, so expected texts stay short and
// a property that shows up unexpectedly makes the comparison fail.
class CDOMDeviceTest : public testing::Test {
protected:
    void SetUp() override {
        DIZ::CDrunInstance{m_root}; // the first one starts the engine; images need others, too
        m_context =
            DIZ::startTestEngine(m_messages, [](rip::rip_config& config) { config.output_types = domOutputTypes; });
        // A fatal failure ends SetUp at once, and the test body is then skipped.
        ASSERT_TRUE(m_context);
        m_host.factory = m_root.get();
        m_host.objectStoreId = 1;
        // The engine keeps a bare pointer to m_host. TearDown destroys the engine instance while
        // the members are still alive, so the pointer stays valid for as long as the engine can
        // use it.
        m_context->capture = &m_host;
        run("\n");
        // Registration has to come before the next program, which selects the device by its name.
        ASSERT_EQ(registerDOMDevices(m_context), rip::rip_status::ok);
        // BeginPage is called with the page count on the stack, which the pop removes. With a
        // flatness of 1 on each new page, clip groups get no Flatness property unless a program
        // sets another value.
        run("<< /OutputDevice (domdv) >> setpagedevice\n"
            "<< /BeginPage { pop 1 setflat false setstrokeadjust } >> setpagedevice\n"
            "<< /PreserveImageSamples true /DisablePDFFormCache false /PDFClipBoxName /MediaBox /VexaOCMode true "
            "/FloatingPointPDFBBoxes true /DisablePSXObjects true /Transparency true >> "
            "setuserparams\n");
    }
    void TearDown() override {
        m_host.page.reset();
        rip::rip_instance_destroy(&m_context);
    }

    // Nothing is reported to the caller. Whether a program worked shows in m_messages and in
    // whether a page has arrived in m_host.
    void run(const std::string& text) { rip::rip_feed(m_context, text.data(), text.size()); }

    // Returns null when the program failed.
    shared_ptr<DIZ::IDOMFixedPage> draw(const std::string& program) {
        // Without these resets, a program that fails before showpage could hand back the page or
        // the messages of an earlier one.
        m_messages.clear();
        m_host.page.reset();
        // The newline before showpage keeps a comment at the end of the program from swallowing
        // it.
        run("<< /PageSize [612 792] >> setpagedevice\n" + program + "\nshowpage\n");
        return std::exchange(m_host.page, nullptr);
    }

    // One page with this content. `objects` come after the content, numbered from 5; the page's resources are object 5.
    // A text that begins with "stream" is a stream with the given dictionary entries: "stream /Type ... \n data".
    static std::string makePdf(const std::string& content, const std::vector<std::string>& objects,
                               const std::string& catalogEntries = {}, const std::string& pageEntries = {}) {
        // These become objects 1 to 4, in this order, which the references between them rely on.
        // The caller's first object then becomes number 5.
        std::vector<std::string> all = {
            "<</Type/Catalog/Pages 2 0 R" + catalogEntries + ">>", "<</Type/Pages/Kids[3 0 R]/Count 1>>",
            "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources 5 0 R" + pageEntries + ">>",
            "stream \n" + content};
        all.insert(all.end(), objects.begin(), objects.end());
        // The page refers to object 5 in any case, so an empty dictionary stands there when the
        // caller gives none.
        if (objects.empty())
            all.push_back("<<>>");
        std::string text = "%PDF-1.7\n", table;
        for (size_t i = 0; i < all.size(); ++i) {
            char entry[30];
            // The offset is taken before the object is appended, so it points at the object's
            // number. The header has 9 bytes, which makes the first entry "0000000009 00000 n ".
            // With its space and newline each entry is exactly 20 bytes long, as the format
            // demands.
            snprintf(entry, sizeof entry, "%010zu 00000 n \n", text.size());
            table += entry;
            text += std::to_string(i + 1) + " 0 obj\n";
            if (all[i].starts_with("stream")) {
                // A stream text must contain a newline, as the first one parts the entries from
                // the data. "stream /Type/X\nabc" becomes "<< /Type/X/Length 3>>stream", then
                // "abc" and "endstream" on lines of their own. The newline before endstream isn't
                // counted in the length.
                const size_t split = all[i].find('\n');
                const std::string data = all[i].substr(split + 1);
                text += "<<" + all[i].substr(6, split - 6) + "/Length " + std::to_string(data.size()) + ">>stream\n" +
                        data + "\nendstream";
            } else {
                text += all[i];
            }
            text += "\nendobj\n";
        }
        const size_t start = text.size();
        // The table also has an entry for object 0, the head of the free list. Five objects
        // therefore give a count of 6.
        const std::string count = std::to_string(all.size() + 1);
        return text + "xref\n0 " + count + "\n0000000000 65535 f \n" + table + "trailer<</Size " + count +
               "/Root 1 0 R>>\nstartxref\n" + std::to_string(start) + "\n%%EOF\n";
    }

    shared_ptr<DIZ::IDOMFixedPage> drawPdf(const std::string& content, const std::vector<std::string>& objects = {}) {
        return drawPdfFile(makePdf(content, objects));
    }
    shared_ptr<DIZ::IDOMFixedPage> drawPdfFile(const std::string& pdf) {
        // The file is written as a hexadecimal string, so that binary data, parentheses and
        // backslashes need no escaping: "%" becomes "25". The dup leaves a second reference to the
        // file for closefile, since writestring takes the first.
        std::string program = "(%ram%in.pdf) (w) file dup <";
        static const char digits[] = "0123456789abcdef";
        for (const char c : pdf) {
            program += digits[uint8_t(c) >> 4];
            program += digits[c & 15];
        }
        m_messages.clear();
        m_host.page.reset();
        m_host.failure = nullptr;
        // The host reads the same bytes through a stream of its own, beside the copy that the
        // engine reads from its RAM file.
        m_host.inputStream =
            DIZ::IInputStream::createFromMemory(m_root.get(), pdf.data(), int64_t(pdf.size()), true, false);
        // The host is told that the page is object 3, as makePdf numbers it. A file from elsewhere
        // has to number its page the same way.
        m_host.pageObjectNumber = 3;
        m_host.pageGeneration = 0;
        run(program + "> writestring closefile\n"
                      // a device of its own, as each document has: it knows objects by number
                      "<< /OutputDevice (domdv) /PageSize [612 792] >> setpagedevice\n"
                      "(%ram%in.pdf) <> cvn PDFfile /File exch def gsave mark File 1 PDFpage cleartomark grestore "
                      "showpage\n");
        // A failure that the host has kept is added to the engine's messages, where a test can
        // look for it. A page that arrived in spite of it is still returned. Exceptions that don't
        // derive from std::exception go on to the test.
        if (m_host.failure) {
            try {
                std::rethrow_exception(m_host.failure);
            } catch (const std::exception& error) {
                m_messages += error.what();
            }
        }
        return std::exchange(m_host.page, nullptr);
    }

    // What the page's group holds, in points.
    std::string describe(const DIZ::IDOMFixedPage& page) const {
        std::string text;
        // Only the children are written, so a clip or an opacity of the page's group itself
        // doesn't show. The page must have a first child.
        describeChildren(*page.firstChild(), text);
        return text;
    }

    void describeChildren(const DIZ::IDOMNode& node, std::string& text) const {
        for (const DIZ::IDOMNode* child = node.firstChild(); child; child = child->nextSibling()) {
            if (child != node.firstChild())
                text += ' ';
            describeNode(*child, text);
        }
    }

    static std::string number(double value) {
        char text[40];
        // Rounding to thousandths hides small differences in arithmetic. Adding 0.0 turns a
        // negative zero into a plain one: -0.0004 rounds to -0 and is written as "0", not "-0".
        // Six significant digits remain, so 1234.567 is written as "1234.57".
        snprintf(text, sizeof text, "%.6g", std::round(value * 1000) / 1000 + 0.0);
        return text;
    }
    static std::string point(const DIZ::Point& p) { return number(p.x) + "," + number(p.y); }
    static std::string matrix(const DIZ::Matrix& m) {
        return "[" + number(m.a) + " " + number(m.b) + " " + number(m.c) + " " + number(m.d) + " " + number(m.e) + " " +
               number(m.f) + "]";
    }

    // The bytes of each row.
    std::string pixels(DIZ::IDOMImage& image) const {
        const shared_ptr<DIZ::IImageFrame> frame = image.getImageFrame(m_root.get());
        std::string text = "<";
        std::vector<uint8_t> row(frame->getRowBytes());
        // Each call of readScanLine gives the next row, so the rows have to be read in order. Two
        // rows of two bytes may give "<00ff ff00>".
        for (uint32_t y = 0; y < frame->getHeight(); ++y) {
            frame->readScanLine(row.data(), row.size());
            text += y ? " " : "";
            for (const uint8_t byte : row) {
                char digits[3];
                snprintf(digits, sizeof digits, "%02x", byte);
                text += digits;
            }
        }
        return text + ">";
    }

    std::string describe(const DIZ::IDOMBrush& brush) const {
        if (const auto* tiling = dynamic_cast<const DIZ::IDOMTilingPatternBrush*>(&brush)) {
            std::string text = "tiles " + matrix(tiling->getTransform());
            if (tiling->getPatternColor())
                text += " Gray(" + number(tiling->getPatternColor()->getComponentValue(0)) + ")";
            text += " {";
            describeChildren(*tiling->getVisual(), text);
            return text + "}";
        }
        if (const auto* masked = dynamic_cast<const DIZ::IDOMMaskedBrush*>(&brush))
            return "masked " + pixels(*masked->getImageSource()) + " " + describe(*masked->getSubBrush());
        if (const auto* image = dynamic_cast<const DIZ::IDOMImageBrush*>(&brush))
            return "image " + pixels(*image->getImageSource());
        const auto* solid = dynamic_cast<const DIZ::IDOMSolidColorBrush*>(&brush);
        // A brush of a kind not handled here is still written, with the number of its type, so
        // that it can't go unnoticed.
        if (!solid) {
            const auto* placed = dynamic_cast<const DIZ::IDOMTransformableBrush*>(&brush);
            return "brush" + std::to_string(int(brush.getBrushType())) + (placed ? matrix(placed->getTransform()) : "");
        }
        // The index is the number of the colour space's type, so the names must stay in the order
        // of that enumeration. A solid brush comes out as "CMYK(0 0 0 1)", followed by " alpha
        // 0.5" if it is half opaque.
        static const char* const names[] = {"RGB", "Gray",    "CMYK",    "sRGB", "sGray", "scRGB",
                                            "ICC", "Indexed", "DeviceN", "Lab",  "CMY"};
        const shared_ptr<DIZ::IDOMColorSpace> space = solid->getColor()->getColorSpace();
        std::string text = names[space->getColorSpaceType()];
        for (uint32_t i = 0; i < space->getNumComponents(); ++i)
            text += (i ? " " : "(") + number(solid->getColor()->getComponentValue(i));
        text += ")";
        if (brush.getOpacity() != 1)
            text += " alpha " + number(brush.getOpacity());
        return text;
    }

    static std::string describe(const DIZ::IDOMPathGeometry& geometry) {
        const DIZ::Matrix m = geometry.getTransform();
        std::string text = geometry.getFillRule() == DIZ::eFillNonZero ? "" : "evenodd ";
        DIZ::Point corner, opposite;
        bool horizontal, closed;
        if (geometry.isRectangle(corner, opposite, horizontal, closed) && !DIZ::getPointsList(geometry))
            return text + "R" + point(corner) + " " + point(opposite);
        const DIZ::CDOMPointsList points = DIZ::getSimpleElements(geometry, false);
        char last = 0;
        for (uint32_t i = 0; i < points.size(); ++i) {
            // The low two bits of the kind choose the letter: 0 moves, 1 closes, 2 is a line and 3
            // a curve.
            const char letter = "MZLC"[points.kind(i) & 3];
            if (points.kind(i) == DIZ::eEndPath)
                break;
            if (i > 0)
                text += ' ';
            // A letter is written once for a run of the same kind, but every move gets its own. A
            // triangle reads "M0,0 L10,0 10,10 Z".
            if (letter != last || letter == 'M')
                text += letter;
            last = letter;
            if (letter != 'Z')
                text += point(m.map(points.point(i)));
        }
        return text;
    }

    void describeMask(const shared_ptr<DIZ::IDOMBrush>& brush, std::string& text) const {
        const auto mask = DIZ::dynamicCast<DIZ::IDOMSoftMaskBrush>(brush);
        // A brush that isn't a soft mask adds nothing to the text.
        if (!mask)
            return;
        text += "mask {";
        describeChildren(*mask->getTransparencyGroup(), text);
        text += "} ";
    }

    void describeNode(const DIZ::IDOMNode& node, std::string& text) const {
        using namespace DIZ;
        // Strokes leave out width 1, cap 0, join 0 and miter limit 10, which are the initial
        // values in PostScript. A black rectangle with no stroke reads "fill Gray(0) R0,0 10,20".
        if (const auto* path = dynamic_cast<const IDOMPathNode*>(&node)) {
            describeMask(path->getOpacityMask(), text);
            if (path->getFill())
                text += "fill " + describe(*path->getFill()) + " ";
            if (path->getStroke()) {
                text += "stroke " + describe(*path->getStroke()) + " ";
                if (path->getStrokeThickness() != 1)
                    text += "width " + number(path->getStrokeThickness()) + " ";
                if (path->getStrokeStartLineCap())
                    text += "cap " + std::to_string(path->getStrokeStartLineCap()) + " ";
                if (path->getStrokeLineJoin())
                    text += "join " + std::to_string(path->getStrokeLineJoin()) + " ";
                if (path->getStrokeMiterLimit() != 10)
                    text += "miter " + number(path->getStrokeMiterLimit()) + " ";
                if (path->isDashed()) {
                    text += "dash ";
                    for (double length : path->getStrokeDashArray())
                        text += number(length) + " ";
                    text += "at " + number(path->getStrokeDashOffset()) + " ";
                }
            }
            if (path->getBlendMode() != eBlendNormal)
                text += "blend " + std::to_string(path->getBlendMode()) + " ";
            if (path->getRenderTransform() != Matrix())
                text += matrix(path->getRenderTransform()) + " ";
            text += describe(*path->getGeometry());
        } else if (const auto* letters = dynamic_cast<const IDOMCharPathGroup*>(&node)) {
            const shared_ptr<IDOMPathNode> pen = letters->getStrokePath();
            // Letters without a pen serve as a clip, and what they clip follows in braces of its
            // own. After a text clip in which nothing was drawn, CDomDvInstance::clip has left an
            // empty group, so the text ends in "} {}".
            text += pen ? "stroke " + describe(*pen->getStroke()) + " {" : "clip {";
            describeChildren(node, text);
            text += "}";
            if (letters->getClippedContent()) {
                text += " ";
                describeNode(*letters->getClippedContent(), text);
            }
        } else if (const auto* group = dynamic_cast<const IDOMGroup*>(&node)) {
            // The words for a transparency group come before the clip that any group can have, as
            // in "group alpha 0.5 clip R0,0 10,10 {...}".
            if (const auto* blended = dynamic_cast<const IDOMTransparencyGroup*>(&node)) {
                text += blended->getKnockout() ? "knockout " : "group ";
                describeMask(blended->getOpacityMask(), text);
                if (blended->getOpacity() != 1)
                    text += "alpha " + number(blended->getOpacity()) + " ";
            }
            if (group->getClip())
                text += "clip " + describe(*group->getClip()) + " ";
            text += "{";
            describeChildren(node, text);
            text += "}";
        } else if (const auto* glyphs = dynamic_cast<const IDOMGlyphs*>(&node)) {
            // Outlines are written without a colour, and so is hidden text. Only visible text
            // needs a fill.
            if (glyphs->getCharPathMode())
                text += "outlines ";
            else
                text += glyphs->isInvisible() ? "hidden text " : "text " + describe(*glyphs->getFill()) + " ";
            text += glyphs->isSideways() ? "sideways " : "";
            text += matrix(glyphs->getRenderTransform()) + " '" + dizWideToUtf8String(glyphs->getUnicodeString()) + "'";
        } else if (const auto* instance = dynamic_cast<const IDOMFormInstance*>(&node)) {
            // The form's content is written out again for each instance, so the text doesn't tell
            // whether two instances share one form.
            text += "form " + matrix(concat(instance->getForm()->getMatrix(), instance->getRenderTransform())) + " {";
            describeChildren(*instance->getForm(), text);
            text += "}";
        } else {
            text += "node" + std::to_string(node.getNodeType());
        }
    }

    // Members are destroyed in reverse order, so the root outlives m_host, which is given a raw
    // pointer to it as its factory.
    shared_ptr<IDrunVexa> m_root = IDrunVexa::create();
    CHostRecord m_host;
    rip::rip_context* m_context = nullptr;
    std::string m_messages;
};

} // namespace DrunVexa
