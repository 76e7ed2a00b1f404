/*
 * Implements a run of glyphs in one font: it keeps the record, measures the run through the font
 * library, turns it into a path and splits it into smaller runs. The glyphs are told either by two
 * strings or by a shared plain form, from which the strings are written on demand. Setters of what
 * shapes the glyphs drop the cached bounds, while those of paint, clip and transform leave them.
 * Both ways of splitting end in makePieces, which moves the transform, the clip and, where needed,
 * the opacity to a container and places the pieces by their advances.
 */
#include "dom/nodes/domglyphs.h"

#include "common/libfont/fontlibrary.h"
#include "common/libstroker/stroker.h"
#include "common/support/glyphsclusters.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domglyphsutil.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhooks.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "dom/domregister.h"
#include "dom/geometry/domshape.h"
#include "dom/documents/domtarget.h"
#include "dom/domclone.h"
#include "dom/domrecord.h"

#include "controller/edllock.h"
#include "controller/losses.h"

#include <utility>

namespace DIZ {

DOM_RECORD_BODY(IDOMGlyphs::Data, Data);

// Work with the font library runs on a copy of the record, so the lock is never held for long.
class CDOMGlyphs : public IDOMGlyphs {
public:
    const CClassID& getClassID() const override { return classid::CDOMGlyphs; }
    eDOMNodeType getNodeType() const override { return eNodeGlyphs; }
    // The node keeps a bare pointer and doesn't own the factory, which must outlive it. Measuring,
    // reading glyph data, making a path and splitting into pieces all need it.
    void setClassFactory(IEDLClassFactory* factory) { m_factory = factory; }

    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        // The negated comparison refuses NaN together with negative sizes, and zero is accepted. A
        // refused record leaves the node as it was.
        if (!record || !(record->fontRenderingEmSize >= 0))
            return false;
        std::lock_guard lock(m_lock);
        m_data = *record;
        // The strings of the new record now tell the glyphs. A plain form left from before would
        // win over them, and the old bounds would belong to other glyphs.
        m_plain.reset();
        m_bounds = emptyRect;
        m_measuredGlyphs.clear();
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? makeCopy(factory) : nullptr;
        return bool(copy);
    }

    uint8_t getBidiLevel() const override { return get(&Data::bidiLevel); }
    void setBidiLevel(uint8_t level) override { setOutline(&Data::bidiLevel, level); }
    CEDLString getCaretStops() const override { return get(&Data::caretStops); }
    void setCaretStops(const CEDLString& stops) override { set(&Data::caretStops, stops); }
    CEDLWString getDeviceFontName() const override { return get(&Data::deviceFontName); }
    void setDeviceFontName(const CEDLWString& name) override { set(&Data::deviceFontName, name); }
    double getFontRenderingEmSize() const override { return get(&Data::fontRenderingEmSize); }
    void setFontRenderingEmSize(double size) override {
        // NaN fails this comparison, too. Zero is allowed.
        requireArgument(size >= 0);
        setOutline(&Data::fontRenderingEmSize, size);
    }
    shared_ptr<IDOMFont> getFont() const override {
        shared_ptr<IDOMFont> font = get(&Data::font);
        // Callers use the result without a test, so a missing font ends here with an error instead
        // of a null pointer.
        if (!font)
            throwError(errInvalidGlyphs, "IDOMGlyphs node has NULL font");
        return font;
    }
    void setFont(const shared_ptr<IDOMFont>& font) override {
        requireArgument(bool(font));
        setOutline(&Data::font, font);
    }
    uint32_t getFontFaceIndex() const override { return get(&Data::fontFaceIndex); }
    void setFontFaceIndex(uint32_t index) override { setOutline(&Data::fontFaceIndex, index); }
    double getOriginX() const override { return get(&Data::originX); }
    void setOriginX(double x) override { setOutline(&Data::originX, x); }
    double getOriginY() const override { return get(&Data::originY); }
    void setOriginY(double y) override { setOutline(&Data::originY, y); }
    bool isSideways() const override { return get(&Data::sideways); }
    void setSideways(bool sideways) override { setOutline(&Data::sideways, sideways); }
    CEDLString getIndices() const override { return getString(&Data::indices); }
    void setIndices(const CEDLString& indices) override { setString(&Data::indices, indices); }
    CEDLWString getUnicodeString() const override { return getString(&Data::unicodeString); }
    void setUnicodeString(const CEDLWString& text) override { setString(&Data::unicodeString, text); }
    shared_ptr<IGlyphsClusters> getClusters() const override {
        std::lock_guard lock(m_lock);
        // The plain form comes first, because the strings may be empty while it is there.
        return m_plain ? IGlyphsClusters::create(*m_plain)
                       : IGlyphsClusters::create(m_data.unicodeString, m_data.indices);
    }
    void setFromClusters(const shared_ptr<IGlyphsClusters>& clusters) override {
        requireArgument(bool(clusters));
        CEDLWString text;
        CEDLString indices;
        // If the clusters have a plain form, both strings stay empty and are written later if
        // somebody asks. Otherwise the strings are taken from the clusters now and the plain form
        // of the run becomes null.
        const shared_ptr<const CPlainGlyphs> plain = clusters->getPlainGlyphs();
        if (!plain)
            clusters->getStrings(text, indices);
        setOutline(&Data::unicodeString, text);
        setOutline(&Data::indices, indices);
        // setOutline takes the lock for itself, so the lock is taken here only after both calls.
        std::lock_guard lock(m_lock);
        m_plain = plain;
    }
    eStyleSimulation getStyleSimulations() const override { return get(&Data::styleSimulations); }
    void setStyleSimulations(eStyleSimulation simulations) override {
        // The styles are flags, and bold with italic is the highest combination.
        requireArgument(simulations <= eStyleBoldItalic);
        setOutline(&Data::styleSimulations, simulations);
    }
    Matrix getRenderTransform() const override { return get(&Data::renderTransform); }
    void setRenderTransform(const Matrix& transform) override { set(&Data::renderTransform, transform); }
    float getOpacity() const override {
        std::lock_guard lock(m_lock);
        // An invisible run reports 0, but the stored opacity stays and is back as soon as the run
        // is made visible.
        return m_data.invisible ? 0 : m_data.opacity;
    }
    void setOpacity(float opacity) override {
        requireArgument(opacity >= 0 && opacity <= 1);
        set(&Data::opacity, opacity);
    }
    eBlendMode getBlendMode() const override { return get(&Data::blendMode); }
    void setBlendMode(eBlendMode mode) override {
        requireArgument(mode >= 0 && mode <= eBlendLuminosity);
        set(&Data::blendMode, mode);
    }
    shared_ptr<IDOMTarget> getTarget() const override { return get(&Data::target); }
    void setTarget(const shared_ptr<IDOMTarget>& target) override { set(&Data::target, target); }
    CEDLWString getLanguage() const override { return get(&Data::language); }
    void setLanguage(const CEDLWString& language) override {
        requireArgument(!language.empty());
        set(&Data::language, language);
    }
    shared_ptr<IDOMBrush> getOpacityMask() const override { return get(&Data::opacityMask); }
    void setOpacityMask(const shared_ptr<IDOMBrush>& mask) override { set(&Data::opacityMask, mask); }
    shared_ptr<IDOMPathGeometry> getClip() const override { return get(&Data::clip); }
    void setClip(const shared_ptr<IDOMPathGeometry>& clip) override { set(&Data::clip, clip); }
    shared_ptr<IDOMBrush> getFill() const override { return get(&Data::fill); }
    void setFill(const shared_ptr<IDOMBrush>& brush) override { set(&Data::fill, brush); }

    CEDLVector<IDOMGlyph::Data> getGlyphData() const override {
        std::unique_lock lock(m_lock);
        // The waiting glyphs are handed over and not copied, so they serve one call. The next call
        // asks the font library again, unless the run has been measured anew in between. Whatever
        // shapes the glyphs clears them, so they fit the current record.
        if (!m_measuredGlyphs.empty())
            return std::exchange(m_measuredGlyphs, {});
        // Record and plain form are copied under the same lock, so that they belong together when
        // the library reads them.
        const Data run = m_data;
        const shared_ptr<const CPlainGlyphs> plain = m_plain;
        lock.unlock();
        return getLibrary(errUndefined)->makeFlattenedGlyphs(run, plain.get());
    }
    bool getCharPathMode() const override { return get(&Data::charPathMode); }
    void setCharPathMode(bool mode) override { set(&Data::charPathMode, mode); }
    bool isInvisible() const override { return get(&Data::invisible); }
    void setInvisible(bool invisible) override { set(&Data::invisible, invisible); }

    shared_ptr<IDOMPathNode> toPathNode() override;
    shared_ptr<IDOMNode> split() override { return splitClusters(false); }
    shared_ptr<IDOMNode> splitGlyphs() override { return splitClusters(true); }
    shared_ptr<IDOMNode> splitAt(const CEDLVector<uint32_t>& firstClusters) override;
    bool hasVisibleOverlaps() const override;
    bool hasValidGlyphs() override;

    bool getOverprint() const override { return get(&Data::overprint); }
    void setOverprint(bool overprint) override { set(&Data::overprint, overprint); }
    bool getOverprintMode() const override { return get(&Data::overprintMode); }
    void setOverprintMode(bool mode) override { set(&Data::overprintMode, mode); }
    eRenderingIntent getRenderingIntent() const override { return DIZ::getRenderingIntent(*this); }
    void setRenderingIntent(eRenderingIntent intent) override { DIZ::setRenderingIntent(*this, intent); }
    eBlackPointCompensation getBlackPointCompensation() const override { return DIZ::getBlackPointCompensation(*this); }
    void setBlackPointCompensation(eBlackPointCompensation mode) override {
        DIZ::setBlackPointCompensation(*this, mode);
    }

protected:
    bool getOwnBounds(Rect& bounds, bool applyTransform, bool applyClip) const override {
        std::unique_lock lock(m_lock);
        bounds = m_bounds;
        // Empty stands for not yet known. A run whose glyphs have no extent, such as one of
        // spaces, is therefore measured again at each call.
        if (bounds.isEmpty()) {
            const Data run = m_data;
            const shared_ptr<const CPlainGlyphs> plain = m_plain;
            // The library may take long, so the lock is given up while it works on the copies.
            lock.unlock();
            CEDLVector<IDOMGlyph::Data> glyphs;
            bounds = getLibrary(errUndefined)->getGlyphsBounds(run, &glyphs, plain.get());
            lock.lock();
            m_bounds = bounds;
            // The glyphs of a Type 3 font may still change.
            if (run.font->getFontType() != eFontType3)
                m_measuredGlyphs = std::move(glyphs);
        }
        // getClip and getRenderTransform lock for themselves, so the lock has to be free by now.
        lock.unlock();
        // The clip lies in the run's own space, so it must cut the bounds before the transform is
        // applied. The cached rectangle stays without both.
        if (shared_ptr<IDOMPathGeometry> clip = applyClip ? getClip() : nullptr)
            intersectRect(bounds, clip->getBounds(true));
        if (applyTransform)
            transformRectBounds(getRenderTransform(), bounds);
        return true;
    }

private:
    // The field is named by a member pointer and copied under the lock, which lets one function
    // serve all plain getters.
    template<class V> V get(V Data::*field) const {
        std::lock_guard lock(m_lock);
        return m_data.*field;
    }
    // The value's type is taken from the field alone. Without that, an argument of a slightly
    // different type would make the deduction fail instead of being converted.
    template<class V> void set(V Data::*field, const std::type_identity_t<V>& value) {
        std::lock_guard lock(m_lock);
        m_data.*field = value;
    }
    // Sets a field that the bounds depend on.
    template<class V> void setOutline(V Data::*field, const std::type_identity_t<V>& value) {
        std::lock_guard lock(m_lock);
        m_data.*field = value;
        m_bounds = emptyRect;
        m_measuredGlyphs.clear();
    }
    // These are for the two strings that tell the glyphs.
    template<class V> V getString(V Data::*field) const {
        std::lock_guard lock(m_lock);
        writeStringsLocked();
        return m_data.*field;
    }
    template<class V> void setString(V Data::*field, const V& value) {
        {
            std::lock_guard lock(m_lock);
            // Both strings must be written out before the plain form goes. If just the new one
            // were set, the other would be lost: after setUnicodeString, for instance, the indices
            // would be empty.
            writeStringsLocked();
            m_plain.reset();
        }
        // setOutline takes the lock itself, so the block above has ended first.
        setOutline(field, value);
    }
    void writeStringsLocked() const {
        // The caller must hold the lock. Indices that are already there mean that the strings have
        // been written, so the work is done once. The plain form stays and goes on describing the
        // same glyphs.
        if (m_plain && m_data.indices.empty())
            IGlyphsClusters::create(*m_plain)->getStrings(m_data.unicodeString, m_data.indices);
    }
    // Callers pass this record to the font library without the plain form, so the strings have to
    // be complete in it.
    Data getData() const {
        std::lock_guard lock(m_lock);
        writeStringsLocked();
        return m_data;
    }
    shared_ptr<CDOMGlyphs> makeCopy(IEDLClassFactory* factory) const {
        shared_ptr<CDOMGlyphs> copy = new CRCObjectSingle<CDOMNodeSingle<CDOMGlyphs>>;
        copy->m_factory = factory;
        std::lock_guard lock(m_lock);
        // The strings aren't written here. Record and plain form are copied together, so the copy
        // can still write its own later.
        copy->m_data = m_data;
        copy->m_plain = m_plain;
        // The bounds hold for the copy as well, since it starts with the same glyphs. The waiting
        // glyphs stay with the original.
        copy->m_bounds = m_bounds;
        copy->copyNodeData(this);
        return copy;
    }

    shared_ptr<IFontLibrary> getLibrary(ErrorSite missing) const {
        // The error site comes from the caller, so that the error shows which kind of work lacked
        // the factory.
        if (!m_factory)
            throwErrorAt(missing, {"Bad internal state of glyphs node"});
        return IFontLibrary::create(m_factory);
    }
    // Calls draw(glyph, its matrix) for each glyph of the run.
    template<class F> void placeGlyphs(const Data& run, F&& draw) const {
        // The pen starts at the run's origin, in the run's own space; the render transform isn't
        // part of the matrices.
        Point pen{run.originX, run.originY};
        for (const IDOMGlyph::Data& glyph : getLibrary(errGeneral)->makeFlattenedGlyphs(run)) {
            // The matrix is made from the pen before it moves on, as the advance belongs to the
            // glyph just placed.
            draw(glyph, getGlyphMatrix(glyph, pen, run.fontRenderingEmSize, run.sideways, run.styleSimulations));
            pen.x += run.fontRenderingEmSize * glyph.advance;
        }
    }
    shared_ptr<IDOMNode> splitClusters(bool intoGlyphs);
    shared_ptr<IDOMNode> makePieces(const CEDLVector<shared_ptr<IGlyphsClusters>>& pieces) const;
    shared_ptr<IDOMNode> makeContainer(const Data& run, double fillOpacity) const;
    bool glyphsOverlap(const Data& run) const;
    bool knocksOutText() const;

    mutable CEDLSmallLock m_lock;
    // While the run has plain glyphs, its two strings are empty until somebody asks for them.
    mutable Data m_data;
    // If this is null, the strings in the record tell the glyphs.
    shared_ptr<const CPlainGlyphs> m_plain;
    mutable Rect m_bounds = emptyRect; // They are without clip and transform, and empty until they are known.
    // A run is measured and then drawn, so the glyphs that were found for the bounds wait here for the next
    // getGlyphData.
    mutable CEDLVector<IDOMGlyph::Data> m_measuredGlyphs;
    IEDLClassFactory* m_factory = nullptr;
};

Matrix getGlyphMatrix(const IDOMGlyph::Data& glyph, const Point& pen, double emSize, bool sideways,
                      IDOMGlyphs::eStyleSimulation styleSimulations) {
    constexpr double lean = 0.34202;
    bool italic = styleSimulations & IDOMGlyphs::eStyleItalic, bold = styleSimulations & IDOMGlyphs::eStyleBold;
    // Upright, the offset runs against the y axis, which points down. A sideways glyph starts with
    // the opposite sign, and its turn below makes up for that.
    double up = sideways ? emSize : -emSize;
    // This maps ems to the run's space and flips y, as outlines point up. With size 10, pen (100,
    // 50), uOffset 0.1 and vOffset 0.2, an upright glyph's origin comes to (101, 48). The matrices
    // below are put in front of this one, so they work in ems, the last one added being the first
    // applied.
    Matrix m{emSize, 0, 0, -emSize, pen.x + emSize * glyph.uOffset, pen.y + up * glyph.vOffset};
    // A bold outline also gets a stroke 0.02 em thick, of which half, 0.01, lies outside. The
    // shift moves the glyph by that half, so its left and lower edges stay where they were.
    if (bold)
        m = concat(Matrix{1, 0, 0, 1, 0.01, 0.01}, m);
    if (italic)
        m = concat(Matrix{1, 0, lean, 1, 0, 0}, m);
    // This turns the glyph by a quarter and moves it by twice vOffset. For size 10 and vOffset
    // 0.1, the base matrix shifts y by +1 and this one by -2, which leaves -1, the same as for an
    // upright glyph. An italic glyph is also moved by half of what its height leans.
    if (sideways)
        m = concat(Matrix{0, 1, -1, 0, italic ? glyph.bounds.height * lean / 2 : 0, 2 * glyph.vOffset}, m);
    return m;
}

void reportDamagedGlyphs(const IDOMFont& font) {
    constexpr CLossKind loss{"font is damaged; some of its characters could not be drawn",
                             "fonts are damaged; some of their characters could not be drawn"};
    const auto* const named = dynamic_cast<const IDOMFontOpenType*>(&font);
    // A font without a name, or of another kind, is reported by its identity, so that there is
    // still something to tell damaged fonts apart.
    if (const CEDLString name = named ? named->getFontName() : CEDLString(); !name.empty())
        reportLoss(loss, name);
    else
        reportLossOf(loss, &font);
}

shared_ptr<IDOMPathNode> CDOMGlyphs::toPathNode() {
    Data run = getData();
    shared_ptr<IFontLibrary> library = getLibrary(errGeneral);
    CDOMPointsListPathGeometryData geometry;
    geometry.factory = m_factory;
    geometry.fillRule = eFillNonZero;
    // Glyphs can contribute figures that draw nothing, and these shouldn't end up in a path meant
    // for editing.
    geometry.dropEmptyFigures = true;
    const auto findOutline = [&](uint16_t glyph) -> shared_ptr<IDOMPathGeometry> {
        try {
            return library->getGlyphOutline(run.font, run.fontFaceIndex, glyph);
        } catch (const IEDLError& error) {
            // Only a failure to process the font costs a glyph: it is reported, and the null
            // outline makes the loop skip it while the pen still advances. Other errors end the
            // conversion.
            if (error.getErrorCode() != errFontProcessing)
                throw;
            reportDamagedGlyphs(*run.font);
            return nullptr;
        }
    };
    placeGlyphs(run, [&](const IDOMGlyph::Data& glyph, const Matrix& m) {
        const shared_ptr<IDOMPathGeometry> outline = findOutline(glyph.glyphIndex);
        if (!outline)
            return;
        // Outlines that are already a list of points can be read directly; others are converted
        // first.
        const auto list = getPointsList(*outline);
        const CDOMPointsList elements = list ? list->elements : getSimpleElements(*outline, true);
        for (uint32_t i = 0; i < elements.size() && elements.kind(i) != eEndPath; ++i)
            geometry.elements.append(elements.kind(i), true, m.map(elements.point(i)));
    });
    // The end marks of the single glyphs were left out, so the whole list gets its one here.
    geometry.elements.append(eEndPath, true, {});

    IDOMPathNode::Data data;
    data.geometry = createPointsListGeometry(geometry)->getExpandedGeometry(m_factory); // which can be edited
    data.fill = run.fill;
    data.renderTransform = run.renderTransform;
    data.clip = run.clip;
    // This goes through the getter, so an invisible run becomes a path with opacity 0.
    data.opacity = getOpacity();
    data.opacityMask = run.opacityMask;
    data.blendMode = run.blendMode;
    // The stroke thickens the letters by 0.01 em on either side, which matches the shift in
    // getGlyphMatrix. At size 50 the stroke is 1 unit thick.
    if (run.styleSimulations & eStyleBold) {
        data.stroke = run.fill;
        data.strokeThickness = run.fontRenderingEmSize * 0.02;
    }
    auto path = IDOMPathNode::createFromData(m_factory, data);
    path->setFillOverprint(run.overprint);
    path->setOverprintMode(run.overprintMode);
    return path;
}

bool CDOMGlyphs::hasValidGlyphs() {
    shared_ptr<IFontLibrary> library = getLibrary(errGeneral);
    auto font = dynamicCast<IDOMFontOpenType>(getFont());
    // FreeType finds out by itself for the others.
    if (!font || font->getFontTypeCode() == IDOMFontOpenType::typeCodeUnchecked)
        return true;
    Data run = getData();
    // Glyph indices start at 0, so an index equal to the count is already beyond the font.
    uint16_t count = library->getNumGlyphs(font, run.fontFaceIndex);
    for (const IDOMGlyph::Data& glyph : library->makeFlattenedGlyphs(run))
        if (glyph.glyphIndex >= count)
            return false;
    return true;
}

bool CDOMGlyphs::glyphsOverlap(const Data& run) const {
    // Just one font type is examined. For the others the answer is the cautious one, which costs a
    // caller at most an unneeded transparency group.
    if (run.font->getFontType() != eFontOpenType)
        return true;
    shared_ptr<IFontLibrary> library = getLibrary(errGeneral);
    CEDLVector<shared_ptr<IDOMShape>> areas;
    bool overlap = false;
    placeGlyphs(run, [&](const IDOMGlyph::Data& glyph, const Matrix& m) {
        // The walk over the glyphs can't be stopped from here, so the rest are passed over once an
        // overlap is found.
        if (overlap)
            return;
        auto outline = library->getGlyphOutline(run.font, run.fontFaceIndex, glyph.glyphIndex);
        // The size is the length of the em square's diagonal, and the resolution makes it 300
        // pixels for any font size. At em size 10 the diagonal is 14.14 and the resolution about
        // 2036, and 14.14 * 2036 / 96 is 300 again. A matrix that shrinks the diagonal to nothing
        // gets 100, to avoid a division by zero.
        float size = float(std::hypot(m.a + m.c, m.b + m.d)), resolution = size > 0 ? 300 * 96 / size : 100;
        auto area = outline->getShape(m_factory, m, resolution);
        // Letters that are clear of each other may touch once they are bold, so the stroke's area
        // counts as well. Its thickness is in ems, since the outline is still unscaled.
        if (run.styleSimulations & eStyleBold) {
            double scale = resolution / 96.0;
            CStrokeStyle style;
            style.thickness = 0.02;
            auto edge = strokeGeometry(m_factory, *outline, concat(m, Matrix{scale, 0, 0, scale, 0, 0}), style);
            area->unionWith(edge->getShape(m_factory, m, resolution));
        }
        // Comparing with all earlier glyphs finds every pair, not just neighbours. The work grows
        // with the square of the run's length.
        for (const shared_ptr<IDOMShape>& other : areas)
            overlap = overlap || area->intersects(other);
        areas.push_back(area);
    });
    return overlap;
}

bool CDOMGlyphs::knocksOutText() const { return isPropertySet(*this, "TextKnockout", true); }

bool CDOMGlyphs::hasVisibleOverlaps() const {
    // If text knocks out, overlapping glyphs are painted as one, and the overlap can't be seen.
    if (knocksOutText())
        return false;
    const Data run = getData();
    const bool plain = run.opacity == 1 && run.blendMode == eBlendNormal && !run.opacityMask;
    // Without a fill nothing is painted. A run that is opaque apart from its brush depends on the
    // hook, and if that isn't set, the brush counts as opaque. This also keeps the next line from
    // calling an unset hook.
    if (!run.fill || (plain && !domHooks.checkBrushForTransparency))
        return false;
    // The cheap questions come first, because comparing the shapes of the glyphs is the costly
    // part.
    return (!plain || domHooks.checkBrushForTransparency(m_factory, run.fill)) && glyphsOverlap(run);
}

// Takes over what the runs in it don't have any more.
shared_ptr<IDOMNode> CDOMGlyphs::makeContainer(const Data& run, double fillOpacity) const {
    // A solid brush has already handed its transparency over as fillOpacity, so it needs no look
    // here. Other brushes, such as images or gradients, keep theirs in the pieces, where overlaps
    // could show.
    bool maySeeThrough = run.fill && run.fill->getBrushType() != eSolidColorBrush && fillOpacity == 1;
    // Without the hook it can't be told whether the brush is transparent, so the split fails
    // rather than risk a different picture.
    if (maySeeThrough && !domHooks.checkBrushForTransparency)
        throwError(errUnsupported);
    bool overlap = maySeeThrough && domHooks.checkBrushForTransparency(m_factory, run.fill) && glyphsOverlap(run);
    // A solid brush with opacity 0.5, a colour with alpha 0.5 and a run with opacity 0.8 give 0.5
    // * 0.5 * 0.8 = 0.2 for the container.
    auto opacity = float(fillOpacity * run.opacity);
    shared_ptr<IDOMNode> container;
    // The container is the simplest one that can carry what is needed: a transparency group for
    // overlaps or a blend mode, a canvas for opacity or a mask, and a plain group otherwise.
    if (overlap || run.blendMode != eBlendNormal) {
        container = IDOMTransparencyGroup::create(m_factory, run.renderTransform, run.clip, opacity, run.opacityMask,
                                                  run.blendMode, nullptr, false, overlap);
    } else if (run.opacityMask || opacity != 1) {
        IDOMCanvas::Data data;
        data.opacity = opacity;
        data.opacityMask = run.opacityMask;
        data.clip = run.clip;
        data.renderTransform = run.renderTransform;
        container = createFromRecord<IDOMCanvas>(m_factory, classid::CDOMCanvas, data);
    } else {
        container = IDOMGroup::create(m_factory, run.renderTransform, run.clip);
    }
    return container;
}

shared_ptr<IDOMNode> CDOMGlyphs::splitClusters(bool intoGlyphs) {
    shared_ptr<IGlyphsClusters> clusters = getClusters();
    // There is nothing to split, so the run itself comes back. Callers must be ready for a result
    // that is this node and not a container. A single cluster is still split if single glyphs are
    // wanted and it has several.
    if (clusters->getCount() == 0 ||
        (clusters->getCount() == 1 && !(intoGlyphs && clusters->getCluster(0).glyphs.size() > 1)))
        return this;
    CEDLVector<shared_ptr<IGlyphsClusters>> pieces;
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        const CGlyphsCluster& cluster = clusters->getCluster(i);
        if (!intoGlyphs || cluster.glyphs.size() < 2) {
            pieces.emplace_back(IGlyphsClusters::create())->appendCluster(cluster);
            continue;
        }
        // The glyphs of one cluster share its text, which can't be divided among them, so these
        // pieces carry a glyph without any. A cluster of three glyphs becomes three pieces.
        for (const CIndicesGlyph& glyph : cluster.glyphs)
            pieces.emplace_back(IGlyphsClusters::create())->appendCluster({{}, {glyph}});
    }
    return makePieces(pieces);
}

shared_ptr<IDOMNode> CDOMGlyphs::splitAt(const CEDLVector<uint32_t>& firstClusters) {
    // The list must start with cluster 0, which also makes sure that the loop below has a piece to
    // append to from its first step.
    requireArgument(!firstClusters.empty() && firstClusters[0] == 0);
    const shared_ptr<IGlyphsClusters> clusters = getClusters();
    CEDLVector<shared_ptr<IGlyphsClusters>> pieces;
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        // The next unused entry is compared with the current cluster. For {0, 2} and three
        // clusters, the first piece gets clusters 0 and 1 and the second gets cluster 2.
        if (pieces.size() < firstClusters.size() && firstClusters[pieces.size()] == i)
            pieces.push_back(IGlyphsClusters::create());
        pieces[pieces.size() - 1]->appendCluster(clusters->getCluster(i));
    }
    // Entries that are repeated, out of order or beyond the last cluster are never met, so there
    // are too few pieces. For {0, 2, 1} the entry 1 comes too late, and 2 pieces don't match 3
    // entries. A run without clusters is refused here as well.
    requireArgument(pieces.size() == firstClusters.size());
    return makePieces(pieces);
}

shared_ptr<IDOMNode> CDOMGlyphs::makePieces(const CEDLVector<shared_ptr<IGlyphsClusters>>& pieces) const {
    // The result isn't used; the call throws if the factory is missing, before anything is built.
    getLibrary(errGeneral); // The pieces need it, too.
    Data run = getData();

    double fillOpacity = 1;
    // This copy is the pattern for all pieces: what they have in common is changed in it once. No
    // one else knows it yet, so its fields are set without the lock.
    shared_ptr<CDOMGlyphs> part = makeCopy(m_factory);
    // The user data goes to the container, which takes the run's place, and must not appear on
    // each piece as well.
    part->setUserData(0);
    // The container carries transform and clip. If the pieces kept them, they would be applied
    // twice.
    part->m_data.renderTransform = Matrix();
    part->m_data.clip.reset();
    const bool together = knocksOutText();
    // Where pieces overlap, their opacities would add up: two layers of 0.5 cover 0.75. So mask,
    // opacity and blend mode go to the container and work on the text as a whole. If the text
    // doesn't knock out, such overlaps are wanted, and the pieces keep all three.
    if (together) {
        part->m_data.opacityMask.reset();
        part->m_data.opacity = 1;
        part->m_data.blendMode = eBlendNormal;
    }
    if (together && run.fill && run.fill->getBrushType() == eSolidColorBrush) {
        shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(*run.fill).getColor();
        // A solid brush can be transparent by its own opacity and by its colour's alpha. Both move
        // to the container, and the pieces get an opaque brush.
        fillOpacity = double(run.fill->getOpacity()) * color->getAlpha();
        if (color->getAlpha() != 1) {
            // The colour may be shared with other brushes, so the alpha is changed in a copy.
            color = cloneObject(*color, m_factory);
            color->setAlpha(1);
        }
        part->m_data.fill = IDOMSolidColorBrush::create(m_factory, color);
    }
    if (run.invisible)
        run.opacity = 1; // the parts are invisible themselves
    shared_ptr<IDOMNode> container =
        together ? makeContainer(run, fillOpacity) : IDOMGroup::create(m_factory, run.renderTransform, run.clip);
    container->setUserData(getUserData());

    Point pen{run.originX, run.originY};
    double size = run.fontRenderingEmSize;
    for (const shared_ptr<IGlyphsClusters>& clusters : pieces) {
        shared_ptr<CDOMGlyphs> piece = part->makeCopy(m_factory);
        // This also drops the bounds that the copy took over from the whole run.
        piece->setFromClusters(clusters);
        piece->setOriginX(pen.x);
        piece->setOriginY(pen.y);
        for (const IDOMGlyph::Data& glyph : piece->getGlyphData()) {
            // Advances are in ems, and an adjusted one replaces the font's own. At size 10, a
            // glyph with a nominal advance of 0.5 moves the pen by 5, and one adjusted to 0.6
            // moves it by 6. The next piece starts where this one ends.
            pen.x += size * (glyph.advanceAdjusted ? glyph.advance : glyph.nominalAdvance);
            pen.y += glyph.advanceAdjusted ? size * glyph.yAdvance : 0;
        }
        piece->markComplete();
        container->appendChild(piece);
    }
    container->markComplete();
    return container;
}

shared_ptr<IDOMGlyphs> IDOMGlyphs::create(IEDLClassFactory* factory, const CEDLWString& unicodeString, double emSize,
                                          const Point& origin, const shared_ptr<IDOMBrush>& fill,
                                          const shared_ptr<IDOMFont>& font, uint32_t fontFaceIndex,
                                          eStyleSimulation styleSimulations, const Matrix& renderTransform,
                                          const shared_ptr<IDOMPathGeometry>& clip, float opacity) {
    // A run can be created without a fill, but not without a font, since getFont throws if there
    // is none.
    if (!factory || !font)
        throwError(errBadArguments);
    Data data;
    data.unicodeString = unicodeString;
    data.fontRenderingEmSize = emSize;
    data.originX = origin.x;
    data.originY = origin.y;
    data.fill = fill;
    data.font = font;
    data.fontFaceIndex = fontFaceIndex;
    data.styleSimulations = styleSimulations;
    data.renderTransform = renderTransform;
    data.clip = clip;
    data.opacity = opacity;
    return createFromRecord<IDOMGlyphs>(factory, classid::CDOMGlyphs, data);
}

CDOMClasses glyphsClasses() {
    // This class is created together with its factory, which the node needs later to reach the
    // font library.
    static constexpr CClassRow rows[] = {{classid::CDOMGlyphs, createWithFactory<CDOMNodeSingle<CDOMGlyphs>>}};
    return rows;
}

} // namespace DIZ
