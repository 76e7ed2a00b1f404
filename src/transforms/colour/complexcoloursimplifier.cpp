/*
 * Reduces colours, images and shading brushes in Indexed or DeviceN spaces to simpler spaces. One
 * test, isComplex, gates all three paths, and input that does not meet it is returned as the same
 * object. Images and brushes in an all-None space become null, while colours are left entirely to
 * simplifyComplexColor.
 */
#include "transforms/colour/complexcoloursimplifier.h"

#include "transforms/colour/route.h"
#include "transforms/framework/transformcommon.h"

#include "dom/paint/domshading.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Compares pointers: a space counts as simple only if getBaseOf hands back the very same object
// and it is not DeviceN.
bool isComplex(const shared_ptr<IDOMColorSpace>& space) { return getBaseOf(space) != space || isDeviceN(space); }

class CComplexColorSimplifierTransform : public CTransform<IComplexColorSimplifierTransform> {
public:
    CComplexColorSimplifierTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.colors = true}) {}

    shared_ptr<IDOMColor> transformColor(Ref<IDOMColor> color, const State&) override {
        checkAbort();
        if (!color)
            throwError(errBadArguments);
        return isComplex(color->getColorSpace()) ? simplifyComplexColor(getFactory(), color) : color;
    }

    shared_ptr<IDOMImage> transformImage(Ref<IDOMImage> image, const State&) override {
        const shared_ptr<IDOMColorSpace> space = findColorSpace(*image);
        // An image may have no colour space, so test for null before isComplex.
        if (!space || !isComplex(space))
            return image;
        if (isAllNoneColorSpace(space))
            return nullptr;
        // Order matters: the deindexer goes first, and the DeviceN test looks at the base. Indexed
        // over DeviceN therefore gets both filters, while plain DeviceN gets only the second.
        IDOMFilteredImage::Filters filters;
        if (getBaseOf(space) != space)
            filters.push_back(IDOMImageDeindexerFilter::create(getFactory()));
        if (isDeviceN(getBaseOf(space)))
            filters.push_back(IDOMImageDeviceNToBaseFilter::create(getFactory(), false));
        return IDOMFilteredImage::createWithFilters(getFactory(), image, filters);
    }

    Brush transformShadingPatternBrush(Ref<IDOMShadingPatternBrush> brush, const State&) override {
        const shared_ptr<IDOMColorSpace> space = brush->getColorSpace();
        if (!isComplex(space))
            return brush;
        if (isAllNoneColorSpace(space))
            return nullptr;
        // Peels at most one base and one DeviceN layer: Indexed over DeviceN with a DeviceCMYK
        // alternate ends at DeviceCMYK. If the outcome is still complex, the next check throws.
        shared_ptr<IDOMColorSpace> simple = getBaseOf(space);
        if (isDeviceN(simple))
            simple = static_cast<IDOMColorSpaceDeviceN&>(*simple).getAlternateSpace();
        if (isComplex(simple))
            throwError(errGeneral,
                       "DeviceN or Indexed color space has DeviceN or Indexed color space Alternate/Underlying");
        // Convert a clone, so the brush passed in keeps its own space.
        const shared_ptr<IDOMShadingPatternBrush> copy = cloneObject(*brush, getFactory());
        copy->convertToColorSpace(getFactory(), simple, simple->getRenderingIntent(), eBPCDefault);
        return copy;
    }
};

} // namespace

shared_ptr<IComplexColorSimplifierTransform> IComplexColorSimplifierTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                                      const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CComplexColorSimplifierTransform>(root, abort);
}

} // namespace DrunVexa
