#include "drunvexa/modules/transferfunctions.h"

#include "drunvexa/idrunvexa.h"

#include "controller/values/pvalue.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "drun/domadapter/transparencycheck.h"
#include "transforms/framework/customtransform.h"

#include <array>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A difference that isn't worth a new colour, let alone a picture.
constexpr float negligible = 2.0F / 255;

shared_ptr<IDOMFunction> findFunction(const IDOMNode& node, size_t index) {
    PValue value;
    if (!node.hasProperties() || !node.getProperty(nodekey::deviceFunctions[index], value))
        return nullptr;
    const auto function = dynamicCast<IDOMFunction>(value.getObject());
    return function && function->getNumInputs() == 1 && function->getNumOutputs() == 1 ? function : nullptr;
}

// The functions of one mark for red, green and blue.
class CTransfer {
public:
    explicit CTransfer(IDOMNode& node) {
        for (size_t i = 0; i < m_functions.size(); ++i)
            if (!(m_functions[i] = findFunction(node, i)))
                m_functions[i] = m_functions[0];
        for (IDOMNode* outer = node.parentNode(); outer; outer = outer->parentNode()) {
            const eDOMNodeType type = outer->getNodeType();
            const auto* group = type == eNodeTransparencyGroup ? static_cast<IDOMTransparencyGroup*>(outer) : nullptr;
            if (!group || !group->getIsolated() || !group->getColorSpace())
                continue;
            if (turnsGray(*outer))
                m_graySpace = group->getColorSpace();
            break;
        }
    }

    bool isNegligible() const {
        constexpr int steps = 32;
        for (size_t channel = 0; channel < m_functions.size(); ++channel)
            for (int step = 0; step <= steps; ++step)
                if (const float value = float(step) / steps; std::abs(apply(channel, value) - value) > negligible)
                    return false;
        return true;
    }

    // Replaces a colour, or a stencil in one, by the result. False for any other brush.
    bool apply(IEDLClassFactory* factory, shared_ptr<IDOMBrush>& brush) const {
        if (!brush || brush->getBrushType() == eNullBrush)
            return true;
        if (brush->getBrushType() == eSolidColorBrush) {
            const shared_ptr<IDOMColor> color = apply(factory, static_cast<IDOMSolidColorBrush&>(*brush).getColor());
            brush = IDOMSolidColorBrush::create(factory, color, brush->getOpacity());
            return true;
        }
        const auto stencil = dynamicCast<IDOMMaskedBrush>(brush);
        shared_ptr<IDOMBrush> paint = stencil ? stencil->getSubBrush() : nullptr;
        if (!paint || !apply(factory, paint))
            return false;
        const shared_ptr<IDOMMaskedBrush> copy = cloneObject(*stencil, factory);
        copy->setSubBrush(paint);
        brush = copy;
        return true;
    }

private:
    float apply(size_t channel, float value) const {
        float result = value;
        m_functions[channel]->evaluate(&value, &result);
        return std::clamp(result, 0.0F, 1.0F);
    }

    // A colour that stays as it is keeps its space.
    shared_ptr<IDOMColor> apply(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color) const {
        const shared_ptr<IDOMColorSpace> space = IDOMColorSpaceDeviceRGB::create(factory);
        const shared_ptr<IDOMColor> rgb = cloneObject(*color, factory);
        if (m_graySpace)
            rgb->convertToColorSpace(m_graySpace, eIntentRelativeColorimetric, eBPCDefault, factory);
        rgb->convertToColorSpace(space, eIntentRelativeColorimetric, eBPCDefault, factory);
        float values[3];
        bool changed = false;
        for (uint32_t i = 0; i < 3; ++i) {
            values[i] = apply(i, rgb->getComponentValue(i));
            changed = changed || std::abs(values[i] - rgb->getComponentValue(i)) > negligible;
        }
        return changed ? IDOMColor::createFromArray(factory, space, color->getAlpha(), values) : color;
    }

    std::array<shared_ptr<IDOMFunction>, 3> m_functions;
    // The space that the mark is composited in if that is gray, or null. The functions get what the group makes of a
    // colour.
    shared_ptr<IDOMColorSpace> m_graySpace;
};

// A mark that keeps its functions is left alone with all that is in its brushes, which would get them twice.
class CTransferFunctionApplier : public ICustomTransform::IImplementation {
public:
    explicit CTransferFunctionApplier(IEDLClassFactory* factory) : m_factory(factory) {}

    Node transformPathNode(IImplementation* generic, Ref<IDOMPathNode> path, bool& changed,
                           const State& state) override {
        Brush fill = path->getFill(), stroke = path->getStroke();
        if (takeFunctionsOff(*path, fill, stroke)) {
            path->setFill(fill);
            path->setStroke(stroke);
            changed = true;
        }
        return hasTransferFunctions(*path) ? Node(path) : generic->transformPathNode(nullptr, path, changed, state);
    }

    Node transformGlyphs(IImplementation* generic, Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        if (Brush fill = glyphs->getFill(), stroke; takeFunctionsOff(*glyphs, fill, stroke)) {
            glyphs->setFill(fill);
            changed = true;
        }
        return hasTransferFunctions(*glyphs) ? Node(glyphs) : generic->transformGlyphs(nullptr, glyphs, changed, state);
    }

    // The engine draws a mask without transfer functions.
    Brush transformSoftMaskBrush(IImplementation*, Ref<IDOMSoftMaskBrush> brush, const State&) override {
        return brush;
    }

private:
    // What isn't opaque is printed with the functions of the page, and not with its own.
    bool isOpaque(IDOMNode& mark) const {
        if (checkNodeForTransparency(m_factory, mark))
            return false;
        for (IDOMNode* outer = mark.parentNode(); outer; outer = outer->parentNode())
            if (isTranslucentNode(m_factory, *outer, false))
                return false;
        return true;
    }

    // Returns true when it has done so; the mark must then be given these brushes.
    bool takeFunctionsOff(IDOMNode& mark, Brush& fill, Brush& stroke) const {
        if (!hasTransferFunctions(mark))
            return false;
        const CTransfer transfer(mark);
        if (!transfer.isNegligible() && isOpaque(mark) &&
            !(transfer.apply(m_factory, fill) && transfer.apply(m_factory, stroke)))
            return false;
        for (size_t i = 0; i < nodekey::transferFunctionCount; ++i)
            mark.removeProperty(nodekey::deviceFunctions[i]);
        return true;
    }

    IEDLClassFactory* const m_factory;
};

} // namespace

shared_ptr<ITransform> createTransferFunctionApplier(const shared_ptr<IDrunVexa>& root) {
    return ICustomTransform::create(root, std::make_shared<CTransferFunctionApplier>(root.get()));
}

bool hasTransferFunctions(const IDOMNode& node) { return bool(findFunction(node, 0)); }

} // namespace DrunVexa
