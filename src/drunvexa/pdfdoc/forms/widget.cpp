// Widgets: the annotations that show the fields of a form.
#include "drunvexa/pdfdoc/annotations/annotationcommon.h"
#include "drunvexa/pdfdoc/forms/fieldappearances.h"
#include "drunvexa/pdfdoc/forms/fieldentries.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A detached set of values: changes made here reach a widget only when the object is given to
// setAppearanceCharacteristics, which stores the result of makeDictionary.
class CWidgetAppearanceCharacteristics : public IWidgetAppearanceCharacteristics {
public:
    CWidgetAppearanceCharacteristics(IEDLClassFactory* factory, CPDFWidgetLook look)
        : m_factory(factory), m_look(std::move(look)) {}

    int32_t getRotation() const override { return m_look.rotation; }
    void setRotation(int32_t degrees) override {
        // Negative angles and those beyond a full turn pass if they are multiples of 90, and are
        // kept as given: -90 stays -90.
        if (degrees % 90)
            throwError(errBadArguments);
        m_look.rotation = degrees;
    }
    shared_ptr<IDOMColor> getBorderColor() const override { return m_look.borderColor; }
    void setBorderColor(const shared_ptr<IDOMColor>& color) override { m_look.borderColor = checked(color); }
    shared_ptr<IDOMColor> getBackgroundColor() const override { return m_look.backgroundColor; }
    void setBackgroundColor(const shared_ptr<IDOMColor>& color) override { m_look.backgroundColor = checked(color); }
    CEDLString getNormalCaption() const override { return m_look.normalCaption; }
    void setNormalCaption(const CEDLString& caption) override { m_look.normalCaption = caption; }
    CEDLString getRolloverCaption() const override { return m_look.rolloverCaption; }
    void setRolloverCaption(const CEDLString& caption) override { m_look.rolloverCaption = caption; }
    CEDLString getAlternateCaption() const override { return m_look.alternateCaption; }
    void setAlternateCaption(const CEDLString& caption) override { m_look.alternateCaption = caption; }
    shared_ptr<IPDFDictionary> makeDictionary() const override { return makeWidgetLookDictionary(m_factory, m_look); }

private:
    // Null passes, and means that there is no such color. The result refers to the argument, so it
    // is to be copied before the call ends.
    static const shared_ptr<IDOMColor>& checked(const shared_ptr<IDOMColor>& color) {
        if (color && !isDeviceColor(*color))
            throwError(errBadArguments);
        return color;
    }

    IEDLClassFactory* const m_factory;
    CPDFWidgetLook m_look;
};

// In the order of eHighlightMode.
constexpr std::string_view highlightModes[] = {"N", "I", "O", "P", "T"};

// A widget keeps its state in the entries of its dictionary. The getters here read them anew at
// each call, and the setters write them back.
class CWidgetAnnotation : public CAnnotationCommon<CFieldEntries<IWidgetAnnotation>> {
public:
    void createBasicAppearances(const shared_ptr<IForm>& form, const CEDLString& onState,
                                const shared_ptr<IDOMFont>& font, uint32_t faceIndex, float captionSize) override {
        CEDLLock lock(m_lock);
        addFieldAppearances(
            {getFactory(), shared_ptr<IWidgetAnnotation>(this), form, onState, font, faceIndex, captionSize});
    }

    double getUserUnit() override { return m_userUnit; }

    // The characteristics turn, too: by them viewers draw the field anew when its value changes.
    void rotate(uint16_t degrees, double pageWidth, double pageHeight) override {
        CEDLLock lock(m_lock);
        CAnnotationCommon::rotate(degrees, pageWidth, pageHeight);
        // An annotation that stays upright keeps its characteristics, since its content doesn't
        // turn with the page.
        if (!degrees || annotationStaysUpright(*this))
            return;
        const shared_ptr<IPDFDictionary> given = getDictionaryEntry("MK");
        // The new angle goes into a clone, which then replaces the entry through setObject. A
        // widget without characteristics gets a dictionary just for the angle.
        const auto turned = given ? dynamicCast<IPDFDictionary>(given->clone()) : IPDFDictionary::create(getFactory());
        const int32_t rotation = given ? getInteger("R", 0, given) : 0;
        // Adding 720 keeps the sum from being negative for turns of up to 360 degrees, even if the
        // old angle is negative. From 0, a turn by 90 gives 630 % 360 = 270. From -90 it gives 540
        // % 360 = 180.
        turned->put("R", IPDFInteger::create((rotation % 360 - degrees + 720) % 360));
        setObject("MK", turned);
    }

    eHighlightMode getHighlightMode() override {
        // The position in the table is the mode's value. A missing or unknown name counts as
        // invert, which is the default in PDF.
        const auto found = std::ranges::find(highlightModes, getNameEntry("H"));
        return found == std::end(highlightModes) ? eHighlightInvert : eHighlightMode(found - highlightModes);
    }
    void setHighlightMode(eHighlightMode mode) override {
        // The mode is used as an index into the table below, so the range has to be tested first.
        if (mode < eHighlightNone || mode > eHighlightToggle)
            throwError(errBadArguments);
        setNameEntry("H", CEDLString(highlightModes[mode]), "I");
    }
    shared_ptr<IWidgetAppearanceCharacteristics> getAppearanceCharacteristics() override {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFDictionary> dictionary = getDictionaryEntry("MK");
        // Null tells a widget without characteristics from one whose characteristics are merely at
        // their defaults.
        if (!dictionary)
            return nullptr;
        return new CRCObjectSingle<CWidgetAppearanceCharacteristics>(
            getFactory(), readWidgetLook(getFactory(), *dictionary, getResolver()));
    }
    void setAppearanceCharacteristics(const shared_ptr<IWidgetAppearanceCharacteristics>& characteristics) override {
        setObject("MK", characteristics ? characteristics->makeDictionary() : nullptr);
    }
    int32_t getTopIndex() override { return getInteger("TI", 0); }
    void setTopIndex(int32_t index) override { setInteger("TI", index, 0); }
    std::vector<uint32_t> getSelectedIndices() override {
        CEDLLock lock(m_lock);
        std::vector<uint32_t> indices;
        const shared_ptr<IPDFArray> array = getArrayEntry("I");
        // Elements may be references, so each is resolved. Those that aren't integers or are
        // negative are passed over: [0 -1 3] gives 0 and 3.
        for (uint32_t i = 0; array && i < array->getLength(); ++i)
            if (const auto index = dynamicCast<IPDFInteger>(resolve(array->get(i))); index && index->getValue() >= 0)
                indices.push_back(uint32_t(index->getValue()));
        return indices;
    }
    void setSelectedIndices(const std::vector<uint32_t>& indices) override {
        std::vector<shared_ptr<IPDFObject>> elements;
        for (const uint32_t index : indices)
            elements.push_back(IPDFInteger::create(int32_t(index)));
        setArray("I", elements);
    }
    shared_ptr<IPDFDictionary> getAction() override { return getDictionaryEntry("A"); }
    void setAction(const shared_ptr<IPDFDictionary>& action) override { setObject("A", action); }
    shared_ptr<IPDFDictionary> getAdditionalActions() override { return getDictionaryEntry("AA"); }
    void setAdditionalActions(const shared_ptr<IPDFDictionary>& actions) override { setObject("AA", actions); }

private:
    void finishCopy(CAnnotationCommon& copy) const override { copy.setInheritedFieldType(getInheritedFieldType()); }
    void writeParent(IPDFDictionary& dictionary, const shared_ptr<IPDFObject>& parent) override {
        // Without a parent an old entry has to go, or the dictionary would still point to a field
        // that the widget has left.
        if (parent)
            dictionary.put("Parent", parent);
        else
            dictionary.remove("Parent");
    }
};

} // namespace

shared_ptr<IWidgetAppearanceCharacteristics> IWidgetAppearanceCharacteristics::create(IEDLClassFactory* factory) {
    // The object keeps the factory as a plain pointer for makeDictionary, so null is refused here,
    // and the factory must outlive the object.
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<CWidgetAppearanceCharacteristics>(factory, CPDFWidgetLook());
}

shared_ptr<IAnnotation> loadWidget(const CAnnotationOrigin& origin) {
    return loadAnnotation<CWidgetAnnotation>(origin);
}

} // namespace DrunVexa
