#include "dom/domregister.h"

#include "common/libcmm/colormanager.h"
#include "common/libfont/fontlibrary.h"
#include "dom/domclassid.h"

namespace DIZ {

static CDOMClasses (*const classLists[])() = {
    pageClasses,
    groupClasses,
    canvasClasses,
    charPathGroupClasses,
    formClasses,
    rootClasses,
    tileClasses,
    documentClasses,
    catalogClasses,
    sequenceClasses,
    outlineClasses,
    targetClasses,
    metadataClasses,
    annotationClasses,
    annotationManagerClasses,
    jobTicketClasses,
    securityClasses,
    pathClasses,
    geometryClasses,
    compactGeometryClasses,
    geometryBuilderClasses,
    shapeClasses,
    matrixClasses,
    colorSpaceClasses,
    deviceNClasses,
    colorClasses,
    functionClasses,
    brushClasses,
    imageBrushClasses,
    visualBrushClasses,
    tilingBrushClasses,
    maskedBrushClasses,
    gradientClasses,
    shadingClasses,
    meshShadingClasses,
    resourceClasses,
    imageClasses,
    derivedImageClasses,
    pdfImageClasses,
    imageFilterClasses,
    iccProfileClasses,
    glyphsClasses,
    glyphClasses,
    fontOpenTypeClasses,
    fontType3Classes,
    fontSourceClasses,
    filterClasses,
};

// Spaces without parameters: each factory has one object of each.
static constexpr CClassID singletons[] = {
    classid::CDOMColorSpaceDeviceRGB, classid::CDOMColorSpaceDeviceGray, classid::CDOMColorSpaceDeviceCMYK,
    classid::CDOMColorSpaceDeviceCMY, classid::CDOMColorSpacesRGB,       classid::CDOMColorSpacesGray,
    classid::CDOMColorSpacescRGB,
};

void registerDOMClasses(IEDLClassFactory& factory) {
    for (CDOMClasses (*classes)() : classLists)
        factory.registerClasses(classes());
    for (const CClassID& id : singletons)
        factory.registerSingleton(id);
    registerColorManager(factory);
    registerFontLibrary(factory);
}

bool registerDOMClasses(IEDLMetaFactory* metaFactory) {
    IEDLClassFactory* factory = metaFactory ? metaFactory->getClassFactory(1, 0, 0, true) : nullptr;
    if (factory)
        registerDOMClasses(*factory);
    return factory;
}

} // namespace DIZ
