/*
 * Keeps the markup compatibility declarations of the open XML elements and answers from them
 * whether a namespace is ignorable, an attribute is kept or an element is unwrapped.
 * readControlAttribute() puts an element's declarations in a context marked with its depth,
 * checkContext() tests them, and endElement() removes them. These three queries search the whole
 * stack, so a declaration also holds for everything inside its element. Prefixes are resolved as
 * soon as they are read, so an element's namespaces must be bound before its control attributes
 * are read.
 */
#include "common/support/markupcompatibility.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <iterator>

namespace DIZ {

namespace {

constexpr std::string_view whiteSpace = " \t\n\r";

std::string_view skipWhiteSpace(std::string_view text) {
    // In blank or empty text nothing is found, and the minimum turns npos into the full length,
    // which leaves an empty view.
    text.remove_prefix(std::min(text.find_first_not_of(whiteSpace), text.size()));
    return text;
}

struct ControlNames {
    DizName ignorable = dizInternName("Ignorable");
    DizName mustUnderstand = dizInternName("MustUnderstand");
    DizName processContent = dizInternName("ProcessContent");
    DizName preserveElements = dizInternName("PreserveElements");
    DizName preserveAttributes = dizInternName("PreserveAttributes");
};

// The names are interned at the first call rather than during static initialization, whose order
// across source files isn't fixed.
const ControlNames& controlNames() {
    static const ControlNames names;
    return names;
}

} // namespace

bool DizMarkupCompatibility::isCompatibilityNamespace(DizName namespaceUri) {
    static const DizName name = dizInternName("http://schemas.openxmlformats.org/markup-compatibility/2006");
    return namespaceUri == name;
}

bool DizMarkupCompatibility::isControlAttribute(DizName localName) {
    const ControlNames& names = controlNames();
    return localName == names.ignorable || localName == names.mustUnderstand || localName == names.processContent ||
           localName == names.preserveElements || localName == names.preserveAttributes;
}

// A name that isn't one of the first four is taken for PreserveAttributes, so the caller must pass
// only names that isControlAttribute() accepts.
void DizMarkupCompatibility::readControlAttribute(DizName localName, const char* value, uint32_t depth) {
    const ControlNames& names = controlNames();
    // The first control attribute of an element opens its context and the others add to it.
    // Elements without such attributes have none, so the depths on the stack may have gaps.
    if (m_contexts.empty() || m_contexts.back().depth != depth)
        m_contexts.emplace_back().depth = depth;
    Context& context = m_contexts.back();

    if (localName == names.ignorable) {
        context.ignorableRead = true;
        // `declared` keeps the whole list for checkContext(), while `ignorable` gets only what
        // isn't understood. So ProcessContent may name an understood namespace without an error,
        // though that namespace is never ignored.
        context.declared = readPrefixes(value);
        std::ranges::copy_if(context.declared, std::back_inserter(context.ignorable),
                             [this](DizName name) { return !isUnderstood(name); });
    } else if (localName == names.mustUnderstand) {
        // Nothing is stored for this attribute: the first namespace that isn't understood throws
        // at once.
        for (DizName name : readPrefixes(value))
            if (!isUnderstood(name))
                throwError(errNamespace, name->text);
    } else if (localName == names.processContent) {
        readQualifiedNames(value, context.processContent);
    } else if (localName == names.preserveElements) {
        readQualifiedNames(value, context.preserveElements);
    } else {
        readQualifiedNames(value, context.preserveAttributes);
    }
}

// Call this after the last control attribute of the element, since Ignorable may stand behind the
// attributes that depend on it.
void DizMarkupCompatibility::checkContext(uint32_t depth) const {
    // Without a list of what is understood, nothing counts as ignorable.
    if (!m_understood || m_contexts.empty() || m_contexts.back().depth != depth)
        return;
    const Context& context = m_contexts.back();
    // A namespace in the other lists must be declared ignorable on the same element. A declaration
    // further out doesn't count.
    const auto check = [&](const std::vector<Item>& items, EDLErrorCode error) {
        for (const Item& item : items)
            if (std::find(context.declared.begin(), context.declared.end(), item.namespaceUri) ==
                context.declared.end())
                throwError(error, item.namespaceUri->text);
    };
    check(context.preserveAttributes, errPreserveItems);
    check(context.preserveElements, errPreserveItems);
    check(context.processContent, errProcessContent);
}

// Must be called at the end of each element that has a context. A context left behind would be
// taken over by the next element of the same depth.
void DizMarkupCompatibility::endElement(uint32_t depth) {
    if (!m_contexts.empty() && m_contexts.back().depth == depth)
        m_contexts.pop_back();
}

void DizMarkupCompatibility::clear() {
    m_contexts.clear();
    m_bindings.clear();
}

// The list ends with a null. Without a list everything counts as understood, so MustUnderstand
// can't fail and no namespace becomes ignorable.
bool DizMarkupCompatibility::isUnderstood(DizName namespaceUri) const {
    if (!m_understood)
        return true;
    for (const DizName* name = m_understood; *name; ++name)
        if (*name == namespaceUri)
            return true;
    return false;
}

bool DizMarkupCompatibility::isIgnorable(DizName namespaceUri) const {
    return std::any_of(m_contexts.begin(), m_contexts.end(), [=](const Context& context) {
        return std::find(context.ignorable.begin(), context.ignorable.end(), namespaceUri) != context.ignorable.end();
    });
}

bool DizMarkupCompatibility::keepsAttribute(DizName namespaceUri, DizName localName) const {
    return std::any_of(m_contexts.begin(), m_contexts.end(), [=](const Context& context) {
        return contains(context.preserveAttributes, namespaceUri, localName);
    });
}

bool DizMarkupCompatibility::unwrapsElement(DizName namespaceUri, DizName localName) const {
    return std::any_of(m_contexts.begin(), m_contexts.end(), [=](const Context& context) {
        return contains(context.processContent, namespaceUri, localName);
    });
}

// Unlike the queries above, this looks only at the element itself. It is true even if the
// attribute was empty or named only understood namespaces.
bool DizMarkupCompatibility::hasIgnorable(uint32_t depth) const {
    return !m_contexts.empty() && m_contexts.back().depth == depth && m_contexts.back().ignorableRead;
}

void DizMarkupCompatibility::endNamespace(DizName prefix) {
    // The search runs from the back, so the innermost binding of the prefix goes and an outer one
    // holds again. An unknown prefix changes nothing.
    const auto at = std::find_if(m_bindings.rbegin(), m_bindings.rend(),
                                 [=](const Binding& binding) { return binding.prefix == prefix; });
    // The base of a reverse iterator points one behind its element, so the iterator is moved on by
    // one before it is converted.
    if (at != m_bindings.rend())
        m_bindings.erase(std::next(at).base());
}

// The innermost binding wins. Bindings without a prefix are passed over, so a default namespace
// can't be named in these lists. The texts are compared because the prefix comes straight from an
// attribute's value and isn't interned.
DizName DizMarkupCompatibility::findNamespace(std::string_view prefix) const {
    const auto at = std::find_if(m_bindings.rbegin(), m_bindings.rend(), [=](const Binding& binding) {
        return binding.prefix && binding.prefix->text == prefix;
    });
    return at == m_bindings.rend() ? nullptr : at->namespaceUri;
}

// A prefix bound to a null namespace counts as undefined too.
DizName DizMarkupCompatibility::resolvePrefix(std::string_view prefix) const {
    const DizName namespaceUri = findNamespace(prefix);
    if (!namespaceUri)
        throwError(errPrefixUndefined, prefix);
    return namespaceUri;
}

// Blanks around and between the prefixes are skipped, and an empty value gives an empty list.
std::vector<DizName> DizMarkupCompatibility::readPrefixes(std::string_view value) const {
    std::vector<DizName> namespaces;
    for (value = skipWhiteSpace(value); !value.empty(); value = skipWhiteSpace(value)) {
        const size_t length = std::min(value.find_first_of(whiteSpace), value.size());
        namespaces.push_back(resolvePrefix(value.substr(0, length)));
        value.remove_prefix(length);
    }
    return namespaces;
}

// Reads a list such as "a:b c :*". Blanks may stand before a colon, but not after it.
void DizMarkupCompatibility::readQualifiedNames(std::string_view value, std::vector<Item>& items) const {
    for (value = skipWhiteSpace(value); !value.empty(); value = skipWhiteSpace(value)) {
        const size_t prefixLength = std::min(value.find_first_of(" \t\n\r:"), value.size());
        const std::string_view prefix = value.substr(0, prefixLength);
        // Skipping blanks here is what allows "c :*". After the colon nothing is skipped, so "c:
        // d" has an empty name and throws.
        value = skipWhiteSpace(value.substr(prefixLength));
        // This refuses ":b", which has no prefix, and "a b", where no colon follows the a.
        if (prefix.empty() || !value.starts_with(':'))
            throwError(errUndefined);
        value.remove_prefix(1);
        const size_t nameLength = std::min(value.find_first_of(whiteSpace), value.size());
        const std::string_view name = value.substr(0, nameLength);
        if (name.empty())
            throwError(errUndefined);
        // The name "*" is stored as null, which contains() matches with every local name of the
        // namespace. The name runs to the next blank, so a second colon would become part of it.
        items.push_back({resolvePrefix(prefix), name == "*" ? nullptr : dizInternName(name)});
        value.remove_prefix(nameLength);
    }
}

bool DizMarkupCompatibility::contains(const std::vector<Item>& items, DizName namespaceUri, DizName localName) {
    return std::any_of(items.begin(), items.end(), [=](const Item& item) {
        return item.namespaceUri == namespaceUri && (!item.localName || item.localName == localName);
    });
}

} // namespace DIZ
