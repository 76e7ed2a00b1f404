// What the distiller keeps for a job.
#pragma once

#include "rip/distiller/host.h"
#include "rip/distiller/job/params.h"
#include "rip/images/filters/jpegdata.h"
#include "rip/kernel/context.h"
#include "rip/page/pagedevice.h" // RETURN_IF_FAILED

#include <memory>
#include <optional>
#include <vector>

namespace rip {

struct dist_content;
struct dist_writer;

// Holds one record of each type, which is made when it is first asked for. So each folder can keep its own data here,
// under a type that only it knows. A record whose constructor takes the owner is given it. Records are destroyed in the
// reverse order of their making.
template<class Owner> class dist_parts {
public:
    dist_parts() = default;
    dist_parts(const dist_parts&) = delete;
    dist_parts& operator=(const dist_parts&) = delete;
    ~dist_parts() { clear_parts(); }

    template<class T> T* find_part() const {
        if (last.first == &type_tag<T>)
            return static_cast<T*>(last.second);
        for (const auto& [type, record] : records)
            if (type == &type_tag<T>) {
                last = {type, record.get()};
                return static_cast<T*>(record.get());
            }
        return nullptr;
    }
    template<class T> T& part() {
        if (T* found = find_part<T>())
            return *found;
        std::shared_ptr<T> made;
        if constexpr (!std::is_aggregate_v<T> && std::is_constructible_v<T, Owner&>)
            made = std::make_shared<T>(static_cast<Owner&>(*this));
        else
            made = std::make_shared<T>();
        records.emplace_back(&type_tag<T>, made);
        return *made;
    }
    void clear_parts() {
        for (; !records.empty(); last = {}) // A record may ask for others while it goes.
            records.pop_back();
    }

private:
    template<class T> static inline char type_tag;
    std::vector<std::pair<const void*, std::shared_ptr<void>>> records;
    mutable std::pair<const void*, void*> last; // For each glyph of a text, the same ones are asked for.
};

// A rectangle of a page, in points.
struct dist_box {
    float x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    bool empty() const { return !(x0 < x1); }
    bool operator==(const dist_box&) const = default;
};

// The precision with which the adjustments in a TJ array are written.
struct dist_kerning {
    int32_t digits = 0;
    // The scale is ten to the power of `digits`; the half unit is half of the last digit.
    double scale = 1, half_unit = 0.5;
};

// The state is made when the output device "dist" opens. Its parts, `host`, `params` and the members from `writer` on
// begin anew with each job; only `user_unit` stays, since it follows from the page device.
struct dist_state final : distiller_globals, dist_parts<dist_state> {
    explicit dist_state(rip_context* context);
    ~dist_state();

    bool expect_jpeg_data() override;
    void add_jpeg_data(const jpeg_image& image, std::string_view data) override;

    rip_context* const ctx;
    dist_host* host = nullptr;
    dist_params params;
    std::string file_name, temp_prefix;
    dist_kerning kerning;
    bool keeps_clipped_marks = false; // If true, marks wholly outside the clip are written too.
    // The marks of other pages are dropped. The job's DistEndPage leaves those pages out. 0 means no limit.
    uint64_t first_wanted_page = 0, last_wanted_page = 0;

    // ----- what belongs to one job
    std::unique_ptr<dist_writer> writer;
    std::unique_ptr<dist_content> page; // This is never null.
    std::optional<dist_update> update;  // This is set when the job appends to an existing file.
    // Pages count from 1 as the job shows them. The host may leave some of them out of the file.
    int32_t pages_shown = 0;
    int32_t pages_before_program = 0; // Earlier programs of the job's stream have shown these.
    int32_t current_page() const { return pages_shown + 1; }
    bool wants_current_page() const {
        return static_cast<uint64_t>(current_page()) >= first_wanted_page && !is_behind_wanted_pages();
    }
    bool is_behind_wanted_pages() const {
        return last_wanted_page != 0 && static_cast<uint64_t>(current_page()) > last_wanted_page;
    }
    std::vector<int32_t> pages; // These are the numbers of those in the file.
    // Returns the place of a page in the file, from 0, or nothing when it isn't there.
    std::optional<int32_t> page_index(int32_t number) const;
    int32_t user_unit = 1;
    dist_box crop_box, next_crop_box; // The first crops this page, the second those that follow it.
    // How many glyphs of this page run to the right, up, to the left and down: AutoRotatePages goes by them.
    std::array<int64_t, 4> text_directions{};
    bool host_finished = false; // The host has added all that the document has beside its pages.
    bool error_flagged = false; // If true, no file comes of this job.

    // The first error in a place that can't return one. The device reports it after the mark, and no object is written
    // any more.
    rip_status error = rip_status::ok;
    // Keeps the error if it is the first. The note is a static text that tells what PDF/A or PDF/X forbid.
    void fail(rip_status status, const char* note = nullptr);

    // Returns the parameters that decide the form of the file. The first call fixes them for the job.
    const dist_file_params& latched() {
        if (!latched_params)
            latched_params = params.file;
        return *latched_params;
    }
    std::optional<dist_file_params> latched_params;
    bool has_content = false; // A page has ended, or a mark has been written, if only into a form.
};

// Returns null unless the distiller is the output device.
inline dist_state* dist_state_of(const rip_context* ctx) { return static_cast<dist_state*>(ctx->distiller); }

inline int32_t dist_compat_level(dist_state& state) { return state.latched().level; }
// Returns the part of PDF/A that the file is to meet (1 or 2), or 0 when it is no PDF/A file.
int dist_pdfa_part(dist_state& state);
// Returns the part of PDF/X that the file is to meet (1 or 4), or 0 when it is no PDF/X file.
int dist_pdfx_part(dist_state& state);
// Returns a dictionary that the start-up files define in systemdict ("QuorinDict", "distillerstuff"), or null.
ps_dict* dist_system_dict(rip_context* ctx, std::string_view name);
// Returns the value of a key, which need not be a system name, or ps_no_value. The dictionary may be null.
ps_value dist_ps_get(rip_context* ctx, const ps_dict* dict, std::string_view key);
// True when the host only reads the file back, so that nothing but the look of the pages counts.
bool dist_is_for_reading(rip_context* ctx);

// Forgets everything of the job; the parameters stay.
void dist_job_reset(dist_state& state);

} // namespace rip
