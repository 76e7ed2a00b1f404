/*
 * Checks or strips the TrueType instructions of the OpenType fonts that the transform framework
 * passes in. The mode is fixed at construction: a check either gives back the same font or raises
 * an error, while stripping may give back another font together with its face index. Fonts without
 * a 'glyf' table go through untouched.
 */
#include "transforms/fonts/hintprocessor.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

#include "common/libfont/fieldstream.h"
#include "controller/attempt.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CTrueTypeHintProcessor : public CTransform<ITrueTypeHintProcessorTransform> {
public:
    CTrueTypeHintProcessor(Ref<IDrunVexa> root, eMode mode, Ref<IAbort> abort)
        : CTransform(root, abort, {.openTypeFonts = true, .type3Fonts = true}), m_mode(mode) {}

    Font transformOpenTypeFont(Ref<IDOMFontOpenType> font, uint32_t& faceIndex, const State&) override {
        const auto isTrueType = [&] {
            return font->getFontOpenTypeTableAccessor(faceIndex)->hasTable(DIZ::Font::tagOf("glyf"));
        };
        if (!attempt(isTrueType))
            return font;
        if (m_mode == eValidate) {
            // Validation never replaces the font: it ends in an error, or the font goes on as it
            // came.
            if (attempt([&] { return !font->validateInstructions(getFactory(), faceIndex); }))
                throwError(errTrueTypeInstructions);
            return font;
        }
        // The last argument is true for eStripAllGlyphs alone, which is how an unlisted mode comes
        // to mean the milder stripping.
        const auto stripped =
            attempt([&] { return font->stripInstructions(getFactory(), faceIndex, m_mode == eStripAllGlyphs); });
        if (!stripped || stripped == font)
            return font;
        // The index is passed by reference and has to fit the font that is returned. If face 2 of
        // a collection was stripped, the caller goes on with face 0 of the new font.
        faceIndex = 0;
        return stripped;
    }

private:
    const eMode m_mode;
};

} // namespace

shared_ptr<ITrueTypeHintProcessorTransform> ITrueTypeHintProcessorTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                                    eMode mode,
                                                                                    const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CTrueTypeHintProcessor>(root, mode, abort);
}

} // namespace DrunVexa
