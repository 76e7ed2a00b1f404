#include "drun/domdv/domdvfont.h"

#include "drun/domdv/domdvdevice.h"

#include "common/libfont/fontlibrary.h"
#include "controller/edlerror.h"
#include "controller/edlhash.h"
#include "controller/edlstream.h"
#include "dom/domclassid.h"
#include "dom/domfontopentype.h"
#include "dom/domfonttype3.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/program.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/names.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/pdf/fonts.h"

#include <algorithm>
#include <numeric>

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::ps_value;
using rip::operator""_n;

CDomDvFont::CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, ps_value dictionary)
    : m_factory(device.getClassFactory()) {
    const rip::ps_dict* dict = rip::ps_is_dict(dictionary) ? dictionary.as<rip::ps_dict>() : nullptr;
    if (font.type3)
        makeType3Font(device, font, dict);
    else
        m_font = device.getDOMFont(font);
    const bool simple = !font.codes;
    if (dict) {
        const ps_holder toUnicode(device.getEngineContext(), device.getEntry(dict, "ToUnicode"_n));
        m_toUnicode = device.makeToUnicode(toUnicode.get(), simple);
    }
    if (simple)
        readEncoding(device, font, dict);
}

CDomDvFont::~CDomDvFont() = default;

const shared_ptr<IDOMFont>& CDomDvFont::getFallbackFont(CDomDevice& device, const rip::pdf_font_data& font) {
    if (!m_fallback)
        m_fallback = device.getDOMFont(font, true);
    return m_fallback;
}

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
    if (details)
        readDifferences(device, *details);
    // Fonts that are drawn may call their glyphs anything: then the codes are the text.
    if (font.type3 && std::ranges::all_of(m_characters, [](char32_t c) { return c == 0; }))
        std::iota(m_characters.begin(), m_characters.end(), char32_t(0));
}

void CDomDvFont::readDifferences(CDomDevice& device, const rip::ps_dict& encoding) {
    rip::rip_context* ctx = device.getEngineContext();
    const ps_holder differences(ctx, device.getEntry(&encoding, "Differences"_n));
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

void CDomDvFont::makeType3Font(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary) {
    const rip::rip_matrix& m = font.matrix;
    m_matrix = {m.a, m.b, m.c, m.d, m.tx, m.ty};
    const auto arrayOf = [](std::initializer_list<float> numbers) {
        CEDLVector<shared_ptr<IPDFObject>> items;
        for (const float number : numbers)
            items.push_back(IPDFReal::create(number));
        return IPDFArray::create(items);
    };
    CEDLVector<float> box{0, 0, 0, 0};
    if (const ps_holder given(device.getEngineContext(),
                              dictionary ? device.getEntry(dictionary, "FontBBox"_n) : rip::ps_null);
        rip::ps_is_array(given.get()) && given.get().as<rip::ps_array>()->length == 4)
        box = device.getFloatArray(given.get());
    IDOMType3Font::Data data;
    data.dictionary = IPDFDictionary::create(m_factory, 3);
    data.dictionary->put("FontType", IPDFInteger::create(3));
    data.dictionary->put("FontMatrix", arrayOf({m.a, m.b, m.c, m.d, m.tx, m.ty}));
    data.dictionary->put("FontBBox", arrayOf({box[0], box[1], box[2], box[3]}));
    data.factory = m_factory;
    m_type3 = createFromRecord<IDOMType3Font>(m_factory, classid::CDOMType3Font, data);
    m_font = m_type3;
}

bool CDomDvFont::needsGlyph(uint32_t code) {
    if (!m_type3 || code >= m_captured.size() || m_captured[code])
        return false;
    m_captured[code] = true;
    return true;
}

void CDomDvFont::addGlyph(uint32_t code, IDOMGlyph::Data data, const shared_ptr<IDOMNode>& content) {
    data.glyphIndex = uint16_t(code);
    data.characters = getUnicode(code);
    const shared_ptr<IDOMGlyph> glyph = IDOMGlyph::create(m_factory, data);
    if (content)
        glyph->appendChild(content);
    m_type3->addGlyph(glyph);
    m_known[code] = true;
}

// Codes without a procedure stand for nothing.
bool CDomDvFont::hasGlyph(const rip::pdf_font_data& font, uint32_t code) {
    if (!m_type3)
        return true;
    if (code < m_known.size() && !m_captured[code] && !font.names[code].is_name())
        addGlyph(code, {}, nullptr);
    return code < m_known.size() && m_known[code];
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
shared_ptr<IDOMFont> CDomDevice::getDOMFont(const rip::pdf_font_data& font, bool fallback) {
    const auto* program = dynamic_cast<const rip::face_program*>((fallback ? font.fallback : font.record)->program);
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
        try {
            IFontLibrary::create(m_factory)->getUnitsPerEm(known, 0);
        } catch (const IEDLError&) { // the engine alone can read it, and draws the glyphs
            known = nullptr;
        }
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
