#include "dom/domannotation.h"

#include "dom/domclassid.h"
#include "dom/domcolor.h"
#include "dom/domcolorspace.h"
#include "dom/domgeometry.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"
#include "dom/domresources.h"
#include "dom/domtarget.h"

#include "controller/filespec.h"
#include "common/pdfobjects/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMAnnotation::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationShape::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationPoly::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationLine::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationInk::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationRedaction::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationLink::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationWidgetAppearanceCharacteristics::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationWidget::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationFileAttachment::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationSound::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationMovie::Data, Data);
DOM_RECORD_BODY(IDOMAnnotationRichMedia::Data, Data);

CDOMAnnotationVault::CDOMAnnotationVault() = default;
CDOMAnnotationVault::~CDOMAnnotationVault() = default;

namespace {

// Whether a record of its kind can be taken.
bool isValid(const IDOMAnnotation::Data&) { return true; }
bool isValid(const IDOMAnnotationShape::Data& data) {
    const IDOMAnnotationMarkup::CInsets& insets = data.rectDifferences;
    if (!(insets.left + insets.right <= data.rect.width && insets.top + insets.bottom <= data.rect.height))
        throwError(errBadArguments);
    return true;
}
bool isValid(const IDOMAnnotationLine::Data& data) {
    return data.leaderLineExtension >= 0 && data.leaderLineOffset >= 0;
}
bool isValid(const IDOMAnnotationRedaction::Data& data) {
    return !data.interiorColor || data.interiorColor->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceRGB;
}

} // namespace

// T: the interface of the kind.
template<class T, eDOMAnnotationType type, const CClassID& classID>
class CDOMAnnotation : public CDOMRecordObject<T>, public CDOMAnnotationVault {
public:
    using Data = typename T::Data;

    const CClassID& getClassID() const override { return classID; }
    eDOMAnnotationType getType() const override { return type; }
    const Data& getData() const override { return this->m_data; }

    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<Data*>(params);
        return record && isValid(*record) && CDOMRecordObject<T>::init(params);
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(classID) : nullptr;
        Data data = this->m_data;
        if (data.border) {
            shared_ptr<IEDLObject> border;
            if (!data.border->clone(border, factory))
                return false;
            data.border = dynamicCast<IDOMAnnotationBorder>(border);
        }
        return copy && copy->init(&data);
    }
};

template<class T, const CClassID& classID> class CDOMAnnotationPart : public CDOMRecordObject<T> {
public:
    const CClassID& getClassID() const override { return classID; }
    const typename T::Data& getData() const override { return this->m_data; }
};

template<class T, eDOMAnnotationType type, const CClassID& classID> static constexpr CClassRow annotationRow() {
    return {classID, createClass<CDOMAnnotation<T, type, classID>>};
}
template<class T, const CClassID& classID> static constexpr CClassRow partRow() {
    return {classID, createClass<CDOMAnnotationPart<T, classID>>};
}

CDOMClasses annotationClasses() {
    using namespace classid;
    static constexpr CClassRow rows[] = {
        partRow<IDOMAnnotationBorder, CDOMAnnotationBorder>(),
        partRow<IDOMAnnotationWidgetAppearanceCharacteristics, CDOMAnnotationWidgetAppearanceCharacteristics>(),
        annotationRow<IDOMAnnotationText, eAnnotationText, CDOMAnnotationText>(),
        annotationRow<IDOMAnnotationLink, eAnnotationLink, CDOMAnnotationLink>(),
        annotationRow<IDOMAnnotationFreeText, eAnnotationFreeText, CDOMAnnotationFreeText>(),
        annotationRow<IDOMAnnotationLine, eAnnotationLine, CDOMAnnotationLine>(),
        annotationRow<IDOMAnnotationShape, eAnnotationSquare, CDOMAnnotationSquare>(),
        annotationRow<IDOMAnnotationShape, eAnnotationCircle, CDOMAnnotationCircle>(),
        annotationRow<IDOMAnnotationPolygon, eAnnotationPolygon, CDOMAnnotationPolygon>(),
        annotationRow<IDOMAnnotationPolyLine, eAnnotationPolyLine, CDOMAnnotationPolyLine>(),
        annotationRow<IDOMAnnotationTextMarkup, eAnnotationHighlight, CDOMAnnotationHighlight>(),
        annotationRow<IDOMAnnotationTextMarkup, eAnnotationUnderline, CDOMAnnotationUnderline>(),
        annotationRow<IDOMAnnotationTextMarkup, eAnnotationSquiggly, CDOMAnnotationSquiggly>(),
        annotationRow<IDOMAnnotationTextMarkup, eAnnotationStrikeOut, CDOMAnnotationStrikeOut>(),
        annotationRow<IDOMAnnotationStamp, eAnnotationStamp, CDOMAnnotationStamp>(),
        annotationRow<IDOMAnnotationCaret, eAnnotationCaret, CDOMAnnotationCaret>(),
        annotationRow<IDOMAnnotationInk, eAnnotationInk, CDOMAnnotationInk>(),
        annotationRow<IDOMAnnotationPopup, eAnnotationPopup, CDOMAnnotationPopup>(),
        annotationRow<IDOMAnnotationFileAttachment, eAnnotationFileAttachment, CDOMAnnotationFileAttachment>(),
        annotationRow<IDOMAnnotationRichMedia, eAnnotationRichMedia, CDOMAnnotationRichMedia>(),
        annotationRow<IDOMAnnotationSound, eAnnotationSound, CDOMAnnotationSound>(),
        annotationRow<IDOMAnnotationMovie, eAnnotationMovie, CDOMAnnotationMovie>(),
        annotationRow<IDOMAnnotationWidget, eAnnotationWidget, CDOMAnnotationWidget>(),
        annotationRow<IDOMAnnotationPrinterMark, eAnnotationPrinterMark, CDOMAnnotationPrinterMark>(),
        annotationRow<IDOMAnnotation, eAnnotationTrapNet, CDOMAnnotationTrapNet>(),
        annotationRow<IDOMAnnotationWatermark, eAnnotationWatermark, CDOMAnnotationWatermark>(),
        annotationRow<IDOMAnnotationRedaction, eAnnotationRedaction, CDOMAnnotationRedaction>(),
        annotationRow<IDOMAnnotationMarkupUnsupported, eAnnotationMarkupUnsupported, CDOMAnnotationMarkupUnsupported>(),
        annotationRow<IDOMAnnotationUnsupported, eAnnotationUnsupported, CDOMAnnotationUnsupported>(),
    };
    return rows;
}

} // namespace DIZ
