#include "drun/domadapter/hintedface.h"

#include "common/libfont/fontdata.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfontprogram.h"

namespace DIZ::domadapter {

rip::held_face openHintedFace(const shared_ptr<IDOMFont>& font, uint32_t faceIndex) {
    const auto openType = dynamicCast<IDOMFontOpenType>(font);
    shared_ptr<IDOMFontSource> source = openType ? openType->getFontSource() : nullptr;
    if (const auto document = dynamicCast<IDOMFontSourceFromProgram>(source))
        source = document->getProgram();
    if (!source || forbidsHints(*openType) || forbidsHints(*source))
        return nullptr;
    const auto data = readFontData(*source);
    rip::held_face face(data ? rip::face_program::open(data, 0, false, int(faceIndex)) : nullptr);
    if (face)
        face->number_by_index();
    return face;
}

} // namespace DIZ::domadapter
