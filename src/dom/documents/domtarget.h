// Where links, outline entries and actions lead, and the links of a page.
#pragma once

#include "dom/domcollection.h"

#include <optional>

namespace DIZ {

// A target is built once and then shared, so it has no lock.
class IDOMTarget : public IEDLObject {
public:
    virtual eTargetType getTargetType() const = 0;
};

// Leads to a URI outside the document.
class IDOMExternalTarget : public IDOMTarget {
public:
    virtual CEDLString getURI() const = 0;
    virtual void setURI(const CEDLString& uri) = 0;
    virtual bool getIsMap() const = 0; // If true, the position of the click is appended to the URI.
    virtual void setIsMap(bool isMap) = 0;
    // If true, the place that the URI's fragment names is listed under a PDF name in the other file, and not under a
    // string. PDF keeps the two apart.
    virtual bool isPlacePDFName() const = 0;
    virtual void setPlacePDFName(bool isPDFName) = 0;
    // Says whether another file opens in a window of its own. Without a value, that is left to the viewer.
    virtual std::optional<bool> getNewWindow() const = 0;
    virtual void setNewWindow(std::optional<bool> newWindow) = 0;
};

// Leads to an object of the document, which is named by its ID in the catalogue.
class IDOMInternalTarget : public IDOMTarget {
public:
    virtual DOMid getTargetID() const = 0;
    virtual void setTargetID(DOMid id) = 0;
};

// Leads to a whole page.
class IDOMPageTarget : public IDOMTarget {
public:
    virtual uint32_t getPageIndex() const = 0; // Pages are counted from 1.
    virtual void setPageIndex(uint32_t number) = 0;
    // The page that a document's own link leads to. It may have another number in the output, or be missing there. With
    // 0, the number is that of the output.
    virtual DOMid getPageID() const = 0;
    virtual void setPageID(DOMid id) = 0;
};

// Leads to a view of a page, as a PDF destination does.
class IDOMPageRectTarget : public IDOMTarget {
public:
    // These are the kinds of PDF destination.
    enum eFitType : uint32_t {
        eFitNone = 0,
        eFitXYZ, // This kind uses the left and top edges and the zoom. New targets have it.
        eFit,
        eFitH, // This kind uses the top edge.
        eFitV, // This kind uses the left edge.
        eFitR, // This kind uses all four edges.
        eFitB,
        eFitBH, // This kind uses the top edge.
        eFitBV, // This kind uses the left edge.
    };
    virtual DOMid getPageID() const = 0;
    virtual void setPageID(DOMid id) = 0;
    virtual eFitType getFitType() const = 0;
    virtual void setFitType(eFitType type) = 0;
    virtual double getZoom() const = 0; // A zoom of 0 keeps the viewer's magnification.
    virtual void setZoom(double zoom) = 0;
    // The edges are in page units. An edge without a value keeps the viewer's position.
    virtual std::optional<double> getLeft() const = 0;
    virtual void setLeft(std::optional<double> left) = 0;
    virtual std::optional<double> getTop() const = 0;
    virtual void setTop(std::optional<double> top) = 0;
    virtual std::optional<double> getRight() const = 0;
    virtual void setRight(std::optional<double> right) = 0;
    virtual std::optional<double> getBottom() const = 0;
    virtual void setBottom(std::optional<double> bottom) = 0;
    // Tells whether the edges count from the corner that the page had in its file, so that the place stays the same
    // when the page gets another media box. Otherwise they count from the corner that it has now, which is the default.
    virtual bool countsFromSourceCorner() const = 0;
    virtual void setCountsFromSourceCorner(bool counts) = 0;
};

// A launch action opens a file.
class IDOMActionLaunch : public IDOMTarget {
public:
    virtual CEDLWString getFile() const = 0;
    virtual void setFile(const CEDLWString& file) = 0;
    // The three further strings are stored for callers; the SDK doesn't read them.
    virtual CEDLWString getLaunchString2() const = 0;
    virtual void setLaunchString2(const CEDLWString& text) = 0;
    virtual CEDLWString getLaunchString3() const = 0;
    virtual void setLaunchString3(const CEDLWString& text) = 0;
    virtual CEDLWString getLaunchString4() const = 0;
    virtual void setLaunchString4(const CEDLWString& text) = 0;
    virtual int32_t getNewWindow() const = 0; // 0 opens the file in the viewer's window, and 1 in a new one.
    virtual void setNewWindow(int32_t newWindow) = 0;
};

// An action array performs several actions, one after another.
class IDOMActionArray : public IDOMTarget {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMTarget>>> getTargets() = 0;
    virtual uint32_t getTargetCount() const = 0;
    virtual void clearTargets() = 0;
    virtual bool appendTarget(const shared_ptr<IDOMTarget>& target) = 0;
};

// Holds the DOMids that a page links to, each of them once.
class IDOMPageLinkManager : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<DOMid>> createEnumerator() = 0;
    virtual uint32_t getCount() const = 0;
    virtual void clear() = 0;
    virtual bool hasLink(DOMid id) const = 0;
    virtual bool addLink(DOMid id) = 0;    // Returns false if the link is there already.
    virtual bool removeLink(DOMid id) = 0; // Returns false if there is no such link.
};

} // namespace DIZ
