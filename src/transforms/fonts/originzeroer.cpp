/*
 * Turns the OriginY of a glyph run into a shift in front of the run's transform, once the base
 * class has dealt with the run.
 */
#include "transforms/fonts/originzeroer.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CGlyphOriginZeroerTransform : public CTransform<IGlyphOriginZeroerTransform> {
public:
    using CTransform::CTransform;

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        if (!CTransform::transformGlyphs(glyphs, changed, state))
            return nullptr;
        if (const double y = glyphs->getOriginY(); y != 0) {
            // The shift must act before the run's own transform, as OriginY is measured in the
            // run's space. With an OriginY of 12 and a scale of 2, both ways lower the baseline by
            // 24.
            prependRunTransform(getFactory(), *glyphs, {1, 0, 0, 1, 0, y});
            glyphs->setOriginY(0);
            changed = true;
        }
        return glyphs;
    }
};

} // namespace

shared_ptr<IGlyphOriginZeroerTransform> IGlyphOriginZeroerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                            const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CGlyphOriginZeroerTransform>(root, abort);
}

} // namespace DrunVexa
