// Makes the page model's classes known to the class factory.
#pragma once

#include "controller/edlclassfactory.h"

namespace DIZ {

// Registers the classes with the default factory. Returns false if there is none.
bool registerDOMClasses(IEDLMetaFactory* metaFactory);
void registerDOMClasses(IEDLClassFactory& factory);

// Each source file lists its own classes, and domregister.cpp joins the lists.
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

// This is the create function of a class that remembers the factory that made it.
template<class T> shared_ptr<IEDLObject> createWithFactory(CClassParams*, IEDLClassFactory* factory) {
    auto* object = new CRCObjectSingle<T>;
    shared_ptr<IEDLObject> result(object);
    object->setClassFactory(factory);
    return result;
}

// This is the create function of a class that remembers its factory and is initialised from the record, if one is
// given.
template<class T> shared_ptr<IEDLObject> createWithRecord(CClassParams* params, IEDLClassFactory* factory) {
    auto* object = new CRCObjectSingle<T>;
    shared_ptr<IEDLObject> result(object);
    object->setFactory(factory);
    return !params || object->init(params) ? result : nullptr;
}

} // namespace DIZ
