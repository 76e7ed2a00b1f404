/*
 * Turns a font as the engine holds it into DOM fonts, and tells for a character which face, glyph
 * number and text stand for it. The constructor gathers description, encoding and ToUnicode map
 * first, because the faces and character lists made afterwards copy them. A font with a program
 * can have three faces: its own, the engine's fallback and one of blank glyphs that keeps text
 * whose glyph is lacking; the last two are made when getFaceOf first needs them. A Type 3 font
 * instead has one DOM font that gains its glyphs as they are captured. The device's caches let
 * font dictionaries with equal programs or equal DOM fonts share them.
 */
#include "drun/domdv/domdvfont.h"

#include "drun/domadapter/transparencycheck.h"
#include "drun/domdv/domdvdevice.h"

#include "common/font/otfcompleter.h"
#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphnames.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "dom/domclassid.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domsearch.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/fonts/description.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/installed.h"
#include "rip/fonts/shape.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "drun/domdv/domdvpath.h"

#include <algorithm>

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::ps_value;
using rip::operator""_n;

namespace {

// The result points into what the holder holds, so the holder has to stay in scope while the
// dictionary is in use. Null stands for a value of any other type.
const rip::ps_dict* asDictionary(const ps_holder& value) {
    return rip::ps_is_dict(value.get()) ? value.get().as<rip::ps_dict>() : nullptr;
}

// A missing entry and one that is not a string both read as empty, so callers cannot tell them
// from a string without characters.
CEDLString readString(const CDomDevice& device, const rip::ps_dict& dictionary, ps_value key) {
    const ps_holder value(device.getEngineContext(), device.getEntry(&dictionary, key));
    return rip::ps_is_string(value.get()) ? CEDLString(value.get().as<rip::ps_string>()->text()) : CEDLString();
}

// Leaves the default to the caller: a missing Flags becomes -1, for example, and a missing
// Supplement 0.
std::optional<float> readNumber(const CDomDevice& device, const rip::ps_dict& dictionary, ps_value key) {
    const ps_holder value(device.getEngineContext(), device.getEntry(&dictionary, key));
    float number;
    return rip::ps_get_float(value.get(), &number) ? std::optional(number) : std::nullopt;
}

void readDescriptor(const CDomDevice& device, const rip::ps_dict& descriptor, CFontDescription& description) {
    rip::rip_context* ctx = device.getEngineContext();
    // The clamp comes before the cast, since converting a float outside the range of int32_t is
    // undefined. A value of 3e9 becomes 1000000000, and -1 means that the descriptor has no flags;
    // the constructor tests for that before it sets a bit.
    description.flags = int32_t(std::clamp(readNumber(device, descriptor, "Flags"_n).value_or(-1), -1.0F, 1e9F));
    // Numbers that are missing get no entry at all, so that they remain distinct from a given 0.
    for (const char* key : {"ItalicAngle", "Ascent", "Descent", "CapHeight", "XHeight", "StemV", "StemH", "FontWeight"})
        if (const std::optional<float> number = readNumber(device, descriptor, rip::ps_name_intern(ctx, key)))
            description.numbers[key] = *number;
    if (const ps_holder style(ctx, device.getEntry(&descriptor, rip::ps_name_intern(ctx, "Style")));
        asDictionary(style))
        description.panose = readString(device, *asDictionary(style), rip::ps_name_intern(ctx, "Panose"));
}

// The collection's map is asked with the CID as a two-byte code, high byte first: CID 300 becomes
// 01 2C. CID 0 and text that cannot be converted give an empty result.
CEDLU32String lookUpCID(const rip::code_map& collection, uint32_t cid) {
    const uint8_t bytes[] = {uint8_t(cid >> 8), uint8_t(cid)};
    CEDLU32String text;
    return cid && dizWideToUtf32(collection.text_of(bytes), text) ? text : CEDLU32String();
}

// A ToUnicode CMap forgets how long its codes are.
uint32_t findCID(const rip::code_map& codes, uint32_t code) {
    const std::array<uint8_t, 4> bytes{uint8_t(code >> 24), uint8_t(code >> 16), uint8_t(code >> 8), uint8_t(code)};
    // Tries the shortest form first. Code 0x41 is looked up as 41, then as 00 41 and so on. The
    // comparison with the code rejects cut forms: for 0x4142 the first round sees just 42, and the
    // next one has both bytes.
    for (size_t length = 1; length <= bytes.size(); ++length)
        if (const rip::mapped_code found = codes.next(std::span(bytes).last(length));
            found.mapped && found.code == code)
            return found.cid;
    // CID 0 doubles as "not found"; the character list drops it.
    return 0;
}

// Gives null, and so a font without a CID map, when the ordering is missing or Identity, or when
// the environment variable is set.
shared_ptr<IDOMFontOpenType::CCIDMap> makeCIDMap(const rip::pdf_font_data& font, const CFontDescription& description,
                                                 uint32_t glyphCount) {
    if (description.ordering.empty() || description.ordering == "Identity" ||
        !dizGetEnv("VEXA_DONT_GENERATE_OTF_CIDMAP").empty())
        return nullptr;
    CEDLVector<uint16_t> glyphs;
    // The PDF's map has two bytes for each CID and may be shorter than the font: with 600 bytes
    // and 1000 glyphs, 1000 CIDs are listed, not 300. The limit of 65536 keeps CIDs within 16
    // bits.
    const size_t count = std::min<size_t>(std::max<size_t>(font.cid_to_gid.size() / 2, glyphCount), 0x10000);
    for (uint32_t cid = 0; cid < count; ++cid) {
        // A number beyond the program's glyphs becomes 0, so the map cannot point outside the
        // font.
        const uint32_t glyph = rip::pdf_glyph_of_cid(font.cid_to_gid, cid);
        glyphs.push_back(uint16_t(glyph < glyphCount ? glyph : 0));
    }
    return new CRCObjectSingle<IDOMFontOpenType::CCIDMap>(description.registry, description.ordering,
                                                          description.supplement, std::move(glyphs));
}

// A PostScript interpreter that defines the font keeps the descriptor in its dictionary.
CEDLString makeDescriptorProgram(const CDomDevice& device, const rip::ps_dict& descriptor) {
    rip::rip_context* ctx = device.getEngineContext();
    // currentglobal leaves the present allocation mode on the stack, below what the dictionary
    // needs. The setglobal at the very end takes it from there and restores it, so the pieces
    // between must leave the stack balanced.
    std::string text = "currentglobal true setglobal /FontDescriptor << ";
    // The longest case fits: "/ItalicAngle " has 13 characters and the largest negative float 47
    // with %f, which makes 61 with the closing zero.
    char entry[64];
    for (const char* key :
         {"Flags", "ItalicAngle", "Ascent", "Descent", "Leading", "CapHeight", "XHeight", "StemV", "StemH"}) {
        const ps_holder value(ctx, device.getEntry(&descriptor, rip::ps_name_intern(ctx, key)));
        float real;
        // Integers are tried first so that they are written without decimals. A value that is no
        // number leaves the entry empty and adds a mere blank to the program.
        if (int64_t integer; rip::ps_get_integer(value.get(), &integer))
            snprintf(entry, sizeof entry, "/%s %lld", key, static_cast<long long>(integer));
        else if (rip::ps_get_float(value.get(), &real))
            dizSnprintf(entry, sizeof entry, "/%s %f", key, double(real));
        else
            entry[0] = 0;
        text += entry;
        text += ' ';
    }
    const ps_holder box(ctx, device.getEntry(&descriptor, "FontBBox"_n));
    if (float b[4]; rip::pdf_get_numbers(ctx, device.getPdfDocument(), box.get(), b)) {
        // Room for four floats of at most 47 characters, 188 together, with 18 for the name,
        // brackets and blanks and one for the closing zero: 207.
        char corners[220];
        dizSnprintf(corners, sizeof corners, "/FontBBox [ %f %f %f %f ] ", double(b[0]), double(b[1]), double(b[2]),
                    double(b[3]));
        text += corners;
    }
    return CEDLString(text + ">> def setglobal\n");
}

} // namespace

// Whatever the font's own face should know has to be set before the last step, because makeFace
// copies the description, the characters and the ToUnicode map. If the value is no dictionary, the
// engine's data alone describe the font.
CDomDvFont::CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, ps_value dictionary)
    : m_context(device.getEngineContext()), m_factory(device.getClassFactory()) {
    const rip::ps_dict* dict = rip::ps_is_dict(dictionary) ? dictionary.as<rip::ps_dict>() : nullptr;
    m_description.name = font.name;
    m_description.embedded = font.embedded;
    // Without their tags the subsets of one font can be merged.
    m_description.subset = font.embedded && rip::font_name_has_subset_tag(font.name);
    // A loop, because tags can be stacked: ABCDEF+GHIJKL+Name loses both. The subset flag is set
    // before, while the tag can still be seen.
    while (font.embedded && rip::font_name_has_subset_tag(m_description.name))
        m_description.name.erase(0, rip::subset_tag_length);
    m_description.composite = bool(font.codes);
    // Such a font is a substitute, yet makeFace marks its DOM font as embedded.
    m_description.goesAlong = font.small_capitals || font.chosen;
    if (dict) {
        readDescription(device, *dict);
        // This has to follow readDescription, which overwrites the flags. Unknown flags stay -1,
        // since setting a bit in -1 would change nothing and tell nothing.
        if (font.small_capitals && m_description.flags >= 0) // The characters no longer tell it.
            m_description.flags |= rip::font_description::small_capitals;
        const ps_holder toUnicode(m_context, device.getEntry(dict, "ToUnicode"_n));
        m_toUnicode = device.makeToUnicode(toUnicode.get(), !font.codes);
    }
    // Decides whether chooseFace may turn to the blank face. Simple substitutes, Type 3 fonts and
    // hosts that only draw do without it; for composite substitutes the environment variable can
    // switch it off.
    if ((font.codes || font.embedded) && !font.type3 && !device.getHost().onlyDraws)
        m_keepsUnknown = font.embedded || dizGetEnv("VEXA_DONT_EXPAND_IDENTITY_SUBSTITUTE").empty();
    // Comes before the faces are made: makeCharacterList copies the characters, and makeType3Font
    // needs to know whether codes name the glyphs.
    if (!font.codes)
        readEncoding(device, font, dict);
    if (!font.codes && !font.embedded && !font.type3)
        readWidths(font);
    if (font.type3)
        makeType3Font(device, font, dict);
    else
        m_own = makeFace(device, font, *font.record);
}

CDomDvFont::~CDomDvFont() = default;

void CDomDvFont::readDescription(CDomDevice& device, const rip::ps_dict& dictionary) {
    const ps_holder descendants(m_context, device.getEntry(&dictionary, "DescendantFonts"_n));
    const auto* list = rip::ps_is_array(descendants.get()) ? descendants.get().as<rip::ps_array>() : nullptr;
    const ps_holder descendant(m_context, list && list->length ? device.resolve(list->items[0]) : rip::ps_null);
    // A composite font has its descriptor and CIDSystemInfo in its first descendant, a simple font
    // in its own dictionary. With an empty or broken DescendantFonts the description keeps its
    // defaults.
    const rip::ps_dict* described = m_description.composite ? asDictionary(descendant) : &dictionary;
    if (!described)
        return;
    if (const ps_holder descriptor(m_context, device.getEntry(described, "FontDescriptor"_n));
        asDictionary(descriptor)) {
        readDescriptor(device, *asDictionary(descriptor), m_description);
        if (!m_description.composite)
            m_description.postScript = makeDescriptorProgram(device, *asDictionary(descriptor));
    }
    if (const ps_holder info(m_context, device.getEntry(described, "CIDSystemInfo"_n)); asDictionary(info)) {
        m_description.registry = readString(device, *asDictionary(info), "Registry"_n);
        m_description.ordering = readString(device, *asDictionary(info), "Ordering"_n);
        m_description.supplement =
            uint32_t(std::clamp(readNumber(device, *asDictionary(info), "Supplement"_n).value_or(0), 0.0F, 1000.0F));
    }
}

// Widths are kept by glyph name. When a name occurs under several codes, try_emplace keeps that of
// the lowest code with a positive advance: a space at 32 and 160 has the width given for 32.
void CDomDvFont::readWidths(const rip::pdf_font_data& font) {
    for (size_t code = 0; code < font.names.size(); ++code)
        if (const ps_value name = font.names[code];
            name.is_name() && name.literal() != ".notdef"_n && font.simple[code].advance > 0)
            m_description.widths.try_emplace(CEDLString(rip::ps_name_chars(m_context, name)),
                                             font.simple[code].advance);
}

// ----- programs

static decltype(CFontDescription::listWidths) makeWidthList(const rip::pdf_font_data& font) {
    using List = std::vector<std::pair<uint32_t, float>>;
    // The returned functions own copies of the tables, so they can run after the engine has
    // dropped the font. Each pair is a glyph number and its width, and a glyph may occur more than
    // once.
    if (!font.codes)
        return [glyphs = font.simple] {
            List list;
            for (const rip::pdf_glyph& glyph : glyphs)
                if (glyph.has_width)
                    list.emplace_back(glyph.glyph, glyph.advance);
            return list;
        };
    return [widths = font.widths, usual = font.default_width, glyphs = font.cid_to_gid] {
        List list;
        // Two rounds put listed widths ahead of the default. If CIDs 5 and 9 share glyph 12 and
        // just CID 9 is listed, with 600, the pair 12, 600 precedes 12 with the usual width.
        for (const bool isListed : {true, false}) // The usual width says less of a glyph that has several CIDs.
            for (uint32_t cid = 0; cid <= UINT16_MAX; ++cid)
                if (const auto* width = widths.find(cid); isListed == bool(width))
                    list.emplace_back(rip::pdf_glyph_of_cid(glyphs, cid), width ? width->values[0] : usual);
        return list;
    };
}

// Gives an empty face when the record has no face program or when the program cannot be read even
// after repair. Callers therefore have to expect a null font.
CDomDvFont::CFace CDomDvFont::makeFace(CDomDevice& device, const rip::pdf_font_data& font,
                                       const rip::font_record& record) {
    const auto* program = dynamic_cast<const rip::face_program*>(record.program);
    const shared_ptr<IDOMFontSource> bare = program ? device.getFontProgram(*program, !font.embedded) : nullptr;
    if (!bare)
        return {};
    CFontDescription description = m_description;
    description.trueType = program->truetype();
    if (description.name.empty() && program->name())
        description.name = program->name();
    if (font.embedded)
        description.listWidths = makeWidthList(font);
    // Just embedded composite TrueType fonts get the map; for the others makeFace receives null.
    const bool hasCIDMap = font.embedded && font.codes && description.trueType;
    const auto cidMap = hasCIDMap ? makeCIDMap(font, description, program->glyph_count()) : nullptr;
    return makeFace(device, bare, std::move(description), cidMap, makeCharacterList(font));
}

CDomDvFont::CFace CDomDvFont::makeFace(CDomDevice& device, const shared_ptr<IDOMFontSource>& bare,
                                       CFontDescription description,
                                       const shared_ptr<IDOMFontOpenType::CCIDMap>& cidMap,
                                       CDocumentFontSource::ListCharacters listCharacters) {
    IDOMFontOpenType::Data data;
    // These fields are filled from the description before it is moved into the font source below;
    // reading it afterwards would find it emptied.
    data.embedded = description.embedded || description.goesAlong;
    data.name = description.name;
    data.subset = description.subset;
    data.descriptorFlags = description.flags;
    data.panose = description.panose;
    data.cidMap = cidMap;
    data.fontSource =
        new CRCObjectSingle<CDocumentFontSource>(m_factory, bare, std::move(description), std::move(listCharacters));
    const shared_ptr<IDOMFontOpenType> shared = device.shareDOMFont(IDOMFontOpenType::createFromData(m_factory, data));
    // The source is taken from the shared font, which may be an older, equal one. Uses are thus
    // reported to the source that belongs to the font in the document, not to the one just made.
    // The list of used glyphs starts empty for each face.
    return {shared, dynamicCast<CDocumentFontSource>(shared->getFontSource()), {}};
}

// Makes a function that lists the glyph for each character. It holds copies, as it may run long
// after this call, and later changes to the members do not reach it.
CDocumentFontSource::ListCharacters CDomDvFont::makeCharacterList(const rip::pdf_font_data& font) {
    using List = std::map<uint32_t, uint32_t>;
    if (!font.embedded) // A substitute knows its characters itself.
        return [] { return List(); };
    if (!font.codes)
        return [glyphs = font.simple, named = m_characters, toUnicode = m_toUnicode] {
            List list;
            for (uint32_t code = 0; code < glyphs.size(); ++code) {
                const CEDLU32String text = toUnicode ? toUnicode->lookupUnicode(code, 1) : CEDLU32String();
                // A list entry has room for one character. Where ToUnicode gives none or several,
                // such as f and i for a ligature, the character that the encoding tells is used
                // instead.
                const char32_t character = text.size() == 1 ? text[0] : named[code];
                // A subset has any advance for a blank that it left out. Two of one font would disagree on it.
                if (character && glyphs[code].glyph && (glyphs[code].has_width || !rip::pdf_is_blank(character)))
                    list.try_emplace(character, glyphs[code].glyph);
            }
            return list;
        };
    // The optional tells whether the collection was looked up, the pointer within whether one was
    // found. The capture below treats both failures alike, as null.
    if (!m_toUnicode)
        m_collection = rip::code_map_of_collection(m_context, m_description.ordering);
    return [codes = font.codes, glyphs = font.cid_to_gid, toUnicode = m_toUnicode,
            collection = m_collection.value_or(nullptr)] {
        List list;
        const auto add = [&](const CEDLU32String& text, uint32_t cid) {
            const uint32_t glyph = rip::pdf_glyph_of_cid(glyphs, cid);
            // CID 0, glyph 0 and texts of several characters are left out. try_emplace keeps the
            // first glyph found for a character, so ToUnicode goes before the collection.
            if (text.size() == 1 && cid && glyph)
                list.try_emplace(text[0], glyph);
        };
        if (toUnicode)
            for (const auto& [code, text] : toUnicode->getMappings())
                add(text, findCID(*codes, code));
        for (uint32_t cid = 0; collection && cid <= UINT16_MAX; ++cid)
            add(lookUpCID(*collection, cid), cid);
        return list;
    };
}

// An outline that cannot be had does not count as empty, so a failure is not mistaken for a glyph
// that draws nothing.
static bool hasEmptyNotdef(rip::face_program& program) {
    const rip::glyph_shape* notdef = program.outline(0);
    return notdef && notdef->points.empty();
}

// Returns the slot, which may still be empty, for getFaceOf to fill. useGlyph chooses in the same
// way, so that the glyph number fits the face; a new condition belongs here and not in either of
// them.
CDomDvFont::CFace& CDomDvFont::chooseFace(const rip::pdf_font_data& font, const Character& character) {
    const rip::pdf_glyph& glyph = character.glyph;
    if (glyph.from_fallback)
        return m_fallback;
    if (!m_keepsUnknown)
        return m_own;
    return (font.embedded ? lacksGlyph(font, character) : glyph.missing) ? m_unknown : m_own;
}

// Tells whether nothing is drawn for a character because the embedded program has no such glyph, or only an empty
// .notdef, which written PDF leaves out. Its text would be lost with it. Many subsets have no glyph for the space: the
// gap tells of that, and a blank from another font would part the line into a run for each word.
bool CDomDvFont::lacksGlyph(const rip::pdf_font_data& font, const Character& character) {
    if (!m_own.font || !character.cid)
        return false;
    // The cast needs no check: makeFace gives m_own a font after its dynamic_cast has succeeded,
    // and Type 3 fonts do not get here, as m_keepsUnknown is false for them.
    auto* program = static_cast<rip::face_program*>(font.record->program);
    // Index 7 is a real glyph, and index 0 with a visible .notdef draws its box, so both stay with
    // the own face. No index, or index 0 with an empty .notdef, goes on to the question of text.
    if (const auto index = program->index_of(character.glyph.glyph); index && (*index || !hasEmptyNotdef(*program)))
        return false;
    const CEDLU32String text = getUnicode(character.code, character.cid, character.nbytes);
    // This holds for an empty text too, so a character without known text is not moved to the
    // blank face: there would be nothing to save.
    return !std::ranges::all_of(text, rip::pdf_is_blank);
}

// Subsets of one font often give a number to different characters, and one document may hold several.
uint64_t CDomDvFont::hashWidthsAndTexts(const rip::pdf_font_data& font) const {
    // The blank faces are built on one program, so widths and texts have to enter the description
    // to keep unlike fonts apart.
    uint64_t key = 0;
    hashValue(font.default_width, key);
    hashValue(bool(m_toUnicode), key); // An identity map has no entries.
    for (const auto& range : font.widths.ranges) {
        hashValue(range.first, key);
        hashValue(range.last, key);
        hashValue(range.values[0], key);
    }
    if (m_toUnicode)
        for (const auto& [code, text] : m_toUnicode->getMappings()) {
            hashValue(code, key);
            hashBytes(text.data(), uint32_t(text.size() * sizeof text[0]), key);
        }
    return key;
}

const shared_ptr<IDOMFont>& CDomDvFont::getFaceOf(CDomDevice& device, const rip::pdf_font_data& font,
                                                  const Character& character) {
    CFace& face = chooseFace(font, character);
    // The address tells which slot was chosen. The own face is not made here, since the
    // constructor has tried already. A face that could not be made stays null and is tried again
    // at the next call.
    if (!face.font && &face == &m_fallback) {
        face = makeFace(device, font, *font.fallback);
    } else if (!face.font && &face == &m_unknown) {
        CFontDescription description = m_description;
        description.trueType = true;
        // Without its width, readers of XPS would find a space behind each blank.
        description.findWidth = [widths = font.widths, usual = font.default_width](uint32_t cid) {
            const auto* width = widths.find(cid);
            return width ? width->values[0] : usual;
        };
        description.widthsAndTexts = hashWidthsAndTexts(font);
        // No CID map is passed, and the list of characters is empty: in this face the glyph number
        // comes from the CID itself, as useGlyph computes it.
        face = makeFace(device, device.getBlankProgram(), std::move(description), nullptr,
                        [] { return std::map<uint32_t, uint32_t>(); });
    }
    return face.font;
}

// Gives the number to write for a character and reports its first use to the font source. Without
// a value, the chosen program cannot show the character.
std::optional<uint16_t> CDomDvFont::useGlyph(const rip::pdf_font_data& font, const Character& character) {
    const rip::pdf_glyph& glyph = character.glyph;
    if (m_type3)
        return uint16_t(glyph.glyph);
    CFace& face = chooseFace(font, character);
    std::optional<uint32_t> index;
    // The blank program is made for UINT16_MAX glyphs, and the divisor has to match that: CID
    // 65534 keeps its number, while 65535 wraps to 0.
    if (&face == &m_unknown) {
        index = character.cid % UINT16_MAX; // CID 0 is never here, so that the last one can have its glyph.
    } else {
        auto* program = static_cast<rip::face_program*>((glyph.from_fallback ? font.fallback : font.record)->program);
        index = program->index_of(glyph.glyph);
        // Where .notdef is empty, glyph 0 draws nothing and can stand for the missing glyph. A
        // visible .notdef would put a box on the page, so the caller gets no number.
        if (!index)
            return hasEmptyNotdef(*program) ? std::optional(uint16_t(0)) : std::nullopt;
    }
    // The fallback and the blank face have a source once getFaceOf has made them. It has to be
    // called before this method, or the use goes unrecorded.
    if (face.source) {
        // Grows to hold the index and does not shrink: after glyph 100, glyph 40 leaves the size
        // at 101.
        face.used.resize(std::max<size_t>(face.used.size(), *index + 1));
        // One report per glyph and face: CID, advance and stretch are those of the first character
        // that used it.
        if (!face.used[*index]) {
            const bool isUntold = !font.codes && getUnicode(character.code, character.cid, character.nbytes).empty();
            face.source->addUse(uint16_t(*index), {uint16_t(character.cid), glyph.advance, glyph.stretch, isUntold});
        }
        face.used[*index] = true;
    }
    return uint16_t(*index);
}

// The greatest distance from the origin to a side of the glyph's box. A box at -50, -200 that is
// 700 wide and 900 high gives the largest of 50, 200, 650 and 700, so 700. Results are kept for
// each face and glyph.
double CDomDvFont::getReach(const shared_ptr<IDOMFont>& face, uint16_t glyph) {
    const std::pair<const IDOMFont*, uint16_t> key(face.get(), glyph);
    const auto known = m_reaches.find(key);
    if (known != m_reaches.end())
        return known->second;
    const Rect box = IFontLibrary::create(m_factory)->getGlyphMetrics(face, 0, glyph).bounds;
    return m_reaches[key] = std::max({-box.x, -box.y, box.x + box.width, box.y + box.height});
}

// ----- characters

// 0 when the name tells none. The signs of Zapf Dingbats have names that mean other things in other fonts.
char32_t CDomDvFont::characterOf(ps_value name) const {
    uint32_t character = rip::unicode_of_glyph(m_context, name);
    const std::string_view chars = rip::ps_name_chars(m_context, name);
    const bool hasSigns = m_description.name.find("Dingbats") != CEDLString::npos;
    if (!character && hasSigns && !getUnicodeForGlyphName(CEDLString(chars), character, true, false, false, true))
        character = 0; // It was one that no text can hold.
    // The glyph list has private characters for small capitals and old digits, which no search would find.
    const uint32_t plain = rip::plain_form(character);
    // Names such as uniF761 ask for the private character outright, so they keep it and are not
    // replaced by the plain form.
    return plain && !chars.starts_with("uniF") && !chars.starts_with("uF") ? plain : character;
}

// Sets what the name tells of the code. Only ligatures that the glyph list lacks stand for several characters.
void CDomDvFont::setCharacters(size_t code, ps_value name) {
    m_characters[code] = characterOf(name);
    // A code can be named more than once, by the program and then by Differences. Without this,
    // the ligature of the earlier name would win in getUnicode.
    m_ligatures.erase(uint32_t(code));
    constexpr size_t longestSingle = 7; // such as uni0041
    const std::string_view chars = rip::ps_name_chars(m_context, name);
    // Just names with an underscore, such as f_i, or with more than one value after uni, such as
    // uni00660069, can stand for several characters. The rest are done with the line above.
    if (chars.find('_') == chars.npos && !(chars.starts_with("uni") && chars.size() > longestSingle))
        return;
    CEDLU32String text;
    if (dizWideToUtf32(rip::text_of_glyph_name(m_context, chars), text) && text.size() > 1)
        m_ligatures[uint32_t(code)] = text;
}

static bool isControl(size_t code) { return code < ' ' || (code >= 0x7f && code < 0xa0); }

// Tells whether the name is the code in decimal or hexadecimal digits, as a65, skt049 and G41 are.
static bool isNumberedAs(std::string_view name, size_t code) {
    constexpr size_t longestPrefix = 3; // such as that of skt049
    const size_t digits = name.find_first_of("0123456789");
    // For skt049 the digits start at 3, the zero is skipped, and 49 is compared with the code. A
    // name without digits gives npos and fails the first test.
    if (digits <= longestPrefix &&
        name.substr(std::min(name.find_first_not_of('0', digits), name.size())) == std::to_string(code))
        return true;
    constexpr char hexadecimal[] = "0123456789ABCDEF";
    // The code has to be below 256, or the first index would leave the table. G41 matches code 65,
    // since 65 >> 4 is 4 and 65 & 15 is 1. Small letters do not match.
    return name.size() == 3 && name[1] == hexadecimal[code >> 4] && name[2] == hexadecimal[code & 15];
}

// Beside the glyph list, the number in a name tells the character; that is often the code. Where the name tells
// nothing, the font program's own name for the glyph may.
void CDomDvFont::nameCode(size_t code, ps_value name, char32_t ofProgram) {
    setCharacters(code, name);
    // The order is one of trust: the given name, then the program's name, then the number. A
    // ligature counts as an answer, although m_characters holds 0 for it.
    if (!m_characters[code] && !m_ligatures.contains(uint32_t(code)))
        m_characters[code] = ofProgram;
    if (!m_characters[code] && !isControl(code) && isNumberedAs(rip::ps_name_chars(m_context, name), code))
        m_characters[code] = char32_t(code);
}

void CDomDvFont::readEncoding(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary) {
    // What the program calls its glyphs, unless the document says more. Without names the codes are the best guess.
    auto* program = dynamic_cast<rip::face_program*>(font.record->program);
    const rip::encoding* usual = rip::encoding_named(m_context, "WinAnsiEncoding"_n);
    Characters ofProgram{};
    // First layer of three: names from the program, then the base encoding, then Differences, each
    // replacing what it knows better. A nameless glyph is taken for the WinAnsi character of its
    // code.
    for (size_t code = 0; program && code < 256; ++code) {
        const uint32_t glyph = font.simple[code].glyph;
        if (const std::string_view name = glyph ? program->glyph_name(glyph) : ""; !name.empty() && name != ".notdef") {
            nameCode(code, rip::ps_name_intern(m_context, name), 0);
            // Kept apart because the base encoding may overwrite m_characters. Guesses from
            // WinAnsi do not enter, so Differences falls back on real names.
            ofProgram[code] = m_characters[code];
        } else if (glyph && usual) {
            m_characters[code] = rip::unicode_of_glyph(m_context, (*usual)[code]);
        }
    }
    if (!dictionary)
        return;
    const ps_holder given(m_context, device.getEntry(dictionary, "Encoding"_n));
    const rip::ps_dict* details = asDictionary(given);
    // Encoding may be a name itself or a dictionary that has the name under BaseEncoding; both end
    // up here.
    const ps_holder base(m_context, details ? device.getEntry(details, "BaseEncoding"_n) : rip::ps_ref(given.get()));
    const rip::encoding* names = base.get().is_name() ? rip::encoding_named(m_context, base.get().literal()) : nullptr;
    // A name that tells no character leaves the program's answer in place. Otherwise the ligature
    // has to go as well, because getUnicode looks for it first.
    for (size_t code = 0; names && code < names->size(); ++code)
        if (const char32_t character = characterOf((*names)[code])) {
            m_characters[code] = character;
            m_ligatures.erase(uint32_t(code));
        }
    if (details)
        readDifferences(device, *details, ofProgram);
    // Fonts that are drawn may call their glyphs anything: then the codes are the text, and tell the names.
    m_codesNameGlyphs = font.type3 && m_ligatures.empty() &&
                        std::ranges::all_of(m_characters, [](char32_t c) { return c == 0 || c == U'Æ' || c == U'æ'; });
    // Code 65 becomes A, and control codes become 0. makeType3Font later renames the glyphs by the
    // same rule.
    for (size_t code = 0; m_codesNameGlyphs && code < m_characters.size(); ++code)
        m_characters[code] = isControl(code) ? 0 : char32_t(code);
}

void CDomDvFont::readDifferences(CDomDevice& device, const rip::ps_dict& encoding, const Characters& ofProgram) {
    rip::rip_context* ctx = device.getEngineContext();
    const ps_holder differences(ctx, device.getEntry(&encoding, "Differences"_n));
    if (!rip::ps_is_array(differences.get()))
        return;
    int64_t code = 0;
    // A number sets the code, and each name takes the current one and moves on: 65 /A /B 97 /a
    // names 65, 66 and 97. Names outside 0 to 255 are skipped until another number leads back.
    for (ps_value item : *differences.get().as<rip::ps_array>()) {
        const ps_holder resolved(ctx, device.resolve(item));
        if (resolved.get().is_int()) {
            code = resolved.get().integer();
        } else if (resolved.get().is_name() && code >= 0 && code < 256) {
            nameCode(size_t(code), resolved.get().literal(), ofProgram[size_t(code)]);
            ++code;
        }
    }
}

// Asks ToUnicode first, then ligatures and characters for a simple font, or the collection for a
// composite one. An empty result means that nothing tells the text.
CEDLU32String CDomDvFont::getUnicode(uint32_t code, uint32_t cid, uint8_t bytes) {
    if (m_toUnicode) {
        // Some writers have U+0000 or a byte order mark where they know no character. Archives may have neither.
        CEDLU32String text = m_toUnicode->lookupUnicode(code, bytes);
        std::erase_if(text, [](char32_t c) { return c == 0 || c == 0xFFFE; });
        std::ranges::replace(text, U'\uFEFF', zeroWidthSpace[0]);
        // A text that held nothing but such signs is empty by now and goes on to the encoding or
        // collection.
        if (!text.empty())
            return text;
    }
    if (!m_description.composite) {
        if (const auto ligature = m_ligatures.find(code); ligature != m_ligatures.end())
            return ligature->second;
        return m_characters[code] ? CEDLU32String(1, m_characters[code]) : CEDLU32String();
    }
    // Looked up once. A null pointer is remembered too, so an unknown ordering is not searched for
    // again with each character.
    if (!m_collection)
        m_collection = rip::code_map_of_collection(m_context, m_description.ordering);
    return *m_collection ? lookUpCID(**m_collection, cid) : CEDLU32String();
}

// The usual fonts of Windows have their glyphs in a known order, so the substitute shows what their numbers stand for.
// Nothing else tells the text of many plots.
CEDLU32String CDomDvFont::getSubstituteText(const rip::pdf_font_data& font, const Character& character) const {
    const rip::pdf_glyph& glyph = character.glyph;
    // Applies to composite substitutes without ToUnicode whose glyph is present; elsewhere the
    // glyph's name would not be evidence of the text.
    if (font.embedded || !font.codes || font.guessed || glyph.missing || m_toUnicode)
        return {};
    auto* program = static_cast<rip::face_program*>((glyph.from_fallback ? font.fallback : font.record)->program);
    const CEDLString name(program->glyph_name(glyph.glyph));
    const char32_t shown = name.empty() ? 0 : characterOf(rip::ps_name_intern(m_context, name));
    return shown ? CEDLU32String(1, shown) : CEDLU32String();
}

CEDLU32String CDomDvFont::getPlaceholder(const rip::pdf_font_data& font, const Character& character) {
    // Text read from the substitute's glyph is better than a mere placeholder, so it is tried
    // before the checks that give up.
    if (const CEDLU32String text = getSubstituteText(font, character); !text.empty())
        return text;
    // Tells whether the font gives text for anything at all; without that, no placeholder is set
    // for single characters. The collection counts if it has been looked up before, as this line
    // does not load it.
    const bool tellsText = (m_toUnicode && m_toUnicode->hasMappings()) || m_collection.value_or(nullptr) ||
                           std::ranges::any_of(m_characters, [](char32_t c) { return c != 0; });
    if (m_type3 || character.glyph.from_fallback || !tellsText)
        return {};
    auto* program = static_cast<rip::face_program*>(font.record->program);
    const rip::glyph_shape* shape = program->outline(character.glyph.glyph);
    if (!shape)
        return {};
    // The outline decides: no outline means no answer, and one without points passes for a space.
    // Visible glyphs go on to the replacement character if embedded.
    if (shape->points.empty())
        return U" ";
    if (m_toUnicode && m_toUnicode->isSilent(character.code))
        return zeroWidthSpace;
    return font.embedded ? U"\ufffd" : U"";
}

// ----- Type 3

void CDomDvFont::makeType3Font(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary) {
    const rip::rip_matrix& m = font.matrix;
    m_matrix = toMatrix(m);
    const auto arrayOf = [](std::initializer_list<float> numbers) {
        CEDLVector<shared_ptr<IPDFObject>> items;
        for (const float number : numbers)
            items.push_back(IPDFReal::create(number));
        return IPDFArray::create(items);
    };
    // The zeros stay when FontBBox is missing or does not have exactly four entries.
    CEDLVector<float> box{0, 0, 0, 0};
    if (const ps_holder given(device.getEngineContext(),
                              dictionary ? device.getEntry(dictionary, "FontBBox"_n) : rip::ps_null);
        rip::ps_is_array(given.get()) && given.get().as<rip::ps_array>()->length == 4)
        box = device.getFloatArray(given.get());
    IDOMType3Font::Data data;
    data.dictionary = IPDFDictionary::create(m_factory, 3);
    data.dictionary->put("FontType", IPDFInteger::create(3));
    if (!font.name.empty())
        data.dictionary->put("FontName", IPDFString::create(font.name));
    data.dictionary->put("FontMatrix", arrayOf({m.a, m.b, m.c, m.d, m.tx, m.ty}));
    data.dictionary->put("FontBBox", arrayOf({box[0], box[1], box[2], box[3]}));
    data.factory = m_factory;
    m_type3 = createFromRecord<IDOMType3Font>(m_factory, classid::CDOMType3Font, data);
    // With the font in the own slot, getFaceOf serves Type 3 like other fonts. The slot has no
    // source, and useGlyph returns before it would need one.
    m_own.font = m_type3;
    for (const ps_value name : font.names) {
        // The position in m_glyphNames is the code, so a code without a name needs its empty entry
        // too; skipping it would shift those after it.
        const auto code = uint32_t(m_glyphNames.size());
        CEDLString& kept = m_glyphNames.emplace_back(name.is_name() ? rip::ps_name_chars(m_context, name) : "");
        if (!kept.empty() && m_codesNameGlyphs && !isControl(code))
            getGlyphNameForUnicode(code, kept, false);
    }
}

// Answers true once for each code and marks it at the same time. Whoever gets true has to deliver
// the glyph through addGlyph, because the question will not be answered so again.
bool CDomDvFont::needsGlyph(uint32_t code) {
    if (!m_type3 || code >= m_captured.size() || m_captured[code])
        return false;
    m_captured[code] = true;
    return true;
}

void CDomDvFont::addGlyph(uint32_t code, IDOMGlyph::Data data, const shared_ptr<IDOMNode>& content,
                          bool dependsOnPage) {
    data.glyphIndex = uint16_t(code);
    // Type 3 fonts have one-byte codes and no CIDs, so the code stands in for both.
    data.characters = getUnicode(code, code, 1);
    if (!m_glyphNames[code].empty())
        data.glyphName = IFontLibrary::create(m_factory)->getGlyphName(m_glyphNames[code]);
    // Images have no place in a glyph that takes the text's colour: the fonts of PostScript even fail there.
    m_drawnInPlace[code] =
        data.colored || dependsOnPage || (content && (hasTransparency(m_factory, *content) || showsPictures(*content)));
    // The content is attached before the font receives the glyph, and the code counts as known
    // after that.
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
    // Makes a blank glyph with the code's advance on first demand, so the answer is true from then
    // on. A code that has a procedure gives false until its glyph has been captured and added.
    if (code < m_known.size() && !m_known[code] &&
        (!font.names[code].is_name() ||
         rip::ps_dict_get(font.char_procs.get().as<rip::ps_dict>(), font.names[code].literal()) == rip::ps_no_value)) {
        IDOMGlyph::Data blank;
        blank.advance = font.simple[code].advance;
        addGlyph(code, blank, nullptr, false);
    }
    return code < m_known.size() && m_known[code];
}

// ----- the device's part

// Documents hold one program under many font dictionaries.
shared_ptr<IDOMFontSource> CDomDevice::getFontProgram(const rip::face_program& program, bool installed) {
    std::span<const uint8_t> bytes = program.data();
    uint64_t key = 0;
    // An installed program is known by its address, which spares hashing the whole file. Embedded
    // ones are known by content, so equal bytes from different dictionaries meet in one source.
    if (installed)
        hashValue(&program, key);
    else
        hashBytes(bytes.data(), uint32_t(bytes.size()), key);
    shared_ptr<IDOMFontSource> source;
    // A stored null counts as found: a program that proved unreadable is not tried again.
    if (m_fontPrograms.contains(key, source))
        return source;
    // Declared outside the block because bytes refers to it afterwards.
    std::vector<uint8_t> mended;
    if (program.lacks_usual_matrix()) {
        const rip::held_face copy(rip::face_program::open({bytes.begin(), bytes.end()}));
        bytes = mended = copy->to_cff(copy->units_per_em());
    }
    // Captures source by reference, so it tests whatever source holds when it runs: first the
    // program as given, later the completed one.
    const auto isReadable = [&] { IFontLibrary::create(m_factory)->getUnitsPerEm(source, 0); };
    source = IDOMFontSourceFromStream::create(
        m_factory, IInputStream::createFromMemory(m_factory, bytes.data(), int64_t(bytes.size()), true, false));
    if (!attempt(isReadable)) {
        // The font may lack tables that can be made for it, such as its widths.
        const shared_ptr<IDOMFontSource> damaged = std::exchange(source, nullptr);
        CFontDescription description;
        description.trueType = program.truetype();
        attempt([&] {
            const shared_ptr<IDOMFontSource> completed = new CRCObjectSingle<CDocumentFontSource>(
                m_factory, damaged, description, [] { return std::map<uint32_t, uint32_t>(); });
            source = IDOMFontSourceFromStream::create(m_factory, completed->getStream());
        });
        if (!source || !attempt(isReadable))
            source = nullptr; // the engine alone can read it, and draws the glyphs
    }
    // Null is stored as well; makeFace then returns an empty face.
    m_fontPrograms.insert(key, source);
    return source;
}

const shared_ptr<IDOMFontSource>& CDomDevice::getBlankProgram() {
    if (!m_blankProgram) {
        // The number of glyphs has to agree with the divisor in useGlyph, which turns CIDs into
        // glyph numbers of this program.
        const CEDLString file = makeBlankFont(UINT16_MAX);
        m_blankProgram = IDOMFontSourceFromStream::create(
            m_factory, IInputStream::createFromMemory(m_factory, file.data(), int64_t(file.size()), true, false));
    }
    return m_blankProgram;
}

// Returns the first font with the same hash, so callers must go on with the result and drop the
// one they passed. A font that cannot be hashed raises an error.
shared_ptr<IDOMFontOpenType> CDomDevice::shareDOMFont(const shared_ptr<IDOMFontOpenType>& font) {
    uint64_t key = 0;
    if (!font->hash(key))
        throwError(errFontProcessing);
    if (shared_ptr<IDOMFontOpenType> known = m_domFonts.get(key))
        return known;
    m_domFonts.insert(key, font);
    return font;
}

// The engine forgets fonts between pages, those of Type 3 always; their objects stay the same.
shared_ptr<CDomDvFont> CDomDevice::getFont(const rip::pdf_font_data& font) {
    // References get even keys and serial numbers odd ones, so they cannot collide: object 12
    // becomes 24, serial number 12 becomes 25.
    const uint64_t key =
        rip::pdf_is_ref(font.source) ? 2 * uint64_t(rip::pdf_ref_number(font.source)) : 2 * font.record->serial + 1;
    shared_ptr<CDomDvFont> known = m_fonts.get(key);
    if (!known) {
        const ps_holder dictionary(m_context, resolve(font.source));
        known = new CRCObjectSingle<CDomDvFont>(*this, font, dictionary.get());
        m_fonts.insert(key, known);
    }
    // An optional that holds a null pointer is a request for the first font. Once filled it is
    // left alone, and without a value nobody has asked.
    if (std::optional<shared_ptr<IDOMFont>>& first = getHost().firstFont; first && !*first)
        first = known->getDOMFont();
    return known;
}

} // namespace DrunVexa
