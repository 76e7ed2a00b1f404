// The attributes that ImageBrush and VisualBrush share: which part of the content lands where, and how it is repeated.
#pragma once

#include "drunvexa/xpsin/attributes.h"
#include "drunvexa/xpsin/properties.h"

namespace DIZ {

inline bool attr_tile_mode(const char* text, DIZ::eTileMode& mode) {
    return attr_one_of(text, {"None", "Tile", "FlipX", "FlipY", "FlipXY"}, mode);
}

inline bool attr_mapping_units(const char* text, int32_t& units) { return attr_one_of(text, {"Absolute"}, units); }

inline bool attr_stretch(const char* text, int32_t& stretch) { return attr_one_of(text, {"Fill"}, stretch); }

// Reads the shared attributes, after the element has asked for its own.
template<class T>
void finishTileBrushAttributes(CXPSProcessor& processor, CAttributeReader& attributes, CRecordContext<T>& brush) {
    const XPSNames& names = xpsNames();
    attributes.optional(names.Opacity, attr_unit_float, brush.data.opacity);
    attributes.required(names.Viewbox, attr_rect, brush.data.viewbox);
    attributes.required(names.Viewport, attr_rect, brush.data.viewport);
    attributes.optional(names.TileMode, attr_tile_mode, brush.data.tileMode);
    attributes.required(names.ViewboxUnits, attr_mapping_units, brush.data.viewboxUnits);
    attributes.required(names.ViewportUnits, attr_mapping_units, brush.data.viewportUnits);
    // Writers from before the standard was final say that the viewbox fills the viewport, as it always does.
    int32_t stretch = 0;
    attributes.optional(names.Stretch, attr_stretch, stretch);
    const char* transform = attributes.text(names.Transform);
    processor.finishKeyedAttributes(attributes, brush);
    brush.transformSet = convertTransformAttribute(transform, brush.data.transform, processor, brush);
}

} // namespace DIZ
