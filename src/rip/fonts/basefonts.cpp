#include "rip/fonts/basefonts.h"

#include "platform/file.h"
#include "rip/fonts/cff/opentype.h"
#include "rip/fonts/truetype/sfnt.h"

#include <utility>

namespace rip {

// The contours of this installed font run clockwise, and those of all other standard fonts counterclockwise. The
// direction counts when glyphs and other shapes are filled as one path.
static constexpr std::string_view clockwise_font = "StandardSymbolsPS";

std::shared_ptr<const std::vector<uint8_t>> base_font_program(const std::string& path, std::string_view name) {
    constexpr int64_t most_bytes = 1 << 26;
    const byte_buffer bytes = platform::read_file(path, most_bytes);
    sfnt_file file;
    if (!file.open(bytes))
        return nullptr;
    byte_buffer outlines =
        cff_of_opentype(file, name == clockwise_font ? contour_direction::reversed : contour_direction::as_given);
    if (outlines.empty())
        return nullptr;
    const std::string program =
        "%!PS-Adobe-3.0 Resource-FontSet\n%%VMlocation: global\n/FontSetInit /ProcSet findresource "
        "begin\n/" +
        std::string(name) + ' ' + std::to_string(outlines.size()) + " StartData ";
    outlines.insert(outlines.begin(), program.begin(), program.end());
    return std::make_shared<const byte_buffer>(std::move(outlines));
}

} // namespace rip
