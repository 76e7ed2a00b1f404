// Markup Compatibility: how documents say which foreign markup a reader may ignore, and which it must know. And
// validators, by which the reader checks what an element contains.
#pragma once

#include "common/support/dizname.h"
#include "controller/ircobject.h"

#include <cstdint>
#include <vector>

namespace DIZ {

// What the control attributes of the open elements say, and the prefixes they say it with.
class DizMarkupCompatibility {
public:
    explicit DizMarkupCompatibility(const DizName* const& understood) : m_understood(understood) {}

    static bool isCompatibilityNamespace(DizName namespaceUri);
    // "Ignorable" and its like.
    static bool isControlAttribute(DizName localName);
    void readControlAttribute(DizName localName, const char* value, uint32_t depth);
    // When the element's attributes are read: nothing may be preserved or unwrapped that isn't ignorable here.
    void checkContext(uint32_t depth) const;
    void endElement(uint32_t depth);
    void clear();

    // A namespace that isn't understood is one of these, or an error.
    bool isUnderstood(DizName namespaceUri) const;
    bool isIgnorable(DizName namespaceUri) const;
    bool keepsAttribute(DizName namespaceUri, DizName localName) const;
    bool unwrapsElement(DizName namespaceUri, DizName localName) const;
    // An Ignorable attribute of this element was read.
    bool hasIgnorable(uint32_t depth) const;

    // Null prefix: the default namespace. Null namespace: none any more.
    void startNamespace(DizName prefix, DizName namespaceUri) { m_bindings.push_back({prefix, namespaceUri}); }
    void endNamespace(DizName prefix);

private:
    struct Item {
        DizName namespaceUri;
        DizName localName; // null for any
    };
    struct Context {
        uint32_t depth = 0;
        bool ignorableRead = false;
        std::vector<DizName> ignorable; // only those that the client doesn't understand
        std::vector<Item> processContent, preserveElements, preserveAttributes;
    };
    struct Binding {
        DizName prefix, namespaceUri;
    };

    DizName resolvePrefix(std::string_view prefix) const;
    std::vector<DizName> readPrefixes(std::string_view value) const;
    void readQualifiedNames(std::string_view value, std::vector<Item>& items) const;
    static bool contains(const std::vector<Item>& items, DizName namespaceUri, DizName localName);

    const DizName* const& m_understood;
    std::vector<Context> m_contexts; // the innermost last
    std::vector<Binding> m_bindings; // the innermost last
};

// Watches the children of one element. A failure is thrown.
class CChildValidation : public IRCObject {
public:
    explicit CChildValidation(DizName parentName) : m_parentName(parentName) {}
    // index: how many children the element had before.
    virtual void checkChild(uint32_t /*index*/, DizName /*name*/) {}
    // The element ends.
    virtual void checkComplete() {}

protected:
    const DizName m_parentName; // for messages
};

// Children in a fixed order, each at most once, before any others.
class CSequencedValidation : public CChildValidation {
public:
    CSequencedValidation(DizName parentName, std::vector<DizName> names);
    void markRequired(size_t position);
    void checkChild(uint32_t index, DizName name) override;
    void checkComplete() override;

private:
    struct Item {
        DizName name;
        bool seen = false, required = false;
    };
    std::vector<Item> m_items;
    uint32_t m_nextIndex = 0;
};

// What an element may contain. Several names may share a validator.
struct DizChildScope {
    struct Entry {
        DizName name; // null for any
        shared_ptr<CChildValidation> validator;
    };
    DizName elementName;
    uint32_t depth;
    std::vector<Entry> children;
    uint32_t childCount = 0; // so far
};

} // namespace DIZ
