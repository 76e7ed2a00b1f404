// What the content that runs can name: its own resources, then those of the content around it.
#pragma once

#include "rip/kernel/value.h"

#include <array>

namespace rip {

struct pdf_document;
struct ps_dict;

enum class resource_category : uint8_t { font, color_space, xobject, pattern, ext_gstate, shading, properties, count };

struct pdf_resources {
    pdf_resources* next; // the enclosing content's; not counted: it lives longer
    int32_t refs;
    ps_value dictionary; // that the categories come from; counted
    std::array<ps_value, static_cast<size_t>(resource_category::count)> categories; // dictionaries, or ps_no_value

    ps_dict* category(resource_category c) const;
};

// Null with an error in `status`.
pdf_resources* pdf_resources_new(rip_context* ctx, pdf_document* doc, ps_value dictionary, rip_status& status);
// With /Resources inherited through the page tree.
pdf_resources* pdf_page_resources(rip_context* ctx, pdf_document* doc, ps_dict* page, int32_t number,
                                  rip_status& status);
void pdf_resources_release(rip_context* ctx, pdf_resources* resources); // null is fine

// As it is stored, without a reference; or ps_no_value.
ps_value pdf_resource_lookup(const pdf_resources* resources, resource_category category, ps_value name);

// The form field of the list that has the same chain of partial names; borrowed, 0 when there is none, or an error.
ps_value pdf_field_find(rip_context* ctx, pdf_document* doc, ps_value field, ps_value list);

} // namespace rip
