/*
 * Keeps the stack of print environments in which a job, its macro calls and its overlays work.
 * Creation fills the first environment and keeps a copy as the default. A push adds a copy of the
 * environment in force, or a mostly default one for an overlay, and a pop drops it and fits the
 * palette, print model and positions to the one below. A reset overwrites the environment in force
 * with the default. A pop must be given the kind of its push, since only a macro call can end with
 * a change of sheet.
 */
#include "drunvexa/pcl5in/printstate.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/fontcommands.h"
#include "drunvexa/pcl5in/margins.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5 {

namespace {

PCL5PrintEnvironment createOverlayEnvironment(const PCL5PrintEnvironment& defaults,
                                              const PCL5PrintEnvironment& current) {
    PCL5PrintEnvironment overlay = defaults;
    overlay.page_info.format = current.page_info.format;
    overlay.page_info.printDirection = current.page_info.printDirection;
    overlay.job_info.duplex = current.job_info.duplex;
    overlay.job_info.tumble = current.job_info.tumble;
    overlay.job_info.registration = current.job_info.registration;
    overlay.font_management.fontId = current.font_management.fontId;
    overlay.macro_info = current.macro_info;
    overlay.rast_info.sizes = current.rast_info.sizes;
    // An overlay plots in the job's coordinate system, with its pen, line type and fill type. The rest is as default.
    const hpgl2::HPGL2Environment& plotter = current.hpgl2_info;
    overlay.hpgl2_info.config = plotter.config;
    overlay.hpgl2_info.line = plotter.line;
    overlay.hpgl2_info.fill = plotter.fill;
    overlay.hpgl2_info.screen = plotter.screen;
    overlay.hpgl2_info.pen = plotter.pen;
    overlay.hpgl2_info.relativeWidths = plotter.relativeWidths;
    return overlay;
}

// The overlay's environment must already be on the stack, because these calls work on the one in
// force. The outer page is needed to carry positions over to the overlay's page, whose margins are
// therefore set first.
void enterOverlay(PCL5Context& context, const PageCtrlInfo& outerPage) {
    pcl5_set_default_margins(context);
    pcl5_transform_positions(context, outerPage);
    pcl5_home_cursor(context);
    hpgl2_reset_for_environment(context, eScalingPoints::keep);
    context.state.color_state.activeId = 0;
    pcl5_palette_set_simple(context, eColorSpace::k);
}

} // namespace

void pcl5_print_state_create(PCL5Context& context) {
    PCL5PrintState& state = context.state;
    PCL5PrintEnvironment& environment = state.environments.emplace_back();
    environment.job_info.copies = context.device.getPageSetup().copies;
    environment.page_info.lineTermination = context.config.lineTermination;
    pcl5_select_initial_fonts(context);
    set_MPE_from_device(context);
    pcl5_reset_pattern_reference_point(context);
    hpgl2_reset_all(context);
    // The copy is taken only after fonts, copies and plotter settings are filled in, so a reset
    // brings all of them back.
    state.defaultEnvironment = environment;
    pcl5_apply_print_model(context);
    pcl5_home_cursor(context);
}

void pcl5_push_environment(PCL5Context& context, eEnvironment kind) {
    PCL5PrintState& state = context.state;
    pcl5_revalidate_fonts(context);
    pcl5_palette_save(context);
    // This reference is still used after the push below. That works because push_back on a deque
    // leaves references to its elements valid, which a vector would not promise.
    const PCL5PrintEnvironment& outer = context.mpe();
    if (kind == eEnvironment::macroCall) {
        state.environments.push_back(outer);
        return;
    }
    state.environments.push_back(createOverlayEnvironment(state.defaultEnvironment, outer));
    enterOverlay(context, outer.page_info);
    pcl5_apply_print_model(context);
}

void pcl5_pop_environment(PCL5Context& context, eEnvironment kind) {
    std::deque<PCL5PrintEnvironment>& environments = context.state.environments;
    // At least two environments must be there: with one, the unsigned index would wrap round.
    PageCtrlInfo& outerPage = environments[environments.size() - 2].page_info;
    const PageFormat& innerFormat = context.page().format;
    const bool changesSheet = kind == eEnvironment::macroCall && !innerFormat.hasLayoutOf(outerPage.format);
    // The media type outlives the macro or overlay, while the rest of the inner format is dropped
    // with its environment.
    outerPage.format.mediaType = innerFormat.mediaType;
    if (changesSheet)
        pcl5_page_eject(context, eEject::ifMarked);

    // This has to be a copy, since pop_back destroys the environment that holds the page.
    const PageCtrlInfo innerPage = context.page();
    environments.pop_back();
    pcl5_palette_restore(context);
    pcl5_apply_print_model(context);
    if (changesSheet) {
        pcl5_set_page_device(context, pcl5_get_page_setup(context));
        pcl5_home_cursor(context);
    } else {
        pcl5_transform_positions(context, innerPage);
    }
}

void pcl5_reset_environment(PCL5Context& context) {
    PCL5PrintState& state = context.state;
    // Only the environment in force is replaced. The number of environments on the stack stays the
    // same.
    context.mpe() = state.defaultEnvironment;
    state.cursor = {};
    state.text_run_state = {};
    state.color_state = {};
    state.hpgl2_state.plotSize.reset();
    state.overlayEnabled = false;
    state.monochrome = false;
    pcl5_apply_print_model(context);

    context.patterns.deleteTemporary();
    context.macros.deleteTemporary();
    pcl5_delete_temporary_fonts(context);
    pcl5_set_page_device(context, pcl5_get_page_setup(context));
}

} // namespace DrunVexa::pcl5
