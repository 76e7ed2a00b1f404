// A document's interactive form: a tree of fields, and the widgets that show them on its pages.
#pragma once

#include "drunvexa/annotation.h"
#include "drunvexa/optionalcontent.h"

namespace DrunVexa {

class IFormField;

// The form itself, or a field: what has fields and widgets below it. Where two are locked, the upper one comes first.
class IFieldHolder {
public:
    using Fields = std::vector<shared_ptr<IFormField>>;
    using Widgets = std::vector<shared_ptr<IAnnotationReference>>;

    virtual ~IFieldHolder() = default;
    virtual Fields getFields() = 0;
    virtual bool hasFieldNamed(const CEDLString& partialName) = 0;     // directly below it
    virtual void addField(const shared_ptr<IFormField>& field) = 0;    // errDuplicateField: its name is taken
    virtual void removeField(const shared_ptr<IFormField>& field) = 0; // this very object
    virtual void clearFields() = 0;
    virtual Widgets getWidgets() = 0;
    virtual void addWidget(const shared_ptr<IAnnotationReference>& widget) = 0;
    virtual void removeWidget(const shared_ptr<IAnnotationReference>& widget) = 0;
    virtual void clearWidgets() = 0;
    // At any depth. The path gets the fields that lie between, the nearest to what was looked for first.
    virtual bool hasField(uint64_t id, Fields* path = nullptr) = 0;
    virtual bool hasWidget(const shared_ptr<IAnnotationReference>& widget, Fields* path = nullptr) = 0;
};

class IFormField : public DIZ::IRCObject, public IFieldEntries, public IFieldHolder {
public:
    virtual shared_ptr<IFormField> clone() = 0; // with the same id
    virtual uint64_t getUniqueId() = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0; // its own
    // For writing, as for the form. Null: it stands at the top.
    virtual shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores,
                                                               const shared_ptr<IPDFFarReference>& parent) = 0;
};

// What the operator Tf in a field's default appearance names.
struct CDefaultAppearanceFont {
    CEDLString name;
    float size = 0; // in points; 0: any that fits
};
std::optional<CDefaultAppearanceFont> parseDefaultAppearanceFont(std::string_view appearance);

// A part of a form's description in XML. A description in one piece has no name.
struct CXFAPacket {
    CEDLString name;
    shared_ptr<DIZ::IInputStream> content;
};

class IForm : public DIZ::IRCObject, public IFieldHolder {
public:
    // The stores that a document's form was cut into. Without them: an empty form.
    static shared_ptr<IForm> create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store = nullptr,
                                    const CObjectStoreList& fieldStores = {});

    virtual shared_ptr<IForm> clone() = 0;
    virtual shared_ptr<IFormField> findField(uint64_t id) = 0; // at any depth; or null

    // The fields above, the nearest first. They throw for what isn't in the form.
    virtual Fields getParentFields(const shared_ptr<IFormField>& field) = 0;
    virtual Fields getParentFields(const shared_ptr<IAnnotationReference>& widget) = 0;

    // What holds for a widget: its own entries, else those of the nearest field that has any.
    virtual IFieldEntries::eFieldType getFieldType(const shared_ptr<IWidgetAnnotation>& widget) = 0; // throws: none
    virtual uint32_t getFieldFlags(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Texts getValue(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Texts getDefaultValue(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual CEDLString getDefaultAppearance(const shared_ptr<IWidgetAnnotation>& widget) = 0; // or the form's
    virtual IFieldEntries::eQuadding getQuadding(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Options getOptions(const shared_ptr<IWidgetAnnotation>& widget) = 0;
    virtual IFieldEntries::Texts getValue(const shared_ptr<IFormField>& field) = 0;
    virtual IFieldEntries::Texts getDefaultValue(const shared_ptr<IFormField>& field) = 0;

    // Viewers are to draw the fields anew.
    virtual bool getNeedAppearances() = 0;
    virtual void setNeedAppearances(bool need) = 0;
    virtual std::vector<CXFAPacket> getXFAPackets() = 0;
    virtual void setXFAPackets(const std::vector<CXFAPacket>& packets) = 0;

    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0; // its own
    // Of a form as it was read: the store, its own or a field's, that has the object; or null.
    virtual shared_ptr<IPDFObjectStore> findStore(const shared_ptr<IPDFReference>& reference) = 0;
    // For writing: a copy of its store that names the stores of its fields, which are appended to the list.
    virtual shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) = 0;
};

} // namespace DrunVexa
