// Makes the page model's classes known to the class factory.
#pragma once

#include "controller/edlclassfactory.h"

namespace DIZ {

// Into the default factory; false when there is none.
bool registerDOMClasses(IEDLMetaFactory* metaFactory);
void registerDOMClasses(IEDLClassFactory& factory);

// Each source lists the classes it has; domregister.cpp joins the lists.
using CDOMClasses = std::span<const CClassRow>;
CDOMClasses pageClasses();
CDOMClasses groupClasses();
CDOMClasses canvasClasses();
CDOMClasses charPathGroupClasses();
CDOMClasses formClasses();
CDOMClasses rootClasses();
CDOMClasses tileClasses();
CDOMClasses documentClasses();
CDOMClasses catalogClasses();
CDOMClasses sequenceClasses();
CDOMClasses outlineClasses();
CDOMClasses targetClasses();
CDOMClasses metadataClasses();
CDOMClasses annotationClasses();
CDOMClasses annotationManagerClasses();
CDOMClasses jobTicketClasses();
CDOMClasses securityClasses();
CDOMClasses pathClasses();
CDOMClasses geometryClasses();
CDOMClasses compactGeometryClasses();
CDOMClasses geometryBuilderClasses();
CDOMClasses shapeClasses();
CDOMClasses matrixClasses();
CDOMClasses colorSpaceClasses();
CDOMClasses deviceNClasses();
CDOMClasses colorClasses();
CDOMClasses functionClasses();
CDOMClasses brushClasses();
CDOMClasses imageBrushClasses();
CDOMClasses visualBrushClasses();
CDOMClasses tilingBrushClasses();
CDOMClasses maskedBrushClasses();
CDOMClasses gradientClasses();
CDOMClasses shadingClasses();
CDOMClasses meshShadingClasses();
CDOMClasses resourceClasses();
CDOMClasses imageClasses();
CDOMClasses derivedImageClasses();
CDOMClasses pdfImageClasses();
CDOMClasses imageFilterClasses();
CDOMClasses iccProfileClasses();
CDOMClasses glyphsClasses();
CDOMClasses glyphClasses();
CDOMClasses fontOpenTypeClasses();
CDOMClasses fontType3Classes();
CDOMClasses fontSourceClasses();
CDOMClasses filterClasses();

// Create function of a class that keeps the factory it was made by.
template<class T> shared_ptr<IEDLObject> createWithFactory(CClassParams*, IEDLClassFactory* factory) {
    auto* object = new CRCObjectSingle<T>;
    shared_ptr<IEDLObject> result(object);
    object->setClassFactory(factory);
    return result;
}

// Create function of a resource or the like: it is told its factory, and takes the record that is given to it.
template<class T> shared_ptr<IEDLObject> createWithRecord(CClassParams* params, IEDLClassFactory* factory) {
    auto* object = new CRCObjectSingle<T>;
    shared_ptr<IEDLObject> result(object);
    object->setFactory(factory);
    return !params || object->init(params) ? result : nullptr;
}

} // namespace DIZ
