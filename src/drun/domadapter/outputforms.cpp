// Forms in PDF jobs: each is written once and then only placed. Very long runs of nodes become forms, too.
#include "drun/domadapter/outputpainter.h"

#include "common/pdfobjects/pdfobject.h"
#include "controller/values/edlhash.h"
#include "dom/domproperties.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domimagebrush.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/engineterms.h"
#include "rip/graphics/transparency.h"

#include <algorithm>
#include <utility>

namespace DIZ::domadapter {
namespace {

using namespace DrunVexa;

// ----- a form's dictionary

void putStructureKeys(CDictBuilder& entries, const IDOMNode& form) {
    PValue value;
    for (const char* key : {"StructParents", "StructParent"})
        if (form.getProperty(key, value) && value.kind() == PValue::integer) {
            entries.put(key, ps_value::of_int(value.getInt()));
            break;
        }
    if (!form.getProperty(nodekey::objectRef, value))
        return;
    const auto reference = dynamicCast<IPDFFarReference>(value.getCounted());
    if (!reference)
        return;
    const CPDFFarReference identity = reference->getValue();
    const std::pair<const char*, int64_t> words[] = {
        {"ObjectRefDocIdHi", identity.sourceId >> 32},          {"ObjectRefDocIdLo", identity.sourceId},
        {"ObjectRefAllocatorIdHi", identity.allocatorId >> 32}, {"ObjectRefAllocatorIdLo", identity.allocatorId},
        {"ObjectRefNum", identity.reference.objectNumber},      {"ObjectRefGeneration", identity.reference.generation},
    };
    for (const auto& [key, word] : words)
        entries.put(key, ps_value::of_int(static_cast<int32_t>(word)));
}

void describeForm(CDictBuilder& entries, const IDOMForm& form, uint32_t jobFlags) {
    putStructureKeys(entries, form);
    if (const shared_ptr<IPDFObject> extra = getPermittedEntries(form.getSourceObject(), jobFlags)) {
        check(pushSDKObject(entries.ctx, extra.get()));
        entries.put("VEXAPDFProperties", *entries.ctx->op--);
    }
}

// A form XObject that was a transparency group has become a form with nothing but that group in it. It is written as
// one object again, so that its tagged content stays in the stream that the structure tree names.
IDOMTransparencyGroup* findOnlyGroup(const IDOMForm& form) {
    IDOMNode* child = form.firstChild();
    if (!child || child->nextSibling() || child->getNodeType() != eNodeTransparencyGroup)
        return nullptr;
    auto* group = static_cast<IDOMTransparencyGroup*>(child);
    return group->getRenderTransform() == Matrix() ? group : nullptr;
}

// ----- long runs

// PDF/A-1 limits the entries of a dictionary, and so the resources of one stream.
constexpr size_t mostHeavyNodes = 2048;

bool isImage(const shared_ptr<IDOMBrush>& brush) { return dynamic_cast<const IDOMImageBrush*>(brush.get()); }

// Counts the resources that a node may need.
size_t countHeavyNodes(IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodeGroup:
    case eNodeTransparencyGroup:
    case eNodeFormInstance:
        return 1;
    case eNodeGlyphs: {
        auto& run = static_cast<IDOMGlyphs&>(node);
        return isImage(run.getFill()) || run.getOpacityMask();
    }
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(node);
        return isImage(path.getFill()) || isImage(path.getStroke()) || path.getOpacityMask();
    }
    case eNodeCanvas:
        if (auto& canvas = static_cast<IDOMCanvas&>(node); canvas.getOpacity() != 1 || canvas.getOpacityMask())
            return 1;
        break;
    default:
        break;
    }
    size_t count = 0;
    for (IDOMNode* child = node.firstChild(); child; child = child->nextSibling())
        count += countHeavyNodes(*child);
    return count;
}

// A node that is too heavy by itself is split when its own children have their turn.
size_t weightOf(IDOMNode& node) {
    const size_t count = countHeavyNodes(node);
    return count < mostHeavyNodes ? count : 0;
}

bool holdsTaggedContent(IDOMNode& root) {
    bool found = false;
    root.walkTree(
        [&found](const shared_ptr<IDOMNode>& node) {
            found =
                found ||
                (node->getNodeType() == eNodeGroup &&
                 dynamicCast<IMarkedContentStructureDetails>(static_cast<IDOMGroup&>(*node).getMarkedContentDetails()));
            return !found;
        },
        false, false);
    return found;
}

// ----- brushes

bool paintsWithPattern(IDOMNode& node) {
    if (node.getNodeType() == eNodeGlyphs)
        return !isSolidOrAbsent(static_cast<IDOMGlyphs&>(node).getFill());
    if (node.getNodeType() != eNodePath)
        return false;
    auto& path = static_cast<IDOMPathNode&>(node);
    return !isSolidOrAbsent(path.getStroke()) || !(isSolidOrAbsent(path.getFill()) || showsOnce(*path.getFill()));
}

} // namespace

// ----- forms

CPaintTask CPDFPainter::paintFormInstance(IDOMFormInstance& instance) {
    // In a glyph that takes the text's colour a form looks different each time.
    return m_around.keepsColor ? COutputPainter::paintFormInstance(instance) : writeFormInstance(instance);
}

CPaintTask CPDFPainter::writeFormInstance(IDOMFormInstance& instance) {
    const shared_ptr<IDOMForm> form = instance.getForm();
    const bool isShared = form && form->getRefCount() > 2; // Two references are the instance's and this one.
    const float opacity = instance.getOpacity();
    if (!form || (opacity == 0 && m_around.dropsClearMarks()) || m_space.clipIsEmpty())
        co_return;
    const COpenContent open(m_page.openContents, *form);
    if (open.isWithinItself())
        reportMissing("a form that places itself");
    const shared_ptr<IDOMBrush> mask = instance.getOpacityMask();
    const CPlace place = m_space.enter(instance.getRenderTransform(), nullptr);
    const tr_params outside = m_around.transparency;
    const bool composited =
        m_page.pageHasTransparency && (opacity != 1 || instance.getBlendMode() != eBlendNormal || mask);
    if (composited) {
        const Rect bounds = instance.getBounds(false, true);
        co_await m_compositing.setNodeTransparency(opacity, instance.getBlendMode(), mask, bounds, &instance);
        m_compositing.beginGroup({}, bounds);
    }
    m_space.concatTransform(form->getMatrix());
    if (state().ctm_inv_det != 0)
        co_await placeForm(*form, isShared);
    if (composited)
        co_await m_compositing.endGroup();
    restoreTransparency(outside);
    co_await m_space.leave(place);
}

// The user space is the form's own.
CPaintTask CPDFPainter::placeForm(IDOMForm& form, bool isShared) {
    const Rect box = form.getBounds(false, true);
    IDOMTransparencyGroup* group = m_page.pageHasTransparency ? findOnlyGroup(form) : nullptr;
    if (m_space.isOutsideClip(box))
        co_return;
    if (group) {
        co_await m_compositing.setNodeTransparency(group->getOpacity(), group->getBlendMode(), group->getOpacityMask(),
                                                   box, group);
        m_colors.setRenderingIntent({group->getRenderingIntent(), group->getBlackPointCompensation()}, nullptr);
    } else {
        resetTransparency();
        m_colors.setRenderingIntent({}, nullptr);
    }

    // What is invisible by its opacity is written only where it knocks out, and colours only where they count.
    uint64_t key = form.getUniqueID();
    hashValue(std::array<bool, 2>{m_around.knockout, (state().device_flags & dev_no_transfer) != 0}, key);
    auto& captured = m_page.output->capturedForms;
    if (!captured.contains(key)) {
        CDictBuilder entries(m_ctx, 0);
        dist_form* written = nullptr;
        co_await captureForm(form, form.getMatrix(), group, entries, written);
        captured[key] = written;
    }
    co_await m_captures.placeCapture(captured[key], state().ctm, !isShared);
    if (!isShared) // Mailings have such a form for each page.
        captured.erase(key);
}

CPaintTask CPDFPainter::captureForm(IDOMForm& form, Matrix matrix, IDOMTransparencyGroup* group, CDictBuilder& entries,
                                    dist_form*& written) {
    describeForm(entries, form, m_page.job_flags);
    // The markers of plots are forms with nothing but a path that is filled and stroked.
    if (group && m_paths.outlineOfObject(*group))
        group = nullptr;
    if (group) {
        const shared_ptr<IDOMColorSpace> space = group->getIsolated() ? m_colors.getBlendingSpace(*group) : nullptr;
        if (space)
            co_await m_colors.setColorSpace(space);
        entries.put("Group"_n,
                    m_captures.makeGroupAttributes(space != nullptr, group->getIsolated(), group->getKnockout()));
    }
    written = m_captures.beginCapture(entries.dict, form.getBounds(false, true), matrix, state().ctm);
    if (group) {
        const CSurroundingsGuard around(m_around);
        m_around.knockout |= group->getKnockout();
        co_await paintGroup(*group);
    } else {
        co_await paintNodes(form.firstChild());
    }
    co_await m_captures.endCapture(false);
}

CPaintTask CPDFPainter::writeAppearance(IDOMForm& form, int32_t number, int32_t generation) {
    // The form's matrix leads into the page model's units, which run downwards.
    constexpr double points = 72.0 / 96;
    const double height = std::max(form.getBounds(true, true).height, 0.0);
    const Matrix matrix = concat(form.getMatrix(), Matrix{points, 0, 0, -points, 0, points * height});
    CDictBuilder entries(m_ctx, 0);
    entries.put("ObjId", ps_value::of_int(number));
    entries.put("ObjGen", ps_value::of_int(generation));
    entries.put("AppearanceStream", ps_true);

    m_around.knockout = false;
    m_page.pageHasTransparency = !(m_page.job_flags & dom_no_transparency_groups);
    IDOMTransparencyGroup* group = m_page.pageHasTransparency ? findOnlyGroup(form) : nullptr;
    if (group && (group->getOpacity() != 1 || group->getBlendMode() != eBlendNormal || group->getOpacityMask()))
        group = nullptr; // nobody paints the appearance who could set these
    check(gs_push(m_ctx));
    constexpr double pixelsPerPoint = 4;
    const Matrix toDevice = concat(matrix, Matrix{pixelsPerPoint, 0, 0, pixelsPerPoint, 0, 0});
    gs_set_ctm(m_ctx, engineMatrix(toDevice.determinant() != 0 ? toDevice : Matrix()));
    m_colors.setRenderingIntent({}, nullptr);
    dist_form* written = nullptr;
    co_await captureForm(form, matrix, group, entries, written);
    co_await engine(gs_pop(m_ctx));
}

// ----- pattern cells

// What a form instance shows doesn't count: it is written as a form anyway.
static bool usesPatterns(IDOMNode& root) {
    bool found = false;
    const auto visit = [&found](const shared_ptr<IDOMNode>& node) {
        found = paintsWithPattern(*node);
        return !found;
    };
    root.walkTree(visit, false, false);
    return found;
}

// pdftoppm 22.12 misplaces a pattern that is used in another one's cell, unless a form stands between the two.
CPaintTask CPDFPainter::paintCell(IDOMNode& first) {
    bool nestsPatterns = false;
    for (IDOMNode* node = &first; node && !nestsPatterns; node = node->nextSibling())
        nestsPatterns = usesPatterns(*node);
    if (nestsPatterns)
        m_captures.beginCaptureInPlace();
    co_await paintNodes(&first);
    if (nestsPatterns)
        co_await m_captures.endCapture(true);
}

// ----- long runs

CPaintTask CPDFPainter::paintNodes(IDOMNode* first) {
    return m_page.job_flags & dom_pdf_a && needsBigForms(first) ? writeInBigForms(first)
                                                                : COutputPainter::paintNodes(first);
}

bool CPDFPainter::needsBigForms(IDOMNode* first) const {
    size_t total = 0;
    for (IDOMNode* node = first; node && total < mostHeavyNodes; node = node->nextSibling())
        total += weightOf(*node);
    return total >= mostHeavyNodes && !m_around.keepsColor;
}

CPaintTask CPDFPainter::writeInBigForms(IDOMNode* first) {
    while (first) {
        // The structure tree finds tagged content by the stream that it stands in.
        if (holdsTaggedContent(*first)) {
            co_await paintRun(first, first->nextSibling());
            first = first->nextSibling();
            continue;
        }
        size_t total = weightOf(*first);
        IDOMNode* end = first->nextSibling();
        while (end && total + weightOf(*end) < mostHeavyNodes && !holdsTaggedContent(*end)) {
            total += weightOf(*end);
            end = end->nextSibling();
        }
        // A form for one resource would save none.
        const bool worthAForm = total > 1;
        if (worthAForm) {
            resetTransparency();
            m_colors.setRenderingIntent({}, nullptr);
            m_captures.beginCaptureInPlace();
        }
        co_await paintRun(first, end);
        if (worthAForm)
            co_await m_captures.endCapture(true);
        first = end;
    }
}

} // namespace DIZ::domadapter
