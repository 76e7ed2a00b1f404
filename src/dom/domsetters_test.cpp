// What setters are told, getters say, also those of a copy where there can be one.
#include "dom/annotations/domannotation.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"
#include "dom/domclassid.h"
#include "dom/domtest.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/resources/domfonttype3.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domresources.h"

#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphname.h"
#include "common/pdfobjects/pdfobject.h"
#include "controller/values/filespec.h"

#include <algorithm>
#include <functional>

namespace DIZ {
namespace {

// All values are set before the first is asked for, so that two setters of one place are noticed.
class Values {
public:
    template<class T, class Told, class Said>
    Values& add(void (T::*set)(Told), Said (T::*get)() const, const std::type_identity_t<std::decay_t<Said>>& value) {
        m_sets.push_back([=](IEDLObject& object) { (dynamic_cast<T&>(object).*set)(value); });
        m_checks.push_back([=](IEDLObject& object) { return (dynamic_cast<T&>(object).*get)() == value; });
        return *this;
    }
    void check(const shared_ptr<IEDLObject>& object, IEDLClassFactory* factory) const {
        for (const auto& set : m_sets)
            set(*object);
        shared_ptr<IEDLObject> copy;
        const bool isCopied = object->clone(copy, factory);
        for (size_t i = 0; i < m_checks.size(); ++i) {
            EXPECT_TRUE(m_checks[i](*object)) << i;
            EXPECT_TRUE(!isCopied || m_checks[i](*copy)) << i << " of the copy";
        }
    }

private:
    std::vector<std::function<void(IEDLObject&)>> m_sets;
    std::vector<std::function<bool(IEDLObject&)>> m_checks;
};

TEST_F(DOMTest, gettersSayWhatSettersWereTold) {
    const shared_ptr<IDOMColor> color = createDeviceGrayColor(factory, 0.5F);
    const shared_ptr<IDOMBrush> brush = IDOMSolidColorBrush::create(factory, color);
    const auto external = createInstance<IDOMExternalTarget>(factory, classid::CDOMExternalTarget);
    const shared_ptr<IDOMTarget> target = external;
    const shared_ptr<IDOMPathGeometry> box = IDOMPathGeometry::createFromRect(factory, {0, 0, 9, 9});
    const shared_ptr<IFileSpec> file = createInstance<IFileSpec>(factory, IFileSpecAsUrl::classID);
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 9, 9});
    const CEDLVector<CAnnotationQuad> quads{{Point{0, 0}, {1, 0}, {0, 1}, {1, 1}}};

    using Arc = IDOMArcSegment;
    using Canvas = IDOMCanvas;
    using Figure = IDOMPathFigure;
    using Path = IDOMPathNode;
    using Run = IDOMGlyphs;
    using Group = IDOMTransparencyGroup;
    using Entry = IDOMOutlineEntry;
    using Launch = IDOMActionLaunch;
    using Note = IDOMAnnotationText;
    using Link = IDOMAnnotationLink;
    using Widget = IDOMAnnotationWidget;
    using Look = IDOMAnnotationWidgetAppearanceCharacteristics;
    using Sound = IDOMAnnotationSound;
    using Watermark = IDOMAnnotationWatermark;
    const struct {
        CClassID id;
        Values values;
    } cases[] = {
        {classid::CDOMPathNode, Values()
                                    .add(&Path::setGeometry, &Path::getGeometry, box)
                                    .add(&Path::setStrokeThickness, &Path::getStrokeThickness, 2)
                                    .add(&Path::setStrokeMiterLimit, &Path::getStrokeMiterLimit, 3)
                                    .add(&Path::setStrokeDashOffset, &Path::getStrokeDashOffset, 4)
                                    .add(&Path::setStrokeDashArray, &Path::getStrokeDashArray, {5, 6})
                                    .add(&Path::setStrokeStartLineCap, &Path::getStrokeStartLineCap, eCapRound)
                                    .add(&Path::setStrokeEndLineCap, &Path::getStrokeEndLineCap, eCapSquare)
                                    .add(&Path::setStrokeDashCap, &Path::getStrokeDashCap, eCapTriangle)
                                    .add(&Path::setSnapsToDevicePixels, &Path::getSnapsToDevicePixels, true)
                                    .add(&Path::setLanguage, &Path::getLanguage, u"de")
                                    .add(&Path::setTarget, &Path::getTarget, target)
                                    .add(&Path::setAutomationName, &Path::getAutomationName, u"name")
                                    .add(&Path::setAutomationHelpText, &Path::getAutomationHelpText, u"help")},
        {classid::CDOMGlyphs, Values()
                                  .add(&Run::setBidiLevel, &Run::getBidiLevel, 1)
                                  .add(&Run::setCaretStops, &Run::getCaretStops, "8")
                                  .add(&Run::setDeviceFontName, &Run::getDeviceFontName, u"Resident")
                                  .add(&Run::setLanguage, &Run::getLanguage, u"de")
                                  .add(&Run::setTarget, &Run::getTarget, target)
                                  .add(&Run::setOriginX, &Run::getOriginX, 1)
                                  .add(&Run::setOriginY, &Run::getOriginY, 2)},
        {classid::CDOMTransparencyGroup,
         Values()
             .add(&Group::setIsolated, &Group::getIsolated, true)
             .add(&Group::setKnockout, &Group::getKnockout, true)
             .add(&Group::setRenderingIntent, &Group::getRenderingIntent, eIntentSaturation)
             .add(&Group::setBlackPointCompensation, &Group::getBlackPointCompensation, eBPCOn)},
        {classid::CDOMOutlineEntry, Values()
                                        .add(&Entry::setLanguage, &Entry::getLanguage, u"de")
                                        .add(&Entry::setTitle, &Entry::getTitle, u"title")
                                        .add(&Entry::setTarget, &Entry::getTarget, target)
                                        .add(&Entry::setColor, &Entry::getColor, color)
                                        .add(&Entry::setStyleFlags, &Entry::getStyleFlags, 2)
                                        .add(&Entry::setExtra, &Entry::getExtra, color)},
        {classid::CDOMActionLaunch, Values()
                                        .add(&Launch::setFile, &Launch::getFile, u"1")
                                        .add(&Launch::setLaunchString2, &Launch::getLaunchString2, u"2")
                                        .add(&Launch::setLaunchString3, &Launch::getLaunchString3, u"3")
                                        .add(&Launch::setLaunchString4, &Launch::getLaunchString4, u"4")
                                        .add(&Launch::setNewWindow, &Launch::getNewWindow, 5)},
        {classid::CDOMAnnotationText, Values()
                                          .add(&Note::setTitle, &Note::getTitle, u"1")
                                          .add(&Note::setRichContents, &Note::getRichContents, u"2")
                                          .add(&Note::setCreationDate, &Note::getCreationDate, u"3")
                                          .add(&Note::setSubject, &Note::getSubject, u"4")
                                          .add(&Note::setIntent, &Note::getIntent, "5")
                                          .add(&Note::setIconName, &Note::getIconName, u"6")
                                          .add(&Note::setState, &Note::getState, "7")
                                          .add(&Note::setStateModel, &Note::getStateModel, "8")
                                          .add(&Note::setOpacity, &Note::getOpacity, 0.5)
                                          .add(&Note::setOpen, &Note::getOpen, true)},
        {classid::CDOMAnnotationLink, Values()
                                          .add(&Link::setTarget, &Link::getTarget, target)
                                          .add(&Link::setHighlightMode, &Link::getHighlightMode, eHighlightPush)
                                          .add(&Link::setQuads, &Link::getQuads, quads)
                                          .add(&Link::setAssociatedObject, &Link::getAssociatedObject, color)},
        {classid::CDOMAnnotationWidget, Values()
                                            .add(&Widget::setTarget, &Widget::getTarget, target)
                                            .add(&Widget::setHighlightMode, &Widget::getHighlightMode, eHighlightPush)},
        {classid::CDOMAnnotationWidgetAppearanceCharacteristics,
         Values()
             .add(&Look::setRotation, &Look::getRotation, 90)
             .add(&Look::setBorderColor, &Look::getBorderColor, color)
             .add(&Look::setBackgroundColor, &Look::getBackgroundColor, createDeviceGrayColor(factory, 1))},
        {classid::CDOMAnnotationSound,
         Values()
             .add(&Sound::setIconName, &Sound::getIconName, u"Mic")
             .add(&Sound::setSound, &Sound::getSound, createInstance<IDOMAudioFile>(factory, classid::CDOMAudioFile))
             .add(&Sound::setEncoding, &Sound::getEncoding, Sound::eALaw)
             .add(&Sound::setSamplingRate, &Sound::getSamplingRate, 8000U)
             .add(&Sound::setChannels, &Sound::getChannels, 2U)
             .add(&Sound::setBitsPerSample, &Sound::getBitsPerSample, 16U)},
        {classid::CDOMAnnotationWatermark,
         Values()
             .add(&Watermark::setFixedPrint, &Watermark::getFixedPrint, true)
             .add(&Watermark::setMatrix, &Watermark::getMatrix, Matrix{2, 0, 0, 2, 0, 0})
             .add(&Watermark::setHorizontalOffset, &Watermark::getHorizontalOffset, 0.25)
             .add(&Watermark::setVerticalOffset, &Watermark::getVerticalOffset, 0.5)},
        {classid::CDOMCanvas, Values()
                                  .add(&Canvas::setLanguage, &Canvas::getLanguage, u"de")
                                  .add(&Canvas::setAutomationName, &Canvas::getAutomationName, u"name")
                                  .add(&Canvas::setAutomationHelpText, &Canvas::getAutomationHelpText, u"help")
                                  .add(&Canvas::setAuxiliaryObject, &Canvas::getAuxiliaryObject, color)
                                  .add(&Canvas::setTarget, &Canvas::getTarget, target)},
        {classid::CDOMPathGeometry,
         Values()
             .add(&IDOMPathGeometry::setFillRule, &IDOMPathGeometry::getFillRule, eFillNonZero)
             .add(&IDOMPathGeometry::setTransform, &IDOMPathGeometry::getTransform, Matrix{2, 0, 0, 2, 0, 0})},
        {classid::CDOMPathFigure, Values()
                                      .add(&Figure::setStartPoint, &Figure::getStartPoint, {1, 2})
                                      .add(&Figure::setClosed, &Figure::isClosed, true)
                                      .add(&Figure::setFilled, &Figure::isFilled, false)},
        {classid::CDOMArcSegment, Values()
                                      .add(&Arc::setPoint, &Arc::getPoint, {1, 2})
                                      .add(&Arc::setXRadius, &Arc::getXRadius, 3)
                                      .add(&Arc::setYRadius, &Arc::getYRadius, 4)
                                      .add(&Arc::setRotationAngle, &Arc::getRotationAngle, 5)
                                      .add(&Arc::setLargeArc, &Arc::isLargeArc, true)
                                      .add(&Arc::setStroked, &Arc::isStroked, false)},
        {classid::CDOMFixedPage, Values()
                                     .add(&IDOMFixedPage::setAuxiliaryObject, &IDOMFixedPage::getAuxiliaryObject, color)
                                     .add(&IDOMFixedPage::setThumbnail, &IDOMFixedPage::getThumbnail,
                                          createInstance<IDOMPNGImage>(factory, classid::CDOMPNGImage))},
        {classid::CDOMVisualBrush, Values()
                                       .add(&IDOMVisualBrush::setViewboxUnits, &IDOMVisualBrush::getViewboxUnits, 1)
                                       .add(&IDOMVisualBrush::setViewportUnits, &IDOMVisualBrush::getViewportUnits, 2)},
        {classid::CDOMImageBrush, Values()
                                      .add(&IDOMImageBrush::setViewboxUnits, &IDOMImageBrush::getViewboxUnits, 1)
                                      .add(&IDOMImageBrush::setViewportUnits, &IDOMImageBrush::getViewportUnits, 2)},
        {classid::CDOMFormInstance, Values()
                                        .add(&IDOMFormInstance::setForm, &IDOMFormInstance::getForm, form)
                                        .add(&IDOMFormInstance::setRenderTransform,
                                             &IDOMFormInstance::getRenderTransform, Matrix{2, 0, 0, 2, 0, 0})},
        {classid::CDOMShadingPatternType2Brush,
         Values().add(&IDOMShadingPatternBrush::setAntiAlias, &IDOMShadingPatternBrush::getAntiAlias, true)},
        {classid::CDOMAnnotationMovie,
         Values().add(&IDOMAnnotationMovie::setMovie, &IDOMAnnotationMovie::getMovie, file)},
        {classid::CDOMAnnotationRichMedia,
         Values().add(&IDOMAnnotationRichMedia::setContent, &IDOMAnnotationRichMedia::getContent, file)},
        {classid::CDOMAnnotationHighlight,
         Values().add(&IDOMAnnotationTextMarkup::setQuads, &IDOMAnnotationTextMarkup::getQuads, quads)},
        {IFileSpecAsUrl::classID, Values().add(&IFileSpecAsUrl::setUrl, &IFileSpecAsUrl::getUrl, "a:")},
        {IFileSpecAsFileReference::classID,
         Values().add(&IFileSpecAsFileReference::setFileName, &IFileSpecAsFileReference::getFileName, "a.txt")},
        {IFileSpecAsEmbeddedData::classID,
         Values()
             .add(&IFileSpecAsEmbeddedData::setFileName, &IFileSpecAsEmbeddedData::getFileName, "a.txt")
             .add(&IFileSpecAsEmbeddedData::setDescription, &IFileSpecAsEmbeddedData::getDescription, "text")
             .add(&IFileSpecAsEmbeddedData::setSubtype, &IFileSpecAsEmbeddedData::getSubtype, "text/plain")
             .add(&IFileSpecAsEmbeddedData::setRelationship, &IFileSpecAsEmbeddedData::getRelationship,
                  IFileSpecAsEmbeddedData::relationshipSource)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.id.toString());
        const shared_ptr<IEDLObject> object = factory->createObject(c.id);
        EXPECT_EQ(object->getClassID(), c.id);
        c.values.check(object, factory);
    }
    const std::pair<CClassID, IFileSpec::Kind> fileSpecs[] = {
        {IFileSpecAsUrl::classID, IFileSpec::url},
        {IFileSpecAsFileReference::classID, IFileSpec::fileReference},
        {IFileSpecAsEmbeddedData::classID, IFileSpec::embeddedData},
    };
    for (const auto& [id, kind] : fileSpecs)
        EXPECT_EQ(createInstance<IFileSpec>(factory, id)->getKind(), kind);

    const auto look = createInstance<Look>(factory, classid::CDOMAnnotationWidgetAppearanceCharacteristics);
    const std::pair<Look::eState, const char16_t*> states[] = {
        {Look::eNormal, u"Up"}, {Look::eRollover, u"Over"}, {Look::eDown, u"Down"}};
    for (const auto& [state, caption] : states)
        look->setCaption(state, caption);
    look->setIcon(Look::eDown, color);
    for (const auto& [state, caption] : states) {
        EXPECT_EQ(look->getCaption(state), caption);
        EXPECT_EQ(bool(look->getIcon(state)), state == Look::eDown);
    }
}

TEST_F(DOMTest, aRectangleCanBeFilledByEitherRule) {
    const shared_ptr<IDOMPathGeometry> box = IDOMPathGeometry::createFromRect(factory, {0, 0, 9, 9});
    for (const eFillRule rule : {eFillNonZero, eFillEvenOdd}) {
        box->setFillRule(rule);
        EXPECT_EQ(box->getFillRule(), rule);
    }
    EXPECT_EQ(box->getNumFigures(), 1u);
}

TEST_F(DOMTest, anAnnotationOfAnUnknownKindKeepsItsName) {
    IDOMAnnotationMarkupUnsupported::Data data;
    data.subtypeName = "Hologram";
    const auto note =
        createFromRecord<IDOMAnnotationMarkupUnsupported>(factory, classid::CDOMAnnotationMarkupUnsupported, data);
    EXPECT_EQ(note->getSubtypeName(), "Hologram");
}

TEST_F(DOMTest, listsOfTargetsCanBeEmptied) {
    const auto actions = createInstance<IDOMActionArray>(factory, classid::CDOMActionArray);
    const auto links = createInstance<IDOMPageLinkManager>(factory, classid::CDOMPageLinkManager);
    const auto launch = createInstance<IDOMActionLaunch>(factory, classid::CDOMActionLaunch);
    for (const DOMid id : {DOMid(1), DOMid(2), DOMid(1)}) {
        EXPECT_TRUE(actions->appendTarget(launch));
        links->addLink(id);
    }
    EXPECT_EQ(actions->getTargetCount(), 3u);
    EXPECT_EQ(actions->getTargetType(), eTargetActionArray);
    EXPECT_EQ(launch->getTargetType(), eTargetActionLaunch);
    EXPECT_EQ(links->getCount(), 2u);
    DOMid first = 0;
    EXPECT_TRUE(links->createEnumerator()->getNext(&first));
    EXPECT_EQ(first, DOMid(1));
    actions->clearTargets();
    links->clear();
    EXPECT_EQ(actions->getTargetCount() + links->getCount(), 0u);
}

TEST_F(DOMTest, relationsAreListed) {
    const auto relation = createInstance<IDOMNodeRel>(factory, classid::CDOMNodeRel);
    relation->set("first", "second", 3);
    EXPECT_EQ(relation->getFirstString() + relation->getSecondString(), "firstsecond");
    EXPECT_EQ(relation->getNumber(), 3u);
    const auto relations = createInstance<IDOMNodeRelContainer>(factory, classid::CDOMNodeRelContainer);
    EXPECT_TRUE(relations->append(relation));
    EXPECT_EQ(relations->getCount(), 1u);
    shared_ptr<IDOMNodeRel> found;
    EXPECT_TRUE(relations->createEnumerator()->getNext(&found));
    EXPECT_EQ(found, relation);
    relations->clear();
    EXPECT_EQ(relations->getCount(), 0u);
}

TEST_F(DOMTest, aDrawnFontFindsItsGlyphs) {
    const auto font = createInstance<IDOMType3Font>(factory, classid::CDOMType3Font);
    const shared_ptr<IDOMGlyphName> name = IFontLibrary::create(factory)->getGlyphName("alpha");
    const auto glyph = IDOMGlyph::createFromValues(factory, false, 0, 0, 0, 0, U"\u03b1", 7, name, {}, false, 0);
    font->addGlyph(glyph);
    EXPECT_TRUE(font->hasGlyphForID(7) && font->hasGlyphForCharacter(U'\u03b1') && font->hasGlyphForName(name));
    EXPECT_FALSE(font->hasGlyphForID(8) || font->hasGlyphForCharacter(U'b') || font->hasGlyphForName(nullptr));
    EXPECT_EQ(font->getGlyph("alpha"), glyph);
    EXPECT_EQ(font->getGlyphForCharacter(U'\u03b1'), glyph);
    EXPECT_EQ(errorOf([&] { font->getGlyph("beta"); }), errType3GlyphNotFound);
}

TEST_F(DOMTest, aGlyphSaysWhatItWasMadeOf) {
    const auto glyph =
        IDOMGlyph::createFromValues(factory, true, 1, 2, 3, 4, U"ab", 5, nullptr, {6, 7, 8, 9}, true, 10);
    const double lengths[] = {glyph->getAdvance(), glyph->getYAdvance(), glyph->getUOffset(), glyph->getVOffset(),
                              glyph->getNominalAdvance()};
    EXPECT_TRUE(std::ranges::equal(lengths, std::array{1.0, 2.0, 3.0, 4.0, 10.0}));
    EXPECT_EQ(glyph->getCharacters(), U"ab");
    EXPECT_EQ(glyph->getGlyphIndex(), 5);
    EXPECT_EQ(glyph->getGlyphBounds(), (Rect{6, 7, 8, 9}));
    EXPECT_TRUE(glyph->isAdvanceAdjusted() && glyph->isColored());
    char32_t single = 0;
    EXPECT_FALSE(glyph->getSingleCharacter(single));
    glyph->setAdvanceAdjusted(false);
    glyph->setColored(false);
    EXPECT_FALSE(glyph->isAdvanceAdjusted() || glyph->isColored());
}

} // namespace
} // namespace DIZ
