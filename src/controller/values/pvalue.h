// PValue: the tagged value of property tables.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"

#include <concepts>
#include <variant>

namespace DIZ {

// This pairs an object with a name, such as a namespace with a local name in it.
struct CNamedObject {
    shared_ptr<IRCObject> object;
    CEDLWString name;
    bool operator==(const CNamedObject&) const = default;
};

class PValue {
    using Value = std::variant<std::monostate, bool, int32_t, double, CEDLWString, void*, shared_ptr<IRCObject>,
                               CNamedObject, shared_ptr<IEDLObject>, CEDLVector<CEDLWString>>;

public:
    // Each kind is the index of its type in m_value.
    enum Kind { empty, boolean, integer, real, text, pointer, counted, named, object, textList };

    PValue() = default;
    explicit PValue(std::same_as<bool> auto value) : m_value(std::in_place_index<boolean>, value) {}
    explicit PValue(int32_t value) : m_value(std::in_place_index<integer>, value) {}
    explicit PValue(double value) : m_value(std::in_place_index<real>, value) {}
    explicit PValue(CEDLWString value) : m_value(std::in_place_index<text>, std::move(value)) {}
    explicit PValue(const char16_t* value) : m_value(std::in_place_index<text>, value) {}
    explicit PValue(void* value) : m_value(std::in_place_index<pointer>, value) {}
    explicit PValue(shared_ptr<IRCObject> value) : m_value(std::in_place_index<counted>, std::move(value)) {}
    explicit PValue(CNamedObject value) : m_value(std::in_place_index<named>, std::move(value)) {}
    explicit PValue(shared_ptr<IEDLObject> value) : m_value(std::in_place_index<object>, std::move(value)) {}
    explicit PValue(CEDLVector<CEDLWString> value) : m_value(std::in_place_index<textList>, std::move(value)) {}

    Kind kind() const { return Kind(m_value.index()); }
    void clear() { *this = PValue(); }

    // A value of another kind reads as false, 0, empty or null.
    bool getBool() const { return get<boolean>(); }
    int32_t getInt() const { return get<integer>(); }
    double getDouble() const { return get<real>(); }
    const CEDLWString& getWideString() const { return get<text>(); }
    void* getPointer() const { return get<pointer>(); }
    const shared_ptr<IRCObject>& getCounted() const { return get<counted>(); }
    const CNamedObject& getObjectString() const { return get<named>(); }
    const shared_ptr<IEDLObject>& getObject() const { return get<object>(); }
    const CEDLVector<CEDLWString>& getTextList() const { return get<textList>(); }

    // This number is copied and compared along with the value.
    int32_t extra = 0;

    bool operator==(const PValue&) const = default;

private:
    template<Kind kind> const std::variant_alternative_t<kind, Value>& get() const {
        static const std::variant_alternative_t<kind, Value> none{};
        const auto* value = std::get_if<kind>(&m_value);
        return value ? *value : none;
    }

    Value m_value;
};

} // namespace DIZ
