// The catalogue tells which DOMid stands for which URI, PDF object or page-model object.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Each operation is atomic. The catalogue keeps an object alive until releaseObject is called for it.
class IDOMCatalog : public IEDLObject {
public:
    // These return the ID of a PDF object or of a URI, and make a new one if it has none yet.
    virtual DOMid registerReference(uint32_t objectNumber, uint32_t generation) = 0;
    virtual DOMid registerURI(const CEDLString& uri) = 0;
    // Attaches an object to an ID. Like releaseObject, getObject and getURI, it needs a registered ID to return true.
    virtual bool setObject(DOMid id, const shared_ptr<IEDLObject>& object) = 0;
    // Makes the PDF object go by this ID, which needn't be registered but must not be 0. If it had another ID before,
    // the object attached to that one is released.
    virtual bool bindReference(DOMid id, uint32_t objectNumber, uint32_t generation) = 0;
    virtual bool releaseObject(DOMid id) = 0;
    virtual bool getObject(DOMid id, shared_ptr<IEDLObject>& object) const = 0; // The object may be null.
    virtual bool getURI(DOMid id, CEDLString& uri) const = 0;
    // These return 0 if the URI or PDF object has no ID and `create` is false.
    virtual DOMid lookupURI(const CEDLString& uri, bool create) = 0;
    virtual DOMid lookupReference(uint32_t objectNumber, uint32_t generation, bool create) = 0;
    // Returns the IDs in the order of their creation, and 0 beyond the last one.
    virtual DOMid getIDAt(uint32_t index) const = 0;
    virtual uint32_t getEntryCount() const = 0;
    // Returns the URI under which a PDF object is entered, such as "EDLDOMid_12_0".
    virtual CEDLString formatReferenceURI(uint32_t objectNumber, uint32_t generation) const = 0;
};

} // namespace DIZ
