// Property elements such as Path.Fill: their one child goes into a field of the record of the element that they stand
// in.
#pragma once

#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// The context of an element whose object is made from the record T::Data.
template<class T> class CRecordContext : public CXPSProcContext {
public:
    using CXPSProcContext::CXPSProcContext;
    typename T::Data data;
    bool transformSet = false; // An attribute has set the transform.
};

// These throw errPropertySetTwice when an attribute has set the field.
XPSContext startProperty(DizName element, shared_ptr<IDOMBrush>& field, bool transformSet);
XPSContext startProperty(DizName element, shared_ptr<IDOMPathGeometry>& field, bool transformSet);
XPSContext startProperty(DizName element, Matrix& field, bool transformSet);

template<class T, auto field> XPSContext startPropertyOf(CXPSProcessor& processor, CAttributeReader& attributes) {
    auto* owner = processor.getParent<CRecordContext<T>>();
    return owner ? startProperty(attributes.getElement(), owner->data.*field, owner->transformSet) : nullptr;
}

// Makes the row of an element table, as in propertyElement<IDOMPathNode, &IDOMPathNode::Data::fill>(names.Path_Fill).
template<class T, auto field> DizElmFunc propertyElement(DizName name) {
    return CXPSProcessor::element<startPropertyOf<T, field>>(name);
}

} // namespace DIZ
