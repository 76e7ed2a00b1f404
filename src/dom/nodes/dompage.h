// The page is the root of what is drawn on one side of a sheet. Its unit is 1/96 inch, and y runs down.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

// A lock guards the page's own attributes.
class IDOMFixedPage : public IDOMJobTkOwner {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        double width = 0;
        double height = 0;
        Rect bleedBox = emptyRect; // Each of the four boxes is empty if it isn't set.
        Rect contentBox = emptyRect;
        Rect cropBox = emptyRect;
        Rect trimBox = emptyRect;
        CEDLWString language;
        bool contentSkipped = false; // init ignores this field and jobTicket.
        shared_ptr<IRCObject> auxiliaryObject;
        shared_ptr<IDOMJobTk> jobTicket;
        shared_ptr<IDOMImage> thumbnail;
        shared_ptr<IDOMTransparencyGroup> pageGroup;
    };

    // Throws error 501 unless both sizes are above 0.
    static shared_ptr<IDOMFixedPage> create(IEDLClassFactory* factory, double width, double height);

    virtual void setWidth(double width) = 0; // Neither size may be negative.
    virtual double getWidth() const = 0;
    virtual void setHeight(double height) = 0;
    virtual double getHeight() const = 0;
    virtual Rect getContentBox() const = 0; // This is what PDF calls the art box.
    virtual void setContentBox(const Rect& box) = 0;
    virtual Rect getBleedBox() const = 0;
    virtual void setBleedBox(const Rect& box) = 0;
    virtual Rect getCropBox() const = 0;
    virtual void setCropBox(const Rect& box) = 0;
    virtual Rect getTrimBox() const = 0;
    virtual void setTrimBox(const Rect& box) = 0;
    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0;
    // The page group tells how the page as a whole is composited. It is null if the source doesn't say.
    virtual shared_ptr<IDOMTransparencyGroup> getPageGroup() const = 0;
    virtual void setPageGroup(const shared_ptr<IDOMTransparencyGroup>& group) = 0;
    virtual shared_ptr<IRCObject> getAuxiliaryObject() const = 0;
    virtual void setAuxiliaryObject(const shared_ptr<IRCObject>& object) = 0;
    virtual shared_ptr<IDOMImage> getThumbnail() const = 0;
    virtual void setThumbnail(const shared_ptr<IDOMImage>& thumbnail) = 0;

    // The manager is made by the first call.
    virtual shared_ptr<IDOMPageLinkManager> getPageLinkManager() = 0;
    // Returns the PDF behind the page, found through its annotation manager or its fixed document, or null.
    virtual shared_ptr<CPDFMetadataStorage> getPDFMetadataStorage() = 0;
    // If no manager was set, each call looks for one in the PDF behind the page. Returns null if there is none.
    virtual shared_ptr<IDOMPageAnnotationManager> getAnnotationManager() = 0;
    virtual void setAnnotationManager(const shared_ptr<IDOMPageAnnotationManager>& manager) = 0;
    virtual void setClassFactory(IEDLClassFactory* factory) = 0;
    virtual shared_ptr<IDOMFixedDocument> getFixedDocument() const = 0;
    // The reference names the page's object in its PDF. The setter also stores the ID as the page's user data.
    virtual shared_ptr<DrunVexa::IPDFReference> getPDFReference() const = 0;
    virtual void setPDFReference(const shared_ptr<DrunVexa::IPDFReference>& reference, DOMid id) = 0;
    // A reader sets this when it delivers the page without having read its content.
    virtual void setContentSkipped(bool skipped) = 0;
    virtual bool isContentSkipped() const = 0;
};

} // namespace DIZ
