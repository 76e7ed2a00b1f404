/*
 * Opens an edit on a page and lets a single transform work on it.
 */
#include "transforms/framework/transform.h"

#include "transforms/pageedit.h"

namespace DrunVexa {

void ITransform::transformPage(const shared_ptr<IPage>& page, bool content, bool annotations) {
    CPageEdit edit(page);
    applyToPage(edit, content, annotations);
}

} // namespace DrunVexa
