// Finds in the open file which structure elements own a page's content, without reading the structure tree.
#pragma once

#include "drun/pdfaccessor.h"

namespace DrunVexa {

class CParentTreeReader {
public:
    CParentTreeReader(rip::rip_context* ctx, CPdfObjectAccessor& accessor);

    // Returns the /StructParents or /StructParent of a dictionary, or -1 if it has none or is null.
    int32_t getKey(const rip::ps_dict* dictionary, std::string_view entry) const;
    // Returns the owning elements by MCID; an MCID without an owner has a reference without a number. An object's key
    // gives one element, and an unknown key none.
    std::vector<CPDFReference> getElements(int32_t key);

private:
    CDrunPtr getEntry(const rip::ps_dict* dictionary, std::string_view key) const;
    void readTree();

    rip::rip_context* const m_context;
    CPdfObjectAccessor& m_accessor;
    bool m_isRead = false;
    std::unordered_map<int32_t, CDrunPtr> m_entries; // They are kept as stored, which is mostly as references.
};

} // namespace DrunVexa
