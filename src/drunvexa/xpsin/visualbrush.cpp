// The VisualBrush element.
#include "drunvexa/xpsin/tilebrush.h"

#include "dom/nodes/domroots.h"
#include "dom/paint/domvisualbrush.h"

namespace DIZ {

namespace {

// Whoever looks into a brush does so by recursion.
constexpr uint32_t deepestVisual = 64;

// The visual comes either from the attribute, as a resource, or from the VisualBrush.Visual child,
// whose finished root arrives through accept.
class CVisualBrushProcContext : public CRecordContext<IDOMVisualBrush> {
public:
    using CRecordContext::CRecordContext;

    void accept(const shared_ptr<IEDLObject>& visual) override { data.visual = dynamicCast<IDOMNode>(visual); }
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        // The increment counts this brush itself: a depth of 63 becomes 64 and passes, 64 becomes
        // 65 and throws. The limit keeps the recursion of later readers bounded.
        if (++visualDepth > deepestVisual)
            throwError(errGeneral, "Visual brushes are nested too deeply");
        // A brush without content gets an empty root, so the finished brush has a visual to look
        // into.
        if (!data.visual)
            data.visual = IDOMVisualRoot::create(processor.job.factory);
        return processor.make<IDOMVisualBrush>(classid::CDOMVisualBrush, &data);
    }
};

// Collects the child of VisualBrush.Visual under a root of its own. The root is marked complete
// only in finish, after its content has been appended, and then goes to the brush.
class CVisualRootProcContext : public CXPSProcContext {
public:
    CVisualRootProcContext(const DizChildRules& rules, const shared_ptr<IDOMVisualRoot>& root)
        : CXPSProcContext(rules), m_root(root) {}

    void accept(const shared_ptr<IEDLObject>& child) override { m_root->appendChild(dynamicCast<IDOMNode>(child)); }
    shared_ptr<IEDLObject> finish(CXPSProcessor&) override {
        m_root->markComplete();
        return m_root;
    }

private:
    const shared_ptr<IDOMVisualRoot> m_root;
};

XPSContext startVisualBrush(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.sequence = {names.VisualBrush_Transform, names.VisualBrush_Visual}};
    auto brush = std::make_unique<CVisualBrushProcContext>(rules);
    // Must be asked for before finishTileBrushAttributes, which closes the attribute list.
    const char* visual = attributes.text(names.Visual);
    finishTileBrushAttributes(processor, attributes, *brush);
    // Only a resource reference is looked up; other text leaves the visual unset. A reference that
    // leads to no node gives up the brush.
    if (const std::optional<CEDLString> key = visual ? parse_static_resource_str(visual) : std::nullopt) {
        brush->data.visual = dynamicCast<IDOMNode>(processor.findResource(*key, *brush));
        if (!brush->data.visual)
            return nullptr;
    }
    return brush;
}

XPSContext startVisual(CXPSProcessor& processor, CAttributeReader&) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.group = {names.Path, names.Glyphs, names.Canvas},
                                     .count = DizChildRules::Count::oneOfGroup};
    return std::make_unique<CVisualRootProcContext>(rules, IDOMVisualRoot::create(processor.job.factory));
}

} // namespace

// The transform row writes to a Matrix, so it relies on the transformSet flag that
// finishTileBrushAttributes has stored in the brush.
XPSElements visualBrushElements() {
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startVisualBrush>(names.VisualBrush),
        propertyElement<IDOMVisualBrush, &IDOMVisualBrush::Data::transform>(names.VisualBrush_Transform),
        CXPSProcessor::element<startVisual>(names.VisualBrush_Visual),
    };
}

} // namespace DIZ
