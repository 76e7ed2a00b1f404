// The page-level metadata are all that a page has besides its drawing.
#pragma once

#include "drunvexa/documentobjects.h"
#include "drunvexa/outputintent.h"
#include "drunvexa/pagelabel.h"

#include <vector>

namespace DIZ {
class IDOMJobTk;
}

namespace DrunVexa {

class CDocumentLevelMetadata;
class IPDFObjectStore;

constexpr double pointsToPageUnits = 96.0 / 72.0;
constexpr DIZ::Rect absentBox{0, 0, -1, -1};
inline bool isAbsent(const DIZ::Rect& box) { return box.width < 0 || box.height < 0; }

struct CPageBoxes {
    DIZ::Rect mediaBox = absentBox; // It is in points, with y upwards.
    // The other boxes are in 1/96 inch from the media box's top left corner, with y downwards.
    DIZ::Rect cropBox = absentBox;
    DIZ::Rect bleedBox = absentBox;
    DIZ::Rect trimBox = absentBox;
    DIZ::Rect artBox = absentBox; // The page model calls it the content box.
    int32_t rotate = 0;           // It is in degrees, clockwise.
    float userUnit = 1;           // One unit of the PDF page is this many points.

    bool operator==(const CPageBoxes&) const = default;
};

// This is a plain record, whose users serialise access. The one that a source hands out is shared, so a page changes
// only its own clone.
class CPageLevelMetadata : public DIZ::IRCObject {
public:
    static shared_ptr<CPageLevelMetadata> create(const shared_ptr<IDrunVexa>& root);
    // The clone shares only the page label and the source document with this record.
    shared_ptr<CPageLevelMetadata> clone() const;
    std::vector<shared_ptr<IAnnotation>> clonePrintingAnnotations() const;

    uint64_t domId = 0; // Link targets and the catalogue name the page by this id.
    CPageBoxes boxes;
    // This is how far the page's content has moved from its top left corner, in 1/96 inch, as the page was given other
    // media boxes or cropped.
    DIZ::Point shift;
    shared_ptr<DIZ::IDOMJobTk> jobTicket;
    shared_ptr<IPDFObjectStore> objectStore;
    std::vector<shared_ptr<IAnnotation>> annotations;
    std::vector<uint64_t> domIds; // These are the ids of the link targets on the page.
    std::vector<shared_ptr<IOutputIntent>> outputIntents;
    shared_ptr<IPageLabel> pageLabel;
    // The document that the page was read from, or null. Links on the page may name its destinations.
    shared_ptr<CDocumentLevelMetadata> sourceDocument;

protected:
    explicit CPageLevelMetadata(const shared_ptr<IDrunVexa>& root);
    ~CPageLevelMetadata() override;

private:
    shared_ptr<IDrunVexa> m_root;
};

} // namespace DrunVexa
