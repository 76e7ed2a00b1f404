// Takes the characters out of text, so that it looks the same but can't be searched or copied.
#pragma once

#include "transforms/framework/customtransform.h"

namespace DrunVexa {

// Pass this implementation to ICustomTransform::create. Afterwards every glyph of a run is given by its index.
class CUnicodeStripperImplementation : public ICustomTransform::IImplementation {
public:
    explicit CUnicodeStripperImplementation(Ref<IDrunVexa> root);
    ~CUnicodeStripperImplementation() override;

    Node transformGlyphs(IImplementation* generic, Ref<DIZ::IDOMGlyphs> glyphs, bool& changed,
                         const State& state) override;

private:
    void strip(DIZ::IDOMGlyphs& run) const;

    shared_ptr<IDrunVexa> m_root; // outlives the library
    shared_ptr<DIZ::IFontLibrary> m_fontLibrary;
};

} // namespace DrunVexa
