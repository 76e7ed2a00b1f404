// Annotations of pages. Each has a store of its own, whose root is its dictionary.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include "controller/geometry.h"

#include <optional>
#include <vector>

namespace DrunVexa {

class IPDFObjectStore;

// Names an annotation, in whatever document it is. Never changes.
class IAnnotationReference : public DIZ::IRCObject {
public:
    static shared_ptr<IAnnotationReference> create(const CPDFFarReference& identity);
    virtual const CPDFFarReference& getIdentity() const = 0;
    bool equals(const shared_ptr<IAnnotationReference>& other) const {
        return other && other->getIdentity() == getIdentity();
    }
};

// Callable from any thread.
class IAnnotation : public DIZ::IRCObject {
public:
    // The media box is in points, the unit in points a unit of the page's own space. Throws errInvalidAnnotation for
    // one without a place. Widgets are IWidgetAnnotations.
    static shared_ptr<IAnnotation> create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                          const DIZ::Rect& mediaBox, double userUnit);

    virtual shared_ptr<IAnnotation> clone() = 0; // with the same reference
    virtual shared_ptr<IAnnotationReference> getReference() = 0;
    virtual CEDLString getSubtype() = 0;
    // In 1/96 inch from the page's top left corner.
    virtual DIZ::Rect getRect() = 0;
    virtual void setRect(const DIZ::Rect& rect) = 0;
};

// What a field of a form says itself, or the widget that shows it: a field's only widget often shares its dictionary.
// Without a value: it says nothing, and the fields above it may.
class IFieldEntries {
public:
    enum eFieldType : int32_t { eButton = 1, eText, eChoice, eSignature };
    enum eQuadding : int32_t { eLeft = 0, eCentred, eRight };
    using Texts = std::vector<CEDLString>; // several when several options are chosen
    struct COption {
        CEDLString text;
        CEDLString exportValue; // empty: the text
        bool operator==(const COption&) const = default;
    };
    using Options = std::vector<COption>;

    virtual ~IFieldEntries() = default;
    virtual std::optional<eFieldType> getFieldType() = 0;
    virtual std::optional<uint32_t> getFieldFlags() = 0;
    virtual void setFieldFlags(uint32_t flags) = 0;
    virtual CEDLString getPartialName() = 0;
    virtual void setPartialName(const CEDLString& name) = 0;
    virtual CEDLString getAlternateName() = 0;
    virtual void setAlternateName(const CEDLString& name) = 0;
    virtual std::optional<Texts> getValue() = 0;
    virtual void setValue(const Texts& value) = 0;
    virtual std::optional<Texts> getDefaultValue() = 0;
    virtual void setDefaultValue(const Texts& value) = 0;
    virtual std::optional<CEDLString> getDefaultAppearance() = 0;
    virtual void setDefaultAppearance(const CEDLString& appearance) = 0;
    virtual std::optional<eQuadding> getQuadding() = 0;
    virtual void setQuadding(std::optional<eQuadding> quadding) = 0;
    virtual std::optional<Options> getOptions() = 0;
    virtual void setOptions(const Options& options) = 0;
};

class IWidgetAnnotation : public IAnnotation, public IFieldEntries {};

} // namespace DrunVexa
