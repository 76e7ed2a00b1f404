// What a written file may claim of its tags. They are the document's own: the writer keeps them, and can't make any.
#pragma once

#include "common/pdfobjects/pdfobject.h"
#include "dom/domtypes.h"

#include <set>

namespace DIZ {
class CPDFDocumentStorage;
}

namespace DrunVexa {

class IPage;

enum class eTagClaim {
    none,
    levelA,    // All content has its place in the structure or is an artifact, as level A of PDF/A asks.
    accessible // The structure also tells languages and describes its figures, as PDF/UA asks.
};

class CTagJudge {
public:
    struct CVerdict {
        eTagClaim claim = eTagClaim::none;
        shared_ptr<IPDFString> language; // that of the first content, if the claim is `accessible`
    };

    void addPage(IPage& page);                                     // The page must be as it will be written.
    CVerdict judge(const DIZ::CPDFDocumentStorage& storage) const; // The storage must be complete.

private:
    bool hasUntaggedMarks(DIZ::IDOMNode& content);

    bool m_hasUntaggedMarks = false, m_hasUntaggedAnnotations = false;
    std::set<uint64_t> m_taggedForms; // the IDs of those that were looked through
};

} // namespace DrunVexa
