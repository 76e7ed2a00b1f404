// The engine's own reading of a font, which fits glyphs to the pixels as the font's hints say.
#pragma once

#include "dom/domtypes.h"
#include "rip/fonts/program.h"

#include <map>
#include <memory>

namespace DIZ::domadapter {

// One engine instance has these. Fonts over the same program share its face, as a document may have thousands of them.
class CHintedFaces {
public:
    // Returns null for a font that must not be hinted, and for one that the engine can't read. Glyphs go by their
    // indices.
    std::shared_ptr<rip::face_program> open(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);

private:
    // The keys are the addresses of the data, which a face keeps, and indices in them.
    std::map<std::pair<const void*, uint32_t>, std::weak_ptr<rip::face_program>> m_faces;
};

} // namespace DIZ::domadapter
