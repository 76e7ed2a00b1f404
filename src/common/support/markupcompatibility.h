// Markup Compatibility: how documents say which foreign markup a reader may ignore, and which it must know.
#pragma once

#include "common/support/dizname.h"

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
    struct Binding {
        DizName prefix, namespaceUri;
    };
    void startNamespace(DizName prefix, DizName namespaceUri) { m_bindings.push_back({prefix, namespaceUri}); }
    void endNamespace(DizName prefix);
    // The declarations in scope, the innermost last.
    const std::vector<Binding>& getBindings() const { return m_bindings; }
    // Null for a prefix that isn't in scope.
    DizName findNamespace(std::string_view prefix) const;
    // The namespaces of a list of prefixes; throws errPrefixUndefined.
    std::vector<DizName> readPrefixes(std::string_view value) const;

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

    DizName resolvePrefix(std::string_view prefix) const;
    void readQualifiedNames(std::string_view value, std::vector<Item>& items) const;
    static bool contains(const std::vector<Item>& items, DizName namespaceUri, DizName localName);

    const DizName* const& m_understood;
    std::vector<Context> m_contexts; // the innermost last
    std::vector<Binding> m_bindings; // the innermost last
};

} // namespace DIZ
