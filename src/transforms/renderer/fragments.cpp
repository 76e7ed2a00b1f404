#include "transforms/renderer/fragments.h"

#include "transforms/formunpacker.h"
#include "transforms/maskpage.h"
#include "transforms/type3unpacker.h"

#include "common/libpack/imagecodec.h"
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
#include "drunvexa/idrunvexa.h"

#include <optional>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Paths = std::vector<shared_ptr<IDOMPathNode>>;
using Shape = shared_ptr<IDOMShape>;

// One fill or one stroke.
struct CMark {
    shared_ptr<IDOMPathNode> path; // null where the colour varies within the shape
    IDOMNode* parent;
    Shape shape;
    CDOMIntRect bounds;
    bool chosen;
};

using Marks = std::vector<const CMark*>; // in painting order

struct CRegion {
    Shape shape;
    Marks marks;
};

bool isSolid(const shared_ptr<IDOMBrush>& brush) { return !brush || brush->getBrushType() == eSolidColorBrush; }

class CFragmenter {
public:
    CFragmenter(const CRenderContext& context, const shared_ptr<IDOMFixedPage>& content, const CDOMIntRect& area)
        : m_context(context), m_factory(context.root.get()), m_content(content), m_area(area),
          m_resolution(float(context.settings.fragmentResolution)) {}

    // Nothing: there are too many.
    std::optional<Paths> run() {
        const Shape all = toShape(toPageUnits(m_area, m_context.settings.resolution));
        m_unpacked = staticCast<IDOMFixedPage>(m_content->cloneTree(m_factory));
        collectChildren(*m_unpacked, {Matrix(), all, false, true});

        Marks marks;
        for (const CMark& mark : m_marks)
            marks.push_back(&mark);
        m_varying = createEmptyShape();
        if (!divide(all->getDeviceBounds(), marks))
            return {};
        Paths paths = renderWithin(*m_varying);
        orderRegions();
        fillRegions(paths);
        return paths;
    }

private:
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
            const shared_ptr<IDOMNode> next = child->getNextSibling();
            CPlace own = place;
            own.chosen = own.chosen || child->getFlags()->getFlag(nodeFlagMasked);
            if (const shared_ptr<IDOMNode> simpler = simplify(child); simpler != child) {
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
        if (const auto path = dynamicCast<IDOMPathNode>(node); path && path->getFill() && path->getStroke())
            return path->splitFillAndStroke(m_factory);
        if (const auto run = dynamicCast<IDOMGlyphs>(node)) {
            bool changed = false;
            const shared_ptr<IDOMNode> drawn = m_type3Unpacker->transform(node, changed);
            if (drawn != node)
                return drawn ? drawn : shared_ptr<IDOMNode>(IDOMGroup::create(m_factory));
            if (const shared_ptr<IDOMPathNode> outlines = run->toPathNode())
                return outlines;
        }
        return node;
    }

    void collect(const shared_ptr<IDOMNode>& node, CPlace place) {
        place.solid = place.solid && isSolid(getOpacityMaskOf(*node));
        if (const auto path = dynamicCast<IDOMPathNode>(node)) {
            const shared_ptr<IDOMBrush> paint = path->getFill() ? path->getFill() : path->getStroke();
            if (paint && path->getGeometry()) {
                narrow(place, path->getClip(), concat(path->getRenderTransform(), place.matrix));
                add(*node, place.solid && isSolid(paint) ? path : nullptr,
                    path->getShape(place.matrix, m_resolution, m_factory), place);
            }
        } else if (const auto group = dynamicCast<IDOMGroup>(node);
                   group && node->getNodeType() != eNodeCharPathGroup) {
            place.matrix = concat(group->getRenderTransform(), place.matrix);
            narrow(place, group->getClip(), place.matrix);
            collectChildren(*group, place);
        } else if (Rect bounds = node->getBounds(true, true); bounds.width > 0 && bounds.height > 0) {
            transformRectBounds(place.matrix, bounds);
            add(*node, nullptr, toShape(bounds), place);
        }
    }

    void narrow(CPlace& place, const shared_ptr<IDOMPathGeometry>& clip, const Matrix& matrix) const {
        if (!clip)
            return;
        const Shape inside = cloneObject(*clip->getShape(m_factory, matrix, m_resolution), m_factory);
        inside->intersectWith(place.clip);
        place.clip = inside;
    }

    void add(IDOMNode& node, const shared_ptr<IDOMPathNode>& path, const Shape& shape, const CPlace& place) {
        shape->intersectWith(place.clip);
        if (!shape->isEmpty())
            m_marks.push_back({path, node.parentNode(), shape, shape->getDeviceBounds(), place.chosen});
    }

    // ----- regions

    // Every mark is compared with every region, so a crowded tile is halved first. False: too many regions.
    bool divide(const CDOMIntRect& tile, Marks marks) {
        if (const shared_ptr<IAbort>& abort = m_context.monitor->getAbort(); abort && abort->isAborted())
            throwError(errAborted);
        std::erase_if(marks, [&tile](const CMark* mark) {
            const CDOMIntRect& box = mark->bounds;
            return box.x >= tile.x + tile.width || tile.x >= box.x + box.width || box.y >= tile.y + tile.height ||
                   tile.y >= box.y + box.height;
        });
        if (std::ranges::none_of(marks, &CMark::chosen))
            return true;
        constexpr int32_t fewMarks = 32, smallTile = 256;
        if (marks.size() > fewMarks && std::max(tile.width, tile.height) > smallTile) {
            CDOMIntRect first = tile, second = tile;
            if (tile.width > tile.height) {
                second.x += first.width /= 2;
                second.width -= first.width;
            } else {
                second.y += first.height /= 2;
                second.height -= first.height;
            }
            return divide(first, marks) && divide(second, marks);
        }
        for (CRegion& region : cutTile(IDOMShape::create(m_factory, tile, m_resolution), marks)) {
            const auto [known, isNew] = m_regionOf.try_emplace(region.marks, m_regions.size());
            if (isNew)
                m_regions.push_back(std::move(region));
            else
                m_regions[known->second].shape->unionWith(region.shape);
        }
        const CRenderSettings& settings = m_context.settings;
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
        varying->intersectWith(plain);
        plain->subtract(varying);
        if (!varying->isEmpty())
            m_varying->unionWith(varying);
        if (plain->isEmpty())
            return {};

        std::vector<CRegion> regions{{plain, {}}};
        for (size_t k = 0; k < marks.size(); ++k) {
            for (size_t i = regions.size(); i-- > 0;) {
                if (!regions[i].shape->intersects(parts[k]))
                    continue;
                const Shape outside = cloneObject(*regions[i].shape, m_factory);
                outside->subtract(parts[k]);
                if (!outside->isEmpty()) {
                    regions.push_back({outside, regions[i].marks});
                    regions[i].shape->intersectWith(parts[k]);
                }
                regions[i].marks.push_back(marks[k]);
            }
        }
        return regions;
    }

    // Neighbours share the pixels along their border, and the later one gets them. So those of later marks come later:
    // else thin lines and small text would vanish at low resolutions.
    void orderRegions() {
        std::ranges::sort(m_regions, [](const CRegion& a, const CRegion& b) {
            return std::lexicographical_compare(a.marks.rbegin(), a.marks.rend(), b.marks.rbegin(), b.marks.rend());
        });
    }

    Paths renderWithin(IDOMShape& shape) const {
        if (shape.isEmpty())
            return {};
        const double scale = double(m_context.settings.resolution) / m_resolution;
        const Rect box = shape.getBounds();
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
    static constexpr size_t swatchesPerRow = 256;

    void fillRegions(Paths& paths) const {
        for (size_t first = 0; first < m_regions.size(); first += swatchesPerRow) {
            const size_t count = std::min(swatchesPerRow, m_regions.size() - first);
            const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_factory, 1, 1);
            page->setPageGroup(m_content->getPageGroup());
            for (size_t i = 0; i < count; ++i)
                addSwatch(*page, m_regions[first + i], int32_t(i));
            const shared_ptr<IImageFrame> frame =
                renderPicture(m_context, page, nullptr, {0, 1, int32_t(count) * swatchPixels, 1})
                    .image->getImageFrame(m_factory);
            std::vector<uint8_t> row(frame->getRowBytes());
            frame->readScanLine(row.data(), row.size());
            const shared_ptr<IDOMColorSpace> space = frame->getColorSpace();
            for (size_t i = 0; i < count; ++i) {
                CEDLVector<float> values(space->getNumComponents());
                for (uint32_t k = 0; k < values.size(); ++k)
                    values[k] = float(row[(i * swatchPixels + 1) * frame->getNumChannels() + k]) / 255;
                paths.push_back(IDOMPathNode::create(
                    m_factory, m_regions[first + i].shape->getPathGeometry(m_factory),
                    IDOMSolidColorBrush::create(m_factory, IDOMColor::createFromVector(m_factory, space, 1, values))));
            }
        }
    }

    // The region's marks in their groups, all of them over the middle pixel of the swatch.
    void addSwatch(IDOMFixedPage& page, const CRegion& region, int32_t index) const {
        const Rect cell =
            toPageUnits({index * swatchPixels, 0, swatchPixels, swatchPixels}, m_context.settings.resolution);
        const shared_ptr<IDOMPathGeometry> square = IDOMPathGeometry::createFromRect(m_factory, cell);
        std::map<const IDOMNode*, IDOMNode*> copies{{m_unpacked.get(), &page}};
        const std::function<IDOMNode&(IDOMNode&)> getCopyOf = [&](IDOMNode& group) -> IDOMNode& {
            IDOMNode*& copy = copies[&group];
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
            const shared_ptr<IDOMPathNode> swatch = staticCast<IDOMPathNode>(mark->path->cloneNode(m_factory));
            if (swatch->getStroke()) {
                swatch->setFill(swatch->getStroke());
                swatch->setFillOverprint(swatch->getStrokeOverprint());
                swatch->setStroke(nullptr);
            }
            swatch->setGeometry(square);
            swatch->setRenderTransform(Matrix());
            swatch->setClip(nullptr);
            getCopyOf(*mark->parent).appendChild(swatch);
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
    std::map<Marks, size_t> m_regionOf;
};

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
    if (!paths)
        return renderWorkItemAsImage(context, content, area);
    if (cacheable)
        context.caches.areas.insert(key, copyPaths(context.root.get(), *paths));
    return *paths;
}

} // namespace DrunVexa
