/*
 * Builds the node tree of a page from the engine's paint calls. setPath keeps a path and setColour
 * chooses m_brush; fillPath or paintPath then converts the geometry and reads opacity, mask,
 * overprint and the like from the device and the engine's graphics state as they are at that
 * moment. m_inverseDefaultMatrix takes marks from device space to the space of the root, so the
 * default matrix must be set before the first mark. m_lastFill links a fill to the stroke of the
 * same path. At the end, finish checks the levels still open and closes them.
 */
#include "drun/domdv/domdvinstance.h"

#include "drun/domdv/domdvimage.h"
#include "drun/domdv/domdvtext.h"
#include "drun/engineterms.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "dom/domclone.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclassid.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domfont.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/domproperties.h"
#include "rip/graphics/gstate.h"
#include "drunvexa/pagelevelmetadata.h"

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

CDomDvInstance::CDomDvInstance(const shared_ptr<CDomDevice>& device)
    : m_device(device), m_context(device->getEngineContext()), m_factory(device->getClassFactory()) {}

CDomDvInstance::~CDomDvInstance() {
    // Levels go from the innermost outwards, an order that destroying the vector itself wouldn't
    // promise.
    while (!m_states.empty())
        m_states.pop_back();
}

void CDomDvInstance::setDefaultMatrix(const rip::rip_matrix& matrix) {
    m_defaultMatrix = toMatrix(matrix);
    if (!invertMatrix(m_defaultMatrix, m_inverseDefaultMatrix))
        throwError(errUndefined);
}

void CDomDvInstance::setBlack() { m_brush = m_device->getBlack(); }

void CDomDvInstance::ignoreColours() {
    // From here setColour leaves the null brush alone, except inside a soft mask, where
    // ignoresColours returns false.
    m_uncoloured = true;
    m_brush = IDOMNullBrush::create(m_factory);
}

shared_ptr<CDomDvInstance> CDomDvInstance::createPageInstance(const shared_ptr<CDomDevice>& device) {
    const rip::gstate* gs = device->getEngineContext()->gs;
    if (!gs->page_device)
        throwError(errUndefined);
    shared_ptr<CDomDvInstance> instance = new CRCObjectSingle<CDomDvInstance>(device);
    device->resetForPage();
    instance->setDefaultMatrix(gs->page_device->default_matrix);
    const double width = gs->page_device->requested_size[0] * pointsToPageUnits;
    const double height = gs->page_device->requested_size[1] * pointsToPageUnits;
    instance->m_page = IDOMFixedPage::create(instance->m_factory, width, height);
    // The root turns the y axis over: y = 0 lands at height, and y = requested_size[1] lands at 0.
    instance->m_root =
        IDOMGroup::create(instance->m_factory, Matrix{pointsToPageUnits, 0, 0, -pointsToPageUnits, 0, height});
    instance->m_page->appendChild(instance->m_root);
    instance->m_states.push_back(std::make_unique<CDomDvGState>(*instance, *gs));
    instance->setBlack();
    return instance;
}

void CDomDvInstance::closeAllStates() {
    flushText();
    while (!m_states.empty())
        popState();
}

void CDomDvInstance::finish() {
    // Clips may last to the end of the page, and so does a text object that isn't closed. Groups must have been.
    for (const std::unique_ptr<IDomDvState>& state : m_states)
        if (const eDomDvState kind = state->getStateKind();
            kind != eStateGState && kind != eStateClip && kind != eStateText)
            throwError(errUndefined);
    // The check above has to come first, because this empties m_states and would hide an open
    // group.
    closeAllStates();
    if (const int32_t key = m_marks.getPageStructParents(); key >= 0 && m_page)
        m_page->setProperty("StructParents", PValue(key));
}

// ----- paint

void CDomDvInstance::setColour(const rip::colour_record& colour) {
    if (ignoresColours())
        return;
    m_brush = m_device->getBrush(colour);
    m_paintsNothing = false;
}

shared_ptr<IDOMBrush> CDomDvInstance::withOpacity(const shared_ptr<IDOMBrush>& brush, float opacity) {
    if (brush->getOpacity() == opacity)
        return brush;
    // A scatter plot has thousands of equal translucent marks.
    if (m_opaqueBrush != brush || m_translucentBrush->getOpacity() != opacity) {
        // Earlier nodes may share the brush, so its opacity is set on a clone. The clone is kept
        // with its original, and equal marks in a row then share one object.
        m_translucentBrush = cloneObject(*brush, m_factory);
        m_translucentBrush->setOpacity(opacity);
        m_opaqueBrush = brush;
    }
    return m_translucentBrush;
}

shared_ptr<IDOMBrush> CDomDvInstance::getAdjustedSoftMask(const Matrix& nodeMatrix) const {
    shared_ptr<IDOMBrush> mask = m_device->getSoftMask();
    if (!mask)
        return nullptr;
    // The mask lies in the space of the page or form that made it, which may be one around this.
    if (Matrix fromDevice;
        m_device->getSoftMaskToDevice() != m_defaultMatrix && invertMatrix(m_device->getSoftMaskToDevice(), fromDevice))
        mask = mask->getInverseTransformedBrush(m_factory, concat(m_defaultMatrix, fromDevice));
    // Each matrix given to getInverseTransformedBrush leads from the new space to the one the
    // brush is in. The step above goes from this page or form through device space to the mask's
    // space, and this one from the node to the page or form.
    return mask->getInverseTransformedBrush(m_factory, nodeMatrix);
}

// ----- what the graphics state says about a mark

Matrix CDomDvInstance::getCurrentMatrix() const { return concat(toMatrix(m_context->gs->ctm), m_inverseDefaultMatrix); }

void CDomDvInstance::applyPathTransparency(IDOMPathNode& node) {
    const CDomDevice& device = *m_device;
    if (!device.hasTransparency() && !device.getAlphaIsShape())
        return;
    if (shared_ptr<IDOMBrush> fill = node.getFill())
        node.setFill(withOpacity(fill, device.getFillAlpha()));
    if (shared_ptr<IDOMBrush> stroke = node.getStroke())
        node.setStroke(withOpacity(stroke, device.getStrokeAlpha()));
    node.setBlendMode(device.getBlendMode());
    if (device.getAlphaIsShape())
        node.setProperty("AlphaIsShape", PValue(true));
    // The mask is expressed in the node's own space, so the render transform must be final by now.
    // It is the identity for a fill and the current matrix for a stroke.
    if (shared_ptr<IDOMBrush> mask = getAdjustedSoftMask(node.getRenderTransform()))
        node.setOpacityMask(mask);
}

shared_ptr<IDOMTransparencyGroup> CDomDvInstance::createPlainGroup(bool knockout) const {
    return IDOMTransparencyGroup::create(m_factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, nullptr, false,
                                         knockout);
}

bool isInKnockoutGroup(const IDOMNode& node) {
    const IDOMNode* around = &node;
    // Plain groups are passed over, and the first other node decides.
    while (around && around->getNodeType() == eNodeGroup)
        around = around->parentNode();
    return around && around->getNodeType() == eNodeTransparencyGroup &&
           static_cast<const IDOMTransparencyGroup*>(around)->getKnockout();
}

void CDomDvInstance::applyOverprint(IDOMPathNode& node) {
    const rip::gstate& gs = *m_context->gs;
    if (!gs.overprint())
        return;
    node.setFillOverprint(true);
    node.setStrokeOverprint(true);
    node.setOverprintMode(gs.overprint_mode());
}

template<class Node> void CDomDvInstance::applyGraphicsStateParameters(Node& node, rip::ps_value intent) {
    const rip::gstate& gs = *m_context->gs;
    if (!intent)
        intent = gs.rendering_intent ? gs.rendering_intent : m_context->params.default_rendering_intent;
    const eRenderingIntent known = intentNamed(intent);
    if (known == eIntentNone)
        dizDebugMessage("DrunVexa::CDomDvInstance::applyRenderingIntent",
                        "Ignoring unsupported or bad rendering intent");
    // A mark without an intent would take that of its colours' profile.
    node.setRenderingIntent(known != eIntentNone ? known : eIntentRelativeColorimetric);
    if (m_device->getPdfVersion() >= 2)
        node.setBlackPointCompensation(m_device->getBlackPointCompensation());
    m_device->getDeviceFunctions().applyTo(node, *m_device);
    if (gs.flatness != 1)
        node.setProperty("Flatness", PValue(double(gs.flatness)));
    if (gs.smoothness != 0.01F)
        node.setProperty("Smoothness", PValue(double(gs.smoothness)));
}

// The header only declares the template, so other source files depend on these two instantiations
// to link.
template void CDomDvInstance::applyGraphicsStateParameters(IDOMPathNode&, rip::ps_value);
template void CDomDvInstance::applyGraphicsStateParameters(IDOMGlyphs&, rip::ps_value);

// ----- marks

void CDomDvInstance::setPath(rip::rip_path* path, rip::fill_rule rule) {
    // Stroking the path just filled keeps m_lastFill, so that paintPath can group both. The
    // pointers must be compared before m_path.set replaces the old one.
    if (!m_path.hasPath() || path != &m_path.getEnginePath())
        m_lastFill = nullptr;
    m_path.set(m_context, path, rule);
}

void CDomDvInstance::fillPath() {
    if (!m_path.hasPath() || m_states.empty())
        throwError(errUndefined);
    // The shading serves one fill. It is taken before the early return, or it would cut a later,
    // unrelated fill.
    const shared_ptr<IDOMBrush> shading = std::exchange(m_shadingOfStencil, nullptr);
    if (m_paintsNothing)
        return;
    const CPath path = m_path.convert(m_factory, m_inverseDefaultMatrix);
    shared_ptr<IDOMPathNode> node = IDOMPathNode::create(m_factory, path.geometry, m_brush, Matrix(), nullptr, 1,
                                                         eBlendNormal, path.isRectangle ? eEdgeAliased : eEdgeNormal);
    applyPathTransparency(*node);
    applyOverprint(*node);
    applyGraphicsStateParameters(*node);
    if (shading) {
        getTarget().appendChild(cutToShading(node, shading));
        return;
    }
    getTarget().appendChild(node);
    m_lastFill = node.get();
}

void CDomDvInstance::paintPath() {
    if (!m_path.hasPath() || m_states.empty())
        throwError(errUndefined);
    // Clearing the link lets only the first stroke join the fill.
    const IDOMNode* lastFill = std::exchange(m_lastFill, nullptr);
    const Matrix ctm = getCurrentMatrix();
    Matrix inverse;
    if (m_paintsNothing || !invertMatrix(ctm, inverse))
        return;

    // Fill and stroke of one path are composited together.
    IDOMNode* target = &getTarget();
    // The fill must still be the last child, as grouping it across a later mark would change the
    // painting order. No group is needed without transparency, or where marks already knock each
    // other out.
    if (lastFill && lastFill == target->lastChild() && m_device->hasTransparency() && !isInKnockoutGroup(*target)) {
        // In a knockout group the stroke replaces what lies under it. At opacity 0.5, the inner
        // half of the line would otherwise show the fill through.
        shared_ptr<IDOMNode> group = createPlainGroup(true);
        group->appendChild(target->extractChild(target->getLastChild()));
        target->appendChild(group);
        target = group.get();
    }

    const CPath path = m_path.convert(m_factory, concat(m_inverseDefaultMatrix, inverse));
    // The fourth entry keeps an index of 3 inside the table.
    static constexpr eLineJoin joins[] = {eJoinMiter, eJoinRound, eJoinBevel, eJoinMiter};
    static constexpr eLineCap caps[] = {eCapFlat, eCapRound, eCapSquare, eCapFlat};
    const rip::gstate& gs = *m_context->gs;
    const double thickness = 2 * double(gs.half_line_width);
    const eLineCap cap = caps[int(gs.cap()) & 3];
    CEDLVector<double> dashes;
    double dashOffset = 0;
    if (gs.dash) { // measured in thicknesses
        // With thickness 2, dashes of 6 and 3 become 3 and 1.5, and an offset of 4 becomes 2. A
        // line of no width keeps its lengths, which avoids a division by zero.
        const double unit = thickness > 0 ? thickness : 1;
        dashOffset = gs.dash->offset / unit;
        for (float length : gs.dash->all())
            dashes.push_back(length / unit);
    }
    const shared_ptr<IDOMBrush> brush = m_brush->getInverseTransformedBrush(m_factory, ctm);
    shared_ptr<IDOMPathNode> node =
        IDOMPathNode::createStroked(m_factory, path.geometry, brush, ctm, nullptr, thickness, gs.miter_limit,
                                    joins[int(gs.join()) & 3], cap, cap, cap, eMiterBeveled, dashOffset, dashes, true);
    node->setStrokeAdjust(gs.stroke_adjust());
    applyOverprint(*node);
    applyGraphicsStateParameters(*node);
    // If the path consists of text outlines, the stroke goes into the text node, so overprint and
    // the other parameters must be set on it before this.
    if (const shared_ptr<IDOMCharPathGroup> text = takeCharPathGroup(false)) {
        text->setStrokePath(node);
        placeStrokedText(text);
        return;
    }
    applyPathTransparency(*node);
    target->appendChild(node);
}

} // namespace DrunVexa
