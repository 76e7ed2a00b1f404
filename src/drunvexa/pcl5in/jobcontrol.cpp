/*
 * Carries out commands that change the job's settings or end a page. Where a command needs a fresh
 * page, the old one is ejected before anything is changed, so that it goes out with the settings
 * it was made with. Reset and exit share one cleanup and differ in what they tell the interpreter
 * afterwards.
 */
#include "drunvexa/pcl5in/jobcontrol.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/margins.h"

#include "controller/text/ascii.h"

namespace DrunVexa::pcl5 {

namespace {

// The divisors of 7200 from 96 on.
constexpr int32_t pclUnitsPerInch[] = {96,  100, 120, 144, 150, 160, 180, 200,  225,  240,  288,  300,  360,
                                       400, 450, 480, 600, 720, 800, 900, 1200, 1440, 1800, 2400, 3600, 7200};

void setRegistration(PCL5Context& context, double Point::*axis, double decipoints) {
    // A distance out of range is ignored, not clamped.
    if (std::abs(decipoints) > maxValue)
        return;
    context.mpe().job_info.registration.*axis = pcl5_round_to_ndp(decipoints, 2) * unitsPerDecipoint;
}

void resetPrinter(PCL5Context& context) {
    // An open definition goes first, because pcl5_run_overlay does nothing while there is one. The
    // page must be out before the environment it was made in is reset.
    pcl5_abandon_macro_definition(context);
    pcl5_page_eject(context, eEject::ifMarked);
    pcl5_reset_environment(context);
    pcl5_home_cursor(context);
    hpgl2_reset_all(context);
}

} // namespace

void pcl5_reset_command(PCL5Context& context, const PCL5ParamValue&) {
    if (context.macros.isRunning())
        return;
    resetPrinter(context);
    context.awaitsEnd = true;
    // Drivers of plotters begin each page with a reset. The letters behind it are a plot, and no text to print.
    if (context.config.startsInHpgl2 && DIZ::isLetter(context.jobReader.peek()))
        context.insertHpgl2Start();
}

void pcl5_universal_exit(PCL5Context& context, const PCL5ParamValue& value) {
    // Any other value leaves the job running.
    if (value.real != -12345 || context.macros.isRunning())
        return;
    resetPrinter(context);
    context.stop = true;
}

void pcl5_set_copies(PCL5Context& context, const PCL5ParamValue& value) {
    // Zero keeps the number of copies as it is.
    if (value.integer != 0)
        context.mpe().job_info.copies = value.getLimitedMagnitude();
}

void pcl5_set_duplex(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t simplex = 0, shortEdge = 2;
    // What follows starts on a new sheet.
    if (!context.state.isBackSide)
        pcl5_page_eject(context, eEject::ifMarked);
    if (context.state.isBackSide)
        pcl5_page_eject(context, eEject::always);

    Pcl5PageSetup setup = pcl5_get_page_setup(context);
    // An unknown value keeps the present duplex setup, though the page has been ejected by then.
    if (value.integer >= simplex && value.integer <= shortEdge) {
        setup.duplex = value.integer != simplex;
        setup.tumble = value.integer == shortEdge;
    }
    pcl5_set_page_device(context, setup);
    pcl5_home_cursor(context);
}

void pcl5_select_duplex_side(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t nextSide = 0, backSide = 2;
    if (value.integer < nextSide || value.integer > backSide)
        return;
    const bool wantsSide = context.mpe().job_info.duplex && value.integer != nextSide;
    pcl5_page_eject(context, eEject::ifMarked);
    // The side is compared after the first ejection. If a marked front is ejected in duplex and
    // the job asks for a front again, the page is now a back, so it is ejected blank.
    if (wantsSide && context.state.isBackSide != (value.integer == backSide))
        pcl5_page_eject(context, eEject::always);
    pcl5_home_cursor(context);
}

void pcl5_set_output_bin(PCL5Context& context, const PCL5ParamValue& value) {
    context.device.setOutputBin(value.integer);
}

void pcl5_set_left_registration(PCL5Context& context, const PCL5ParamValue& value) {
    setRegistration(context, &Point::x, value.real);
}

void pcl5_set_top_registration(PCL5Context& context, const PCL5ParamValue& value) {
    setRegistration(context, &Point::y, value.real);
}

void pcl5_set_unit_of_measure(PCL5Context& context, const PCL5ParamValue& value) {
    const double wanted = std::clamp<double>(value.real, pclUnitsPerInch[0], unitsPerInch);
    // The error is relative to the candidate, not to the wanted number. For 110, the candidate 100
    // is off by 0.1 and 120 by 0.083, so 120 is chosen. The smaller one wins a tie.
    const auto relativeError = [wanted](int32_t unit) { return std::abs(unit - wanted) / unit; };
    context.page().pclUnitSize = unitsPerInch / std::ranges::min(pclUnitsPerInch, {}, relativeError);
    pcl5_set_hmi_from_font(context);
}

} // namespace DrunVexa::pcl5
