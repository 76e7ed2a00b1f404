/*
 * Converts margins and spacing from the columns, lines and fractions of an inch that commands
 * bring into internal units on the current page. Horizontal margins are multiplied out with the
 * HMI, which comes from the font on first need, and vertical ones with the VMI, so a later change
 * of spacing doesn't move margins already set. Changes of a margin carry the picture frame's
 * anchor along. A cursor that hasn't been placed explicitly follows the left margin, the top
 * margin and the line spacing.
 */
#include "drunvexa/pcl5in/margins.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5 {

namespace {

constexpr int32_t halfInch = unitsPerInch / 2;

// The text ends half an inch above the page's bottom edge, or at the edge itself when less than
// that is left below the top margin, so that the length doesn't turn negative.
int32_t getDefaultTextLength(const PageCtrlInfo& page) {
    return page.getTextBottom() >= halfInch ? page.getTextBottom() - halfInch : page.getTextBottom();
}

// In a turned print direction any margin may be the one that the picture frame counts from.
void setMargin(PCL5Context& context, int32_t PageCtrlInfo::*margin, int64_t length) {
    // The anchor is carried from the old margins to the new ones, so the old page must be copied
    // before the change.
    const PageCtrlInfo oldPage = context.page();
    context.page().*margin = int32_t(length);
    pcl5_picture_frame_carry_anchor(context, oldPage);
}

// Drops the sign, cuts the value to four decimals and rounds to the nearest unit. With 48 steps
// per inch, a value of 8 gives unitsPerInch / 6, or six lines per inch.
int32_t toMotionIndex(const PCL5ParamValue& value, int32_t stepsPerInch) {
    return int32_t(pcl5_truncate_to_ndp(std::abs(value.getLimitedReal()), 4) * unitsPerInch / stepsPerInch + 0.5);
}

void setVmi(PCL5Context& context, int32_t vmi) {
    if (vmi > context.page().getLength())
        return;
    context.page().vmi = vmi;
    if (!context.state.cursor.isExplicit)
        pcl5_cursor_to_first_line(context);
}

} // namespace

void pcl5_set_default_margins(PCL5Context& context) {
    PageCtrlInfo& page = context.page();
    page.topMargin = page.getLength() >= halfInch ? halfInch : 0;
    page.textLength = getDefaultTextLength(page);
    page.leftMargin = 0;
    page.rightMargin = page.getWidth();
}

// The old page must be a copy from before the change, because the pattern reference point goes
// through the old and the new text origin to stay at its place on the logical page.
void pcl5_text_origin_moved(PCL5Context& context, const PageCtrlInfo& oldPage) {
    pcl5_transform_positions(context, oldPage);
    Point& reference = context.mpe().print_model.patternReferencePoint;
    reference = pcl5_transform_point(reference, pcl5_cursor_to_logical_page(oldPage),
                                     pcl5_cursor_to_logical_page(context.page()));
    pcl5_picture_frame_carry_anchor(context, oldPage);
}

int32_t pcl5_get_hmi(PCL5Context& context) {
    if (!context.page().hmi)
        pcl5_set_hmi_from_font(context);
    return *context.page().hmi;
}

void pcl5_set_hmi_from_font(PCL5Context& context) {
    const FontInfo& font = pcl5_get_current_font(context, context.mpe().font_info);
    context.page().hmi = pcl5_round_to_pcl_unit(context.page(), font.hmi * unitsPerPoint);
}

// Clamping comes first so that the result fits into 32 bits. With a PCL unit of 24, a length of
// 100 is 4.17 units, which rounds to 4 and gives 96.
int32_t pcl5_round_to_pcl_unit(const PageCtrlInfo& page, double length) {
    constexpr double longest = 1e8; // beyond every page
    return int32_t(std::round(std::clamp(length, -longest, longest) / page.pclUnitSize)) * page.pclUnitSize;
}

void pcl5_set_left_margin(PCL5Context& context, const PCL5ParamValue& value) {
    const int64_t margin = int64_t{value.getLimitedMagnitude()} * pcl5_get_hmi(context);
    if (margin >= context.page().rightMargin)
        return;
    setMargin(context, &PageCtrlInfo::leftMargin, margin);
    const CursorState& cursor = context.state.cursor;
    if (!cursor.isExplicit || cursor.position.x < double(margin))
        pcl5_carriage_return(context);
}

void pcl5_set_right_margin(PCL5Context& context, const PCL5ParamValue& value) {
    // The named column still belongs to the text area, so the margin lies at its far side: column
    // 79 gives 80 column widths. A margin beyond the page is cut to the page's width.
    const int64_t margin =
        std::min<int64_t>(int64_t{value.getLimitedMagnitude() + 1} * pcl5_get_hmi(context), context.page().getWidth());
    if (margin <= context.page().leftMargin)
        return;
    setMargin(context, &PageCtrlInfo::rightMargin, margin);
    if (context.state.cursor.position.x > double(margin))
        pcl5_set_cursor_x(context, double(margin));
}

void pcl5_clear_horizontal_margins(PCL5Context& context, const PCL5ParamValue&) {
    setMargin(context, &PageCtrlInfo::leftMargin, 0);
    setMargin(context, &PageCtrlInfo::rightMargin, context.page().getWidth());
    if (!context.state.cursor.isExplicit)
        pcl5_carriage_return(context);
}

void pcl5_set_top_margin(PCL5Context& context, const PCL5ParamValue& value) {
    PageCtrlInfo& page = context.page();
    const int64_t margin = int64_t{value.getLimitedMagnitude()} * page.vmi;
    // Without line spacing, a count of lines has no length, so the command is ignored.
    if (page.vmi == 0 || margin > page.getLength())
        return;
    const PageCtrlInfo oldPage = page;
    page.topMargin = int32_t(margin);
    // This must follow the new top margin, from which the text bottom is measured.
    page.textLength = getDefaultTextLength(page);
    pcl5_text_origin_moved(context, oldPage);
    if (!context.state.cursor.isExplicit)
        pcl5_cursor_to_first_line(context);
}

void pcl5_set_text_length(PCL5Context& context, const PCL5ParamValue& value) {
    const PageCtrlInfo& page = context.page();
    const int64_t length = int64_t{value.getLimitedMagnitude()} * page.vmi;
    // A length of 0 lines brings back the default length.
    if (page.vmi != 0 && length <= page.getTextBottom())
        setMargin(context, &PageCtrlInfo::textLength, length ? length : getDefaultTextLength(page));
}

void pcl5_set_perforation_skip(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer == 0 || value.integer == 1)
        context.page().perforationSkip = value.integer == 1;
}

void pcl5_set_vmi(PCL5Context& context, const PCL5ParamValue& value) { setVmi(context, toMotionIndex(value, 48)); }

void pcl5_set_lines_per_inch(PCL5Context& context, const PCL5ParamValue& value) {
    // 0 stands for 12 lines, which also keeps the divisor below from being zero. Counts that don't
    // divide 48 are ignored: 6 and 8 work, 5 doesn't.
    const int32_t lines = value.integer == 0 ? 12 : value.getMagnitude();
    if (48 % lines == 0)
        setVmi(context, unitsPerInch / lines);
}

void pcl5_set_hmi(PCL5Context& context, const PCL5ParamValue& value) {
    // A font that was selected only later would bring its own.
    pcl5_get_current_font(context, context.mpe().font_info);
    context.page().hmi = toMotionIndex(value, 120);
}

} // namespace DrunVexa::pcl5
