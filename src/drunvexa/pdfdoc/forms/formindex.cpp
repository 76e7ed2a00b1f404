/*
 * Remembers for each added field its holder, and for each added widget the field that holds it,
 * and answers queries by climbing from holder to holder. A widget's holder is looked up among the
 * fields, so a field that holds something must have been added itself before a path is asked for.
 * One mutex guards both maps and the stale flag, and the field callbacks are never called under
 * it.
 */
#include "drunvexa/pdfdoc/forms/formindex.h"

namespace DrunVexa {

void CFormIndex::addField(const Field& field, const Field& holder) {
    const std::lock_guard lock(m_lock);
    // An id that is there already keeps its first place, since try_emplace changes nothing then.
    m_fields.try_emplace(field->getUniqueId(), CPlace{field, holder});
}

void CFormIndex::addWidget(const CPDFFarReference& widget, const Field& holder) {
    const std::lock_guard lock(m_lock);
    // Equal keys of a multimap stay in the order of insertion, so the first holder remains in
    // front for findWidget.
    m_holdersOfWidgets.emplace(widget, holder);
}

void CFormIndex::removeWidget(const CPDFFarReference& widget, const Field& holder) {
    const std::lock_guard lock(m_lock);
    // Pairs with other holders stay. If the first holder goes, the next one in line counts from
    // then on.
    for (auto [place, end] = m_holdersOfWidgets.equal_range(widget); place != end;)
        place = place->second == holder ? m_holdersOfWidgets.erase(place) : std::next(place);
}

void CFormIndex::markStale() {
    const std::lock_guard lock(m_lock);
    m_isStale = true;
}

bool CFormIndex::isStale() const {
    const std::lock_guard lock(m_lock);
    return m_isStale;
}

// The caller holds m_lock, which can't be taken twice. A holder that was never added makes at()
// throw.
void CFormIndex::climbLocked(Field holder, IFieldHolder::Fields* path) const {
    for (; path && holder; holder = m_fields.at(holder->getUniqueId()).holder)
        path->push_back(holder);
}

CFormIndex::Field CFormIndex::findField(uint64_t id, IFieldHolder::Fields* path) const {
    const std::lock_guard lock(m_lock);
    const auto found = m_fields.find(id);
    if (found == m_fields.end())
        return nullptr;
    climbLocked(found->second.holder, path);
    return found->second.field;
}

bool CFormIndex::findWidget(const CPDFFarReference& widget, IFieldHolder::Fields* path) const {
    const std::lock_guard lock(m_lock);
    const auto found = m_holdersOfWidgets.lower_bound(widget);
    // For an unknown widget lower_bound gives the next greater one, hence the second test.
    if (found == m_holdersOfWidgets.end() || found->first != widget)
        return false;
    // The path begins with the holder itself, and gets nothing for a widget right below the form.
    climbLocked(found->second, path);
    return true;
}

} // namespace DrunVexa
