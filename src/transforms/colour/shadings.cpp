// Converts shadings: their functions, or the colours of their vertices.
#include "transforms/colour/route.h"

#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommeshshading.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// The colours that the converter makes of a function's, as a table with 256 samples along each input.
shared_ptr<IDOMFunction> resampleFunction(IEDLClassFactory* factory, IDOMFunction& function, uint32_t tintCount,
                                          const CComplexColorConverter& converter) {
    constexpr uint32_t size = 256;
    const shared_ptr<IDOMColorSpace> space = converter.getTargetSpace();
    IDOMSampledFunction::Data table;
    table.numInputs = function.getNumInputs();
    table.numOutputs = space->getNumComponents();
    table.bitsPerSample = 8;
    if (table.numInputs < 1 || table.numInputs > 2 || function.getNumOutputs() != tintCount)
        throwError(errBadColorSpace, "Invalid number of color components in shading function color space");
    float low[2] = {}, high[2] = {};
    for (uint32_t i = 0; i < table.numInputs; ++i) {
        function.getDomain(i, low[i], high[i]);
        table.domain.push_back(low[i]);
        table.domain.push_back(high[i]);
        table.size.push_back(size);
        table.encode.push_back(0);
        table.encode.push_back(size - 1);
    }
    for (uint32_t k = 0; k < table.numOutputs; ++k) {
        table.range.push_back(0);
        table.range.push_back(1);
    }
    table.decode = table.range;

    std::vector<float> tints(tintCount), values(table.numOutputs);
    for (uint32_t point = 0; point < (table.numInputs == 1 ? size : size * size); ++point) {
        const float inputs[] = {low[0] + float(point % size) * (high[0] - low[0]) / (size - 1),
                                low[1] + float(point / size) * (high[1] - low[1]) / (size - 1)};
        function.evaluate(inputs, tints.data());
        converter.convertValues(tints.data(), values.data());
        for (const float value : values)
            table.samples.push_back(value > 0 ? uint8_t(std::min(value, 1.0f) * 255 + 0.5f) : 0);
    }
    return IDOMSampledFunction::create(factory, table);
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
    if (const shared_ptr<IDOMFunction> function = result->getFunction()) {
        result->setFunction(
            resampleFunction(factory, *function, result->getColorSpace()->getNumComponents(), converter));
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
