// Resources: the categories and their instances are PostScript's own (rip/lib); this is the way to them.
#pragma once

#include "rip/kernel/value.h"

#include <span>

namespace rip {

struct ps_dict;

// The instances of a category that programs see in the VM mode in force; ps_no_value when there are none, typecheck
// when they are no dictionary.
ps_value ps_resource_instances(rip_context* ctx, ps_value category);

// Of the named Encoding instances the one that differs least from 256 glyph names; null when none exists.
ps_value ps_encoding_best_match(rip_context* ctx, const ps_value* glyphs, std::span<const ps_value> names,
                                ps_array** encoding);
// The name of an Encoding instance that equals the array, where it is no .notdef; null when there is none. `same` gets
// the instance when it is another array with the very same elements.
ps_value ps_encoding_find_name(rip_context* ctx, const ps_array* encoding, ps_array** same);

} // namespace rip
