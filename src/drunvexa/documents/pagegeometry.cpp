// The page's size, boxes and rotation. They come from the content while there is some, and never build it.
#include "drunvexa/page.h"

#include "drunvexa/drunvexa.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/domclassid.h"
#include "dom/domproperties.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"

#include <algorithm>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A PDF page with a user unit of 1 may measure 200 inches.
constexpr double largestSide = 19200;

// An absent box has to stay absent, since the getters of the page test isAbsent() to choose their
// fallback.
Rect moved(const Rect& box, double dx, double dy) {
    return isAbsent(box) ? box : Rect{box.x + dx, box.y + dy, box.width, box.height};
}

} // namespace

// The result is 0 to 3 for a turn either way: -90 gives -1, then 3, and 450 gives 5, then 1.
// Degrees that are no multiple of 90 count as unturned.
int32_t countQuarterTurns(int32_t degrees) { return degrees % 90 ? 0 : (degrees / 90 % 4 + 4) % 4; }

// The width and height are those of the page before the turn. One quarter maps (x, y) to (height -
// y, x), so the top left corner lands at the top right and the result still starts at (0, 0). The
// argument indexes the table directly and must be 0 to 3, as countQuarterTurns() returns it.
Matrix getQuarterTurns(int32_t quarters, double width, double height) {
    const Matrix turns[] = {{}, {0, 1, -1, 0, height, 0}, {-1, 0, 0, -1, width, height}, {0, -1, 1, 0, 0, width}};
    return turns[quarters];
}

double CPage::getWidth() {
    CEDLLock lock(m_lock);
    // The record keeps the media box in points, while content has its size in page units already.
    return m_content ? m_content->getWidth() : getPageBoxes().mediaBox.width * pointsToPageUnits;
}

double CPage::getHeight() {
    CEDLLock lock(m_lock);
    return m_content ? m_content->getHeight() : getPageBoxes().mediaBox.height * pointsToPageUnits;
}

// The two member pointers name the same box in the content and in the record. The caller holds
// m_lock.
Rect CPage::boxLocked(Rect (IDOMFixedPage::*ofContent)() const, Rect CPageBoxes::*ofRecord) {
    return m_content ? (m_content.get()->*ofContent)() : getPageBoxes().*ofRecord;
}

Rect CPage::getCropBox() {
    CEDLLock lock(m_lock);
    const Rect box = boxLocked(&IDOMFixedPage::getCropBox, &CPageBoxes::cropBox);
    // Without a crop box the whole page counts, measured from its top left corner. getWidth() and
    // getHeight() take m_lock again while it is held here.
    return isAbsent(box) ? Rect{0, 0, getWidth(), getHeight()} : box;
}

Rect CPage::getBleedBox() {
    CEDLLock lock(m_lock);
    const Rect box = boxLocked(&IDOMFixedPage::getBleedBox, &CPageBoxes::bleedBox);
    // The fallback is in two steps: an absent bleed box gives the crop box, and that gives the
    // whole page if it is absent too. The trim and content boxes do the same.
    return isAbsent(box) ? getCropBox() : box;
}

Rect CPage::getTrimBox() {
    CEDLLock lock(m_lock);
    const Rect box = boxLocked(&IDOMFixedPage::getTrimBox, &CPageBoxes::trimBox);
    return isAbsent(box) ? getCropBox() : box;
}

Rect CPage::getContentBox() {
    CEDLLock lock(m_lock);
    const Rect box = boxLocked(&IDOMFixedPage::getContentBox, &CPageBoxes::artBox);
    return isAbsent(box) ? getCropBox() : box;
}

int32_t CPage::getRotate() {
    CEDLLock lock(m_lock);
    if (!m_content)
        return getPageBoxes().rotate;
    PValue value;
    // Content without the property, or with one that is not an integer, counts as unturned.
    return m_content->getProperty(nodekey::rotate, value) && value.kind() == PValue::integer ? value.getInt() : 0;
}

void CPage::setRotate(int32_t degrees) {
    // This check must come first, because countQuarterTurns() would turn 45 into 0 without
    // complaint.
    if (degrees % 90)
        throwError(errBadArguments);
    const int32_t rotate = countQuarterTurns(degrees) * 90;
    CEDLLock lock(m_lock);
    // The angle goes into the record and the content alike, so getRotate() answers the same from
    // either. It is stored as 0 to 270, so -90 becomes 270.
    getEditablePageLevelMetadata()->boxes.rotate = rotate;
    if (m_content)
        m_content->setProperty(nodekey::rotate, PValue(rotate));
}

// The media box is in points and measured up from the bottom left, unlike the other boxes. An
// absent one is returned with no extent.
PDFBox CPage::getMediaBox() {
    CEDLLock lock(m_lock);
    const Rect box = getPageLevelMetadata()->boxes.mediaBox;
    if (isAbsent(box))
        return {box.x, box.y, box.y, box.x};
    return {box.x, box.y, box.y + box.height, box.x + box.width};
}

// The corners may come in any order. The size test is written so that NaN fails it too, and it
// runs before anything is changed.
void CPage::setMediaBox(const PDFBox& box) {
    const Rect media{std::min(box.left, box.right), std::min(box.bottom, box.top), std::abs(box.right - box.left),
                     std::abs(box.top - box.bottom)};
    if (!(media.width > 0 && media.height > 0))
        throwError(errBadArguments, "Empty media box passed to IPage::setMediaBox()");
    CEDLLock lock(m_lock);
    if (m_content)
        getPageLevelMetadata(); // Edited content may have changed its size since the record was last asked for.
    const shared_ptr<CPageLevelMetadata> metadata = getEditablePageLevelMetadata();
    const Rect old = std::exchange(metadata->boxes.mediaBox, media);
    // All else is measured from the top left corner.
    const double dx = (old.x - media.x) * pointsToPageUnits;
    // The top edges are compared, not the bottom ones. If a box from 0 to 792 grows to 800 at the
    // top, dy is 8 points and all content moves down by that much to stay in place.
    const double dy = (media.y + media.height - (old.y + old.height)) * pointsToPageUnits;
    // This also adds the move to the record's shift, which getObjectSpace() depends on.
    moveAnnotations(dx, dy);
    CPageBoxes& boxes = metadata->boxes;
    for (Rect* other : {&boxes.cropBox, &boxes.bleedBox, &boxes.trimBox, &boxes.artBox})
        *other = moved(*other, dx, dy);
    if (m_content)
        applyMediaBoxChangeLocked(dx, dy, media.width * pointsToPageUnits, media.height * pointsToPageUnits);
}

void CPage::moveAnnotations(double dx, double dy) {
    CEDLLock lock(m_lock);
    const shared_ptr<CPageLevelMetadata> metadata = getEditablePageLevelMetadata();
    for (const shared_ptr<IAnnotation>& annotation : metadata->annotations)
        annotation->setRect(moved(annotation->getRect(), dx, dy));
    // The shift adds up over successive changes, in page units.
    metadata->shift = {metadata->shift.x + dx, metadata->shift.y + dy};
}

CPDFPageSpace CPage::getObjectSpace() {
    CEDLLock lock(m_lock);
    const shared_ptr<CPageLevelMetadata> metadata = getPageLevelMetadata();
    CPageBoxes boxes = metadata->boxes;
    // With a source, the space starts from the media box in the source document, and the shift
    // carries it to where the page lies now. If the left edge went from 0 to -10, shift.x stands
    // for 10 points and x becomes -10. The height stays that of the source, so adding shift.y to y
    // brings the top edge to its new place.
    if (m_source) {
        boxes = m_source->getPageBoxes(m_documentIndex, m_pageIndex);
        boxes.mediaBox.x -= metadata->shift.x / pointsToPageUnits;
        boxes.mediaBox.y += metadata->shift.y / pointsToPageUnits;
    }
    return CPDFPageSpace::ofBoxInPoints(boxes.mediaBox, double(boxes.userUnit));
}

// The caller holds m_lock and has made sure that there is content. All arguments are in page
// units.
void CPage::applyMediaBoxChangeLocked(double dx, double dy, double width, double height) {
    if (!(width > 0 && height > 0))
        throwError(errBadArguments);
    IDOMFixedPage& content = *m_content;
    content.setWidth(width);
    content.setHeight(height);
    // The top left corner has not moved, so everything measured from it is still right.
    if (dx == 0 && dy == 0)
        return;
    content.setBleedBox(moved(content.getBleedBox(), dx, dy));
    content.setContentBox(moved(content.getContentBox(), dx, dy));
    content.setCropBox(moved(content.getCropBox(), dx, dy));
    content.setTrimBox(moved(content.getTrimBox(), dx, dy));

    const Matrix shift(1, 0, 0, 1, dx, dy);
    const shared_ptr<IDOMNode> first = content.getFirstChild();
    // A sole group takes the shift into its own transform, so that repeated changes do not nest
    // one group in another.
    if (first && !first->nextSibling() && first->getNodeType() == eNodeGroup) {
        IDOMGroup& group = static_cast<IDOMGroup&>(*first);
        group.setRenderTransform(concat(group.getRenderTransform(), shift));
        return;
    }
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(m_root.get(), shift);
    // Every child moves into the new group before the group is inserted, which leaves it as the
    // only child. The next change then finds it and takes the branch above.
    while (content.hasChildren())
        group->appendChild(content.extractChild(nullptr));
    content.insertChild(nullptr, group, false);
}

void CPage::makeBlank() {
    CEDLLock lock(m_lock);
    const shared_ptr<CPageLevelMetadata> metadata = getPageLevelMetadata();
    // The size is read before setContent() below, as it comes from the present content if there is
    // some.
    const double width = getWidth(), height = getHeight();
    const auto content = createInstance<IDOMFixedPage>(m_root.get(), classid::CDOMFixedPage);
    if (width <= largestSide && height <= largestSide) { // Another size may be what is wrong with the page.
        content->setWidth(width);
        content->setHeight(height);
        // The boxes are taken straight from the record, not through getCropBox() and its like, so
        // absent ones are handed on as absent.
        content->setCropBox(metadata->boxes.cropBox);
        content->setBleedBox(metadata->boxes.bleedBox);
        content->setTrimBox(metadata->boxes.trimBox);
        content->setContentBox(metadata->boxes.artBox);
    }
    content->setJobTicket(metadata->jobTicket);
    setContent(content);
}

// Returns the unit with which the page keeps within largestSide, or throws if it needs one and
// none may be used.
float CPage::getUserUnit(bool userUnitUnavailable) {
    CEDLLock lock(m_lock);
    const float unit = userUnitUnavailable ? 1.0f : getPageBoxes().userUnit;
    const double width = getWidth(), height = getHeight();
    if (width <= largestSide && height <= largestSide) {
        if (unit < 1)
            throwError(errGeneral, "PDF user unit of less than 1.0 found");
        return unit;
    }
    if (userUnitUnavailable)
        throwError(errPageTooLarge);
    // The page's own unit is kept if it is enough. A width of 30000 with a unit of 2 gives 15000,
    // which fits. With a unit of 1 it does not, and 30000 / 19200 = 1.56 is rounded up to 2.
    if (width / unit <= largestSide && height / unit <= largestSide)
        return unit;
    return float(std::ceil(std::max(width, height) / largestSide));
}

} // namespace DrunVexa
