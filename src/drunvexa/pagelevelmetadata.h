// What a page has besides its drawing.
#pragma once

#include "drunvexa/documentobjects.h"
#include "drunvexa/outputintent.h"
#include "drunvexa/pagelabel.h"

#include <vector>

namespace DIZ {
class IDOMJobTk;
}

namespace DrunVexa {

class IPDFObjectStore;

constexpr double pointsToPageUnits = 96.0 / 72.0;
constexpr DIZ::Rect absentBox{0, 0, -1, -1};
inline bool isAbsent(const DIZ::Rect& box) { return box.width < 0 || box.height < 0; }

struct CPageBoxes {
    DIZ::Rect mediaBox = absentBox; // points, y up
    // In 1/96 inch from the media box's top left corner, y down.
    DIZ::Rect cropBox = absentBox;
    DIZ::Rect bleedBox = absentBox;
    DIZ::Rect trimBox = absentBox;
    DIZ::Rect artBox = absentBox; // the page model's content box
    int32_t rotate = 0;           // degrees, clockwise
    float userUnit = 1;           // points a unit of the page's own space

    bool operator==(const CPageBoxes&) const = default;
};

// A plain record: its users serialise access. What a source hands out is shared and stays as it is; pages change
// clones.
class CPageLevelMetadata : public DIZ::IRCObject {
public:
    static shared_ptr<CPageLevelMetadata> create(const shared_ptr<IDrunVexa>& root);
    // Shares nothing that changes.
    shared_ptr<CPageLevelMetadata> clone() const;
    std::vector<shared_ptr<IAnnotation>> clonePrintingAnnotations() const;

    uint64_t domId = 0; // by which targets and the catalogue name the page
    CPageBoxes boxes;
    shared_ptr<DIZ::IDOMJobTk> jobTicket;
    shared_ptr<IPDFObjectStore> objectStore;
    std::vector<shared_ptr<IAnnotation>> annotations;
    std::vector<uint64_t> domIds; // of link targets on the page
    std::vector<shared_ptr<IOutputIntent>> outputIntents;
    shared_ptr<IPageLabel> pageLabel;

protected:
    explicit CPageLevelMetadata(const shared_ptr<IDrunVexa>& root);
    ~CPageLevelMetadata() override;

private:
    shared_ptr<IDrunVexa> m_root;
};

} // namespace DrunVexa
