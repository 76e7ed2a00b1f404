// Where links, outline entries and actions lead, and the links of a page.
#pragma once

#include "dom/domcollection.h"

#include <optional>

namespace DIZ {

// Values: built once, then shared. No locks.
class IDOMTarget : public IEDLObject {
public:
    virtual eTargetType getTargetType() const = 0;
};

class IDOMExternalTarget : public IDOMTarget {
public:
    virtual CEDLString getURI() const = 0;
    virtual void setURI(const CEDLString& uri) = 0;
    virtual bool getIsMap() const = 0; // the place of the click is passed with the URI
    virtual void setIsMap(bool isMap) = 0;
};

class IDOMInternalTarget : public IDOMTarget {
public:
    virtual DOMid getTargetID() const = 0;
    virtual void setTargetID(DOMid id) = 0;
};

class IDOMPageTarget : public IDOMTarget {
public:
    virtual uint32_t getPageNumber() const = 0; // from 1
    virtual void setPageNumber(uint32_t number) = 0;
};

class IDOMPageRectTarget : public IDOMTarget {
public:
    // The destinations of PDF, with the edges that each uses.
    enum eFitType : uint32_t {
        eFitNone = 0,
        eFitXYZ, // left, top, zoom
        eFit,
        eFitH, // top
        eFitV, // left
        eFitR, // all
        eFitB,
        eFitBH, // top
        eFitBV, // left
    };
    virtual DOMid getPageID() const = 0;
    virtual void setPageID(DOMid id) = 0;
    virtual eFitType getFitType() const = 0;
    virtual void setFitType(eFitType type) = 0;
    virtual double getZoom() const = 0; // 0: as it is
    virtual void setZoom(double zoom) = 0;
    // In the page's units. Nothing: as it is.
    virtual std::optional<double> getLeft() const = 0;
    virtual void setLeft(std::optional<double> left) = 0;
    virtual std::optional<double> getTop() const = 0;
    virtual void setTop(std::optional<double> top) = 0;
    virtual std::optional<double> getRight() const = 0;
    virtual void setRight(std::optional<double> right) = 0;
    virtual std::optional<double> getBottom() const = 0;
    virtual void setBottom(std::optional<double> bottom) = 0;
};

// Opens a file.
class IDOMActionLaunch : public IDOMTarget {
public:
    virtual CEDLWString getFile() const = 0;
    virtual void setFile(const CEDLWString& file) = 0;
    virtual CEDLWString getLaunchString2() const = 0; // these three are only kept
    virtual void setLaunchString2(const CEDLWString& text) = 0;
    virtual CEDLWString getLaunchString3() const = 0;
    virtual void setLaunchString3(const CEDLWString& text) = 0;
    virtual CEDLWString getLaunchString4() const = 0;
    virtual void setLaunchString4(const CEDLWString& text) = 0;
    virtual int32_t getNewWindow() const = 0;
    virtual void setNewWindow(int32_t newWindow) = 0;
};

// Several actions, one after another.
class IDOMActionArray : public IDOMTarget {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMTarget>>> getTargets() = 0;
    virtual uint32_t getTargetCount() const = 0;
    virtual void clearTargets() = 0;
    virtual bool appendTarget(const shared_ptr<IDOMTarget>& target) = 0;
};

// The DOMids that a page links to, each once.
class IDOMPageLinkManager : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<DOMid>> createEnumerator() = 0;
    virtual uint32_t getCount() const = 0;
    virtual void clear() = 0;
    virtual bool hasLink(DOMid id) const = 0;
    virtual bool addLink(DOMid id) = 0;    // false when it is there
    virtual bool removeLink(DOMid id) = 0; // false when it isn't
};

} // namespace DIZ
