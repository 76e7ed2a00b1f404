// This takes out of an open PDF file just what is needed to draw the annotations of a page.
#pragma once

#include "drunvexa/pdfdoc/forms/fieldtext.h"
#include "drunvexa/pdfdoc/packing/objectunpacker.h"

#include <optional>

namespace DrunVexa {

// The unpacker reads neither the document's form, nor appearance streams, actions or annotations that don't print, so
// that a page costs no more than what is seen of it.
class CPrintingAnnotationUnpacker : public CObjectStoreUnpackerCommon {
public:
    CPrintingAnnotationUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                                const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity);

    // Returns a store for each annotation from `first` to before `end` that prints and may show something. The copy
    // names only the normal appearance of the current state. A widget gets the entries that it inherits if it has no
    // appearances, or if the form says that its fields need new ones.
    CObjectStoreList unpack(const IPDFArray& annotations, uint32_t first, uint32_t end);

private:
    bool staysOutside(const IPDFObject& object) override;
    shared_ptr<IPDFObjectStore> unpackAnnotation(const shared_ptr<IPDFObject>& value);
    // Programs that leave the drawing of a form to viewers may give its radio buttons no state, and only a picture of
    // the chosen one that isn't meant to be seen. This returns the state of such a button, which has to be drawn, or
    // null.
    shared_ptr<IPDFName> findUndrawnRadioState(const IPDFDictionary& annotation, CInheritedFieldEntries& entries);
    // Returns the state that the value of a button's field names. It is Off for a field without a value.
    CEDLString findStateByValue(CInheritedFieldEntries& entries);
    // Returns no value if the annotation has no normal appearance, and null if it has none for its current state.
    std::optional<shared_ptr<IPDFReference>> findAppearanceStream(const IPDFDictionary& annotation,
                                                                  CInheritedFieldEntries& entries);
    shared_ptr<IPDFDictionary> findForm();
    bool fieldsNeedAppearances();
    // The copy of a widget has no form to ask for its text's font, colour and alignment. It names the font as the font
    // itself does, and has resources of its own that refer to an embedded one.
    void completeFromForm(IPDFDictionary& copy, const shared_ptr<IPDFObjectStore>& store);
    void copyEntry(IPDFDictionary& copy, const CEDLString& key, const shared_ptr<IPDFObject>& value,
                   const shared_ptr<IPDFObjectStore>& store);

    bool m_entryFollows = false; // The next object that is copied is what an entry of the annotation refers to.
};

} // namespace DrunVexa
