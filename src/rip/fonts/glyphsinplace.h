// Finds the glyphs that a search would miss in a document, because their procedures draw them where they stand.
#pragma once

#include "rip/fonts/textrun.h"

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

namespace rip {

class glyphs_in_place {
public:
    // Whatever is shown as text is counted.
    void count_text(size_t glyphs) { shown += glyphs; }
    void begin(const glyph_bracket& bracket) { open.emplace_back(&bracket, shown); }
    // Returns true if the glyph has begun here, and was drawn to its end without showing any text.
    bool end_without_text(const glyph_bracket& bracket) {
        const auto found = std::ranges::find(open, &bracket, &std::pair<const glyph_bracket*, size_t>::first);
        if (found == open.end())
            return false;
        const bool has_text = found->second != shown;
        open.erase(found, open.end());
        return !has_text && !bracket.failed;
    }

private:
    size_t shown = 0;
    // The innermost glyph is the last. Each has the count of glyphs that were shown before it.
    std::vector<std::pair<const glyph_bracket*, size_t>> open;
};

} // namespace rip
