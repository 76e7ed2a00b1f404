// The page tree: all pages at one depth, six kids to a node.
#include "rip/distiller/writer/writer.h"

#include <algorithm>

namespace rip {
namespace {

constexpr size_t most_kids = 6;

// This many pages lie under each of the node's kids, except that the last one may have fewer.
rip_status write_node(dist_state& state, dist_object& node, std::span<const dist_value> pages, size_t per_kid) {
    dist_array kids;
    for (size_t first = 0; first < pages.size(); first += per_kid) {
        dist_object& kid = per_kid == 1 ? *pages[first].object() : dist_obj_new(state);
        kids.push_back(kid);
        kid.dict()["Parent"] = node;
        const auto under_kid = pages.subspan(first, std::min(per_kid, pages.size() - first));
        RETURN_IF_FAILED(per_kid == 1 ? dist_obj_write(state, kid)
                                      : write_node(state, kid, under_kid, per_kid / most_kids));
    }
    node.kind = dist_object_kind::page_tree_node;
    node.dict().merge({{"Type", dist_name{"Pages"}}, {"Count", pages.size()}, {"Kids", std::move(kids)}});
    return dist_obj_write(state, node);
}

} // namespace

rip_status dist_pagetree_write(dist_state& state, const dist_array& pages) {
    size_t per_kid = 1;
    while (per_kid * most_kids < pages.size())
        per_kid *= most_kids;
    return write_node(state, dist_pages_obj(state), pages, per_kid);
}

} // namespace rip
