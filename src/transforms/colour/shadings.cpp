// Converts shadings: their functions, or the colours of their vertices.
#include "transforms/colour/route.h"

#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/functiontable.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

shared_ptr<IDOMFunction> convertFunction(IEDLClassFactory* factory, const IDOMShadingPatternBrush& shading,
                                         const CComplexColorConverter& converter) {
    const uint32_t inputs = shading.getFunction()->getNumInputs();
    const uint32_t tints = shading.getColorSpace()->getNumComponents();
    const uint32_t components = converter.getTargetSpace()->getNumComponents();
    if (inputs < 1 || inputs > 2 || shading.getFunction()->getNumOutputs() != tints)
        throwError(errBadColorSpace, "Invalid number of color components in shading function color space");
    return tabulateFunction(factory, shading, *converter.getTargetSpace(),
                            [&](uint32_t count, const float* colors, float* converted) {
                                for (uint32_t i = 0; i < count; ++i)
                                    converter.convertValues(colors + i * tints, converted + i * components);
                            });
}

void convertVertices(IDOMShadingPatternType4567Brush& mesh, const CComplexColorConverter& converter) {
    const uint32_t tintCount = mesh.getColorSpace()->getNumComponents();
    IDOMShadingPatternType4567Brush::MeshEntries entries = mesh.getMeshEntries();
    for (IDOMShadingPatternType4567Brush::CMeshEntry& entry : entries) {
        for (CEDLVector<float>& color : entry.colors) {
            if (color.size() != tintCount)
                throwError(errBadBrush);
            CEDLVector<float> converted(converter.getTargetSpace()->getNumComponents());
            converter.convertValues(color.data(), converted.data());
            color = std::move(converted);
        }
    }
    mesh.setColorSpace(converter.getTargetSpace());
    mesh.setBitsPerComponent(std::max<uint8_t>(mesh.getBitsPerComponent(), 8));
    mesh.setMeshEntries(entries);
}

shared_ptr<IDOMBrush> processDeviceNShading(const CColorRouter& router,
                                            const shared_ptr<IDOMShadingPatternBrush>& brush,
                                            const CComplexColorConverter& converter, const CTransformState& state) {
    IEDLClassFactory* const factory = router.getFactory();
    if (!converter.needsProcessing())
        return brush;
    if (!converter.hasTargetSpace()) {
        if (!router.knocksOut(state))
            return nullptr;
        return IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 1), brush->getOpacity());
    }
    const shared_ptr<IDOMShadingPatternBrush> result = cloneObject(*brush, factory);
    if (!isDeviceN(result->getColorSpace()))
        result->removeIndexedColorSpace(factory);
    const shared_ptr<IDOMColor> background = result->getBackground();
    if (result->getFunction()) {
        result->setFunction(convertFunction(factory, *result, converter));
        result->setColorSpace(converter.getTargetSpace());
    } else {
        convertVertices(dynamic_cast<IDOMShadingPatternType4567Brush&>(*result), converter);
    }
    if (background)
        result->setBackground(converter.convertColor(background));
    return result;
}

void relabel(IEDLClassFactory* factory, IDOMShadingPatternBrush& brush, const shared_ptr<IDOMColorSpace>& space) {
    brush.setColorSpace(space);
    if (const shared_ptr<IDOMColor> background = brush.getBackground()) {
        const shared_ptr<IDOMColor> copy = cloneObject(*background, factory);
        copy->setColorSpace(space, false);
        brush.setBackground(copy);
    }
}

} // namespace

shared_ptr<IDOMBrush> convertShadingBrush(const CColorRouter& router, const shared_ptr<IDOMShadingPatternBrush>& brush,
                                          const CTransformState& state) {
    const CColorConversionSettings& settings = router.getSettings();
    const shared_ptr<IDOMColorSpace> space = brush->getColorSpace();
    if (const auto route = settings.changesSpots() ? router.findSpotRoute(space, state) : nullptr)
        return processDeviceNShading(router, brush, route->converter, state);
    if (router.paintsNothing(space))
        return nullptr;
    const std::vector<CColorRouter::CHop> hops = router.findHops(space, state);
    if (hops.empty())
        return brush;

    IEDLClassFactory* const factory = router.getFactory();
    const shared_ptr<IDOMShadingPatternBrush> result = cloneObject(*brush, factory);
    if (space->getColorSpaceType() == eColorSpaceIndexed)
        result->removeIndexedColorSpace(factory);
    for (const CColorRouter::CHop& hop : hops) {
        const shared_ptr<IDOMColorSpace> current = result->getColorSpace();
        if (isDeviceN(hop.space) ||
            (!settings.forceIndexedConversion && !isDeviceN(current) && router.isEquivalent(current, hop)))
            relabel(factory, *result, hop.space);
        else
            result->convertToColorSpace(factory, hop.space, hop.intent, hop.blackPointCompensation);
    }
    return result;
}

} // namespace DrunVexa
