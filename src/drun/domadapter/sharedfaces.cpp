/*
 * Opens a font program once and hands the same face to whoever asks while it is in use. The table
 * holds only weak pointers, so a face goes with its last user. openForHints builds on open, but
 * answers with null where open reports an unreadable font.
 */
#include "drun/domadapter/sharedfaces.h"

#include "common/libfont/fontdata.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfontprogram.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domdv/domdvopentype.h"

namespace DIZ::domadapter {

std::shared_ptr<CSharedFace> CSharedFaces::open(IDOMFontSource& source, uint32_t faceIndex) {
    uint64_t key = 0;
    if (!source.hash(key))
        throwError(errFontProcessing);
    // The index joins the key because the faces of a collection share one source.
    hashValue(faceIndex, key);
    if (const auto known = m_faces.find(key); known != m_faces.end())
        if (std::shared_ptr<CSharedFace> face = known->second.lock())
            return face;
    const auto face = std::make_shared<CSharedFace>(DrunVexa::openFace(source, faceIndex));
    face->program->number_by_index();
    // Dead entries are swept only when a face is added.
    std::erase_if(m_faces, [](const auto& entry) { return entry.second.expired(); });
    m_faces[key] = face;
    return face;
}

std::shared_ptr<rip::face_program> CSharedFaces::openForHints(const shared_ptr<IDOMFont>& font, uint32_t faceIndex) {
    const auto openType = dynamicCast<IDOMFontOpenType>(font);
    shared_ptr<IDOMFontSource> source = openType ? openType->getFontSource() : nullptr;
    if (const auto document = dynamicCast<IDOMFontSourceFromProgram>(source))
        source = document->getProgram();
    if (!source || forbidsHints(*openType) || forbidsHints(*source))
        return nullptr;
    try {
        const std::shared_ptr<CSharedFace> face = open(*source, faceIndex);
        // The pointer leads to the program but shares ownership of the whole face, so the face
        // stays alive and can be found in the table.
        return {face, face->program.get()};
    } catch (const IEDLError& error) {
        if (error.getErrorCode() != errFontProcessing && error.getErrorCode() != errIO)
            throw;
        return nullptr;
    }
}

} // namespace DIZ::domadapter
