// The setters of annotations and of their parts.
#include "dom/annotations/domannotation.h"

#include "dom/paint/domcolor.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domresources.h"
#include "dom/documents/domtarget.h"
#include "dom/domrecord.h"

#include "controller/edlerror.h"
#include "controller/values/filespec.h"

namespace DIZ {

// A border is a part that an annotation holds, so its setters write straight into the record from
// getRecord. The setters of the annotations themselves go through change, or end with
// notifyChanged where change can't be used.
void IDOMAnnotationBorder::setStyle(eStyle style) {
    // Both ends are tested because an enum variable can hold a number that none of its names has,
    // for instance after a cast from an integer. The test stands before the write, so that such a
    // number doesn't reach the record.
    requireArgument(style >= eSolid && style <= eUnderline);
    getRecord().style = style;
}
void IDOMAnnotationBorder::setHorizontalCornerRadius(double horizontalCornerRadius) {
    getRecord().horizontalCornerRadius = horizontalCornerRadius;
}
void IDOMAnnotationBorder::setVerticalCornerRadius(double verticalCornerRadius) {
    getRecord().verticalCornerRadius = verticalCornerRadius;
}
void IDOMAnnotationBorder::setWidth(double width) { getRecord().width = width; }
void IDOMAnnotationBorder::setDashes(const CEDLVector<double>& dashes) { getRecord().dashes = dashes; }

// This passes on the rectangle alone. The quadrilaterals of a text markup are given in the same
// space, and getOwnQuads subtracts the rectangle's corner from them, so moving a markup takes a
// matching setQuads as well.
void IDOMAnnotation::setRect(const Rect& rect) { change(&Data::rect, rect); }
void IDOMAnnotation::setContents(const CEDLWString& contents) { change(&Data::contents, contents); }
void IDOMAnnotation::setName(const CEDLWString& name) { change(&Data::name, name); }
void IDOMAnnotation::setModificationDate(const CEDLWString& modificationDate) {
    change(&Data::modificationDate, modificationDate);
}
void IDOMAnnotation::setFlags(uint32_t flags) { change(&Data::flags, flags); }
// A null colour means that the annotation has none of its own. Generated pictures then use a
// default: yellow for highlights and notes, red for the lines of other text markup.
void IDOMAnnotation::setColor(const shared_ptr<IDOMColor>& color) { change(&Data::color, color); }
void IDOMAnnotation::setStructParent(int32_t structParent) { change(&Data::structParent, structParent); }
void IDOMAnnotation::setAppearanceState(const CEDLString& appearanceState) {
    change(&Data::appearanceState, appearanceState);
}
// The border is handed over as a shared pointer, so the caller's pointer and the annotation's lead
// to the same object. Calling a setter of that border later changes it for both.
void IDOMAnnotation::setBorder(const shared_ptr<IDOMAnnotationBorder>& border) { change(&Data::border, border); }

void IDOMAnnotationMarkup::setTitle(const CEDLWString& title) { change(&Data::title, title); }
void IDOMAnnotationMarkup::setOpacity(double opacity) {
    // Both 0 and 1 are allowed, while 1.5 is refused. A NaN is refused too, because each
    // comparison with it is false.
    requireArgument(opacity >= 0 && opacity <= 1);
    change(&Data::opacity, opacity);
}
void IDOMAnnotationMarkup::setRichContents(const CEDLWString& richContents) {
    change(&Data::richContents, richContents);
}
void IDOMAnnotationMarkup::setCreationDate(const CEDLWString& creationDate) {
    change(&Data::creationDate, creationDate);
}
void IDOMAnnotationMarkup::setSubject(const CEDLWString& subject) { change(&Data::subject, subject); }
void IDOMAnnotationMarkup::setIntent(const CEDLString& intent) { change(&Data::intent, intent); }
// This sets only the flag. Creating or removing the popup annotation is a separate matter for the
// caller.
void IDOMAnnotationMarkup::setHasPopup(bool hasPopup) { change(&Data::hasPopup, hasPopup); }

void IDOMAnnotationText::setOpen(bool open) { change(&Data::open, open); }
void IDOMAnnotationText::setIconName(const CEDLWString& iconName) { change(&Data::iconName, iconName); }
void IDOMAnnotationText::setState(const CEDLString& state) { change(&Data::state, state); }
void IDOMAnnotationText::setStateModel(const CEDLString& stateModel) { change(&Data::stateModel, stateModel); }

// The name is a CEDLString here, while text, file attachment and sound annotations take a
// CEDLWString. Data is looked up in the setter's own class first, so lines that look alike can
// reach members of different types.
void IDOMAnnotationStamp::setIconName(const CEDLString& iconName) { change(&Data::iconName, iconName); }

void IDOMAnnotationShape::setRectDifferences(const CInsets& rectDifferences) {
    // The insets are measured against the rectangle that the annotation has at this moment. If
    // both are to change, call setRect first, or insets that suit the new rectangle may be refused
    // because of the old one.
    requireArgument(rectDifferences.fitInto(getRect()));
    change(&Data::rectDifferences, rectDifferences);
}
void IDOMAnnotationShape::setInteriorColor(const shared_ptr<IDOMColor>& interiorColor) {
    change(&Data::interiorColor, interiorColor);
}
// Shape, ink and free text annotations each have this setter with a member of their own. A new
// rule for border effects has to go into all three.
void IDOMAnnotationShape::setBorderEffect(const BorderEffect& borderEffect) {
    change(&Data::borderEffect, borderEffect);
}

void IDOMAnnotationInk::setInkList(const shared_ptr<IDOMPathFigure>& inkList) { change(&Data::inkList, inkList); }
void IDOMAnnotationInk::setBorderEffect(const BorderEffect& borderEffect) { change(&Data::borderEffect, borderEffect); }

// The corners are in the space of the annotation's rectangle, not relative to it. With an empty
// list drawTextMarkup draws nothing, and the appearances stay as they are.
void IDOMAnnotationTextMarkup::setQuads(const CEDLVector<CAnnotationQuad>& quads) { change(&Data::quads, quads); }

void IDOMAnnotationFreeText::setDefaultAppearance(const CEDLWString& defaultAppearance) {
    change(&Data::defaultAppearance, defaultAppearance);
}
void IDOMAnnotationFreeText::setDefaultStyle(const CEDLWString& defaultStyle) {
    change(&Data::defaultStyle, defaultStyle);
}
void IDOMAnnotationFreeText::setBorderEffect(const BorderEffect& borderEffect) {
    change(&Data::borderEffect, borderEffect);
}

void IDOMAnnotationPopup::setOpen(bool open) { change(&Data::open, open); }

void IDOMAnnotationLink::setTarget(const shared_ptr<IDOMTarget>& target) { change(&Data::target, target); }
void IDOMAnnotationLink::setHighlightMode(eHighlightMode highlightMode) {
    // The comparison relies on eHighlightPush being the last mode. A mode added after it would be
    // refused until this line and the one in IDOMAnnotationWidget name the new last one.
    requireArgument(highlightMode <= eHighlightPush);
    change(&Data::highlightMode, highlightMode);
}
void IDOMAnnotationLink::setQuads(const CEDLVector<CAnnotationQuad>& quads) { change(&Data::quads, quads); }
void IDOMAnnotationLink::setAssociatedObject(const shared_ptr<IRCObject>& associatedObject) {
    change(&Data::associatedObject, associatedObject);
}

void IDOMAnnotationWidgetAppearanceCharacteristics::setRotation(int32_t rotation) { getRecord().rotation = rotation; }
void IDOMAnnotationWidgetAppearanceCharacteristics::setBorderColor(const shared_ptr<IDOMColor>& borderColor) {
    getRecord().borderColor = borderColor;
}
void IDOMAnnotationWidgetAppearanceCharacteristics::setBackgroundColor(const shared_ptr<IDOMColor>& backgroundColor) {
    getRecord().backgroundColor = backgroundColor;
}
void IDOMAnnotationWidgetAppearanceCharacteristics::setIconFit(const IconFit& iconFit) {
    getRecord().iconFit = iconFit;
}
// The result is a reference and not a copy. Whoever needs the old text after a setCaption for the
// same state must copy it first.
const CEDLWString& IDOMAnnotationWidgetAppearanceCharacteristics::getCaption(eState state) const {
    // The state is used as an array index, so the comparison is strict: eStateCount is one past
    // the last element. Without the check a wrong state would read outside the array.
    requireArgument(state < eStateCount);
    return getData().captions[state];
}
void IDOMAnnotationWidgetAppearanceCharacteristics::setCaption(eState state, const CEDLWString& caption) {
    // This matters even more than in getCaption, since a wrong state would write outside the
    // array. It has to come before the element is touched.
    requireArgument(state < eStateCount);
    getRecord().captions[state] = caption;
}
const shared_ptr<IRCObject>& IDOMAnnotationWidgetAppearanceCharacteristics::getIcon(eState state) const {
    requireArgument(state < eStateCount);
    return getData().icons[state];
}
void IDOMAnnotationWidgetAppearanceCharacteristics::setIcon(eState state, const shared_ptr<IRCObject>& icon) {
    requireArgument(state < eStateCount);
    getRecord().icons[state] = icon;
}

void IDOMAnnotationWidget::setTarget(const shared_ptr<IDOMTarget>& target) { change(&Data::target, target); }
void IDOMAnnotationWidget::setHighlightMode(eHighlightMode highlightMode) {
    requireArgument(highlightMode <= eHighlightPush);
    change(&Data::highlightMode, highlightMode);
}
void IDOMAnnotationWidget::setAppearanceCharacteristics(
    const shared_ptr<IDOMAnnotationWidgetAppearanceCharacteristics>& appearanceCharacteristics) {
    change(&Data::appearanceCharacteristics, appearanceCharacteristics);
}
const shared_ptr<IDOMTarget>& IDOMAnnotationWidget::getTriggerTarget(eTrigger trigger) const {
    requireArgument(trigger < eTriggerCount);
    return getData().triggerTargets[trigger];
}
// change takes a pointer to a member, and C++ has no such pointer to a single array element. This
// setter therefore does the two steps itself: it stores the target, then reports the change.
void IDOMAnnotationWidget::setTriggerTarget(eTrigger trigger, const shared_ptr<IDOMTarget>& target) {
    requireArgument(trigger < eTriggerCount);
    // triggerTargets belongs to the widget's own Data, so the record is cast down to it. A
    // static_cast checks nothing at run time: a widget's record must have been created as this
    // Data.
    static_cast<Data&>(getRecord()).triggerTargets[trigger] = target;
    // The call comes last, so that whoever is told of the change already finds the new target.
    notifyChanged();
}

void IDOMAnnotationFileAttachment::setIconName(const CEDLWString& iconName) { change(&Data::iconName, iconName); }
void IDOMAnnotationFileAttachment::setFileSpec(const shared_ptr<IFileSpec>& fileSpec) {
    change(&Data::fileSpec, fileSpec);
}

void IDOMAnnotationSound::setIconName(const CEDLWString& iconName) { change(&Data::iconName, iconName); }
void IDOMAnnotationSound::setEncoding(eEncoding encoding) {
    // As with the highlight modes, the test names the last allowed value, so eALaw must stay the
    // last encoding or this line must change with the enum.
    requireArgument(encoding <= eALaw);
    change(&Data::encoding, encoding);
}
void IDOMAnnotationSound::setSamplingRate(uint32_t samplingRate) { change(&Data::samplingRate, samplingRate); }
void IDOMAnnotationSound::setChannels(uint32_t channels) { change(&Data::channels, channels); }
void IDOMAnnotationSound::setBitsPerSample(uint32_t bitsPerSample) { change(&Data::bitsPerSample, bitsPerSample); }
void IDOMAnnotationSound::setSound(const shared_ptr<IDOMAudioFile>& sound) { change(&Data::sound, sound); }

void IDOMAnnotationMovie::setMovie(const shared_ptr<IFileSpec>& movie) { change(&Data::movie, movie); }

void IDOMAnnotationRichMedia::setContent(const shared_ptr<IFileSpec>& content) { change(&Data::content, content); }

void IDOMAnnotationPrinterMark::setMarkName(const CEDLWString& markName) { change(&Data::markName, markName); }

void IDOMAnnotationWatermark::setFixedPrint(bool fixedPrint) { change(&Data::fixedPrint, fixedPrint); }
void IDOMAnnotationWatermark::setMatrix(const Matrix& matrix) { change(&Data::matrix, matrix); }
void IDOMAnnotationWatermark::setHorizontalOffset(double horizontalOffset) {
    change(&Data::horizontalOffset, horizontalOffset);
}
void IDOMAnnotationWatermark::setVerticalOffset(double verticalOffset) {
    change(&Data::verticalOffset, verticalOffset);
}

} // namespace DIZ
