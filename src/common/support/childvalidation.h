// Which children an XML element may have, how many and in which order. Only local names are compared.
#pragma once

#include "common/support/dizname.h"

#include <cstdint>
#include <vector>

namespace DIZ {

// The children of one kind of element are first those of the sequence, then those of the group. Rules are constants
// that all elements of the kind share.
struct DizChildRules {
    enum class Count {
        zeroOrMore,
        zeroOrOne,
        one,        // The group has one name, which occurs once.
        oneOfGroup, // One of the group's names occurs once.
        oneOrMore,
        twoOrMore,
        choicesThenFallback, // The group is {"Choice", "Fallback"}.
        any,                 // The element may also have children that the rules don't name.
        asForOwner, // The children of a chosen alternative count as those of the element around the alternatives.
    };
    std::vector<DizName> sequence = {}; // Each of these occurs at most once, in this order.
    DizName required = nullptr;         // This name of the sequence must not be left out.
    std::vector<DizName> group = {};
    Count count = Count::zeroOrMore;
};

// This class checks the children of one open element and throws at a violation.
class CChildValidation {
public:
    // The rules must outlive this object.
    CChildValidation(DizName parentName, const DizChildRules& rules) : m_parentName(parentName), m_rules(&rules) {}

    void checkChild(DizName name);
    // Checks at the element's end that no child is missing.
    void checkComplete() const;

    DizChildRules::Count getCount() const { return m_rules->count; }

private:
    void checkSequenced(size_t position, DizName name);
    void checkGrouped(DizName name);

    DizName m_parentName; // It is used in error messages.
    const DizChildRules* m_rules;
    uint32_t m_seenInSequence = 0; // It has one bit for each position.
    uint32_t m_groupCount = 0;
    bool m_fallbackSeen = false;
};

} // namespace DIZ
