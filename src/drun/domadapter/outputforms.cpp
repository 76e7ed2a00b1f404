// Forms in PDF jobs: each is written once and then only placed. Paths that are resources and very long runs of nodes
// become forms, too.
#include "dom/nodes/domform.h"

#include "common/pdfobjects/pdfobject.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domcanvas.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/domhashing.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "dom/nodes/domsearch.h"
#include "controller/values/edlhash.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/painter.h"
#include "drun/domadapter/sdkobject.h"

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

bool isSolidOrAbsent(const shared_ptr<IDOMBrush>& brush) {
    return !brush || brush->getBrushType() == eSolidColorBrush || brush->getBrushType() == eNullBrush;
}

bool paintsWithPattern(IDOMNode& node) {
    if (node.getNodeType() == eNodeGlyphs)
        return !isSolidOrAbsent(static_cast<IDOMGlyphs&>(node).getFill());
    if (node.getNodeType() != eNodePath)
        return false;
    auto& path = static_cast<IDOMPathNode&>(node);
    return !isSolidOrAbsent(path.getStroke()) || !(isSolidOrAbsent(path.getFill()) || showsOnce(*path.getFill()));
}

} // namespace

shared_ptr<IPDFObject> getPermittedEntries(const shared_ptr<IPDFObject>& object, uint32_t jobFlags) {
    shared_ptr<IPDFDictionary> entries = dynamicCast<IPDFDictionary>(object);
    const auto leaveOut = [&entries](const char* key) {
        if (entries && entries->get(key)) {
            entries = dynamicCast<IPDFDictionary>(entries->clone());
            entries->remove(key);
        }
    };
    if (jobFlags & (dom_pdf_a | dom_pdf_x)) {
        for (const char* forbidden : {"OPI", "Ref", "Subtype2", "PS"})
            leaveOut(forbidden);
        // An application's private data is valid only with the date of its last change.
        if (entries && !entries->get("LastModified"))
            leaveOut("PieceInfo");
    }
    return entries && entries->getLength() > 0 ? entries : nullptr;
}

// ----- forms

CPaintTask CPainter::writeFormInstance(IDOMFormInstance& instance) {
    const shared_ptr<IDOMForm> form = instance.getForm();
    const float opacity = instance.getOpacity();
    if (!form || (opacity == 0 && m_page.dropsClearMarks()) || clipIsEmpty())
        co_return;
    const COpenContent open(m_page.openContents, *form);
    if (open.isWithinItself())
        reportMissing("a form that places itself");
    const shared_ptr<IDOMBrush> mask = instance.getOpacityMask();
    const CPlace place = enter(instance.getRenderTransform(), nullptr);
    const tr_params outside = m_page.transparency;
    const bool composited =
        m_page.pageHasTransparency && (opacity != 1 || instance.getBlendMode() != eBlendNormal || mask);
    if (composited) {
        const Rect bounds = instance.getBounds(false, true);
        co_await setNodeTransparency(opacity, instance.getBlendMode(), mask, bounds, &instance);
        beginGroup({-1, -1, 0}, bounds);
    }
    concatTransform(form->getMatrix());
    if (state().ctm_inv_det != 0)
        co_await placeForm(*form);
    if (composited)
        co_await endGroup();
    restoreTransparency(outside);
    co_await leave(place);
}

// The user space is the form's own.
CPaintTask CPainter::placeForm(IDOMForm& form) {
    const Rect box = form.getBounds(false, true);
    IDOMTransparencyGroup* group = m_page.pageHasTransparency ? findOnlyGroup(form) : nullptr;
    if (isOutsideClip(box))
        co_return;
    if (group) {
        co_await setNodeTransparency(group->getOpacity(), group->getBlendMode(), group->getOpacityMask(), box, group);
        setRenderingIntent({group->getRenderingIntent(), group->getBlackPointCompensation()}, nullptr);
    } else {
        resetTransparency();
        setRenderingIntent({}, nullptr);
    }

    // What is invisible by its opacity is written only where it knocks out, and colours only where they count.
    uint64_t key = form.getUniqueID();
    hashValue(std::array<bool, 2>{m_page.knockout, (state().device_flags & dev_no_transfer) != 0}, key);
    auto& captured = m_page.output->capturedForms;
    if (!captured.contains(key)) {
        CDictBuilder entries(m_ctx, 0);
        dist_form* written = nullptr;
        co_await captureForm(form, form.getMatrix(), group, entries, written);
        captured[key] = written;
    }
    co_await placeCapture(captured[key], state().ctm);
}

CPaintTask CPainter::captureForm(IDOMForm& form, Matrix matrix, IDOMTransparencyGroup* group, CDictBuilder& entries,
                                 dist_form*& written) {
    describeForm(entries, form, m_page.job_flags);
    // The markers of plots are forms with nothing but a path that is filled and stroked.
    if (rip_path* const object = group ? outlineOfObject(*group) : nullptr) {
        ps_unref(m_ctx, object);
        group = nullptr;
    }
    if (group) {
        const shared_ptr<IDOMColorSpace> space = group->getIsolated() ? getBlendingSpace(*group) : nullptr;
        if (space)
            co_await setColorSpace(space);
        entries.put("Group"_n, makeGroupAttributes(space != nullptr, group->getIsolated(), group->getKnockout()));
    }
    beginCapture(entries.dict, form.getBounds(false, true), matrix, state().ctm);
    written = m_page.output->captures.back().form;
    if (group) {
        const bool outerKnockout = std::exchange(m_page.knockout, m_page.knockout || group->getKnockout());
        co_await paintGroup(*group);
        m_page.knockout = outerKnockout;
    } else {
        co_await paintNodes(form.firstChild());
    }
    co_await endCapture(false);
}

CPaintTask CPainter::writeAppearance(IDOMForm& form, int32_t number, int32_t generation) {
    // The form's matrix leads into the page model's units, which run downwards.
    constexpr double points = 72.0 / 96;
    const double height = std::max(form.getBounds(true, true).height, 0.0);
    const Matrix matrix = concat(form.getMatrix(), Matrix{points, 0, 0, -points, 0, points * height});
    CDictBuilder entries(m_ctx, 0);
    entries.put("ObjId", ps_value::of_int(number));
    entries.put("ObjGen", ps_value::of_int(generation));
    entries.put("AppearanceStream", ps_true);

    m_page.knockout = false;
    m_page.pageHasTransparency = !(m_page.job_flags & dom_no_transparency_groups);
    IDOMTransparencyGroup* group = m_page.pageHasTransparency ? findOnlyGroup(form) : nullptr;
    if (group && (group->getOpacity() != 1 || group->getBlendMode() != eBlendNormal || group->getOpacityMask()))
        group = nullptr; // nobody paints the appearance who could set these
    check(gs_push(m_ctx));
    constexpr double pixelsPerPoint = 4;
    const Matrix toDevice = concat(matrix, Matrix{pixelsPerPoint, 0, 0, pixelsPerPoint, 0, 0});
    gs_set_ctm(m_ctx, engineMatrix(toDevice.determinant() != 0 ? toDevice : Matrix()));
    setRenderingIntent({}, nullptr);
    dist_form* written = nullptr;
    co_await captureForm(form, matrix, group, entries, written);
    co_await engine(gs_pop(m_ctx));
}

// ----- paths that are resources

bool CPainter::isResourcedGeometry(const IDOMPathNode& path) const {
    PValue value;
    return path.hasProperties() && path.getProperty("ResourcedGeometry", value) && value.getBool() && !m_keepsColor &&
           !m_page.knockout && !(state().device_flags & dev_no_transfer) && isSolidOrAbsent(path.getFill()) &&
           isSolidOrAbsent(path.getStroke()) && isSolidOrAbsent(path.getOpacityMask());
}

CPaintTask CPainter::writeResourcedGeometry(IDOMPathNode& path) {
    if (clipIsEmpty() || isOutsideClip(path.getBounds(true, true)))
        co_return;
    const auto unplaced = dynamicCast<IDOMPathNode>(path.cloneNode(m_page.factory));
    unplaced->setRenderTransform(Matrix());
    unplaced->setProperty("ResourcedGeometry", PValue(false));
    const CPlace place = enter(path.getRenderTransform(), nullptr);
    uint64_t key = 0;
    // The hash of a node's look need not tell these apart.
    hashValue(std::array{path.getFillOverprint(), path.getStrokeOverprint(), path.getOverprintMode()}, key);
    if (state().ctm_inv_det == 0 || !hashNode(*unplaced, false, false, key)) {
        co_await paintNodes(unplaced.get());
        co_await leave(place);
        co_return;
    }
    const tr_params outside = m_page.transparency;
    resetTransparency();
    setRenderingIntent({}, nullptr);
    auto& captured = m_page.output->geometryForms;
    if (!captured.contains(key)) {
        // The same form may be placed at any size, so its margin for hairlines is a share of its own.
        const Rect bounds = unplaced->getBounds(true, true);
        const double margin = std::max(bounds.width, bounds.height) / 8;
        const CDictBuilder entries(m_ctx, 0);
        beginCapture(entries.dict,
                     {bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin},
                     Matrix(), state().ctm);
        dist_form* const written = m_page.output->captures.back().form;
        co_await paintNodes(unplaced.get());
        co_await endCapture(false);
        captured[key] = written;
    }
    co_await placeCapture(captured[key], state().ctm);
    restoreTransparency(outside);
    co_await leave(place);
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

// Some readers misplace a pattern that is used in another one's cell, unless a form stands between the two.
CPaintTask CPainter::writeCell(IDOMNode& first) {
    const CShownContent shown(m_page, &first);
    bool nestsPatterns = false;
    for (IDOMNode* node = &first; node && !nestsPatterns; node = node->nextSibling())
        nestsPatterns = usesPatterns(*node);
    if (nestsPatterns)
        beginCaptureInPlace(CDictBuilder(m_ctx, 0).dict, visibleArea(emptyRect));
    co_await paintNodes(&first);
    if (nestsPatterns)
        co_await endCapture(true);
}

// ----- long runs

bool CPainter::needsBigForms(IDOMNode* first) const {
    size_t total = 0;
    for (IDOMNode* node = first; node && total < mostHeavyNodes; node = node->nextSibling())
        total += weightOf(*node);
    return total >= mostHeavyNodes && !m_keepsColor;
}

CPaintTask CPainter::writeInBigForms(IDOMNode* first) {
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
            setRenderingIntent({}, nullptr);
            beginCaptureInPlace(CDictBuilder(m_ctx, 0).dict, visibleArea(emptyRect));
        }
        co_await paintRun(first, end);
        if (worthAForm)
            co_await endCapture(true);
        first = end;
    }
}

} // namespace DIZ::domadapter
