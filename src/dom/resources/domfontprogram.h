// The source of a font that a document holds as a bare program: Type 1, CFF, or TrueType without its naming tables.
#pragma once

#include "dom/resources/domfontsource.h"

namespace DIZ {

// getStream delivers a complete OpenType file, which is built when it is first asked for. Drawing doesn't need it.
class IDOMFontSourceFromProgram : public IDOMFontSource {
public:
    // Returns the bare program. Its glyphs have the same indices as those of the complete file.
    virtual const shared_ptr<IDOMFontSource>& getProgram() const = 0;
    virtual bool hasTrueTypeOutlines() const = 0;
    // Lets go of the complete file until somebody asks for it again.
    virtual void releaseFile() = 0;
    // Returns the embedding rights that the complete file has, without building it.
    virtual uint16_t getFsType() const = 0;
};

} // namespace DIZ
