// The page device's record: its life, and what a page-device dictionary asks for.
#include "rip/page/page.h"
#include "rip/page/pagedevice.h"

#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <utility>

namespace rip {

// ----- life

static page_params* page_params_new(rip_context* ctx) {
    ps_object* object = vm_alloc(ctx, type_page_params, sizeof(page_params), attr_global);
    if (!object)
        return nullptr;
    // The constructor runs over the memory that vm_alloc has just filled in, so the ps_object part
    // is saved first and put back afterwards. Without this the object would lose what vm_alloc
    // wrote there.
    const ps_object header = *object;
    auto* page = new (object) page_params;
    static_cast<ps_object&>(*page) = header;
    return page;
}

// The dictionary is made in the current VM mode, while the record it represents is global in
// either mode. If the record can't be made, the owner gives up the dictionary and the result is
// empty.
ps_owner<ps_dict*> page_dict_new(rip_context* ctx, uint32_t capacity) {
    ps_owner dict(ctx, ps_dict_new(ctx, capacity, ctx->vm_mode));
    if (!dict)
        return {};
    dict->represents = page_params_new(ctx);
    if (!dict->represents)
        return {};
    return dict;
}

// Gives back the references that the record holds as plain values and pointers, then runs the
// destructor by hand, because page_params_new built the object in place. The memory itself is not
// freed here.
bool page_params_release(rip_context* ctx, ps_object* object) {
    auto* page = static_cast<page_params*>(object);
    for (ps_value space : page->default_spaces)
        ps_unref(ctx, space);
    ps_unref(ctx, page->imaging_clip);
    ps_unref(ctx, page->device_rect);
    page->~page_params();
    return true;
}

// The source must already represent a page_params, since its record is read without a test. The
// capacity leaves room for four keys more than the source has.
ps_owner<ps_dict*> page_dict_copy(rip_context* ctx, const ps_dict* source) {
    ps_owner dict = page_dict_new(ctx, source->count + 4);
    if (!dict || ps_dict_copy_into(ctx, source, dict) != rip_status::ok)
        return {};
    page_params* page = page_params_of(dict);
    // The assignment below copies the whole record, the ps_object part included. That part belongs
    // to the new object's own allocation, so it is kept aside and restored.
    const ps_object header = *page;
    *page = *page_params_of(source);
    static_cast<ps_object&>(*page) = header;
    // What the new device makes for itself
    page->imaging_clip = page->device_rect = nullptr;
    page->page_count = 0;
    // The assignment copied these values without counting them. Both records will be released
    // through page_params_release, which drops one reference for each space, so the copy needs its
    // own.
    for (ps_value space : page->default_spaces)
        ps_ref(space);
    return dict;
}

// ----- reading keys

rip_status page_key_error(rip_context* ctx, ps_value key, ps_value value) {
    // A key that isn't in the dictionary comes as ps_no_value, and the error information gets null
    // in its place. The fixed result lets callers report and return in one statement.
    ps_set_errorinfo(ctx, key, value == ps_no_value ? ps_null : value);
    return rip_status::configurationerror;
}

// A key set to null counts as absent. pd_device_defaults relies on this when it stores null for
// NumCopies and ImagingBBox.
bool page_key_absent(const ps_dict* dict, ps_value key) {
    const ps_value v = ps_dict_get(dict, key);
    return v == ps_no_value || v.is_null();
}

namespace {

// Leaves value alone if the key is absent or has the wrong type, so the caller sets the default
// before the call.
rip_status read_bool(const ps_dict* dict, ps_value key, bool& value) {
    const ps_value v = ps_dict_get(dict, key);
    if (v == ps_no_value || v.is_null())
        return rip_status::ok;
    if (!v.is_bool())
        return rip_status::typecheck;
    value = v.is_true();
    return rip_status::ok;
}

// Sets or clears one bit of pd_flags; absent is the value for a key that is missing or null. On a
// typecheck the bit keeps its old state.
rip_status read_flag(const ps_dict* dict, ps_value key, page_params* page, uint32_t flag, bool absent) {
    bool value = absent;
    if (rip_status status = read_bool(dict, key, value); status != rip_status::ok)
        return status;
    page->pd_flags = value ? page->pd_flags | flag : page->pd_flags & ~flag;
    return rip_status::ok;
}

// The pair is cleared first, so an absent key gives 0 0 and not what an earlier request left in
// the record.
rip_status read_pair(const ps_dict* dict, ps_value key, float (&pair)[2]) {
    pair[0] = pair[1] = 0;
    if (page_key_absent(dict, key))
        return rip_status::ok;
    return ps_get_float_array(ps_dict_get(dict, key), pair, 2) ? rip_status::ok : rip_status::typecheck;
}

// Clears the text before anything else, so an absent key or a wrong type leaves it empty.
rip_status read_text(const ps_dict* dict, ps_value key, std::string& text) {
    text.clear();
    if (page_key_absent(dict, key))
        return rip_status::ok;
    const ps_value v = ps_dict_get(dict, key);
    if (!ps_is_string(v))
        return rip_status::typecheck;
    text = v.as<ps_string>()->text();
    return rip_status::ok;
}

// Reads the matrices that place several pages on one sheet. MediaSize replaces the page_size taken
// from PageSize, while requested_size still holds what PageSize said.
rip_status read_signature(const ps_dict* dict, page_params* page) {
    // Done before the flag is read, so that turning Signature off also drops the matrices of an
    // earlier request.
    page->signature_matrices.clear();
    RETURN_IF_FAILED(read_flag(dict, "Signature"_n, page, PD_SIGNATURE, false));
    if (!(page->pd_flags & PD_SIGNATURE))
        return rip_status::ok;
    const ps_value details = ps_dict_get(dict, "SignatureDetails"_n);
    if (!ps_is_dict(details))
        return rip_status::typecheck;
    const auto* d = details.as<ps_dict>();
    int32_t type;
    if (!ps_get_int_exact(ps_dict_get(d, "Type"_n), &type))
        return rip_status::typecheck;
    if (type != 99)
        return rip_status::rangecheck;
    const ps_value matrices = ps_dict_get(d, "Matrices"_n);
    if (!ps_get_float_array(ps_dict_get(d, "MediaSize"_n), page->page_size, 2) || !ps_is_array(matrices))
        return rip_status::typecheck;
    // Each cell must be an array of six numbers. A bad cell ends the call with the cells before it
    // already stored.
    for (ps_value cell : *matrices.as<ps_array>()) {
        float e[6];
        if (!ps_get_float_array(cell, e, 6))
            return rip_status::typecheck;
        page->signature_matrices.push_back({e[0], e[1], e[2], e[3], e[4], e[5]});
    }
    // At least one matrix is needed, because signature_cell is about to point at cell 0.
    if (page->signature_matrices.empty())
        return rip_status::rangecheck;
    page->signature_cell = 0;
    return read_flag(d, "Jog"_n, page, PD_SIGNATURE_JOG, false);
}

} // namespace

// Writes into the record as it goes, so after an error some fields are new and others old.
// PD_ROLL_FED and orientation_bias must be set before the call, as PageSize depends on them.
rip_status pd_parse_request(rip_context*, const ps_dict* dict, page_params* page) {
    RETURN_IF_FAILED(read_flag(dict, "ManualFeed"_n, page, PD_MANUAL_FEED, false));
    RETURN_IF_FAILED(read_flag(dict, "DeferredMediaSelection"_n, page, PD_DEFERRED_MEDIA, false));
    // INT32_MIN stands for no position asked for; 0 and small negative numbers remain usable as
    // positions.
    page->media_position = INT32_MIN;
    if (!page_key_absent(dict, "MediaPosition"_n) &&
        !ps_get_int_exact(ps_dict_get(dict, "MediaPosition"_n), &page->media_position))
        return rip_status::typecheck;
    // Orientation has to be known before PageSize is handled, since an odd turn swaps the sides of
    // roll-fed media. An absent key means 0.
    int32_t orientation = 0;
    if (!page_key_absent(dict, "Orientation"_n) &&
        (!ps_get_int_exact(ps_dict_get(dict, "Orientation"_n), &orientation) || orientation < 0 || orientation > 3))
        return rip_status::typecheck;
    page->orientation = static_cast<uint8_t>(orientation);

    if (!page_key_absent(dict, "PageSize"_n)) {
        float size[2];
        if (!ps_get_float_array(ps_dict_get(dict, "PageSize"_n), size, 2))
            return rip_status::typecheck;
        // Put as a negation so that NaN fails too: each comparison with NaN is false. Infinity is
        // greater than 0 and needs the separate test.
        if (!(size[0] > 0 && size[1] > 0 && std::isfinite(size[0]) && std::isfinite(size[1])))
            return rip_status::rangecheck;
        std::copy_n(size, 2, page->requested_size);
        std::copy_n(size, 2, page->page_size);
        // On roll-fed media an odd sum of orientation and bias exchanges the sides. Orientation 1
        // with bias 0 turns 612 by 792 into 792 by 612; orientation 3 with bias 1 gives 4 and
        // changes nothing. requested_size keeps the given order.
        if (page->pd_flags & PD_ROLL_FED && (page->orientation + page->orientation_bias) & 1)
            std::swap(page->page_size[0], page->page_size[1]);
    }
    // The box is read into a local just to check that it has four numbers. The record takes
    // nothing from it.
    float bbox[4];
    if (!page_key_absent(dict, "ImagingBBox"_n) && !ps_get_float_array(ps_dict_get(dict, "ImagingBBox"_n), bbox, 4))
        return rip_status::typecheck;
    RETURN_IF_FAILED(read_text(dict, "MediaColor"_n, page->media_color));
    RETURN_IF_FAILED(read_text(dict, "MediaType"_n, page->media_type));
    RETURN_IF_FAILED(read_text(dict, "MediaClass"_n, page->media_class));
    // Zero means no weight was given, and put_medium leaves out a weight of 0 likewise.
    page->media_weight = 0;
    if (!page_key_absent(dict, "MediaWeight"_n) &&
        !ps_get_float(ps_dict_get(dict, "MediaWeight"_n), &page->media_weight))
        return rip_status::typecheck;
    page->insert_sheet = false;
    RETURN_IF_FAILED(read_bool(dict, "InsertSheet"_n, page->insert_sheet));
    int32_t edge;
    // Unlike the other keys this one raises no error: an absent value, a wrong type or a number
    // outside 0 to 3 becomes 255, which stands for no edge.
    page->leading_edge = ps_get_int_exact(ps_dict_get(dict, "LeadingEdge"_n), &edge) && edge >= 0 && edge <= 3
                             ? static_cast<uint8_t>(edge)
                             : 255;
    // Comes last because the signature's MediaSize must win over the page_size set above.
    return read_signature(dict, page);
}

// ----- colours and separations

namespace {

// Entry i is the name of model bit 1 << i. DeviceCMYK is there twice since two bits share the
// name; the search in choose_model stops at the first, which is 1 << 2 = 4.
constexpr ps_value model_names[] = {"DeviceRGB"_n, "DeviceGray"_n, "DeviceCMYK"_n, "DeviceCMYK"_n, "DeviceN"_n};

// Gives the process plates of a model in their usual order. Black comes last for separated CMYK
// but first for composite. DeviceN has none of its own, and models without a case, such as
// model_rgb_as_cmyk, get red, green and blue.
std::vector<ps_value> default_order(uint8_t model, bool separated) {
    switch (model) {
    case model_gray:
        return {"Gray"_n};
    case model_cmyk:
        return separated ? std::vector<ps_value>{"Cyan"_n, "Magenta"_n, "Yellow"_n, "Black"_n}
                         : std::vector<ps_value>{"Black"_n, "Cyan"_n, "Magenta"_n, "Yellow"_n};
    case model_devicen:
        return {};
    default:
        return {"Red"_n, "Green"_n, "Blue"_n};
    }
}

// The process plates, followed by those of the page's own colorants.
std::vector<ps_value> all_plates(const page_params& page) {
    // Names that are process plates already are passed over below. Separated CMYK with the names
    // Cyan and Orange gives Cyan, Magenta, Yellow, Black, Orange.
    const std::vector<ps_value> process = default_order(page.process_models, page.pd_flags & PD_SEPARATIONS);
    std::vector<ps_value> plates = process;
    for (ps_value name : page.separation_names)
        if (std::find(process.begin(), process.end(), name) == process.end())
            plates.push_back(name);
    return plates;
}

// Converts each element with ps_to_name and refuses the list if one doesn't become a name. After a
// failure names may hold the first part of the list. An empty array is accepted.
rip_status read_names(rip_context* ctx, ps_value v, std::vector<ps_value>& names) {
    names.clear();
    if (!ps_is_array(v))
        return rip_status::configurationerror;
    for (ps_value element : *v.as<ps_array>()) {
        const ps_value name = ps_to_name(ctx, element);
        if (!name.is_name())
            return rip_status::configurationerror;
        names.push_back(name);
    }
    return rip_status::ok;
}

rip_status put_names(rip_context* ctx, ps_dict* dict, ps_value key, const std::vector<ps_value>& names) {
    // The array goes into the same kind of VM as the dictionary, because a global dictionary may
    // not refer to local objects.
    ps_array* array = ps_array_new(ctx, names.size(), dict->attributes & attr_global);
    if (!array)
        return rip_status::VMerror;
    std::copy(names.begin(), names.end(), array->items);
    return ps_dict_give(ctx, dict, key, array);
}

// Decides first between separations and composite, then picks a model that the device has in that
// mode. The record's model and flag change only at the end, so an error leaves both as they were.
rip_status choose_model(rip_context* ctx, ps_dict* dict, page_params* page) {
    const ps_value given = ps_dict_get(dict, "ProcessColorModel"_n);
    // Zero means that no model was asked for.
    uint8_t model = 0;
    if (!page_key_absent(dict, "ProcessColorModel"_n)) {
        const ps_value name = ps_to_name(ctx, given);
        for (int i = 0; i < 5 && !model; ++i)
            if (name == model_names[i])
                model = static_cast<uint8_t>(1 << i);
        if (!model)
            return rip_status::typecheck;
    }
    bool separated;
    const ps_value separations = ps_dict_get(dict, "Separations"_n);
    if (page_key_absent(dict, "Separations"_n)) {
        // Without the key, a device separates if it can do so in the model asked for, where CMYK
        // may also be met by model_rgb_as_cmyk. With no model asked for, it separates if it has at
        // least one separated model. The choice is then stored in the dictionary.
        separated = model ? page->sep_models & model || (model == model_cmyk && page->sep_models & model_rgb_as_cmyk)
                          : page->sep_models != 0;
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "Separations"_n, ps_value::of_bool(separated)));
    } else if (!separations.is_bool()) {
        return rip_status::typecheck;
    } else {
        separated = separations.is_true();
    }
    // A document holds each colour in its own model, and suits every press. So its devices pass over what they lack.
    const bool keeps_colours = page->model_override & model_fixed;
    // Such a device changes to the other mode if it has no model at all in the one chosen, where
    // another device would get an error below.
    if (keeps_colours && !(separated ? page->sep_models : page->composite_models))
        separated = !separated;
    const uint8_t possible = separated ? page->sep_models : page->composite_models;
    if (!possible)
        return page_key_error(ctx, "Separations"_n, separations);
    if (!model)
        model = page->process_models;
    // Tries substitutes for a model the device lacks. If gray is its one composite model, it
    // renders everything in gray; otherwise CMYK may become model_rgb_as_cmyk. So DeviceRGB on a
    // device with composite gray alone gives gray, but asking it for gray's separated counterpart
    // finds no such way out.
    if (!(possible & model)) {
        if (!separated && possible == model_gray)
            model = model_gray;
        else if (model == model_cmyk)
            model = model_rgb_as_cmyk;
        // process_models still has the value from before this request, so a device that keeps
        // colours falls back to the model it already uses.
        if (!(possible & model) && keeps_colours)
            model = page->process_models;
        if (!(possible & model))
            return page_key_error(ctx, "ProcessColorModel"_n, given);
    }
    page->process_models = model;
    page->pd_flags = separated ? page->pd_flags | PD_SEPARATIONS : page->pd_flags & ~PD_SEPARATIONS;
    return rip_status::ok;
}

// Must follow choose_model, whose results it reads from process_models and PD_SEPARATIONS.
rip_status choose_plates(rip_context* ctx, ps_dict* dict, page_params* page) {
    const uint8_t model = page->process_models;
    const bool separated = page->pd_flags & PD_SEPARATIONS;
    const ps_value names = ps_dict_get(dict, "SeparationColorNames"_n);
    std::vector<ps_value> list;
    // Here null is not the same as absent: it goes to read_names, which refuses it because it
    // isn't an array.
    if (names == ps_no_value) {
        RETURN_IF_FAILED(put_names(ctx, dict, "SeparationColorNames"_n, {}));
    } else {
        RETURN_IF_FAILED(read_names(ctx, names, list));
    }
    // Extra names count for DeviceN or for devices that take any name; otherwise they are dropped.
    // With DeviceN an empty list leaves the record's present names in place.
    if (model != model_devicen && !(page->pd_flags & PD_ANY_SEPARATION_NAMES))
        page->separation_names.clear();
    else if (model != model_devicen || !list.empty())
        page->separation_names = list;

    const std::vector<ps_value> process = default_order(model, separated);
    const ps_value order = ps_dict_get(dict, "SeparationOrder"_n);
    std::vector<ps_value> plates;
    if (order != ps_no_value && failed(read_names(ctx, order, plates)))
        return page_key_error(ctx, "SeparationOrder"_n, order);
    // An absent or empty order means all plates in the usual order. It is written into the
    // dictionary too, so that the dictionary tells what will be printed.
    if (plates.empty()) {
        page->plate_order = all_plates(*page);
        return put_names(ctx, dict, "SeparationOrder"_n, page->plate_order);
    }
    // Without PD_CHECK_ORDER the given order stays in the dictionary alone, and plate_order keeps
    // its earlier value.
    if (!(page->pd_flags & PD_CHECK_ORDER))
        return rip_status::ok;
    const auto in = [](const std::vector<ps_value>& set, ps_value name) {
        return std::find(set.begin(), set.end(), name) != set.end();
    };
    for (size_t i = 0; i < plates.size(); ++i) {
        // Separations may name spot plates and may repeat a plate. A composite order may do
        // neither.
        const bool known = in(process, plates[i]) || (separated && in(page->separation_names, plates[i]));
        const bool again = std::find(plates.begin(), plates.begin() + static_cast<std::ptrdiff_t>(i), plates[i]) !=
                           plates.begin() + static_cast<std::ptrdiff_t>(i);
        if (!known || (!separated && again))
            return page_key_error(ctx, "SeparationOrder"_n, order);
    }
    // With repeats and unknown names excluded, an equal count proves that a composite order is a
    // permutation. For RGB, Blue Green Red passes and Red Green fails.
    if (!separated && plates.size() != process.size())
        return page_key_error(ctx, "SeparationOrder"_n, order);
    page->plate_order = plates;
    return rip_status::ok;
}

} // namespace

// Tells whether new names make the stored order useless. Equal names don't. Otherwise an order
// equal to all_plates was or could have been derived from the old names and must be made again,
// while one of the document's own survives, except under DeviceN.
bool pd_names_void_order(rip_context* ctx, const page_params& page, ps_value new_names) {
    std::vector<ps_value> names;
    if (!failed(read_names(ctx, new_names, names)) && names == page.separation_names)
        return false;
    return page.process_models == model_devicen || page.plate_order == all_plates(page);
}

// Reads the output keys into the record and also writes defaults into the dictionary for several
// absent ones. Like pd_parse_request it may stop halfway with some fields changed.
rip_status pd_parse_output_keys(rip_context* ctx, ps_dict* dict, page_params* page) {
    RETURN_IF_FAILED(read_flag(dict, "OutputPage"_n, page, PD_OUTPUT_PAGE, true));
    for (const auto& [key, flag] : {std::pair{"MirrorPrint"_n, PD_MIRROR}, std::pair{"NegativePrint"_n, PD_NEGATIVE},
                                    std::pair{"UseCIEColor"_n, PD_USE_CIE_COLOR}}) {
        RETURN_IF_FAILED(read_flag(dict, key, page, flag, false));
        if (page_key_absent(dict, key))
            RETURN_IF_FAILED(ps_dict_give(ctx, dict, key, ps_false));
    }
    const bool duplex_capable = page->pd_flags & PD_DUPLEX_CAPABLE;
    bool duplex = false;
    RETURN_IF_FAILED(read_bool(dict, "Duplex"_n, duplex));
    page->pd_flags &= ~PD_DUPLEX;
    // PD_FIRST_SIDE is set if duplex is asked for, even on a device that can't do it; PD_DUPLEX
    // needs the device's ability. Without duplex the first-side bit is left as it is.
    if (duplex)
        page->pd_flags |= PD_FIRST_SIDE | (duplex_capable ? PD_DUPLEX : 0U);
    RETURN_IF_FAILED(read_flag(dict, "Tumble"_n, page, PD_TUMBLE, false));
    if (duplex_capable && page_key_absent(dict, "Tumble"_n))
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "Tumble"_n, ps_false));
    RETURN_IF_FAILED(read_pair(dict, "Margins"_n, page->margins));
    RETURN_IF_FAILED(read_pair(dict, "PageOffset"_n, page->page_offset));
    RETURN_IF_FAILED(read_pair(dict, "ImageShift"_n, page->image_shift));
    // read_pair has already given the record 0 0; this makes the dictionary say the same.
    if (page_key_absent(dict, "PageOffset"_n)) {
        ps_array* zeros = ps_array_new(ctx, 2, dict->attributes & attr_global);
        if (!zeros)
            return rip_status::VMerror;
        zeros->items[0] = zeros->items[1] = ps_value::of_int(0);
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "PageOffset"_n, zeros));
    }
    RETURN_IF_FAILED(choose_model(ctx, dict, page));
    return choose_plates(ctx, dict, page);
}

// ----- what a new device's dictionary starts with

namespace {

// Makes the values of a page-device dictionary in its own kind of VM. Each is VMerror when memory is short.
struct value_maker {
    rip_context* ctx;
    // Either attr_global or 0, taken from the dictionary that will hold the values.
    uint32_t global;

    ps_value text(const std::string& s) const {
        ps_string* string = ps_string_from(ctx, s, global);
        return string ? ps_value(string) : ps_value(rip_status::VMerror);
    }
    ps_value array(const std::vector<ps_value>& numbers) const {
        ps_array* made = ps_array_new(ctx, numbers.size(), global);
        if (!made)
            return rip_status::VMerror;
        std::ranges::copy(numbers, made->items);
        return made;
    }
    ps_value dict(size_t capacity) const {
        ps_dict* made = ps_dict_new(ctx, static_cast<uint32_t>(capacity), global);
        return made ? ps_value(made) : ps_value(rip_status::VMerror);
    }
    ps_value page_size(const media_source& source) const {
        // Sizes become whole points and at least 1: 595.28 gives 595, and 0.3 gives 1 instead of
        // 0.
        const auto points = [](float v) { return ps_value::of_int(std::max(std::lround(v), 1L)); };
        return array({points(source.size[0]), points(source.size[1])});
    }
};

// Puts only what is known about the medium: empty texts and a weight of 0 get no key.
rip_status put_medium(const value_maker& make, ps_dict* into, const media_source& source) {
    for (const auto& [key, value] :
         {std::pair{"MediaColor"_n, &source.media_color}, std::pair{"MediaType"_n, &source.media_type},
          std::pair{"MediaClass"_n, &source.media_class}})
        if (!value->empty())
            RETURN_IF_FAILED(ps_dict_give(make.ctx, into, key, make.text(*value)));
    if (source.media_weight == 0)
        return rip_status::ok;
    return ps_dict_give(make.ctx, into, "MediaWeight"_n, ps_value::of_real(source.media_weight));
}

rip_status put_input_attributes(const value_maker& make, ps_dict* dict, const page_params& page) {
    rip_context* ctx = make.ctx;
    const ps_value attributes = make.dict(page.sources.size() + 2);
    // The status must be checked before as<ps_dict>() is used, because a failed make.dict gives an
    // error value and no dictionary.
    RETURN_IF_FAILED(ps_dict_give(ctx, dict, "InputAttributes"_n, attributes));
    std::vector<const media_source*> preferred;
    for (const media_source& source : page.sources) {
        const ps_value entry = make.dict(8);
        RETURN_IF_FAILED(ps_dict_give(ctx, attributes.as<ps_dict>(), ps_value::of_int(source.position), entry));
        auto* medium = entry.as<ps_dict>();
        RETURN_IF_FAILED(ps_dict_give(ctx, medium, "PageSize"_n, make.page_size(source)));
        RETURN_IF_FAILED(put_medium(make, medium, source));
        if (source.leading_edge >= 0 && !(page.pd_flags & PD_ROLL_FED))
            RETURN_IF_FAILED(ps_dict_give(ctx, medium, "LeadingEdge"_n, ps_value::of_int(source.leading_edge)));
        if (source.match_all)
            RETURN_IF_FAILED(ps_dict_give(ctx, medium, "MatchAll"_n, ps_true));
        // Keeps the list sorted by rising priority number; 0 or less means no preference. A later
        // source goes before an equal one: priorities 2, 1, 2 at positions 0, 1, 2 give the order
        // 1, 2, 0.
        if (source.priority > 0)
            preferred.insert(std::ranges::lower_bound(preferred, source.priority, {}, &media_source::priority),
                             &source);
    }
    if (preferred.empty())
        return rip_status::ok;
    std::vector<ps_value> order;
    for (const media_source* source : preferred)
        order.push_back(ps_value::of_int(source->position));
    return ps_dict_give(ctx, attributes.as<ps_dict>(), "Priority"_n, make.array(order));
}

} // namespace

// Completes a new device's dictionary from its record, mostly keeping keys that are there, and
// then settles which models may be separated and which composite.
rip_status pd_device_defaults(rip_context* ctx, ps_dict* dict, page_params* page) {
    const value_maker make{ctx, dict->attributes & uint32_t{attr_global}};
    const auto missing = [dict](ps_value key) { return ps_dict_get(dict, key) == ps_no_value; };
    if (page->pd_flags & PD_SOURCES_MERGE)
        page->pd_flags |= PD_SOURCES_BY_KEY;
    if (page->pd_flags & PD_HONOUR_ORDER)
        page->pd_flags |= PD_CHECK_ORDER;
    // Tested before the first source is used for the media keys and the page size below.
    if (page->sources.empty())
        return rip_status::configurationerror;
    if (missing("InputAttributes"_n))
        RETURN_IF_FAILED(put_input_attributes(make, dict, *page));
    // These keys are put without asking whether they are missing, so the first source's values are
    // written over what is there.
    RETURN_IF_FAILED(put_medium(make, dict, page->sources.front()));
    if (missing("PageSize"_n))
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "PageSize"_n, make.page_size(page->sources.front())));
    if (missing("Policies"_n))
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "Policies"_n, make.dict(8)));
    if (missing("OutputAttributes"_n)) {
        const ps_value attributes = make.dict(1);
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "OutputAttributes"_n, attributes));
        RETURN_IF_FAILED(ps_dict_give(ctx, attributes.as<ps_dict>(), ps_value::of_int(0), make.dict(1)));
    }
    // The value is made before the key is looked up, so this serves for simple values. Arrays and
    // dictionaries are built under a test of missing() instead.
    const auto put_missing = [&](ps_value key, ps_value value) {
        return missing(key) ? ps_dict_give(ctx, dict, key, value) : rip_status::ok;
    };
    if (page->pd_flags & PD_ROLL_FED) {
        RETURN_IF_FAILED(put_missing("RollFedMedia"_n, ps_true));
        RETURN_IF_FAILED(put_missing("Orientation"_n, ps_value::of_int(page->orientation)));
    }
    if (page->resolution[0] > 0 && missing("HWResolution"_n))
        RETURN_IF_FAILED(
            ps_dict_give(ctx, dict, "HWResolution"_n,
                         make.array({ps_value::of_real(page->resolution[0]), ps_value::of_real(page->resolution[1])})));
    if (page->pd_flags & PD_DUPLEX_CAPABLE) {
        RETURN_IF_FAILED(put_missing("Duplex"_n, ps_value::of_bool(page->pd_flags & PD_DUPLEX)));
        RETURN_IF_FAILED(put_missing("Tumble"_n, ps_value::of_bool(page->pd_flags & PD_TUMBLE)));
    }
    RETURN_IF_FAILED(ps_dict_give(ctx, dict, "MaxSeparations"_n, ps_value::of_int(page->max_separations)));
    // Finds the name that belongs to the one bit in process_models. Both 4 and 8 give DeviceCMYK.
    for (int i = 0; i < 5; ++i)
        if (page->process_models == 1 << i)
            RETURN_IF_FAILED(put_missing("ProcessColorModel"_n, model_names[i]));
    RETURN_IF_FAILED(put_missing("NumCopies"_n, ps_null));
    RETURN_IF_FAILED(put_missing("ImagingBBox"_n, ps_null));

    // A model is either separated or rendered composite.
    if (page->sep_models & page->composite_models)
        page->composite_models &= model_gray;
    // Gray may still be in both sets here. It stays composite, unless the device takes any
    // separation name. With separated gray and CMYK and composite gray and RGB, composite is cut
    // to gray above, and separated then to CMYK.
    if (page->composite_models & model_gray && !(page->pd_flags & PD_ANY_SEPARATION_NAMES))
        page->sep_models &= static_cast<uint8_t>(~model_gray);
    return rip_status::ok;
}

} // namespace rip
