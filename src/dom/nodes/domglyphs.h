// A run of glyphs: text in one font at one size, as XPS describes it.
#pragma once

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyph.h"

namespace DIZ {

// The accessors take the run's lock. Conversions work on a copy of the run's values, so they don't hold it for long.
class IDOMGlyphs : public IDOMNode {
public:
    enum eStyleSimulation : uint32_t { eStyleNone = 0, eStyleItalic, eStyleBold, eStyleBoldItalic };

    struct Data : CClassParams {
        DOM_RECORD(Data);
        uint8_t bidiLevel = 0; // An odd level means right-to-left text.
        CEDLString caretStops;
        CEDLWString deviceFontName;
        double fontRenderingEmSize = 0;
        uint32_t fontFaceIndex = 0; // This selects a face of a font collection.
        double originX = 0;
        double originY = 0; // This is the position of the baseline.
        bool sideways = false;
        CEDLString indices; // The syntax is that of XPS: "glyph,advance,u,v;...", with cluster mappings.
        CEDLWString unicodeString;
        eStyleSimulation styleSimulations = eStyleNone;
        Matrix renderTransform;
        float opacity = 1;
        CEDLWString language;
        shared_ptr<IDOMFont> font;
        shared_ptr<IDOMTarget> target;
        shared_ptr<IDOMBrush> opacityMask;
        shared_ptr<IDOMPathGeometry> clip;
        shared_ptr<IDOMBrush> fill;
        eBlendMode blendMode = eBlendNormal;
        // If true, the run only contributes its outlines to a path, and its fill isn't painted.
        bool charPathMode = false;
        bool invisible = false;
        bool overprintMode = false;
        bool overprint = false;
    };

    static shared_ptr<IDOMGlyphs> create(IEDLClassFactory* factory, const CEDLWString& unicodeString, double emSize,
                                         const Point& origin, const shared_ptr<IDOMBrush>& fill,
                                         const shared_ptr<IDOMFont>& font, uint32_t fontFaceIndex = 0,
                                         eStyleSimulation styleSimulations = eStyleNone,
                                         const Matrix& renderTransform = Matrix(),
                                         const shared_ptr<IDOMPathGeometry>& clip = nullptr, float opacity = 1);

    virtual uint8_t getBidiLevel() const = 0;
    virtual void setBidiLevel(uint8_t level) = 0;
    virtual CEDLString getCaretStops() const = 0;
    virtual void setCaretStops(const CEDLString& stops) = 0;
    virtual CEDLWString getDeviceFontName() const = 0;
    virtual void setDeviceFontName(const CEDLWString& name) = 0;
    virtual double getFontRenderingEmSize() const = 0;
    virtual void setFontRenderingEmSize(double size) = 0; // The size must not be negative.
    virtual shared_ptr<IDOMFont> getFont() const = 0;     // Throws errInvalidGlyphs if the run has no font.
    virtual void setFont(const shared_ptr<IDOMFont>& font) = 0;
    virtual uint32_t getFontFaceIndex() const = 0;
    virtual void setFontFaceIndex(uint32_t index) = 0;
    virtual double getOriginX() const = 0;
    virtual void setOriginX(double x) = 0;
    virtual double getOriginY() const = 0;
    virtual void setOriginY(double y) = 0;
    virtual bool isSideways() const = 0;
    virtual void setSideways(bool sideways) = 0;
    virtual CEDLString getIndices() const = 0;
    virtual void setIndices(const CEDLString& indices) = 0;
    virtual CEDLWString getUnicodeString() const = 0;
    virtual void setUnicodeString(const CEDLWString& text) = 0;
    // The clusters present the text and its indices in a form that can be edited and then put back.
    virtual shared_ptr<IGlyphsClusters> getClusters() const = 0;
    virtual void setFromClusters(const shared_ptr<IGlyphsClusters>& clusters) = 0;
    virtual eStyleSimulation getStyleSimulations() const = 0;
    virtual void setStyleSimulations(eStyleSimulation simulations) = 0;
    virtual Matrix getRenderTransform() const = 0;
    virtual void setRenderTransform(const Matrix& transform) = 0;
    virtual float getOpacity() const = 0; // Returns 0 while the run is invisible.
    virtual void setOpacity(float opacity) = 0;
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0;
    virtual shared_ptr<IDOMTarget> getTarget() const = 0;
    virtual void setTarget(const shared_ptr<IDOMTarget>& target) = 0;
    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0; // The language must not be empty.
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
    virtual shared_ptr<IDOMPathGeometry> getClip() const = 0;
    virtual void setClip(const shared_ptr<IDOMPathGeometry>& clip) = 0;
    virtual shared_ptr<IDOMBrush> getFill() const = 0;
    virtual void setFill(const shared_ptr<IDOMBrush>& brush) = 0;

    // Returns the glyphs as the font library lays them out.
    virtual CEDLVector<IDOMGlyph::Data> getGlyphData() const = 0;

    virtual bool getCharPathMode() const = 0;
    virtual void setCharPathMode(bool mode) = 0;
    virtual bool isInvisible() const = 0;
    virtual void setInvisible(bool invisible) = 0;

    // Returns a path node that paints the outlines of all glyphs.
    virtual shared_ptr<IDOMPathNode> toPathNode() = 0;
    // These return a container with one run for each cluster (split) or for each glyph (splitGlyphs). A run that has
    // only one is returned itself.
    virtual shared_ptr<IDOMNode> split() = 0;
    virtual shared_ptr<IDOMNode> splitGlyphs() = 0;
    // Returns a container with one run for each of the given clusters, reaching up to the next one. The indices must
    // ascend and begin with 0; otherwise it throws errBadArguments.
    virtual shared_ptr<IDOMNode> splitAt(const CEDLVector<uint32_t>& firstClusters) = 0;
    // Returns true if glyphs of the run overlap, and one shows through the other. Without the property "TextKnockout"
    // set to false, the run is painted as one shape. The pieces of split runs keep to this, too.
    virtual bool hasVisibleOverlaps() const = 0;
    // Returns true if the font has every glyph of the run.
    virtual bool hasValidGlyphs() = 0;

    virtual bool getOverprint() const = 0;
    virtual void setOverprint(bool overprint) = 0;
    virtual bool getOverprintMode() const = 0;
    virtual void setOverprintMode(bool mode) = 0;
    // Returns eIntentNone if the run has no intent of its own.
    virtual eRenderingIntent getRenderingIntent() const = 0;
    virtual void setRenderingIntent(eRenderingIntent intent) = 0;
    // Returns eBPCNone if the run has no setting of its own.
    virtual eBlackPointCompensation getBlackPointCompensation() const = 0;
    virtual void setBlackPointCompensation(eBlackPointCompensation mode) = 0;
};

} // namespace DIZ
