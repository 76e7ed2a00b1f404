// The labels of a document's pages, by ranges that begin at a page.
#pragma once

#include "drunvexa/pagelabel.h"
#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

class IPDFObjectStore;

// Its owner serialises access.
class IPageLabels : public DIZ::IRCObject {
public:
    // The store's root is the top of the document's number tree, which is read with the first question. Null: no labels
    // yet.
    static shared_ptr<IPageLabels> create(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store);

    virtual void setPageLabel(uint32_t page, const shared_ptr<IPageLabel>& label) = 0;
    // A copy, whose start value is this page's number. Null before the first range.
    virtual shared_ptr<IPageLabel> getPageLabel(uint32_t page) = 0;
    // For the catalogue; null when pages are just numbered from 1.
    virtual shared_ptr<IPDFDictionary> getPageLabelsDictionary() = 0;
};

} // namespace DrunVexa
