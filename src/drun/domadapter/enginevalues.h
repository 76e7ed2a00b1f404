// These helpers build the engine's names, strings, arrays and dictionaries. They throw CEngineFailure.
#pragma once

#include "drun/domadapter/painttask.h"
#include "rip/kernel/vm.h"

#include <span>
#include <string_view>
#include <utility>

namespace DIZ::domadapter {

inline rip::ps_value engineName(rip::rip_context* ctx, std::string_view text) {
    const rip::ps_value name = rip::ps_name_intern(ctx, text);
    if (name.is_error())
        throw CEngineFailure{name.status()};
    return name;
}

// The caller owns the reference that is returned.
inline rip::ps_value engineString(rip::rip_context* ctx, std::string_view bytes) {
    rip::ps_string* made = rip::ps_string_from(ctx, bytes, rip::attr_global);
    if (!made)
        throw CEngineFailure{rip::rip_status::VMerror};
    return made;
}

// The builders take over the references of the values that they are given, also when they throw.
struct CArrayBuilder {
    rip::rip_context* ctx;
    rip::ps_array* array;

    CArrayBuilder(rip::rip_context* context, size_t length)
        : ctx(context), array(rip::ps_array_new(context, length, rip::attr_global)) {
        if (!array)
            throw CEngineFailure{rip::rip_status::VMerror};
    }
    ~CArrayBuilder() { rip::ps_unref(ctx, array); }
    CArrayBuilder(const CArrayBuilder&) = delete;
    CArrayBuilder& operator=(const CArrayBuilder&) = delete;
    void set(size_t index, rip::ps_value value) { array->items[index] = value; }
    rip::ps_value release() { return std::exchange(array, nullptr); }
};

struct CDictBuilder {
    rip::rip_context* ctx;
    rip::ps_dict* dict;

    // Only a dictionary in local VM (`global` is 0) may hold SDK objects.
    explicit CDictBuilder(rip::rip_context* context, uint32_t global = rip::attr_global)
        : ctx(context), dict(rip::ps_dict_new(context, 4, global)) {
        if (!dict)
            throw CEngineFailure{rip::rip_status::VMerror};
    }
    // This builder adds to a dictionary that exists.
    CDictBuilder(rip::rip_context* context, rip::ps_dict& given) : ctx(context), dict(&given) { rip::ps_ref(dict); }
    ~CDictBuilder() { rip::ps_unref(ctx, dict); }
    CDictBuilder(const CDictBuilder&) = delete;
    CDictBuilder& operator=(const CDictBuilder&) = delete;
    void put(rip::ps_value key, rip::ps_value value) {
        if (const rip::rip_status status = rip::ps_dict_put(ctx, dict, key, value); failed(status)) {
            rip::ps_unref(ctx, value);
            throw CEngineFailure{status};
        }
    }
    void put(std::string_view key, rip::ps_value value) {
        rip::ps_holder held(ctx, value);
        const rip::ps_value name = engineName(ctx, key);
        put(name, held.release());
    }
    bool isEmpty() const { return dict->count == 0; }
    rip::ps_value release() { return std::exchange(dict, nullptr); }
};

inline rip::ps_value numberArray(rip::rip_context* ctx, std::span<const float> numbers) {
    CArrayBuilder array(ctx, numbers.size());
    for (size_t i = 0; i < numbers.size(); ++i)
        array.set(i, rip::ps_value::of_real(numbers[i]));
    return array.release();
}

} // namespace DIZ::domadapter
