// Pages by number, and what PostScript may ask about them: boxes, rotation, their count.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

// ----- the page tree

static bool is_tree_node(const ps_dict* dict) {
    const ps_value type = ps_dict_get(dict, "Type"_n);
    return type == "Pages"_n || (!(type == "Page"_n) && ps_dict_get(dict, "Kids"_n) != ps_no_value);
}

bool pdf_is_lost_kid(const rip_context* ctx, ps_value kid) {
    if (!ps_is_dict(kid))
        return true;
    const auto* dict = kid.as<ps_dict>();
    const ps_value kids = ps_dict_get(dict, "Kids"_n);
    return ctx->params.repair_broken_pdf && is_tree_node(dict) && !ps_is_array(kids) && !pdf_is_ref(kids);
}

namespace {

// Counts the pages below a node of the tree, and remembers those of each node on the way, so that none is counted
// twice. The nodes that it is in are kept in a list, because some trees are thousands of nodes deep.
class page_counter {
public:
    page_counter(rip_context* context, pdf_document* document) : ctx(context), doc(document) {}
    ~page_counter() {
        while (!open.empty())
            close();
    }
    page_counter(const page_counter&) = delete;
    page_counter& operator=(const page_counter&) = delete;

    // The object number of the first node may be 0.
    pdf_page_count count(ps_dict* root, int32_t number) {
        const pdf_page_count found = count_once(root, number);
        const bool is_whole_tree = number == doc->pages_number;
        if (!is_whole_tree || !believed || told_by_root == -1 || told_by_root == found.pages)
            return found;
        doc->nodes_contradict = true;
        doc->pages_below.clear();
        return count_once(root, number);
    }

private:
    struct open_node {
        ps_holder kids;
        int32_t number;    // The node's object number. It is 0 for nodes without one.
        uint32_t next = 0; // the next kid
        int64_t told = -1; // The node tells this number of pages, or none.
        int64_t pages = 0; // below the kids before `next`
        int64_t lost = 0;  // how many of those kids can't be read
    };

    pdf_page_count count_once(ps_dict* root, int32_t number) {
        pdf_page_count found = enter(root, number);
        while (!open.empty()) {
            const size_t at = open.size() - 1;
            const auto* kids = open[at].kids.get().as<ps_array>();
            if (open[at].next < kids->length) {
                const int64_t pages = pages_of(kids->items[open[at].next++]);
                open[at].pages += pages;
                continue;
            }
            // Where the node is right about its pages if each lost kid is one, they are pages.
            found.includes_lost = open[at].lost && open[at].told == open[at].pages + open[at].lost;
            found.pages = found.includes_lost ? open[at].told : open[at].pages;
            found.pages = std::min(found.pages, int64_t{INT32_MAX}); // More can't be numbered.
            if (open[at].number)
                doc->pages_below[open[at].number] = found;
            told_by_root = open[at].told; // The root is closed last.
            close();
            if (at > 0)
                open[at - 1].pages += found.pages;
        }
        return found;
    }

    // Pages that are listed twice count twice, as they do for those who look a page up. The pages of a node that isn't
    // known yet are added when all its kids have been counted, and a node that lies below itself has none there.
    int64_t pages_of(ps_value kid) {
        const int32_t number = pdf_is_ref(kid) ? pdf_ref_number(kid) : 0;
        if (const auto known = doc->pages_below.find(number); known != doc->pages_below.end())
            return known->second.pages;
        const ps_holder object(ctx, pdf_resolve(ctx, doc, kid));
        if (pdf_is_lost_kid(ctx, object.get())) {
            ++open.back().lost;
            return 0;
        }
        auto* dict = object.get().as<ps_dict>();
        if (!is_tree_node(dict))
            return 1;
        return enter(dict, number).pages;
    }

    // To read every page would slow the opening of long files. When many have been read, a node that tells as many
    // pages as it has kids is believed if the outer ones are pages. So are nodes without a number, which are counted
    // again and again and need the same answer each time. Should the tree's root tell another sum, all is read.
    pdf_page_count enter(ps_dict* node, int32_t number) {
        ps_holder kids(ctx, pdf_dict_get_resolved(ctx, doc, node, "Kids"_n));
        if (!ps_is_array(kids.get()))
            return {};
        const auto* array = kids.get().as<ps_array>();
        const ps_holder given(ctx, pdf_dict_get_resolved(ctx, doc, node, "Count"_n));
        int64_t told;
        if (!ps_get_integer(given.get(), &told))
            told = -1;
        const auto is_page = [&](uint32_t kid) {
            const ps_holder object(ctx, pdf_resolve(ctx, doc, array->items[kid]));
            return ps_is_dict(object.get()) && !is_tree_node(object.get().as<ps_dict>());
        };
        pdf_page_count found;
        if (doc->nodes_contradict) {
            // Every kid is read.
        } else if (number && array->length <= doc->kids_to_read) {
            doc->kids_to_read -= array->length;
        } else if (array->length && told == array->length && is_page(0) && (told == 1 || is_page(array->length - 1))) {
            found = {told, true};
            believed = true;
        }
        if (number)
            doc->pages_below[number] = found;
        if (!found.pages)
            open.push_back({std::move(kids), number, 0, told});
        return found;
    }

    void close() { open.pop_back(); }

    rip_context* ctx;
    pdf_document* doc;
    std::vector<open_node> open;
    bool believed = false;     // Some node was.
    int64_t told_by_root = -1; // the root's own number, if it has one
};

} // namespace

pdf_page_count pdf_pages_below(rip_context* ctx, pdf_document* doc, ps_dict* node, int32_t number) {
    const auto known = doc->pages_below.find(number);
    return known != doc->pages_below.end() ? known->second : page_counter(ctx, doc).count(node, number);
}

// What a node tells is checked, as a wrong number would hide pages.
static pdf_page_count node_count(rip_context* ctx, pdf_document* doc, ps_dict* node, int32_t number) {
    int64_t told;
    const ps_value given = pdf_dict_resolve_in_place(ctx, doc, node, "Count"_n);
    const bool tells = ps_get_integer(given, &told) && told >= 0 && told <= INT32_MAX;
    if (tells && !ctx->params.repair_broken_pdf)
        return {told};
    pdf_page_count found = pdf_pages_below(ctx, doc, node, number);
    if (tells && number == doc->pages_number) // Pages that the file should have are told of when they are missing.
        found.pages = std::max(found.pages, told);
    return found;
}

// Some writers make the only page the root of the tree.
static bool root_is_page(const rip_context* ctx, const pdf_document* doc) {
    const auto* root = doc->pages.as<ps_dict>();
    return ctx->params.repair_broken_pdf && ps_dict_get(root, "Kids"_n) == ps_no_value &&
           (ps_dict_get(root, "Type"_n) == "Page"_n || ps_dict_get(root, "Contents"_n) != ps_no_value);
}

// Returns a new reference to a kid of a node, and keeps the kid in the cache.
static ps_value read_kid(rip_context* ctx, pdf_document* doc, const ps_array* kids, uint32_t index) {
    const ps_value given = kids->items[index];
    if (!pdf_is_ref(given))
        return ps_ref(given);
    if (const ps_value cached = pdf_cache_find(doc, pdf_ref_number(given)); cached != ps_no_value)
        return ps_ref(cached);
    const vm_mode_guard mode(ctx, kids->attributes & attr_global);
    ps_holder kid(ctx, pdf_resolve(ctx, doc, given));
    if (ps_is_dict(kid.get()))
        if (const rip_status status = pdf_cache_store(ctx, doc, pdf_ref_number(given), kid.get()); failed(status))
            return status;
    return kid.release();
}

ps_value pdf_page_lookup(rip_context* ctx, pdf_document* doc, int32_t page) {
    if (root_is_page(ctx, doc))
        return page == 1 ? ps_ref(doc->pages) : ps_value(rip_status::rangecheck);
    // The next page usually lies below a node that has the last one. A way that has passed it comes last.
    using tree_place = pdf_document::tree_place;
    auto& path = *std::ranges::min_element(doc->ways_to_pages, {}, [page](const auto& way) {
        return static_cast<uint64_t>(page - (way.empty() ? 0 : way.back().page));
    });
    const auto is_of_use = [&](const tree_place& place) {
        return page >= place.page && page < place.end && ps_is_dict(pdf_cache_find(doc, place.node));
    };
    while (!path.empty() && !is_of_use(path.back()))
        path.pop_back();
    ps_value node = path.empty() ? doc->pages : pdf_cache_find(doc, path.back().node);
    if (path.empty()) {
        const pdf_page_count count = node_count(ctx, doc, node.as<ps_dict>(), doc->pages_number);
        path.push_back({doc->pages_number, 1 + count.pages, count.includes_lost, 0, 1});
    }
    ps_ref(node);
    while (node != ps_no_value) {
        const ps_holder held(ctx, std::exchange(node, ps_no_value));
        const ps_value kids = pdf_dict_resolve_in_place(ctx, doc, held.get().as<ps_dict>(), "Kids"_n);
        if (!ps_is_array(kids))
            return rip_status::typecheck;
        const auto* array = kids.as<ps_array>();
        tree_place at = path.back();
        for (; at.kid < array->length && node == ps_no_value; ++at.kid) {
            ps_holder kid(ctx, read_kid(ctx, doc, array, at.kid));
            if (pdf_is_lost_kid(ctx, kid.get())) {
                const rip_status fault = kid.get().is_error() ? kid.get().status() : rip_status::typecheck;
                if (!pdf_is_tolerated(ctx, fault))
                    return fault;
                // This page is lost, but not those behind it. They keep their numbers where its own was counted.
                if (at.includes_lost && at.page++ == page)
                    return rip_status::rangecheck;
                continue;
            }
            auto* dict = kid.get().as<ps_dict>();
            if (!is_tree_node(dict)) {
                if (at.page == page) {
                    path.back() = at;
                    return kid.release();
                }
                ++at.page;
                continue;
            }
            const int32_t number = pdf_is_ref(array->items[at.kid]) ? pdf_ref_number(array->items[at.kid]) : 0;
            if (number && std::ranges::find(path, number, &tree_place::node) != path.end())
                continue; // A node that lies below itself has no further pages there.
            const pdf_page_count count = node_count(ctx, doc, dict, number);
            if (page < at.page + count.pages) {
                path.back() = at;
                path.push_back({number, at.page + count.pages, count.includes_lost, 0, at.page});
                node = kid.release();
            } else {
                at.page += count.pages;
            }
        }
    }
    return rip_status::rangecheck;
}

ps_value pdf_page_inherited(rip_context* ctx, pdf_document* doc, ps_dict* page, ps_value key) {
    auto known = std::ranges::find(doc->inherited_places, key, &pdf_document::inherited_place::key);
    if (known == doc->inherited_places.end())
        known = doc->inherited_places.insert(known, {key, 0, 0});
    int32_t first = 0, number = 0;  // The walk began at this parent and has come to this one.
    int32_t shortcut = known->from; // It is taken once.
    loop_guard loop;
    ps_holder node = ps_share(ctx, ps_value(page));
    ps_value found = ps_no_value;
    while (ps_is_dict(node)) {
        found = pdf_dict_get_resolved(ctx, doc, node.get().as<ps_dict>(), key);
        if (found != ps_no_value && !found.is_null())
            break;
        found = ps_no_value;
        const ps_value parent = ps_dict_get(node.get().as<ps_dict>(), "Parent"_n);
        number = pdf_is_ref(parent) ? pdf_ref_number(parent) : 0;
        if (!first)
            first = number;
        ps_value above = ps_no_value;
        if (number && number == shortcut) {
            shortcut = 0;
            if (!known->in)
                break;
            above = ps_ref(pdf_cache_find(doc, known->in));
        }
        if (above != ps_no_value)
            number = known->in;
        else if (!loop.came_back(parent))
            above = pdf_resolve(ctx, doc, parent);
        node = {ctx, above};
    }
    if (first && (number || found == ps_no_value))
        *known = {key, first, found == ps_no_value ? 0 : number};
    return found;
}

// ----- boxes

// An empty box is as good as none.
static void read_box(rip_context* ctx, pdf_document* doc, ps_dict* page, ps_value key, float (&box)[4]) {
    for (const ps_value name : {key, "MediaBox"_n}) {
        const ps_holder found(ctx, name == ps_no_value ? name : pdf_page_inherited(ctx, doc, page, name));
        if (pdf_get_numbers(ctx, doc, found.get(), box) && box[0] != box[2] && box[1] != box[3])
            return;
    }
    box[0] = box[1] = 0;
    box[2] = 612;
    box[3] = 792;
}

rip_status pdf_page_box(rip_context* ctx, pdf_document* doc, int32_t page, float (&box)[4], ps_value key) {
    const ps_holder dict(ctx, pdf_page_lookup(ctx, doc, page));
    if (!ps_is_dict(dict.get()))
        return dict.get().status();
    read_box(ctx, doc, dict.get().as<ps_dict>(), key, box);
    return rip_status::ok;
}

float pdf_page_user_unit(rip_context* ctx, pdf_document* doc, ps_dict* page) {
    const ps_holder unit(ctx, pdf_dict_get_resolved(ctx, doc, page, "UserUnit"_n));
    float value = 1;
    if (!ps_get_float(unit.get(), &value) || !(value >= 1))
        return 1;
    return value;
}

int64_t pdf_page_rotation(rip_context* ctx, pdf_document* doc, ps_dict* page) {
    int64_t rotation;
    const ps_holder found(ctx, pdf_page_inherited(ctx, doc, page, "Rotate"_n));
    return !ctx->params.ignore_pdf_rotate && ps_get_integer(found.get(), &rotation) ? rotation : 0;
}

rip_status pdf_page_clip(rip_context* ctx, pdf_document* doc, int32_t page) {
    float box[4];
    const ps_value name = ctx->params.pdf_clip_box;
    RETURN_IF_FAILED(pdf_page_box(ctx, doc, page, box, name.is_name() ? name : ps_no_value));
    ps_owner<rip_path*> path;
    RETURN_IF_FAILED(path_make_rect(ctx, ctx->gs->ctm, box[0], box[1], box[2], box[3], path));
    RETURN_IF_FAILED(gs_clip_with_path(ctx, path, fill_rule::nonzero));
    return send_clip_path(ctx, path, fill_rule::nonzero);
}

// ----- operators

namespace {

constexpr ps_value box_keys[] = {ps_no_value, "CropBox"_n, "ArtBox"_n, "TrimBox"_n, "BleedBox"_n};

// Returns a new reference to the page that the two top operands name, or an error.
ps_value operand_page(rip_context* ctx, pdf_document*& doc) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    int32_t number;
    if (!ps_get_int(*ctx->op, &number) || !ctx->op[-1].is_object(type_pdf_file))
        return rip_status::typecheck;
    doc = static_cast<pdf_document*>(ctx->op[-1].object());
    return pdf_page_lookup(ctx, doc, number);
}

rip_status op_page_box(rip_context* ctx, ps_object* self) {
    pdf_document* doc = nullptr;
    const ps_holder page(ctx, operand_page(ctx, doc));
    if (!ps_is_dict(page.get()))
        return page.get().status();
    RETURN_IF_FAILED(ps_ostack_reserve(ctx, 2));
    float box[4];
    read_box(ctx, doc, page.get().as<ps_dict>(), box_keys[operator_variant(self)], box);
    const float unit = pdf_page_user_unit(ctx, doc, page.get().as<ps_dict>());
    ps_pop(ctx, 2);
    for (float value : box) {
        value *= unit;
        *++ctx->op = ctx->params.floating_point_pdf_bboxes
                         ? ps_value::of_real(value)
                         : ps_value::of_int(static_cast<int64_t>(std::round(std::clamp(value, -1e9F, 1e9F))));
    }
    return rip_status::ok;
}

rip_status op_page_count(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_object(type_pdf_file))
        return rip_status::typecheck;
    auto* doc = static_cast<pdf_document*>(ctx->op->object());
    const int64_t count =
        root_is_page(ctx, doc) ? 1 : node_count(ctx, doc, doc->pages.as<ps_dict>(), doc->pages_number).pages;
    ps_replace(ctx, *ctx->op, ps_value::of_int(count));
    return rip_status::ok;
}

rip_status op_page_rotation(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    int64_t rotation = 0;
    if (!ctx->params.ignore_pdf_rotate) {
        pdf_document* doc = nullptr;
        const ps_holder page(ctx, operand_page(ctx, doc));
        if (!ps_is_dict(page.get()))
            return page.get().status();
        rotation = pdf_page_rotation(ctx, doc, page.get().as<ps_dict>());
    }
    ps_pop(ctx);
    ps_replace(ctx, *ctx->op, ps_value::of_int(rotation));
    return rip_status::ok;
}

} // namespace

const operator_row pdf_page_operators[] = {
    {"PDFpagebbox", op_page_box, 0},       {"PDFpagecropbox", op_page_box, 1},
    {"PDFpageartbox", op_page_box, 2},     {"PDFpagetrimbox", op_page_box, 3},
    {"PDFpagebleedbox", op_page_box, 4},   {"PDFpagecount", op_page_count},
    {"PDFpagerotation", op_page_rotation}, {},
};

} // namespace rip
