/*
 * Turns a page's or object's key into references to structure elements. The first lookup with a
 * valid key walks the whole ParentTree into a map, which later lookups share. Values stay
 * unresolved there until a lookup asks for them.
 */
#include "drun/domdv/parenttreereader.h"

#include "rip/kernel/context.h"
#include "rip/pdf/document.h"

#include <set>

namespace DrunVexa {

namespace {

// Anything but an integer from 0 to INT32_MAX gives -1, which getElements answers with an empty
// list.
int32_t toKey(const CDrunPtr& number) {
    const rip::ps_value value = number.get();
    return value.is_int() && value.integer() >= 0 && value.integer() <= INT32_MAX ? int32_t(value.integer()) : -1;
}

} // namespace

CParentTreeReader::CParentTreeReader(rip::rip_context* ctx, CPdfObjectAccessor& accessor)
    : m_context(ctx), m_accessor(accessor) {}

CDrunPtr CParentTreeReader::getEntry(const rip::ps_dict* dictionary, std::string_view key) const {
    return m_accessor.getEntry(dictionary, rip::ps_name_intern(m_context, key));
}

int32_t CParentTreeReader::getKey(const rip::ps_dict* dictionary, std::string_view entry) const {
    return toKey(getEntry(dictionary, entry));
}

// The tree has an entry for each page, a few words long. Read whole, it needs neither right limits nor sorted keys.
void CParentTreeReader::readTree() {
    const CDrunPtr root = getEntry(m_accessor.getCatalog().dictionary(), "StructTreeRoot");
    std::vector<CDrunPtr> nodes{getEntry(root.dictionary(), "ParentTree")};
    // Kids given by reference are visited once, so a loop among them ends.
    std::set<CPDFReference> seen;
    while (!nodes.empty()) {
        const CDrunPtr node = std::move(nodes.back());
        nodes.pop_back();
        const CDrunPtr numbers = getEntry(node.dictionary(), "Nums"), kids = getEntry(node.dictionary(), "Kids");
        const std::span<const rip::ps_value> pairs = numbers.items();
        // A last key without a value is dropped: five items give two pairs. Of equal keys, the
        // first one read stays.
        for (size_t i = 0; i + 1 < pairs.size(); i += 2)
            m_entries.emplace(toKey(m_accessor.resolve(pairs[i])), CDrunPtr(m_context, rip::ps_ref(pairs[i + 1])));
        for (const rip::ps_value kid : kids.items())
            if (!rip::pdf_is_ref(kid) || seen.insert(toPDFReference(kid)).second)
                nodes.push_back(m_accessor.resolve(kid));
    }
}

std::vector<CPDFReference> CParentTreeReader::getElements(int32_t key) {
    if (key < 0)
        return {};
    if (!std::exchange(m_isRead, true))
        readTree();
    const auto found = m_entries.find(key);
    if (found == m_entries.end())
        return {};
    const rip::ps_value stored = found->second.get();
    const CDrunPtr value = m_accessor.resolve(stored);
    // The reference itself is the answer here, so it is taken from the stored value, not the
    // resolved one.
    if (value.dictionary() && rip::pdf_is_ref(stored))
        return {toPDFReference(stored)};
    std::vector<CPDFReference> elements;
    // No item may be skipped, because its position is the MCID: in [5 0 R null 7 0 R], 7 must stay
    // at 2.
    for (const rip::ps_value item : value.items())
        elements.push_back(toPDFReference(item));
    return elements;
}

} // namespace DrunVexa
