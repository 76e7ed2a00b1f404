// Takes out of an open PDF file just what is needed to draw the annotations of a page.
#pragma once

#include "drunvexa/pdfdoc/packing/objectunpacker.h"

#include <optional>

namespace DrunVexa {

// It reads neither the document's form nor appearance streams, actions or the annotations that don't print, so that a
// page costs no more than what is seen of it.
class CPrintingAnnotationUnpacker : public CObjectStoreUnpackerCommon {
public:
    CPrintingAnnotationUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity);

    // A store for each of the list's annotations that prints and may show something. Of its appearances it names the
    // normal one in its state; a widget without any has the entries that it inherits.
    CObjectStoreList unpack(const IPDFArray& annotations);

private:
    bool staysOutside(const IPDFObject& object) override;
    shared_ptr<IPDFObjectStore> unpackAnnotation(const shared_ptr<IPDFObject>& value);
    // Without a value: the annotation has no normal appearance. Null: it has none for its state.
    std::optional<shared_ptr<IPDFReference>> findAppearanceStream(const IPDFDictionary& annotation);
    void copyEntry(IPDFDictionary& copy, const CEDLString& key, const shared_ptr<IPDFObject>& value,
                   const shared_ptr<IPDFObjectStore>& store);

    int m_objectsLeft = 0; // that the current annotation may still copy
};

// The entry of a widget or of the nearest field above it that has one, as it stands there; or null.
shared_ptr<IPDFObject> findInheritedFieldEntry(IPdfObjectSource& source, const IPDFDictionary& widget,
                                               const CEDLString& key);

} // namespace DrunVexa
