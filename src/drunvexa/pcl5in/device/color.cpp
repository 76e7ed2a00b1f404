/*
 * Compares and reads colours in their own spaces and turns them into the colours and colour spaces
 * of the page model. createColorSpace gives CMY the RGB device space, so createIndexedSpace and
 * createColor must invert CMY values as they hand them over.
 */
#include "drunvexa/pcl5in/device/color.h"

#include "controller/values/edlvector.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// The comparison is exact. Table entries can pass it because getColor turns byte 0 into 0 and byte
// 255 into 1, while 254 isn't white.
bool hasLightness(const Pcl5Color& color, float lightness) {
    const float value = color.space == eColorSpace::cmy ? 1 - lightness : lightness;
    const std::span components(color.components.data(), componentsOf(color.space));
    return std::ranges::all_of(components, [value](float component) { return component == value; });
}

} // namespace

bool Pcl5Color::isWhite() const { return hasLightness(*this, 1); }
bool Pcl5Color::isBlack() const { return hasLightness(*this, 0); }

Pcl5Color Pcl5ColorTable::getColor(size_t index) const {
    Pcl5Color color{space};
    const size_t count = componentsOf(space);
    for (size_t i = 0; i < count; ++i)
        color.components[i] = float(entries[index * count + i]) / 255;
    return color;
}

size_t Pcl5ColorTable::wrap(size_t index) const {
    if (index < size())
        return index;
    // Pens wrap over 1 to size() - 1: of 8 pens, index 8 gives 1, where a plain palette gives 0.
    return keepZero ? (index - 1) % (size() - 1) + 1 : index % size();
}

shared_ptr<IDOMColorSpace> createColorSpace(IEDLClassFactory* factory, eColorSpace space) {
    if (space == eColorSpace::k)
        return IDOMColorSpaceDeviceGray::create(factory);
    return IDOMColorSpaceDeviceRGB::create(factory);
}

shared_ptr<IDOMColorSpace> createIndexedSpace(IEDLClassFactory* factory, const Pcl5ColorTable& table) {
    CEDLVector<uint8_t> bytes;
    for (const uint8_t entry : table.entries)
        bytes.push_back(table.space == eColorSpace::cmy ? uint8_t(~entry) : entry);
    return IDOMColorSpaceIndexed::createFromTable(factory, createColorSpace(factory, table.space), bytes);
}

shared_ptr<IDOMColor> createColor(IEDLClassFactory* factory, const Pcl5Color& color) {
    // This test comes before the inversion and in the colour's own space, so CMY 1, 1, 1 becomes
    // grey 0.
    if (color.isBlack() || color.isWhite())
        return createDeviceGrayColor(factory, color.isWhite() ? 1 : 0);
    std::array<float, 3> values = color.components;
    if (color.space == eColorSpace::cmy)
        std::ranges::transform(values, values.begin(), [](float value) { return 1 - value; });
    return IDOMColor::createFromArray(factory, createColorSpace(factory, color.space), 1, values.data());
}

} // namespace DrunVexa::pcl5
