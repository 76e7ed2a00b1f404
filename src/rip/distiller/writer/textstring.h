// PDF's text strings: UTF-16 after a byte order mark, else PDFDocEncoding.
#pragma once

#include <string>
#include <string_view>

namespace rip {

std::u16string dist_text_to_utf16(std::string_view text);

} // namespace rip
