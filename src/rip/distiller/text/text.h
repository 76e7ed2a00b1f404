// Text and fonts, as the rest of the distiller sees them.
#pragma once

#include "rip/kernel/value.h"

namespace rip {

struct dist_area;
struct dist_content;
struct rip_path;

// Fills a path that `charpath` alone has made, as text: handled. ok: it has to be filled as a path.
rip_status dist_emit_glyph_path_as_text(dist_content& content, const rip_path* path);

extern const dist_area dist_text_area;

} // namespace rip
