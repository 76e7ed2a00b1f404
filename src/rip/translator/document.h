// One output file: the structuring comments, the prolog, the dictionaries of resources, and the frame of each page.
#pragma once

#include "rip/translator/fonttable.h"
#include "rip/translator/resources.h"
#include "rip/translator/translator.h"

namespace rip {

struct xlat_job;
struct xlat_plate;

// A rectangle in points.
struct xlat_box {
    float x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    bool empty() const { return !(x0 < x1); }
    void include(const xlat_box& other);
};

// A page that has ended. In a job of separations each plate is such a page.
struct xlat_page {
    int32_t width = 0, height = 0, orientation = 0;
    int32_t label = 1, copies = 1;
    const xlat_plate* plate = nullptr;
    bool overprint_mode = false;
    xlat_box marked;
    std::optional<xlat_box> declared; // The input's own %%PageBoundingBox comment gave this box.
    xlat_text body;

    const xlat_box& box() const { return declared ? *declared : marked; }
    std::array<int32_t, 3> medium() const { return {width, height, orientation}; }
};

// After `open`, a document is written either by one call of `write_whole` or by the three streaming functions.
class xlat_document {
public:
    xlat_document(xlat_job& owner, bool encapsulated);
    xlat_document(const xlat_document&) = delete;
    xlat_document& operator=(const xlat_document&) = delete;

    rip_status open(const std::string& name);

    // Writes all pages and closes the file. `is_whole_job` is false if the file is one of several that the job makes.
    rip_status write_whole(std::span<const xlat_page> pages, const xlat_uses& uses, bool is_whole_job);

    // The header comes first, then each page as it ends; the trailer closes the file.
    rip_status write_streamed_header();
    rip_status write_streamed_page(const xlat_page& page, const xlat_uses& uses);
    rip_status write_streamed_trailer();

private:
    void comment(std::string_view line);
    void inject(xlat_point point);
    void copy(const xlat_text& text);
    rip_status send();
    rip_status close();

    void write_identification(const xlat_uses* uses);
    void write_header_box(const xlat_page& first);
    void write_box(const char* key, const xlat_box& box, const char* ending);
    void write_hires_box(const xlat_box& box);
    void write_colour_comments();
    void write_profiles(const xlat_uses& uses);
    void write_prolog(const xlat_uses* uses);
    void write_resources(const xlat_uses& uses);
    void open_dictionary(xlat_kind kind);
    void write_screens();
    void write_medium(const xlat_page& page);
    void write_overprint_mode(const xlat_page& page);
    void write_page(const xlat_page& page, bool sets_medium);
    void write_body(const xlat_page& page);
    void take_note_of(const xlat_page& page);

    xlat_job& job;
    const bool eps;
    ps_owner<ps_file*> file;
    xlat_text out; // The text waits here until `send` writes it to the file.

    // The members from here on tell what the file holds so far. `written` is indexed by kind and by a resource's
    // number; it is empty for a kind whose dictionary has not been made yet.
    std::vector<bool> written[xlat_kind_count];
    xlat_written_fonts fonts;
    size_t screens = 0;
    int32_t pages = 0, copies = 1;
    std::optional<std::array<int32_t, 3>> medium;
    xlat_box all_marks, largest_page;
    std::vector<xlat_custom_colour> custom_colours;
    std::bitset<4> process_colours;
};

} // namespace rip
