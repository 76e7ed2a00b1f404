/*
 * Ends pages, hands the device the setup for the next one, and reads back what the device made of
 * it. Commands that change the setup go through startPage, which ejects a marked page, changes a
 * setup drawn from device and environment, sets it and homes the cursor. The eject has to come
 * first, because pcl5_set_page_device leaves a page with marks alone. The environment's format is
 * then refilled by set_MPE_from_device. A change of print direction needs no new page and turns
 * the text area in place.
 */
#include "drunvexa/pcl5in/pagecontrol.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/margins.h"

namespace DrunVexa::pcl5 {

namespace {

int32_t pointsToUnits(double points) { return int32_t(points * unitsPerPoint + 0.5); }

void setPrintDirection(PCL5Context& context, int32_t direction) {
    if (direction == context.page().printDirection)
        return;
    // The pending underline belongs to the old direction, so it is flushed before the page is
    // turned.
    pcl5_underline_flush(context);
    const PageCtrlInfo oldPage = context.page();
    pcl5_rotate_page_info(context.page(), direction);
    pcl5_text_origin_moved(context, oldPage);
}

// Ends a page that has marks and starts one with the setup that `change` makes.
template<class F> void startPage(PCL5Context& context, F&& change) {
    pcl5_page_eject(context, eEject::ifMarked);
    Pcl5PageSetup setup = pcl5_get_page_setup(context);
    change(setup);
    pcl5_set_page_device(context, setup);
    pcl5_home_cursor(context);
}

// A new size or orientation starts afresh, even if it turns out to be the old one.
template<class F> void startPageLayout(PCL5Context& context, F&& change) {
    // The print direction goes back to 0 inside the callback, so that the old page and its overlay
    // are finished in their own direction first.
    startPage(context, [&](Pcl5PageSetup& setup) {
        setPrintDirection(context, 0);
        change(setup);
    });
    // The device readback resets the margins only if the layout differs, so they are set here
    // again for a repeated size. The cursor was homed with the earlier margins and has to be homed
    // once more at the end.
    pcl5_set_default_margins(context);
    hpgl2_reset_for_environment(context, eScalingPoints::reset);
    pcl5_reset_pattern_reference_point(context);
    context.state.overlayEnabled = false;
    pcl5_home_cursor(context);
}

// This doesn't go through startPageLayout, so margins and print direction survive unless the
// readback finds a different layout, and even then the print direction stays.
void setCustomSize(PCL5Context& context, int32_t Pcl5PageSetup::*side, int32_t decipoints) {
    if (decipoints > 0 && decipoints <= longestCustomSide)
        startPage(context, [&](Pcl5PageSetup& setup) { setup.*side = decipoints; });
}

void endPage(PCL5Context& context) {
    PCL5PrintState& state = context.state;
    context.checkAbort();
    context.device.setCopies(context.mpe().job_info.copies);
    context.device.endPage(state.monochrome);
    state.hpgl2_state.plotSize.reset();
    // The side flips after each page. For a setup without duplex, set_MPE_from_device turns it
    // back to the front.
    state.isBackSide = !state.isBackSide;
    state.text_run_state.devicePrepared = false;
    // An overlay may have left the device with a setup of its own.
    pcl5_set_page_device(context, pcl5_get_page_setup(context));
}

} // namespace

// The underline is flushed before the test for marks, so that it still goes onto this page. The
// overlay runs after the test, so an overlay alone doesn't make an empty page count as marked.
void pcl5_page_eject(PCL5Context& context, eEject kind) {
    pcl5_underline_flush(context);
    if (kind == eEject::ifMarked && !context.device.pageHasMarks())
        return;
    pcl5_run_overlay(context);
    endPage(context);
    if (kind == eEject::formFeed)
        pcl5_cursor_to_first_line(context);
}

Pcl5PageSetup pcl5_get_page_setup(const PCL5Context& context) {
    const PageFormat& format = context.page().format;
    // Starting from the device's setup keeps the custom width and height, which PageFormat doesn't
    // hold.
    Pcl5PageSetup setup = context.device.getPageSetup();
    setup.pageSize = format.pageSize;
    setup.isSizeChosen = format.isSizeChosen;
    setup.orientation = format.orientation;
    setup.paperSource = format.paperSource;
    setup.mediaType = format.mediaType;
    setup.duplex = context.mpe().job_info.duplex;
    setup.tumble = context.mpe().job_info.tumble;
    return setup;
}

void pcl5_set_page_device(PCL5Context& context, const Pcl5PageSetup& setup) {
    if (context.device.pageHasMarks())
        return;
    context.device.setPageDevice(setup);
    set_MPE_from_device(context);
}

void set_MPE_from_device(PCL5Context& context) {
    const Pcl5PageSetup& setup = context.device.getPageSetup();
    const Pcl5Sheet& sheet = context.device.getSheet();
    PageFormat format{setup.pageSize,  setup.isSizeChosen,         setup.orientation,          setup.paperSource,
                      setup.mediaType, pointsToUnits(sheet.width), pointsToUnits(sheet.height)};
    const double offset = isLandscape(setup.orientation) ? sheet.offsets.landscape : sheet.offsets.portrait;
    // The offset is still 0 here, so getLogicalWidth gives the full width of the sheet. Half of
    // that is the limit, which keeps the logical width from going negative: with a width of 100,
    // an offset of 60 becomes 50 and leaves 0.
    format.offset = std::min(pointsToUnits(offset), format.getLogicalWidth() / 2);
    // The comparison needs the old format, so it comes before the assignment.
    const bool keepsLayout = format.hasLayoutOf(context.page().format);
    context.page().format = format;
    if (!keepsLayout) {
        pcl5_set_default_margins(context);
        hpgl2_reset_for_environment(context, eScalingPoints::reset);
    }
    context.mpe().job_info.duplex = setup.duplex;
    context.mpe().job_info.tumble = setup.tumble;
    if (!setup.duplex)
        context.state.isBackSide = false;
}

void pcl5_set_media_type(PCL5Context& context, const CEDLString& name) {
    startPage(context, [&](Pcl5PageSetup& setup) {
        // Names that aren't numbers count as 0 here and pass. A refused type still ends a marked
        // page, since the eject has already happened.
        if (parseInteger(name).value_or(0) < 0)
            pcl5_refuse(context, "Out of range PCL media type");
        else
            setup.mediaType = name.empty() ? Pcl5MediaType() : Pcl5MediaType::fromName(name);
    });
}

// The direction must be from 0 to 3, or the loop wouldn't end. Take a page 80 wide and 100 long,
// with top margin 5, text length 88, left margin 10 and right margin 65. One turn gives top margin
// 10, text length 55, left margin 5 + 2 = 7 and right margin 95, on a page now 100 wide and 80
// long.
void pcl5_rotate_page_info(PageCtrlInfo& page, int32_t printDirection) {
    // Each quarter turn makes the bottom margin the left one, and the left margin the top one.
    while (page.printDirection != printDirection) {
        const PageCtrlInfo old = page;
        page.printDirection = (old.printDirection + 1) % 4;
        page.topMargin = old.leftMargin;
        page.textLength = old.rightMargin - old.leftMargin;
        page.leftMargin = old.getTextBottom() - old.textLength;
        page.rightMargin = old.getTextBottom();
    }
}

void pcl5_set_page_size(PCL5Context& context, const PCL5ParamValue& value) {
    startPageLayout(context, [&](Pcl5PageSetup& setup) {
        setup.pageSize = value.integer;
        setup.isSizeChosen = true;
    });
}

void pcl5_set_page_length(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t fewestLines = 5, mostLines = 128;
    if (value.integer < fewestLines || value.integer > mostLines)
        return;
    startPageLayout(context, [&](Pcl5PageSetup& setup) {
        // The page is read inside the callback, when the print direction is already 0.
        const PageCtrlInfo& page = context.page();
        const double length = double(value.integer) * page.vmi, spare = page.format.getLogicalLength() - length;
        // Drivers repeat the length of a sheet that they have chosen, from a size in whole points. Others of that
        // length may be narrower.
        const bool isOwnLength = spare > -unitsPerPoint && spare < page.vmi;
        if (length > 0 && !isOwnLength) // it is 0 without line spacing
            setup.pageSize = findPageSizeByLength(length / unitsPerPoint, setup.orientation);
    });
}

void pcl5_set_custom_page_width(PCL5Context& context, const PCL5ParamValue& value) {
    setCustomSize(context, &Pcl5PageSetup::customWidth, value.integer);
}

void pcl5_set_custom_page_length(PCL5Context& context, const PCL5ParamValue& value) {
    setCustomSize(context, &Pcl5PageSetup::customHeight, value.integer);
}

void pcl5_set_orientation(PCL5Context& context, const PCL5ParamValue& value) {
    const auto orientation = eOrientation(value.integer);
    // Unlike a repeated page size, a repeated orientation is ignored entirely: it ejects nothing
    // and resets nothing.
    if (orientation < eOrientation::portrait || orientation > eOrientation::reverseLandscape ||
        orientation == context.page().format.orientation)
        return;
    startPageLayout(context, [&](Pcl5PageSetup& setup) {
        setup.orientation = orientation;
        // The line spacing returns to the default environment's, and the column width is taken
        // from the font again below.
        context.page().vmi = context.state.defaultEnvironment.page_info.vmi;
    });
    pcl5_set_hmi_from_font(context);
}

void pcl5_select_print_direction(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer >= 0 && value.integer < 360 && value.integer % 90 == 0)
        setPrintDirection(context, value.integer / 90);
}

void pcl5_set_paper_source(PCL5Context& context, const PCL5ParamValue& value) {
    // The page is ended for any value, even for a negative one that is then refused.
    startPage(context, [&](Pcl5PageSetup& setup) {
        if (value.integer < 0)
            pcl5_refuse(context, "Out of range PCL paper source");
        if (value.integer > 0) // 0 only prints the page
            setup.paperSource = value.integer;
    });
}

void pcl5_set_monochrome_mode(PCL5Context& context, const PCL5ParamValue& value) {
    // endPage passes one mode for the whole page, so it can't change once there are marks.
    if ((value.integer == 0 || value.integer == 1) && !context.device.pageHasMarks())
        context.state.monochrome = value.integer == 1;
}

void pcl5_flush_pages(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t includingPartialPage = 1;
    // The form feed ejects even a page without marks and puts the cursor on the first line. Other
    // values do nothing.
    if (value.integer == includingPartialPage)
        pcl5_page_eject(context, eEject::formFeed);
}

} // namespace DrunVexa::pcl5
