// Tells where each field and widget of a form stands. Forms have thousands of them, and every inherited entry is looked
// for along the way up from one.
#pragma once

#include "drunvexa/form.h"

#include <map>
#include <mutex>

namespace DrunVexa {

// Fields don't know their forms, so each is given the indexes that list it, and reports its changes to them. A holder
// is a field, or null for the form itself. Its lock is taken last.
class CFormIndex {
public:
    using Field = shared_ptr<IFormField>;

    // Of two places the first one counts.
    void addField(const Field& field, const Field& holder);
    void addWidget(const CPDFFarReference& widget, const Field& holder);
    void removeWidget(const CPDFFarReference& widget, const Field& holder);

    // After any other change the form makes a new index.
    void markStale();
    bool isStale() const;

    // The path, when there is one, gets the fields above, the nearest first.
    Field findField(uint64_t id, IFieldHolder::Fields* path) const; // or null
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
