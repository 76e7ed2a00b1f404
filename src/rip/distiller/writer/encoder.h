// The engine's encoding filters, writing into a spool.
#pragma once

#include "rip/distiller/writer/spool.h"
#include "rip/distiller/writer/value.h"

#include <memory>

namespace rip {

struct dist_filter {
    // The name has no ending: it is "Flate", "LZW", "DCT", "CCITTFax", "RunLength" or "ASCII85".
    std::string name;
    dist_dict encode_params{}; // The encoder gets these.
    dist_dict decode_params{}; // The reader gets these as DecodeParms.
};

// Returns the filters of a stream, or their parameters, as a list even if there is only one.
dist_array dist_filter_list(const dist_value& value);
// Says in a stream's dictionary that the filter was applied after those that the dictionary names already.
void dist_filter_declare(dist_dict& stream, const dist_filter& filter);
// Replaces the data by their encoding, and declares the filter.
rip_status dist_filter_apply(dist_state& state, dist_dict& stream, std::unique_ptr<dist_spool>& data,
                             const dist_filter& filter);

class dist_encoder {
public:
    dist_encoder(dist_state& state, dist_spool& target) : owner(state), spool(target) {}
    dist_encoder(const dist_encoder&) = delete;
    dist_encoder& operator=(const dist_encoder&) = delete;

    // Chooses the filter. Without this call the bytes go to the spool as they are.
    rip_status open(const dist_filter& filter);
    rip_status write(const void* bytes, size_t n);
    // The target is complete only after this.
    rip_status close();

private:
    dist_state& owner;
    dist_spool& spool;
    ps_owner<ps_file*> encoder;
};

} // namespace rip
