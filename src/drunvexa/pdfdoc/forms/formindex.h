// The index tells where each field and widget stands in a form's tree. Forms may have thousands of them, and every
// inherited entry is looked up along the path from one of them to the top.
#pragma once

#include "drunvexa/form.h"

#include <map>
#include <mutex>

namespace DrunVexa {

// Fields don't know their forms, so each is given the indexes that list it, and reports its changes to them. A holder
// is the field above, or null for the form itself. The index's lock is taken after those of form and fields.
class CFormIndex {
public:
    using Field = shared_ptr<IFormField>;

    // If something is added in two places, the first one counts.
    void addField(const Field& field, const Field& holder);
    void addWidget(const CPDFFarReference& widget, const Field& holder);
    void removeWidget(const CPDFFarReference& widget, const Field& holder);

    // Any other change marks the index stale, and the form then makes a new one.
    void markStale();
    bool isStale() const;

    // If a path is given, it receives the fields above, the nearest first. An unknown field gives null.
    Field findField(uint64_t id, IFieldHolder::Fields* path) const;
    bool findWidget(const CPDFFarReference& widget, IFieldHolder::Fields* path) const;

private:
    struct CPlace {
        Field field, holder;
    };
    void climbLocked(Field holder, IFieldHolder::Fields* path) const;

    mutable std::mutex m_lock;
    bool m_isStale = false;
    std::map<uint64_t, CPlace> m_fields;
    std::multimap<CPDFFarReference, Field> m_holdersOfWidgets;
};

} // namespace DrunVexa
