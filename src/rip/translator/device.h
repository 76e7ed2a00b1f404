// The translator's devices: the page device, and those that capture forms, cells and glyphs. All take marks alike.
#pragma once

#include "rip/graphics/device.h"
#include "rip/translator/canvas.h"

namespace rip {

// The private data of each of the translator's devices.
struct xlat_node {
    std::shared_ptr<xlat_job> job;       // It is declared first, because it has to outlive the canvas.
    std::unique_ptr<xlat_canvas> canvas; // It is null in the page device, which draws on the job's page.
    std::shared_ptr<void> capture;       // A capturing device keeps its own data here.
    ps_owner<rip_path*> path;            // The next fill or stroke paints this path.
    fill_rule rule = fill_rule::nonzero;
    bool stands_in = false; // The page device has registered the devices that stand in for the engine's.
};

inline xlat_node& xlat_node_of(const dev_node* node) { return *static_cast<xlat_node*>(node->data); }
xlat_canvas& xlat_canvas_of(const dev_node* node);
// These find the first of the translator's devices from `node` on, and its canvas. They return null if there is none.
dev_node* xlat_chain_node(dev_node* node);
xlat_canvas* xlat_chain_canvas(dev_node* node);

// Returns a device class that has all marking operations.
dev_class xlat_marking_device(const char* name);
// Gives a capturing device its data, with a canvas of its own.
xlat_node& xlat_node_attach(dev_node* node, xlat_job& job, xlat_canvas_kind kind, const rip_matrix& to_device,
                            bool takes_colour);
rip_status xlat_dev_close(rip_context* ctx, dev_node* node);
// Answers the control requests that all of the translator's devices share, and hands the others on.
rip_status xlat_dev_control(rip_context* ctx, const control_request& request, dev_node* node);

// Carries out an executable name that no dictionary defines. Returns `ok` if the name is none of the translator's.
rip_status xlat_named_request(dev_node* node, ps_value name);
// Completes the page device's document; its next page begins a new one.
rip_status xlat_end_job(dev_node* page_device);

} // namespace rip
