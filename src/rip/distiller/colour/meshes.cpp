// The data of mesh shadings. Packed vertices are copied; those given as numbers are packed here.
#include "rip/distiller/colour/patterns.h"
#include "rip/distiller/writer/bitwriter.h"
#include "rip/patterns/shading.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Each field has whole bytes: MuPDF 1.21 looks for padding elsewhere when a vertex ends within a byte.
constexpr int flag_bits = 8, coordinate_bits = 24, component_bits = 16;

// A vertex of a triangle mesh, or a patch.
struct mesh_record {
    uint32_t flag = 0;
    std::vector<device_point> points;
    std::vector<float> values; // of its colours, one after the other
};

// Gives the records of either form of data. The engine has checked that the data ends with a record.
class mesh_reader {
public:
    explicit mesh_reader(const shading_record& shading) : type(shading.type), data(*shading.data) {}

    bool next(mesh_record& record) {
        if (at >= (data.bytes.empty() ? data.numbers.size() : 8 * data.bytes.size()))
            return false;
        record.flag = type == 5 ? 0 : static_cast<uint32_t>(std::clamp(field(data.bits_per_flag), 0.0, 3.0));
        // A patch that goes on from the last one shares an edge with it.
        const size_t shared = record.flag != 0, all_points = type == 6 ? 12 : 16;
        const size_t points = type < 6 ? 1 : all_points - 4 * shared, colours = type < 6 ? 1 : 4 - 2 * shared;
        const auto per_colour = static_cast<size_t>(data.values);
        record.points.resize(points);
        for (device_point& point : record.points)
            point = {value(data.bits_per_coordinate, 0), value(data.bits_per_coordinate, 1)};
        record.values.resize(colours * per_colour);
        for (size_t i = 0; i < record.values.size(); ++i)
            record.values[i] = value(data.bits_per_component, 2 + i % per_colour);
        if (!data.bytes.empty())
            at += -at % 8;
        return true;
    }

private:
    const int type;
    const shading_data& data;
    size_t at = 0; // It counts numbers, or bits.

    double field(int bits) {
        if (data.bytes.empty())
            return data.numbers[at++];
        uint32_t code = 0;
        for (int i = 0; i < bits; ++i, ++at)
            code = code << 1 | (data.bytes[at / 8] >> (7 - at % 8) & 1U);
        return code;
    }
    float value(int bits, size_t decode) {
        if (data.bytes.empty())
            return static_cast<float>(field(bits));
        return data.decode[decode](static_cast<float>(field(bits) / (std::ldexp(1.0, bits) - 1)));
    }
};

void widen(float_range& range, float value) { range = {std::min(range.lo, value), std::max(range.hi, value)}; }

// The ranges of x, y and the values of a colour. Those of x and y are whole numbers, which are written exactly.
std::vector<float_range> decode_ranges(const shading_record& shading, const dist_space& space) {
    std::vector<float_range> ranges(3, {INFINITY, -INFINITY});
    mesh_record record;
    for (mesh_reader reader(shading); reader.next(record);) {
        for (const device_point point : record.points) {
            widen(ranges[0], point.x);
            widen(ranges[1], point.y);
        }
        for (const float value : record.values)
            widen(ranges[2], value);
    }
    for (float_range& range : ranges)
        range = range.lo <= range.hi
                    ? float_range{std::floor(range.lo), std::max(std::ceil(range.hi), std::floor(range.lo) + 1)}
                    : float_range{0, 1};
    if (shading.functions.empty()) {
        ranges.pop_back();
        ranges.insert(ranges.end(), space.written().target.begin(), space.written().target.end());
    }
    return ranges;
}

std::string reencode(const shading_record& shading, const dist_space& space, std::span<const float_range> ranges) {
    dist_bit_writer writer;
    const auto put = [&writer](float value, float_range range, int bits) {
        writer.put(static_cast<uint32_t>(std::llround(range.share_of(value) * (std::ldexp(1.0, bits) - 1))), bits);
    };
    const auto per_colour = static_cast<size_t>(shading.data->values);
    mesh_record record;
    for (mesh_reader reader(shading); reader.next(record);) {
        if (shading.type != 5)
            writer.put(record.flag, flag_bits);
        for (const device_point point : record.points) {
            put(point.x, ranges[0], coordinate_bits);
            put(point.y, ranges[1], coordinate_bits);
        }
        for (size_t first = 0; first < record.values.size(); first += per_colour) {
            dist_components colour{};
            std::copy_n(&record.values[first], per_colour, colour.begin());
            if (shading.functions.empty())
                space.convert(colour);
            for (size_t i = 2; i < ranges.size(); ++i)
                put(colour[i - 2], ranges[i], component_bits);
        }
    }
    return std::move(writer.bytes);
}

} // namespace

void dist_shading_write_mesh(dist_state& state, const shading_record& shading, const dist_space& space,
                             dist_object& object) {
    const shading_data& data = *shading.data;
    dist_spool& stream = dist_obj_begin_stream(state, object);
    const bool copies = !data.bytes.empty() && (space.is_plain() || !shading.functions.empty());
    // A loop may paint one mesh for ever. The exec loop ends a job that has spent its budget.
    const size_t amount = data.bytes.size() + data.numbers.size();
    const uint64_t price = copies ? platform::work_budget::per_byte / 2 : 2 * platform::work_budget::per_byte;
    static_cast<void>(rip_spend(state.ctx, amount * price));
    std::vector<float_range> ranges;
    if (copies) {
        for (const float_scale decode : data.decode)
            ranges.push_back({decode(0), decode(1)});
        stream.write(data.bytes.data(), data.bytes.size());
    } else {
        ranges = decode_ranges(shading, space);
        stream.write(reencode(shading, space, ranges));
    }
    dist_dict& entries = object.dict();
    entries["BitsPerCoordinate"] = copies ? data.bits_per_coordinate : coordinate_bits;
    entries["BitsPerComponent"] = copies ? data.bits_per_component : component_bits;
    if (shading.type == 5)
        entries["VerticesPerRow"] = data.vertices_per_row;
    else
        entries["BitsPerFlag"] = copies ? data.bits_per_flag : flag_bits;
    entries["Decode"] = dist_ranges_array(ranges);
}

} // namespace rip
