// The store is a list's content. The functions below write marks into it.
#pragma once

#include "rip/displaylist/blending.h"
#include "rip/displaylist/cellpicture.h"
#include "rip/displaylist/finecells.h"
#include "rip/displaylist/groups.h"
#include "rip/displaylist/records.h"
#include "rip/displaylist/stream.h"
#include "rip/graphics/displaylist.h"
#include "rip/raster/pageoutput.h"
#include "rip/transparency/compositor.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace rip {

struct dl_store;
struct image_recording;

// The samples of images. The lists of forms and cells share them, as a page may have thousands of patterns with one
// picture. They are freed with the last list that has them.
struct dl_pictures {
    rip_context* ctx;
    dl_budget budget;
    dl_stream samples;
    // Pages often draw one image many times. Its samples are found by the bytes of a row, the number of rows, the bytes
    // of a pixel if it is stored as tiles, and the hash of the first piece. Of several such images the last one counts.
    using image_key = std::tuple<size_t, int32_t, size_t, size_t>;
    std::map<image_key, std::vector<dl_position>> last;

    dl_pictures(rip_context* context, dl_budget& whole, std::string file_name)
        : ctx(context), budget{.whole = &whole}, samples(budget, std::move(file_name)) {}
    ~dl_pictures() { clear(); }
    dl_pictures(const dl_pictures&) = delete;
    dl_pictures& operator=(const dl_pictures&) = delete;

    void clear() {
        samples.clear(ctx, true);
        last.clear();
    }
};

// The lists of a context share this record, which is ctx->lists.
struct display_list_globals {
    display_list* newest = nullptr;
    dl_budget memory;        // All lists together may take half of the instance's memory. The rest is for jobs.
    dl_budget with_cells{0}; // Lists of forms and cells that hold the cells of patterns may take this much of it.
    uint32_t store_ids = 0;  // Bit i is set while a store has the number i.
    uint32_t unnumbered = 0;
    std::weak_ptr<dl_pictures> pictures; // The next list of a form or cell takes part in these.
    uint32_t last_pictures = 0;          // They had this number.
    size_t mark_pixel_bytes = 0;         // This is what all lists keep in dl_store::mark_pixels.
    size_t fine_layers = 0;              // All lists keep at most this many in dl_store::layers.
    int64_t picture_pixels = 0;          // This many lie in dl_store::picture of all lists.
    size_t ramp_bytes = 0;               // This is what the shadings keep in shading_record::ramp.
    // Shadings share the colours that were last made with a function. While these exist, so does the function.
    std::unordered_map<const function*, std::weak_ptr<class colour_ramp>> ramps;
    band_frame* band = nullptr;         // This is the loop of the page that is being rendered.
    std::unique_ptr<dl_store> of_hosts; // The lists of hosts have this one, which is empty.

    struct cache_entry {
        ps_object* key; // The key is a form_record, and isn't counted.
        ps_owner<display_list*> list;
        int64_t bytes;
        // A form's procedure inherited this font and colour. The colour is only compared.
        ps_owner<ps_dict*> font;
        colour_record colour{};
        // The colours that it set went through these functions and dictionaries.
        std::vector<ps_holder> conversions{};
    };
    std::vector<cache_entry> forms;            // The most recently used entry comes first.
    std::map<uint32_t, int64_t> pattern_bytes; // This is what the patterns' cells keep, by id: the oldest comes first.
    uint32_t last_form_id = 0, last_pattern_id = 0;
    uint32_t first_usable_cell = 0; // Patterns with a lower id were recorded for another output device or job.
};

struct dl_store {
    rip_context* ctx;
    int number; // The number tells its temporary files from those of other stores.
    dl_budget budget;
    dl_budget budget_of_records; // This is a part of it.
    dl_stream records, mask_samples;
    std::shared_ptr<dl_pictures> pictures;
    uint64_t picture_bytes = 0; // The list has added this many to the pictures.
    uint64_t written_bytes = 0; // The records and samples take this many, in memory or not, and shared or not.

    // Each block of records has an extent: the rows that its marks reach, and whether it must be read for every band.
    struct extent {
        int32_t y0 = INT32_MAX, y1 = INT32_MIN;
        bool always = false;
    };
    std::vector<extent> extents;
    uint32_t marks = 0;           // This many marks were written since the list was cleared.
    double marks_of_patterns = 0; // So many more have the cells that dl_record_cells noted.
    // These rows of images and masks run across the bands, so that each band reads all of them.
    int64_t rows_across = 0;

    // ----- recording
    bool playing = false; // While the list is being read, calls pass through the recorder.
    bool is_page = false;
    uint64_t total_budget = 0, band_size = 0;

    // The next fill or stroke applies to either the path or the region.
    ps_owner<rip_path*> path;
    fill_rule rule = fill_rule::nonzero;
    ps_owner<region*> shape;

    // These were written last.
    dl_position items[item_count];
    line_state line{};
    // Both are among the kept objects.
    halftone_set* halftone = nullptr;
    ps_object* transfer = nullptr;
    ps_owner<rip_path*> written_path; // While it is held, it can't change.
    dl_position written_path_at;
    bool colour_due = false;
    ps_value colour_intent; // the rendering intent of the colour in force

    struct known_clip {
        ps_owner<rip_path*> clip; // It is null in an unused entry.
        uint32_t evenodd = 0;
        dl_position at;
    };
    std::vector<known_clip> clips = std::vector<known_clip>(16);
    uint32_t clip_now = 0, next_clip = 0;
    struct known_colour {
        ps_value intent;
        colour_record colour;
        dl_position at;
    };
    std::unordered_map<size_t, known_colour> colours; // those in the last block of `records`, by their hash
    // This DeviceN space was copied last, and this is its copy.
    ps_holder copied_space, space_copy;

    std::unique_ptr<image_recording> image;
    tr_open_spaces open_spaces; // They tell how named process colorants are recorded.
    recorded_groups groups;
    page_blending blending;
    bool has_many_intents = false;
    ps_value first_intent; // of the colours
    // For each open group, this box holds the earlier marks whose inks an overprinting mark in the group must not keep.
    // dl_follow_groups keeps it.
    std::vector<device_box> covered;

    // In a pattern's cell, each mask with dots finer than the pixels has its style here, for all marks and bands. The
    // place of its first rows tells which mask it is.
    struct known_style {
        dl_position rows;
        dot_style style;
    };
    std::vector<known_style> dot_styles;
    // A pattern's cells lie this many pixels apart, across and up, unless they are turned.
    std::optional<device_point> cell_steps;
    // Only these pixels of the cell will be seen, or any. Shadings then have no others, which `lacks_pixels` tells.
    ps_owner<region*> seen;
    bool lacks_pixels = false;
    std::optional<std::vector<fine_layer>> layers; // A cell of a few pixels is painted with these, once they are found.
    std::shared_ptr<const cell_picture> picture;   // A cell of very many marks is painted with it, once it is drawn.
    // These pixels of a cell hide what lies beneath them, once that was asked. Null stands for none.
    std::optional<ps_owner<region*>> cover;
    // The pixels of a cell's marks are found once for all that is painted with the pattern. They are counted, and
    // belong to the mark in this place of `records`.
    std::unordered_map<uint64_t, region*> mark_pixels;

    // Objects that records name are counted until the list is cleared.
    std::unordered_set<ps_object*> kept;
    std::vector<param_cache*> kept_params;

    dl_store(rip_context* context, int id, const std::string& file_prefix);
    ~dl_store();
    dl_store(const dl_store&) = delete;
    dl_store& operator=(const dl_store&) = delete;

    void clear(bool all); // Forgets all records. Unless `all` is set, one block stays for the next page.
    // Makes a form or cell keep its images with those of the others. It may add this many bytes to what they have in
    // memory.
    void share_pictures(const std::string& file_prefix, uint64_t memory);
    // Frees what only further marks would need. A page may have tens of thousands of patterns, and the clips that were
    // in force take more memory than the records of most cells.
    void end_recording();
    // Frees the last mark's path, once no further mark may need it: it can take more memory than the records.
    void forget_path() {
        path = {};
        written_path = {};
    }
    void keep(ps_object* object);
    void keep(ps_value value) {
        if (value.is_object())
            keep(value.object());
    }
    region* known_pixels(dl_position mark) const; // Returns null if there are none.
    void keep_pixels(dl_position mark, region* pixels);
    void forget_pixels();
    int64_t bytes() const { return static_cast<int64_t>(budget.used + picture_bytes); }
    // So many small marks take as long to draw as those of the list do. A mark that was painted with a pattern can have
    // the pixels of thousands of cells. Every thread finds the same number, whatever else its lists keep in memory.
    double work_in_marks() const {
        constexpr double bytes_per_mark = 1000;
        return marks + marks_of_patterns + static_cast<double>(written_bytes) / bytes_per_mark;
    }
};

// Makes an empty list and links it among those of the context. On failure it returns null and sets *error.
display_list* dl_list_new(rip_context* ctx, const std::string& file_prefix, rip_status* error);
// The same for a form or a pattern cell, whose temporary files begin with the user parameter DispListSpillFile.
display_list* dl_form_list_new(rip_context* ctx, rip_status* error);
// Makes a list that stands for an object of a host's device. It has no records, and isn't linked to the others.
display_list* dl_host_list_new(rip_context* ctx, rip_status* error);
void dl_box_reset(display_list* list);

// ----- writing

// Each function first brings the items that its mark depends on up to date.

void dl_set_path(display_list* list, rip_path* path, fill_rule rule);
rip_status dl_set_region(display_list* list, region* shape);
rip_status dl_record_paint(rip_context* ctx, display_list* list, dl_paint paint);
rip_status dl_record_glyphs(rip_context* ctx, display_list* list, glyph_run run);
// An image that `stays` will only be painted where it stands.
rip_status dl_record_image_begin(rip_context* ctx, display_list* list, image_record* image, bool stays);
// Makes the list what it would be with an image in this box, which is recorded only in part.
void dl_note_image(rip_context* ctx, display_list* list, const device_box& box);
rip_status dl_record_image_data(rip_context* ctx, display_list* list, const image_record* image);
rip_status dl_record_image_end(rip_context* ctx, display_list* list);
rip_status dl_record_blend(rip_context* ctx, display_list* list, const blend_params& params, bool shaped);
rip_status dl_record_list(rip_context* ctx, display_list* list, display_list* other, const line_state& placement);
// Records that the pattern's cells are painted within the current clip, `moved` from where the pattern has them. They
// have so many marks.
rip_status dl_record_cells(rip_context* ctx, display_list* list, pattern_record* pattern, bool is_stroke,
                           device_point moved, double marks);
rip_status dl_record_control(rip_context* ctx, display_list* list, const control_request& request);
// The list is told of each request, before it is recorded, to know which groups are open.
void dl_follow_groups(rip_context* ctx, display_list* list, const control_request& request);
rip_status dl_record_marker(rip_context* ctx, display_list* list, int64_t value);

// This is the display_list::play of forms and pattern cells.
rip_status dl_list_play(rip_context* ctx, display_list* list, const line_state* recorded, line_state* current,
                        decltype(dev_class::paint_object) fallback, dev_node* node);
// Makes the state under which a form or cell is drawn: the current one, with `m` in front of its matrix.
void dl_place(const gstate* gs, const rip_matrix& m, line_state& placement);

} // namespace rip
