// The catalogue: which DOMid stands for which URI, PDF object or page-model object.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Each operation is atomic. It keeps every object given to it until that is released or the catalogue dies.
class IDOMCatalog : public IEDLObject {
public:
    // The id of a URI or a PDF object (number, generation), made when there is none.
    virtual DOMid registerReference(uint32_t objectNumber, uint32_t generation) = 0;
    virtual DOMid registerURI(const CEDLString& uri) = 0;
    // False for an unknown id, here and below.
    virtual bool setObject(DOMid id, const shared_ptr<IEDLObject>& object) = 0;
    // Gives the PDF object this id. One that it had before loses its object.
    virtual bool bindReference(DOMid id, uint32_t objectNumber, uint32_t generation) = 0;
    virtual bool releaseObject(DOMid id) = 0;
    virtual bool getObject(DOMid id, shared_ptr<IEDLObject>& object) const = 0; // which may be null
    virtual bool getURI(DOMid id, CEDLString& uri) const = 0;
    // 0 when unknown and not to be created.
    virtual DOMid lookupURI(const CEDLString& uri, bool create) = 0;
    virtual DOMid lookupReference(uint32_t objectNumber, uint32_t generation, bool create) = 0;
    virtual DOMid getIDAt(uint32_t index) const = 0; // in order of creation; 0 beyond the last
    virtual uint32_t getEntryCount() const = 0;
    // "EDLDOMid_12_0": how PDF objects are entered.
    virtual CEDLString formatReferenceURI(uint32_t objectNumber, uint32_t generation) const = 0;
};

} // namespace DIZ
