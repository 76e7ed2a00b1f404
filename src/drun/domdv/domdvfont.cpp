#include "drun/domdv/domdvfont.h"

#include "drun/domdv/domdvdevice.h"

#include "controller/edlhash.h"
#include "controller/edlstream.h"
#include "dom/domfontopentype.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/program.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/names.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/pdf/fonts.h"

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::ps_value;
using rip::operator""_n;

CDomDvFont::CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, ps_value dictionary)
    : m_font(device.getDOMFont(font)) {
    const rip::ps_dict* dict = rip::ps_is_dict(dictionary) ? dictionary.as<rip::ps_dict>() : nullptr;
    const bool simple = !font.codes;
    if (dict) {
        const ps_holder toUnicode(device.getEngineContext(), device.getEntry(dict, "ToUnicode"_n));
        m_toUnicode = device.makeToUnicode(toUnicode.get(), simple);
    }
    if (simple)
        readEncoding(device, font, dict);
}

CDomDvFont::~CDomDvFont() = default;

void CDomDvFont::readEncoding(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary) {
    rip::rip_context* ctx = device.getEngineContext();
    // What the program calls its glyphs, unless the document says more.
    if (auto* program = dynamic_cast<rip::face_program*>(font.record->program); program && program->has_glyph_names())
        for (size_t code = 0; code < 256; ++code)
            if (const uint32_t glyph = font.simple[code].glyph)
                m_characters[code] = rip::unicode_of_glyph(ctx, rip::ps_name_intern(ctx, program->glyph_name(glyph)));
    if (!dictionary)
        return;
    const ps_holder given(ctx, device.getEntry(dictionary, "Encoding"_n));
    const rip::ps_dict* details = rip::ps_is_dict(given.get()) ? given.get().as<rip::ps_dict>() : nullptr;
    const ps_holder base(ctx, details ? device.getEntry(details, "BaseEncoding"_n) : rip::ps_ref(given.get()));
    const rip::encoding* names = base.get().is_name() ? rip::encoding_named(ctx, base.get().literal()) : nullptr;
    for (size_t code = 0; names && code < names->size(); ++code)
        if (const char32_t character = rip::unicode_of_glyph(ctx, (*names)[code]))
            m_characters[code] = character;
    if (!details)
        return;
    const ps_holder differences(ctx, device.getEntry(details, "Differences"_n));
    if (!rip::ps_is_array(differences.get()))
        return;
    int64_t code = 0;
    for (ps_value item : *differences.get().as<rip::ps_array>()) {
        const ps_holder resolved(ctx, device.resolve(item));
        if (resolved.get().is_int())
            code = resolved.get().integer();
        else if (resolved.get().is_name() && code >= 0 && code < 256)
            m_characters[size_t(code++)] = rip::unicode_of_glyph(ctx, resolved.get().literal());
    }
}

CEDLU32String CDomDvFont::getUnicode(uint32_t code) const {
    if (m_toUnicode)
        if (CEDLU32String text = m_toUnicode->lookupUnicode(code); !text.empty())
            return text;
    const char32_t character = code < m_characters.size() ? m_characters[code] : 0;
    return character ? CEDLU32String(1, character) : CEDLU32String();
}

// ----- the device's part

// Documents hold one program under many font dictionaries.
shared_ptr<IDOMFont> CDomDevice::getDOMFont(const rip::pdf_font_data& font) {
    const auto* program = dynamic_cast<const rip::face_program*>(font.record->program);
    if (!program)
        return nullptr;
    const std::span<const uint8_t> bytes = program->data();
    uint64_t key = 0;
    hashBytes(bytes.data(), uint32_t(bytes.size()), key);
    shared_ptr<IDOMFont>& known = m_domFonts[key];
    if (!known) {
        IDOMFontOpenType::Data data;
        data.fontSource = IDOMFontSourceFromStream::create(
            m_factory, IInputStream::createFromMemory(m_factory, bytes.data(), int64_t(bytes.size()), true, false));
        data.embedded = font.embedded;
        data.name = font.name;
        known = IDOMFontOpenType::createFromData(m_factory, data);
    }
    return known;
}

shared_ptr<CDomDvFont> CDomDevice::getFont(const rip::pdf_font_data& font, ps_value dictionary) {
    shared_ptr<CDomDvFont>& known = m_fonts[font.record->serial];
    if (!known)
        known = new CRCObjectSingle<CDomDvFont>(*this, font, dictionary);
    return known;
}

} // namespace DrunVexa
