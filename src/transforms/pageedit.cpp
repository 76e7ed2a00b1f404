/*
 * Lends a page's content to transforms, cloning it once and keeping that copy until new content is
 * set.
 */
#include "transforms/pageedit.h"

#include "controller/edlerror.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/page.h"

using namespace DIZ;

namespace DrunVexa {

// The initializer tests page itself because it runs before the check in the body.
CPageEdit::CPageEdit(const shared_ptr<IPage>& page) : m_page(page), m_wasLoaded(page && page->hasContent()) {
    if (!page)
        throwError(errBadArguments);
}

CPageEdit::~CPageEdit() {
    if (!m_wasLoaded && !m_page->isEdited())
        m_page->releaseContent();
}

shared_ptr<IDOMFixedPage> CPageEdit::getContent() const { return m_page->getContent(); }

shared_ptr<IDOMFixedPage> CPageEdit::getEditableContent(IEDLClassFactory* factory) {
    if (m_page->isEdited())
        return m_page->editContent();
    if (!m_copy)
        m_copy = dynamicCast<IDOMFixedPage>(m_page->getContent()->cloneTree(factory));
    return m_copy;
}

void CPageEdit::setContent(const shared_ptr<IDOMNode>& content) {
    const shared_ptr<IDOMFixedPage> page = dynamicCast<IDOMFixedPage>(content);
    if (!page)
        throwError(errUndefined);
    m_page->setContent(page);
    // The copy may now be the page's own content or out of date, so getEditableContent must not
    // return it as a fresh one.
    m_copy.reset();
}

} // namespace DrunVexa
