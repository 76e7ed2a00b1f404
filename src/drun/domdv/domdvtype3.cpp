#include "drun/domdv/domdvtype3.h"

#include "dom/nodes/domgroup.h"
#include "rip/graphics/gstate.h"

namespace DrunVexa {

using namespace DIZ;

shared_ptr<CDomType3GlyphDvInstance> CDomType3GlyphDvInstance::create(const shared_ptr<CDomDevice>& device,
                                                                      const rip::pdf_drawn_glyph& glyph) {
    const shared_ptr<CDomDvFont> font = device->getFont(*glyph.font);
    shared_ptr<CDomType3GlyphDvInstance> instance = new CRCObjectSingle<CDomType3GlyphDvInstance>(device);
    const rip::gstate& gs = *device->getEngineContext()->gs;
    instance->setDefaultMatrix(gs.ctm);
    instance->m_font = font;
    instance->m_code = glyph.code;
    instance->m_glyph.advance = glyph.font->simple[glyph.code].advance;
    instance->m_lentBefore = device->countLentResources();
    instance->m_root = IDOMGroup::create(instance->m_factory, font->getFontMatrix());
    instance->m_states.push_back(std::make_unique<CDomDvGState>(*instance, gs));
    instance->setBlack();
    return instance;
}

void CDomType3GlyphDvInstance::setGlyphMetrics(std::span<const float> numbers) {
    if (std::exchange(m_measured, true)) // they are those of a glyph inside this one
        return;
    if (numbers.size() == numbersOfShape)
        ignoreColours(); // The glyph takes the text's colour.
    const Matrix& m = m_font->getFontMatrix();
    // The widths that the font lists hold, whatever its procedures tell.
    if (m_glyph.advance == 0)
        m_glyph.advance = m.a * numbers[0];
    m_glyph.yAdvance = m.b * numbers[0];
}

void CDomType3GlyphDvInstance::finish() {
    CDomDvInstance::finish();
    m_glyph.colored = !m_uncoloured;
    m_glyph.bounds = m_root->getBounds(true, true); // the box that it names is wrong in many fonts
    m_font->addGlyph(m_code, m_glyph, m_root, m_device->countLentResources() != m_lentBefore);
}

} // namespace DrunVexa
