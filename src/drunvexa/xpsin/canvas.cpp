// The Canvas element.
#include "drunvexa/xpsin/dictionaries.h"
#include "drunvexa/xpsin/nodecontext.h"

#include "dom/nodes/domcanvas.h"

namespace DIZ {

namespace {

// A canvas that is left out still gets a context of its own, so its children have a parent while
// they are read. Only finish drops it, by returning null in place of the node.
class CCanvasProcContext : public CNodeContext<IDOMCanvas> {
public:
    using CNodeContext::CNodeContext;
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        return leftOut ? nullptr : CNodeContext::finish(processor);
    }
    bool isCanvas() const override { return true; }

    bool leftOut = false;
};

// Only "Aliased" is accepted. The mode is set before the test, so it means something only if the
// result is true.
bool attr_edge_mode(const char* text, eEdgeMode& mode) {
    mode = eEdgeAliased;
    return std::string_view(text) == "Aliased";
}

XPSContext startCanvas(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{
        .sequence = {names.Canvas_Resources, names.Canvas_RenderTransform, names.Canvas_Clip, names.Canvas_OpacityMask},
        .group = {names.Path, names.Glyphs, names.Canvas}};
    auto canvas = std::make_unique<CCanvasProcContext>(rules, processor.make<IDOMCanvas>(classid::CDOMCanvas));
    attributes.optional(names.RenderOptions_EdgeMode, attr_edge_mode, canvas->data.edgeMode);
    readAutomationProperties(attributes, canvas->data);
    const char* name = attributes.text(names.Name);
    // The canvas with this name is dropped only when annotations are processed. Otherwise it is
    // drawn like any other canvas.
    canvas->leftOut = processor.processAnnotations && name && std::string_view(name) == xpsAnnotationsCanvasName;
    // No canvas comes of attributes that can't be finished: the context made above is discarded
    // and null is returned.
    if (!canvas->finishAttributes(processor, attributes))
        return nullptr;
    return canvas;
}

} // namespace

XPSElements canvasElements() {
    using Data = IDOMCanvas::Data;
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startCanvas>(names.Canvas),
        CXPSProcessor::element<startResources>(names.Canvas_Resources),
        propertyElement<IDOMCanvas, &Data::renderTransform>(names.Canvas_RenderTransform),
        propertyElement<IDOMCanvas, &Data::clip>(names.Canvas_Clip),
        propertyElement<IDOMCanvas, &Data::opacityMask>(names.Canvas_OpacityMask),
    };
}

} // namespace DIZ
