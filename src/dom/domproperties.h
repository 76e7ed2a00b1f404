// Named values: the few that a node carries, and the larger sets of metadata and filters.
#pragma once

#include "dom/domcollection.h"
#include "dom/domtypes.h"

#include "controller/values/hashtable.h"
#include "controller/values/pvalue.h"

#include <vector>

namespace DIZ {

// These are the keys that the SDK itself puts on nodes.
namespace nodekey {
inline constexpr std::string_view renderingIntent = "RenderingIntent";
inline constexpr std::string_view blackPointCompensation = "BlackPointCompensation";
inline constexpr std::string_view clipGroup = "ClipGroup";
inline constexpr std::string_view xlAdaptiveHalftoning = "XlAdaptiveHalftoning";
inline constexpr std::string_view xlColorTrapping = "XlColorTrapping";
inline constexpr std::string_view xlHalftoneMethod = "XlHalftoneMethod";
inline constexpr std::string_view xlNeutralAxis = "XlNeutralAxis";
inline constexpr std::string_view objectRef = "ObjectRef";
inline constexpr std::string_view paintTransparent = "PaintTransparent";
inline constexpr std::string_view rendererColourManageAsText = "RendererColourManageAsText";
inline constexpr std::string_view ropGroup = "RopGroup";
inline constexpr std::string_view ropPaint = "RopPaint";
inline constexpr std::string_view ropSource = "RopSource";
inline constexpr std::string_view sourceTransparent = "SourceTransparent";
inline constexpr std::string_view rotate = "Rotate";
inline constexpr std::string_view pdfMetadata = "PDFMETADATA";
inline constexpr std::string_view extAttributes = "ExtAttributes";
// Marked content from the copy of a form's content has the MCID that it had in the form with this "ObjectRef".
inline constexpr std::string_view markedInForm = "MarkedInForm";
// This key is reserved: no node may carry it.
inline constexpr std::string_view deviceParams = "DeviceParams";
} // namespace nodekey

// The properties of one node, and its user data. A node has few, so they form a list, in the order in which the keys
// were first set. Thousands of consecutive marks carry the same few numbers; a list therefore never changes, and equal
// lists are shared.
class CEDLNodeProperties final : public IRCObject {
public:
    using List = shared_ptr<const CEDLNodeProperties>;

    // These return a list that differs from `before`, which may be null, in one value. They and find throw
    // errBadArguments for the key "DeviceParams".
    static List with(const List& before, std::string_view key, const PValue& value);
    static List without(const List& before, std::string_view key);
    static List withUserData(const List& before, uint64_t userData);

    uint64_t getUserData() const { return m_userData; }
    bool isEmpty() const { return m_entries.empty(); } // There may be user data all the same.

    // Returns null for an absent key.
    const PValue* find(std::string_view key) const;

    // The enumerator yields the keys.
    shared_ptr<IInputEnumRC<CEDLString>> createEnumerator() const;

    template<class F> void forEach(F&& visit) const {
        for (const Entry& entry : m_entries)
            visit(entry.key(), entry.value);
    }

private:
    class CEDLNodePropertiesEnum;
    struct Entry {
        std::string_view key() const;
        PValue value;
        int32_t keyId; // Well-known keys are stored as this number; it is 0 when the key is in `name`.
        CEDLString name;

        bool operator==(const Entry&) const = default;
    };
    using Entries = std::vector<Entry>;

    CEDLNodeProperties(Entries entries, uint64_t userData) : m_entries(std::move(entries)), m_userData(userData) {}
    const Entry* findEntry(std::string_view key) const;
    static List share(Entries entries, uint64_t userData);

    const Entries m_entries;
    const uint64_t m_userData;
};

// A property set of any size. Its keys are enumerated in no particular order.
class CEDLProperties {
public:
    CEDLProperties() = default;

    const PValue* find(std::string_view key) const { return m_table.find(key); }
    void set(const CEDLString& key, const PValue& value) { m_table.set(key, value); }
    // Returns the value that the key had, or an empty value.
    PValue remove(std::string_view key) { return m_table.remove(key); }
    uint32_t getCount() const { return m_table.size(); }

    shared_ptr<IInputEnumRC<CEDLString>> createEnumerator() const;

private:
    CHashTable<CEDLString, PValue> m_table;
};

// Tells whether the node has the property and its value is true, or a number other than 0.
bool isPropertySet(const IDOMNode& node, std::string_view key, bool unlessGiven);

// These read and write a node's own colour settings. eIntentNone and eBPCNone mean that the node has none, and setting
// them removes the property. The getters throw errGeneral if the stored value is of another kind or out of range.
eRenderingIntent getRenderingIntent(const IDOMNode& node);
void setRenderingIntent(IDOMNode& node, eRenderingIntent intent);
eBlackPointCompensation getBlackPointCompensation(const IDOMNode& node);
void setBlackPointCompensation(IDOMNode& node, eBlackPointCompensation mode);

} // namespace DIZ
