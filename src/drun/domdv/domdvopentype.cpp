#include "drun/domdv/domdvopentype.h"

#include "common/font/otfcompleter.h"
#include "common/libfont/fontdata.h"
#include "common/libfont/glyphnames.h"
#include "common/libfont/tttables.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/isession.h"
#include "controller/values/edlhash.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/tempstore.h"
#include "dom/domclassid.h"
#include "rip/fonts/cff/reader.h"
#include "rip/fonts/installed.h"
#include "rip/fonts/shape.h"
#include "rip/fonts/truetype/font.h"

#include <algorithm>
#include <cmath>

namespace DrunVexa {

using namespace DIZ;
using rip::sfnt_tag;

namespace {

int16_t toFontUnits(float length) { return int16_t(std::clamp(std::round(length), -32767.0F, 32767.0F)); }

// Damaged OpenType fonts may have lost them.
bool hasWidths(const rip::face_program& program) {
    const rip::sfnt_file* file = program.tables();
    return !file || (file->has(sfnt_tag("hhea")) && file->has(sfnt_tag("hmtx")));
}

CGlyphExtent measureGlyph(rip::face_program& program, uint32_t glyph, float scale) {
    CGlyphExtent extent;
    if (const rip::glyph_shape* shape = program.outline(glyph); shape && !shape->points.empty()) {
        const auto [left, right] = std::ranges::minmax(shape->points, {}, &rip::device_point::x);
        const auto [bottom, top] = std::ranges::minmax(shape->points, {}, &rip::device_point::y);
        extent.xMin = toFontUnits(left.x * scale);
        extent.yMin = toFontUnits(bottom.y * scale);
        extent.xMax = toFontUnits(right.x * scale);
        extent.yMax = toFontUnits(top.y * scale);
    }
    extent.advance = uint16_t(std::clamp(std::round(program.advance(glyph) * scale), 0.0F, 65535.0F));
    if (hasWidths(program)) {
        // A TrueType glyph is moved to where its bearing says.
        const rip::tt_font* trueType = program.truetype();
        extent.leftBearing = trueType ? int16_t(trueType->left_bearing(glyph)) : extent.xMin;
    } else {
        extent.leftBearing = extent.xMin;
        extent.advance = uint16_t(std::clamp(extent.xMin + extent.xMax, 0, 32767)); // This is likely.
    }
    return extent;
}

// Glyphs may be hundreds of ems large, where the font's matrix is 1 and its runs are tiny.
bool fitsUnits(rip::face_program& program, float unitsPerEm) {
    constexpr float largest = 32767;
    const float scale = unitsPerEm / program.units_per_em();
    const auto fits = [&](const rip::device_point& p) {
        return std::max(std::abs(p.x), std::abs(p.y)) * scale <= largest;
    };
    for (uint32_t glyph = 0; glyph < program.glyph_count(); ++glyph)
        if (const rip::glyph_shape* shape = program.outline(glyph); shape && !std::ranges::all_of(shape->points, fits))
            return false;
    return true;
}

// A subset may have more glyphs than the first encoding reaches. Their names tell their characters. TrueType subsets
// also keep the names of what they left out. A blank one among them has any advance, so that two subsets of a font
// would disagree on it. The document has no width for it, unlike for the blanks that it uses.
void addNamedCharacters(rip::face_program& program, const std::vector<float>& widths,
                        std::map<uint32_t, uint16_t>& characters) {
    const auto isLeftOut = [&](uint32_t glyph) {
        const rip::glyph_shape* shape = program.truetype() && widths[glyph] == 0 ? program.outline(glyph) : nullptr;
        return shape && shape->points.empty();
    };
    for (uint32_t glyph = 1; program.has_glyph_names() && glyph < program.glyph_count(); ++glyph)
        if (uint32_t character = 0;
            getUnicodeForGlyphName(CEDLString(program.glyph_name(glyph)), character, true, false, false, false) &&
            !isLeftOut(glyph))
            characters.try_emplace(character, uint16_t(glyph));
}

void describeStyle(const CFontDescription& description, CFontParts& parts) {
    const auto isNamed = [&](const char* word) { return description.name.find(word) != CEDLString::npos; };
    const int32_t flags = std::max(description.flags, 0);
    parts.name = description.name;
    parts.bold = flags & rip::font_description::force_bold || isNamed("Bold");
    parts.italic = flags & rip::font_description::italic || isNamed("Italic") || isNamed("Oblique");
    parts.fixedPitch = flags & rip::font_description::fixed_pitch;
    parts.isWhole = !description.embedded;
}

} // namespace

CDocumentFontSource::CDocumentFontSource(IEDLClassFactory* factory, const shared_ptr<IDOMFontSource>& program,
                                         CFontDescription description, ListCharacters listCharacters)
    : m_factory(factory), m_program(program), m_description(std::move(description)),
      m_listCharacters(std::move(listCharacters)) {}

const CClassID& CDocumentFontSource::getClassID() const {
    static constexpr CClassID id = classid::ownID("CDocumentFontSource");
    return id;
}

// Nobody can change it, so it is its own copy.
bool CDocumentFontSource::clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) {
    copy = this;
    return true;
}

bool CDocumentFontSource::hash(uint64_t& state) {
    for (const CEDLString* text : {&m_description.name, &m_description.ordering})
        hashBytes(text->data(), uint32_t(text->size()), state);
    hashValue(m_description.embedded, state);
    hashValue(m_description.composite, state);
    hashValue(m_description.widthsAndTexts, state);
    return m_program->hash(state);
}

shared_ptr<IInputStream> CDocumentFontSource::getStream() {
    const std::lock_guard lock(m_fileLock);
    if (!m_file) {
        const CEDLString file = makeOpenTypeFile();
        shared_ptr<IInputStream> stream =
            IInputStream::createFromMemory(m_factory, file.data(), int64_t(file.size()), true, false);
        // Thousands of fonts may share a program, and each has a file of its own.
        if (auto* session = dynamic_cast<ISession*>(m_factory))
            stream = session->getTempStore()->createReaderFromStream(stream);
        m_file = IDOMFontSourceFromStream::create(m_factory, stream);
    }
    return m_file->getStream();
}

void CDocumentFontSource::releaseFile() {
    const std::lock_guard lock(m_fileLock);
    m_file = nullptr;
}

uint16_t CDocumentFontSource::getFsType() const {
    const auto data = readFontData(*m_program);
    rip::sfnt_file file;
    if (!data || !file.open(*data))
        return 0;
    const rip::font_bytes bytes = file.table(sfnt_tag("OS/2"));
    Font::TTOS2Table table;
    const bool isSound =
        !bytes.empty() && table.unpack(dizBigEndian, bytes.data(), uint32_t(bytes.size())) && table.version <= 5;
    return isSound ? table.fsType : 0; // A damaged table is replaced by one that allows everything.
}

CEDLString CDocumentFontSource::makeOpenTypeFile() const {
    const rip::held_face program = openFace(*m_program, 0);
    CFontParts parts;
    describeStyle(m_description, parts);
    parts.postScript = m_description.postScript;
    for (const auto& [character, glyph] : m_listCharacters())
        if (const std::optional<uint32_t> index = program->index_of(glyph))
            parts.characters.emplace(character, uint16_t(*index));
    std::vector<float> widths(program->glyph_count());
    if (m_description.listWidths)
        for (const auto& [glyph, width] : m_description.listWidths())
            if (const std::optional<uint32_t> index = program->index_of(glyph);
                index && *index < widths.size() && widths[*index] == 0)
                widths[*index] = width;
    program->number_by_index();
    addNamedCharacters(*program, widths, parts.characters);
    // PostScript outlines usually have this em, though libgxps 0.3 and MuPDF 1.21 take any. In XPS, runs make up for
    // another one by their size, and readers that judge gaps by that would tear words apart.
    constexpr float usualUnits = 1000, fewestUnits = 16;
    const bool isRescaled =
        !program->truetype() && !program->tables() && !program->is_cid_keyed() && program->units_per_em() != usualUnits;
    float units = program->units_per_em();
    if (isRescaled)
        units = fitsUnits(*program, usualUnits) ? usualUnits : fewestUnits;
    parts.unitsPerEm = uint16_t(units);
    for (uint32_t glyph = 0; glyph < program->glyph_count(); ++glyph) {
        parts.glyphs.push_back(measureGlyph(*program, glyph, units / program->units_per_em()));
        if (m_description.findWidth)
            parts.glyphs.back().advance =
                uint16_t(std::clamp(std::round(m_description.findWidth(glyph) * units), 0.0F, 32767.0F));
        // Readers take a gap between two letters for the end of a word, and judge it by the font's widths.
        constexpr float widestUnseenGap = 0.05F; // in ems
        if (float(parts.glyphs.back().advance) + widestUnseenGap * units < widths[glyph] * units)
            parts.glyphs.back().advance = uint16_t(std::min(std::round(widths[glyph] * units), 32767.0F));
        if (!program->truetype())
            continue;
        const bool isSound = parts.glyphs.back().hasOutline() || program->outline(glyph);
        parts.outlines.push_back(isSound ? program->truetype()->glyph_data(glyph) : rip::font_bytes());
        // Those who cut a subset seldom keep its names in step.
        if (!m_description.composite)
            parts.glyphNames.emplace_back(m_description.embedded ? "" : program->glyph_name(glyph));
    }

    if (const rip::sfnt_file* file = program->tables()) {
        for (const uint32_t tag : file->tags())
            if (hasWidths(*program) || (tag != sfnt_tag("hhea") && tag != sfnt_tag("hmtx")))
                parts.tables[tag] = file->table(tag);
    } else if (program->cff()) {
        parts.tables[sfnt_tag("CFF ")] = program->data();
    }
    if (program->truetype())
        return completeOpenTypeFont(parts);
    // The engine reads more damaged fonts, and writes them anew. It also blends those with several masters, which
    // others no longer do.
    if (program->cff() && program->cff()->top().weights.empty() && !isRescaled)
        if (CEDLString file = attempt([&] { return completeOpenTypeFont(parts); }); !file.empty())
            return file;
    const std::vector<uint8_t> charStrings = program->to_cff(units);
    parts.tables[sfnt_tag("CFF ")] = charStrings;
    return completeOpenTypeFont(parts);
}

std::optional<CDocumentFontSource::CGlyphUse> CDocumentFontSource::findUse(uint16_t glyph) const {
    const std::lock_guard lock(m_useLock);
    const auto known = m_uses.find(glyph);
    return known == m_uses.end() ? std::nullopt : std::optional(known->second);
}

void CDocumentFontSource::addUse(uint16_t glyph, const CGlyphUse& use) {
    const std::lock_guard lock(m_useLock);
    m_uses.try_emplace(glyph, use);
}

rip::held_face openFace(IDOMFontSource& source, uint32_t faceIndex) {
    const auto data = readFontData(source);
    if (!data)
        throwError(errIO);
    rip::held_face program(rip::face_program::open(data, 0, false, int(faceIndex)));
    if (!program)
        throwError(errFontProcessing);
    return program;
}

} // namespace DrunVexa
