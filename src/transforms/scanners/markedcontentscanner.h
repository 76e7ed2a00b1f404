// Keeps a document's structure tree and the marked content of its pages in step while the pages are written.
#pragma once

#include "transforms/framework/transform.h"

#include <vector>

namespace DrunVexa {

class IPDFFarReference;
class IStructure;

// Registers the marked content of each page and form in the parent tree and sets their "StructParents" and
// "StructParent"; marks, forms and annotations that the tree doesn't know lose their place in it. Run it over content
// and annotations, on one thread at a time.
class IMarkedContentScanner : public ITransform {
public:
    using References = std::vector<shared_ptr<IPDFFarReference>>;

    // The structure may be null.
    static shared_ptr<IMarkedContentScanner> create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IStructure>& structure,
                                                    const shared_ptr<IAbort>& abort = nullptr);

    // Both functions return what has been found since they were last called, as often as it was found. This one returns
    // the objects in the source that property lists and the dictionaries of forms and images refer to.
    virtual References takeFarReferences() = 0;
    // Returns the objects that the forms themselves were in their source.
    virtual References takeFormObjectReferences() = 0;
};

} // namespace DrunVexa
