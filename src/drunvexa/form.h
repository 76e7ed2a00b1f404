// A document's interactive form is a tree of fields, with the widgets that show them on its pages.
#pragma once

#include "drunvexa/annotation.h"
#include "drunvexa/optionalcontent.h"

namespace DrunVexa {

class IFormField;

// Both the form and its fields have fields and widgets below them. Where two holders are locked, the upper one is
// locked first.
class IFieldHolder {
public:
    using Fields = std::vector<shared_ptr<IFormField>>;
    using Widgets = std::vector<shared_ptr<IAnnotationReference>>;

    virtual ~IFieldHolder() = default;
    virtual Fields getFields() = 0;
    virtual bool hasFieldNamed(const CEDLString& partialName) = 0; // It looks only directly below.
    // A name that is taken throws errDuplicateField.
    virtual void addField(const shared_ptr<IFormField>& field) = 0;
    virtual void removeField(const shared_ptr<IFormField>& field) = 0; // It removes this very object.
    virtual void clearFields() = 0;
    virtual Widgets getWidgets() = 0;
    virtual void addWidget(const shared_ptr<IAnnotationReference>& widget) = 0;
    virtual void removeWidget(const shared_ptr<IAnnotationReference>& widget) = 0;
    virtual void clearWidgets() = 0;
    void addWidget(const shared_ptr<IWidgetAnnotation>& widget) { addWidget(referenceOf(widget)); }
    void removeWidget(const shared_ptr<IWidgetAnnotation>& widget) { removeWidget(referenceOf(widget)); }
    // These search at any depth. The path gets the fields that lie between, starting with the one nearest to what was
    // found.
    virtual bool hasField(uint64_t id, Fields* path = nullptr) = 0;
    virtual bool hasWidget(const shared_ptr<IAnnotationReference>& widget, Fields* path = nullptr) = 0;
    bool hasField(const shared_ptr<IFormField>& field, Fields* path = nullptr);
    bool hasWidget(const shared_ptr<IWidgetAnnotation>& widget, Fields* path = nullptr);

protected:
    // A null widget gives a null reference, which all functions refuse.
    static shared_ptr<IAnnotationReference> referenceOf(const shared_ptr<IWidgetAnnotation>& widget) {
        return widget ? widget->getReference() : nullptr;
    }
};

class IFormField : public DIZ::IRCObject, public IFieldEntries, public IFieldHolder {
public:
    virtual shared_ptr<IFormField> clone() = 0; // The clone has the same id.
    virtual uint64_t getUniqueId() = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0; // This is the store itself, not a copy.
    // This works like the form's. The parent is null for a top-level field.
    virtual shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores,
                                                               const shared_ptr<IPDFFarReference>& parent) = 0;
};

// These are the operands of Tf in a field's default appearance.
struct CDefaultAppearanceFont {
    CEDLString name;
    float size = 0; // It is in points; 0 means any size that fits.
};
std::optional<CDefaultAppearanceFont> parseDefaultAppearanceFont(std::string_view appearance);

// A packet is one part of a form's XFA description. A description in one piece has no name.
struct CXFAPacket {
    CEDLString name;
    shared_ptr<DIZ::IInputStream> content;
};

class IForm : public DIZ::IRCObject, public IFieldHolder {
public:
    // Takes the stores that a document's form was cut into. Without them, the form starts empty.
    static shared_ptr<IForm> create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store = nullptr,
                                    const CObjectStoreList& fieldStores = {});

    virtual shared_ptr<IForm> clone() = 0;
    virtual shared_ptr<IFormField> findField(uint64_t id) = 0; // It searches at any depth, and may return null.

    // These return the fields above, the topmost first. They throw for a field or widget that isn't in the form.
    virtual Fields getParentFields(const shared_ptr<IFormField>& field) = 0;
    virtual Fields getParentFields(const shared_ptr<IAnnotationReference>& widget) = 0;
    Fields getParentFields(const shared_ptr<IWidgetAnnotation>& widget) { return getParentFields(referenceOf(widget)); }

    // These return what holds for a widget or field: its own entry, or else that of the nearest field above that has
    // one. If none has, getFieldType throws errGeneral, and the others return the entry's default.
    virtual IFieldEntries::eFieldType getFieldType(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual uint32_t getFieldFlags(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Texts getValue(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Texts getDefaultValue(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    // The form's own default appearance is the last resort.
    virtual CEDLString getDefaultAppearance(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::eQuadding getQuadding(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Options getOptions(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Texts getValue(const shared_ptr<IFormField>& field) = 0;
    virtual IFieldEntries::Texts getDefaultValue(const shared_ptr<IFormField>& field) = 0;

    // This flag asks viewers to make the fields' appearances anew.
    virtual bool getNeedAppearances() = 0;
    virtual void setNeedAppearances(bool need) = 0;
    virtual std::vector<CXFAPacket> getXFAPackets() = 0;
    virtual void setXFAPackets(const std::vector<CXFAPacket>& packets) = 0;

    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0; // This is the store itself, not a copy.
    // For a form as it was read, this returns the store that has the object, which is the form's own or a field's, or
    // else null.
    virtual shared_ptr<IPDFObjectStore> findStore(const shared_ptr<IPDFReference>& reference) = 0;
    // Returns a copy of the form's store that names the stores of its fields, and appends those to the list.
    virtual shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) = 0;
};

} // namespace DrunVexa
