// The document's bookmarks: a tree of entries.
#pragma once

#include "common/pdfobjects/pdfobjectstore.h"
#include "dom/domcollection.h"

#include <memory>
#include <optional>

namespace DIZ {

// One bookmark. Outlines have no lock: one thread builds them, and then they are only read.
class IDOMOutlineEntry : public IEDLObject {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLWString language = u"und";
        std::shared_ptr<const CEDLWString> title; // Copies share it. Null stands for an empty one.
        shared_ptr<IDOMTarget> target;
        // The root is the bookmark's action as a PDF file has it, if the target doesn't say all of that.
        shared_ptr<DrunVexa::IPDFObjectStore> sourceAction;
        shared_ptr<IDOMColor> color;
        int32_t styleFlags = 0; // The value 1 means italic and 2 bold, as in PDF.
        bool open = true;       // An open entry shows its children.
        // The element of the document's logical structure that the bookmark stands for.
        std::optional<DrunVexa::CPDFFarReference> structureElement;
        shared_ptr<IRCObject> extra; // An object of the caller's, which the SDK only keeps.
    };
    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0;
    virtual CEDLWString getTitle() const = 0;
    virtual void setTitle(const CEDLWString& title) = 0;
    virtual shared_ptr<IDOMTarget> getTarget() const = 0;
    virtual void setTarget(const shared_ptr<IDOMTarget>& target) = 0; // The source's action goes.
    virtual shared_ptr<DrunVexa::IPDFObjectStore> getSourceAction() const = 0;
    virtual void setSourceAction(const shared_ptr<DrunVexa::IPDFObjectStore>& action) = 0;
    virtual shared_ptr<IDOMColor> getColor() const = 0;
    virtual void setColor(const shared_ptr<IDOMColor>& color) = 0;
    virtual int32_t getStyleFlags() const = 0;
    virtual void setStyleFlags(int32_t flags) = 0;
    virtual bool isOpen() const = 0;
    virtual void setOpen(bool open) = 0;
    virtual std::optional<DrunVexa::CPDFFarReference> getStructureElement() const = 0;
    virtual void setStructureElement(const std::optional<DrunVexa::CPDFFarReference>& element) = 0;
    virtual shared_ptr<IRCObject> getExtra() const = 0;
    virtual void setExtra(const shared_ptr<IRCObject>& extra) = 0;
    eDOMNodeType getOutlineType() const { return eNodeOutlineEntry; }
};

// A node of the outline's tree. removeChild returns false if canEdit does, and for a child that has no entry. A node
// can't be inserted below itself.
class IDOMOutlineTreeNode : public IEDLTreeNode<shared_ptr<IDOMOutlineEntry>> {
public:
    bool isValid() const { return true; } // Every node is valid, with an entry or without.
    // Returns true if the entries of all ancestors are open, up to the first ancestor that has no entry.
    virtual bool canEdit() const = 0;
};

using IDOMOutlineTree = IEDLTree<shared_ptr<IDOMOutlineEntry>>;

// The root of the outline's tree has no entry; the top-level bookmarks are its children.
class IDOMOutline : public IEDLObject {
public:
    struct Data : CClassParams {
        CEDLWString language;
    };
    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0;
    virtual shared_ptr<IDOMOutlineTree> getTree() const = 0;
    eDOMNodeType getOutlineType() const { return eNodeOutline; }
};

// This number grows whenever a bookmark of any outline gets another title, target or place, or its target leads to
// another page. What was found out about an outline holds as long as the number stays the same.
uint64_t getOutlineRevision();
void countOutlineChange();

} // namespace DIZ
