/*
 * Finds the DeviceN spaces that the brushes of a node tree use, and builds a DeviceN space in
 * which named spot colorants stand behind the process colorants. The collector goes from nodes to
 * brushes to colour spaces, and keeps what it finds in the order of first meeting. That order
 * counts: if several spaces define a spot, the first one gives its colour, but definitions with a
 * tint transform go before those without.
 */
#include "common/libcmm/complexcolor.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/domgradient.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/domnode.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"

#include <algorithm>

namespace DIZ {

namespace {

class CSpotCollector {
public:
    explicit CSpotCollector(IEDLClassFactory* factory) : m_factory(factory) {}

    void addNode(const shared_ptr<IDOMNode>& node) {
        if (auto glyphs = dynamicCast<IDOMGlyphs>(node)) {
            addBrush(glyphs->getFill());
        } else if (auto path = dynamicCast<IDOMPathNode>(node)) {
            addBrush(path->getFill());
            addBrush(path->getStroke());
        }
    }

    CEDLVector<shared_ptr<IDOMColorSpaceDeviceN>> spaces;

private:
    void addBrush(const shared_ptr<IDOMBrush>& brush) {
        if (auto solid = dynamicCast<IDOMSolidColorBrush>(brush)) {
            addColor(solid->getColor());
        } else if (auto gradient = dynamicCast<IDOMGradientBrush>(brush)) {
            for (const auto& stop : gradient->getStops())
                addColor(stop->getColor());
        } else if (auto masked = dynamicCast<IDOMMaskedBrush>(brush)) {
            // Calls itself for the brush under the mask, which may be of any kind handled here.
            // The mask adds no space.
            addBrush(masked->getSubBrush());
        } else if (auto image = dynamicCast<IDOMImageBrush>(brush)) {
            addImage(image->getImageSource());
        } else if (auto pattern = dynamicCast<IDOMTilingPatternBrush>(brush)) {
            if (auto color = pattern->getPatternColor())
                addColor(color);
        } else if (auto shading = dynamicCast<IDOMShadingPatternBrush>(brush)) {
            addSpace(shading->getColorSpace());
            // The background is optional, and addColor throws on null, so it is tested first.
            if (auto background = shading->getBackground())
                addColor(background);
        }
    }
    void addImage(const shared_ptr<IDOMImage>& image) {
        try {
            if (image)
                addSpace(image->getColorSpace(m_factory));
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            // An image that can't be read has no inks; drawing it tells what is wrong.
        }
    }
    void addColor(const shared_ptr<IDOMColor>& color) {
        if (!color)
            throwError(errBadArguments);
        addSpace(color->getColorSpace());
    }
    // Looks through an indexed space to the one its palette is in, then keeps a DeviceN space
    // unless it is already there. Spaces of other kinds are dropped.
    void addSpace(shared_ptr<IDOMColorSpace> space) {
        if (auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space))
            space = indexed->getUnderlyingSpace();
        auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(space);
        if (deviceN && std::ranges::find(spaces, deviceN) == spaces.end())
            spaces.push_back(deviceN);
    }

    IEDLClassFactory* m_factory;
};

} // namespace

// Returns the colour of one colorant at full strength. If the colorant has a tint transform, this
// is evaluated at 1 and the result lies in the alternate space; otherwise the result is a colour
// of the whole space. The index must be below the number of components.
shared_ptr<IDOMColor> getFullTint(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpaceDeviceN>& space,
                                  uint8_t index) {
    auto colorant = space->getColorant(index);
    if (auto transform = colorant->getTintTransform()) {
        CEDLVector<float> values(transform->getNumOutputs());
        const float full = 1;
        transform->evaluate(&full, values.data());
        return IDOMColor::createFromVector(factory, colorant->getAlternateSpace(), 1, values);
    }
    // For index 1 of three colorants the tints are 0, 1, 0.
    CEDLVector<float> tints(space->getNumComponents());
    tints[index] = 1;
    return IDOMColor::createFromVector(factory, space, 1, tints);
}

CEDLVector<shared_ptr<IDOMColorSpaceDeviceN>> findSpotColours(IEDLClassFactory* factory,
                                                              const shared_ptr<IDOMNode>& root) {
    if (!factory || !root)
        throwError(errBadArguments);
    CSpotCollector collector(factory);
    // The callback answers false for each node, so the search doesn't stop early and the whole
    // tree is seen.
    containsNode(*root, [&](IDOMNode& node) {
        collector.addNode(&node);
        return false;
    });
    return collector.spaces;
}

// The result has the process colorants first, then the spots in the order given. The components of
// a colorant are what its full tint amounts to in the process space.
shared_ptr<IDOMColorSpaceDeviceN> createProcessAndSpotColorSpace(IEDLClassFactory* factory,
                                                                 const shared_ptr<IDOMColorSpace>& processSpace,
                                                                 const CEDLVector<CEDLString>& spots,
                                                                 const shared_ptr<IDOMNode>& root) {
    if (!factory || !processSpace || !root || spots.empty())
        throwError(errBadArguments);
    static constexpr const char* namesByCount[5][4] = {
        {}, {"Gray"}, {}, {"Red", "Green", "Blue"}, {"Cyan", "Magenta", "Yellow", "Black"}};
    const uint32_t count = processSpace->getNumComponents();
    // The count picks the row of names below, so counts with an empty row or beyond the table must
    // end here.
    if (count != 1 && count != 3 && count != 4)
        throwError(errUnsupported);

    // Tints are amounts of ink, also those of a colorant that is light: its full tint leaves none of it.
    const bool isLight = isAdditive(*processSpace);
    CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> colorants(count + spots.size());
    for (uint32_t i = 0; i < count; ++i) {
        colorants[i].name = namesByCount[count][i];
        // Of four inks, Cyan gets 1, 0, 0, 0. Of three light components, Red gets 0, 1, 1.
        for (uint32_t k = 0; k < count; ++k)
            colorants[i].components.push_back((k == i) != isLight ? 1 : 0);
    }
    // The components stay empty here, which marks a spot as still without a colour.
    for (uint32_t i = 0; i < spots.size(); ++i)
        colorants[count + i].name = spots[i];

    const auto spaces = findSpotColours(factory, root);
    // Colorants that bring a definition of their own come first.
    for (bool ownDefinition : {true, false}) {
        for (const auto& space : spaces) {
            for (uint8_t k = 0; k < space->getNumComponents(); ++k) {
                // The search starts behind the process colorants, so a space that also names Cyan
                // can't change the process entry.
                auto entry = std::ranges::find(colorants.begin() + count, colorants.end(), space->getColorantName(k),
                                               &IDOMColorSpaceDeviceN::CColorantInfo::name);
                // Passes over colorants that weren't asked for, spots that have their colour, and
                // in the first round those without a tint transform.
                if (entry == colorants.end() || !entry->components.empty() ||
                    (ownDefinition && !space->getColorant(k)->getTintTransform()))
                    continue;
                auto color = getFullTint(factory, space, k);
                color->convertToColorSpace(processSpace, eIntentRelativeColorimetric, eBPCDefault, factory);
                for (uint32_t i = 0; i < count; ++i)
                    entry->components.push_back(color->getComponentValue(i));
            }
        }
    }
    // A spot that no space defines gets a zero for each process component, so that all entries
    // have the same length.
    for (uint32_t i = count; i < colorants.size(); ++i)
        if (colorants[i].components.empty())
            colorants[i].components.resize(count);
    return IDOMColorSpaceDeviceN::createFromColorantInfo(factory, colorants, processSpace);
}

} // namespace DIZ
