#include "drun/domadapter/outputfonts.h"

#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphname.h"
#include "common/libfont/glyphnames.h"
#include "common/pdfobjects/pdfobject.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/hostservices.h"
#include "controller/text/textencoding.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphsutil.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfonttype3.h"
#include "drun/domadapter/cidinfo.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputface.h"
#include "drun/domadapter/outputstate.h"
#include "rip/fonts/cmap.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/entries.h"

#include <cmath>
#include <deque>
#include <set>

namespace DIZ::domadapter {

using namespace rip;

namespace {

[[noreturn]] void blockOutput(CPageContext& page, const char* note) {
    page.compliance_note = note;
    throw CEngineFailure{rip_status::rangecheck};
}

[[noreturn]] void blockForLackOfUnicode(CPageContext& page) {
    blockOutput(page, "PDF/A: Unable to generate Unicode information for DOM text. Blocking output.");
}

const CEDLU32String unknownText = U"\ufffd";

// Returns the glyph's text, which is empty if it is unknown.
CEDLU32String textOf(const IDOMGlyph::Data& glyph) {
    return glyph.characters == unknownText ? CEDLU32String() : glyph.characters;
}

bool hasDigits(std::string_view name) { return name.find_first_of("0123456789") != std::string_view::npos; }

// MuPDF 1.21 takes the number in a name such as a65 for the character.
bool isNumbered(std::string_view name) {
    constexpr size_t longestPrefix = 3;
    const size_t number = name.find_first_of("0123456789");
    return number <= longestPrefix && name.find_first_not_of("0123456789", number) == std::string_view::npos;
}

// This table tells what has been given to each glyph, for each text that it has stood for.
template<class T> class CGlyphTable {
public:
    // A glyph without text is content with what it got for any text.
    const T* find(uint32_t glyph, const CEDLU32String& text) const {
        const auto known = m_entries.find(glyph);
        if (known == m_entries.end())
            return nullptr;
        const auto entry = text.empty() ? known->second.begin() : known->second.find(text);
        return entry == known->second.end() ? nullptr : &entry->second;
    }
    const T& add(uint32_t glyph, const CEDLU32String& text, const T& value) { return m_entries[glyph][text] = value; }

private:
    std::unordered_map<uint32_t, std::map<CEDLU32String, T>> m_entries;
};

// This is one of the engine's font dictionaries, while it is being made and afterwards.
class CFontDictionary {
public:
    explicit CFontDictionary(rip_context* ctx) : entries(ctx), m_characters(ctx), m_widths(ctx) {
        CDictBuilder info(ctx);
        entries.put("Metrics"_n, ps_ref(ps_value(m_widths.dict)));
        info.put("GlyphNames2Unicode", ps_ref(ps_value(m_characters.dict)));
        entries.put("FontInfo"_n, info.release());
    }

    // The selector is the glyph's name or CID.
    void setText(ps_value selector, const CEDLU32String& text) {
        CEDLWString units;
        if (!dizUtf32ToWide(text, units))
            return;
        std::string bytes;
        for (const char16_t unit : units)
            bytes += {char(unit >> 8), char(unit)};
        if (!bytes.empty())
            m_characters.put(selector, engineString(entries.ctx, bytes));
    }

    void setWidth(ps_value selector, float ems) { m_widths.put(selector, ps_value::of_real(ems)); }
    void setRecord(font_record& defined) {
        record = &defined;
        record->metrics = ps_ref(ps_value(m_widths.dict));
    }

    CDictBuilder entries;
    font_record* record = nullptr; // once it is defined

private:
    CDictBuilder m_characters, m_widths;
};

// ----- fonts with names and codes

// The font has as many dictionaries as it needs: when the 256 codes of one are taken, another one begins.
class CSimpleFont : public COutputFont {
public:
    CSimpleFont(rip_context* ctx, CPageContext& page) : m_ctx(ctx), m_page(page) {}

    // The glyphs that have a usual code get it before others can take it away.
    std::vector<CEncodedGlyph> encode(const IDOMFont& font, std::span<const IDOMGlyph::Data> glyphs, bool) override {
        std::vector<CEncodedGlyph> encoded(glyphs.size());
        std::vector<size_t> waiting;
        for (size_t i = 0; i < glyphs.size(); ++i) {
            const uint32_t key = keyOf(glyphs[i]);
            const CEDLU32String text = readText(glyphs[i]);
            if (key == leftOut)
                continue;
            const CEncodedGlyph* known = m_glyphs.find(key, text);
            if (!known && findUsualCode(stemOf(glyphs[i])))
                known = &m_glyphs.add(key, text, encodeGlyph(font, glyphs[i]));
            if (known)
                encoded[i] = *known;
            else
                waiting.push_back(i);
        }
        for (const size_t i : waiting) {
            const CEncodedGlyph* known = m_glyphs.find(keyOf(glyphs[i]), readText(glyphs[i]));
            encoded[i] =
                known ? *known : m_glyphs.add(keyOf(glyphs[i]), readText(glyphs[i]), encodeGlyph(font, glyphs[i]));
        }
        return encoded;
    }

protected:
    static constexpr uint32_t leftOut = UINT32_MAX;

    // Returns what tells the font's glyphs apart, or leftOut.
    virtual uint32_t keyOf(const IDOMGlyph::Data& glyph) const = 0;
    // Returns the glyph's name in its font, or nothing if it has none.
    virtual CEDLString ownNameOf(const IDOMGlyph::Data& glyph) const = 0;
    // Returns the text that the glyph stands for, which is empty if it is unknown.
    virtual CEDLU32String readText(const IDOMGlyph::Data& glyph) const { return textOf(glyph); }
    // Returns true if the name belongs to another glyph that hasn't been shown yet.
    virtual bool isReserved(ps_value /*name*/, const IDOMGlyph::Data&) const { return false; }
    struct CAdded {
        float advance = 0, stretch = 1;
        uint16_t ownCode = 0;
        bool isUntold = false;
    };
    virtual CAdded addGlyph(const IDOMFont& font, const IDOMGlyph::Data& glyph, ps_value name) = 0;
    virtual font_record& define(CDictBuilder& entries) = 0;

    bool isFree(size_t code) const {
        return m_dictionaries.empty() ||
               m_dictionaries.back().record->encoding.as<ps_array>()->items[code] == ".notdef"_n;
    }

    // Gives all dictionaries that the font has so far other charstrings.
    void replaceCharStrings(ps_dict& charStrings) {
        for (CFontDictionary& dictionary : m_dictionaries) {
            dictionary.entries.put("CharStrings"_n, ps_ref(ps_value(&charStrings)));
            ps_unref(m_ctx, std::exchange(dictionary.record->char_strings, ps_ref(ps_value(&charStrings))));
        }
    }

    // Returns the code that the glyph has in the usual encodings, if it is free.
    std::optional<size_t> findUsualCode(std::string_view name) const {
        const ps_dict* usual = font_dict_entry(m_ctx->systemdict, engineName(m_ctx, "VexaGlyphEncoding"));
        const int32_t code = font_int_entry(usual, engineName(m_ctx, name), 0);
        return code > 0 && code < 256 && isFree(size_t(code)) ? std::optional(size_t(code)) : std::nullopt;
    }

    rip_context* const m_ctx;
    CPageContext& m_page;

private:
    CEDLString stemOf(const IDOMGlyph::Data& glyph) const {
        constexpr size_t longest = 100;
        CEDLString name = ownNameOf(glyph).substr(0, longest);
        const CEDLU32String text = readText(glyph);
        if (name.empty() && text.size() == 1 && text[0] != 0)
            getGlyphNameForUnicode(text[0], name, false);
        return name.empty() ? "glyph" + std::to_string(glyph.glyphIndex) : name;
    }

    ps_value makeName(const IDOMGlyph::Data& glyph) {
        const CEDLString stem = stemOf(glyph);
        ps_value name = engineName(m_ctx, stem);
        for (int copy = 1; isReserved(name, glyph) || !m_names.insert(name.bits).second; ++copy)
            name = engineName(m_ctx, (stem == ".notdef" ? "notdef." : stem + '.') + std::to_string(copy));
        return name;
    }

    // The codes of ASCII come last: pdftotext 22.12, MuPDF 1.21 and Ghostscript 10.00 take the code of a glyph whose
    // name tells nothing for its character.
    std::optional<size_t> findFreeCode() const {
        for (const auto& [first, last] : {std::pair<size_t, size_t>{1, 31}, {128, 255}, {32, 127}})
            for (size_t code = first; code <= last; ++code)
                if (isFree(code))
                    return code;
        return std::nullopt;
    }

    void addDictionary() {
        CFontDictionary& added = m_dictionaries.emplace_back(m_ctx);
        CArrayBuilder encoding(m_ctx, 256);
        std::fill_n(encoding.array->items, 256, ".notdef"_n);
        added.entries.put("Encoding"_n, ps_ref(ps_value(encoding.array)));
        added.setRecord(define(added.entries));
        added.record->encoding = encoding.release();
    }

    CEncodedGlyph encodeGlyph(const IDOMFont& font, const IDOMGlyph::Data& glyph) {
        const CEDLU32String text = readText(glyph);
        uint32_t character;
        const bool isUnknown =
            text.empty() && !getUnicodeForGlyphName(ownNameOf(glyph), character, true, false, true, false);
        if (m_page.output->unicodeRequired && isUnknown)
            blockForLackOfUnicode(m_page);
        if (m_dictionaries.empty() || !findFreeCode())
            addDictionary();
        const ps_value name = makeName(glyph);
        const CAdded added = addGlyph(font, glyph, name);
        size_t code = 0;
        if (added.ownCode > 0 && added.ownCode < 256 && isFree(added.ownCode))
            code = added.ownCode;
        else if (name != ".notdef"_n)
            code = findUsualCode(ps_name_chars(m_ctx, name)).value_or(*findFreeCode());
        CFontDictionary& dictionary = m_dictionaries.back();
        dictionary.record->encoding.as<ps_array>()->items[code] = name;
        // The new code would be taken for a character, as findFreeCode tells.
        const bool misleads = code != added.ownCode && name != ".notdef"_n && !isNumbered(ps_name_chars(m_ctx, name));
        const bool isSaidToBeNone = glyph.characters == unknownText && !added.isUntold;
        dictionary.setText(name, isUnknown && (misleads || isSaidToBeNone) ? unknownText : text);
        dictionary.setWidth(name, added.advance);
        return {dictionary.entries.dict, ps_value::of_int(int64_t(code)), added.stretch, {}};
    }

    std::deque<CFontDictionary> m_dictionaries;
    CGlyphTable<CEncodedGlyph> m_glyphs;
    std::set<uint64_t> m_names; // that have codes
};

class CNamedOutlineFont final : public CSimpleFont {
public:
    CNamedOutlineFont(rip_context* ctx, CPageContext& page, std::unique_ptr<COutputFace> face)
        : CSimpleFont(ctx, page), m_face(std::move(face)), m_charStrings(m_face->getCharStrings()) {
        if (!m_charStrings)
            makeOwnCharStrings().put(".notdef"_n, ps_value::of_int(0));
    }

private:
    uint32_t keyOf(const IDOMGlyph::Data& glyph) const override {
        return m_face->hides(glyph.glyphIndex) ? leftOut : glyph.glyphIndex;
    }

    // What a substitute lacks, the reader's font may well have.
    CEDLString ownNameOf(const IDOMGlyph::Data& glyph) const override {
        if (glyph.glyphIndex == 0)
            return m_face->getMissingFont() && textOf(glyph).size() == 1 ? "" : ".notdef";
        const std::string_view name = m_face->getGlyphName(glyph.glyphIndex);
        const CEDLU32String text = m_face->getMissingFont() ? textOf(glyph) : CEDLU32String();
        // The substitute shows this letter without its accent.
        const bool isPlainer =
            text.size() == 1 && name.size() == 1 && letter_without_accents(text[0]) == uint8_t(name[0]);
        return CEDLString(isPlainer || name == ".notdef" ? "" : name);
    }

    // A run of text has a space wherever it knows no character. That of a letter with a name of its own isn't one.
    CEDLU32String readText(const IDOMGlyph::Data& glyph) const override {
        const CEDLU32String text = textOf(glyph);
        if (text != U" " || glyph.glyphIndex == 0 || !(glyph.bounds.width > 0 && glyph.bounds.height > 0))
            return text;
        const std::string_view name = m_face->getGlyphName(glyph.glyphIndex);
        const bool isLetter = !name.empty() && !hasDigits(name) && name.find("space") == std::string_view::npos;
        return isLetter ? CEDLU32String() : text;
    }

    bool isReserved(ps_value name, const IDOMGlyph::Data& glyph) const override {
        return font_int_entry(m_charStrings->dict, name, glyph.glyphIndex) != glyph.glyphIndex;
    }

    CAdded addGlyph(const IDOMFont& font, const IDOMGlyph::Data& glyph, ps_value name) override {
        const COutputFace::CGlyph added = m_face->addGlyph(font, glyph.glyphIndex);
        if (const ps_value number = ps_value::of_int(added.number); ps_dict_get(m_charStrings->dict, name) != number)
            makeOwnCharStrings().put(name, number);
        return {added.advance, added.stretch, added.ownCode, added.isUntold};
    }

    font_record& define(CDictBuilder& entries) override {
        entries.put("CharStrings"_n, ps_ref(ps_value(m_charStrings->dict)));
        font_record& record = m_face->define(entries);
        record.char_strings = ps_ref(ps_value(m_charStrings->dict));
        return record;
    }

    // Few fonts have glyphs that need other names than the program's.
    CDictBuilder& makeOwnCharStrings() {
        if (m_ownCharStrings)
            return *m_ownCharStrings;
        m_ownCharStrings = std::make_shared<CDictBuilder>(m_ctx);
        if (m_charStrings)
            check(ps_dict_copy_into(m_ctx, m_charStrings->dict, m_ownCharStrings->dict));
        m_charStrings = m_ownCharStrings;
        replaceCharStrings(*m_charStrings->dict);
        return *m_ownCharStrings;
    }

    const std::unique_ptr<COutputFace> m_face;
    std::shared_ptr<const CDictBuilder> m_charStrings;
    std::shared_ptr<CDictBuilder> m_ownCharStrings; // This is null while the font has those of its program.
};

// The engine runs "dombuildglyph" for each glyph, which comes back here for the glyph's content.
class CDrawnFont final : public CSimpleFont {
public:
    // The font may be of any kind. With `blank`, its glyphs lose their content. The number tells the job's fonts of
    // this kind apart.
    CDrawnFont(rip_context* ctx, CPageContext& page, const shared_ptr<IDOMFont>& font, uint32_t faceIndex,
               uint64_t identity, uint32_t number, bool blank)
        : CSimpleFont(ctx, page), m_font(dynamicCast<IDOMType3Font>(font)),
          m_outlines(blank || m_font ? nullptr : font), m_faceIndex(faceIndex), m_identity(identity), m_number(number),
          m_blank(blank) {}

    shared_ptr<IDOMGlyph> findDrawnGlyph(ps_value name) const override {
        const auto known = m_contents.find(name.literal().bits);
        return known == m_contents.end() ? nullptr : known->second;
    }

private:
    uint32_t keyOf(const IDOMGlyph::Data& glyph) const override {
        return m_blank || m_outlines || m_font->hasGlyphForID(glyph.glyphIndex) ? glyph.glyphIndex : leftOut;
    }

    CEDLString ownNameOf(const IDOMGlyph::Data& glyph) const override {
        const CEDLString name = m_font && glyph.glyphName ? glyph.glyphName->getName() : "";
        return name == ".notdef" ? "" : name;
    }

    // A run of text has a space wherever it knows no character.
    CEDLU32String readText(const IDOMGlyph::Data& glyph) const override {
        const CEDLU32String text = textOf(glyph);
        if (text != U" " || !m_font || m_page.output->unicodeRequired)
            return text;
        const shared_ptr<IDOMGlyph> own = m_font->getGlyphForID(glyph.glyphIndex);
        return own && own->firstChild() && own->getCharacters().empty() ? CEDLU32String() : text;
    }

    CAdded addGlyph(const IDOMFont&, const IDOMGlyph::Data& glyph, ps_value name) override {
        m_contents[name.bits] = m_blank || m_outlines ? makeContent(glyph) : m_font->getGlyphForID(glyph.glyphIndex);
        // Unknown text is guessed by the codes, as findFreeCode tells, and the glyphs are numbered by those of the
        // source.
        const bool keepsCode = m_font && (readText(glyph).empty() || !findUsualCode(ps_name_chars(m_ctx, name)));
        return {.ownCode = keepsCode ? glyph.glyphIndex : uint16_t(0)};
    }

    shared_ptr<IDOMGlyph> makeContent(const IDOMGlyph::Data& glyph) const {
        IDOMGlyph::Data data;
        data.advance = std::abs(glyph.nominalAdvance != 0 ? glyph.nominalAdvance : glyph.advance);
        const shared_ptr<IDOMPathNode> path = m_outlines ? makePath(glyph.glyphIndex) : nullptr;
        if (path)
            data.bounds = path->getBounds(true, true);
        const shared_ptr<IDOMGlyph> content = IDOMGlyph::create(m_page.factory, data);
        if (path)
            content->appendChild(path);
        return content;
    }

    // Returns null for a damaged glyph.
    shared_ptr<IDOMPathNode> makePath(uint16_t glyph) const {
        IEDLClassFactory* factory = m_page.factory;
        const float black = 0;
        try {
            return IDOMPathNode::create(
                factory, IFontLibrary::create(factory)->getGlyphOutline(m_outlines, m_faceIndex, glyph),
                IDOMSolidColorBrush::createFromValues(factory, IDOMColorSpaceDeviceGray::create(factory), 1, &black));
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errFontProcessing)
                throw;
            reportDamagedGlyphs(*m_outlines);
            return nullptr;
        }
    }

    // The glyphs are given in ems. They are written in units of about the size that they had.
    float getUnit() const {
        const shared_ptr<DrunVexa::IPDFDictionary> dictionary = m_font ? m_font->getDictionary() : nullptr;
        const auto array = dynamicCast<DrunVexa::IPDFArray>(dictionary ? dictionary->get("FontMatrix") : nullptr);
        CEDLVector<double> m;
        const double unit =
            array && array->getNumbers(m) && m.size() == 6 ? std::sqrt(std::abs(m[0] * m[3] - m[1] * m[2])) : 0;
        return unit > 0 ? float(std::pow(10.0, std::clamp(std::round(std::log10(unit)), -4.0, 0.0))) : 0.001F;
    }

    font_record& define(CDictBuilder& entries) override {
        const float unit = getUnit();
        CArrayBuilder call(m_ctx, 1);
        call.set(0, engineName(m_ctx, "dombuildglyph").executable());
        call.array->attributes |= attr_procedure;
        const char* const otherName = m_outlines ? "Outlines" : "Invisible";
        // The font's own name has a number that counts all documents of the process, and a job is to look the same
        // whatever ran before.
        entries.put("FontName"_n, engineName(m_ctx, m_font ? "Type3_" + std::to_string(m_number) : otherName));
        entries.put("OrigFontMatrix", numberArray(m_ctx, std::array{unit, 0.0F, 0.0F, unit, 0.0F, 0.0F}));
        entries.put("InternalFont", engineString(m_ctx, std::to_string(m_identity)));
        entries.put("BuildGlyph"_n, ps_ref(ps_value(call.array)));
        font_record& record = attachFontRecord(entries, font_type::type3, unit);
        record.build_glyph = call.release();
        // The devices know a font with procedures by its serial, and the dictionaries are parts of one font.
        m_serial = m_serial ? m_serial : record.serial;
        record.serial = m_serial;
        return record;
    }

    const shared_ptr<IDOMType3Font> m_font; // null for a font with outlines
    const shared_ptr<IDOMFont> m_outlines;  // null for a blank font, and for one of Type 3
    const uint32_t m_faceIndex;
    const uint64_t m_identity;
    const uint32_t m_number;
    const bool m_blank;
    uint64_t m_serial = 0;
    std::unordered_map<uint64_t, shared_ptr<IDOMGlyph>> m_contents; // by the names' values
};

// ----- fonts with CIDs

// A glyph has its CID in the font's character collection where it has one. The others go into a CIDFont with the
// ordering Identity, under their own numbers.
class CCIDFont final : public COutputFont {
public:
    CCIDFont(rip_context* ctx, CPageContext& page, std::unique_ptr<COutputFace> face, std::optional<CCIDInfo> info)
        : m_ctx(ctx), m_page(page), m_face(std::move(face)), m_identity(ctx, {}), m_spareCID(m_face->getGlyphCount()),
          m_sparesLeft(m_face->getMissingFont() ? UINT16_MAX - std::min<uint32_t>(m_spareCID, UINT16_MAX)
                                                : UINT16_MAX) {
        if (info)
            m_collection.emplace(ctx, std::move(*info));
    }

    std::vector<CEncodedGlyph> encode(const IDOMFont& font, std::span<const IDOMGlyph::Data> glyphs,
                                      bool sideways) override {
        const bool vertical = sideways && m_page.writesPDF();
        std::vector<CEncodedGlyph> encoded(glyphs.size());
        for (size_t i = 0; i < glyphs.size(); ++i) {
            const uint16_t index = glyphs[i].glyphIndex;
            if (m_face->hides(index) || (index == 0 && !mayShowGlyphZero()))
                continue;
            const CEDLU32String text = textOf(glyphs[i]);
            const CEntry* entry = m_glyphs.find(index, text);
            if (!entry)
                entry = &m_glyphs.add(index, text, encodeGlyph(font, index, text, glyphs[i].characters == unknownText));
            CFontDictionary& dictionary = getDictionary(*entry->set, vertical);
            // A column's glyphs hang from the usual point: above their middles.
            const device_point origin = vertical ? device_point{entry->advance / 2, 0.88F} : device_point{};
            encoded[i] = {dictionary.entries.dict, ps_value::of_int(entry->cid), entry->stretch, origin};
        }
        return encoded;
    }

private:
    // These are the CIDs of one ordering. Both writing modes share the tables.
    struct CCIDSet {
        CCIDSet(rip_context* ctx, CCIDInfo given)
            : info(std::move(given)), glyphs(ctx), horizontal(ctx), vertical(ctx) {}
        bool has(uint32_t cid) const { return ps_dict_get(glyphs.dict, ps_value::of_int(cid)) != ps_no_value; }

        const CCIDInfo info;
        CDictBuilder glyphs; // by CID
        CFontDictionary horizontal, vertical;
    };
    struct CEntry {
        CCIDSet* set;
        uint32_t cid;
        float advance, stretch;
    };

    bool mayShowGlyphZero() const {
        if (!(m_page.job_flags & dom_glyph_zero_rule))
            return true;
        if (!m_face->marks(0))
            return false;
        if (m_page.job_flags & dom_pdf_x)
            blockOutput(m_page, "PDF/X: CID text references marking Glyph ID 0 - blocking");
        if (m_page.job_flags & dom_pdf_a)
            blockOutput(m_page, "PDF/A: CID text references marking Glyph ID 0 - blocking");
        blockOutput(m_page, "CID text references marking Glyph ID 0 - blocking");
    }

    // Returns a CID for another text of a glyph. First come the numbers of no glyph, then those of others, but never in
    // a font that isn't embedded: there the CID alone tells which glyph to show.
    uint32_t takeSpareCID() {
        --m_sparesLeft;
        if (m_spareCID >= UINT16_MAX)
            m_spareCID = 1;
        return m_spareCID++;
    }

    // Returns the glyph's CID in the collection, or 0 if it has none that is free.
    uint32_t findInCollection(uint16_t glyph, uint16_t ownCID) const {
        if (!m_collection)
            return 0;
        const auto known = m_collection->info.cids.find(glyph);
        const uint32_t cid = known == m_collection->info.cids.end() ? ownCID : known->second;
        return m_collection->has(cid) ? 0 : cid;
    }

    // Without a text, pdftotext 22.12 takes the CID itself for a character, which tells nothing where it is a new one.
    // With `isUnknown` the document says that it is none.
    CEntry encodeGlyph(const IDOMFont& font, uint16_t glyph, const CEDLU32String& text, bool isUnknown) {
        const COutputFace::CGlyph added = m_face->addGlyph(font, glyph);
        CEntry entry{&m_identity, findInCollection(glyph, added.ownCode), added.advance, added.stretch};
        // The CIDs of the usual collections are known characters.
        const bool isTold =
            !text.empty() || (entry.cid && rip::code_map_of_collection(m_ctx, m_collection->info.ordering));
        if (m_page.output->unicodeRequired && !isTold)
            blockForLackOfUnicode(m_page);
        if (entry.cid) {
            entry.set = &*m_collection;
        } else {
            entry.cid = m_collection || !added.ownCode ? glyph : added.ownCode;
            while (m_identity.has(entry.cid) && m_sparesLeft)
                entry.cid = takeSpareCID();
            if (m_identity.has(entry.cid)) // There is no CID left, so the glyph keeps the text that it had first.
                return {&m_identity, glyph, added.advance, added.stretch};
        }
        const bool misleads = text.empty() && entry.set == &m_identity && entry.cid != added.ownCode;
        const ps_value cid = ps_value::of_int(entry.cid);
        entry.set->glyphs.put(cid, ps_value::of_int(added.number));
        for (CFontDictionary* dictionary : {&entry.set->horizontal, &entry.set->vertical}) {
            dictionary->setText(cid, isUnknown || misleads ? unknownText : text);
            dictionary->setWidth(cid, added.advance);
        }
        return entry;
    }

    CFontDictionary& getDictionary(CCIDSet& set, bool vertical) {
        CFontDictionary& dictionary = vertical ? set.vertical : set.horizontal;
        if (dictionary.record)
            return dictionary;
        rip_status status = rip_status::ok;
        entry_writer(m_ctx, dictionary.entries.dict, status)
            .system_info(set.info.registry, set.info.ordering, int32_t(set.info.supplement));
        check(status);
        dictionary.setRecord(m_face->define(dictionary.entries));
        dictionary.record->cid_map = ps_ref(ps_value(set.glyphs.dict));
        dictionary.record->has_wmode = true;
        dictionary.record->vertical = vertical;
        return dictionary;
    }

    rip_context* const m_ctx;
    CPageContext& m_page;
    const std::unique_ptr<COutputFace> m_face;
    CCIDSet m_identity;
    std::optional<CCIDSet> m_collection;
    uint32_t m_spareCID, m_sparesLeft;
    CGlyphTable<CEntry> m_glyphs;
};

std::optional<CCIDInfo> findCollection(rip_context* ctx, const COutputFace& face, IDOMFontOpenType& font,
                                       uint32_t faceIndex) {
    const DrunVexa::CFontDescription* missing = face.getMissingFont();
    if (!missing)
        return getPageContext(ctx)->writesPDF() ? domMakeCIDInfoForFont(ctx, font, faceIndex) : std::nullopt;
    if (missing->ordering.empty() || missing->ordering == "Identity")
        return std::nullopt;
    return CCIDInfo{missing->registry, missing->ordering, missing->supplement, {}};
}

} // namespace

// ----- the job's fonts

COutputFonts::COutputFonts(rip_context* ctx, CPageContext& page)
    : m_ctx(ctx), m_page(page), m_staleAfter(dizGetEnvCount("D_STALE_FONT_DISCARD_THRESH", 0, 100)) {}

template<class F> COutputFont& COutputFonts::findOrMake(IDOMFont& font, uint32_t faceIndex, bool blank, F&& make) {
    if (std::exchange(m_lastPage, m_page.output->pagesBegun) != m_page.output->pagesBegun)
        discardStaleFonts();
    uint64_t identity = 0;
    if (!font.hash(identity))
        throwError(errFontProcessing);
    const auto* outlines = dynamic_cast<const IDOMFontOpenType*>(&font);
    const uint32_t variant[] = {faceIndex, blank, outlines && outlines->isEmbedded()};
    hashBytes(variant, sizeof variant, identity);
    auto known = m_fonts.find(identity);
    if (known == m_fonts.end())
        known = m_fonts.emplace(identity, make(identity)).first;
    known->second->lastPage = m_lastPage;
    return *known->second;
}

COutputFont& COutputFonts::find(const shared_ptr<IDOMFont>& font, uint32_t faceIndex) {
    return findOrMake(*font, faceIndex, false, [&](uint64_t identity) -> std::unique_ptr<COutputFont> {
        const auto outlines = dynamicCast<IDOMFontOpenType>(font);
        if (!outlines)
            return std::make_unique<CDrawnFont>(m_ctx, m_page, font, faceIndex, identity, ++m_drawnFonts, false);
        try {
            auto face = std::make_unique<COutputFace>(m_ctx, m_page, outlines, faceIndex);
            if (!face->isComposite())
                return std::make_unique<CNamedOutlineFont>(m_ctx, m_page, std::move(face));
            std::optional<CCIDInfo> collection = findCollection(m_ctx, *face, *outlines, faceIndex);
            return std::make_unique<CCIDFont>(m_ctx, m_page, std::move(face), std::move(collection));
        } catch (const IEDLError& error) { // The font library draws more damaged fonts than the engine can read.
            if (error.getErrorCode() != errFontProcessing && error.getErrorCode() != errBadFont)
                throw;
            return std::make_unique<CDrawnFont>(m_ctx, m_page, font, faceIndex, identity, ++m_drawnFonts, false);
        }
    });
}

COutputFont& COutputFonts::findBlank(const shared_ptr<IDOMFont>& font, uint32_t faceIndex) {
    return findOrMake(*font, faceIndex, true, [&](uint64_t identity) {
        return std::make_unique<CDrawnFont>(m_ctx, m_page, font, faceIndex, identity, ++m_drawnFonts, true);
    });
}

const COutputFont* COutputFonts::findByIdentity(uint64_t identity) const {
    const auto known = m_fonts.find(identity);
    return known == m_fonts.end() ? nullptr : known->second.get();
}

// A font that comes again afterwards is written a second time.
void COutputFonts::discardStaleFonts() {
    if (m_staleAfter)
        std::erase_if(m_fonts,
                      [this](const auto& entry) { return entry.second->lastPage + m_staleAfter < m_lastPage; });
}

COutputFonts& getOutputFonts(rip_context* ctx) {
    CPageContext& page = *getPageContext(ctx);
    if (!page.output->fonts)
        page.output->fonts = std::make_shared<COutputFonts>(ctx, page);
    return *page.output->fonts;
}

} // namespace DIZ::domadapter
