// Font programs as the engine has read them. Fonts over the same program share them, as some writers give each word a
// font of its own.
#pragma once

#include "dom/domtypes.h"
#include "rip/fonts/program.h"

#include <memory>
#include <unordered_map>

namespace DIZ::domadapter {

struct CDictBuilder;

struct CSharedFace {
    rip::held_face program; // Its glyphs go by their indices.
    // In written documents, these are the glyphs by their names. There are none until somebody asks.
    std::shared_ptr<const CDictBuilder> charStrings;
};

// One engine instance has these.
class CSharedFaces {
public:
    // Throws errFontProcessing for a font that the engine can't read.
    std::shared_ptr<CSharedFace> open(IDOMFontSource& source, uint32_t faceIndex);
    // Returns the program that fits the font's glyphs to the pixels as its hints say. It is null for a font that must
    // not be hinted, and for one that the engine can't read.
    std::shared_ptr<rip::face_program> openForHints(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);

private:
    // These faces are in use. The keys are hashes of their sources and indices.
    std::unordered_map<uint64_t, std::weak_ptr<CSharedFace>> m_faces;
};

} // namespace DIZ::domadapter
