// The parameters that CCITTFaxDecode and CCITTFaxEncode share.
#pragma once

#include "rip/kernel/dict.h"
#include "rip/kernel/filter.h"

namespace rip {

struct fax_params {
    // Below 0, all rows are coded in two dimensions, and at 0 in one. Above 0, a bit in front of each row tells which.
    int32_t k = 0;
    int32_t columns = 1728;
    int32_t rows = 0; // The data end after this many rows; 0 means no limit.
    bool end_of_line = false, byte_align = false, end_of_block = true, black_is_1 = false;

    // A flag keeps its default when its value is no boolean. Decoders heed Rows only where no end-of-block code is
    // expected.
    rip_status read(rip_context* ctx, ps_value params, bool decodes) {
        if (!ps_is_dict(params))
            return rip_status::ok;
        const auto flag = [params](ps_value key, bool usual) {
            const ps_value given = ps_dict_get(params.as<ps_dict>(), key);
            return given.is_bool() ? given.is_true() : usual;
        };
        end_of_line = flag("EndOfLine"_n, false);
        byte_align = flag("EncodedByteAlign"_n, false);
        end_of_block = flag("EndOfBlock"_n, true);
        black_is_1 = flag("BlackIs1"_n, false);
        RETURN_IF_FAILED(filter_param(ctx, params, "K"_n, k, INT32_MIN, INT32_MAX));
        RETURN_IF_FAILED(filter_param(ctx, params, "Columns"_n, columns, 1, INT32_MAX - 64));
        return decodes && end_of_block ? rip_status::ok
                                       : filter_param(ctx, params, "Rows"_n, rows, INT32_MIN, INT32_MAX);
    }
};

} // namespace rip
