#include "rip/distiller/images/xobjects.h"

#include "rip/distiller/writer/encoder.h"
#include "rip/distiller/writer/serialise.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace rip {
namespace {

struct image_store {
    std::vector<dist_object*> objects; // image n is at n - 1
    std::unordered_map<const dist_object*, int32_t> numbers;
    int32_t last = -1;
    std::vector<dist_pending_image> pending;

    int32_t number_of(dist_object* object) {
        const auto [known, is_new] = numbers.emplace(object, static_cast<int32_t>(objects.size()) + 1);
        if (is_new)
            objects.push_back(object);
        return known->second;
    }
};

void fill_object(dist_object& object, dist_image_stream stream) {
    dist_dict entries{{"Type", dist_name{"XObject"}}, {"Subtype", dist_name{"Image"}}};
    entries.merge(stream.entries);
    entries.merge(object.dict());
    object.value = std::move(entries);
    object.stream = std::move(stream.data);
    object.never_compress = true; // the parameters for images have decided that
}

rip_status write_object(dist_state& state, dist_image_stream stream, dist_object*& object) {
    constexpr int32_t no_image_reuse = 0x1;
    object = &dist_obj_new(state);
    fill_object(*object, std::move(stream));
    return state.params.off_optimizations & no_image_reuse ? dist_obj_write(state, *object)
                                                           : dist_obj_write_shared(state, object);
}

// Writes `q` and the matrix that puts the unit square where the image lies; its first row is at the square's top.
rip_status begin_painting(dist_content& content, const image_record& placed, bool has_soft_mask = false) {
    const bool stencil = placed.kind == image_kind::stencil;
    RETURN_IF_FAILED(dist_mark_begin(content, has_soft_mask ? dist_paint::masked_image : dist_paint::both));
    if (stencil)
        RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::fill));
    content.proc_sets |= stencil || placed.ncomps == 1 ? proc_set_image_b : proc_set_image_c;
    const auto width = static_cast<float>(stencil ? placed.mask_width : placed.width);
    const auto height = static_cast<float>(stencil ? placed.mask_height : placed.height);
    rip_matrix square;
    mtx_concat(square, {width, 0, 0, -height, 0, height}, placed.matrix);
    dist_emit_q(content);
    dist_emit_concat_matrix(content, dist_to_stream(content, square));
    // Where the data ended early, the page stays as it is. The rows of a stencil that were made up paint nothing
    // anyway.
    if (!stencil && placed.row_count > 0 && placed.row_count < placed.height) {
        const double shown = static_cast<double>(placed.row_count) / placed.height;
        dist_emit(content, "0 ");
        dist_emit_real(content, 1 - shown, 6);
        dist_emit(content, "1 ");
        dist_emit_real(content, shown, 6);
        dist_emit(content, "re W n\n");
    }
    return rip_status::ok;
}

rip_status paint(dist_content& content, const image_record& placed, dist_object& object, bool has_soft_mask) {
    content.seen.transparency |= has_soft_mask;
    RETURN_IF_FAILED(begin_painting(content, placed, has_soft_mask));
    dist_emit_resource(content, dist_resource::xobject, object, "Im");
    dist_emit(content, " Do\n");
    dist_emit_Q(content);
    return content.state.error;
}

void turn_into_soft_mask(dist_dict& stencil) {
    const bool paints_ones = stencil.has("Decode");
    stencil.erase("ImageMask");
    stencil.erase("Decode");
    stencil["ColorSpace"] = dist_name{"DeviceGray"};
    if (!paints_ones)
        stencil["Decode"] = dist_array{1, 0};
}

rip_status add_masks(dist_content& content, dist_image_stream mask, dist_dict& entries) {
    dist_image_requests& requests = content.part<dist_image_requests>();
    if (const std::optional<int32_t> number = std::exchange(requests.soft_mask, std::nullopt)) {
        dist_object* soft_mask = dist_image_object(content.state, *number);
        if (mask.data)
            return rip_status::typecheck;
        if (!soft_mask)
            return rip_status::rangecheck;
        entries["SMask"] = soft_mask;
    }
    if (!mask.data)
        return rip_status::ok;
    const bool is_soft = dist_image_needs_soft_mask(content);
    if (is_soft)
        turn_into_soft_mask(mask.entries);
    mask.entries.merge(std::exchange(requests.mask_entries, {}));
    dist_object* object = nullptr;
    RETURN_IF_FAILED(write_object(content.state, std::move(mask), object));
    entries[is_soft ? "SMask" : "Mask"] = object;
    return rip_status::ok;
}

dist_dict abbreviated(const dist_dict& entries) {
    static constexpr std::pair<std::string_view, const char*> short_names[] = {
        {"Width", "W"},       {"Height", "H"},       {"BitsPerComponent", "BPC"},
        {"ColorSpace", "CS"}, {"ImageMask", "IM"},   {"Decode", "D"},
        {"Filter", "F"},      {"DecodeParms", "DP"}, {"Interpolate", "I"},
        {"DeviceGray", "G"},  {"DeviceRGB", "RGB"},  {"DeviceCMYK", "CMYK"},
    };
    const auto shortened = [](std::string_view name) {
        const auto found = std::ranges::find(short_names, name, &std::pair<std::string_view, const char*>::first);
        return found == std::end(short_names) ? std::string(name) : found->second;
    };
    dist_dict result;
    for (const auto& [key, value] : entries)
        result.append(shortened(key), value.as<dist_name>() ? dist_name{shortened(value.text())} : value);
    return result;
}

} // namespace

int32_t& dist_last_image(dist_state& state) { return state.part<image_store>().last; }
std::vector<dist_pending_image>& dist_pending_images(dist_state& state) { return state.part<image_store>().pending; }

dist_object* dist_image_object(dist_state& state, int32_t number) {
    const std::vector<dist_object*>& objects = state.part<image_store>().objects;
    return number >= 1 && number <= std::ssize(objects) ? objects[static_cast<size_t>(number) - 1] : nullptr;
}

// pdftocairo 22.12, and viewers that draw as it does, paint an image with a stencil as its mask without the opacity in
// force. A soft mask does the same and is drawn right. It would take the place of the one in force, though, and hidden
// parts of the image would knock out what lies behind them.
bool dist_image_needs_soft_mask(const dist_content& content) {
    const tr_params& params = content.transparency;
    return !tr_is_plain(params) && params.soft_mask == 0 && !content.knocks_out;
}

dist_dict dist_image_entries(int32_t width, int32_t height, bool interpolate) {
    dist_dict entries{{"Width", width}, {"Height", height}};
    if (interpolate)
        entries["Interpolate"] = true;
    return entries;
}

void dist_mask_entries(dist_dict& entries, bool paints_ones) {
    entries["BitsPerComponent"] = 1;
    entries["ImageMask"] = true;
    if (paints_ones)
        entries["Decode"] = dist_array{1, 0};
}

bool dist_image_is_painted(dist_content& content) {
    const std::vector<dist_pending_image>& pending = dist_pending_images(content.state);
    return !content.part<dist_image_requests>().capture_only && (pending.empty() || !pending.back().is_soft_mask);
}

bool dist_image_must_be_object(dist_content& content) {
    const dist_image_requests& requests = content.part<dist_image_requests>();
    return requests.capture_only || requests.soft_mask || !requests.entries.empty() ||
           !dist_pending_images(content.state).empty();
}

rip_status dist_image_write(dist_content& content, const image_record& placed, dist_image_stream image,
                            dist_image_stream mask) {
    image_store& store = content.state.part<image_store>();
    dist_image_requests& requests = content.part<dist_image_requests>();
    const bool is_painted = dist_image_is_painted(content);
    requests.capture_only = requests.is_soft_mask = false;
    RETURN_IF_FAILED(add_masks(content, std::move(mask), image.entries));
    image.entries.merge(std::exchange(requests.entries, {}));

    dist_object* object = nullptr;
    if (!store.pending.empty()) {
        const dist_pending_image named = std::move(store.pending.back());
        store.pending.pop_back();
        if (!named.soft_mask.is_null())
            image.entries["SMask"] = named.soft_mask;
        if (!named.matte.is_null())
            image.entries["Matte"] = named.matte;
        object = named.object;
    }
    const bool has_soft_mask = image.entries.has("SMask") || image.entries.has("SMaskInData");
    if (object)
        fill_object(*object, std::move(image));
    else
        RETURN_IF_FAILED(write_object(content.state, std::move(image), object));
    store.last = store.number_of(object);
    return is_painted ? paint(content, placed, *object, has_soft_mask) : rip_status::ok;
}

rip_status dist_image_write_inline(dist_content& content, const image_record& placed, dist_image_stream image) {
    if (content.state.latched().ascii85_encode_pages)
        RETURN_IF_FAILED(dist_filter_apply(content.state, image.entries, image.data, {"ASCII85"}));
    RETURN_IF_FAILED(begin_painting(content, placed));
    std::string text = "BI\n";
    dist_write_dict_entries(content.state, text, abbreviated(image.entries), true);
    dist_emit(content, text + "ID\n");
    RETURN_IF_FAILED(image.data->read([&content](std::string_view bytes) {
        dist_emit(content, bytes);
        return rip_status::ok;
    }));
    dist_emit(content, "\nEI\n");
    dist_emit_Q(content);
    return content.state.error;
}

rip_status dist_image_paint_again(dist_content& content, const adapter_image_repeat& repeat) {
    dist_object* object = dist_image_object(content.state, repeat.number);
    if (!object)
        return rip_status::rangecheck;
    dist_image_requests& requests = content.part<dist_image_requests>();
    dist_last_image(content.state) = repeat.number;
    requests.is_soft_mask = false;
    if (std::exchange(requests.capture_only, false))
        return rip_status::ok;
    return paint(content, *repeat.image, *object, requests.soft_mask.has_value());
}

} // namespace rip
