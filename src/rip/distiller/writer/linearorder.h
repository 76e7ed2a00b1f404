// The order of the objects in a linearised file (ISO 32000, annex F).
#pragma once

#include "rip/distiller/writer/objects.h"

#include <map>

namespace rip {

// Objects that follow each other in the file. An object stream stands for its members.
using dist_lin_run = std::vector<dist_object*>;

struct dist_lin_order {
    dist_lin_run document; // This has the catalog, and what is needed to open the file.
    // Each page comes with what it alone needs, but the first one with all that it needs.
    std::vector<dist_lin_run> pages;
    dist_lin_run shared; // This has what several of the later pages need.
    dist_lin_run others;

    // Each page but the first names the objects of the first page's run and of `shared` that it needs, by their places
    // in these two, of which the second counts on from the first. The names of all pages follow each other, packed with
    // equally many bits each: where each of a thousand pages needs the whole of a large form, there are millions.
    std::vector<int64_t> shared_counts;
    int shared_name_bits = 0;
    std::string shared_names;
    // These are parts of the runs above, by their keys in the hint stream's dictionary, such as "O" for the outlines.
    std::vector<std::pair<const char*, dist_lin_run>> groups;
    // This gives the members of each object stream, which is still empty.
    std::map<const dist_object*, dist_lin_run> members;
};

// Returns the order of all objects that can be reached from the trailer.
dist_lin_order dist_lin_classify(dist_state& state, const dist_dict& trailer);

} // namespace rip
