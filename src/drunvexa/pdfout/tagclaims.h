// What a written file may claim of its tags. They are the document's own: the writer keeps them, and can't make any.
#pragma once

#include "common/pdfobjects/pdfobject.h"
#include "dom/domtypes.h"

#include <set>
#include <vector>

namespace DIZ {
class CPDFDocumentStorage;
}

namespace DrunVexa {

class IPage;

class CTagJudge {
public:
    struct CVerdict {
        bool isTagged = false;            // All content is tagged or an artifact, as level A of PDF/A asks.
        std::vector<const char*> missing; // what a tagged file lacks for PDF/UA
        shared_ptr<IPDFString> language;  // that of the first content, or null
    };

    void addPage(IPage& page); // The page must be as it will be written.
    // The storage must be complete. The annotations are those of all pages.
    CVerdict judge(const DIZ::CPDFDocumentStorage& storage,
                   const std::vector<shared_ptr<IPDFDictionary>>& annotations) const;

private:
    bool hasUntaggedMarks(DIZ::IDOMNode& content);

    bool m_hasUntaggedMarks = false;
    std::set<uint64_t> m_taggedForms; // the IDs of those that were looked through
};

} // namespace DrunVexa
