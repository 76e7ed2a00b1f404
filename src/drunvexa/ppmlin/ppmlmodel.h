// A PPML document as plain records. Lengths are in points and y runs upward, as the document gives them.
#pragma once

#include "controller/ircobject.h"
#include "controller/values/geometry.h"

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace DIZ {
class IInputStream;
class IOutputStream;
} // namespace DIZ

namespace DrunVexa::ppml {

// The levels stand in order from the widest to the narrowest. As a scope, eScopeLocal means the level of the definition
// itself.
enum eScope : int32_t { eScopePPML = 1, eScopeJob = 2, eScopeDocument = 3, eScopeLocal = 6 };
eScope parseScope(std::string_view text);

enum class ContentKind { unknown, postScript, pdf, pcl5, pclXL, tiff, jpeg, png };
ContentKind mimeTypeCode(std::string_view format);
bool isPageDescriptionKind(ContentKind kind);

struct Box {
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    bool isSet() const { return x1 != 0 || y1 != 0 || x2 != 0 || y2 != 0; }
};

struct Size {
    double width = 0, height = 0;
    bool isSet() const { return width != 0 || height != 0; }
};

struct ViewRecord {
    DIZ::Matrix matrix;
    Box clip; // It is given in the space that the matrix leads to.
};

struct DataItem {
    enum class Form { text, base64, entry, arrayEntry };
    Form form = Form::text;
    std::string value; // This is the data itself, or the name of the package's entry.
    uint64_t hash = 0; // It tells values apart.

    bool isInline() const { return form == Form::text || form == Form::base64; }
};

struct SourceRecord {
    ContentKind kind = ContentKind::unknown;
    int32_t index = 0; // It picks a page or frame, from 1, and is 0 if none was given.
    Size dimensions;
    Box clippingBox;
    std::vector<DataItem> items;
};

struct ObjectRecord {
    DIZ::Point position;
    ViewRecord view;
    SourceRecord source;
};

struct Occurrence {
    std::string name;
    eScope scope = eScopeLocal;
    ViewRecord view;
};

struct ReusableObject {
    // This is the index of the first job, document, page or mark that stands behind the object on its level.
    size_t firstUser = 0;
    ViewRecord view;
    std::vector<ObjectRecord> objects;
    std::vector<Occurrence> occurrences;
};

struct SuppliedResource {
    ContentKind kind = ContentKind::unknown;
    eScope scope = eScopeLocal;
    std::vector<DataItem> items;
};

struct Mark {
    DIZ::Point position;
    ViewRecord view;
    std::vector<ObjectRecord> objects;
    std::string occurrenceReference; // If there is one, the mark's own view and objects don't count.
    bool hasSegmentReference = false;
};

struct Definitions {
    std::map<std::string, SuppliedResource> suppliedResources;
    std::vector<std::string> requiredResources;
    std::vector<ReusableObject> reusableObjects;
};

// What the document as a whole, a job, a document and a page have in common.
struct Level {
    Box trimBox;
    bool hasBleedBox = false;
    std::unique_ptr<Definitions> ownDefinitions = {}; // Of the many documents and pages, hardly any has some.

    const Definitions& getDefinitions() const {
        static const Definitions none;
        return ownDefinitions ? *ownDefinitions : none;
    }
    Definitions& editDefinitions() {
        if (!ownDefinitions)
            ownDefinitions = std::make_unique<Definitions>();
        return *ownDefinitions;
    }
};

struct Page : Level {
    std::vector<Mark> marks;
    bool isDamaged = false; // It holds only what stands before the damage.
};

// Mailings have pages by the hundred thousand, so this is where a page stands in the text, and no more.
struct PageText {
    int64_t start = 0;
    size_t length = 0;                      // 0 if the page would take too much memory
    std::shared_ptr<const Page> whole = {}; // A page that defines something for others is kept.
    uint64_t moment = 0;                    // The plan sets it: see CDatedNames.
};

struct Document : Level {
    int32_t copies = 1;
    std::vector<PageText> pages;
};

struct Job : Level {
    std::deque<Document> documents;
};

struct RootObject : Level {
    std::vector<Job> jobs;
    std::unordered_set<uint64_t> repeatedEntries; // Pages name these entries of the package more than once.
};

class CDocumentText;

// Reads a document whose text is UTF-8 or Latin-1.
class CModelReader {
public:
    explicit CModelReader(CDocumentText& text);

    // Damaged XML has the pages that can be found, which is reported as a loss. It is an error if there is none. XML
    // without a "PPML" element has no jobs.
    RootObject readDocument();
    // It is called after that.
    std::shared_ptr<const Page> readPage(const PageText& page);

private:
    CDocumentText& m_text;
    const bool m_isLatin1;
};

// Returns true for a text in an encoding of two or four bytes a character, which convertToUTF8 replaces. That works in
// pieces: the text may be longer than the memory.
bool isWideText(std::string_view beginning);
void convertToUTF8(const DIZ::shared_ptr<DIZ::IInputStream>& wide, DIZ::IOutputStream& narrow);

} // namespace DrunVexa::ppml
