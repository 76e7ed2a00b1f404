/*
 * Opens the engine's face for the data of an OpenType font and shares it through a map of weak
 * pointers, so that the map alone doesn't keep a face alive.
 */
#include "drun/domadapter/hintedface.h"

#include "common/libfont/fontdata.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfontprogram.h"

namespace DIZ::domadapter {

std::shared_ptr<rip::face_program> CHintedFaces::open(const shared_ptr<IDOMFont>& font, uint32_t faceIndex) {
    const auto openType = dynamicCast<IDOMFontOpenType>(font);
    shared_ptr<IDOMFontSource> source = openType ? openType->getFontSource() : nullptr;
    if (const auto document = dynamicCast<IDOMFontSourceFromProgram>(source))
        source = document->getProgram();
    // A source exists only if openType does, so it can be dereferenced here.
    if (!source || forbidsHints(*openType) || forbidsHints(*source))
        return nullptr;
    const auto data = readFontData(*source);
    if (!data)
        return nullptr;
    const std::pair<const void*, uint32_t> key(data.get(), faceIndex);
    if (const auto known = m_faces.find(key); known != m_faces.end())
        if (std::shared_ptr<rip::face_program> face = known->second.lock())
            return face;
    std::shared_ptr<rip::face_program> face = rip::held_face(rip::face_program::open(data, 0, false, int(faceIndex)));
    if (!face)
        return nullptr;
    face->number_by_index();
    // Expired entries go whenever a face is added, so the map doesn't grow with fonts that are
    // gone.
    std::erase_if(m_faces, [](const auto& entry) { return entry.second.expired(); });
    m_faces[key] = face;
    return face;
}

} // namespace DIZ::domadapter
