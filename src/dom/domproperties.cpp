#include "dom/domproperties.h"

#include "dom/nodes/domnode.h"
#include "dom/sharedvalue.h"

#include "controller/edlerror.h"

#include <algorithm>

namespace DIZ {

namespace {

// Keys that an entry keeps as a number: the renderer asks for them at every painted node.
struct KnownKey {
    int32_t id;
    std::string_view text;
};
constexpr KnownKey knownKeys[] = {
    {1, nodekey::renderingIntent},      {2, nodekey::blackPointCompensation}, {3, nodekey::clipGroup},
    {7, nodekey::xlAdaptiveHalftoning}, {8, nodekey::xlColorTrapping},        {9, nodekey::xlHalftoneMethod},
    {10, nodekey::xlNeutralAxis},
};

// 0 for all others.
int32_t getKeyID(std::string_view key) {
    if (key == nodekey::deviceParams)
        throwError(errBadArguments);
    for (const KnownKey& known : knownKeys)
        if (known.text == key)
            return known.id;
    return 0;
}

} // namespace

std::string_view CEDLNodeProperties::Entry::key() const {
    if (!keyId)
        return name;
    for (const KnownKey& known : knownKeys)
        if (known.id == keyId)
            return known.text;
    throwError(errUndefined);
}

const CEDLNodeProperties::Entry* CEDLNodeProperties::findEntry(std::string_view key) const {
    int32_t id = getKeyID(key);
    for (const Entry& entry : m_entries)
        if (entry.keyId == id && (id || entry.name == key))
            return &entry;
    return nullptr;
}

const PValue* CEDLNodeProperties::find(std::string_view key) const {
    const Entry* entry = findEntry(key);
    return entry ? &entry->value : nullptr;
}

CEDLNodeProperties::List CEDLNodeProperties::share(Entries entries, uint64_t userData) {
    using Recent = CRecentObjects<const CEDLNodeProperties>;
    const auto isSame = [&](const CEDLNodeProperties& known) {
        return known.m_userData == userData && known.m_entries == entries;
    };
    if (List same = Recent::find(isSame))
        return same;
    // Only lists of numbers are remembered, so that no object lives longer than its node.
    const bool holdsNumbers = std::ranges::all_of(entries, [](const Entry& entry) {
        const PValue::Kind kind = entry.value.kind();
        return kind == PValue::boolean || kind == PValue::integer || kind == PValue::real;
    });
    List list = new CEDLNodeProperties(std::move(entries), userData);
    if (holdsNumbers)
        Recent::add(list);
    return list;
}

CEDLNodeProperties::List CEDLNodeProperties::with(const List& before, std::string_view key, const PValue& value) {
    const int32_t id = getKeyID(key);
    const Entry* entry = before ? before->findEntry(key) : nullptr;
    Entries entries;
    if (before) {
        entries.reserve(before->m_entries.size() + !entry);
        entries = before->m_entries;
    }
    if (entry)
        entries[size_t(entry - before->m_entries.data())].value = value;
    else
        entries.push_back({value, id, id ? CEDLString() : CEDLString(key)});
    return share(std::move(entries), before ? before->m_userData : 0);
}

CEDLNodeProperties::List CEDLNodeProperties::without(const List& before, std::string_view key) {
    const Entry* entry = before ? before->findEntry(key) : nullptr;
    if (!entry)
        return before;
    Entries entries = before->m_entries;
    entries.erase(entries.begin() + (entry - before->m_entries.data()));
    return share(std::move(entries), before->m_userData);
}

CEDLNodeProperties::List CEDLNodeProperties::withUserData(const List& before, uint64_t userData) {
    return share(before ? before->m_entries : Entries(), userData);
}

// Keys one after another, as the two stores hand them out.
class CEDLNodeProperties::CEDLNodePropertiesEnum : public IInputEnumRC<CEDLString> {
public:
    explicit CEDLNodePropertiesEnum(List list) : m_list(std::move(list)) {}
    uint32_t getCount() const override { return uint32_t(m_list->m_entries.size()); }
    void reset() override { m_position = 0; }
    bool getNext(CEDLString* key) override {
        if (m_position >= getCount())
            return false;
        if (key)
            *key = m_list->m_entries[m_position].key();
        ++m_position;
        return true;
    }

private:
    const List m_list;
    size_t m_position = 0;
};

shared_ptr<IInputEnumRC<CEDLString>> CEDLNodeProperties::createEnumerator() const {
    return new CRCObjectSingle<CEDLNodePropertiesEnum>(List(this));
}

namespace {

// The enumerator has copies of the keys, so the set may change meanwhile.
class CEDLPropertiesEnum : public IInputEnumRC<CEDLString> {
public:
    explicit CEDLPropertiesEnum(std::vector<CEDLString> keys) : m_keys(std::move(keys)) {}
    uint32_t getCount() const override { return uint32_t(m_keys.size()); }
    void reset() override { m_position = 0; }
    bool getNext(CEDLString* key) override {
        if (m_position >= m_keys.size())
            return false;
        if (key)
            *key = m_keys[m_position];
        ++m_position;
        return true;
    }

private:
    std::vector<CEDLString> m_keys;
    size_t m_position = 0;
};

} // namespace

shared_ptr<IInputEnumRC<CEDLString>> CEDLProperties::createEnumerator() const {
    std::vector<CEDLString> keys;
    keys.reserve(m_table.size());
    m_table.forEach([&](const CEDLString& key, const PValue&) { keys.push_back(key); });
    return new CRCObjectSingle<CEDLPropertiesEnum>(std::move(keys));
}

static int32_t getNumber(const IDOMNode& node, std::string_view key, uint32_t last, const char* badFormat,
                         const char* badValue) {
    PValue value;
    if (!node.hasProperties() || !node.getProperty(key, value))
        return -1;
    if (value.kind() != PValue::integer)
        throwError(errGeneral, badFormat);
    if (uint32_t(value.getInt()) > last)
        throwError(errGeneral, badValue);
    return value.getInt();
}

static void setNumber(IDOMNode& node, std::string_view key, int32_t value) {
    if (value == -1)
        node.removeProperty(key);
    else
        node.setProperty(key, PValue(value));
}

bool isPropertySet(const IDOMNode& node, std::string_view key, bool unlessGiven) {
    PValue value;
    if (!node.hasProperties() || !node.getProperty(key, value))
        return unlessGiven;
    return value.getBool() || value.getInt() != 0;
}

eRenderingIntent getRenderingIntent(const IDOMNode& node) {
    return eRenderingIntent(getNumber(node, nodekey::renderingIntent, eIntentAbsoluteColorimetric,
                                      "Internal Error: Unexpected format for RenderingIntent property",
                                      "Internal Error: Unexpected value for RenderingIntent property"));
}

void setRenderingIntent(IDOMNode& node, eRenderingIntent intent) { setNumber(node, nodekey::renderingIntent, intent); }

eBlackPointCompensation getBlackPointCompensation(const IDOMNode& node) {
    return eBlackPointCompensation(getNumber(node, nodekey::blackPointCompensation, eBPCOff,
                                             "Internal Error: Unexpected format for BlackPointComppensation property",
                                             "Internal Error: Unexpected value for BlackPointComppensation property"));
}

void setBlackPointCompensation(IDOMNode& node, eBlackPointCompensation mode) {
    setNumber(node, nodekey::blackPointCompensation, mode);
}

} // namespace DIZ
