// This header declares the recording devices, and the rows that this folder adds to the engine's tables.
#pragma once

#include "rip/graphics/device.h"
#include "rip/tables.h"

namespace rip {

extern const dev_class page_list_device;                      // "@disclist"
extern const dev_class form_list_device, pattern_list_device; // "@formdisplaylist", "@patterndisplaylist"
extern const rip_module display_list_module;
extern const operator_row display_list_operators[];

struct display_list;

// Returns the list that one of these devices records into.
inline display_list* list_of(const dev_node* node) { return static_cast<display_list*>(node->data); }

} // namespace rip
