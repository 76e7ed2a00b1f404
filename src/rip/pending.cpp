// Plain stand-ins for functions that other folders are still to write: the linker prefers theirs. Each row goes when
// the real one has come.
#include "rip/displaylist/list.h"
#include "rip/graphics/gstate.h"
#include "rip/images/image.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>

namespace rip {

// ----- images

[[gnu::weak]] rip_status image_merge_decide(rip_context*, image_record*, dev_node*) { return rip_status::ok; }

} // namespace rip
