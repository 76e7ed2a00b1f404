// What the content that runs can name: its own resources, then those of the content around it.
#pragma once

#include "rip/kernel/value.h"

#include <array>

namespace rip {

struct pdf_document;
struct ps_dict;

// They stand in the order of pdf_resource_categories.
enum class resource_category : uint8_t { font, color_space, xobject, pattern, ext_gstate, shading, properties, count };

struct pdf_resources {
    // These are the resources of the enclosing content. They live longer, so no reference is held.
    pdf_resources* next;
    int32_t refs;
    ps_holder dictionary; // the /Resources that the categories come from
    // Each category is a dictionary, or nothing if the resources lack it.
    std::array<ps_holder, static_cast<size_t>(resource_category::count)> categories;
    // Counts what content inside this one has used from here because it lacks such resources itself.
    mutable uint32_t lent = 0;
    mutable uint64_t hash = 0; // This is 0 until pdf_resources_hash is asked for it.

    ps_dict* category(resource_category c) const;
};

// Returns null on failure, and the error in `status`.
pdf_resources* pdf_resources_new(rip_context* ctx, pdf_document* doc, ps_value dictionary, rip_status& status);
// Does the same for a page, which may inherit its /Resources through the page tree.
pdf_resources* pdf_page_resources(rip_context* ctx, pdf_document* doc, ps_dict* page, int32_t number,
                                  rip_status& status);
void pdf_resources_release(rip_context* ctx, pdf_resources* resources); // It accepts null.

// Hashes what the /Resources dictionary says, without the resources around it. The hash is never 0.
uint64_t pdf_resources_hash(rip_context* ctx, const pdf_resources& resources);

// Stands for a resource that is damaged or missing: another one of that name around the content must not take its
// place.
inline constexpr ps_value pdf_lost_resource = ps_value::of_bool(false);

// Returns the resource as it is stored, without a new reference, or ps_no_value if no enclosing content has it.
// `used` is false for what is looked up on the chance that the content needs it.
ps_value pdf_resource_lookup(const pdf_resources* resources, resource_category category, ps_value name,
                             bool used = true);
// Counts what forms and glyphs have used of these resources, and of those around them, because they lack such of their
// own. They may look different in other content then.
uint64_t pdf_resources_lent(const pdf_resources* resources);

// Finds the form field in the list that has the same chain of partial names. Returns it without a new reference, 0 if
// there is none, or an error.
ps_value pdf_field_find(rip_context* ctx, pdf_document* doc, ps_value field, ps_value list);

} // namespace rip
