/*
 * Turns a sorted map into a balanced tree of PDF objects. The map is flattened to keys and values
 * in turn, and their number decides how many levels there are. The nodes are then written from the
 * leaves up, so that a kid is written before the node that lists it.
 */
#include "rip/distiller/writer/trees.h"

#include "rip/distiller/state.h"

#include <algorithm>

namespace rip {
namespace {

constexpr size_t node_capacity = 60;

// The items are keys and values in turn, and `per_kid` of them lie under each kid. With 2 the node is a leaf.
rip_status write_node(dist_state& state, dist_object& node, const char* leaf_key, std::span<const dist_value> items,
                      size_t per_kid) {
    if (per_kid == 2) {
        node.dict()[leaf_key] = dist_array(items.begin(), items.end());
        return dist_obj_write(state, node);
    }
    dist_array kids;
    for (size_t first = 0; first < items.size(); first += per_kid) {
        const auto part = items.subspan(first, std::min(per_kid, items.size() - first));
        // The first and the last key of the part bound the kid only because the items are sorted.
        // The root gets no Limits.
        dist_object& kid = dist_obj_new(state, dist_dict{{"Limits", dist_array{part[0], part[part.size() - 2]}}});
        RETURN_IF_FAILED(write_node(state, kid, leaf_key, part, per_kid / node_capacity));
        kids.push_back(kid);
    }
    node.dict()["Kids"] = std::move(kids);
    return dist_obj_write(state, node);
}

rip_status write_tree(dist_state& state, const char* leaf_key, const dist_array& items, dist_object*& root) {
    root = items.empty() ? nullptr : &dist_obj_new(state);
    // 60 entries are 120 items, which fit in a root that is itself a leaf. With 61, per_kid
    // becomes 120, and the root gets two leaves, of 60 entries and of 1.
    size_t per_kid = 2;
    while (per_kid * node_capacity < items.size())
        per_kid *= node_capacity;
    return root ? write_node(state, *root, leaf_key, items, per_kid) : rip_status::ok;
}

} // namespace

rip_status dist_tree_write(dist_state& state, const dist_name_tree& tree, dist_object*& root) {
    dist_array items;
    for (const auto& [name, value] : tree)
        items.insert(items.end(), {dist_string{name}, value});
    return write_tree(state, "Names", items, root);
}

rip_status dist_tree_write(dist_state& state, const dist_number_tree& tree, dist_object*& root) {
    dist_array items;
    for (const auto& [number, value] : tree)
        items.insert(items.end(), {number, value});
    return write_tree(state, "Nums", items, root);
}

} // namespace rip
