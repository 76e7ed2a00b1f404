#include "dom/documents/domtarget.h"

#include "dom/domclassid.h"
#include "dom/domregister.h"
#include "dom/documents/domoutline.h"

namespace DIZ {

namespace {
// A target that leads somewhere may be a bookmark's. New ones aren't yet, and the links of each page make many.
void redirect(DOMid& place, DOMid id) {
    const bool isMoved = place && place != id;
    place = id;
    if (isMoved)
        countOutlineChange();
}
} // namespace

class CDOMExternalTarget : public IDOMExternalTarget {
public:
    const CClassID& getClassID() const override { return classid::CDOMExternalTarget; }
    eTargetType getTargetType() const override { return eTargetExternal; }
    CEDLString getURI() const override { return m_uri; }
    void setURI(const CEDLString& uri) override { m_uri = uri; }
    bool getIsMap() const override { return m_isMap; }
    void setIsMap(bool isMap) override { m_isMap = isMap; }
    bool isPlacePDFName() const override { return m_isPlacePDFName; }
    void setPlacePDFName(bool isPDFName) override { m_isPlacePDFName = isPDFName; }
    std::optional<bool> getNewWindow() const override { return m_newWindow; }
    void setNewWindow(std::optional<bool> newWindow) override { m_newWindow = newWindow; }

private:
    CEDLString m_uri;
    bool m_isMap = false;
    bool m_isPlacePDFName = false;
    std::optional<bool> m_newWindow;
};

class CDOMInternalTarget : public IDOMInternalTarget {
public:
    const CClassID& getClassID() const override { return classid::CDOMInternalTarget; }
    eTargetType getTargetType() const override { return eTargetInternal; }
    DOMid getTargetID() const override { return m_targetID; }
    void setTargetID(DOMid id) override { redirect(m_targetID, id); }

private:
    DOMid m_targetID = 0;
};

class CDOMPageTarget : public IDOMPageTarget {
public:
    const CClassID& getClassID() const override { return classid::CDOMPageTarget; }
    eTargetType getTargetType() const override { return eTargetPage; }
    uint32_t getPageIndex() const override { return m_pageNumber; }
    void setPageIndex(uint32_t number) override { m_pageNumber = number; }
    DOMid getPageID() const override { return m_pageID; }
    void setPageID(DOMid id) override { redirect(m_pageID, id); }

private:
    uint32_t m_pageNumber = 0;
    DOMid m_pageID = 0;
};

class CDOMPageRectTarget : public IDOMPageRectTarget {
public:
    const CClassID& getClassID() const override { return classid::CDOMPageRectTarget; }
    eTargetType getTargetType() const override { return eTargetPageRect; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        auto* target = dynamic_cast<IDOMPageRectTarget*>(copy.get());
        if (!target)
            return false;
        target->setPageID(m_pageID);
        target->setFitType(m_fitType);
        target->setZoom(m_zoom);
        target->setLeft(m_left);
        target->setTop(m_top);
        target->setRight(m_right);
        target->setBottom(m_bottom);
        target->setCountsFromSourceCorner(m_countsFromSourceCorner);
        return true;
    }

    DOMid getPageID() const override { return m_pageID; }
    void setPageID(DOMid id) override { redirect(m_pageID, id); }
    eFitType getFitType() const override { return m_fitType; }
    void setFitType(eFitType type) override { m_fitType = type; }
    double getZoom() const override { return m_zoom; }
    void setZoom(double zoom) override { m_zoom = zoom; }
    std::optional<double> getLeft() const override { return m_left; }
    void setLeft(std::optional<double> left) override { m_left = left; }
    std::optional<double> getTop() const override { return m_top; }
    void setTop(std::optional<double> top) override { m_top = top; }
    std::optional<double> getRight() const override { return m_right; }
    void setRight(std::optional<double> right) override { m_right = right; }
    std::optional<double> getBottom() const override { return m_bottom; }
    void setBottom(std::optional<double> bottom) override { m_bottom = bottom; }
    bool countsFromSourceCorner() const override { return m_countsFromSourceCorner; }
    void setCountsFromSourceCorner(bool counts) override { m_countsFromSourceCorner = counts; }

private:
    DOMid m_pageID = 0;
    eFitType m_fitType = eFitXYZ;
    double m_zoom = 0;
    std::optional<double> m_left, m_top, m_right, m_bottom;
    bool m_countsFromSourceCorner = false;
};

class CDOMActionLaunch : public IDOMActionLaunch {
public:
    const CClassID& getClassID() const override { return classid::CDOMActionLaunch; }
    eTargetType getTargetType() const override { return eTargetActionLaunch; }
    CEDLWString getFile() const override { return m_file; }
    void setFile(const CEDLWString& file) override { m_file = file; }
    CEDLWString getLaunchString2() const override { return m_further[0]; }
    void setLaunchString2(const CEDLWString& text) override { m_further[0] = text; }
    CEDLWString getLaunchString3() const override { return m_further[1]; }
    void setLaunchString3(const CEDLWString& text) override { m_further[1] = text; }
    CEDLWString getLaunchString4() const override { return m_further[2]; }
    void setLaunchString4(const CEDLWString& text) override { m_further[2] = text; }
    int32_t getNewWindow() const override { return m_newWindow; }
    void setNewWindow(int32_t newWindow) override { m_newWindow = newWindow; }

private:
    CEDLWString m_file, m_further[3];
    int32_t m_newWindow = 0;
};

class CDOMActionArray : public IDOMActionArray {
public:
    const CClassID& getClassID() const override { return classid::CDOMActionArray; }
    eTargetType getTargetType() const override { return eTargetActionArray; }
    shared_ptr<IInputEnumRC<shared_ptr<IDOMTarget>>> getTargets() override { return m_targets->createEnumerator(); }
    uint32_t getTargetCount() const override { return m_targets->getCount(); }
    void clearTargets() override { m_targets->clear(); }
    bool appendTarget(const shared_ptr<IDOMTarget>& target) override { return m_targets->append(target); }

private:
    shared_ptr<IEDLCollection<shared_ptr<IDOMTarget>>> m_targets =
        CEDLCollectionSinge<shared_ptr<IDOMTarget>>::create();
};

class CDOMPageLinkManager : public IDOMPageLinkManager {
public:
    const CClassID& getClassID() const override { return classid::CDOMPageLinkManager; }
    shared_ptr<IInputEnumRC<DOMid>> createEnumerator() override { return m_links->createEnumerator(); }
    uint32_t getCount() const override { return m_links->getCount(); }
    void clear() override { m_links->clear(); }
    bool hasLink(DOMid id) const override { return bool(find(id)); }
    bool addLink(DOMid id) override { return !hasLink(id) && m_links->append(id); }
    bool removeLink(DOMid id) override {
        auto place = find(id);
        return place && m_links->removeAt(place);
    }

private:
    // Returns the place just behind the link, or null if it is not listed.
    shared_ptr<IInputEnumRC<DOMid>> find(DOMid id) const {
        DOMid link;
        for (auto links = m_links->createEnumerator(); links->getNext(&link);)
            if (link == id)
                return links;
        return nullptr;
    }
    shared_ptr<IEDLCollection<DOMid>> m_links = CEDLCollectionSinge<DOMid>::create();
};

CDOMClasses targetClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMActionArray, createClass<CDOMActionArray>},
        {classid::CDOMActionLaunch, createClass<CDOMActionLaunch>},
        {classid::CDOMExternalTarget, createClass<CDOMExternalTarget>},
        {classid::CDOMInternalTarget, createClass<CDOMInternalTarget>},
        {classid::CDOMPageLinkManager, createClass<CDOMPageLinkManager>},
        {classid::CDOMPageRectTarget, createClass<CDOMPageRectTarget>},
        {classid::CDOMPageTarget, createClass<CDOMPageTarget>},
    };
    return rows;
}

} // namespace DIZ
