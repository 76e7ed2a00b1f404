// Finds in the open file which structure elements own a page's content, without reading the structure tree.
#pragma once

#include "drun/pdfaccessor.h"

namespace DrunVexa {

class CParentTreeReader {
public:
    CParentTreeReader(rip::rip_context* ctx, CPdfObjectAccessor& accessor);

    // The /StructParents or /StructParent of a dictionary that may be null; -1 when it has none.
    int32_t getKey(const rip::ps_dict* dictionary, std::string_view entry) const;
    // By MCID, with no number where no element owns one. An object's entry gives one. Empty for an unknown key.
    std::vector<CPDFReference> getElements(int32_t key);

private:
    CDrunPtr getEntry(const rip::ps_dict* dictionary, std::string_view key) const;
    void readTree();

    rip::rip_context* const m_context;
    CPdfObjectAccessor& m_accessor;
    bool m_isRead = false;
    std::unordered_map<int32_t, CDrunPtr> m_entries; // as they are stored: references, mostly
};

} // namespace DrunVexa
