// These are the labels of a document's pages. Each label holds for a range that begins at some page.
#pragma once

#include "drunvexa/pagelabel.h"
#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

class IPDFObjectStore;

// The labels have no lock; their owner serialises access.
class IPageLabels : public DIZ::IRCObject {
public:
    // The store's root is the top of the /PageLabels number tree, which is read when it is first needed. Without a
    // store the set starts empty.
    static shared_ptr<IPageLabels> create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);

    virtual void setPageLabel(uint32_t page, const shared_ptr<IPageLabel>& label) = 0;
    // Returns a copy of the range's label whose start value is this page's number, or null for a page before the first
    // range.
    virtual shared_ptr<IPageLabel> getPageLabel(uint32_t page) = 0;
    // Returns the catalogue's /PageLabels entry, or null if the pages are simply numbered from 1.
    virtual shared_ptr<IPDFDictionary> getPageLabelsDictionary() = 0;
};

} // namespace DrunVexa
