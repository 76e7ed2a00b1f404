// These are the keys of image and form XObjects that describe the drawing itself. Any other entry, such as /Metadata or
// /PieceInfo, is information about the object, which is carried along to the output.
#pragma once

#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

namespace DrunVexa {

inline constexpr std::string_view formDrawingKeys[] = {
    "Type", "Subtype", "FormType", "BBox",   "Matrix",      "Resources", "Group",   "StructParent", "StructParents",
    "OC",   "Name",    "Length",   "Filter", "DecodeParms", "F",         "FFilter", "FDecodeParms", "DL",
};

inline constexpr std::string_view imageDrawingKeys[] = {
    "Type",        "Subtype",
    "Width",       "Height",
    "ColorSpace",  "BitsPerComponent",
    "Intent",      "ImageMask",
    "Mask",        "Decode",
    "Interpolate", "Alternates",
    "SMask",       "SMaskInData",
    "Name",        "StructParent",
    "Matte",       "OC",
    "Length",      "Filter",
    "DecodeParms", "F",
    "FFilter",     "FDecodeParms",
    "DL",
};

// Returns one of these lists with further keys added.
inline std::vector<std::string_view> joinKeys(std::span<const std::string_view> keys,
                                              std::initializer_list<std::string_view> further) {
    std::vector<std::string_view> all(further);
    all.insert(all.end(), keys.begin(), keys.end());
    return all;
}

} // namespace DrunVexa
