// Name trees and number trees. Their entries are collected in maps, which keep them in the order that PDF asks for.
#pragma once

#include "rip/distiller/writer/objects.h"

#include <map>

namespace rip {

using dist_name_tree = std::map<std::string, dist_value>;
using dist_number_tree = std::map<int64_t, dist_value>;

// Writes the tree's nodes; `root` is null for a tree without entries.
rip_status dist_tree_write(dist_state& state, const dist_name_tree& tree, dist_object*& root);
rip_status dist_tree_write(dist_state& state, const dist_number_tree& tree, dist_object*& root);

} // namespace rip
