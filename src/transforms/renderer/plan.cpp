#include "transforms/renderer/plan.h"

#include "transforms/formunpacker.h"

#include "common/libstroker/stroker.h"
#include "controller/messages/workscope.h"
#include "controller/values/pvalue.h"
#include "dom/domclone.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "drun/domadapter/transparencycheck.h"

#include <bitset>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CDOMIntRect noPixels{0, 0, -1, -1};

int32_t getRight(const CDOMIntRect& rect) { return rect.x + rect.width; }
int32_t getBottom(const CDOMIntRect& rect) { return rect.y + rect.height; }
double countPixels(const CDOMIntRect& rect) { return double(rect.width) * rect.height; }

bool overlap(const CDOMIntRect& a, const CDOMIntRect& b) {
    return a.x < getRight(b) && b.x < getRight(a) && a.y < getBottom(b) && b.y < getBottom(a);
}

CDOMIntRect unite(const CDOMIntRect& a, const CDOMIntRect& b) {
    const int32_t x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(getRight(a), getRight(b)) - x, std::max(getBottom(a), getBottom(b)) - y};
}

// Rectangles that don't overlap, found through a grid over the page so that thousands of them don't meet pair by pair.
class CAreaGrid {
public:
    explicit CAreaGrid(const CDOMIntRect& page)
        : m_page(page), m_cellWidth(page.width / cellsAcross + 1), m_cellHeight(page.height / cellsAcross + 1),
          m_cells(cellsAcross * cellsAcross) {}

    // Joins it with all that it overlaps, and with what the result overlaps.
    void add(CDOMIntRect area) {
        for (std::vector<uint32_t> met; !(met = findOverlapping(area)).empty();) {
            if (met.size() == 1 && unite(area, m_areas[met[0]]) == m_areas[met[0]])
                return;
            for (const uint32_t index : met)
                area = unite(area, std::exchange(m_areas[index], noPixels));
        }
        forEachCell(area, [this](std::vector<uint32_t>& cell) { cell.push_back(uint32_t(m_areas.size())); });
        m_areas.push_back(area);
    }

    // Those that were joined into others are empty.
    const std::vector<CDOMIntRect>& getAreas() const { return m_areas; }

    std::vector<uint32_t> findOverlapping(const CDOMIntRect& area) {
        std::vector<uint32_t> found;
        forEachCell(area, [&](std::vector<uint32_t>& cell) {
            std::erase_if(cell, [this](uint32_t index) { return m_areas[index].isEmpty(); });
            for (const uint32_t index : cell)
                if (overlap(m_areas[index], area) && (found.empty() || found.back() != index))
                    found.push_back(index);
        });
        std::ranges::sort(found);
        found.erase(std::unique(found.begin(), found.end()), found.end());
        return found;
    }

private:
    static constexpr int32_t cellsAcross = 64;

    template<class F> void forEachCell(const CDOMIntRect& area, F&& visit) {
        for (int32_t row = (area.y - m_page.y) / m_cellHeight; row * m_cellHeight < getBottom(area) - m_page.y; ++row)
            for (int32_t column = (area.x - m_page.x) / m_cellWidth; column * m_cellWidth < getRight(area) - m_page.x;
                 ++column)
                visit(m_cells[size_t(row * cellsAcross + column)]);
    }

    const CDOMIntRect m_page;
    const int32_t m_cellWidth, m_cellHeight;
    std::vector<std::vector<uint32_t>> m_cells;
    std::vector<CDOMIntRect> m_areas;
};

// Tells roughly which parts of a page some areas touch.
class CTouchedCells {
public:
    explicit CTouchedCells(const CDOMIntRect& page)
        : m_page(page), m_cellWidth(page.width / cellsAcross + 1), m_cellHeight(page.height / cellsAcross + 1) {}

    void add(const CDOMIntRect& area) {
        const CRow columns = getColumns(area);
        for (int32_t row = getFirstRow(area); row <= getLastRow(area); ++row)
            m_rows[size_t(row)] |= columns;
    }

    bool overlaps(const CDOMIntRect& area) const {
        const CRow columns = getColumns(area);
        for (int32_t row = getFirstRow(area); row <= getLastRow(area); ++row)
            if ((m_rows[size_t(row)] & columns).any())
                return true;
        return false;
    }

private:
    static constexpr int32_t cellsAcross = 512; // On a sheet of A4 they are finer than the space between two lines.
    using CRow = std::bitset<cellsAcross>;

    int32_t getFirstRow(const CDOMIntRect& area) const { return (area.y - m_page.y) / m_cellHeight; }
    int32_t getLastRow(const CDOMIntRect& area) const { return (getBottom(area) - 1 - m_page.y) / m_cellHeight; }
    CRow getColumns(const CDOMIntRect& area) const {
        const auto first = size_t((area.x - m_page.x) / m_cellWidth);
        const auto last = size_t((getRight(area) - 1 - m_page.x) / m_cellWidth);
        return CRow().set() >> (cellsAcross - 1 - last + first) << first;
    }

    const CDOMIntRect m_page;
    const int32_t m_cellWidth, m_cellHeight;
    std::vector<CRow> m_rows = std::vector<CRow>(cellsAcross);
};

// The bounds of a path leave room for the longest miter that its stroke allows. A picture of that size would take in
// text far beside a line that has no sharp corner.
Rect getBoundsOfInk(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& node) {
    constexpr double bluntMiters = 2; // These reach no farther than the bounds do for any other join.
    const auto path = dynamicCast<IDOMPathNode>(node);
    if (path && path->getStroke() && path->getStrokeLineJoin() == eJoinMiter &&
        path->getStrokeMiterLimit() > bluntMiters) {
        const shared_ptr<IDOMPathNode> blunt = cloneObject(*path, factory);
        blunt->setStrokeMiterLimit(bluntMiters);
        if (!strokeAffectedByMiterLimit(*blunt, 0, true))
            return blunt->getBounds(true, true);
    }
    return node->getBounds(true, true);
}

// The colours of a picture that a mark overprints show only where the output has the same inks.
bool canBeRaised(IDOMNode& node) {
    const eDOMNodeType type = node.getNodeType();
    return (type == eNodePath || type == eNodeGlyphs) && !overprints(node);
}

class CPlanner {
public:
    CPlanner(IEDLClassFactory* factory, const CRenderSettings& settings, CRenderDecisions& decisions, CRenderPlan& plan,
             const CTransformState& state)
        : m_factory(factory), m_settings(settings), m_decisions(decisions), m_plan(plan),
          m_scale(settings.resolution / 96.0),
          m_margin(settings.solidHairlines ? 1 + int32_t(std::ceil(m_scale / 2)) : 1),
          m_page(getPixels(state.bounds, 0)) {}

    // Makes units of the parent's children. With wholly, every one on the stage is chosen.
    void analyseChildren(IDOMNode& parent, const CTransformState& state, bool knockout, bool onStage, bool wholly) {
        if (&parent == m_plan.stage.get()) {
            m_plan.stageMatrix = state.matrix;
            onStage = true;
        }
        for (shared_ptr<IDOMNode> child = parent.getFirstChild(); child; child = child->getNextSibling()) {
            throwIfWorkIsSpent(); // The bounds of each may take long to find.
            const bool chosen = onStage && (wholly || m_decisions.shouldRenderNode(*child, knockout));
            if (chosen || !isPlainContainer(*child)) {
                addUnit(child, state, chosen || (onStage && m_decisions.shouldRenderContentOf(*child, knockout)));
                continue;
            }
            bool isRepeated = false;
            if (child->getNodeType() == eNodeFormInstance) {
                // Forms within forms can repeat millions of marks. Once there are too many, whole forms go into a
                // picture.
                constexpr size_t mostRepeatedUnits = 100'000;
                const auto& instance = static_cast<IDOMFormInstance&>(*child);
                const bool isRendered = onStage && m_decisions.shouldRenderContentOf(*child, knockout);
                isRepeated = isRendered && !m_unpackedForms.insert(instance.getForm()).second;
                if (!isRendered || (isRepeated && m_repeatedUnits >= mostRepeatedUnits)) {
                    addUnit(child, state, isRendered);
                    continue;
                }
                const shared_ptr<IDOMNode> unpacked = unpackFormInstance(m_factory, instance);
                parent.replaceChild(child, unpacked);
                child = unpacked;
            }
            m_repeatDepth += isRepeated;
            analyseChildren(*child, state.forNode(*child, {.clipBounds = true}), isKnockoutWithin(*child, knockout),
                            onStage, wholly);
            m_repeatDepth -= isRepeated;
        }
    }

    // The last pixels of a page can reach beyond its edge. An image that ends there leaves them out if their centres
    // lie beyond it, and smoothing mixes all of them with paper. Anything else than a page ends with its marks.
    CDOMIntRect findFullPixels(const IDOMNode& root, const Rect& page) const {
        CDOMIntRect full = m_page;
        if (root.getNodeType() != eNodeFixedPage)
            return full;
        const double most = m_settings.smoothEdges ? 0.01 : 0.5; // This much of a full pixel may lie beyond the edge.
        full.width -= getRight(m_page) - (page.x + page.width) * m_scale > most;
        full.height -= getBottom(m_page) - (page.y + page.height) * m_scale > most;
        return full;
    }

    void makeItems() {
        if (m_page.isEmpty())
            return;
        if (m_settings.restrictToAffectedAreas && m_plan.stage == m_plan.root)
            raiseOpaqueMarks();
        CAreaGrid grid(m_page);
        for (const CRenderUnit& unit : m_plan.units)
            if (unit.chosen && !unit.area.isEmpty())
                grid.add(unit.area);
        joinAllIfMany(grid);

        // From the last unit backwards, so that an item begins with its last chosen one.
        std::vector<CRenderWorkItem> items(grid.getAreas().size());
        for (auto index = uint32_t(m_plan.units.size()); index-- > 0;) {
            const CRenderUnit& unit = m_plan.units[index];
            if (unit.area.isEmpty() || unit.raised || items.empty())
                continue;
            for (const uint32_t met : grid.findOverlapping(unit.area))
                if (unit.chosen || !items[met].units.empty())
                    items[met].units.push_back(index);
        }
        for (size_t i = 0; i < items.size(); ++i) {
            if (items[i].units.empty())
                continue;
            items[i].area = grid.getAreas()[i];
            std::ranges::reverse(items[i].units);
            m_plan.items.push_back(std::move(items[i]));
        }
        std::ranges::sort(m_plan.items, {}, [](const CRenderWorkItem& item) { return item.units.back(); });
    }

private:
    // The whole pixels that a rectangle of the page touches, and a margin.
    CDOMIntRect getPixels(const Rect& rect, int32_t margin) const {
        if (rect.isEmpty() || std::isnan(rect.x + rect.y + rect.width + rect.height))
            return noPixels;
        static constexpr double farthest = 1 << 24, nearly = 1e-6;
        const auto whole = [](double value) { return int32_t(std::clamp(value, -farthest, farthest)); };
        const int32_t x = whole(std::floor(rect.x * m_scale + nearly)) - margin;
        const int32_t y = whole(std::floor(rect.y * m_scale + nearly)) - margin;
        return {x, y, whole(std::ceil((rect.x + rect.width) * m_scale - nearly)) + margin - x,
                whole(std::ceil((rect.y + rect.height) * m_scale - nearly)) + margin - y};
    }

    void addUnit(const shared_ptr<IDOMNode>& node, const CTransformState& state, bool chosen) {
        m_repeatedUnits += m_repeatDepth > 0;
        CTransformState within = state;
        within.limitBounds(chosen ? getBoundsOfInk(m_factory, node) : node->getBounds(true, true));
        const CDOMIntRect area = getPixels(within.bounds, m_margin);
        const int32_t x = std::max(area.x, m_page.x), y = std::max(area.y, m_page.y);
        const CDOMIntRect seen{x, y, std::min(getRight(area), getRight(m_page)) - x,
                               std::min(getBottom(area), getBottom(m_page)) - y};
        m_plan.units.push_back({node, !area.isEmpty() && seen.width > 0 && seen.height > 0 ? seen : noPixels, chosen});
    }

    // Text and lines that lie on translucent marks, and beneath none, stay sharp above the pictures.
    void raiseOpaqueMarks() {
        std::vector<CRenderUnit>& units = m_plan.units;
        std::vector<bool> liesOnChosen(units.size());
        size_t end = 0; // This is behind the last chosen unit.
        CTouchedCells chosen(m_page), above(m_page);
        for (size_t i = 0; i < units.size(); ++i) {
            if (units[i].area.isEmpty())
                continue;
            if (units[i].chosen) {
                chosen.add(units[i].area);
                end = i + 1;
            } else {
                liesOnChosen[i] = chosen.overlaps(units[i].area);
            }
        }
        for (size_t i = end; i-- > 0;) {
            CRenderUnit& unit = units[i];
            if (unit.area.isEmpty())
                continue;
            unit.raised = liesOnChosen[i] && canBeRaised(*unit.node) && !above.overlaps(unit.area);
            if (!unit.raised)
                above.add(unit.area);
        }
    }

    void joinAllIfMany(CAreaGrid& grid) const {
        CDOMIntRect all = noPixels;
        double pixels = 0, count = 0;
        for (const CDOMIntRect& area : grid.getAreas()) {
            if (area.isEmpty())
                continue;
            all = all.isEmpty() ? area : unite(all, area);
            pixels += countPixels(area);
            ++count;
        }
        // Starting a picture takes as long as drawing this many pixels. A few pictures are worth that.
        constexpr double pixelsPerStart = 10'000, fewPictures = 500;
        if ((m_settings.workAreaRatio > 0 && pixels > m_settings.workAreaRatio * countPixels(m_page)) ||
            (count > fewPictures && pixels + count * pixelsPerStart > countPixels(all)))
            grid.add(all);
    }

    IEDLClassFactory* const m_factory;
    const CRenderSettings& m_settings;
    CRenderDecisions& m_decisions;
    CRenderPlan& m_plan;
    const double m_scale;   // pixels for each unit
    const int32_t m_margin; // The bounds of a hairline don't tell that it can be drawn a unit wide.
    const CDOMIntRect m_page;
    std::set<shared_ptr<IDOMForm>> m_unpackedForms;
    uint32_t m_repeatDepth = 0; // The planner is within this many forms that had been unpacked before.
    size_t m_repeatedUnits = 0; // These were made there.
};

shared_ptr<IDOMNode> findStage(const shared_ptr<IDOMNode>& root) {
    shared_ptr<IDOMNode> stage;
    const auto look = [&stage](const shared_ptr<IDOMNode>& node) {
        if (PValue value;
            node->getNodeType() == eNodeGroup && node->hasProperties() && node->getProperty("AnnotationState", value))
            stage = node;
        return !stage;
    };
    root->walkTree(look, false, false);
    return stage ? stage : root;
}

} // namespace

CRenderPlan planRenderWork(IEDLClassFactory* factory, const CRenderSettings& settings, CRenderDecisions& decisions,
                           const shared_ptr<IDOMNode>& root, const CTransformState& state) {
    CRenderPlan plan{root, state.matrix, findStage(root), state.matrix, {}, {}, {}};
    CPlanner planner(factory, settings, decisions, plan, state);
    planner.analyseChildren(*root, state, isKnockoutWithin(*root, false), false,
                            decisions.shouldRenderNode(*root, false));
    planner.makeItems();
    plan.fullPixels = planner.findFullPixels(*root, state.bounds);
    return plan;
}

} // namespace DrunVexa
