/*
 * Builds annotations, a page list and appearances through the factory and reads back what the
 * objects kept, refused or linked. Copying and bad records come first, then the page's list, the
 * appearance lists and a path figure made from points. A refusal shows up either as a false result
 * or as a thrown error code caught by errorOf, and the tests tell the two apart. No object store
 * is set here, so the lists work purely in memory.
 */
#include "dom/annotations/domannotation.h"

#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/annotations/domappearances.h"
#include "dom/domtest.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domroots.h"
#include "dom/nodes/domform.h"
#include "common/pdfobjects/pdfobject.h"

namespace DIZ {
namespace {

class AnnotationTest : public DOMTest {
protected:
    template<class T> shared_ptr<T> make(const CClassID& id, typename T::Data& data) {
        return createFromRecord<T>(factory, id, data);
    }
};

TEST_F(AnnotationTest, aCopyHasItsOwnBorderAndNoLinks) {
    IDOMAnnotationBorder::Data border;
    border.dashes = {3, 1};
    IDOMAnnotationText::Data data;
    data.contents = u"remark";
    data.border = make<IDOMAnnotationBorder>(classid::CDOMAnnotationBorder, border);
    data.color = createDeviceGrayColor(factory, 0.5f);
    data.stateModel = "Review";
    auto note = make<IDOMAnnotationText>(classid::CDOMAnnotationText, data);
    EXPECT_EQ(note->getType(), eAnnotationText);
    EXPECT_TRUE(note->isMarkup());
    auto* links = dynamic_cast<CDOMAnnotationVault*>(note.get());
    ASSERT_TRUE(links);
    // Must differ from eReply: the last check shows that a clone falls back to eReply, and a
    // plainly copied value would otherwise pass as well.
    links->replyType = CDOMAnnotationVault::eGroup;

    shared_ptr<IEDLObject> object;
    ASSERT_TRUE(note->clone(object, factory));
    auto copy = dynamicCast<IDOMAnnotationText>(object);
    EXPECT_EQ(copy->getData().contents, u"remark");
    EXPECT_EQ(copy->getData().stateModel, "Review");
    // The color object is shared by original and copy, while the border becomes a second object
    // with equal dashes.
    EXPECT_EQ(copy->getData().color, data.color);
    EXPECT_NE(copy->getData().border, data.border);
    EXPECT_EQ(copy->getData().border->getData().dashes, border.dashes);
    EXPECT_EQ(dynamic_cast<CDOMAnnotationVault&>(*copy).replyType, CDOMAnnotationVault::eReply);
}

TEST_F(AnnotationTest, badRecordsChangeNothing) {
    IDOMAnnotationLine::Data line;
    line.leaderLineOffset = 2;
    auto annotation = make<IDOMAnnotationLine>(classid::CDOMAnnotationLine, line);
    line.leaderLineExtension = -1;
    EXPECT_FALSE(annotation->init(&line));
    IDOMAnnotationMarkup::Data lesser;
    EXPECT_FALSE(annotation->init(&lesser));
    EXPECT_FALSE(annotation->init(nullptr));
    // The offset of 2 and the extension of 0 from the first record survive, so a refused init
    // leaves the stored data whole.
    EXPECT_EQ(annotation->getData().leaderLineOffset, 2);
    EXPECT_EQ(annotation->getData().leaderLineExtension, 0);

    IDOMAnnotationShape::Data shape;
    shape.rect = {0, 0, 100, 50};
    // The differences may use up the whole rectangle: 40 + 60 equals the width of 100, and 0 + 50
    // the height of 50. Raising right to 61 gives 101, and init then throws instead of returning
    // false.
    shape.rectDifferences = {40, 0, 60, 50};
    auto circle = make<IDOMAnnotationCircle>(classid::CDOMAnnotationCircle, shape);
    EXPECT_TRUE(make<IDOMAnnotationSquare>(classid::CDOMAnnotationSquare, shape));
    shape.rectDifferences.right = 61;
    EXPECT_EQ(errorOf([&] { circle->init(&shape); }), errBadArguments);
    EXPECT_EQ(circle->getData().rectDifferences.right, 60);

    IDOMAnnotationRedaction::Data redaction;
    redaction.interiorColor = createDeviceGrayColor(factory, 0);
    // A gray interior color already fails while the object is being made, hence errCreateDOMObject
    // and not the errBadArguments that init threw above.
    EXPECT_EQ(errorOf([&] { make<IDOMAnnotationRedaction>(classid::CDOMAnnotationRedaction, redaction); }),
              errCreateDOMObject);
    redaction.interiorColor =
        IDOMColor::createThreeComponent(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, 0, 0, 0);
    EXPECT_TRUE(make<IDOMAnnotationRedaction>(classid::CDOMAnnotationRedaction, redaction));
}

TEST_F(AnnotationTest, aPageTakesOverAnotherList) {
    const auto page = createInstance<IDOMPageAnnotationManager>(factory, classid::CDOMPageAnnotationManager);
    IDOMAnnotationText::Data data;
    const shared_ptr<IDOMAnnotation> old = make<IDOMAnnotationText>(classid::CDOMAnnotationText, data);
    const shared_ptr<IDOMAnnotation> note = make<IDOMAnnotationText>(classid::CDOMAnnotationText, data);
    ASSERT_TRUE(page->appendAnnotation(old));
    // Appending to the bare collection links the note to no page; setAnnotationList has to do that
    // and also cut the link of the old annotation.
    const auto list = CEDLCollectionSinge<shared_ptr<IDOMAnnotation>>::create();
    list->append(note);
    page->setAnnotationList(list);
    EXPECT_EQ(page->getAnnotationCount(), 1u);
    EXPECT_EQ(note->getPageAnnotationManager(), page);
    EXPECT_FALSE(old->getPageAnnotationManager());
    EXPECT_TRUE(page->removeAnnotation(note));
    EXPECT_EQ(errorOf([&] { page->setAnnotationList(nullptr); }), errBadArguments);
    const auto incomplete = CEDLCollectionSinge<shared_ptr<IDOMAnnotation>>::create();
    incomplete->append(nullptr);
    EXPECT_EQ(errorOf([&] { page->setAnnotationList(incomplete); }), errBadArguments);
}

TEST_F(AnnotationTest, appearancesAreRemovedByObjectAndState) {
    IDOMAnnotationStamp::Data data;
    const auto stamp = make<IDOMAnnotationStamp>(classid::CDOMAnnotationStamp, data);
    const shared_ptr<IDOMAnnotationAppearanceManager> manager = stamp->getAppearanceManager();
    IDOMAnnotationAppearance::Data appearance;
    appearance.form = IDOMForm::create(factory, Matrix(), {0, 0, 9, 9});
    // With a number of its own the appearance can be added although the stamp is on no page; a
    // negative number would make addAppearance ask the page for one and fail.
    appearance.objectNumber = 7;
    const auto first = make<IDOMAnnotationAppearance>(classid::CDOMAnnotationAppearance, appearance);
    const auto second = make<IDOMAnnotationAppearance>(classid::CDOMAnnotationAppearance, appearance);
    for (const auto& [form, state] : {std::pair(first, "On"), std::pair(second, "On"), std::pair(second, "Off")})
        EXPECT_TRUE(manager->addAppearance(eAppearanceNormal, {form, state}));
    EXPECT_FALSE(manager->removeAppearance(eAppearanceNormal, {second, "on"}));
    EXPECT_FALSE(manager->removeAppearance(eAppearanceRollover, {second, "On"}));
    EXPECT_TRUE(manager->removeAppearance(eAppearanceNormal, {second, "On"}));
    EXPECT_EQ(manager->getAppearanceCount(eAppearanceNormal), 2u);
    DOMAnnotationStateAppearance left;
    // Left over are first with On and second with Off, still in the order they were added.
    const auto list = manager->getAppearances(eAppearanceNormal);
    ASSERT_TRUE(list->getNext(&left));
    EXPECT_EQ(left.appearance, first);
    ASSERT_TRUE(list->getNext(&left));
    EXPECT_EQ(left.state, "Off");
}

TEST_F(AnnotationTest, figuresFollowTheirPoints) {
    const Point points[] = {{1, 2}, {3, 4}, {5, 6}};
    const shared_ptr<IDOMPathFigure> figure = createPolyLineFigure(factory, points);
    EXPECT_EQ(figure->getStartPoint(), points[0]);
    ASSERT_EQ(figure->getNumSegments(), 1u);
    EXPECT_EQ(static_cast<IDOMPolyLineSegment&>(*figure->getSegments()[0]).getNumPoints(), 2u);
    // Rect holds a width and a height: x runs from 1 to 5 and y from 2 to 6, which gives 4 by 4.
    EXPECT_EQ(figure->getBounds(), (Rect{1, 2, 4, 4}));
    EXPECT_FALSE(createPolyLineFigure(factory, std::span(points).first(1)));
}

} // namespace
} // namespace DIZ
