// Captures one glyph of a Type 3 font, whose glyphs are drawn content.
#pragma once

#include "drun/domdv/domdvfont.h"
#include "drun/domdv/domdvinstance.h"

#include "dom/nodes/domglyph.h"

#include <span>

namespace DrunVexa {

class CDomType3GlyphDvInstance : public CDomDvInstance {
public:
    // The engine's state is that in which the glyph is drawn; its user space is that of the glyph.
    static shared_ptr<CDomType3GlyphDvInstance> create(const shared_ptr<CDomDevice>& device,
                                                       const rip::pdf_drawn_glyph& glyph);
    explicit CDomType3GlyphDvInstance(const shared_ptr<CDomDevice>& device) : CDomDvInstance(device) {}

    bool isPaint() const override { return true; }
    void setGlyphMetrics(std::span<const float> numbers) override;
    void finish() override;

private:
    shared_ptr<CDomDvFont> m_font;
    uint32_t m_code = 0;
    bool m_measured = false;
    uint64_t m_lentBefore = 0; // The content around had lent so much when the capture began.
    DIZ::IDOMGlyph::Data m_glyph;
};

} // namespace DrunVexa
