/*
 * Gives each running content its own copies of the resource categories and looks names up in them,
 * going outward through the contents that enclose it. For a page, the dictionary is first found by
 * climbing the Parent entries and is remembered in the document under the page number; the copies
 * are then made from it. A lookup that has to borrow from an enclosing content is counted there.
 * The last functions are separate from this and match a form field to one in a list by its chain
 * of names.
 */
#include "rip/pdf/resources.h"

#include "rip/kernel/digest.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"

#include <cstring>
#include <utility>

namespace rip {

ps_dict* pdf_resources::category(resource_category c) const {
    return categories[static_cast<size_t>(c)].get().as<ps_dict>();
}

void pdf_resources_release(rip_context* ctx, pdf_resources* resources) {
    if (resources && --resources->refs == 0)
        mem_delete(ctx, resources);
}

// Adds what a damaged dictionary says when it gives the category again.
static rip_status add_repeated(rip_context* ctx, pdf_document* doc, const ps_dict* dictionary, ps_value name,
                               ps_holder& category) {
    // The further entry sits under a key derived from the category's name, so it is merged in
    // after the plain one.
    const ps_value given = ps_dict_get(dictionary, pdf_repeated_key(ctx, name));
    if (given == ps_no_value)
        return rip_status::ok;
    const vm_mode_guard mode(ctx, 0);
    ps_holder resolved(ctx, pdf_resolve(ctx, doc, given, false));
    if (ps_is_dict(resolved) && ps_is_dict(category))
        return ps_dict_copy_into(ctx, resolved.get().as<ps_dict>(), category.get().as<ps_dict>());
    // The first entry gave no dictionary, so the repeated one stands alone. If neither is a
    // dictionary, the category stays empty and that is no error.
    if (ps_is_dict(resolved))
        category = std::move(resolved);
    return rip_status::ok;
}

pdf_resources* pdf_resources_new(rip_context* ctx, pdf_document* doc, ps_value dictionary, rip_status& status) {
    auto* resources = mem_new<pdf_resources>(ctx);
    if (!resources) {
        status = rip_status::VMerror;
        return nullptr;
    }
    resources->refs = 1;
    resources->dictionary = ps_share(ctx, dictionary);
    status = rip_status::ok;
    // Anything but a dictionary yields resources with empty categories and status ok, so lookups
    // simply go on to the enclosing content.
    if (!ps_is_dict(dictionary))
        return resources;
    for (size_t i = 0; i < resources->categories.size(); ++i) {
        const ps_value given = ps_dict_get(dictionary.as<ps_dict>(), pdf_resource_categories[i]);
        // Preparing resources changes the entries, so each content has dictionaries of its own. The document's stay as
        // they are, which damaged files may also use for something else.
        if (ps_is_dict(given)) {
            const auto* source = given.as<ps_dict>();
            // The copy takes over the source's global attribute, because a global dictionary must
            // not hold local values.
            ps_dict* copy = ps_dict_new(ctx, source->capacity, source->attributes & attr_global);
            // The holder owns the copy before it is filled, so a failed copy is freed along with
            // the resources below.
            resources->categories[i] = {ctx, copy};
            status = copy ? ps_dict_copy_into(ctx, source, copy) : rip_status::VMerror;
        } else if (given != ps_no_value) {
            const vm_mode_guard mode(ctx, 0);
            ps_holder resolved(ctx, pdf_resolve(ctx, doc, given, false));
            if (ps_is_dict(resolved))
                resources->categories[i] = std::move(resolved);
        }
        if (!failed(status) && given != ps_no_value)
            status =
                add_repeated(ctx, doc, dictionary.as<ps_dict>(), pdf_resource_categories[i], resources->categories[i]);
        if (failed(status)) {
            // The count is still 1 here, so this frees the object and the categories filled so
            // far.
            pdf_resources_release(ctx, resources);
            return nullptr;
        }
    }
    return resources;
}

// Takes the first 8 of the 16 digest bytes and keeps them. Later calls return the kept value, so a
// change to the dictionary after the first call does not show.
uint64_t pdf_resources_hash(rip_context* ctx, const pdf_resources& resources) {
    if (!resources.hash) {
        md5_ctx md5;
        md5_init(&md5);
        md5_update_object(ctx, &md5, resources.dictionary);
        uint8_t digest[16];
        md5_final(&md5, digest);
        std::memcpy(&resources.hash, digest, sizeof resources.hash);
        // Setting the lowest bit keeps 0 free to mean "not yet computed": 0 becomes 1 and 0x10
        // becomes 0x11.
        resources.hash |= 1;
    }
    return resources.hash;
}

// Returns a new reference to what this node itself has, or ps_no_value.
static ps_value own_resources(rip_context* ctx, pdf_document* doc, const ps_dict* node) {
    const ps_value given = ps_dict_get(node, "Resources"_n);
    const ps_value found = pdf_resolve(ctx, doc, given);
    // Only a dictionary reached through a reference is cached, under its object number. Failing to
    // store it is ignored, since the dictionary itself is at hand.
    if (ps_is_dict(found) && pdf_is_ref(given) && pdf_cache_find(doc, pdf_ref_number(given)) == ps_no_value)
        static_cast<void>(pdf_cache_store(ctx, doc, pdf_ref_number(given), found));
    // A null entry counts as absent, so the search goes on to the parent. An error is passed on
    // and ends the search.
    return found.is_null() ? ps_no_value : found;
}

// Returns a new reference to the Resources that hold for a page, or an error.
static ps_value inherited_resources(rip_context* ctx, pdf_document* doc, ps_dict* page) {
    loop_guard loop;
    ps_holder node = ps_share(ctx, ps_value(page));
    ps_value found = ps_no_value;
    while (ps_is_dict(node)) {
        found = own_resources(ctx, doc, node.get().as<ps_dict>());
        if (found != ps_no_value)
            break;
        const ps_value parent = ps_dict_get(node.get().as<ps_dict>(), "Parent"_n);
        // The parent value is borrowed from the current node, so it is resolved before the
        // assignment lets go of that node. A parent seen before ends the walk, or a circular page
        // tree would never finish.
        node = {ctx, loop.came_back(parent) ? ps_no_value : pdf_resolve(ctx, doc, parent)};
    }
    if (ps_is_dict(found))
        return found;
    if (!ctx->params.repair_broken_pdf)
        return found == ps_no_value ? ps_value(rip_status::ioerror) : found;
    // With repair on, a page without usable resources gets an empty dictionary, even where an
    // error was found.
    ps_unref(ctx, found);
    ps_dict* none = ps_dict_new(ctx, 1, ctx->vm_mode);
    return none ? ps_value(none) : ps_value(rip_status::VMerror);
}

pdf_resources* pdf_page_resources(rip_context* ctx, pdf_document* doc, ps_dict* page, int32_t number,
                                  rip_status& status) {
    const ps_value key = ps_value::of_int(number);
    auto* cache = doc->page_resources.as<ps_dict>();
    const ps_value known = ps_dict_get(cache, key);
    const ps_holder dictionary(ctx, ps_is_dict(known) ? ps_ref(known) : inherited_resources(ctx, doc, page));
    if (!ps_is_dict(dictionary.get())) {
        status = dictionary.get().is_error() ? dictionary.get().status() : rip_status::typecheck;
        return nullptr;
    }
    // A global cache must not refer to a local dictionary. In that case nothing is stored, and the
    // next call for this page searches the tree again.
    if (known == ps_no_value && (!cache->global() || dictionary.get().object()->global())) {
        status = ps_dict_give(ctx, cache, key, ps_ref(dictionary.get()));
        if (failed(status))
            return nullptr;
    }
    return pdf_resources_new(ctx, doc, dictionary.get(), status);
}

ps_value pdf_resource_lookup(const pdf_resources* resources, resource_category category, ps_value name, bool used) {
    for (const pdf_resources* from = resources; from; from = from->next) {
        const ps_dict* dict = from->category(category);
        const ps_value found = dict ? ps_dict_get(dict, name) : ps_no_value;
        if (found == ps_no_value)
            continue;
        // The marker ends the walk here, and the caller sees the name as missing.
        if (found == pdf_lost_resource)
            return ps_no_value;
        // The count goes to the owner, not the asker: if a form lacks a font that its page has,
        // the page's count rises by 1. A page using its own font adds nothing.
        if (used && from != resources)
            ++from->lent;
        return found;
    }
    return ps_no_value;
}

// Sums from the given content outward: with 2 lent by a form and 3 by its page, the form yields 5
// and the page 3.
uint64_t pdf_resources_lent(const pdf_resources* resources) {
    uint64_t count = 0;
    for (; resources; resources = resources->next)
        count += resources->lent;
    return count;
}

// ----- form fields

static ps_value field_search(ps_value list, ps_value name, bool arrays_allowed) {
    if (!ps_is_array(list))
        return rip_status::typecheck;
    // Elements are checked in order, so a malformed one before the match gives typecheck, while
    // one after it goes unnoticed.
    for (ps_value element : *list.as<ps_array>()) {
        if (arrays_allowed && ps_is_array(element))
            continue;
        if (!ps_is_dict(element))
            return rip_status::typecheck;
        const ps_value own = ps_dict_get(element.as<ps_dict>(), "T"_n);
        if (!ps_is_string(own))
            return rip_status::typecheck;
        if (ps_is_string(name) && own.as<ps_string>()->text() == name.as<ps_string>()->text())
            return element;
    }
    return rip_status::ok;
}

// Climbs to the topmost parent first, then matches names on the way back down. For a field "city"
// under "address", it finds "address" in the list and then "city" among the Kids of that match.
static ps_value field_find(rip_context* ctx, pdf_document* doc, ps_value field, ps_value list, int depth) {
    if (!ps_is_dict(field))
        return rip_status::typecheck;
    if (depth == 64) // The parents form a circle.
        return rip_status::ok;
    const ps_holder name(ctx, pdf_dict_get_resolved(ctx, doc, field.as<ps_dict>(), "T"_n));
    const ps_holder parent(ctx, pdf_dict_get_resolved(ctx, doc, field.as<ps_dict>(), "Parent"_n));
    if (parent.get() == ps_no_value || parent.get().is_null())
        return field_search(list, name.get(), true);
    const ps_value match = field_find(ctx, doc, parent.get(), list, depth + 1);
    // An error, or 0 for an ancestor without a match, ends the search for the whole chain.
    if (!ps_is_dict(match))
        return match;
    if (name.get() == ps_no_value) // A widget without a name of its own is its parent's.
        return match;
    const ps_value kids = ps_dict_get(match.as<ps_dict>(), "Kids"_n);
    return kids == ps_no_value ? ps_value(rip_status::ok) : field_search(kids, name.get(), false);
}

ps_value pdf_field_find(rip_context* ctx, pdf_document* doc, ps_value field, ps_value list) {
    return field_find(ctx, doc, field, list, 0);
}

} // namespace rip
