// The bitmaps of patterns: the built-in shadings and cross-hatches, and those that a job downloads.
#pragma once

#include "drunvexa/pcl5in/device/pattern.h"
#include "drunvexa/pcl5in/handler.h"

#include <map>

namespace DrunVexa::pcl5 {

// Returns null for 100 per cent and more, which is solid. Below 1 per cent it returns the lightest shading.
PatternBitmapPtr pcl5_get_shading(int32_t percent);
// Returns null unless the number is between 1 and 6.
PatternBitmapPtr pcl5_get_cross_hatch(int32_t number);

struct PatternStore {
    struct Entry {
        PatternBitmapPtr bitmap; // It is null where every pixel is ink.
        bool permanent = false;
    };

    void deleteTemporary() {
        std::erase_if(entries, [](const auto& entry) { return !entry.second.permanent; });
    }

    std::map<int32_t, Entry> entries;
};

PCL5Handler pcl5_download_pattern;
PCL5Handler pcl5_pattern_control;

} // namespace DrunVexa::pcl5
