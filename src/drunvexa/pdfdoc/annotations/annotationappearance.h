// The appearances of one annotation, and the dictionary (/AP) that mirrors them.
#pragma once

#include "drunvexa/annotation.h"

namespace DrunVexa {

// The store is the annotation's; its owner serialises access.
class CAppearanceList {
public:
    using eType = IAnnotationAppearance::eAppearanceType;

    // Streams of which the catalogue has no form are passed over.
    void read(DIZ::IEDLClassFactory* factory, DIZ::IDOMCatalog& catalog, IPDFObjectStore& store);
    CAppearanceList clone() const;

    const IAnnotation::Appearances& getAll() const { return m_appearances; }
    shared_ptr<IAnnotationAppearance> find(eType type, const CEDLString& state) const; // or null
    // The same, but one without a state is shown in every state.
    shared_ptr<IAnnotationAppearance> findShown(eType type, const CEDLString& state) const;
    void add(DIZ::IEDLClassFactory* factory, IPDFObjectStore& store,
             const shared_ptr<IAnnotationAppearance>& appearance);
    void clear() { m_appearances.clear(); }
    // Replaces each by one whose form is turned.
    void turn(DIZ::IEDLClassFactory* factory, IPDFObjectStore& store, const DIZ::Matrix& turn);

private:
    IAnnotation::Appearances m_appearances;
};

// The references to all appearance streams that an annotation's dictionary names.
std::vector<CPDFReference> listAppearanceStreams(IPDFObjectStore& store);

} // namespace DrunVexa
