#include "drunvexa/ppmlin/ppmlpages.h"

#include "drunvexa/page.h"
#include "drunvexa/pagelevelmetadata.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "platform/workbudget.h"

#include <cmath>
#include <optional>
#include <unordered_set>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

constexpr CLossKind lossUnknownOccurrence{"reusable object is not defined and was left out",
                                          "reusable objects are not defined and were left out"};
constexpr CLossKind lossSizelessImage{"image has no dimensions and was left out",
                                      "images have no dimensions and were left out"};

constexpr CLossKind lossPageInPart{"page is damaged and was drawn in part", "pages are damaged and were drawn in part"};

// Below a mark's outermost group the origin is the mark's position, and y is negated.
Rect pageRectToDom(const Box& box) {
    return {std::min(box.x1, box.x2) * pointsToPageUnits, -std::max(box.y1, box.y2) * pointsToPageUnits,
            std::abs(box.x2 - box.x1) * pointsToPageUnits, std::abs(box.y2 - box.y1) * pointsToPageUnits};
}

Matrix pageMatrixToDom(const Matrix& m) {
    return Matrix(m.a, -m.b, -m.c, m.d, m.e * pointsToPageUnits, -m.f * pointsToPageUnits);
}

Matrix translation(double x, double y) { return pageMatrixToDom(Matrix(1, 0, 0, 1, x, y)); }

Rect dimensionsRect(const SourceRecord& source) {
    return pageRectToDom({0, 0, source.dimensions.width, source.dimensions.height});
}

// Returns no clip when the source isn't clipped, and an empty one when nothing of it shows.
std::optional<Rect> findSourceClip(const SourceRecord& source) {
    if (!source.clippingBox.isSet() || !source.dimensions.isSet())
        return std::nullopt;
    Rect clip = pageRectToDom(source.clippingBox);
    intersectRect(clip, dimensionsRect(source));
    return clip;
}

// Returns how often the page is turned before it is placed: as viewers turn it, unless the dimensions of its place are
// those of the page as it lies. Whoever wrote them then knew nothing of the turn, and has left no room for it.
int32_t findQuarterTurns(const EmbeddedPage& page, const Size& dimensions) {
    const auto fits = [&](double width, double height) {
        constexpr double tolerance = 1; // Dimensions may be rounded to whole points.
        return std::abs(width / pointsToPageUnits - dimensions.width) < tolerance &&
               std::abs(height / pointsToPageUnits - dimensions.height) < tolerance;
    };
    const auto& [width, height] = page.size;
    const bool onlyFitsUnturned = page.quarterTurns % 2 && fits(width, height) && !fits(height, width);
    return onlyFitsUnturned ? 0 : page.quarterTurns;
}

class CPageBuilder {
public:
    CPageBuilder(IEDLClassFactory* factory, const Size& size)
        : m_factory(factory), m_height(size.height),
          m_page(IDOMFixedPage::create(factory, size.width * pointsToPageUnits, size.height * pointsToPageUnits)) {}

    void placeMark(const MarkPlacement& placement, const Content& content) {
        const ObjectRecord& object = *placement.object;
        const std::optional<Rect> clip = findSourceClip(object.source);
        if (clip && clip->isEmpty())
            return;
        const shared_ptr<IDOMPathGeometry> sourceClip =
            clip ? IDOMPathGeometry::createFromRect(m_factory, *clip) : nullptr;

        const Point& position = placement.markPosition;
        shared_ptr<IDOMNode> parent =
            appendView(*m_page, translation(position.x, position.y - m_height), *placement.markView);
        parent = appendView(*parent, Matrix(), placement.occurrenceView ? *placement.occurrenceView : ViewRecord());
        parent = appendView(*parent, translation(object.position.x, object.position.y), object.view);
        for (const EmbeddedPage& page : content.pages)
            placeContentPage(*appendGroup(*parent, Matrix(), sourceClip), page,
                             findQuarterTurns(page, object.source.dimensions));
        if (content.image) {
            if (object.source.dimensions.width == 0 || object.source.dimensions.height == 0)
                return reportLoss(lossSizelessImage);
            const shared_ptr<IDOMPathNode> path = attempt([&] {
                return IDOMPathNode::createImageRectangle(m_factory, content.image, dimensionsRect(object.source));
            });
            if (!path)
                return reportLoss(lossImageLeftOut);
            path->setClip(sourceClip);
            parent->appendChild(path);
        }
    }

    const shared_ptr<IDOMFixedPage>& getPage() const { return m_page; }

private:
    shared_ptr<IDOMNode> appendGroup(IDOMNode& parent, const Matrix& matrix, const shared_ptr<IDOMPathGeometry>& clip) {
        const shared_ptr<IDOMGroup> group = IDOMGroup::create(m_factory, matrix, clip);
        parent.appendChild(group);
        return group;
    }

    // A view's clip applies after its matrix, so it stands on a group further out.
    shared_ptr<IDOMNode> appendView(IDOMNode& parent, const Matrix& position, const ViewRecord& view) {
        const shared_ptr<IDOMPathGeometry> clip =
            view.clip.isSet() ? IDOMPathGeometry::createFromRect(m_factory, pageRectToDom(view.clip)) : nullptr;
        return appendGroup(*appendGroup(parent, position, clip), pageMatrixToDom(view.matrix), nullptr);
    }

    // The page keeps its size, and its bottom left corner lands on the origin.
    void placeContentPage(IDOMNode& parent, const EmbeddedPage& page, int32_t quarterTurns) {
        const shared_ptr<IDOMGroup> group = page.pageGroup
                                                ? dynamicCast<IDOMGroup>(page.pageGroup->cloneNode(m_factory))
                                                : IDOMGroup::create(m_factory);
        const auto& [width, height] = page.size;
        const double shownHeight = quarterTurns % 2 ? width : height;
        group->setRenderTransform(
            concat(getQuarterTurns(quarterTurns, width, height), Matrix(1, 0, 0, 1, 0, -shownHeight)));
        group->appendChild(IDOMFormInstance::create(m_factory, page.form));
        parent.appendChild(group);
    }

    IEDLClassFactory* const m_factory;
    const double m_height; // in points
    const shared_ptr<IDOMFixedPage> m_page;
};

} // namespace

shared_ptr<IDOMFixedPage> buildPage(IEDLClassFactory* factory, const PagePlan& plan, CContentStore& store) {
    CPageBuilder builder(factory, plan.size);
    if (plan.failure)
        throwError(errGeneral, plan.failure);
    if (plan.page->isDamaged)
        reportLoss(lossPageInPart);
    for (const std::string_view name : plan.unknownOccurrences)
        reportLoss(lossUnknownOccurrence, name);
    // Each piece of content was within its own budget, but a page may have thousands. What several marks show is kept
    // once.
    platform::work_budget budget(store.getPackageSize());
    std::unordered_set<std::shared_ptr<const Content>> kept;
    for (const MarkPlacement& placement : plan.placements) {
        const std::shared_ptr<const Content> content = store.get(placement.content);
        if (kept.insert(content).second &&
            !budget.spend_on_kept(content->nodes * platform::work_budget::per_kept_mark)) {
            store.dropPrepared();
            throwError(errTooMuchWork, "the content of a page would fill the memory");
        }
        builder.placeMark(placement, *content);
    }
    builder.getPage()->markTreeComplete();
    return builder.getPage();
}

} // namespace DrunVexa::ppml
