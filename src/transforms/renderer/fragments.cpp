/*
 * Turns an area of a page into paths that each have one colour or one picture, so that edges stay
 * sharp where a picture of the whole area would blur them. A copy of the page is unpacked into
 * marks, and the shapes of these cut the area into regions covered by the same list of marks. The
 * renderer then blends a region's colour on a small page of swatches, or its image sample by
 * sample. Whatever varies in another way is gathered in one shape and drawn as a clipped picture.
 * With too many regions the whole area becomes a picture.
 */
#include "transforms/renderer/fragments.h"

#include "transforms/formunpacker.h"
#include "transforms/maskpage.h"
#include "transforms/type3unpacker.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "dom/paint/dombrush.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/geometry/domshape.h"
#include "dom/paint/domimagebrush.h"
#include "drun/domadapter/imagearea.h"
#include "drunvexa/idrunvexa.h"

#include <cmath>
#include <optional>
#include <span>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Paths = std::vector<shared_ptr<IDOMPathNode>>;
using Shape = shared_ptr<IDOMShape>;

// Where the samples of a path's image lie, and which of them show.
struct CSampleSpace {
    // Both start from a column and a row of the image. The first leads to the units of the path's
    // geometry, the second goes on through the path's transform to the page.
    Matrix toPath, toPage;
    // Right and bottom lie one past the last sample: an image shown in full with 100 columns has
    // left 0 and right 100.
    int32_t left, top, right, bottom;
};

// One fill or one stroke.
struct CMark {
    shared_ptr<IDOMPathNode> path; // null where the colour varies within the shape, and not with an image's samples
    // Has a value only for an image, and then the path is set too.
    std::optional<CSampleSpace> samples;
    // Points into the unpacked copy of the page, which has to live as long as the marks.
    IDOMNode* parent;
    Shape shape;
    // The box of the shape, for sorting marks out by tile without touching the shapes.
    CDOMIntRect bounds;
    // Set if the node or one above it is flagged. Regions are made only where a chosen mark lies;
    // the others take part in the blending there.
    bool chosen;
};

using Marks = std::vector<const CMark*>; // in painting order

// The shape is covered by all of these marks and, within the area, by no others.
struct CRegion {
    Shape shape;
    Marks marks;
};

// The first image among the marks, or null.
const CMark* findImage(const Marks& marks) {
    const auto image = std::ranges::find_if(marks, [](const CMark* mark) { return mark->samples.has_value(); });
    return image == marks.end() ? nullptr : *image;
}

// Two images can be blended sample by sample only if their samples coincide on the page. Without
// an image the answer is true, and the null pointer isn't touched.
bool shareSamples(const Marks& marks) {
    const CMark* image = findImage(marks);
    return std::ranges::all_of(
        marks, [&](const CMark* mark) { return !mark->samples || mark->samples->toPage == image->samples->toPage; });
}

// No brush counts as solid, since a missing mask doesn't vary.
bool isSolid(const shared_ptr<IDOMBrush>& brush) { return !brush || brush->getBrushType() == eSolidColorBrush; }

class CFragmenter {
public:
    // Two resolutions are in play: shapes are computed at the fragment resolution, while the area
    // and the pictures are in pixels of the output resolution.
    CFragmenter(const CRenderContext& context, const shared_ptr<IDOMFixedPage>& content, const CDOMIntRect& area)
        : m_context(context), m_factory(context.root.get()), m_content(content), m_area(area),
          m_resolution(float(context.settings.fragmentResolution)) {}

    // Returns nothing when there are too many.
    std::optional<Paths> run() {
        const Shape all = toShape(toPageUnits(m_area, m_context.settings.resolution));
        // Unpacking replaces nodes, so it works on a copy. The original is still needed for the
        // pictures of what varies.
        m_unpacked = staticCast<IDOMFixedPage>(m_content->cloneTree(m_factory));
        collectChildren(*m_unpacked, {Matrix(), all, false, true});

        // From here on the marks are referred to by pointers into the vector, so no more may be
        // added.
        Marks marks;
        for (const CMark& mark : m_marks)
            marks.push_back(&mark);
        m_varying = createEmptyShape();
        if (!divide(all->getDeviceBounds(), marks))
            return {};
        // Has to come before the picture is rendered, as it can add regions to the varying shape.
        joinPicturesIfMany();
        // The pictures come first among the paths, so that the sharp regions are painted over them
        // along shared borders.
        Paths paths = renderWithin(*m_varying);
        orderRegions();
        fillRegions(paths);
        return paths;
    }

private:
    // What a node inherits from those above it. It is handed down by value, so a change for one
    // branch doesn't reach its siblings.
    struct CPlace {
        Matrix matrix;
        Shape clip;
        bool chosen;
        bool solid; // no mask above varies
    };

    Shape toShape(const Rect& rect) const { return IDOMShape::create(m_factory, rect, m_resolution); }

    Shape createEmptyShape() const { return IDOMShape::create(m_factory, CDOMIntRect{0, 0, 0, 0}, m_resolution); }

    // ----- marks

    void collectChildren(IDOMNode& parent, const CPlace& place) {
        for (shared_ptr<IDOMNode> child = parent.getFirstChild(); child;) {
            // Fetched now, because the child may be replaced in the next steps and would then no
            // longer lead to its sibling.
            const shared_ptr<IDOMNode> next = child->getNextSibling();
            CPlace own = place;
            // Read from the node as it stands on the page, before simpler nodes take its place.
            own.chosen = own.chosen || child->getFlags()->getFlag(nodeFlagMasked);
            if (const shared_ptr<IDOMNode> simpler = simplify(child); simpler != child) {
                // The simpler node has to be in the tree, since marks find the groups around them
                // through their parents.
                parent.replaceChild(child, simpler);
                child = simpler;
            }
            collect(child, own);
            child = next;
        }
    }

    // Into groups, and paths that have one paint.
    shared_ptr<IDOMNode> simplify(const shared_ptr<IDOMNode>& node) const {
        if (const auto instance = dynamicCast<IDOMFormInstance>(node))
            return unpackFormInstance(m_factory, *instance);
        // With a single paint, a path makes a single mark. Fill and stroke overlap along the
        // outline, so they need to be blended as two.
        if (const auto path = dynamicCast<IDOMPathNode>(node); path && path->getFill() && path->getStroke())
            return path->splitFillAndStroke(m_factory);
        if (const auto run = dynamicCast<IDOMGlyphs>(node)) {
            bool changed = false;
            const shared_ptr<IDOMNode> drawn = m_type3Unpacker->transform(node, changed);
            // A run that draws nothing may come back as null. An empty group then takes its place,
            // as the caller needs a node to put there.
            if (drawn != node)
                return drawn ? drawn : shared_ptr<IDOMNode>(IDOMGroup::create(m_factory));
            // Glyphs that overlap are painted one over the other. A single outline of the run
            // would lose that where they aren't opaque.
            if (run->hasVisibleOverlaps())
                if (shared_ptr<IDOMNode> glyphs = run->splitGlyphs(); glyphs != node)
                    return glyphs;
            if (const shared_ptr<IDOMPathNode> outlines = run->toPathNode())
                return outlines;
        }
        // A run without outlines stays as it is and is later treated as a box that needs a
        // picture.
        return node;
    }

    void collect(const shared_ptr<IDOMNode>& node, CPlace place) {
        // A mask that varies makes everything beneath it vary, however plain its paint.
        place.solid = place.solid && isSolid(getOpacityMaskOf(*node));
        if (const auto path = dynamicCast<IDOMPathNode>(node)) {
            const shared_ptr<IDOMBrush> paint = path->getFill() ? path->getFill() : path->getStroke();
            if (paint && path->getGeometry()) {
                const Matrix toPage = concat(path->getRenderTransform(), place.matrix);
                // The path's clip is in the path's own units, so it takes the same matrix as the
                // geometry.
                narrow(place, path->getClip(), toPage);
                const auto samples = attempt([&] { return place.solid ? findSamples(*path, toPage) : std::nullopt; });
                // Without a path the mark can't be reduced to one colour or to samples, and its
                // shape ends up in the varying part.
                add(*node, samples || (place.solid && isSolid(paint)) ? path : nullptr,
                    path->getShape(place.matrix, m_resolution, m_factory), place, samples);
            }
        } else if (const auto group = dynamicCast<IDOMGroup>(node);
                   group && node->getNodeType() != eNodeCharPathGroup) {
            // The transform is applied before the clip is narrowed, because a group's clip lies in
            // the group's own coordinates.
            place.matrix = concat(group->getRenderTransform(), place.matrix);
            narrow(place, group->getClip(), place.matrix);
            collectChildren(*group, place);
        } else if (Rect bounds = node->getBounds(true, true); bounds.width > 0 && bounds.height > 0) {
            transformRectBounds(place.matrix, bounds);
            add(*node, nullptr, toShape(bounds), place);
        }
    }

    // Returns no value unless an image fills the whole path by itself.
    std::optional<CSampleSpace> findSamples(const IDOMPathNode& path, const Matrix& pathToPage) const {
        const auto brush = dynamicCast<IDOMImageBrush>(path.getFill());
        if (!m_context.settings.keepFragmentBrushMatrix || !brush || brush->getBrushType() != eImageBrush ||
            brush->getTileMode() != eTileNone || brush->getTransform().b != 0 || brush->getTransform().c != 0)
            return {};
        const domadapter::CPixelArea shown =
            domadapter::areaOf(brush->getViewbox(), domadapter::CSampleGrid::of(m_factory, *brush->getImageSource()));
        Rect covered = brush->getViewport();
        const double x = covered.width / shown.width, y = covered.height / shown.height;
        // Maps samples to the viewport. If samples 20 to 120 are shown across a viewport from 50
        // to 250, a sample is 2 units wide and the offset is 50 - 20 * 2 = 10, so sample 20 lands
        // at 50 and sample 120 at 250.
        const Matrix toViewport{x, 0, 0, y, covered.x - shown.x * x, covered.y - shown.y * y};
        const CSampleSpace samples{concat(toViewport, brush->getTransform()),
                                   concat(concat(toViewport, brush->getTransform()), pathToPage),
                                   shown.x0,
                                   shown.y0,
                                   shown.x1,
                                   shown.y1};
        transformRectBounds(brush->getTransform(), covered);
        // Rounding may let a path stick out a little: for an image of 200 by 100 units the
        // tolerance is 0.3.
        const double tolerance = 1e-3 * (covered.width + covered.height);
        const Rect box = path.getGeometry()->getBounds(true);
        const bool fills =
            box.x >= covered.x - tolerance && box.x + box.width <= covered.x + covered.width + tolerance &&
            box.y >= covered.y - tolerance && box.y + box.height <= covered.y + covered.height + tolerance;
        Matrix inverse;
        // The matrix is tested here because getSampleArea inverts it later without asking.
        return fills && invertMatrix(samples.toPage, inverse) ? std::optional(samples) : std::nullopt;
    }

    void narrow(CPlace& place, const shared_ptr<IDOMPathGeometry>& clip, const Matrix& matrix) const {
        if (!clip)
            return;
        // The clone is cut and then put in place of the old clip. The old clip itself must not
        // change, since the places of siblings share it.
        const Shape inside = cloneObject(*clip->getShape(m_factory, matrix, m_resolution), m_factory);
        inside->intersectWith(place.clip);
        place.clip = inside;
    }

    // Marks are added in the order of the walk, which is the painting order. What the clip removes
    // entirely leaves no mark.
    void add(IDOMNode& node, const shared_ptr<IDOMPathNode>& path, const Shape& shape, const CPlace& place,
             const std::optional<CSampleSpace>& samples = {}) {
        shape->intersectWith(place.clip);
        if (!shape->isEmpty())
            m_marks.push_back({path, samples, node.parentNode(), shape, shape->getDeviceBounds(), place.chosen});
    }

    // ----- regions

    // Every mark is compared with every region, so a crowded tile is halved first. False: too many regions.
    bool divide(const CDOMIntRect& tile, Marks marks) {
        if (const shared_ptr<IAbort>& abort = m_context.monitor->getAbort(); abort && abort->isAborted())
            throwError(errAborted);
        // The list is this call's own copy, so the other half of a divided tile keeps its marks.
        std::erase_if(marks, [&tile](const CMark* mark) {
            const CDOMIntRect& box = mark->bounds;
            return box.x >= tile.x + tile.width || tile.x >= box.x + box.width || box.y >= tile.y + tile.height ||
                   tile.y >= box.y + box.height;
        });
        // Nothing here has been asked for, so these parts of the page are left alone.
        if (std::ranges::none_of(marks, &CMark::chosen))
            return true;
        constexpr int32_t fewMarks = 32, smallTile = 256;
        // Both conditions are needed: halving a small tile further would cost more shapes than it
        // saves comparisons.
        if (marks.size() > fewMarks && std::max(tile.width, tile.height) > smallTile) {
            CDOMIntRect first = tile, second = tile;
            if (tile.width > tile.height) {
                // The first half is shortened, and the second starts where it ends and gets the
                // rest. A width of 301 becomes 150 and 151, so no column is lost or doubled.
                second.x += first.width /= 2;
                second.width -= first.width;
            } else {
                second.y += first.height /= 2;
                second.height -= first.height;
            }
            return divide(first, marks) && divide(second, marks);
        }
        for (CRegion& region : cutTile(IDOMShape::create(m_factory, tile, m_resolution), marks)) {
            // Images with different samples have no common grid, so this part needs an ordinary
            // picture.
            if (!shareSamples(region.marks)) {
                m_varying->unionWith(region.shape);
                continue;
            }
            // The same marks can meet in several tiles or in separate places. Joining these parts
            // undoes the cuts of the tiling, and the colour is blended only once.
            const auto [known, isNew] = m_regionOf.try_emplace(region.marks, m_regions.size());
            if (isNew)
                m_regions.push_back(std::move(region));
            else
                m_regions[known->second].shape->unionWith(region.shape);
        }
        const CRenderSettings& settings = m_context.settings;
        // An area of 600 by 1200 pixels at 600 dpi has 2 square inches, so a limit of 50 allows
        // 100 regions. The count is compared after each tile, which ends a hopeless case early. A
        // limit of 0 means none.
        const double squareInches = double(m_area.width) * m_area.height / settings.resolution / settings.resolution;
        return !settings.maxFragmentsPerSquareInch ||
               double(m_regions.size()) <= settings.maxFragmentsPerSquareInch * squareInches;
    }

    std::vector<CRegion> cutTile(const Shape& tile, const Marks& marks) {
        std::vector<Shape> parts;
        const Shape plain = createEmptyShape(), varying = createEmptyShape();
        for (const CMark* mark : marks) {
            parts.push_back(cloneObject(*tile, m_factory));
            parts.back()->intersectWith(mark->shape);
            if (mark->chosen)
                plain->unionWith(parts.back());
            if (!mark->path)
                varying->unionWith(parts.back());
        }
        // The varying part is needed only where chosen marks lie, and the plain part is what
        // remains of them.
        varying->intersectWith(plain);
        plain->subtract(varying);
        if (!varying->isEmpty())
            m_varying->unionWith(varying);
        if (plain->isEmpty())
            return {};

        // Starts with one region without marks, which each mark splits into the part it covers and
        // the rest. If A and B overlap and both are chosen, A leaves one region with A and one
        // without marks. B then turns the latter into B alone, and splits the former into A with B
        // and A alone: three regions that don't overlap.
        std::vector<CRegion> regions{{plain, {}}};
        for (size_t k = 0; k < marks.size(); ++k) {
            // Goes backwards because the rest of a region is appended at the end and needn't be
            // compared with the same mark again. Indices are used, as appending can move the
            // regions in memory.
            for (size_t i = regions.size(); i-- > 0;) {
                if (!regions[i].shape->intersects(parts[k]))
                    continue;
                const Shape outside = cloneObject(*regions[i].shape, m_factory);
                outside->subtract(parts[k]);
                if (!outside->isEmpty()) {
                    // The rest keeps the marks the region had so far, so it has to be stored
                    // before the new mark is added.
                    regions.push_back({outside, regions[i].marks});
                    regions[i].shape->intersectWith(parts[k]);
                }
                regions[i].marks.push_back(marks[k]);
            }
        }
        return regions;
    }

    // Each region over an image is a picture of its own, so many of them are better drawn together.
    void joinPicturesIfMany() {
        // The second limit is 67,108,864 samples. Either of them is enough to send all regions
        // over images to the varying part, while those with a plain colour stay.
        constexpr int64_t mostPictures = 200, mostSamples = 64 << 20;
        int64_t pictures = 0, samples = 0;
        for (const CRegion& region : m_regions)
            if (const CMark* image = findImage(region.marks)) {
                const CDOMIntRect area = getSampleArea(region, *image);
                samples += int64_t{area.width} * area.height;
                ++pictures;
            }
        if (pictures <= mostPictures && samples <= mostSamples)
            return;
        // This shifts the indices of the regions, so the map from marks to regions no longer holds
        // afterwards.
        std::erase_if(m_regions, [this](const CRegion& region) {
            if (!findImage(region.marks))
                return false;
            m_varying->unionWith(region.shape);
            return true;
        });
    }

    CDOMIntRect getSampleArea(const CRegion& region, const CMark& image) const {
        constexpr double nearly = 1e-3;
        // Turns pixels of the shape into page units, of which an inch has 96. At 600 dpi a pixel
        // is 0.16 units.
        const double unit = 96.0 / m_resolution;
        Rect box = region.shape->getBounds();
        box = {box.x * unit, box.y * unit, box.width * unit, box.height * unit};
        Matrix toSamples;
        invertMatrix(image.samples->toPage, toSamples);
        // The box is widened outwards to whole samples, except for differences below a thousandth.
        // An edge at 9.9995 or 10.0004 thus counts as 10 and doesn't draw in another column.
        transformRectBounds(toSamples, box);
        // The box of a turned region reaches beyond the image.
        const auto within = [](double value, int32_t first, int32_t last) {
            // The inner maximum keeps the limits in order, which std::clamp requires.
            return int32_t(std::clamp(value, double(first), double(std::max(first, last))));
        };
        const CSampleSpace& seen = *image.samples;
        const int32_t x = within(std::floor(box.x + nearly), seen.left, seen.right - 1);
        const int32_t y = within(std::floor(box.y + nearly), seen.top, seen.bottom - 1);
        // The end is at least one past the start, so even a sliver of a region gets one sample.
        return {x, y, within(std::ceil(box.x + box.width - nearly), x + 1, seen.right) - x,
                within(std::ceil(box.y + box.height - nearly), y + 1, seen.bottom) - y};
    }

    // Neighbours share the pixels along their border, and the later one gets them. So those of later marks come later:
    // else thin lines and small text would vanish at low resolutions.
    void orderRegions() {
        // Compares the lists from the topmost mark down, by pointers into one vector, which follow
        // the painting order. With A painted before B, the region of A alone comes first, then B
        // alone, then A with B.
        std::ranges::sort(m_regions, [](const CRegion& a, const CRegion& b) {
            return std::lexicographical_compare(a.marks.rbegin(), a.marks.rend(), b.marks.rbegin(), b.marks.rend());
        });
    }

    Paths renderWithin(IDOMShape& shape) const {
        if (shape.isEmpty())
            return {};
        const double scale = double(m_context.settings.resolution) / m_resolution;
        const Rect box = shape.getBounds();
        // The box grows outwards to whole pixels of the output. With shapes at 600 dpi and output
        // at 300, a box from 5 to 12 becomes 2.5 to 6, hence the pixels from 2 up to 6. The clip
        // cuts off the surplus.
        const auto left = int32_t(std::floor(box.x * scale)), top = int32_t(std::floor(box.y * scale));
        const CDOMIntRect pixels{left, top, int32_t(std::ceil((box.x + box.width) * scale)) - left,
                                 int32_t(std::ceil((box.y + box.height) * scale)) - top};
        const Paths strips = renderWorkItemAsImage(m_context, m_content, pixels);
        const shared_ptr<IDOMPathGeometry> outline = shape.getPathGeometry(m_factory);
        for (const shared_ptr<IDOMPathNode>& strip : strips)
            strip->setClip(outline);
        return strips;
    }

    // ----- colours: the engine blends them, on a page with a row of swatches

    static constexpr int32_t swatchPixels = 3;
    // A full row is 768 pixels wide. Larger numbers of colours are spread over several pages.
    static constexpr size_t swatchesPerRow = 256;

    void fillRegions(Paths& paths) const {
        std::vector<shared_ptr<IDOMBrush>> brushes(m_regions.size());
        std::vector<size_t> unknown;
        // A key of 0 stands for a region that has none, and its colour isn't cached.
        std::vector<uint64_t> keys(m_regions.size());
        for (size_t i = 0; i < m_regions.size(); ++i) {
            shared_ptr<IDOMColor> color;
            if (const CMark* image = findImage(m_regions[i].marks))
                brushes[i] = makePicture(m_regions[i], *image);
            else if (m_context.settings.formCacheCount && hashColor(m_regions[i], keys[i]) &&
                     m_context.caches.fragmentColors.contains(keys[i], color))
                brushes[i] = IDOMSolidColorBrush::create(m_factory, color);
            else
                unknown.push_back(i);
        }
        // With 600 colours to blend, the rows hold 256, 256 and 88 swatches.
        for (size_t first = 0; first < unknown.size(); first += swatchesPerRow) {
            const std::span some = std::span(unknown).subspan(first, std::min(swatchesPerRow, unknown.size() - first));
            const std::vector<shared_ptr<IDOMColor>> colors = blendColors(some);
            for (size_t i = 0; i < some.size(); ++i) {
                brushes[some[i]] = IDOMSolidColorBrush::create(m_factory, colors[i]);
                if (keys[some[i]])
                    m_context.caches.fragmentColors.insert(keys[some[i]], colors[i]);
            }
        }
        for (size_t i = 0; i < m_regions.size(); ++i)
            paths.push_back(
                IDOMPathNode::create(m_factory, m_regions[i].shape->getPathGeometry(m_factory), brushes[i]));
    }

    shared_ptr<IDOMFixedPage> createPage() const {
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_factory, 1, 1);
        // The marks have to blend under the same page group as on the real page, or the colours
        // would differ.
        page->setPageGroup(m_content->getPageGroup());
        return page;
    }

    // The key is made from a page with this one swatch in the corner. It doesn't depend on where
    // the region lies or on its shape, so equal combinations of marks share one colour.
    bool hashColor(const CRegion& region, uint64_t& key) const {
        const shared_ptr<IDOMFixedPage> page = createPage();
        addMarks(*page, region, {0, 0, swatchPixels, swatchPixels});
        return hashWorkItem(m_context, *page, {0, 0, 1, 1}, key);
    }

    std::vector<shared_ptr<IDOMColor>> blendColors(std::span<const size_t> regions) const {
        const shared_ptr<IDOMFixedPage> page = createPage();
        for (size_t i = 0; i < regions.size(); ++i)
            addMarks(*page, m_regions[regions[i]], {int32_t(i) * swatchPixels, 0, swatchPixels, swatchPixels});
        // Renders only the middle line of the swatches, away from their upper and lower edges.
        const shared_ptr<IImageFrame> frame =
            renderPicture(m_context, page, nullptr, {0, 1, int32_t(regions.size()) * swatchPixels, 1},
                          uint32_t(regions.size()) * swatchPixels, 1)
                .image->getImageFrame(m_factory);
        std::vector<uint8_t> row(frame->getRowBytes());
        frame->readScanLine(row.data(), row.size());
        const shared_ptr<IDOMColorSpace> space = frame->getColorSpace();
        std::vector<shared_ptr<IDOMColor>> colors;
        for (size_t i = 0; i < regions.size(); ++i) {
            CEDLVector<float> values(space->getNumComponents());
            // Reads the middle pixel of three, which the neighbouring swatches don't touch. For
            // swatch 2 and four channels that is pixel 7, so the values start at byte 28. Channels
            // beyond those of the colour space are passed over.
            for (uint32_t k = 0; k < values.size(); ++k)
                values[k] = float(row[(i * swatchPixels + 1) * frame->getNumChannels() + k]) / 255;
            colors.push_back(IDOMColor::createFromVector(m_factory, space, 1, values));
        }
        return colors;
    }

    // Each sample of the image becomes a pixel, blended with the other marks. So the same fragment elsewhere on the
    // page has the same picture.
    shared_ptr<IDOMBrush> makePicture(const CRegion& region, const CMark& image) const {
        const CDOMIntRect area = getSampleArea(region, image);
        const shared_ptr<IDOMFixedPage> page = createPage();
        addMarks(*page, region, area);
        auto& cache = m_context.caches.fragmentImages;
        uint64_t key = 0;
        // The page is built before the lookup because its content is what the key is made from.
        const bool cacheable = m_context.settings.imageBrushCacheBytes && hashWorkItem(m_context, *page, area, key);
        shared_ptr<IDOMImage> picture;
        if (!cacheable || !cache.contains(key, picture)) {
            const CRenderedPicture rendered =
                renderPicture(m_context, page, nullptr, area, uint32_t(area.width), uint32_t(area.height));
            picture = rendered.image;
            if (cacheable)
                cache.insert(key, picture, rendered.storedBytes);
        }
        // The rectangle is given in samples, and the image's matrix takes it to the place on the
        // page where those samples were.
        const Rect samples{double(area.x), double(area.y), double(area.width), double(area.height)};
        const shared_ptr<IDOMImageBrush> brush =
            IDOMImageBrush::create(m_factory, picture, emptyRect, samples, image.samples->toPage);
        // The cast holds because samples are only ever found for a path filled by an image brush.
        brush->setInterpolate(static_cast<const IDOMImageBrush&>(*image.path->getFill()).getInterpolate());
        return brush;
    }

    // Adds the region's marks in their groups. Each covers all of the area; images have a pixel for each sample.
    void addMarks(IDOMFixedPage& page, const CRegion& region, const CDOMIntRect& area) const {
        const Rect cell = toPageUnits(area, m_context.settings.resolution);
        // One pixel of the output in page units. Images are scaled so that a sample takes up
        // exactly this much.
        const double pixel = 96.0 / m_context.settings.resolution;
        const shared_ptr<IDOMPathGeometry> square = IDOMPathGeometry::createFromRect(m_factory, cell);
        std::map<const IDOMNode*, IDOMNode*> copies{{m_unpacked.get(), &page}};
        // Copies the groups above a mark on demand, up to the page, so that their opacity and
        // blending act on the swatch. Marks of one group share its copy. Transform and clip are
        // dropped, as the shape of the region already accounts for them.
        const std::function<IDOMNode&(IDOMNode&)> getCopyOf = [&](IDOMNode& group) -> IDOMNode& {
            IDOMNode*& copy = copies[&group];
            // The reference stays valid while the call for the parent adds entries, because a
            // std::map doesn't move its elements.
            if (!copy) {
                const shared_ptr<IDOMGroup> made = staticCast<IDOMGroup>(group.cloneNode(m_factory));
                made->setRenderTransform(Matrix());
                made->setClip(nullptr);
                getCopyOf(*group.parentNode()).appendChild(made);
                copy = made.get();
            }
            return *copy;
        };
        for (const CMark* mark : region.marks) {
            const shared_ptr<IDOMPathNode> copy = staticCast<IDOMPathNode>(mark->path->cloneNode(m_factory));
            // The swatch is a filled square, so the paint of a stroke moves to the fill, together
            // with its overprint.
            if (copy->getStroke()) {
                copy->setFill(copy->getStroke());
                copy->setFillOverprint(copy->getStrokeOverprint());
                copy->setStroke(nullptr);
            }
            Matrix toSamples;
            // The geometry of an image's path is kept and mapped so that samples fall on pixels.
            // Other marks get the square in its place, which covers the same area.
            if (mark->samples && invertMatrix(mark->samples->toPath, toSamples)) {
                copy->setRenderTransform(concat(toSamples, Matrix{pixel, 0, 0, pixel, 0, 0}));
            } else {
                copy->setGeometry(square);
                copy->setRenderTransform(Matrix());
            }
            copy->setClip(nullptr);
            getCopyOf(*mark->parent).appendChild(copy);
        }
    }

    const CRenderContext& m_context;
    IEDLClassFactory* const m_factory;
    const shared_ptr<IDOMFixedPage> m_content;
    const CDOMIntRect m_area;
    const float m_resolution;
    const shared_ptr<ITransform> m_type3Unpacker = IType3UnpackerTransform::create(m_context.root);
    shared_ptr<IDOMFixedPage> m_unpacked; // holds the marks' groups
    Shape m_varying;                      // what needs a picture
    std::vector<CMark> m_marks;
    std::vector<CRegion> m_regions;
    // Maps a list of marks to its region's index. It holds only while the area is being divided,
    // as regions are removed and sorted later.
    std::map<Marks, size_t> m_regionOf;
};

// The cache and its users must not share nodes, since a path is changed when it is put into a
// page. So paths are copied on their way in and on their way out.
Paths copyPaths(IEDLClassFactory* factory, Paths paths) {
    for (shared_ptr<IDOMPathNode>& path : paths)
        path = staticCast<IDOMPathNode>(path->cloneNode(factory));
    return paths;
}

} // namespace

Paths renderWorkItemAsFragments(const CRenderContext& context, const shared_ptr<IDOMFixedPage>& content,
                                const CDOMIntRect& area) {
    uint64_t key = 0;
    const bool cacheable = context.settings.nodeCacheCount && hashWorkItem(context, *content, area, key);
    if (Paths known; cacheable && context.caches.areas.contains(key, known))
        return copyPaths(context.root.get(), known);
    const std::optional<Paths> paths = CFragmenter(context, content, area).run();
    // Having no value means too many regions. An empty list is a valid result, for an area without
    // chosen marks, and is cached like others.
    if (!paths)
        return renderWorkItemAsImage(context, content, area);
    if (cacheable)
        context.caches.areas.insert(key, copyPaths(context.root.get(), *paths));
    return *paths;
}

} // namespace DrunVexa
