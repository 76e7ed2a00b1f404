// DCTDecode: JPEG images as rows of 8-bit samples. jpeghuffman.h reads the coefficients, jpegidct.h makes samples of
// them. An image whose one scan has everything is decoded a band at a time; others collect their coefficients first.
#include "rip/images/filters/codecs.h"
#include "rip/images/filters/jpegdata.h"
#include "rip/images/filters/jpeghuffman.h"
#include "rip/images/filters/jpegidct.h"
#include "rip/images/filters/rowdecoder.h"
#include "rip/kernel/context.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <bit>
#include <optional>
#include <utility>

namespace rip {

namespace {

struct jpeg_component {
    uint8_t identifier = 0, h = 1, v = 1, table = 0;
    int dc_table = 0, ac_table = 0;
    int predictor = 0;
    int width = 0, height = 0;             // blocks that the image has
    int stored_width = 0;                  // blocks in whole MCUs
    int block_width = 8, block_height = 8; // samples made of a block
    std::vector<int16_t> coefficients;     // when they are collected
    std::vector<uint8_t> band;             // samples of one row of MCUs
    const uint8_t* row = nullptr;
    std::vector<uint8_t> wide_row; // of components with fewer samples

    size_t band_stride() const { return static_cast<size_t>(block_width) * static_cast<size_t>(stored_width); }
    size_t band_size() const { return band_stride() * static_cast<size_t>(block_height * v); }
};

class dct_decoder final : public row_decoder {
public:
    dct_decoder(int colour_transform, bool picky, bool keeps_data, int subsample)
        : colour_transform(colour_transform), picky(picky), subsample(subsample) {
        for (auto& table : quantisation)
            std::ranges::fill(table, 1);
        if (keeps_data)
            kept.emplace();
    }

    file_step fill(rip_context* ctx) override {
        const file_step step = row_decoder::fill(ctx);
        if (std::exchange(spoiled, false)) {
            rip_report_loss(ctx, {"A JPEG image is damaged; parts of it are wrong", nullptr});
            told = true;
        }
        cut_short = step == file_step::end && started && next_line < promised_rows && !told;
        if (kept && at_end)
            hand_over_data(ctx);
        return step;
    }

    // Goes through a whole file without a reader.
    jpeg_health examine(std::span<const uint8_t> file) {
        // Huge blank pictures take long, and have next to nothing that could be damaged.
        constexpr size_t most_samples_per_byte = 1000;
        const size_t samples_per_row_byte = static_cast<size_t>(subsample) * static_cast<size_t>(subsample);
        data = file;
        source_ended = true;
        progress last = progress::row;
        for (size_t samples = 0; last == progress::row && samples / most_samples_per_byte <= file.size();
             samples += row.size() * samples_per_row_byte)
            last = next_row();
        if (spoiled)
            return jpeg_health::wrong_in_parts;
        const bool has_ended = last == progress::end || last == progress::needs_data;
        return has_ended && started && next_line < promised_rows ? jpeg_health::cut_short : jpeg_health::sound;
    }

private:
    enum class at { markers, scan, image, end };
    // Encoders write some ten. Each scan goes over the whole image, however few bytes it has.
    static constexpr int most_scans = 1000;

    progress next_row() override {
        if (faults_to_pass > 0)
            return find_end();
        try {
            for (;;) {
                if (next_line < height && next_line < band_end) {
                    make_row();
                    return progress::row;
                }
                if (state == at::end)
                    return progress::end;
                if (!advance())
                    return progress::needs_data;
            }
        } catch (const char* text) {
            message = text;
            return progress::failed;
        }
    }

    // Returns false when more data are needed.
    bool advance() {
        if (state == at::markers)
            return read_marker();
        return state == at::scan ? decode_band() : store_band();
    }

    // Follows an image that can't be decoded, from marker to marker.
    progress find_end() {
        drop_data();
        for (;;) {
            while (data.size() >= 2 && (data[0] != 0xff || data[1] == 0 || data[1] == 0xff || (data[1] & 0xf8) == 0xd0))
                data = data.subspan(1);
            const uint8_t code = data.size() >= 2 ? data[1] : 0;
            if (code == 0xd9) {
                data = data.subspan(2);
                return progress::end;
            }
            const size_t length = data.size() >= 4 ? size_t{2} + (data[2] << 8 | data[3]) : 4;
            if (code == 0xd8 || (data.size() < length && source_ended)) { // Another image may begin.
                message = "The end of a damaged image is missing";
                return progress::failed;
            }
            if (data.size() < length)
                return progress::needs_data;
            data = data.subspan(length);
        }
    }

    // ----- the data as they came

    void see_input(std::span<const uint8_t> input) override {
        constexpr size_t most_kept = size_t{64} << 20;
        if (kept_data.size() + input.size() > most_kept)
            drop_data();
        if (kept)
            kept_data.append(reinterpret_cast<const char*>(input.data()), input.size());
    }

    // Call this where other decoders refuse the data, or show something else.
    void drop_data() {
        kept.reset();
        kept_data = {};
    }

    void hand_over_data(rip_context* ctx) {
        jpeg_image image = *std::exchange(kept, std::nullopt);
        std::string bytes = std::exchange(kept_data, {});
        bytes.resize(bytes.size() - data.size());
        const bool is_whole = next_line > 0 && next_line == promised_rows && bytes.ends_with("\xff\xd9");
        if (!is_whole || told || damaged || !ctx->distiller)
            return;
        image.width = width;
        image.height = height;
        image.ncomps = static_cast<int32_t>(components.size());
        if (!has_adobe_marker && transforms_colours() != (components.size() == 3))
            image.colour_transform = transforms_colours();
        ctx->distiller->add_jpeg_data(image, bytes);
    }

    // ----- markers

    // Damaged data often ends too early, as its codes have lost their step. What some encoders fill up files with is
    // all the same.
    void leave_unread(uint8_t byte) {
        spoiled |= filler && *filler != byte;
        filler = byte;
        ++fillers;
    }
    // A file that was cut off and then filled up with one byte has codes that make sense, for an area of one colour.
    // But the image's end is missing, too. Encoders that leave out only the end may write a line break.
    void tell_missing_end() {
        constexpr int usual_fillers = 8;
        spoiled |= fillers > usual_fillers;
    }
    void pass_over() {
        if (scans > 0 && !(data[0] == 0xff && data[1] == 0xff))
            leave_unread(data[0]);
        data = data.subspan(1);
    }
    // Ends the scan, or its part up to a restart marker. The last bytes before the marker may have been read ahead.
    void end_codes() {
        filler.reset();
        fillers = 0;
        const int left = data.size() >= 2 && data[0] == 0xff ? bits.count - bits.invented : 0;
        for (int end = left % 8 + 8; end <= left; end += 8)
            leave_unread(static_cast<uint8_t>(bits.peek(end)));
        bits = {};
    }

    // Returns false when the data isn't all here.
    bool read_marker() {
        while (data.size() >= 2 && (data[0] != 0xff || data[1] == 0 || data[1] == 0xff))
            pass_over();
        if (data.size() < 2) {
            if (source_ended)
                tell_missing_end();
            if (source_ended && collects && scans > 0) {
                state = at::image; // cut short: shows what has come
                return true;
            }
            return false;
        }
        filler.reset();
        fillers = 0;
        const uint8_t code = data[1];
        if ((code == 0xd9 && started) || (code == 0xda && scans == most_scans)) {
            spoiled |= code == 0xda;
            data = data.subspan(2);
            state = collects && next_line == 0 ? at::image : at::end;
            return true;
        }
        if (code == 0x01 || (code >= 0xd0 && code <= 0xd9)) {
            started = started || code == 0xd8;
            data = data.subspan(2);
            return true;
        }
        if (data.size() < 4)
            return false;
        const size_t length = static_cast<size_t>(data[2] << 8 | data[3]);
        if (data.size() < length + 2) {
            if (scans == 0)
                certain = length + 2; // Metadata may hold lines of programs.
            return false;
        }
        const std::span<const uint8_t> segment = data.subspan(4, std::max<size_t>(length, 2) - 2);
        data = data.subspan(std::max<size_t>(length, 2) + 2);
        if (next_line >= height && height > 0)
            return true; // all rows are out: only the end is of interest
        started = true;
        switch (code) {
        case 0xc0:
        case 0xc1:
        case 0xc2:
            read_frame(segment, code);
            break;
        case 0xc4:
            read_huffman_tables(segment);
            break;
        case 0xda:
            start_scan(segment);
            break;
        case 0xdb:
            read_quantisation(segment);
            break;
        case 0xdd:
            if (segment.size() >= 2)
                restart_interval = segment[0] << 8 | segment[1];
            break;
        case 0xe0:
        case 0xee:
            read_application_segment(code, segment);
            break;
        case 0xc3:
        case 0xc5:
        case 0xc6:
        case 0xc7:
        case 0xc9:
        case 0xca:
        case 0xcb:
        case 0xcd:
        case 0xce:
        case 0xcf:
            throw "Unsupported JPEG process";
        default:
            examines_jfif = false;
            if (code != 0xfe && (code & 0xf0) != 0xe0) // neither a comment nor an application's segment
                drop_data();
            break;
        }
        return true;
    }

    void read_application_segment(uint8_t code, std::span<const uint8_t> segment) {
        const auto begins = [&](const char* text, size_t least) {
            return segment.size() >= least && std::equal(segment.begin(), segment.begin() + 5, text);
        };
        if (code == 0xe0 && begins("JFIF", 5))
            names_colours = false; // They are YCbCr.
        if (code == 0xe0 && picky && examines_jfif && begins("JFIF", 14) && segment[5] != 1)
            throw "Wrong JPEG major version number";
        if (code == 0xee && begins("Adobe", 12)) {
            if (picky && (segment[9] || segment[10]))
                throw "Non-zero flags1 in Adobe APPE marker";
            if (picky && segment[11] > 1)
                throw "Bad color transform code in Adobe APPE marker";
            colour_transform = segment[11] != 0; // the marker knows better than the parameters
            has_adobe_marker = true;
            names_colours = false;
        }
        examines_jfif = false;
    }

    void read_frame(std::span<const uint8_t> segment, uint8_t code) {
        if (!components.empty())
            return drop_data();
        if (segment.size() < 6 || segment.size() < 6 + size_t{3} * segment[5])
            throw "Bad SOF marker";
        if (segment[0] != 8)
            throw "16 bit SOF marker";
        height = segment[1] << 8 | segment[2];
        width = segment[3] << 8 | segment[4];
        const int count = segment[5];
        if (count < 1 || count > 4)
            throw "Colour components";
        if (segment.size() != 6 + size_t{3} * segment[5])
            drop_data();
        if (width == 0)
            throw "Empty image";
        has_unknown_height = height == 0;
        promised_rows = height;
        if (has_unknown_height)
            height = UINT16_MAX;
        progressive = code == 0xc2;
        int blocks = 0; // in each MCU
        components.resize(static_cast<size_t>(count));
        for (size_t i = 0; i < components.size(); ++i) {
            jpeg_component& c = components[i];
            c.identifier = segment[6 + 3 * i];
            c.h = segment[7 + 3 * i] >> 4;
            c.v = segment[7 + 3 * i] & 15;
            c.table = segment[8 + 3 * i];
            if (count == 1)
                c.h = c.v = 1;
            if (c.h < 1 || c.h > 4 || c.v < 1 || c.v > 4)
                throw "Non-baseline sampling factors";
            if (c.table > 3)
                throw "Bad quantisation table index";
            blocks += c.h * c.v;
            most_h = std::max<int>(most_h, c.h);
            most_v = std::max<int>(most_v, c.v);
        }
        constexpr int most_baseline_blocks = 10, longest_common_side = 65500;
        if (picky && code == 0xc0 && blocks > most_baseline_blocks)
            throw "Non-baseline sampling factors";
        mcus_across = (width + 8 * most_h - 1) / (8 * most_h);
        mcus_down = (height + 8 * most_v - 1) / (8 * most_v);
        for (jpeg_component& c : components) {
            c.width = ((width * c.h + most_h - 1) / most_h + 7) / 8;
            c.height = ((height * c.v + most_v - 1) / most_v + 7) / 8;
            c.stored_width = mcus_across * c.h;
            if (most_h % c.h != 0 || most_v % c.v != 0)
                drop_data();
        }
        if (blocks > most_baseline_blocks || std::max(width, height) > longest_common_side)
            drop_data();
        reduce();
    }

    // Brings the image to the size that is asked for. Components that have fewer samples than others keep them as long
    // as the others have more.
    void reduce() {
        for (int* size : {&width, &height, &promised_rows})
            *size = (*size + subsample - 1) / subsample;
        const auto samples = [this](int sampling, int most) {
            int count = block_side();
            for (; count < 8 && most % (2 * sampling) == 0; sampling *= 2)
                count *= 2;
            return count;
        };
        for (jpeg_component& c : components) {
            c.block_width = samples(c.h, most_h);
            c.block_height = samples(c.v, most_v);
        }
    }
    // The pixels that a block of a component with all samples becomes in each direction.
    int block_side() const { return 8 / subsample; }

    void read_quantisation(std::span<const uint8_t> segment) {
        while (!segment.empty()) {
            const int precision = segment[0] >> 4, slot = segment[0] & 15;
            const size_t size = precision ? 128 : 64;
            if (precision > 1)
                throw "Bad precision";
            if (slot > 3 || segment.size() < size + 1)
                throw "Bad quantisation table index";
            for (size_t i = 0; i < 64; ++i)
                quantisation[slot][jpeg_natural_order[i]] =
                    static_cast<uint16_t>(precision ? segment[1 + 2 * i] << 8 | segment[2 + 2 * i] : segment[1 + i]);
            has_quantisation[slot] = true;
            segment = segment.subspan(size + 1);
        }
    }

    void read_huffman_tables(std::span<const uint8_t> segment) {
        while (segment.size() >= 17) {
            const int kind = segment[0] >> 4, slot = segment[0] & 15;
            size_t values = 0;
            for (size_t i = 1; i <= 16; ++i)
                values += segment[i];
            if (kind > 1 || slot > 3 || values > 256 || segment.size() < 17 + values)
                throw "Bad Huffman table";
            const std::span<const uint8_t> counts = segment.subspan(1, 16), symbols = segment.subspan(17, values);
            (kind ? ac_tables : dc_tables)[slot].build(counts, symbols);
            constexpr uint8_t longest_difference = 15; // bits
            if (!leaves_a_code(counts) || (kind == 0 && values && std::ranges::max(symbols) > longest_difference))
                drop_data();
            segment = segment.subspan(17 + values);
        }
        if (!segment.empty())
            drop_data();
    }

    // The standard keeps the last code of each length free.
    static bool leaves_a_code(std::span<const uint8_t> counts) {
        uint32_t codes = 0, all = 1;
        for (const uint8_t count : counts) {
            codes = 2 * codes + count;
            all *= 2;
            if (codes >= all)
                return false;
        }
        return true;
    }

    void start_scan(std::span<const uint8_t> segment) {
        const size_t count = segment.empty() ? 0 : segment[0];
        if (components.empty() || count < 1 || count > components.size() || segment.size() < 4 + 2 * count)
            throw "Non-interleaved image";
        scan.clear();
        const uint8_t* const rest = &segment[1 + 2 * count];
        const bool needs_dc = !progressive || rest[0] == 0, needs_ac = !progressive || rest[0] != 0;
        if (segment.size() != 4 + 2 * count)
            drop_data();
        // A scan of all components has them in the frame's order, and some encoders number them anew.
        const bool is_whole = count > 1 && count == components.size();
        for (size_t i = 0; i < count; ++i) {
            const auto found =
                is_whole ? components.begin() + static_cast<ptrdiff_t>(i)
                         : std::ranges::find_if(components, [&](const jpeg_component& c) {
                               return c.identifier == segment[1 + 2 * i] && std::ranges::find(scan, &c) == scan.end();
                           });
            if (found == components.end())
                throw "Invalid colour component";
            if (found->identifier != segment[1 + 2 * i] || !has_quantisation[found->table])
                drop_data();
            found->dc_table = segment[2 + 2 * i] >> 4 & 3;
            found->ac_table = segment[2 + 2 * i] & 3;
            if ((segment[2 + 2 * i] & 0xcc) || (needs_dc && !dc_tables[found->dc_table].defined) ||
                (needs_ac && !ac_tables[found->ac_table].defined))
                drop_data();
            dc_tables[found->dc_table].use_standard(found != components.begin() && found - components.begin() < 3,
                                                    false);
            ac_tables[found->ac_table].use_standard(found != components.begin() && found - components.begin() < 3,
                                                    true);
            scan.push_back(&*found);
        }
        spectral = {rest[0], progressive ? std::min<int>(rest[1], 63) : 63, rest[2] >> 4, rest[2] & 15};
        if (!progressive)
            spectral = {0, 63, 0, 0};
        if (spectral.first > spectral.last || spectral.low > 13 || (progressive && spectral.first && count > 1))
            throw "Bad scan";
        collects = collects || progressive || count < components.size();
        if (collects && has_unknown_height) // It would take memory for the largest image.
            throw "Empty image";
        if (!collects)
            for (jpeg_component& c : components)
                c.band.resize(c.band_size());
        ++scans;
        mcu_x = mcu_y = restarts = 0;
        searched = 0;
        restart();
        restarts_left = restart_interval;
        bits = {};
        flat_mcu = collects ? jpeg_huffman_table::code{} : find_flat_mcu();
        state = at::scan;
    }

    // The code of an MCU whose blocks all have the colour of those before. It has no length if it doesn't fit.
    jpeg_huffman_table::code find_flat_mcu() const {
        constexpr int most_bits = 32;
        jpeg_huffman_table::code all;
        for (const jpeg_component* c : scan)
            for (int block = 0; block < c->h * c->v; ++block)
                for (const auto& next : {dc_tables[c->dc_table].zero, ac_tables[c->ac_table].zero}) {
                    if (next.length == 0 || all.length + next.length > most_bits)
                        return {};
                    all = {all.bits << next.length | next.bits, all.length + next.length};
                }
        return all;
    }

    // ----- scans

    void restart() {
        for (jpeg_component& c : components)
            c.predictor = 0;
        end_of_band_run = 0;
        damaged = false;
    }

    // The next marker in the data that is no restart marker; false when it isn't here.
    bool find_scan_end() {
        for (; searched + 1 < data.size(); ++searched)
            if (data[searched] == 0xff && data[searched + 1] != 0 && data[searched + 1] != 0xff &&
                (data[searched + 1] & 0xf8) != 0xd0)
                return true;
        return source_ended;
    }

    // The first scan is all here, and has at least a bit for each block. Where only a small part of a huge image can
    // have come, the file is damaged, and must not take memory for the rest.
    void make_room_for_coefficients() {
        constexpr size_t always_affordable = size_t{1} << 22, least_part = 64;
        const auto blocks = [this](const jpeg_component& c) {
            return static_cast<size_t>(c.stored_width) * static_cast<size_t>(mcus_down * c.v);
        };
        for (jpeg_component& c : components) {
            if (!c.coefficients.empty())
                continue;
            if (blocks(c) > std::max(always_affordable, data.size() * 8 * least_part))
                throw "Out of memory for buffers";
            c.coefficients.resize(64 * blocks(c));
        }
    }

    // One row of MCUs, or a scan whose coefficients are collected.
    bool decode_band() {
        if (collects && !find_scan_end())
            return false;
        if (collects)
            make_room_for_coefficients();
        const bool single = scan.size() == 1;
        const int across = single && collects ? scan[0]->width : mcus_across;
        const int down = single && collects ? scan[0]->height : mcus_down;
        for (;;) {
            if (mcu_x == across) {
                mcu_x = 0;
                ++mcu_y;
                if (!collects)
                    band_end = mcu_y * block_side() * most_v;
                if (mcu_y == down) {
                    end_codes();
                    state = at::markers;
                    return true;
                }
                if (!collects)
                    return true;
            }
            if (restart_interval && restarts_left == 0) {
                end_codes();
                if (!skip_restart_marker())
                    return false;
                restart();
                restarts_left = restart_interval;
            }
            // What is needed to begin this one again when its bytes aren't all here.
            if (!source_ended)
                bits.forget_padding();
            if (flat_mcu.length && !damaged) {
                const int most = restart_interval ? std::min(across - mcu_x, restarts_left) : across - mcu_x;
                if (const int done = decode_flat_mcus(most)) {
                    mcu_x += done;
                    restarts_left -= restart_interval ? done : 0;
                    continue;
                }
            }
            const jpeg_bits before = bits;
            const bool was_damaged = damaged;
            int predictors[4];
            for (size_t i = 0; i < scan.size(); ++i)
                predictors[i] = scan[i]->predictor;
            bits.source = data;
            decode_mcu(single);
            if (bits.starved()) {
                if (!bits.at_marker && !source_ended) {
                    bits = before;
                    damaged = was_damaged;
                    for (size_t i = 0; i < scan.size(); ++i)
                        scan[i]->predictor = predictors[i];
                    return false;
                }
                damaged = true; // until the next restart
                const bool last = mcu_x + 1 == across && mcu_y + 1 == down;
                const bool is_end = source_ended || bits.source[1] == 0xd9 || bits.source[1] == 0xdc;
                if (!collects && !last && is_end) {
                    // The image ends before its rows do: the complete ones count.
                    height = std::min(height, band_end);
                    state = source_ended ? at::end : at::markers;
                    return true;
                }
            }
            if (picky && damaged && !was_damaged && !bits.starved())
                throw "Bad compressed data";
            // Some encoders leave out the last bits of the last block.
            spoiled |= damaged && !(mcu_x + 1 == across && mcu_y + 1 == down);
            data = bits.source;
            ++mcu_x;
            if (restart_interval)
                --restarts_left;
        }
    }

    // Whatever stands in front of it is lost. Other markers stay: the rest of the scan is missing.
    bool skip_restart_marker() {
        while (data.size() >= 2 && (data[0] != 0xff || data[1] == 0 || data[1] == 0xff))
            pass_over();
        if (data.size() < 2)
            return source_ended;
        if (data[1] != 0xd0 + restarts % 8) {
            if (picky)
                throw "Bad RST marker in data";
            drop_data();
        }
        ++restarts;
        if ((data[1] & 0xf8) == 0xd0)
            data = data.subspan(2);
        return true;
    }

    void decode_mcu(bool single) {
        if (single && collects) {
            decode_collected(*scan[0], mcu_x, mcu_y);
            return;
        }
        if (!collects) {
            decode_samples();
            return;
        }
        for (jpeg_component* c : scan)
            for (int y = 0; y < c->v; ++y)
                for (int x = 0; x < c->h; ++x)
                    decode_collected(*c, mcu_x * c->h + x, mcu_y * c->v + y);
    }

    // The first coefficient is eight times the mean of the block's samples, which have 8 bits. Damage shifts it for the
    // rest of the scan, and often beyond that range. Encoders may round a little out of it.
    static bool is_beyond_range(int first, int quantisation) {
        constexpr int most = 8 * 128, rounding = 32;
        return std::abs(first) * quantisation > most + rounding + quantisation;
    }

    // The blocks of an MCU become samples of the band.
    void decode_samples() {
        jpeg_bits own = bits;
        int16_t block[64] = {};
        bool is_wrong = false;
        for (jpeg_component* c : scan)
            for (int y = 0; y < c->v; ++y)
                for (int x = 0; x < c->h; ++x) {
                    int last = 0;
                    if (!damaged) {
                        last =
                            jpeg_decode_block(own, dc_tables[c->dc_table], ac_tables[c->ac_table], c->predictor, block);
                        damaged = last < 0;
                    }
                    if (damaged)
                        block[0] = static_cast<int16_t>(c->predictor);
                    is_wrong |= is_beyond_range(block[0], quantisation[c->table][0]);
                    make_samples(*c, block, std::max(last, 0), mcu_x * c->h + x, y);
                    if (last != 0) // Every block has the first coefficient.
                        std::ranges::fill(block, int16_t{0});
                }
        bits = own;
        spoiled |= is_wrong && !own.starved();
    }

    // Margins and other areas of one colour are the same few bits again and again. Returns the number of their MCUs.
    int decode_flat_mcus(int most) {
        jpeg_bits own = bits;
        own.source = data;
        int count = 0;
        for (own.need(); count < most; ++count, own.need()) {
            if (own.count - own.invented < flat_mcu.length || own.peek(flat_mcu.length) != flat_mcu.bits)
                break;
            own.skip(flat_mcu.length);
        }
        if (count == 0)
            return 0;
        bits = own;
        data = own.source;
        for (jpeg_component* c : scan) {
            const int16_t block[64] = {static_cast<int16_t>(c->predictor)};
            make_samples(*c, block, 0, mcu_x * c->h, 0);
            uint8_t* row = c->band.data() + mcu_x * c->h * c->block_width;
            const uint8_t sample = *row;
            for (int y = 0; y < c->v * c->block_height; ++y, row += c->band_stride())
                std::fill_n(row, count * c->h * c->block_width, sample);
        }
        return count;
    }

    // Block (x, y) of the band becomes samples.
    void make_samples(jpeg_component& c, const int16_t* block, int last, int x, int y) {
        const size_t stride = c.band_stride();
        uint8_t* to = c.band.data() + static_cast<size_t>(y * c.block_height) * stride + x * c.block_width;
        if (subsample > 1)
            jpeg_reduced_dct(block, last, quantisation[c.table], c.block_width, c.block_height, to, stride);
        else
            jpeg_inverse_dct(block, last, quantisation[c.table], to, stride);
    }

    void decode_collected(jpeg_component& c, int x, int y) {
        int16_t* block =
            c.coefficients.data() +
            size_t{64} * (static_cast<size_t>(y) * static_cast<size_t>(c.stored_width) + static_cast<size_t>(x));
        if (damaged)
            return;
        if (!progressive)
            damaged = jpeg_decode_block(bits, dc_tables[c.dc_table], ac_tables[c.ac_table], c.predictor, block) < 0;
        else
            damaged = !jpeg_decode_progressive(bits, dc_tables[c.dc_table], ac_tables[c.ac_table], spectral,
                                               c.predictor, end_of_band_run, block);
    }

    // Makes the next rows from the collected coefficients.
    bool store_band() {
        if (components.empty() || next_line >= height) {
            state = at::end;
            return true;
        }
        const int row = band_end / (block_side() * most_v);
        for (jpeg_component& c : components) {
            c.band.resize(c.band_size());
            const int16_t* block = c.coefficients.data() +
                                   size_t{64} * static_cast<size_t>(c.stored_width) * static_cast<size_t>(row * c.v);
            for (int y = 0; y < c.v; ++y)
                for (int x = 0; x < c.stored_width; ++x, block += 64) {
                    spoiled |= is_beyond_range(block[0], quantisation[c.table][0]);
                    make_samples(c, block, 63, x, y);
                }
        }
        band_end += block_side() * most_v;
        return true;
    }

    // ----- rows

    void make_row() {
        const int side = block_side(), line = next_line++ % (side * most_v);
        const size_t count = components.size(), pixels = static_cast<size_t>(width);
        for (jpeg_component& c : components) {
            const int h = c.h * c.block_width / side, v = c.v * c.block_height / side;
            // Of three rows for four, the second one comes early at the top of a band.
            const int row_of_band = v == 3 && most_v == 4 && line == 1 ? 1 : line * v / most_v;
            c.row = c.band.data() + c.band_stride() * static_cast<size_t>(row_of_band);
            if (h == most_h)
                continue;
            c.wide_row.resize(pixels + 1);
            if (h * 2 == most_h)
                for (size_t x = 0; x < pixels; x += 2)
                    c.wide_row[x] = c.wide_row[x + 1] = c.row[x / 2];
            else
                for (size_t x = 0; x < pixels; ++x)
                    c.wide_row[x] = widened(c.row, x, static_cast<size_t>(h), static_cast<size_t>(most_h));
            c.row = c.wide_row.data();
        }
        row.resize(pixels * count);
        uint8_t* to = row.data();
        if (count == 1) {
            std::copy_n(components[0].row, pixels, to);
        } else if (transforms_colours()) {
            jpeg_colours(components[0].row, components[1].row, components[2].row,
                         count == 4 ? components[3].row : nullptr, pixels, to);
        } else if (count == 4) { // The compiler weaves many samples at a time when it knows their number.
            const uint8_t *c = components[0].row, *m = components[1].row, *y = components[2].row,
                          *k = components[3].row;
            for (size_t x = 0; x < pixels; ++x) {
                to[4 * x] = c[x];
                to[4 * x + 1] = m[x];
                to[4 * x + 2] = y[x];
                to[4 * x + 3] = k[x];
            }
        } else {
            for (size_t i = 0; i < count; ++i)
                for (size_t x = 0; x < pixels; ++x)
                    to[x * count + i] = components[i].row[x];
        }
        if (kept)
            kept->samples.add_row(row);
    }

    bool transforms_colours() const {
        const size_t count = components.size();
        return count >= 3 && (colour_transform >= 0 ? colour_transform > 0 : count == 3) && !is_named_rgb();
    }

    // Some encoders tell by the components' identifiers that the samples are RGB, and write no marker that says so.
    bool is_named_rgb() const {
        return names_colours && components.size() == 3 && components[0].identifier == 'R' &&
               components[1].identifier == 'G' && components[2].identifier == 'B';
    }

    // The sample of pixel x, when there are `have` samples for each `need` pixels. Two for three are blended in the
    // middle, and of three for four the middle one counts twice.
    static uint8_t widened(const uint8_t* row, size_t x, size_t have, size_t need) {
        const uint8_t* group = row + x / need * have;
        const size_t place = x % need;
        if (have == 2 && need == 3 && place == 1)
            return static_cast<uint8_t>((group[0] + group[1]) / 2);
        return group[(place * have + have / 3) / need];
    }

    int colour_transform; // -1: by the number of components
    bool has_adobe_marker = false;
    bool names_colours = true; // until a marker has told the colour space
    bool picky;                // refuses what the standards forbid, though it could be read
    int subsample;             // 1, 2, 4 or 8: so many samples become one, across and down
    bool examines_jfif = true; // until another segment has been passed over
    at state = at::markers;
    bool started = false, progressive = false;
    bool collects = false; // coefficients, of all scans
    // Some scanners write the height behind the scan, since they don't know it before. The image ends with its data.
    bool has_unknown_height = false;
    int width = 0, height = 0, most_h = 1, most_v = 1, mcus_across = 0, mcus_down = 0;
    std::vector<jpeg_component> components;
    uint16_t quantisation[4][64]; // Until a table comes, coefficients count as they are.
    bool has_quantisation[4] = {};
    jpeg_huffman_table dc_tables[4], ac_tables[4];
    jpeg_huffman_table::code flat_mcu;

    std::vector<jpeg_component*> scan;
    jpeg_spectrum spectral{};
    int scans = 0, mcu_x = 0, mcu_y = 0;
    int restart_interval = 0, restarts = 0, restarts_left = 0, end_of_band_run = 0;
    bool damaged = false;          // until the next restart
    std::optional<uint8_t> filler; // the last byte between the scan and the next marker
    int fillers = 0;               // so many bytes are there
    bool spoiled = false;          // some block was damaged, and nobody has been told
    size_t searched = 0;
    jpeg_bits bits;

    int next_line = 0, band_end = 0; // rows out, and rows in the bands
    int promised_rows = 1;           // by the frame, which must have some; 0 if it doesn't know
    bool told = false;               // The image's damage has been reported.

    // The distiller gets these at the end, if it wants them.
    std::optional<jpeg_image> kept;
    std::string kept_data;
};

} // namespace

jpeg_health jpeg_examine(std::span<const uint8_t> file) {
    constexpr int most = 8; // Only the codes matter, and small pictures take the least time beside them.
    return dct_decoder(-1, false, false, most).examine(file);
}

ps_value dct_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    int32_t transform = -1, blend = 0, picky = 0, subsample = 1;
    for (auto [key, value] : {std::pair{"ColorTransform"_n, &transform}, {"Blend"_n, &blend}, {"Picky"_n, &picky}})
        if (rip_status error = filter_param(ctx, params, key, *value, INT32_MIN, INT32_MAX); failed(error))
            return error;
    if (rip_status error = filter_param(ctx, params, "Subsample"_n, subsample, 1, 8); failed(error))
        return error;
    if (picky != 0 && picky != 1) {
        ps_set_errorinfo(ctx, "Picky"_n, ps_value::of_int(picky));
        return rip_status::typecheck;
    }
    const bool keeps_data = subsample == 1 && ctx->distiller && ctx->distiller->expect_jpeg_data();
    return filter_decode_new(
        ctx,
        std::make_unique<dct_decoder>(transform, picky, keeps_data, std::bit_floor(static_cast<uint32_t>(subsample))),
        "DCTDecode"_n, 65536, source, params);
}

} // namespace rip
