/*
 * Moves the cursor for control characters and positioning commands. Moves to a new place go
 * through pcl5_set_cursor, which clamps them to the logical page and takes the underline along; a
 * carriage return sets x itself and flushes the underline instead. Moves down by lines go through
 * feed, which ejects the page when its end is passed. The setters leave isExplicit alone, so each
 * command that places the cursor has to set it.
 */
#include "drunvexa/pcl5in/cursor.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/margins.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5 {

namespace {

constexpr size_t cursorStackDepth = 20;
// A row's baseline lies three quarters down: with a line spacing of 1200, the first line is at y =
// 900.
constexpr double baselineInRow = 0.75;
constexpr int32_t columnsPerTab = 8;

// y counts from the top margin, so places within that margin are negative, down to -topMargin.
Point clampToPage(const PageCtrlInfo& page, const Point& position) {
    return {std::clamp<double>(position.x, 0, page.getWidth()),
            std::clamp<double>(position.y, -page.topMargin, page.getTextBottom())};
}

// A value with a sign is a distance from the cursor.
void moveHorizontally(PCL5Context& context, int32_t sign, double x) {
    CursorState& cursor = context.state.cursor;
    cursor.isExplicit = true;
    pcl5_set_cursor_x(context, sign ? cursor.position.x + x : x);
    // x is still the parameter here, so a relative move to the left flushes the underline.
    if (x < 0)
        pcl5_underline_flush(context);
}

void moveVertically(PCL5Context& context, int32_t sign, double y) {
    CursorState& cursor = context.state.cursor;
    cursor.isExplicit = true;
    pcl5_set_cursor_y(context, sign ? cursor.position.y + y : y);
}

// Fractions of a unit are dropped: 10.9 moves by 10 units.
double inPclUnits(const PCL5Context& context, const PCL5ParamValue& value) {
    return std::trunc(value.getLimitedReal()) * context.page().pclUnitSize;
}

void feed(PCL5Context& context, double distance) {
    const PageCtrlInfo& page = context.page();
    context.state.cursor.isExplicit = true;
    const double y = context.state.cursor.position.y + distance;
    // With perforation skip a page ends with its text length, otherwise with the bottom that the
    // cursor can reach.
    if (y <= (page.perforationSkip ? page.textLength : page.getTextBottom())) {
        pcl5_set_cursor_y(context, y);
        return;
    }
    pcl5_page_eject(context, eEject::formFeed);
    // Without perforation skip the feed runs on across the page boundary: on a page 79200 long, y
    // = 79500 becomes 300 on the next. With it, the cursor stays where the eject has put it.
    if (!page.perforationSkip)
        pcl5_set_cursor_y(context, y - page.getLength());
}

} // namespace

void pcl5_set_cursor(PCL5Context& context, const Point& position) {
    context.state.cursor.position = clampToPage(context.page(), position);
    pcl5_underline_follow_cursor(context);
}

void pcl5_set_cursor_x(PCL5Context& context, double x) {
    pcl5_set_cursor(context, {x, context.state.cursor.position.y});
}
void pcl5_set_cursor_y(PCL5Context& context, double y) {
    pcl5_set_cursor(context, {context.state.cursor.position.x, y});
}
void pcl5_cursor_to_first_line(PCL5Context& context) { pcl5_set_cursor_y(context, baselineInRow * context.page().vmi); }

void pcl5_home_cursor(PCL5Context& context) {
    pcl5_carriage_return(context);
    pcl5_cursor_to_first_line(context);
}

// x is set directly, since pcl5_set_cursor would make the underline follow back to the margin.
void pcl5_carriage_return(PCL5Context& context) {
    context.state.cursor.position.x = context.page().leftMargin;
    pcl5_underline_flush(context);
}

void pcl5_wrap_if_needed(PCL5Context& context, int32_t width) {
    const PageCtrlInfo& page = context.page();
    const double x = context.state.cursor.position.x;
    // With the right margin at 5000 and the page 6000 wide, a character 200 wide wraps from x =
    // 4900, but not from 5500, where only the page's edge counts.
    const bool passesMargin = x >= page.leftMargin && x <= page.rightMargin && x + width > page.rightMargin;
    const bool passesEdge = x >= page.rightMargin && x + width > page.getWidth();
    if (passesMargin || passesEdge) {
        pcl5_carriage_return(context);
        feed(context, page.vmi);
    }
}

// The context must already hold the new page settings, and oldPage must be a copy from before the
// change. Positions go from the old cursor space to the logical page and back into the new one: if
// the top margin grows from 1800 to 3600, y = 2000 becomes 200.
void pcl5_transform_positions(PCL5Context& context, const PageCtrlInfo& oldPage) {
    const Matrix change =
        DIZ::concat(pcl5_cursor_to_logical_page(oldPage), inverse(pcl5_cursor_to_logical_page(context.page())));
    CursorState& cursor = context.state.cursor;
    // The position is assigned directly, because pcl5_set_cursor would have the underline follow
    // while its segment is still in the old coordinates.
    cursor.position = clampToPage(context.page(), change.map(cursor.position));
    // Saved positions aren't clamped here; that happens when they are popped.
    for (Point& position : cursor.stack)
        position = change.map(position);
    UnderlineSegment& underline = context.state.text_run_state.segment;
    underline.start = change.map(underline.start);
    underline.end = change.map(underline.end);
}

void pcl5_backspace(PCL5Context& context) {
    CursorState& cursor = context.state.cursor;
    TextInfo& text = context.mpe().text_info;
    const int32_t hmi = pcl5_get_hmi(context), leftMargin = context.page().leftMargin;
    // A proportional font goes back by the width of the last character and notes a pending
    // overstrike; a fixed-pitch font goes back by the column width.
    text.overstrikePending = !pcl5_get_current_font(context, context.mpe().font_info).isFixedPitch();
    const double x = cursor.position.x - (text.overstrikePending ? text.last_char_width : hmi);
    cursor.isExplicit = true;
    // The left margin stops a backspace that starts at or right of it. From further left, only the
    // page's edge does.
    pcl5_set_cursor_x(context, cursor.position.x >= leftMargin ? std::max<double>(x, leftMargin) : x);
    pcl5_underline_flush(context);
}

void pcl5_horizontal_tab(PCL5Context& context) {
    const PageCtrlInfo& page = context.page();
    const double tabWidth = double(columnsPerTab) * pcl5_get_hmi(context);
    // Without a column width there are no tab stops, and the division below would be by zero.
    if (tabWidth == 0)
        return;
    context.state.cursor.isExplicit = true;
    const double x = context.state.cursor.position.x;
    if (x < page.leftMargin) {
        pcl5_carriage_return(context);
        return;
    }
    // With the left margin at 1000 and a tab width of 5760, x = 1000 goes to 6760: a cursor on a
    // stop moves to the next one.
    const double stop = page.leftMargin + (std::trunc((x - page.leftMargin) / tabWidth) + 1) * tabWidth;
    // The right margin ends a tab that starts before it, but one that starts beyond it goes on to
    // the next stop.
    pcl5_set_cursor_x(context, x <= page.rightMargin ? std::min<double>(stop, page.rightMargin) : stop);
}

void pcl5_control_cr(PCL5Context& context) {
    context.state.cursor.isExplicit = true;
    pcl5_carriage_return(context);
    if (context.page().lineTermination.returnFeedsLine)
        feed(context, context.page().vmi);
}

// The flag isExplicit is set by feed.
void pcl5_control_lf(PCL5Context& context) {
    if (context.page().lineTermination.feedsReturn)
        pcl5_carriage_return(context);
    feed(context, context.page().vmi);
}

void pcl5_control_ff(PCL5Context& context) {
    context.state.cursor.isExplicit = true;
    // The return comes before the eject, so that the underline is flushed while its page is still
    // current.
    if (context.page().lineTermination.feedsReturn)
        pcl5_carriage_return(context);
    pcl5_page_eject(context, eEject::formFeed);
}

void pcl5_move_to_column(PCL5Context& context, const PCL5ParamValue& value) {
    moveHorizontally(context, value.sign, pcl5_round_to_ndp(value.getLimitedReal(), 4) * pcl5_get_hmi(context));
}

void pcl5_move_to_row(PCL5Context& context, const PCL5ParamValue& value) {
    const double rows = pcl5_round_to_ndp(value.getLimitedReal(), 4);
    // An absolute row means its baseline: with a line spacing of 1200, row 2 is at y = 3300. A
    // relative move of 2 is just 2400.
    moveVertically(context, value.sign, (value.sign ? rows : rows + baselineInRow) * context.page().vmi);
}

void pcl5_move_x_in_decipoints(PCL5Context& context, const PCL5ParamValue& value) {
    moveHorizontally(context, value.sign, pcl5_round_to_ndp(value.getLimitedReal(), 2) * unitsPerDecipoint);
}

void pcl5_move_y_in_decipoints(PCL5Context& context, const PCL5ParamValue& value) {
    moveVertically(context, value.sign, pcl5_round_to_ndp(value.getLimitedReal(), 1) * unitsPerDecipoint);
}

void pcl5_move_x_in_units(PCL5Context& context, const PCL5ParamValue& value) {
    moveHorizontally(context, value.sign, inPclUnits(context, value));
}

void pcl5_move_y_in_units(PCL5Context& context, const PCL5ParamValue& value) {
    moveVertically(context, value.sign, inPclUnits(context, value));
}

void pcl5_half_line_feed(PCL5Context& context, const PCL5ParamValue&) { feed(context, context.page().vmi / 2.0); }

void pcl5_push_or_pop_cursor(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t push = 0, pop = 1;
    // Other values return before the cursor becomes explicit.
    if (value.integer != push && value.integer != pop)
        return;
    CursorState& cursor = context.state.cursor;
    cursor.isExplicit = true;
    // A push onto a full stack and a pop from an empty one leave position and stack alone, but
    // still make the cursor explicit.
    if (value.integer == push && cursor.stack.size() < cursorStackDepth) {
        cursor.stack.push_back(cursor.position);
    } else if (value.integer == pop && !cursor.stack.empty()) {
        pcl5_set_cursor(context, cursor.stack.back());
        cursor.stack.pop_back();
    }
}

void pcl5_set_line_termination(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer >= 0 && value.integer <= LineTermination::lastMode)
        context.page().lineTermination = LineTermination::fromMode(value.integer);
}

} // namespace DrunVexa::pcl5
