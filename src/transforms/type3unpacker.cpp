/*
 * Turns a run of Type 3 text into groups that hold clones of its glyphs' content, placed and
 * coloured as the run asks. The transform for glyph runs decides first whether the text can stay
 * text, then where opacity belongs, and lets appendGlyphs build one group for each glyph that the
 * font has. The finished group goes through the base transform once more, because glyphs can
 * contain Type 3 text themselves. Opacity must be applied at one level: on the whole run, on one
 * glyph, or in the brush.
 */
#include "transforms/type3unpacker.h"

#include "transforms/colourapplicator.h"
#include "transforms/fonts/bitmapfonts.h"
#include "transforms/fonts/hiddentext.h"
#include "transforms/formunpacker.h"
#include "transforms/framework/transformcommon.h"

#include "dom/domclone.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyph.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domglyphsutil.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr const char* alphaIsShape = "AlphaIsShape";

// Marks that are painted with the run's fill treat that colour and its opacity as the run does.
void passOnColorSettings(const IDOMGlyphs& run, IDOMNode& content) {
    // The flag on the run wins over what the glyph's paths brought along. It is written to a path
    // just where the two differ, and to the content itself if that is a transparency group and the
    // flag is true.
    const bool isShape = isPropertySet(run, alphaIsShape, false);
    if (isShape && content.getNodeType() == eNodeTransparencyGroup)
        content.setProperty(alphaIsShape, PValue(true));
    const auto passOn = [&](const shared_ptr<IDOMNode>& node) {
        if (node->getNodeType() == eNodePath) {
            if (isPropertySet(*node, alphaIsShape, false) != isShape)
                node->setProperty(alphaIsShape, PValue(isShape));
            auto& path = static_cast<IDOMPathNode&>(*node);
            path.setFillOverprint(run.getOverprint());
            path.setStrokeOverprint(run.getOverprint());
            path.setOverprintMode(run.getOverprintMode());
            path.setRenderingIntent(run.getRenderingIntent());
            path.setBlackPointCompensation(run.getBlackPointCompensation());
        }
        return true;
    };
    content.walkTree(passOn, false, false);
}

// A mark that covers another one of the same glyph would show it through, if each were translucent.
bool mayHideMarks(const IDOMGlyph& glyph) {
    // A path counts once for its fill and once for its stroke, so one path with both gives 2 and
    // the answer is true. Groups count nothing themselves, since their children are visited. The
    // walk ends as soon as the count exceeds 1.
    int marks = 0;
    const auto count = [&marks](const shared_ptr<IDOMNode>& node) {
        if (const auto* path = dynamic_cast<const IDOMPathNode*>(node.get()))
            marks += bool(path->getFill()) + bool(path->getStroke());
        else if (!dynamic_cast<const IDOMGroup*>(node.get()))
            marks += node->getNodeType() == eNodeFormInstance ? 2 : 1; // A form may have any number.
        return marks <= 1;
    };
    for (IDOMNode* child = glyph.firstChild(); child; child = child->nextSibling())
        child->walkTree(count, false, false);
    return marks > 1;
}

// An index that the font lacks is skipped before the glyph is fetched, just as appendGlyphs does.
bool hasColoredGlyphs(const IDOMGlyphs& run, const IDOMType3Font& font) {
    return std::ranges::any_of(run.getGlyphData(), [&font](const IDOMGlyph::Data& placed) {
        return font.hasGlyphForID(placed.glyphIndex) && font.getGlyphForID(placed.glyphIndex)->isColored();
    });
}

class CType3UnpackerTransform : public CTransform<IType3UnpackerTransform> {
public:
    using CTransform::CTransform;

    void setKeepsText(bool keeps) override {
        m_keepsText = keeps;
        settingsChanged();
    }

    Node transformGlyphs(Ref<IDOMGlyphs> run, bool& changed, const State& state) override {
        const Font font = run->getFont();
        // Other fonts, and runs in char path mode, keep their nodes and get the usual treatment.
        if (font->getFontType() != eFontType3 || run->getCharPathMode())
            return CTransform::transformGlyphs(run, changed, state);
        changed = true;
        // Bitmap glyphs become a font of outlines, if the conversion succeeds for the run. A null
        // result falls through to the drawing below.
        if (m_keepsText && !run->isInvisible() && run->getFill())
            if (const shared_ptr<IDOMGlyphs> outlined = m_bitmapFonts.convert(*run))
                return CTransform::transformGlyphs(outlined, changed, state);
        const Node text = m_keepsText ? m_hiddenText.copyFrom(*run) : nullptr;
        // Such a run paints nothing. An empty group takes its place when its characters aren't
        // kept.
        if (run->isInvisible() || !run->getFill())
            return text ? text : IDOMGroup::create(getFactory());
        const auto& drawnFont = static_cast<const IDOMType3Font&>(*font);
        const shared_ptr<IDOMBrush> fill = run->getFill();
        // Text is one shape, unless its glyphs are told to be composited with each other.
        const bool isOneShape = isPropertySet(*run, "TextKnockout", true);
        // With an opacity of 0.5 in both run and fill, the group gets 0.25 and the glyphs are
        // painted opaque, so overlaps don't get darker. Coloured glyphs ignore the fill, and its
        // opacity on the group would fade them wrongly, so they rule this out.
        const bool takesOpacityOfFill = isOneShape && fill->getOpacity() != 1 && !hasColoredGlyphs(*run, drawnFont);
        const auto makeComposite = [&](const Matrix& transform, const shared_ptr<IDOMPathGeometry>& clip) {
            return createGroupFor(getFactory(), transform, clip,
                                  run->getOpacity() * (takesOpacityOfFill ? fill->getOpacity() : 1),
                                  run->getBlendMode(), run->getOpacityMask());
        };
        const Matrix matrix = run->getRenderTransform();
        // If glyphs are composited with each other, this group carries just transform and clip.
        // Opacity, blend mode and mask then go to a group around each glyph, which needs neither
        // transform nor clip of its own.
        const shared_ptr<IDOMGroup> group = isOneShape ? makeComposite(matrix, run->getClip())
                                                       : IDOMGroup::create(getFactory(), matrix, run->getClip());
        group->copyNodeData(run.get());
        appendGlyphs(*run, takesOpacityOfFill ? makeOpaque(*fill) : fill, drawnFont,
                     [&](const shared_ptr<IDOMGroup>& glyph) {
                         countCopy(*glyph, state);
                         if (isOneShape)
                             return group->appendChild(glyph);
                         const shared_ptr<IDOMGroup> composite = makeComposite(Matrix(), nullptr);
                         if (isPropertySet(*run, alphaIsShape, false))
                             composite->setProperty(alphaIsShape, PValue(true));
                         composite->appendChild(glyph);
                         group->appendChild(composite);
                     });
        // Glyphs and brushes may hold further Type 3 text.
        bool changedWithin = false;
        // This visits the new group instead of the run, and what it changes within doesn't matter,
        // as `changed` is set already.
        const Node drawn = CTransform::transform(group, changedWithin, true, state);
        if (!text || !drawn)
            return text ? text : drawn;
        // The hidden copy becomes the parent of the drawing, so that a single node replaces the
        // run.
        text->appendChild(drawn);
        return text;
    }

private:
    // Works on a clone, because the run's own brush must keep its opacity.
    shared_ptr<IDOMBrush> makeOpaque(IDOMBrush& brush) const {
        const shared_ptr<IDOMBrush> opaque = cloneObject(brush, getFactory());
        opaque->setOpacity(1);
        return opaque;
    }

    // Calls append(group) for each glyph.
    template<class Append>
    void appendGlyphs(const IDOMGlyphs& run, const shared_ptr<IDOMBrush>& fill, const IDOMType3Font& font,
                      Append&& append) {
        const auto paintWith = [&](const shared_ptr<IDOMBrush>& brush) {
            return IUncolouredTilingColourApplicator::createForBrush(getRoot(), brush);
        };
        const float opacity = fill->getOpacity();
        const shared_ptr<ITransform> applicator = paintWith(fill);
        shared_ptr<ITransform> opaqueApplicator;
        const double size = run.getFontRenderingEmSize();
        Point pen{run.getOriginX(), run.getOriginY()};
        for (const IDOMGlyph::Data& placed : run.getGlyphData()) {
            // The matrix is taken before the pen moves on. The pen also moves for glyphs that the
            // font lacks, or the rest of the run would shift.
            const Matrix matrix = getGlyphMatrix(placed, pen, size, run.isSideways(), run.getStyleSimulations());
            pen.x += size * placed.advance;
            pen.y += size * placed.yAdvance;
            if (!font.hasGlyphForID(placed.glyphIndex))
                continue;
            const shared_ptr<IDOMGlyph> glyph = font.getGlyphForID(placed.glyphIndex);
            // With two marks at opacity 0.5, the lower one would show through the upper. The group
            // takes the 0.5 instead and the marks are painted opaque. If transformGlyphs has
            // already moved the opacity to the run's group, the fill that arrives here is opaque
            // and this is false.
            const bool isWhole = opacity != 1 && !glyph->isColored() && mayHideMarks(*glyph);
            const shared_ptr<IDOMGroup> group =
                createGroupFor(getFactory(), matrix, nullptr, isWhole ? opacity : 1, eBlendNormal, nullptr);
            // Made for the first glyph that needs it, then used for the rest of the run.
            if (isWhole && !opaqueApplicator)
                opaqueApplicator = paintWith(makeOpaque(*fill));
            // The glyph belongs to the font and serves every place that uses it, so its children
            // are cloned before they are coloured.
            for (IDOMNode* child = glyph->firstChild(); child; child = child->nextSibling())
                child->cloneTreeInto(getFactory(), group);
            // Coloured glyphs bring their own paint, so neither the run's brush nor its colour
            // settings apply to them.
            if (!glyph->isColored()) {
                bool colored = false;
                (isWhole ? opaqueApplicator : applicator)->transform(group, colored);
                passOnColorSettings(run, *group);
            }
            append(group);
        }
    }

    bool m_keepsText = false;
    CBitmapFonts m_bitmapFonts{getFactory()};
    CHiddenText m_hiddenText{getFactory()};
};

} // namespace

shared_ptr<IType3UnpackerTransform> IType3UnpackerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                    const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CType3UnpackerTransform>(root, abort);
}

} // namespace DrunVexa
