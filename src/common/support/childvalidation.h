// Which children an XML element may have, how many and in which order. Only local names are compared.
#pragma once

#include "common/support/dizname.h"

#include <cstdint>
#include <vector>

namespace DIZ {

// The rules of one kind of element: first the sequence, then the group. They are constants, shared by all its
// instances.
struct DizChildRules {
    enum class Count {
        zeroOrMore,
        zeroOrOne,
        one,        // of a group with one name
        oneOfGroup, // of any of the names
        oneOrMore,
        twoOrMore,
        choicesThenFallback, // the group is {"Choice", "Fallback"}
        asForOwner,          // a chosen alternative: its children count as those of the element around the alternatives
    };
    std::vector<DizName> sequence = {}; // each at most once, in this order
    DizName required = nullptr;         // the name in the sequence that may not be left out
    std::vector<DizName> group = {};
    Count count = Count::zeroOrMore;
};

// Watches the children of one open element. A violation is thrown.
class CChildValidation {
public:
    // The rules must outlive it.
    CChildValidation(DizName parentName, const DizChildRules& rules) : m_parentName(parentName), m_rules(&rules) {}

    void checkChild(DizName name);
    // The element ends.
    void checkComplete() const;

    DizChildRules::Count getCount() const { return m_rules->count; }

private:
    void checkSequenced(size_t position, DizName name);
    void checkGrouped(DizName name);

    DizName m_parentName; // for messages
    const DizChildRules* m_rules;
    uint32_t m_seenInSequence = 0; // a bit for each position
    uint32_t m_groupCount = 0;
    bool m_fallbackSeen = false;
};

} // namespace DIZ
