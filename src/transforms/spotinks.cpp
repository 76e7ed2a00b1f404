#include "transforms/spotinks.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "dom/dombrush.h"
#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domglyphs.h"
#include "dom/domimage.h"
#include "dom/domimagebrush.h"
#include "dom/dommaskedbrush.h"
#include "dom/dompath.h"
#include "dom/domshading.h"

#include <algorithm>
#include <set>
#include <string_view>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr std::string_view noSpots[] = {"Cyan", "Magenta", "Yellow", "Black", "Red", "Green", "Blue", "All", "None"};

class CInkFinder {
public:
    CInkFinder(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& target)
        : m_factory(factory), m_target(target) {}

    void visit(IDOMNode& node) {
        if (auto* path = dynamic_cast<IDOMPathNode*>(&node)) {
            addBrush(path->getFill());
            addBrush(path->getStroke());
        } else if (auto* glyphs = dynamic_cast<IDOMGlyphs*>(&node)) {
            addBrush(glyphs->getFill());
        }
    }

    std::vector<IDOMColorSpaceDeviceN::CColorantInfo> inks;

private:
    void addBrush(const shared_ptr<IDOMBrush>& brush) {
        if (!brush || !m_brushes.insert(brush).second)
            return;
        if (auto* solid = dynamic_cast<IDOMSolidColorBrush*>(brush.get())) {
            if (const shared_ptr<IDOMColor> color = solid->getColor())
                addSpace(color->getColorSpace());
        } else if (auto* shading = dynamic_cast<IDOMShadingPatternBrush*>(brush.get())) {
            addSpace(shading->getColorSpace());
        } else if (auto* image = dynamic_cast<IDOMImageBrush*>(brush.get())) {
            try {
                if (const shared_ptr<IDOMImage> source = image->getImageSource())
                    addSpace(source->getColorSpace(m_factory));
            } catch (const IEDLError&) {
                // An image that can't be read has no inks; drawing it tells what is wrong.
            }
        }
    }

    void addSpace(const shared_ptr<IDOMColorSpace>& space) {
        if (!space || !m_spaces.insert(space).second)
            return;
        if (auto* indexed = dynamic_cast<IDOMColorSpaceIndexed*>(space.get()))
            return addSpace(indexed->getBaseSpace());
        auto* deviceN = dynamic_cast<IDOMColorSpaceDeviceN*>(space.get());
        if (!deviceN)
            return;
        for (const auto& info : deviceN->getColorantInfo(m_factory, m_target)) {
            const auto isKnown = [&](const auto& other) { return other.name == info.name; };
            if (std::find(std::begin(noSpots), std::end(noSpots), info.name) == std::end(noSpots) &&
                std::none_of(inks.begin(), inks.end(), isKnown))
                inks.push_back(info);
        }
    }

    IEDLClassFactory* const m_factory;
    const shared_ptr<IDOMColorSpace> m_target;
    std::set<shared_ptr<IDOMBrush>> m_brushes;
    std::set<shared_ptr<IDOMColorSpace>> m_spaces;
};

} // namespace

std::vector<IDOMColorSpaceDeviceN::CColorantInfo> findSpotInks(IEDLClassFactory* factory, IDOMNode& page,
                                                               const shared_ptr<IDOMColorSpace>& target) {
    CInkFinder finder(factory, target);
    page.walkTree(
        [&finder](const shared_ptr<IDOMNode>& node) {
            finder.visit(*node);
            return true;
        },
        true, true);
    return std::move(finder.inks);
}

} // namespace DrunVexa
