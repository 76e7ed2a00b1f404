/*
 * Answers questions about glyphs, their metrics, outlines and bitmaps, either through FreeType or
 * from a Type 3 font whose glyphs are page content. A FreeType face is first opened, which reads
 * the program into memory, chooses a character map and notes the CIDs; the other calls rely on
 * that. FreeType keeps one current size and one loaded glyph per face, and each load replaces the
 * last. So a method holds the face's lock from setting the size until it has copied the result,
 * and then keeps that result in a cache. Opening and closing faces goes under the lock of the
 * shared library instead.
 */
#include "common/libfont/face.h"

#include "common/libfont/encoding.h"
#include "common/libfont/fontdata.h"
#include "common/libfont/fontnames.h"
#include "controller/values/byteorder.h"
#include "controller/values/edlcache.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/hostservices.h"
#include "controller/text/textencoding.h"
#include "dom/domclassid.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/resources/domfonttype3.h"

#include FT_ADVANCES_H
#include FT_CID_H
#include FT_OUTLINE_H
#include FT_TRUETYPE_TABLES_H
#include FT_TRUETYPE_TAGS_H

#include <unordered_map>

namespace DIZ {

// These stand for a face that lacks the feature. The Type 3 face overrides none of the six, so
// asking it for an outline or a bitmap throws.
int32_t CFace::getLineHeight() { throwError(errUndefined); }
void CFace::getAscenderDescender(int32_t&, int32_t&) { throwError(errUndefined); }
shared_ptr<IDOMPathGeometry> CFace::getGlyphOutline(uint16_t) { throwError(errUndefined); }
CGlyphBitmap CFace::getGlyphBitmap(uint16_t, double, double, double) { throwError(errUndefined); }
void CFace::getFontNames(CEDLString&, CEDLString&) { throwError(errUndefined); }
bool CFace::isGlyphHintable(uint16_t) { throwError(errUndefined); }

CFreeTypeLibrary::CFreeTypeLibrary() {
    if (FT_Init_FreeType(&handle))
        throwExplained(errUndefined, "CFontLibrary", "Could not initialise font library!");
}
// Faces hold a pointer to the library, so this runs after the last of them is closed. The order
// matters, since FreeType frees the faces that are still open along with the library.
CFreeTypeLibrary::~CFreeTypeLibrary() { FT_Done_FreeType(handle); }

namespace {

void check(FT_Error error) {
    if (error)
        throwError(errFontProcessing);
}

// The box of a glyph that is turned to the left by a quarter.
Rect turned(const Rect& box) { return {box.y, -(box.x + box.width), box.height, box.width}; }

// FreeType passes over a `glyf` table that the file's end cuts off, and takes all glyphs for blank.
bool hasLostOutlines(FT_Face face) {
    FT_ULong size = 0;
    // Asking with a length of 0 loads nothing and just gives the table's size. A font whose `glyf`
    // can be found has lost nothing, and one without `loca` has its outlines elsewhere, if at all.
    if (!FT_Load_Sfnt_Table(face, TTAG_glyf, 0, nullptr, &size) ||
        FT_Load_Sfnt_Table(face, TTAG_loca, 0, nullptr, &size))
        return false;
    // If the offsets are all 0, the glyphs really are blank. One that isn't 0 shows that there
    // were outlines.
    std::vector<FT_Byte> places(size);
    return !FT_Load_Sfnt_Table(face, TTAG_loca, 0, places.data(), &size) &&
           std::ranges::any_of(places, [](FT_Byte byte) { return byte != 0; });
}

// Spreads the ink by this many pixels to the right and upwards. FreeType's own way stops at eight to the right.
CGlyphBitmap thickened(const CGlyphBitmap& plain, uint32_t right, uint32_t up) {
    // The left edge stays, as the ink spreads to the right, while the top rises. A width of 10
    // with 3 more pixels takes 13 bits, so 2 bytes a row.
    CGlyphBitmap bold{
        {}, (plain.width + right + 7) / 8, plain.left, plain.top + int32_t(up), plain.width + right, plain.rows + up};
    // Bits are added by OR below, so the buffer has to start out as zeros.
    bold.bytes = CEDLBuffer(bold.pitch * bold.rows, true);
    std::vector<uint32_t> inkedUpTo(bold.width); // for each column, the row behind the last one that gets ink
    // Since the top has risen, row y of the plain bitmap belongs at row y + up. Its ink therefore
    // fills the rows from y to y + up: with up at 2, row 0 inks rows 0 to 2.
    for (uint32_t y = 0; y < bold.rows; ++y) {
        for (uint32_t x = 0, runEnd = 0; x < bold.width; ++x) {
            // The bold bitmap is larger, so places outside the plain one must be ruled out before
            // its bytes are read. With 3 pixels to the right, ink in column 4 reaches column 7,
            // and runEnd is 8.
            if (y < plain.rows && x < plain.width && (plain.bytes.data()[y * plain.pitch + x / 8] & 0x80 >> x % 8))
                runEnd = x + right + 1;
            if (x < runEnd)
                inkedUpTo[x] = y + up + 1;
            // This also holds for ink from earlier rows that still reaches down to this one.
            if (y < inkedUpTo[x])
                bold.bytes.data()[y * bold.pitch + x / 8] |= uint8_t(0x80 >> x % 8);
        }
    }
    return bold;
}

// The private helpers that touch the FreeType face expect the caller to hold m_lock, which can't
// be taken twice by a thread. The exception is readMetrics, which takes it itself and so must be
// called without it.
class CFreeTypeFace : public CFace {
public:
    // Closing a face changes the library's list of faces, hence the library's lock. The face is
    // null if opening it failed.
    ~CFreeTypeFace() override {
        std::lock_guard lock(m_library->lock);
        if (m_face)
            FT_Done_Face(m_face);
    }

    // Must succeed before anything else is called. The library is stored before the steps that can
    // throw, because the destructor locks through it.
    void open(IEDLClassFactory* factory, const shared_ptr<CFreeTypeLibrary>& library,
              const shared_ptr<IDOMFontSource>& source, uint32_t faceIndex) {
        m_factory = factory;
        m_library = library;
        m_noHinting = forbidsHints(*source);
        // The whole program stays in memory: FreeType reads it in small steps all over.
        m_data = readFontData(*source);
        if (!m_data)
            throwError(errIO);
        if (m_data->empty())
            throwError(errFontProcessing);
        std::lock_guard lock(m_library->lock);
        // FreeType doesn't copy the bytes but reads them where they are, so m_data must outlive
        // m_face.
        check(FT_New_Memory_Face(m_library->handle, m_data->data(), FT_Long(m_data->size()), FT_Long(faceIndex),
                                 &m_face));
        if (m_face->num_glyphs <= 0)
            throwError(errFontProcessing);
        m_lostOutlines = hasLostOutlines(m_face);
        // This also selects the map in the face, which the lookups in getGlyphForUnicode then use.
        m_encoding = chooseEncoding(m_face);
        // Collects the CID of glyph 0, 1, 2 and so on until FreeType reports an error. For fonts
        // without CIDs the list stays empty, which is how other methods tell the two kinds apart.
        // The limit keeps the number of glyphs within 16 bits.
        for (FT_UInt cid = 0; FT_IS_CID_KEYED(m_face) && m_cids.size() < UINT16_MAX &&
                              !FT_Get_CID_From_Glyph_Index(m_face, FT_UInt(m_cids.size()), &cid);)
            m_cids.push_back(uint16_t(cid));
    }

    bool hasGlyphNames() override {
        std::lock_guard lock(m_lock);
        return hasNames();
    }
    // Other methods divide by this, so a font that gives 0 is taken to have 1000.
    uint32_t getUnitsPerEm() const override { return m_face->units_per_EM ? m_face->units_per_EM : 1000; }
    uint16_t getNumGlyphs() override { return m_cids.empty() ? uint16_t(m_face->num_glyphs) : uint16_t(m_cids.size()); }
    CDOMIntRect getFontBBox() override {
        const FT_BBox& box = m_face->bbox;
        return {int32_t(box.xMin), int32_t(box.yMin), int32_t(box.xMax - box.xMin), int32_t(box.yMax - box.yMin)};
    }
    int32_t getLineHeight() override { return m_face->height; }
    void getAscenderDescender(int32_t& ascender, int32_t& descender) override {
        ascender = m_face->ascender;
        descender = m_face->descender;
    }

    // Turns font units into fractions of the em, with y down. With 2000 units per em, an advance
    // of 1000 becomes 0.5. A glyph that can't be loaded doesn't throw here; see readMetrics.
    IDOMGlyph::Data getGlyphMetrics(uint16_t glyph, bool sideways) override {
        Metrics metrics = readMetrics(glyph);
        const FT_Glyph_Metrics& m = metrics.metrics;
        double unit = 1.0 / getUnitsPerEm();
        IDOMGlyph::Data data;
        data.glyphIndex = glyph;
        data.glyphName = metrics.name;
        data.advance = data.nominalAdvance = double(sideways ? metrics.yAdvance : metrics.xAdvance) * unit;
        // FreeType measures the bearing upwards from the baseline, so a top at 700 of 1000 units
        // becomes -0.7.
        data.bounds = {double(m.horiBearingX) * unit, -double(m.horiBearingY) * unit, double(m.width) * unit,
                       double(m.height) * unit};
        if (sideways) {
            // A box at 0.1, -0.7 of size 0.5 by 0.7 becomes one at -0.7, -0.6 of size 0.7 by 0.5.
            data.bounds = turned(data.bounds);
            // The two bearings add up to the way from the vertical origin to the baseline. Half
            // the horizontal advance centres the glyph on the vertical line.
            data.uOffset = double(m.vertBearingY + m.horiBearingY) * unit;
            data.vOffset = -double(metrics.xAdvance) * unit / 2;
            data.advanceAdjusted = true;
        }
        return data;
    }

    shared_ptr<IDOMPathGeometry> getGlyphOutline(uint16_t glyph) override {
        std::lock_guard lock(m_lock);
        // If loading throws, the entry stays null, and the next call tries again.
        shared_ptr<IDOMPathGeometry>& outline = m_outlines[glyph];
        if (!outline) {
            // getGlyphBitmap may have left another size in the face.
            setOutlineSize();
            // A broken glyph program shouldn't cost the outline, so a failed load is repeated
            // without hints. If the font forbids hints, the first attempt is left out.
            if (m_noHinting || loadGlyph(glyph, hintedOutline)) {
                if (!m_noHinting)
                    dizDebugMessage("CFreeTypeFace::getGlyphOutline",
                                    "Failed to load a glyph. Retrying without hinting...");
                check(loadGlyph(glyph, hintedOutline | FT_LOAD_NO_HINTING));
                if (!m_noHinting)
                    dizDebugMessage("CFreeTypeFace::getGlyphOutline", "Loaded without hinting.");
            }
            outline = makeGeometry(m_face->glyph->outline);
        }
        return outline;
    }

    CGlyphBitmap getGlyphBitmap(uint16_t glyph, double pixelWidth, double pixelHeight, double emboldening) override {
        // All four values go into the key, since a change in any of them can change the bitmap. As
        // doubles they lie side by side without padding, which would put stray bytes into the
        // hash.
        double values[] = {double(glyph), pixelWidth, pixelHeight, emboldening};
        uint64_t key = 0;
        hashBytes(values, sizeof values, key);
        CGlyphBitmap result;
        // The cache has its own lock, so a hit doesn't wait for a glyph that another thread is
        // drawing.
        if (m_bitmaps.contains(key, result))
            return result;

        std::lock_guard lock(m_lock);
        // Fractions are cut off: 12.7 gives 12 pixels.
        auto pixels = [](double size) { return FT_UInt(std::clamp(size, 0.0, 65535.0)); };
        check(FT_Set_Pixel_Sizes(m_face, pixels(pixelWidth), pixels(pixelHeight)));
        // Monochrome rendering gives one bit per pixel, which is the layout that thickened reads.
        check(loadGlyph(glyph, FT_LOAD_RENDER | FT_LOAD_IGNORE_TRANSFORM | FT_LOAD_MONOCHROME | FT_LOAD_TARGET_MONO));
        FT_GlyphSlot slot = m_face->glyph;
        const FT_Bitmap& bitmap = slot->bitmap;
        // FreeType marks the direction of the rows by the sign of the pitch; only the length of a
        // row is kept.
        result.pitch = uint32_t(std::abs(bitmap.pitch));
        result.left = slot->bitmap_left;
        result.top = slot->bitmap_top;
        result.width = bitmap.width;
        result.rows = bitmap.rows;
        // A blank glyph such as a space may have no buffer, and gets no bytes.
        result.bytes.assign(bitmap.buffer, bitmap.buffer ? result.pitch * result.rows : 0);
        // An emboldening of 0.02 at 50 pixels spreads the ink by 2 pixels.
        if (emboldening > 0 && !result.bytes.empty())
            result = thickened(result, uint32_t(std::lround(2 * emboldening * pixels(pixelWidth))),
                               uint32_t(std::lround(2 * emboldening * pixels(pixelHeight))));
        m_bitmaps.insert(key, result, result.bytes.length() + sizeof result);
        return result;
    }

    uint16_t getGlyphForUnicode(uint32_t codePoint) override {
        std::lock_guard lock(m_lock);
        // A new entry starts as 0. A character without a glyph stays at 0 and is remembered too,
        // so it isn't looked up again. The lock also keeps the encoding to one thread at a time,
        // as it requires.
        auto [known, isNew] = m_characters.try_emplace(codePoint);
        if (isNew)
            known->second = uint16_t(FT_Get_Char_Index(m_face, m_encoding->mapCode(codePoint)));
        return known->second;
    }

    void getFontNames(CEDLString& postScriptName, CEDLString& fullName) override {
        std::lock_guard lock(m_lock);
        const CFontNames names = readFontNames(m_face);
        postScriptName = names.postScriptName;
        fullName = names.fullName;
    }

    // Tells whether the glyph loads with its instructions. False means that it loads just without
    // them; a glyph that fails both ways throws.
    bool isGlyphHintable(uint16_t glyph) override {
        std::lock_guard lock(m_lock);
        auto [known, isNew] = m_hintable.try_emplace(glyph);
        if (isNew) {
            setOutlineSize();
            known->second = loadGlyph(glyph, hintedOutline) == 0;
            if (!known->second && loadGlyph(glyph, hintedOutline | FT_LOAD_NO_HINTING)) {
                // Without this, the next call would find false and take the glyph for one that can
                // be loaded.
                m_hintable.erase(glyph);
                throwError(errFontProcessing);
            }
        }
        return known->second;
    }

private:
    // In font units. The name is null if the font has none for the glyph.
    struct Metrics {
        FT_Glyph_Metrics metrics;
        FT_Fixed xAdvance, yAdvance;
        shared_ptr<IDOMGlyphName> name;
    };
    // So large that hinting hardly moves anything, while a glyph's instructions still run, and can fail.
    static constexpr int outlineScale = 128;
    // Pedantic loading makes errors in a glyph's instructions fail the load instead of being
    // passed over. The result of isGlyphHintable and the second attempt in getGlyphOutline depend
    // on it.
    static constexpr FT_Int32 hintedOutline = FT_LOAD_NO_BITMAP | FT_LOAD_PEDANTIC | FT_LOAD_IGNORE_TRANSFORM;

    // Returns FreeType's error rather than throwing, as callers have different ways to go on.
    // Where outlines were lost, each load fails, so that blank glyphs don't pass for real ones.
    FT_Error loadGlyph(uint16_t glyph, FT_Int32 flags) {
        if (m_lostOutlines)
            return FT_Err_Table_Missing;
        if (m_cids.empty())
            return FT_Load_Glyph(m_face, glyph, flags);
        return glyph < m_cids.size() ? FT_Load_Glyph(m_face, m_cids[glyph], flags) : FT_Err_Invalid_Glyph_Index;
    }
    // Takes no lock, because readMetrics calls it while holding one. The table is null for fonts
    // that have no `post`.
    bool hasNames() const {
        auto* post = static_cast<const TT_Postscript*>(FT_Get_Sfnt_Table(m_face, FT_SFNT_POST));
        return FT_HAS_GLYPH_NAMES(m_face) && !(post && post->FormatType == 0x40000);
    }

    // Loads the glyph without scaling or hints, and remembers the result. The lock is given up
    // before the font library is asked for the name and taken again to store the result, so two
    // threads may read the same glyph and store equal values.
    Metrics readMetrics(uint16_t glyph) {
        char name[129] = "";
        Metrics metrics{};
        {
            std::lock_guard lock(m_lock);
            auto known = m_metrics.find(glyph);
            if (known != m_metrics.end())
                return known->second;
            // Documents name glyphs that their fonts lack, and damaged ones. The damaged ones still have their place in
            // the line, and the engine may draw something there.
            if (loadGlyph(glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_IGNORE_GLOBAL_ADVANCE_WIDTH |
                                     FT_LOAD_IGNORE_TRANSFORM | FT_LOAD_LINEAR_DESIGN)) {
                // The advance can often be had even if the outline is damaged. If not, or if the
                // font goes by CIDs, it is 0.
                if (!m_cids.empty() || FT_Get_Advance(m_face, glyph, FT_LOAD_NO_SCALE, &metrics.xAdvance))
                    metrics.xAdvance = 0;
                // A glyph that exists but can't be loaded gets the box of the whole font. One
                // beyond the end keeps an empty box.
                if (glyph < getNumGlyphs()) {
                    const FT_BBox& box = m_face->bbox;
                    metrics.metrics.horiBearingX = box.xMin;
                    metrics.metrics.horiBearingY = box.yMax;
                    metrics.metrics.width = box.xMax - box.xMin;
                    metrics.metrics.height = box.yMax - box.yMin;
                }
                return m_metrics[glyph] = metrics;
            }
            FT_GlyphSlot slot = m_face->glyph;
            // The linear advance hasn't been through the matrix of the glyph's Font DICT.
            metrics = {slot->metrics, m_cids.empty() ? slot->linearHoriAdvance : slot->metrics.horiAdvance,
                       slot->linearVertAdvance, nullptr};
            readVerticalMetrics(glyph, metrics);
            // A failed call may leave something in the buffer. An empty name then leads to a null
            // pointer.
            if (hasNames() && FT_Get_Glyph_Name(m_face, glyph, name, sizeof name))
                *name = 0;
        }
        if (*name)
            metrics.name = IFontLibrary::create(m_factory)->getGlyphName(name);
        std::lock_guard lock(m_lock);
        m_metrics[glyph] = metrics;
        return metrics;
    }

    // Of a glyph that is made of others, FreeType gives the vertical metrics of a part.
    void readVerticalMetrics(uint16_t glyph, Metrics& metrics) const {
        // The table `vmtx` starts with records of an advance and a bearing, four bytes each.
        // Glyphs after these have just a bearing of two bytes and share the last advance. With 3
        // records, glyph 1 has its words at 4 and 6, while glyph 5 takes the advance at 8 and the
        // bearing at 16.
        const auto* header = static_cast<const TT_VertHeader*>(FT_Get_Sfnt_Table(m_face, FT_SFNT_VHEA));
        const FT_Long longMetrics = FT_HAS_VERTICAL(m_face) && header ? header->number_Of_VMetrics : 0;
        FT_ULong size = 0;
        if (longMetrics == 0 || FT_Load_Sfnt_Table(m_face, TTAG_vmtx, 0, nullptr, &size))
            return;
        // Returns false, and leaves the word alone, if it would reach past the end of the table.
        const auto readWord = [&](FT_Long offset, uint16_t& word) {
            uint8_t bytes[sizeof word];
            FT_ULong length = sizeof bytes;
            const bool isThere =
                FT_ULong(offset) + length <= size && !FT_Load_Sfnt_Table(m_face, TTAG_vmtx, offset, bytes, &length);
            if (isThere)
                word = dizReadUInt16(bytes, dizBigEndian);
            return isThere;
        };
        uint16_t advance, bearing;
        // Both words are read before either is stored, so the metrics change together or keep
        // FreeType's values.
        if (!readWord(4 * std::min<FT_Long>(glyph, longMetrics - 1), advance) ||
            !readWord(glyph < longMetrics ? 4 * glyph + 2 : 2 * (glyph + longMetrics), bearing))
            return;
        metrics.yAdvance = advance;
        // The bearing is signed: 0xFFF6 means -10.
        metrics.metrics.vertBearingY = int16_t(bearing);
    }

    void setOutlineSize() {
        // The scales are fixed-point numbers with 16 bits for the fraction, so one font unit
        // becomes 128 units of the outline, whatever the size of the em. makeGeometry divides by
        // the same factor.
        FT_Size_RequestRec request{FT_SIZE_REQUEST_TYPE_SCALES, outlineScale << 16, outlineScale << 16, 72, 72};
        check(FT_Request_Size(m_face, &request));
    }

    // Turns the glyph just loaded into a path in fractions of the em, with y up as in the font.
    // With 1000 units per em, an outline coordinate of 64000 becomes 0.5.
    shared_ptr<IDOMPathGeometry> makeGeometry(FT_Outline& outline) const {
        struct Sink {
            CDOMPointsList elements;
            double unit;
            bool open = false;
            static Sink& of(void* user) { return *static_cast<Sink*>(user); }
            void add(eElementKind kind, const FT_Vector* p) {
                elements.append(kind, true, {double(p->x) * unit, double(p->y) * unit});
            }
            void close() {
                if (std::exchange(open, false))
                    elements.append(eClosePath, true, {});
            }
        } sink{{}, 1.0 / (outlineScale * double(getUnitsPerEm())), false};
        static constexpr FT_Outline_Funcs functions = {
            [](const FT_Vector* to, void* user) {
                // FreeType doesn't report the end of a contour, so the start of the next one
                // closes it. The last is closed after the decomposition.
                Sink::of(user).close();
                Sink::of(user).add(eMoveTo, to);
                Sink::of(user).open = true;
                return 0;
            },
            [](const FT_Vector* to, void* user) {
                Sink::of(user).add(eLineTo, to);
                return 0;
            },
            [](const FT_Vector* control, const FT_Vector* to, void* user) {
                // A curve is stored as points of the same kind in a row: two here, three for a
                // cubic one.
                Sink::of(user).add(eQuadTo, control);
                Sink::of(user).add(eQuadTo, to);
                return 0;
            },
            [](const FT_Vector* control1, const FT_Vector* control2, const FT_Vector* to, void* user) {
                Sink::of(user).add(eCurveTo, control1);
                Sink::of(user).add(eCurveTo, control2);
                Sink::of(user).add(eCurveTo, to);
                return 0;
            },
            0,
            0};
        // A glyph in another format, such as a bitmap, gives a path without figures.
        if (m_face->glyph->format == FT_GLYPH_FORMAT_OUTLINE)
            check(FT_Outline_Decompose(&outline, &functions, &sink));
        sink.close();
        sink.elements.append(eEndPath, true, {});
        CDOMPointsListPathGeometryData data;
        data.factory = m_factory;
        data.elements = std::move(sink.elements);
        data.fillRule = eFillNonZero;
        data.dropEmptyFigures = true;
        return createPointsListGeometry(data);
    }

    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<CFreeTypeLibrary> m_library;
    // Kept for as long as the face is open, since FreeType reads from it.
    std::shared_ptr<const std::vector<uint8_t>> m_data;
    bool m_noHinting = false, m_lostOutlines = false;
    std::vector<uint16_t> m_cids; // by glyph, of a bare CFF font with CIDs: FreeType finds its glyphs by them

    std::mutex m_lock; // guards all below
    FT_Face m_face = nullptr;
    std::unique_ptr<CEncoding> m_encoding;
    std::unordered_map<uint16_t, Metrics> m_metrics;
    std::unordered_map<uint16_t, shared_ptr<IDOMPathGeometry>> m_outlines;
    std::unordered_map<uint16_t, bool> m_hintable;
    std::unordered_map<uint32_t, uint16_t> m_characters;
    // Holds up to 16 MiB by the sizes that getGlyphBitmap passes. The maps above have no limit and
    // live as long as the face.
    CEDLCache<CGlyphBitmap> m_bitmaps{16 << 20}; // has a lock of its own
};

// Draws its glyphs as page content.
class CType3Face : public CFace {
public:
    explicit CType3Face(const shared_ptr<IDOMType3Font>& font) : m_font(font) {}
    uint32_t getUnitsPerEm() const override { return 1000; }
    uint16_t getNumGlyphs() override { return 0; }
    // Rounds outwards, so that nothing is cut off: from -0.5 with a width of 10.2, the box starts
    // at -1 and is 11 wide. An empty box counts as an error.
    CDOMIntRect getFontBBox() override {
        Rect box = m_font->getBBox();
        if (box.isEmpty())
            throwError(errFontProcessing);
        double left = std::floor(box.x), bottom = std::floor(box.y);
        return {int32_t(left), int32_t(bottom), int32_t(std::ceil(box.x + box.width) - left),
                int32_t(std::ceil(box.y + box.height) - bottom)};
    }
    IDOMGlyph::Data getGlyphMetrics(uint16_t glyph, bool sideways) override {
        IDOMGlyph::Data data = m_font->getGlyphForID(glyph)->getData();
        data.glyphIndex = glyph;
        data.nominalAdvance = data.advance;
        data.yAdvance = 0; // PDF text keeps to its baseline, even if the font's matrix turns the glyphs.
        data.advanceAdjusted = false;
        // A box from -0.2 with a height of 0.9 ends at 0.7 above the baseline, so its top becomes
        // -0.7.
        if (!data.bounds.isEmpty())
            data.bounds.y = -data.bounds.y - data.bounds.height; // y down
        if (sideways) {
            if (!data.bounds.isEmpty())
                data.bounds = turned(data.bounds);
            // There are no vertical bearings to add up here, so the offset is a whole em. Across
            // the line, the glyph is centred as in the FreeType face.
            data.uOffset = 1;
            data.vOffset = -0.5 * data.advance;
            data.advanceAdjusted = true;
        }
        return data;
    }
    uint16_t getGlyphForUnicode(uint32_t codePoint) override {
        // Returns 0 for a character without a glyph, as the FreeType face does.
        return m_font->hasGlyphForCharacter(codePoint) ? m_font->getGlyphForCharacter(codePoint)->getGlyphIndex() : 0;
    }

private:
    shared_ptr<IDOMType3Font> m_font;
};

} // namespace

shared_ptr<CFace> openFreeTypeFace(IEDLClassFactory* factory, const shared_ptr<CFreeTypeLibrary>& library,
                                   const shared_ptr<IDOMFontSource>& source, uint32_t faceIndex) {
    auto* face = new CRCObjectSingle<CFreeTypeFace>;
    // The pointer owns the face before it is opened, so a failure in open still runs the
    // destructor. The caller gets an open face or an exception.
    shared_ptr<CFace> result(face);
    face->open(factory, library, source, faceIndex);
    return result;
}

shared_ptr<CFace> openType3Face(const shared_ptr<IDOMType3Font>& font) { return new CRCObjectSingle<CType3Face>(font); }

} // namespace DIZ
