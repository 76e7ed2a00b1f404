// AlternateContent: the first Choice whose namespaces are all understood, or else the Fallback, stands in its place.
// None of the three has a context, so their content belongs to the element around them.
#include "drunvexa/xpsin/xpsprocessor.h"

#include <algorithm>

namespace DIZ {

namespace {

using Count = DizChildRules::Count;

int32_t startAlternateContent(DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
    static const DizChildRules rules{.group = {xpsNames().Choice, xpsNames().Fallback},
                                     .count = Count::choicesThenFallback};
    // No attribute is asked for before finish, as this element has none of its own.
    CAttributeReader(name, ns, list).finish();
    // One flag per open AlternateContent, so a nested one doesn't disturb the choice of the one
    // around it. endAlternateContent takes it off again.
    CXPSProcessor::of(parser).alternativeChosen.push_back(false);
    parser.pushChildValidation(name, rules);
    return 0;
}

void endAlternateContent(DizXMLParser& parser, DizName, DizName) {
    CXPSProcessor::of(parser).alternativeChosen.pop_back();
}

bool understandsAll(const DizMarkupCompatibility& compatibility, const char* prefixes) {
    const std::vector<DizName> namespaces = compatibility.readPrefixes(prefixes);
    // An empty Requires would otherwise count as understood, because all_of is true for an empty
    // list.
    if (namespaces.empty())
        throwError(errUndefined);
    return std::ranges::all_of(namespaces, [&](DizName required) { return compatibility.isUnderstood(required); });
}

int32_t startAlternative(DizXMLParser& parser, DizName name, DizName ns, const DizXMLAttributes& list) {
    static const DizChildRules rules{.count = Count::asForOwner};
    const XPSNames& names = xpsNames();
    CAttributeReader attributes(name, ns, list);
    // Null prefixes stand for Fallback from here on.
    const char* prefixes = name == names.Choice ? attributes.requiredText(names.Requires) : nullptr;
    attributes.finish();
    // Comparing pointers, not text, finds the very attribute that requiredText returned.
    for (const DizXMLAttribute& attribute : list)
        if (attribute.value == prefixes && attribute.prefixed)
            throwError(errPrefixedAttribute, name->text, names.Requires->text);

    std::vector<bool>& chosen = CXPSProcessor::of(parser).alternativeChosen;
    // Returning -1 passes over the element. With a first Choice that isn't understood, a second
    // that is, and a Fallback, the results are -1, 0 and -1. Once one is chosen, the Requires of
    // later ones isn't resolved. An element outside AlternateContent finds the stack empty and is
    // passed over too.
    if (chosen.empty() || chosen.back() || (prefixes && !understandsAll(parser.getCompatibility(), prefixes)))
        return -1;
    chosen.back() = true;
    parser.pushChildValidation(name, rules);
    return 0;
}

} // namespace

XPSElements versioningElements() {
    const XPSNames& names = xpsNames();
    return {
        {names.AlternateContent, startAlternateContent, endAlternateContent},
        {names.Choice, startAlternative},
        {names.Fallback, startAlternative},
    };
}

} // namespace DIZ
