// This keeps the appearances of one annotation in step with its appearance dictionary (/AP).
#pragma once

#include "drunvexa/annotation.h"

namespace DrunVexa {

// The store that is passed is the annotation's. The list has no lock; the annotation serialises access.
class CAppearanceList {
public:
    using eType = IAnnotationAppearance::eAppearanceType;

    // Reads /AP. A stream for which the catalogue has no form is skipped.
    void read(DIZ::IEDLClassFactory* factory, DIZ::IDOMCatalog& catalog, IPDFObjectStore& store);
    CAppearanceList clone() const;

    const IAnnotation::Appearances& getAll() const { return m_appearances; }
    // Returns the appearance of exactly this type and state, or null.
    shared_ptr<IAnnotationAppearance> find(eType type, const CEDLString& state) const;
    // Does the same, but an appearance without a state matches every state.
    shared_ptr<IAnnotationAppearance> findShown(eType type, const CEDLString& state) const;
    void add(DIZ::IEDLClassFactory* factory, IPDFObjectStore& store,
             const shared_ptr<IAnnotationAppearance>& appearance);
    void clear() { m_appearances.clear(); }
    // Replaces each appearance by one whose form is rotated by the matrix.
    void turn(DIZ::IEDLClassFactory* factory, IPDFObjectStore& store, const DIZ::Matrix& turn);

private:
    IAnnotation::Appearances m_appearances;
};

// Does what createPlacedGroup does. If nobody else has the appearance, nor its form, the group gets their content and
// no copy of it.
shared_ptr<DIZ::IDOMGroup> takePlacedGroup(shared_ptr<IAnnotationAppearance> appearance, const DIZ::Rect& rect);

// Returns the references of all appearance streams that the annotation in the store names.
std::vector<CPDFReference> listAppearanceStreams(IPDFObjectStore& store);

// Returns the names of the states in which the annotation in the store can be. Some writers only name them, and leave
// the drawing to viewers.
std::vector<CEDLString> listAppearanceStates(IPDFObjectStore& store);
std::vector<CEDLString> listAppearanceStates(const IPDFDictionary& appearances);

// Some writers give a ticked check box a state that it has no picture for. Returns the state that is meant: the only
// one besides "Off", or an empty name if there are several. This holds only for a box with a name of its own. Where
// several share a field, the state may be that of another.
CEDLString findTickedState(std::vector<CEDLString> states);

} // namespace DrunVexa
