// Markup Compatibility: how documents say which foreign markup a reader may ignore, and which it must know.
#pragma once

#include "common/support/dizname.h"

#include <cstdint>
#include <vector>

namespace DIZ {

// This class tracks what the control attributes of the open elements say, and the prefixes that are in scope.
class DizMarkupCompatibility {
public:
    explicit DizMarkupCompatibility(const DizName* const& understood) : m_understood(understood) {}

    static bool isCompatibilityNamespace(DizName namespaceUri);
    // Control attributes are "Ignorable", "ProcessContent" and their like.
    static bool isControlAttribute(DizName localName);
    void readControlAttribute(DizName localName, const char* value, uint32_t depth);
    // Checks, once the element's attributes are read, that all it preserves or unwraps is ignorable here.
    void checkContext(uint32_t depth) const;
    void endElement(uint32_t depth);
    void clear();

    // A namespace that isn't understood must be ignorable, or else it is an error.
    bool isUnderstood(DizName namespaceUri) const;
    bool isIgnorable(DizName namespaceUri) const;
    bool keepsAttribute(DizName namespaceUri, DizName localName) const;
    bool unwrapsElement(DizName namespaceUri, DizName localName) const;
    // Tells whether the element at this depth had an Ignorable attribute.
    bool hasIgnorable(uint32_t depth) const;

    // A null prefix stands for the default namespace. A null namespace ends an earlier binding.
    struct Binding {
        DizName prefix, namespaceUri;
    };
    void startNamespace(DizName prefix, DizName namespaceUri) { m_bindings.push_back({prefix, namespaceUri}); }
    void endNamespace(DizName prefix);
    // Returns the declarations in scope, the innermost last.
    const std::vector<Binding>& getBindings() const { return m_bindings; }
    // Returns null for a prefix that isn't in scope.
    DizName findNamespace(std::string_view prefix) const;
    // Returns the namespaces of a list of prefixes. An unknown prefix throws errPrefixUndefined.
    std::vector<DizName> readPrefixes(std::string_view value) const;

private:
    struct Item {
        DizName namespaceUri;
        DizName localName; // Null matches any name.
    };
    struct Context {
        uint32_t depth = 0;
        bool ignorableRead = false;
        std::vector<DizName> declared;  // These are all that the Ignorable attribute names.
        std::vector<DizName> ignorable; // It holds only those of them that the client doesn't understand.
        std::vector<Item> processContent, preserveElements, preserveAttributes;
    };

    DizName resolvePrefix(std::string_view prefix) const;
    void readQualifiedNames(std::string_view value, std::vector<Item>& items) const;
    static bool contains(const std::vector<Item>& items, DizName namespaceUri, DizName localName);

    const DizName* const& m_understood;
    std::vector<Context> m_contexts; // The innermost is last.
    std::vector<Binding> m_bindings; // The innermost is last.
};

} // namespace DIZ
