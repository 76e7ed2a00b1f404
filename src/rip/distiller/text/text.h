// Text and fonts, as the rest of the distiller sees them.
#pragma once

namespace rip {

struct dist_area;

extern const dist_area dist_text_area;

} // namespace rip
