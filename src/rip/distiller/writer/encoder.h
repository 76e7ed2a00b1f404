// The engine's encoding filters, writing into a spool.
#pragma once

#include "rip/distiller/writer/spool.h"
#include "rip/distiller/writer/value.h"

#include <memory>

namespace rip {

struct dist_filter {
    std::string name;          // without its ending: "Flate", "LZW", "DCT", "CCITTFax", "RunLength", "ASCII85"
    dist_dict encode_params{}; // for the encoder
    dist_dict decode_params{}; // for the reader: DecodeParms
};

// The filters of a stream, or their parameters, as a list.
dist_array dist_filter_list(const dist_value& value);
// Says in a stream's dictionary that the filter was applied after those that the dictionary names already.
void dist_filter_declare(dist_dict& stream, const dist_filter& filter);
// Replaces the data by their encoding, and declares the filter.
rip_status dist_filter_apply(dist_state& state, dist_dict& stream, std::unique_ptr<dist_spool>& data,
                             const dist_filter& filter);

class dist_encoder {
public:
    dist_encoder(dist_state& state, dist_spool& target) : owner(state), spool(target) {}
    ~dist_encoder();
    dist_encoder(const dist_encoder&) = delete;
    dist_encoder& operator=(const dist_encoder&) = delete;

    // Without it the bytes go to the spool as they are.
    rip_status open(const dist_filter& filter);
    rip_status write(const void* bytes, size_t n);
    // The target is complete only after this.
    rip_status close();

private:
    dist_state& owner;
    dist_spool& spool;
    ps_file* encoder = nullptr;
};

} // namespace rip
