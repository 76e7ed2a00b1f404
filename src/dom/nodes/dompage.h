// The page: root of what is drawn on one sheet side. Units are 1/96 inch, y runs down.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

// Every operation of its own takes the page's lock.
class IDOMFixedPage : public IDOMJobTkOwner {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        double width = 0;
        double height = 0;
        Rect bleedBox = emptyRect; // empty: not set, as for the others
        Rect contentBox = emptyRect;
        Rect cropBox = emptyRect;
        Rect trimBox = emptyRect;
        CEDLWString language;
        bool contentSkipped = false; // init leaves this and the ticket alone
        shared_ptr<IRCObject> auxiliaryObject;
        shared_ptr<IDOMJobTk> jobTicket;
        shared_ptr<IDOMImage> thumbnail;
        shared_ptr<IDOMTransparencyGroup> pageGroup;
    };

    // Both sizes above 0, else error 501.
    static shared_ptr<IDOMFixedPage> create(IEDLClassFactory* factory, double width, double height);

    virtual void setWidth(double width) = 0; // not negative
    virtual double getWidth() const = 0;
    virtual void setHeight(double height) = 0;
    virtual double getHeight() const = 0;
    virtual Rect getContentBox() const = 0; // PDF's art box
    virtual void setContentBox(const Rect& box) = 0;
    virtual Rect getBleedBox() const = 0;
    virtual void setBleedBox(const Rect& box) = 0;
    virtual Rect getCropBox() const = 0;
    virtual void setCropBox(const Rect& box) = 0;
    virtual Rect getTrimBox() const = 0;
    virtual void setTrimBox(const Rect& box) = 0;
    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0;
    // How the page as a whole is composited; null when nothing was said.
    virtual shared_ptr<IDOMTransparencyGroup> getPageGroup() const = 0;
    virtual void setPageGroup(const shared_ptr<IDOMTransparencyGroup>& group) = 0;
    virtual shared_ptr<IRCObject> getAuxiliaryObject() const = 0;
    virtual void setAuxiliaryObject(const shared_ptr<IRCObject>& object) = 0;
    virtual shared_ptr<IDOMImage> getThumbnail() const = 0;
    virtual void setThumbnail(const shared_ptr<IDOMImage>& thumbnail) = 0;

    // Made on the first call.
    virtual shared_ptr<IDOMPageLinkManager> getPageLinkManager() = 0;
    // The PDF document's, reached through the annotation manager or the fixed document; or null.
    virtual shared_ptr<CPDFMetadataStorage> getPDFMetadataStorage() = 0;
    // Looked up in the metadata storage until there is one; or null.
    virtual shared_ptr<IDOMPageAnnotationManager> getAnnotationManager() = 0;
    virtual void setAnnotationManager(const shared_ptr<IDOMPageAnnotationManager>& manager) = 0;
    virtual void setClassFactory(IEDLClassFactory* factory) = 0;
    virtual shared_ptr<IDOMFixedDocument> getFixedDocument() const = 0;
    // The page's object in its PDF document. The DOMid becomes the page's user data.
    virtual shared_ptr<DrunVexa::IPDFReference> getPDFReference() const = 0;
    virtual void setPDFReference(const shared_ptr<DrunVexa::IPDFReference>& reference, DOMid id) = 0;
    // Set by a reader that delivered the page without reading its content.
    virtual void setContentSkipped(bool skipped) = 0;
    virtual bool isContentSkipped() const = 0;
};

} // namespace DIZ
