/*
 * Turns raster commands into rows of pixels for the device. A transfer opens an area if there is
 * none, reads its bytes and hands them to the area's decoder as a plane. A finished row goes to
 * the device, but never beyond the area's height. Compression, resolution and sizes belong to the
 * print environment and outlast an area, while the count of rows and the decoder's last row belong
 * to the area. Ending the area completes a partial row, fills up a given height and moves the
 * cursor below.
 */
#include "drunvexa/pcl5in/raster.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/rasterstart.h"

#include "controller/values/byteorder.h"
#include "controller/losses.h"

#include <utility>

namespace DrunVexa::pcl5 {

namespace {

void advanceRows(PCL5Context& context, const Point& step, uint32_t rows) {
    const Point& cursor = context.state.cursor.position;
    pcl5_set_cursor(context, {cursor.x + step.x * rows, cursor.y + step.y * rows});
}

void addRows(PCL5Context& context, ByteSpan row, uint32_t usedWidth, uint32_t count) {
    // The budget is charged before the device gets the rows, so a tiny command that repeats a row
    // many times still pays for all of them. The 64-bit product can't overflow as a 32-bit one
    // could.
    context.budget.spendOnSamples(uint64_t{row.size()} * count, context.jobReader.tell());
    context.device.addImageRows(row, usedWidth, count);
}

// Sends the decoder's row to the device, as often as the area has room for it.
void deliverRows(PCL5Context& context, RasterArea& area, uint32_t count) {
    // The count of rows never exceeds the height, so this difference can't wrap. With a height of
    // 10 and 8 rows delivered, a count of 5 becomes 2.
    count = std::min(count, area.height - area.rows);
    if (count == 0)
        return;
    area.rows += count;
    const uint32_t dataWidth = area.decoder.getDataWidth();
    // Without a source width a row is only as wide as its data. A row without data then has the
    // full width if blank rows show, and otherwise a width of 1.
    const bool hasFullWidth = context.mpe().rast_info.sizes.sourceWidth || (dataWidth == 0 && area.blankRowsShow);
    addRows(context, area.decoder.getRow(), hasFullWidth ? area.width : std::max(dataWidth, 1u), count);
}

void deliverBlankRows(PCL5Context& context, RasterArea& area, uint32_t count) {
    area.decoder.clear();
    deliverRows(context, area, count);
}

// Nothing is printed where a job moves down: in a palette that begins with black, rows of zeros would be a black bar.
void skipRows(PCL5Context& context, RasterArea& area, uint32_t count) {
    // The decoder's row is cleared although white is sent, so a delta row after the gap builds on
    // zeros and not on the row before it.
    area.decoder.clear();
    count = std::min(count, area.height - area.rows);
    if (count == 0)
        return;
    area.rows += count;
    const bool hasFullWidth =
        context.mpe().rast_info.sizes.sourceWidth || !context.device.getRopMode().sourceTransparent;
    const Bytes row(area.decoder.getRow().size(), area.whiteByte);
    addRows(context, row, hasFullWidth ? area.width : 1, count);
}

void tellOfDamage(RasterArea& area) {
    // The exchange returns the old flag, so an area with many bad rows is reported once.
    if (!std::exchange(area.isDamaged, true))
        DIZ::reportLoss(DIZ::lossImageInPart);
}

void addPlane(PCL5Context& context, RasterArea& area, eCompression compression, ByteSpan data) {
    // Where pages are only counted, the rows matter but their pixels don't.
    if (!area.decoder.addPlane(compression, context.device.isDrawing() ? data : ByteSpan()))
        tellOfDamage(area);
}

void finishRow(PCL5Context& context, RasterArea& area) {
    area.decoder.finishRow();
    deliverRows(context, area, 1);
}

void finishPartialRow(PCL5Context& context, RasterArea& area) {
    if (!area.decoder.hasPartialRow())
        return;
    // A job may stop after some planes of a row. The others are added as empty ones, so that the
    // row counts and its pixels are not lost.
    area.decoder.addEmptyPlanes(context.mpe().rast_info.compression);
    finishRow(context, area);
}

// Each row has a header: a byte for its kind and two for its length or, if it has no data, for the number of rows.
void transferAdaptiveRows(PCL5Context& context, RasterArea& area, ByteSpan data) {
    constexpr size_t headerSize = 3;
    constexpr uint8_t emptyRows = 4, duplicateRows = 5;
    // A transfer without data is still one row, and a blank one.
    if (data.empty())
        deliverBlankRows(context, area, 1);
    while (data.size() >= headerSize) {
        const uint8_t kind = data[0];
        const uint16_t count = DIZ::dizReadUInt16(&data[1], DIZ::dizBigEndian);
        data = data.subspan(headerSize);
        // Kinds 0 to 3 are compression methods by number. For example, the bytes 0, 0, 1, 0xC0 are
        // one unencoded row with a single byte of data, and 5, 0, 1 after them repeats it once.
        if (kind < emptyRows) {
            if (count > data.size())
                tellOfDamage(area);
            // A length beyond the end of the transfer is cut to what is there, so the row is still
            // drawn and the loop ends.
            const size_t length = std::min<size_t>(count, data.size());
            addPlane(context, area, eCompression(kind), data.first(length));
            finishRow(context, area);
            data = data.subspan(length);
        } else if (kind == emptyRows && count > 0) {
            deliverBlankRows(context, area, count);
        } else if (kind == duplicateRows) {
            deliverRows(context, area, count);
        } else if (kind > duplicateRows) {
            // The meaning of the two count bytes is unknown for such a kind, so the next header
            // can't be found and the rest of the transfer is dropped.
            tellOfDamage(area);
            area.decoder.clear();
            return;
        }
    }
}

// Opens an area if there is none. Returns null where there is no room for one.
RasterArea* getOpenArea(PCL5Context& context) {
    if (!context.state.rasterArea)
        pcl5_start_raster_graphics(context, {});
    return context.state.rasterArea ? &*context.state.rasterArea : nullptr;
}

// Rows that have no area still move the cursor.
void passOverRows(PCL5Context& context, uint32_t rows) {
    // A given height of 0 leaves no rows to pass over, so the cursor stays.
    if (context.mpe().rast_info.sizes.sourceHeight == 0u)
        return;
    context.state.cursor.isExplicit = true;
    advanceRows(context, pcl5_raster_row_step(context), rows);
}

void transfer(PCL5Context& context, int32_t count, bool endsRow) {
    RasterArea* area = getOpenArea(context);
    if (!area) {
        // The data must be consumed even if nothing is drawn, or its bytes would be read as text
        // and commands.
        context.input->skip(count);
        passOverRows(context, endsRow ? 1 : 0);
        return;
    }
    context.state.cursor.isExplicit = true;
    // Once data has come, the cursor no longer returns to its place before the area.
    if (count > 0)
        area->cursorAtStart.reset();
    area->transfer.clear();
    if (context.input->append(area->transfer, size_t(count)) < size_t(count))
        tellOfDamage(*area);

    const eCompression compression = context.mpe().rast_info.compression;
    // An adaptive block finishes its rows itself, so endsRow has no effect on it.
    if (compression == eCompression::adaptive) {
        transferAdaptiveRows(context, *area, area->transfer);
        return;
    }
    addPlane(context, *area, compression, area->transfer);
    if (endsRow)
        finishRow(context, *area);
}

void setDestinationSize(double& size, const PCL5ParamValue& value) {
    // A negative size is ignored and the former one stays.
    if (value.real >= 0)
        size = value.getLimitedReal() * unitsPerDecipoint;
}

} // namespace

void pcl5_end_raster_graphics(PCL5Context& context) {
    if (!context.state.rasterArea)
        return;
    RasterArea& area = *context.state.rasterArea;
    finishPartialRow(context, area);
    const bool hasGivenHeight = context.mpe().rast_info.sizes.sourceHeight.has_value();
    // An area that got no data puts the cursor back, if its height was given or no row was
    // counted. The move by the area's rows below then starts from there.
    if (area.cursorAtStart && (hasGivenHeight || area.rows == 0))
        pcl5_set_cursor(context, *area.cursorAtStart);
    if (hasGivenHeight) {
        if (area.blankRowsShow)
            deliverBlankRows(context, area, area.height);
        else
            context.device.addImageRows({}, 0, 0);
        // The cursor moves by the whole given height, even if fewer rows came. Without one it
        // moves by the rows counted.
        area.rows = area.height;
    }
    advanceRows(context, area.rowStep, area.rows);
    context.state.rasterArea.reset();
}

void pcl5_start_raster(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t atCursor = 1, scaled = 2;
    // The two modes are bits: 3 starts a scaled area at the cursor. A magnitude above 3 counts as
    // 0, which is neither.
    const int32_t mode = value.getMagnitude() <= (atCursor | scaled) ? value.getMagnitude() : 0;
    pcl5_start_raster_graphics(context, {true, (mode & atCursor) != 0, (mode & scaled) != 0});
}

// The area is not closed here, only its image is flushed. Its cursor move is left to
// pcl5_end_raster_graphics.
void pcl5_end_raster(PCL5Context& context, const PCL5ParamValue&) { context.device.flushImage(); }

void pcl5_end_and_reset_raster(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_end_raster(context, value);
    context.mpe().rast_info.leftMargin = 0;
    context.mpe().rast_info.compression = eCompression::unencoded;
}

void pcl5_transfer_plane(PCL5Context& context, const PCL5ParamValue& value) {
    transfer(context, value.getLimitedMagnitude(), false);
}

void pcl5_transfer_row(PCL5Context& context, const PCL5ParamValue& value) {
    transfer(context, value.getLimitedMagnitude(), true);
}

void pcl5_raster_y_offset(PCL5Context& context, const PCL5ParamValue& value) {
    // The command starts an area of its own only in a macro.
    if (value.integer == 0 || (!context.state.rasterArea && !context.macros.isRunning()))
        return;
    const auto rows = uint32_t(value.getLimitedMagnitude());
    if (RasterArea* area = getOpenArea(context)) {
        // The partial row must go out before the gap, because skipping rows clears the decoder.
        finishPartialRow(context, *area);
        skipRows(context, *area, rows);
    } else {
        passOverRows(context, rows);
    }
}

void pcl5_set_compression(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr DIZ::CLossKind unknownMethod{"raster compression method is unknown; its rows may be wrong",
                                           "raster compression methods are unknown; their rows may be wrong"};
    const auto method = eCompression(value.integer);
    // The number is checked because the cast accepts any value. One between deltaRow and adaptive
    // is reported too, and the method in force stays.
    if ((method >= eCompression::unencoded && method <= eCompression::deltaRow) || method == eCompression::adaptive)
        context.mpe().rast_info.compression = method;
    else
        DIZ::reportLoss(unknownMethod, std::to_string(value.integer));
}

void pcl5_set_raster_resolution(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr uint32_t lowerResolutions[] = {75, 100, 150, 200, 300};
    // The first resolution that is not below the value is taken: 120 becomes 150. Values above
    // 300, and negative ones, which the cast makes huge, become the device's resolution.
    const auto* next = std::ranges::lower_bound(lowerResolutions, uint32_t(value.integer));
    context.mpe().rast_info.resolution = next == std::end(lowerResolutions) ? deviceResolution : *next;
}

void pcl5_set_presentation_mode(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t alongText = 0, alongSheetWidth = 3;
    RasterGraphicsInfo& info = context.mpe().rast_info;
    if (value.integer == alongText || value.integer == alongSheetWidth)
        info.alongSheetWidth = value.integer == alongSheetWidth;
    // The width has to be reset first. The next step drops the height wherever no width is left,
    // so without colour both go.
    if (value.integer == alongText && !context.config.supportsColor)
        info.sizes.sourceWidth.reset();
    if (value.integer == alongText && !info.sizes.sourceWidth)
        info.sizes.sourceHeight.reset();
}

void pcl5_set_source_width(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().rast_info.sizes.sourceWidth = uint32_t(value.getLimitedMagnitude());
}

void pcl5_set_source_height(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().rast_info.sizes.sourceHeight = uint32_t(value.getLimitedMagnitude());
}

void pcl5_set_destination_width(PCL5Context& context, const PCL5ParamValue& value) {
    setDestinationSize(context.mpe().rast_info.sizes.destinationWidth, value);
}

void pcl5_set_destination_height(PCL5Context& context, const PCL5ParamValue& value) {
    setDestinationSize(context.mpe().rast_info.sizes.destinationHeight, value);
}

} // namespace DrunVexa::pcl5
