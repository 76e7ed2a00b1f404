/*
 * Finds out which face and glyphs a run uses, and puts changed fonts back into runs. CFontFace
 * leads from a run to a key for lookups, to an editable model and to the glyph of an entry;
 * packFace turns edited tables into a font again. splitByFonts replaces a run by a container with
 * a piece for each stretch of one font, and dissolveSplitRuns lifts such pieces out where
 * containers aren't allowed. New clusters may only be set after the split, which measures with the
 * run's old contents.
 */
#include "transforms/fonts/fontsupport.h"

#include "common/font/otfpackager.h"
#include "common/libfont/fontlibrary.h"
#include "controller/streams/tempstore.h"
#include "controller/values/edlhash.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclone.h"
#include "dom/resources/domfontprogram.h"
#include "dom/geometry/domgeometry.h"

using namespace DIZ;

namespace DrunVexa {

CFontFace CFontFace::of(const IDOMGlyphs& run) {
    const shared_ptr<IDOMFont> font = run.getFont();
    if (font->getFontType() != eFontOpenType)
        return {};
    return {staticCast<IDOMFontOpenType>(font), run.getFontFaceIndex()};
}

bool CFontFace::isOfDocument() const { return font && dynamicCast<IDOMFontSourceFromProgram>(font->getFontSource()); }

std::optional<uint64_t> CFontFace::getKey() const {
    uint64_t key = 0;
    if (!font || !font->hash(key))
        return std::nullopt;
    // The hash of a font leaves out what doesn't change its look.
    const uint32_t rest[] = {index, font->isEmbedded(), font->getDoNotEmbedInPDF(), font->getDoNotEmbedInPostScript()};
    // Mixed into the font's hash, so that two faces of one file, or an embedded and a loose copy,
    // get different keys.
    hashBytes(rest, sizeof rest, key);
    return key;
}

shared_ptr<COTFFont> CFontFace::load(const shared_ptr<IDrunVexa>& root) const {
    return COTFFont::create(root, font, index);
}

uint16_t CFontFace::findGlyph(IFontLibrary& library, const CGlyphsCluster& cluster, const CIndicesGlyph& entry) const {
    if (entry.index)
        return *entry.index;
    // Without an index only the character tells the glyph, which takes exactly one of each in the
    // cluster.
    if (cluster.codePoints.size() != 1 || cluster.glyphs.size() != 1)
        throwError(errInvalidGlyphs);
    return library.getGlyphForUnicode(font, index, cluster.codePoints[0]);
}

shared_ptr<IDOMFontOpenType> packFace(const shared_ptr<IDrunVexa>& root, COTFPackager& packager,
                                      const IDOMFontOpenType& original) {
    shared_ptr<IRAInputStream> reader;
    shared_ptr<IRAOutputStream> writer;
    root->getTempStore()->createReaderAndWriter(reader, writer);
    packager.write(writer);
    IDOMFontOpenType::Data data = original.getData();
    // The packager's output is written plainly, so the flag copied from the original must not
    // stand.
    data.obfuscated = false;
    data.fontSource = IDOMFontSourceFromStream::create(root.get(), reader, original.getSourceName());
    return IDOMFontOpenType::createFromData(root.get(), data);
}

shared_ptr<IGlyphsClusters> getClustersWithEntries(const IDOMGlyphs& run) {
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    for (uint32_t i = 0; i < clusters->getCount(); ++i)
        if (CGlyphsCluster& cluster = clusters->getCluster(i); cluster.glyphs.empty() && cluster.codePoints.size() == 1)
            cluster.glyphs.emplace_back();
    return clusters;
}

void setRunFont(IDOMGlyphs& run, const shared_ptr<IDOMFont>& font) {
    run.setFont(font);
    run.setFontFaceIndex(0);
}

shared_ptr<IDOMNode> splitByFonts(IDOMGlyphs& run, const std::vector<shared_ptr<IDOMFont>>& fonts) {
    CEDLVector<uint32_t> starts;
    // Fonts F, F, G, F give the starts 0, 2 and 3: a font that returns later starts a new piece.
    for (uint32_t i = 0; i < fonts.size(); ++i)
        if (i == 0 || fonts[i] != fonts[i - 1])
            starts.push_back(i);
    const shared_ptr<IDOMNode> container = run.splitAt(starts);
    IDOMNode* piece = container->firstChild();
    for (uint32_t start : starts) {
        setRunFont(static_cast<IDOMGlyphs&>(*piece), fonts[start]);
        piece = piece->nextSibling();
    }
    return container;
}

shared_ptr<IDOMNode> splitByFonts(IDOMGlyphs& run, const std::vector<shared_ptr<IDOMFont>>& fonts,
                                  IGlyphsClusters& clusters) {
    const shared_ptr<IDOMNode> container = splitByFonts(run, fonts);
    uint32_t next = 0;
    for (IDOMNode* piece = container->firstChild(); piece; piece = piece->nextSibling()) {
        const shared_ptr<IGlyphsClusters> own = IGlyphsClusters::create();
        // The reference stays on the piece's first font while next moves on. Neighbouring pieces
        // differ in font, so the loop ends where the run was cut.
        for (const shared_ptr<IDOMFont>& font = fonts[next]; next < fonts.size() && fonts[next] == font; ++next)
            own->appendCluster(clusters.getCluster(next));
        static_cast<IDOMGlyphs*>(piece)->setFromClusters(own);
    }
    return container;
}

void dissolveSplitRuns(IDOMCharPathGroup& group) {
    for (shared_ptr<IDOMNode> child = group.getFirstChild(), next; child; child = next) {
        // Read before the child leaves the group, which would cut its link to the next.
        next = child->getNextSibling();
        if (child->getNodeType() == eNodeGlyphs)
            continue;
        // Only the outlines of the runs count here, so nothing but the transform has to be handed down.
        const shared_ptr<IDOMGroup> container = dynamicCast<IDOMGroup>(child);
        if (!container)
            throwError(errGeneral, "Found non-glyphs node as child of IDOMCharPathGroup");
        while (const shared_ptr<IDOMNode> piece = container->extractChild(nullptr)) {
            if (piece->getNodeType() != eNodeGlyphs)
                throwError(errGeneral, "Found non-glyphs node as child of IDOMCharPathGroup");
            auto& run = static_cast<IDOMGlyphs&>(*piece);
            run.setRenderTransform(concat(run.getRenderTransform(), container->getRenderTransform()));
            // The container stays in the group to mark the place. Each piece becomes its previous
            // sibling, so the next piece lands behind it and the order holds.
            group.insertChild(container->previousSibling(), piece, false);
        }
        group.extractChild(child);
    }
}

void prependRunTransform(IEDLClassFactory* factory, IDOMGlyphs& run, const Matrix& matrix) {
    // The matrix acts first, then the run's old transform. The brushes take the inverse to cancel
    // it: where the matrix doubles sizes, a gradient is halved.
    run.setRenderTransform(concat(matrix, run.getRenderTransform()));
    if (const shared_ptr<IDOMBrush> fill = run.getFill())
        run.setFill(fill->getInverseTransformedBrush(factory, matrix));
    if (const shared_ptr<IDOMBrush> mask = run.getOpacityMask())
        run.setOpacityMask(mask->getInverseTransformedBrush(factory, matrix));
    Matrix inverse;
    // A matrix without an inverse leaves the clip as it is. The geometry is copied because others
    // may share it.
    if (const shared_ptr<IDOMPathGeometry> clip = run.getClip(); clip && invertMatrix(matrix, inverse)) {
        const shared_ptr<IDOMPathGeometry> copy = cloneObject(*clip, factory);
        copy->setTransform(concat(clip->getTransform(), inverse));
        run.setClip(copy);
    }
}

} // namespace DrunVexa
