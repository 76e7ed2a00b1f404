// Reading and writing the entries of font dictionaries.
#pragma once

#include "rip/fonts/bytes.h"
#include "rip/graphics/matrix.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <initializer_list>
#include <optional>

namespace rip {

// The readers take a null dictionary for an empty one.
inline ps_value font_entry(const ps_dict* dict, ps_value key) { return dict ? ps_dict_get(dict, key) : ps_no_value; }
inline ps_dict* font_dict_entry(const ps_dict* dict, ps_value key) {
    const ps_value v = font_entry(dict, key);
    return ps_is_dict(v) ? v.as<ps_dict>() : nullptr;
}
inline int32_t font_int_entry(const ps_dict* dict, ps_value key, int32_t usual) {
    int32_t v;
    return ps_get_int(font_entry(dict, key), &v) ? v : usual;
}
inline float font_real_entry(const ps_dict* dict, ps_value key, float usual) {
    float v;
    return ps_get_float(font_entry(dict, key), &v) ? v : usual;
}
inline std::optional<rip_matrix> font_matrix_entry(const ps_dict* dict, ps_value key) {
    float m[6];
    if (!ps_get_float_array(font_entry(dict, key), m, 6))
        return std::nullopt;
    return rip_matrix{m[0], m[1], m[2], m[3], m[4], m[5]};
}
// Returns the characters of a string or a name, and none for any other value.
inline std::string_view font_text_entry(rip_context* ctx, const ps_dict* dict, ps_value key) {
    const ps_value v = font_entry(dict, key);
    if (ps_is_string(v))
        return v.as<ps_string>()->text();
    return v.is_name() ? ps_name_chars(ctx, v.literal()) : std::string_view();
}
// The result is empty unless the value is a string.
inline font_bytes string_bytes(ps_value v) {
    return ps_is_string(v) ? font_bytes(v.as<ps_string>()->bytes, v.as<ps_string>()->length) : font_bytes();
}
inline std::string_view as_text(font_bytes bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
// Returns the element of an array, or the entry of a dictionary, under a number; ps_no_value if there is none.
inline ps_value numbered_entry(ps_value list, uint32_t number) {
    if (ps_is_dict(list))
        return ps_dict_get(list.as<ps_dict>(), ps_value::of_int(number));
    return ps_is_array(list) && number < list.as<ps_array>()->length ? list.as<ps_array>()->items[number] : ps_no_value;
}

// An entry writer fills a dictionary with new values in the dictionary's VM. It keeps the first error, and stores
// nothing after it.
class entry_writer {
public:
    // A null dictionary counts as a VMerror.
    entry_writer(rip_context* c, ps_dict* d, rip_status& s) : ctx(c), dict(d), status(s) {
        if (!dict && !failed(status))
            status = rip_status::VMerror;
    }

    // Takes over the caller's reference to the value.
    void put(ps_value key, ps_value value) {
        if (failed(status))
            ps_unref(ctx, value);
        else
            status = ps_dict_give(ctx, dict, key, value);
    }
    void integer(ps_value key, int64_t value) { put(key, ps_value::of_int(value)); }
    void real(ps_value key, float value) { put(key, ps_value::of_real(value)); }
    void text(ps_value key, std::string_view chars) { put(key, ps_string_from(ctx, chars, global())); }
    // Whole numbers become integers.
    void number(ps_value key, float value) {
        const bool whole = std::abs(value) < 1e9F && value == std::trunc(value);
        put(key, whole ? ps_value::of_int(static_cast<int32_t>(value)) : ps_value::of_real(value));
    }
    // These store a new array of nulls, or a new dictionary, and return it borrowed. They return null after an error.
    ps_array* array(ps_value key, size_t length) {
        ps_array* made = ps_array_new(ctx, length, global());
        put(key, made);
        return failed(status) ? nullptr : made;
    }
    ps_dict* dictionary(ps_value key, uint32_t capacity) {
        ps_dict* made = ps_dict_new(ctx, capacity, global());
        put(key, made);
        return failed(status) ? nullptr : made;
    }
    ps_array* reals(ps_value key, std::span<const float> values) {
        ps_array* made = array(key, values.size());
        for (size_t i = 0; made && i < values.size(); ++i)
            made->items[i] = ps_value::of_real(values[i]);
        return made;
    }
    void matrix(ps_value key, const rip_matrix& m) { reals(key, std::array{m.a, m.b, m.c, m.d, m.tx, m.ty}); }
    void system_info(std::string_view registry, std::string_view ordering, int32_t supplement) {
        entry_writer info(ctx, dictionary("CIDSystemInfo"_n, 4), status);
        info.text("Registry"_n, registry);
        info.text("Ordering"_n, ordering);
        info.integer("Supplement"_n, supplement);
    }
    // Stores the value itself if this dictionary may hold it, and otherwise a copy in global VM. ps_no_value is not
    // stored.
    void shared(ps_value key, ps_value value) {
        if (value != ps_no_value)
            put(key, global() && !ps_is_global(value) ? ps_object_copy_deep(ctx, value) : ps_ref(value));
    }
    uint32_t global() const { return dict ? dict->attributes & attr_global : 0; }

private:
    rip_context* ctx;
    ps_dict* dict;
    rip_status& status;
};

} // namespace rip
