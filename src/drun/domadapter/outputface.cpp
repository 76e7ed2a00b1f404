/*
 * Opens the program of a font for a job that writes, settles how the output may use it, and fills
 * the engine's font dictionaries accordingly. The constructor decides in a fixed order:
 * substitute, composite or simple, name, embedding, and last the licence, which can overrule
 * embedding or throw. Callers then ask about single glyphs and add the ones they show; with a
 * substitute, adding builds up the fitted program that is written in place of the opened one.
 * define may run several times over one face, and turns those decisions into entries and a font
 * record.
 */
#include "drun/domadapter/outputface.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/shape.h"
#include "rip/fonts/truetype/sfnt.h"
#include "rip/kernel/losses.h"

namespace DIZ::domadapter {

using namespace rip;
using DrunVexa::CDocumentFontSource;

namespace {

bool isEmbeddingRestricted(const face_program& program) {
    constexpr uint32_t permissionBits = 0xf, restrictedLicence = 2, bitmapsOnly = 0x200;
    constexpr size_t fsTypeAt = 8;
    // A program without tables counts as unrestricted. The low four bits are compared as a whole:
    // 0x0002 is restricted, but 0x0006 also grants a milder right and passes. 0x0200 allows
    // bitmaps alone, which is no use for outlines.
    const uint32_t rights = program.tables() ? be16_at(program.tables()->table(sfnt_tag("OS/2")), fsTypeAt) : 0;
    return (rights & permissionBits) == restrictedLicence || rights & bitmapsOnly;
}

} // namespace

font_record& attachFontRecord(CDictBuilder& font, font_type type, float scale) {
    font_record* record = font_record_new(font.ctx, type);
    if (!record)
        throw CEngineFailure{rip_status::VMerror};
    // The holder drops this function's own reference at the end, even if a step below throws. The
    // caller's reference is then good for as long as the dictionary keeps the record.
    const ps_holder held(font.ctx, record);
    font.put("FontType"_n, ps_value::of_int(int(type)));
    font.put("FontMatrix"_n, numberArray(font.ctx, std::array{scale, 0.0F, 0.0F, scale, 0.0F, 0.0F}));
    check(font_attach(font.ctx, font.dict, record, {scale, 0, 0, scale, 0, 0}));
    return *record;
}

// A bare program is taken as it is: the devices cut their own subsets, and need no complete file for that.
COutputFace::COutputFace(rip_context* ctx, CPageContext& page, const shared_ptr<IDOMFontOpenType>& font,
                         uint32_t faceIndex)
    : m_ctx(ctx), m_page(page), m_data(font->getData()), m_source(dynamicCast<CDocumentFontSource>(m_data.fontSource)),
      m_shared(page.faces.open(m_source ? *m_source->getProgram() : *font->getFontSource(), faceIndex)),
      m_program(m_shared->program->twin()) {
    m_composite = !m_program->has_glyph_names();
    if (m_source) {
        const DrunVexa::CFontDescription& description = m_source->getDescription();
        if (!description.embedded)
            m_fitted.reset(new fitted_program(ctx, *m_program));
        // A substitute's own CIDs don't count, for the document addresses its glyphs as the
        // missing font's. This needs m_fitted to be settled first.
        m_composite = description.composite || (m_program->is_cid_keyed() && !m_fitted);
    }
    m_name = m_data.name.empty() && m_program->name() ? m_program->name() : m_data.name;

    const bool staysOut = page.writesPDF() ? m_data.doNotEmbedInPDF : m_data.doNotEmbedInPostScript;
    // A font without a name is embedded whatever the flags say, since a reader would have nothing
    // to look it up by.
    m_embedded = m_name.empty() || (m_data.embedded && !staysOut) ||
                 (m_composite && !dizGetEnv("VEXA_EMBED_ALL_CIDFONT").empty());
    // This comes last because it reads m_composite and m_fitted and overrides m_embedded.
    checkLicence(!page.allow_restricted_fonts && isEmbeddingRestricted(*m_program));
}

// A restricted simple font, or one with a substitute, stays usable but goes out unembedded, unless
// the job is PDF/A or PDF/X.
void COutputFace::checkLicence(bool restricted) {
    m_restricted = restricted;
    if (!restricted)
        return;
    m_embedded = false;
    // No reader can put another font in the place of one whose glyphs go by their numbers.
    // The standards allow no other font at all.
    if (m_page.job_flags & (dom_pdf_a | dom_pdf_x) || (m_composite && !m_fitted)) {
        // If both flags are set, the note names PDF/A. For a composite font in a job with neither,
        // the note stays as it was.
        if (m_page.job_flags & dom_pdf_a)
            m_page.compliance_note = "PDF/A: Restricted font encountered";
        else if (m_page.job_flags & dom_pdf_x)
            m_page.compliance_note = "PDF/X: Restricted font encountered";
        rip_tell(m_ctx, "Restricted font encountered - Aborting");
        throw CEngineFailure{rip_status::typecheck};
    }
}

std::string_view COutputFace::getGlyphName(uint16_t glyph) const {
    // Those who cut a TrueType subset seldom keep its names in step.
    const bool reliable = !m_program->truetype() || !m_source || m_fitted;
    return reliable && glyph < getGlyphCount() ? m_program->glyph_name(glyph) : std::string_view();
}

std::shared_ptr<const CDictBuilder> COutputFace::getCharStrings() const {
    if (m_fitted || m_program->truetype())
        return nullptr;
    if (!m_shared->charStrings) {
        const auto glyphs = std::make_shared<CDictBuilder>(m_ctx);
        glyphs->put(".notdef"_n, ps_value::of_int(0));
        // Counting down lets the lowest glyph win a name that occurs twice: if 5 and 9 are both
        // "A", 5 overwrites 9, and CNamedOutlineFont::isReserved then makes 9 take another name.
        // With three glyphs the loop visits 2 and 1.
        for (uint32_t glyph = getGlyphCount(); glyph-- > 1;)
            if (const std::string_view name = getGlyphName(uint16_t(glyph)); !name.empty() && name != ".notdef")
                glyphs->put(name, ps_value::of_int(glyph));
        m_shared->charStrings = glyphs;
    }
    return m_shared->charStrings;
}

bool COutputFace::marks(uint16_t glyph) const {
    const glyph_shape* shape = m_program->outline(glyph);
    return shape && !shape->points.empty();
}

bool COutputFace::hides(uint16_t glyph) const {
    // A substitute's notdef isn't hidden here; addGlyph gives it a blank shape, so that its width
    // is kept.
    return glyph >= getGlyphCount() ||
           (glyph == 0 && m_program->truetype() && !m_fitted && !m_ctx->params.truetype_notdef);
}

COutputFace::CGlyph COutputFace::addGlyph(const IDOMFont& font, uint16_t glyph) {
    const float own = m_program->metrics(m_ctx, glyph).advance.x / m_program->units_per_em();
    // The run's font is asked, not m_source, because it may know uses of glyphs that the first one
    // didn't.
    const auto source = dynamicCast<CDocumentFontSource>(font.getFontSource());
    const auto use = source ? source->findUse(glyph) : std::nullopt;
    const CDocumentFontSource::CGlyphUse wanted = use.value_or(CDocumentFontSource::CGlyphUse{0, own, 1});
    // The program is written with its own numbers and shapes, so the stretch is 1. A document
    // width of zero or less gives way to the program's advance, such as 1024 / 2048 = 0.5 em.
    if (!m_fitted)
        return {glyph, wanted.width > 0 ? wanted.width : own, 1, wanted.isUntold ? wanted.cid : uint16_t(0),
                wanted.isUntold};
    const bool blank = glyph == 0 && m_program->truetype() && !m_ctx->params.truetype_notdef;
    // The fitted program hands out its own number, which can differ from the glyph's index.
    // Callers must store this one in their charstrings or CID map.
    const uint32_t number =
        m_fitted->add(blank ? std::nullopt : std::optional<uint32_t>(glyph), wanted.width, wanted.stretch);
    return {number, wanted.width, wanted.stretch, wanted.cid, wanted.isUntold};
}

void COutputFace::describe(CDictBuilder& font) const {
    // Negative flags mean that there are none to write.
    if (m_data.descriptorFlags >= 0)
        font.put("Flags", ps_value::of_int(m_data.descriptorFlags & 0x3fffffff));
    if (!m_data.panose.empty()) {
        CDictBuilder style(m_ctx);
        style.put("Panose", engineString(m_ctx, m_data.panose));
        font.put("Style", style.release());
    }
    if (m_source) {
        CDictBuilder descriptor(m_ctx);
        for (const auto& [key, number] : m_source->getDescription().numbers)
            descriptor.put(key, ps_value::of_real(number));
        font.put("FontDescriptor", descriptor.release());
        if (!m_source->getDescription().widths.empty()) {
            CDictBuilder widths(m_ctx);
            for (const auto& [name, ems] : m_source->getDescription().widths)
                widths.put(name, ps_value::of_real(ems));
            font.put("DocumentWidths", widths.release());
        }
    }
}

font_record& COutputFace::define(CDictBuilder& font) const {
    constexpr size_t longestName = 127;
    const ps_value name = engineName(m_ctx, std::string_view(m_name).substr(0, longestName));
    font.put(m_composite ? "CIDFontName"_n : "FontName"_n, name);
    font.put("Embedded"_n, ps_value::of_bool(m_embedded));
    if (!m_embedded)
        font.put("NewSubstFontName", name);
    if (m_fitted)
        font.put("Substituted", ps_value::of_bool(true));
    if (m_restricted)
        font.put("RestrictedFont", ps_value::of_bool(true));
    // FontInfo must already be in the dictionary, as CFontDictionary's constructor sees to; its
    // entry is dereferenced unchecked.
    CDictBuilder(m_ctx, *font_dict_entry(font.dict, "FontInfo"_n)).put("IsSubset", ps_value::of_bool(m_data.subset));
    describe(font);

    glyph_program* program = m_fitted ? static_cast<glyph_program*>(m_fitted.get()) : m_program.get();
    const bool trueType = program->kind() == program_kind::truetype;
    const font_type simple = trueType ? font_type::truetype : font_type::type1;
    const font_type byCID = trueType ? font_type::cid_truetype : font_type::cid_type1;
    font_record& record = attachFontRecord(font, m_composite ? byCID : simple, 1);
    // Each record counts as one more user of the program it points to.
    ++program->uses;
    record.program = program;
    // The font matrix has scale 1, so the step from design units to ems lies here: 1/2048 for a
    // program with 2048 units.
    record.unit = 1 / program->units_per_em();
    return record;
}

} // namespace DIZ::domadapter
