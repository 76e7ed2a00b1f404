// Vertical text that looks alike in all readers.
#pragma once

#include "transforms/framework/customtransform.h"

namespace DrunVexa {

// Readers hang the glyphs of a sideways run from the tops that the font tells. Fonts in documents seldom tell them, and
// each reader makes up others. So where a document places such glyphs itself, each becomes an upright run in a turned
// space. The glyphs are measured by the fonts of the document: those that are made of them may have other widths.
class CUprightText : public ICustomTransform::IImplementation {
public:
    explicit CUprightText(DIZ::IEDLClassFactory* factory) : m_factory(factory) {}

    Node transformGlyphs(IImplementation* generic, Ref<DIZ::IDOMGlyphs> glyphs, bool& changed,
                         const State& state) override;
    Node transformCharPathGroup(IImplementation* generic, Ref<DIZ::IDOMCharPathGroup> group, bool& changed,
                                bool descend, const State& state) override;

private:
    DIZ::IEDLClassFactory* const m_factory;
};

} // namespace DrunVexa
