// This implements the entries that form fields and widgets have in common, over a dictionary in a store.
#pragma once

#include "drunvexa/annotation.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

namespace DrunVexa {

// This holds the code that doesn't depend on the interface. CFieldEntries below joins the two.
class CFieldDictionary : public CObjectStoreDictImplementation {
public:
    using Entries = IFieldEntries;

    // The inherited type comes from the fields above. If the dictionary has no type of its own, it decides whether a
    // value is written as a name or as text.
    void setInheritedFieldType(std::optional<Entries::eFieldType> type);
    std::optional<Entries::eFieldType> getInheritedFieldType() const;

protected:
    std::optional<Entries::eFieldType> readFieldType() const;
    std::optional<Entries::Texts> readTexts(const char* key) const;
    void writeTexts(const char* key, const Entries::Texts& texts);
    void writeValue(const Entries::Texts& texts);
    std::optional<Entries::Options> readOptions() const;
    void writeOptions(const Entries::Options& options);

private:
    std::optional<Entries::eFieldType> m_inheritedType;
};

std::optional<IFieldEntries::eFieldType> fieldTypeFromName(std::string_view name);

template<class Interface> class CFieldEntries : public Interface, public CFieldDictionary {
public:
    std::optional<Entries::eFieldType> getFieldType() override { return readFieldType(); }
    std::optional<uint32_t> getFieldFlags() override {
        const auto flags = DIZ::dynamicCast<IPDFInteger>(getObject("Ff"));
        return flags ? std::optional(uint32_t(flags->getValue())) : std::nullopt;
    }
    void setFieldFlags(uint32_t flags) override { setObject("Ff", IPDFInteger::create(int32_t(flags))); }
    CEDLString getPartialName() override { return getTextString("T"); }
    void setPartialName(const CEDLString& name) override { setTextString("T", name); }
    CEDLString getAlternateName() override { return getTextString("TU"); }
    void setAlternateName(const CEDLString& name) override { setTextString("TU", name); }
    std::optional<Entries::Texts> getValue() override { return readTexts("V"); }
    void setValue(const Entries::Texts& value) override { writeValue(value); }
    std::optional<Entries::Texts> getDefaultValue() override { return readTexts("DV"); }
    void setDefaultValue(const Entries::Texts& value) override { writeTexts("DV", value); }
    std::optional<CEDLString> getDefaultAppearance() override {
        return getObject("DA") ? std::optional(getTextString("DA")) : std::nullopt;
    }
    void setDefaultAppearance(const CEDLString& appearance) override { setTextString("DA", appearance); }
    std::optional<Entries::eQuadding> getQuadding() override {
        const int32_t value = getInteger("Q", -1);
        return value >= 0 && value <= Entries::eRight ? std::optional(Entries::eQuadding(value)) : std::nullopt;
    }
    void setQuadding(std::optional<Entries::eQuadding> quadding) override {
        setInteger("Q", quadding ? int32_t(*quadding) : -1, -1);
    }
    std::optional<Entries::Options> getOptions() override { return readOptions(); }
    void setOptions(const Entries::Options& options) override { writeOptions(options); }
    void removeActions() override {
        DIZ::CEDLLock lock(m_lock);
        removeKey("A");
        removeKey("AA");
    }
};

} // namespace DrunVexa
