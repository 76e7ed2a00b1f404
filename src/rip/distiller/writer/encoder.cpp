/*
 * Passes bytes through one of the engine's encoding filters and gathers the result in a spool. The
 * filter writes to an engine file whose body is a spool_file, and a flush moves that file's buffer
 * into the spool. dist_filter_apply opens an encoder, feeds it the old data and closes it; only
 * then does it swap the data and declare the filter, so a failure before that leaves data and
 * dictionary as they were.
 */
#include "rip/distiller/writer/encoder.h"

#include "rip/distiller/state.h"
#include "rip/kernel/filter.h"

namespace rip {
namespace {

class spool_file final : public file_body {
public:
    explicit spool_file(dist_spool& target) : spool(target) { make_buffer(16384); }

    file_step flush(rip_context*) override {
        spool.write(base, static_cast<size_t>(ptr - base));
        // The position moves on by what the spool got, since the buffer starts again from its
        // base.
        base_pos += ptr - base;
        ptr = base;
        dirty = false;
        return failed(spool.status()) ? file_step::failed : file_step::ready;
    }

private:
    dist_spool& spool;
};

} // namespace

dist_array dist_filter_list(const dist_value& value) {
    if (const dist_array* list = value.as<dist_array>())
        return *list;
    return value.is_null() ? dist_array{} : dist_array{value};
}

void dist_filter_declare(dist_dict& stream, const dist_filter& filter) {
    dist_array names = dist_filter_list(stream.get("Filter")), params = dist_filter_list(stream.get("DecodeParms"));
    const bool has_params = !params.empty() || !filter.decode_params.empty();
    // The lists must match entry by entry, so missing parameters are filled with empty values
    // before the new filter goes to the front of both, where readers start. Flate on top of DCT
    // gives the names FlateDecode, DCTDecode.
    params.resize(names.size());
    names.insert(names.begin(), dist_name{filter.name + "Decode"});
    params.insert(params.begin(), filter.decode_params.empty() ? dist_value() : filter.decode_params);
    stream["Filter"] = names.size() == 1 ? names[0] : names;
    if (has_params)
        stream["DecodeParms"] = params.size() == 1 ? params[0] : params;
}

rip_status dist_filter_apply(dist_state& state, dist_dict& stream, std::unique_ptr<dist_spool>& data,
                             const dist_filter& filter) {
    constexpr uint64_t per_byte = 3 * platform::work_budget::per_byte;
    RETURN_IF_FAILED(rip_spend(state.ctx, static_cast<uint64_t>(data->size()) * per_byte));
    auto encoded = std::make_unique<dist_spool>(state);
    dist_encoder encoder(state, *encoded);
    RETURN_IF_FAILED(encoder.open(filter));
    RETURN_IF_FAILED(data->read([&](std::string_view piece) { return encoder.write(piece.data(), piece.size()); }));
    RETURN_IF_FAILED(encoder.close());
    data = std::move(encoded);
    dist_filter_declare(stream, filter);
    return rip_status::ok;
}

rip_status dist_encoder::open(const dist_filter& filter) {
    rip_context* ctx = owner.ctx;
    const ps_value name = ps_name_find(ctx, filter.name + "Encode");
    ps_holder params(ctx, dist_value_to_ps(ctx, filter.encode_params));
    if (params.get().is_error())
        return params.get().status();
    ps_holder target(ctx, ps_file_new(ctx, std::make_unique<spool_file>(spool), mode_write));
    if (target.get().is_error())
        return target.get().status();
    const ps_value made = filter_create_by_name(ctx, target.get(), name, params.get());
    if (!ps_is_file(made))
        return made.status();
    // Until the filter exists, the holder still disposes of the target on a failed return.
    target.release();
    encoder = {ctx, ps_as_file(made)};
    return rip_status::ok;
}

rip_status dist_encoder::write(const void* bytes, size_t n) {
    if (encoder)
        return ps_file_write(owner.ctx, encoder, bytes, static_cast<int64_t>(n));
    spool.write(bytes, n);
    return spool.status();
}

rip_status dist_encoder::close() {
    if (!encoder)
        return spool.status();
    const rip_status status = ps_file_close(owner.ctx, encoder, false);
    // The encoder is cleared even if closing failed, so that another call only reports the spool's
    // state.
    encoder = {};
    return failed(status) ? status : spool.status();
}

} // namespace rip
