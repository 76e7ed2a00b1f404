/*
 * Validates children as they arrive, without storing them: a bit mask records which names of the
 * sequence have occurred, and a counter and a flag describe the group. Call checkChild for each
 * child in document order, then checkComplete once at the end, since only then can a missing child
 * be noticed.
 */
#include "common/support/childvalidation.h"

#include "controller/edlerror.h"

#include <algorithm>

namespace DIZ {

using Count = DizChildRules::Count;

// A name that stands in both lists counts as one of the sequence. Tolerated names,
// AlternateContent among them, change neither mask nor counter.
void CChildValidation::checkChild(DizName name) {
    static const DizName alternateContent = dizInternName("AlternateContent");
    const std::vector<DizName>& sequence = m_rules->sequence;
    if (const auto at = std::ranges::find(sequence, name); at != sequence.end())
        checkSequenced(size_t(at - sequence.begin()), name);
    else if (std::ranges::count(m_rules->group, name))
        checkGrouped(name);
    else if (m_rules->count != Count::any && (name != alternateContent || m_rules->count == Count::choicesThenFallback))
        throwError(errInvalidElement, m_parentName->text, name->text);
}

// After the shift, bit 0 stands for this name and the higher bits for later ones. If only the
// second name has occurred, the mask is 2: the first gives 2, a broken order, the second gives 1,
// a repetition, and the third gives 0. The mask limits a sequence to 32 names.
void CChildValidation::checkSequenced(size_t position, DizName name) {
    if (m_groupCount > 0)
        throwError(errBrokenSequence, m_parentName->text);
    const uint32_t fromHereOn = m_seenInSequence >> position;
    if (fromHereOn & 1)
        throwError(errRepeatedElement, m_parentName->text, name->text);
    if (fromHereOn)
        throwError(errBrokenSequence, m_parentName->text);
    m_seenInSequence |= 1u << position;
}

void CChildValidation::checkGrouped(DizName name) {
    const Count count = m_rules->count;
    if (count == Count::choicesThenFallback) {
        const bool isFallback = name == m_rules->group.back();
        if (m_fallbackSeen && isFallback)
            throwError(errRepeatedElement, m_parentName->text, name->text);
        if (m_fallbackSeen)
            throwError(errFallbackBeforeChoice);
        m_fallbackSeen = isFallback;
        // The fallback isn't counted, so checkComplete still demands a choice when there is only a
        // fallback.
        if (isFallback)
            return;
    }
    if (++m_groupCount == 1)
        return;
    if (count == Count::zeroOrOne || count == Count::one)
        throwError(errRepeatedElement, m_parentName->text, name->text);
    if (count == Count::oneOfGroup)
        throwError(errSeveralSubElements, m_parentName->text);
}

void CChildValidation::checkComplete() const {
    if (const DizName required = m_rules->required) {
        const auto position = std::ranges::find(m_rules->sequence, required) - m_rules->sequence.begin();
        if (!(m_seenInSequence >> position & 1))
            throwError(errMissingElement, m_parentName->text, required->text);
    }
    const Count count = m_rules->count;
    // This has to come before the return below, because a single child is too few as well.
    if (count == Count::twoOrMore && m_groupCount < 2)
        throwError(errTooFewElements, m_parentName->text, 2, m_rules->group.front()->text);
    if (m_groupCount > 0)
        return;
    if (count == Count::oneOfGroup)
        throwError(errMissingSubElement, m_parentName->text);
    if (count == Count::one || count == Count::oneOrMore || count == Count::choicesThenFallback)
        throwError(errMissingElement, m_parentName->text, m_rules->group.front()->text);
}

} // namespace DIZ
