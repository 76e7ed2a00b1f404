// A page while transforms work on it.
#pragma once

#include "controller/ircobject.h"
#include "dom/domtypes.h"

namespace DrunVexa {

using DIZ::shared_ptr;

class IPage;

// The content of an unedited page may be its source's own, so transforms get a copy, which becomes the page's content
// with the first change. Content that was loaded only for the edit, and stayed as it was, is released at the end.
class CPageEdit {
public:
    explicit CPageEdit(const shared_ptr<IPage>& page);
    CPageEdit(const CPageEdit&) = delete;
    CPageEdit& operator=(const CPageEdit&) = delete;
    ~CPageEdit();

    IPage& getPage() const { return *m_page; }
    // The caller must not change this content.
    shared_ptr<DIZ::IDOMFixedPage> getContent() const;
    // The caller may edit this content in place, and reports a change by calling setContent.
    shared_ptr<DIZ::IDOMFixedPage> getEditableContent(DIZ::IEDLClassFactory* factory);
    // Anything but a fixed page throws errUndefined.
    void setContent(const shared_ptr<DIZ::IDOMNode>& content);

private:
    shared_ptr<IPage> m_page;
    bool m_wasLoaded;
    shared_ptr<DIZ::IDOMFixedPage> m_copy; // equal to the content of the unedited page
};

} // namespace DrunVexa
