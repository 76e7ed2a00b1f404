/*
 * Turns the markup of a page's part into a page node. The root context holds the page as soon as
 * its start tag has been accepted, so an error further on still leaves a page to return. The
 * page's own context appends the children as they are finished. readFixedPage then decides whether
 * an error came from damage, in which case the page is kept in part and a loss is reported, or
 * from the content, in which case the error goes on to the caller.
 */
#include "drunvexa/xpsin/fixedpage.h"

#include "drunvexa/xpsin/attributes.h"
#include "drunvexa/xpsin/dictionaries.h"
#include "drunvexa/xpsin/links.h"
#include "drunvexa/xpsin/xpsprovider.h"

#include "common/xpspackage/pageboxes.h"
#include "controller/attempt.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompage.h"

#include <array>
#include <cmath>

namespace DIZ {

namespace {

constexpr CLossKind lossPageInPart{"page is damaged and was drawn in part", "pages are damaged and were drawn in part"};

// The root of a page's part.
class CFixedDocumentProcContext : public CXPSProcContext {
public:
    explicit CFixedDocumentProcContext(bool headerOnly) : CXPSProcContext(anyChildren), headerOnly(headerOnly) {}

    const bool headerOnly;
    // While this is null there is nothing to save, and readFixedPage passes errors on or throws
    // errPart.
    shared_ptr<IDOMFixedPage> page; // from its start on

private:
    static inline const DizChildRules anyChildren{};
};

// Our own output keeps what lies outside the crop box from showing with a canvas around everything. The page model
// has the box itself for that.
void unwrapCropCanvas(IDOMFixedPage& page) {
    const auto canvas = dynamicCast<IDOMCanvas>(page.getFirstChild());
    // A canvas with a sibling, a transform, an opacity or a mask does more than clip, so it stays.
    if (!canvas || canvas->nextSibling() || !(canvas->getRenderTransform() == Matrix()) || canvas->getOpacity() != 1 ||
        canvas->getOpacityMask())
        return;
    const Rect crop = page.getCropBox();
    Rect clip;
    // A clip at 10.0005 still matches a crop box at 10, one at 10.002 does not.
    const auto near = [](double a, double b) { return std::abs(a - b) <= 0.001; };
    if (!canvas->getClip() || !canvas->getClip()->getRect(clip) || !near(clip.x, crop.x) || !near(clip.y, crop.y) ||
        !near(clip.width, crop.width) || !near(clip.height, crop.height))
        return;
    page.extractChild(canvas);
    while (const shared_ptr<IDOMNode> child = canvas->extractChild(nullptr))
        page.appendChild(child);
}

class CFixedPageProcContext : public CXPSProcContext {
public:
    CFixedPageProcContext(const DizChildRules& rules, IDOMFixedPage& page) : CXPSProcContext(rules), m_page(page) {}

    void accept(const shared_ptr<IEDLObject>& child) override { m_page.appendChild(dynamicCast<IDOMNode>(child)); }
    shared_ptr<IEDLObject> finish(CXPSProcessor&) override {
        // Whether the canvas is the sole child is known only at the end of the page. Without a
        // crop box nothing would replace the clip.
        if (!m_page.getCropBox().isEmpty())
            unwrapCropCanvas(m_page);
        // The root context has had the page since the start tag, so there is nothing to hand to
        // the parent.
        return nullptr;
    }

private:
    IDOMFixedPage& m_page;
};

// The crop box comes as an attribute of our own namespace. Gives the other attributes.
DizXMLAttributes takeCropBox(DizXMLAttributes attributes, Rect& cropBox) {
    const auto found = std::ranges::find_if(attributes, [](const DizXMLAttribute& attribute) {
        return attribute.preserved && attribute.localName->text == "CropBox" &&
               attribute.namespaceUri->text == xpsnamespace::extensions;
    });
    if (found != attributes.end()) {
        attr_rect(found->value, cropBox);
        attributes.erase(found);
    }
    return attributes;
}

XPSContext startFixedPage(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.sequence = {names.FixedPage_Resources},
                                     .group = {names.Path, names.Glyphs, names.Canvas}};
    // The parent must be the part's root, which rules out a nested page, and it must not have a
    // page yet, which rules out a second one.
    auto* document = processor.getParent<CFixedDocumentProcContext>();
    if (!document || document->page)
        throwError(errPart, processor.getPartName());

    IDOMFixedPage::Data data;
    attributes.required(names.Height, attr_double_min_one, data.height);
    attributes.required(names.Width, attr_double_min_one, data.width);
    // Both boxes default to the whole page. A page of 816 by 1056 starts with {0, 0, 816, 1056},
    // which the optional attributes may replace.
    data.contentBox = data.bleedBox = {0, 0, data.width, data.height};
    attributes.optional(names.ContentBox, attr_rect, data.contentBox);
    attributes.optional(names.BleedBox, attr_rect, data.bleedBox);
    attributes.required(names.lang, attr_language, data.language, xmlNamespace());
    const char* name = attributes.text(names.Name);
    attributes.finish();
    if (!isValidContentBox(data.contentBox, data.width, data.height))
        attributes.refuse(names.ContentBox);
    if (!isValidBleedBox(data.bleedBox, data.width, data.height))
        attributes.refuse(names.BleedBox);

    // The crop box must be in the data before the page is made from them, and out of the list that
    // convert_ext_attributes gets.
    const DizXMLAttributes others = takeCropBox(attributes.getAll(), data.cropBox);
    document->page = processor.make<IDOMFixedPage>(classid::CDOMFixedPage, &data);
    convert_ext_attributes(processor, *document->page, others);
    if (name)
        document->page->setUserData(processor.job.links.registerName(processor.documentName, name));
    // Stopping must wait until the page and its name are stored, or readFixedPage would find no
    // page.
    if (document->headerOnly)
        processor.stop();
    return std::make_unique<CFixedPageProcContext>(rules, *document->page);
}

// Reads the part once more, and to its end. A wrong bit may leave well-formed markup that makes no sense, which only
// the checksum tells from a page that was written so.
bool hasWrongChecksum(const CXPSInputPart& part, IEDLClassFactory* factory) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // If the stream can't be cloned, the part counts as readable, and the caller's error stands
    // unless a loss was reported.
    const shared_ptr<IInputStream> stream = attempt([&] { return cloneInputStreamOrThrow(part.stream, factory); });
    const bool isReadable = !stream || attempt([&] {
        stream->open();
        std::array<uint8_t, 16384> buffer;
        while (stream->read(buffer.data(), int32_t(buffer.size())) > 0)
            ;
    });
    return !isReadable || !losses.isEmpty();
}

} // namespace

shared_ptr<IDOMFixedPage> readFixedPage(CXPSProcessor& processor, const CXPSInputPart& part, bool headerOnly,
                                        bool mayBeEmpty) {
    CFixedDocumentProcContext root(headerOnly);
    try {
        processor.processPart(part, root);
    } catch (const IEDLError& error) {
        const int32_t code = error.getErrorCode();
        // A fatal error says nothing about the part, and without a page nothing can be kept.
        if (isFatal(error) || !root.page)
            throw;
        // Errors of the XML parser and of inflating prove damage by themselves. After other errors
        // the part is read again, and if its data are sound, the error is one of content and is
        // thrown.
        if (code != errXMLParser && code != errDeflate && !hasWrongChecksum(part, processor.job.factory))
            throw;
        // This comes before the test for children, because what was read may still sit in a canvas
        // whose end tag did not come.
        processor.finishOpenCanvases();
        if (!mayBeEmpty && !root.page->hasChildren())
            throw;
        reportLoss(lossPageInPart, part.name);
    }
    // Well-formed markup without a FixedPage gets here without an exception.
    if (!root.page)
        throwError(errPart, part.name);
    root.page->setContentSkipped(headerOnly);
    root.page->markComplete();
    return root.page;
}

XPSElements fixedPageElements() {
    return {
        CXPSProcessor::element<startFixedPage>(xpsNames().FixedPage),
        CXPSProcessor::element<startResources>(xpsNames().FixedPage_Resources),
    };
}

} // namespace DIZ
