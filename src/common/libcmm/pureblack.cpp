/*
 * Recognises colours that are nothing but black and carries them into another space as black,
 * where a plain conversion could mix them from several inks. preserveBlack asks isPureBlack first.
 * If it returns false the colour is unchanged, and converting it is left to the caller.
 */
#include "common/libcmm/complexcolor.h"

#include "common/support/simplecolor.h"
#include "controller/edlerror.h"
#include "dom/paint/domcolor.h"

namespace DIZ {

namespace {

// The comparison is exact, so a gray of 0.001 isn't black.
bool hasValues(const IDOMColor& color, std::initializer_list<float> values) {
    uint32_t index = 0;
    for (float value : values)
        if (color.getComponentValue(index++) != value)
            return false;
    return true;
}

bool isLab(const shared_ptr<IDOMColorSpace>& space) {
    auto icc = dynamicCast<IDOMColorSpaceICCBased>(space);
    return icc && icc->isLab();
}

// Tells whether the values mean black in a gray, RGB or CMYK space.
bool isBlackValue(const IDOMColor& color) {
    switch (color.getColorSpace()->getNumComponents()) {
    case 1:
        return hasValues(color, {0});
    case 3:
        return hasValues(color, {0, 0, 0});
    case 4:
        return hasValues(color, {0, 0, 0, 1});
    default:
        return false;
    }
}

// Makes white of a pure black colour, in its own space.
void takeBlackOut(IDOMColor& color) {
    // CMYK black has no other ink, so removing the last component is enough. Gray and RGB become
    // white with all ones.
    const uint8_t count = color.getColorSpace()->getNumComponents();
    if (count == 4)
        return color.setComponentValue(3, 0);
    for (uint8_t i = 0; i < count; ++i)
        color.setComponentValue(i, 1);
}

} // namespace

bool isPureBlack(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color) {
    if (!factory || !color)
        throwError(errBadArguments);
    const shared_ptr<IDOMColorSpace>& space = color->getColorSpace();
    switch (space->getColorSpaceType()) {
    case eColorSpaceICCBased:
        return !isLab(space) && isBlackValue(*color);
    case eColorSpaceIndexed:
        // An index says nothing by itself, so the colour that it stands for is judged.
        return isPureBlack(factory, deindexColor(factory, color));
    case eColorSpaceDeviceN: {
        bool hasBlack = false;
        for (uint8_t i = 0; i < space->getNumComponents(); ++i) {
            // Black must be full and all other inks absent: "Black" 1 with "Gold" 0 passes, with
            // "Gold" 0.2 it doesn't.
            const bool black = space->getColorantName(i) == "Black";
            if (color->getComponentValue(i) != (black ? 1.0f : 0.0f))
                return false;
            hasBlack = hasBlack || black;
        }
        return hasBlack;
    }
    case eColorSpaceLAB:
    // Three zeros would pass as black below, but in CMY they mean no ink.
    case eColorSpaceDeviceCMY:
        return false;
    default:
        return isBlackValue(*color);
    }
}

bool preserveBlack(IEDLClassFactory* factory, shared_ptr<IDOMColor>& color,
                   const IDOMImageSpotMergerFilter::CProcessConversion& step) {
    if (!step.space)
        throwError(errBadArguments);
    if (!isPureBlack(factory, color))
        return false;
    if (!isSimpleColorSpace(*step.space) || step.space->getColorSpaceType() == eColorSpaceDeviceCMY ||
        isLab(step.space))
        return false;

    const float alpha = color->getAlpha();
    const uint8_t count = step.space->getNumComponents();
    if (count == 1 || count == 3) {
        // Zeros are black in both gray and RGB.
        color = IDOMColor::createFromVector(factory, step.space, alpha, CEDLVector<float>(count));
        return true;
    }
    if (count != 4)
        throwError(errGeneral, "Internal Error: Unexpected number of target color components for pure black");
    auto black = deindexColor(factory, color);
    // These inks have no white to convert, so the result is plain black ink.
    if (black->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceN) {
        color = IDOMColor::createFourComponent(factory, step.space, alpha, 0, 0, 0, 1);
        return true;
    }
    // The result is white, as the conversion makes it, with black ink on top.
    CEDLVector<float> values(black->getColorSpace()->getNumComponents());
    // A new colour is made because the steps below change it in place, and others may share the
    // old one. RGB 0, 0, 0 becomes 1, 1, 1, is converted, and then gets full black.
    color = IDOMColor::createFromVector(factory, black->getColorSpace(), alpha, values);
    takeBlackOut(*color);
    color->convertToColorSpace(step.space, step.intent, step.blackPointCompensation, factory);
    color->setComponentValue(3, 1);
    return true;
}

} // namespace DIZ
