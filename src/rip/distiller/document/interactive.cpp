// Annotations, outlines, destinations, articles and embedded files.
#include "rip/distiller/document/document.h"

#include "rip/distiller/writer/trees.h"
#include "rip/graphics/gstate.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Gathers the interactive parts of a document while the job runs, and ties them together when it
// ends. The handlers for annotations, outlines, destinations, articles and embedded files queue
// what they build in one shared `collected`, while view settings go straight into the catalog.
// Rectangles and borders are mapped at once, because they depend on the matrix in force at the
// mark. At the end `dist_interactive_finish` first moves destinations and shapes into the space of
// the written pages, then links the outline and the articles, and fills the page arrays and name
// trees.
constexpr int deepest_outline = 200;
constexpr int32_t keep_remote_names = 0x8000; // This is a bit of OffDrunOptimizations.

struct bead {
    int32_t page;
    dist_object* object;
};

struct article {
    std::string title;
    dist_object* thread;
    std::vector<bead> beads;
};

// Page numbers here may belong to pages that do not reach the file, so the finishing steps check
// them with `page_index`. Entries of `annotations` must be references to objects, because
// `move_places` follows them without a test.
struct collected {
    std::map<int32_t, dist_array> annotations, beads; // The keys are the numbers of pages.
    std::vector<dist_object*> outline;
    std::vector<article> articles;
    dist_name_tree destinations, files;
};

// Removal matters as much as the value: a key that stays behind would be written into the file
// with the rest of the dictionary.
dist_value take(dist_dict& dict, std::string_view key) {
    dist_value value = dict.get(key);
    dict.erase(key);
    return value;
}

using renames = std::initializer_list<std::pair<const char*, const char*>>;

// Both dictionaries may be the same one, as each value is taken out before it is stored again. An
// absent key leaves its new name untouched. If two old keys share a new name, the later in the
// list wins.
void move_keys(dist_dict& from, dist_dict& to, renames keys) {
    for (const auto& [old_key, new_key] : keys)
        if (dist_value value = take(from, old_key); !value.is_null())
            to[new_key] = std::move(value);
}

// The clamp comes before the rounding, so that a huge operand still fits 32 bits. Halves round
// away from zero: 2.5 gives 3.
int32_t whole(const dist_value& number) {
    return static_cast<int32_t>(std::lround(std::clamp(number.number(), -1e9, 1e9)));
}

// Maps the rectangle from the current user space into that of the page.
rip_status map_rectangle(dist_state& state, dist_value& rectangle) {
    std::optional<std::array<float, 4>> numbers = dist_four_numbers(rectangle);
    if (!numbers)
        return rip_status::typecheck;
    auto& [x0, y0, x1, y1] = *numbers;
    if (!mtx_transform_rect(dist_to_stream(*state.page, state.ctx->gs->ctm), x0, y0, x1, y1))
        return rip_status::undefinedresult;
    rectangle = dist_numbers(*numbers);
    return rip_status::ok;
}

// The radii and the width of a border are lengths in the current user space. The units of dvips are dots of the
// printer, so its borders would hide the text of their links otherwise. LaTeX gives the dashes in points even there.
void map_border(const dist_state& state, dist_value& border) {
    const rip_matrix to_page = dist_to_stream(*state.page, state.ctx->gs->ctm);
    // The root of the determinant is the mean scale of both axes, whatever the rotation or
    // mirroring. With a = 0.12 and d = -0.12 it is 0.12, so a width of 4 dots becomes 0.48.
    const double scale = std::sqrt(std::fabs(double{to_page.a} * to_page.d - double{to_page.b} * to_page.c));
    // Dashes are a nested array and thus not a number, which is how they escape the scaling.
    if (dist_array* lengths = border.as<dist_array>())
        for (dist_value& length : *lengths)
            if (length.is_number())
                length = length.number() * scale;
}

// A program counts its pages from 1, also behind others in the job's stream. 0 is no page.
int32_t page_numbered(const dist_state& state, const dist_value& number) {
    // With 10 pages before the program, its page 3 is page 13 of the job. Zero and negative
    // numbers pass unchanged, so that callers can still tell that they name no page.
    const int32_t page = whole(number);
    return page > 0 ? state.pages_before_program + page : page;
}

bool is_destination_name(const dist_value& value) { return value.as<dist_name>() || value.as<dist_string>(); }

// Programs that follow each other in a stream often use the same names. Those of later ones get the number of the page
// where the program begins.
dist_string destination_named(const dist_state& state, const dist_value& name) {
    // Definitions and the links to them must both come through here, or they no longer match. With
    // 4 pages before the program, `intro` becomes `intro@5`. A name operand turns into a string as
    // well.
    std::string text(name.text());
    if (state.pages_before_program > 0)
        text += '@' + std::to_string(state.pages_before_program + 1);
    return dist_string{std::move(text)};
}

rip_status take_page(dist_state& state, dist_dict& dict, int32_t& page) {
    const dist_value given = take(dict, "Page");
    // The step is 1 for Next, -1 for Prev and 0 for anything else. A missing Page therefore means
    // the current page, and a value that is neither a number nor one of the two names is a
    // typecheck.
    const int step = given.is_name("Next") - given.is_name("Prev");
    page = given.is_number() ? page_numbered(state, given) : state.current_page() + step;
    return given.is_null() || given.is_number() || step ? rip_status::ok : rip_status::typecheck;
}

rip_status take_view(dist_dict& dict, dist_value page, dist_value& destination) {
    dist_value view = take(dict, "View");
    // Three nulls after XYZ keep the viewer's position and zoom, so a mark without a View just
    // goes to the page.
    if (view.is_null())
        view = dist_array{dist_name{"XYZ"}, {}, {}, {}};
    dist_array* elements = view.as<dist_array>();
    if (!elements)
        return rip_status::typecheck;
    // The job gives the view without its page, but a destination in the file begins with it:
    // `[/FitH 700]` becomes `[page /FitH 700]`.
    elements->insert(elements->begin(), std::move(page));
    destination = std::move(view);
    return rip_status::ok;
}

rip_status take_destination(dist_state& state, dist_dict& dict, dist_value& destination) {
    int32_t page = 0;
    RETURN_IF_FAILED(take_page(state, dict, page));
    // Prev on the first page, or an explicit 0, gives no page; the destination then begins with
    // null, and no page object is requested.
    return take_view(dict, page > 0 ? dist_value(dist_page_obj(state, page)) : dist_value(), destination);
}

rip_status pdfmark_file_spec(dist_dict& dict, dist_dict& action) {
    // File is required even if a URI is given. The URI comes later in the list of keys, so it
    // replaces File as F.
    if (!dict.has("File"))
        return rip_status::rangecheck;
    dist_dict file;
    if (dict.has("URI"))
        file["FS"] = dist_name{"URL"};
    move_keys(
        dict, file,
        {{"File", "F"}, {"URI", "F"}, {"DOSFile", "DOS"}, {"MacFile", "Mac"}, {"UnixFile", "Unix"}, {"ID", "ID"}});
    // A specification that holds nothing but F is written as the plain value. A second key, such
    // as DOS or FS, makes the whole dictionary necessary.
    action["F"] = file.size() == 1 ? file.get("F") : dist_value(file);
    return rip_status::ok;
}

rip_status build_action(dist_state& state, std::string_view kind, dist_dict& dict, dist_dict& action) {
    if (kind == "Launch" && dict.has("URI")) {
        action = {{"S", dist_name{"URI"}}, {"URI", take(dict, "URI")}};
        return rip_status::ok;
    }
    if (kind != "Launch" && kind != "GoToR" && kind != "Article")
        return rip_status::rangecheck;
    action["S"] = dist_name{kind == "Article" ? "Thread" : std::string(kind)};
    // An article may lie in this same document, so only for Article may File be missing.
    if (kind != "Article" || dict.has("File"))
        RETURN_IF_FAILED(pdfmark_file_spec(dict, action));
    if (kind == "Launch") {
        dist_dict windows;
        move_keys(dict, windows, {{"Dir", "D"}, {"Op", "O"}, {"WinFile", "F"}, {"Params", "P"}});
        if (!windows.empty())
            action["Win"] = std::move(windows);
        return rip_status::ok;
    }
    dist_value target = take(dict, "Dest");
    if (target.is_null()) {
        const dist_value page = take(dict, "Page");
        // An article has to be named by Dest, since a page cannot stand in for it. A remote jump
        // may give a Page instead, but it must be a number.
        if (kind == "Article" || !page.is_number())
            return kind == "Article" ? rip_status::rangecheck : rip_status::typecheck;
        // Pages of another file are counted from 0 and have no object here, so Page 3 becomes the
        // number 2. Page 0 is raised to 0 rather than becoming negative.
        RETURN_IF_FAILED(take_view(dict, std::max(whole(page) - 1, 0), target));
    } else if (target.as<dist_name>() && action.has("F") &&
               !(state.params.off_drun_optimizations & keep_remote_names)) {
        target = dist_string{std::string(target.text())};
    }
    action["D"] = std::move(target);
    return rip_status::ok;
}

// Action, Dest, Page and View become A or Dest.
rip_status pdfmark_action_dest(dist_state& state, dist_dict& dict) {
    dist_value action = take(dict, "Action");
    if (dist_dict* given = action.as<dist_dict>()) {
        // Subtype is renamed first, because the test for GoTo on the next line reads S.
        move_keys(*given, *given, {{"Subtype", "S"}});
        dist_value* target = given->get("S").is_name("GoTo") ? given->find("D") : nullptr;
        // Only jumps within this document get the suffix of `destination_named`; the names in
        // other files are not ours to change.
        if (target && is_destination_name(*target))
            *target = destination_named(state, *target);
    } else if (action.as<dist_name>() && !action.is_name("GoTo")) {
        dist_dict built;
        RETURN_IF_FAILED(build_action(state, action.text(), dict, built));
        action = std::move(built);
    } else if (!action.is_null() && !action.as<dist_name>() && !action.object()) {
        return rip_status::typecheck;
    }
    // The name GoTo stores nothing here. It is the plain jump, and the code below expresses it as
    // a Dest.
    if (action.as<dist_dict>() || action.object())
        dict["A"] = std::move(action);
    if (dict.has("A"))
        return rip_status::ok;

    dist_value destination = dict.get("Dest");
    if (is_destination_name(destination))
        destination = destination_named(state, destination);
    // Without a Dest, one is built from Page and View. If these are missing too, the result is the
    // current page with the viewer's own position, so callers should come here only when a jump is
    // wanted.
    if (destination.is_null())
        RETURN_IF_FAILED(take_destination(state, dict, destination));
    // A Dest given by the job skips `take_destination`, so Page and View may still be present and
    // must not reach the file.
    dict.erase("Page");
    dict.erase("View");
    dict["Dest"] = std::move(destination);
    return rip_status::ok;
}

// An annotation must be printed, visible and opaque, and have only the normal appearance.
bool pdfmark_annot_pdfa_ok(const dist_dict& dict) {
    constexpr int32_t invisible = 1, hidden = 2, print = 4, no_view = 32;
    const dist_dict* appearances = dict.get("AP").as<dist_dict>();
    // Of the four flags, print must be the only one set: F of 4 passes, and so does 68, while 6
    // fails because it also hides the annotation. An appearance dictionary may be absent;
    // otherwise it must hold N alone, as a reference.
    return dict.get("CA").number(1) == 1 && (whole(dict.get("F")) & (invisible | hidden | print | no_view)) == print &&
           (!dict.has("AP") || (appearances && appearances->size() == 1 && appearances->get("N").object()));
}

// The default user space of the job, in that of the written page, where the page device has turned, moved or scaled it.
struct page_spaces {
    // The key is the page's object, since that is what a destination carries. Pages whose space is
    // the identity are not entered, so a failed lookup means that nothing needs to move.
    std::map<const dist_object*, rip_matrix> by_page;
};

bool is_turned(const rip_matrix& space) { return std::fabs(space.a) < std::fabs(space.b); }

// Either coordinate may be null, which leaves the viewer's own in force.
void move_place(const rip_matrix& space, dist_value& x, dist_value& y) {
    const bool turned = is_turned(space);
    // After a quarter turn, the new x depends on the old y alone and the new y on the old x alone.
    // Swapping first leaves one factor for each, so a null can travel with its axis. For a = d =
    // 0, b = 1, c = -1, tx = 612 and ty = 0, the point (100, 200) becomes (412, 100).
    if (turned)
        std::swap(x, y);
    if (x.is_number())
        x = x.number() * (turned ? space.c : space.a) + space.tx;
    if (y.is_number())
        y = y.number() * (turned ? space.b : space.d) + space.ty;
}

void move_destination(const page_spaces& spaces, dist_value& destination) {
    dist_array* view = destination.as<dist_array>();
    // A view needs a page, a kind and at least one number to be moved. Strings, null pages and the
    // page numbers of remote files find no entry and stay as they are.
    const auto found = view && view->size() > 2 ? spaces.by_page.find(view->front().object()) : spaces.by_page.end();
    if (found == spaces.by_page.end())
        return;
    const rip_matrix& space = found->second;
    const bool turned = is_turned(space);
    const std::string kind((*view)[1].text());
    const std::span<dist_value> numbers = std::span(*view).subspan(2);
    // Only left and top move; the zoom behind them is no coordinate.
    if (kind == "XYZ" && numbers.size() > 1) {
        move_place(space, numbers[0], numbers[1]);
    } else if (kind == "FitR") {
        auto corners = dist_four_numbers(dist_array(numbers.begin(), numbers.end()));
        if (corners && mtx_transform_rect(space, (*corners)[0], (*corners)[1], (*corners)[2], (*corners)[3]))
            std::ranges::copy(dist_numbers(*corners), numbers.begin());
    } else if (kind.ends_with('H') || kind.ends_with('V')) { // It tells the top edge alone, or the left one.
        const bool is_top = kind.ends_with('H');
        dist_value place[2];
        place[is_top] = numbers[0];
        move_place(space, place[0], place[1]);
        // In a turned space a top edge becomes a left edge, so both the slot to read and the kind
        // change. With the turn of 612 units shown at `move_place`, `[page /FitH 200]` becomes
        // `[page /FitV 412]`. FitBH and FitBV keep their B.
        numbers[0] = place[is_top != turned];
        (*view)[1] = dist_name{kind.substr(0, kind.size() - 1) + (is_top != turned ? 'H' : 'V')};
    }
}

// The dictionary belongs to a link, to an outline item or to a named destination.
void move_destinations_in(const page_spaces& spaces, dist_object& object) {
    dist_dict* dict = object.value.as<dist_dict>();
    dist_value* action = dict ? dict->find("A") : nullptr;
    dist_dict* action_dict = action ? action->as<dist_dict>() : nullptr;
    // Links and outline items use Dest or the action's D, and named destinations with extra keys
    // use their own D. Destinations given by name are not arrays and are ignored; their target is
    // moved once, at its entry in the name tree.
    for (dist_value* destination : {dict ? dict->find("Dest") : nullptr, dict ? dict->find("D") : nullptr,
                                    action_dict ? action_dict->find("D") : nullptr})
        if (destination)
            move_destination(spaces, *destination);
}

// The points are pairs of numbers, or lists of such pairs.
void move_points(const rip_matrix& space, dist_value& points) {
    dist_array* list = points.as<dist_array>();
    for (size_t i = 0; list && i < list->size(); ++i) {
        dist_value& item = (*list)[i];
        move_points(space, item);
        // A pair is complete at each odd index, so 10 20 30 40 moves as (10, 20) and (30, 40).
        // Nested lists such as those of InkList have been handled by the recursion above.
        if (i % 2 && item.is_number() && (*list)[i - 1].is_number())
            move_place(space, (*list)[i - 1], item);
    }
}

// The rectangle has been mapped already, from the user space that was in force.
void move_shapes_of(const rip_matrix& space, dist_object& annotation) {
    if (dist_dict* dict = annotation.value.as<dist_dict>())
        for (const char* key : {"QuadPoints", "L", "CL", "Vertices", "InkList"})
            if (dist_value* points = dict->find(key))
                move_points(space, *points);
}

void move_places(dist_state& state, const page_spaces& spaces, collected& all) {
    for (const auto& [page, annotations] : all.annotations) {
        // Two spaces are involved: shapes move with the page that carries the annotation, but a
        // destination moves with the page it leads to.
        const auto space = spaces.by_page.find(&dist_page_obj(state, page));
        for (const dist_value& annotation : annotations) {
            move_destinations_in(spaces, *annotation.object());
            if (space != spaces.by_page.end())
                move_shapes_of(space->second, *annotation.object());
        }
    }
    for (dist_object* item : all.outline)
        move_destinations_in(spaces, *item);
    for (auto& [name, destination] : all.destinations)
        if (destination.object())
            move_destinations_in(spaces, *destination.object());
        else
            move_destination(spaces, destination);
}

// Links up to `count` items from `at` on under the parent. Returns how many of them and their descendants are seen.
int64_t link_outline_level(std::span<dist_object* const> items, size_t& at, dist_object& parent, int64_t count,
                           int depth) {
    // The items are in reading order, each parent before its children, and `at` is shared by all
    // levels so that no item is linked twice. With counts 2, 0, 0, 0 the first item takes the next
    // two, and the fourth is its sibling; 4 are seen. With -2 the first is closed: its Count stays
    // -2, and only 2 are seen.
    int64_t visible = 0;
    dist_object* previous = nullptr;
    for (; count > 0 && at < items.size(); --count) {
        dist_object& item = *items[at++];
        item.dict()["Parent"] = parent;
        if (previous) {
            item.dict()["Prev"] = previous;
            previous->dict()["Next"] = item;
        } else {
            parent.dict()["First"] = item;
        }
        parent.dict()["Last"] = previous = &item;
        const int32_t children = whole(take(item.dict(), "Count"));
        // The job's Count tells the direct children, and its sign whether the item is closed. At
        // the depth limit no children are taken, which bounds the recursion; the items left over
        // are linked at this level or a higher one.
        const int64_t below =
            link_outline_level(items, at, item, depth < deepest_outline ? std::abs(children) : 0, depth + 1);
        // Count has been taken out already, so an item that promised children but got none is
        // written without it.
        if (below)
            item.dict()["Count"] = children < 0 ? -below : below;
        visible += 1 + (children > 0 ? below : 0);
    }
    return visible;
}

// What the job has put into the page's array by other means stays.
void put_page_arrays(dist_state& state, const std::map<int32_t, dist_array>& by_page, std::string_view key) {
    for (const auto& [page, entries] : by_page) {
        if (!state.page_index(page))
            continue;
        dist_value& entry = dist_page_obj(state, page).dict()[key];
        // The array may be held by an object of its own, in which case the entries are appended
        // there and the page's reference stays valid.
        dist_value& list = entry.object() ? entry.object()->value : entry;
        if (dist_array* present = list.as<dist_array>())
            present->insert(present->end(), entries.begin(), entries.end());
        else
            entry = entries;
    }
}

rip_status put_name_tree(dist_state& state, const dist_name_tree& tree, std::string_view key) {
    dist_object* root = nullptr;
    RETURN_IF_FAILED(dist_tree_write(state, tree, root));
    // No root means there is nothing to enter, and the catalog gets no key for it.
    if (!root)
        return rip_status::ok;
    dist_value& entry = dist_catalog_obj(state).dict()["Names"];
    // Dests and EmbeddedFiles share the Names dictionary, so an existing one is extended rather
    // than replaced.
    dist_dict* names = (entry.object() ? entry.object()->value : entry).as<dist_dict>();
    if (names)
        (*names)[key] = root;
    else
        entry = dist_dict{{std::string(key), root}};
    return rip_status::ok;
}

} // namespace

rip_status pdfmark_annotation(dist_mark& mark) {
    dist_dict dict{{"Type", dist_name{"Annot"}}, {"Subtype", dist_name{mark.kind == "LNK" ? "Link" : "Text"}}};
    RETURN_IF_FAILED(mark.pairs(dict));
    // The annotation is dropped without an error, so the job goes on.
    if (dist_pdfa_part(mark.state) && !pdfmark_annot_pdfa_ok(dict))
        return rip_status::ok;
    move_keys(dict, dict, {{"Color", "C"}, {"Title", "T"}, {"ModDate", "M"}});
    if (dist_value* rectangle = dict.find("Rect"))
        RETURN_IF_FAILED(map_rectangle(mark.state, *rectangle));
    if (dist_value* border = dict.find("Border"))
        map_border(mark.state, *border);
    const dist_value source = take(dict, "SrcPg");
    // A plain note must not come here without an Action, as it would be given a Dest to the
    // current page.
    if (dict.get("Subtype").is_name("Link") || dict.has("Action"))
        RETURN_IF_FAILED(pdfmark_action_dest(mark.state, dict));
    const int32_t page = source.is_number() ? page_numbered(mark.state, source) : mark.state.current_page();
    mark.state.part<collected>().annotations[page].push_back(mark.define(std::move(dict)));
    return rip_status::ok;
}

rip_status pdfmark_outline(dist_mark& mark) {
    dist_dict dict;
    RETURN_IF_FAILED(mark.pairs(dict));
    // The count is checked now because `link_outline_level`, which uses it, has no way to report
    // an error.
    if (dict.has("Count") && !dict.get("Count").is_number())
        return rip_status::typecheck;
    move_keys(dict, dict, {{"Color", "C"}});
    RETURN_IF_FAILED(pdfmark_action_dest(mark.state, dict));
    mark.state.part<collected>().outline.push_back(&mark.define(std::move(dict)));
    return rip_status::ok;
}

rip_status pdfmark_dest(dist_mark& mark) {
    dist_dict dict;
    RETURN_IF_FAILED(mark.pairs(dict));
    const dist_value name = take(dict, "Dest");
    if (!is_destination_name(name))
        return name.is_null() ? rip_status::rangecheck : rip_status::typecheck;
    dist_value destination;
    RETURN_IF_FAILED(take_destination(mark.state, dict, destination));
    // Keys besides the destination need a dictionary with the destination under D. Otherwise the
    // bare array goes into the tree.
    if (!dict.empty()) {
        dict["D"] = std::move(destination);
        destination = mark.define(std::move(dict));
    }
    // A later mark with the same name replaces the earlier one.
    mark.state.part<collected>().destinations[destination_named(mark.state, name).bytes] = std::move(destination);
    return rip_status::ok;
}

rip_status pdfmark_article(dist_mark& mark) {
    dist_state& state = mark.state;
    dist_dict info;
    RETURN_IF_FAILED(mark.pairs(info));
    if (!info.has("Title") || !info.has("Rect"))
        return rip_status::rangecheck;
    if (!info.get("Title").as<dist_string>())
        return rip_status::typecheck;
    dist_value rectangle = take(info, "Rect");
    RETURN_IF_FAILED(map_rectangle(state, rectangle));
    int32_t page = 0;
    RETURN_IF_FAILED(take_page(state, info, page));

    collected& all = state.part<collected>();
    const std::string title(info.get("Title").text());
    // Marks with the same title add beads to one thread. Its information comes from the first of
    // them; what later marks say besides Rect and Page is not used.
    auto found = std::ranges::find(all.articles, title, &article::title);
    if (found == all.articles.end()) {
        // The hints of a linearised file can only tell where an object lies, so the information is one.
        dist_object& information = dist_obj_new(state, std::move(info));
        found = all.articles.insert(found, {title, &dist_obj_new(state, dist_dict{{"I", information}}), {}});
        found->thread->kind = dist_object_kind::thread;
    }
    dist_object& object =
        dist_obj_new(state, dist_dict{{"T", found->thread}, {"P", dist_page_obj(state, page)}, {"R", rectangle}});
    object.kind = dist_object_kind::bead;
    found->beads.push_back({page, &object});
    all.beads[page].push_back(object);
    return rip_status::ok;
}

rip_status pdfmark_docview(dist_mark& mark) {
    dist_dict dict;
    RETURN_IF_FAILED(mark.pairs(dict));
    // Without this test, a mark that only sets view options would also gain an opening
    // destination.
    if (dict.has("Action") || dict.has("Dest") || dict.has("Page") || dict.has("View"))
        RETURN_IF_FAILED(pdfmark_action_dest(mark.state, dict));
    // A name cannot stand for the action itself.
    if (dict.get("Dest").as<dist_string>() && !dict.has("A"))
        dict["A"] = dist_dict{{"S", dist_name{"GoTo"}}, {"D", dist_value(dict.get("Dest"))}};
    // A comes last and so wins over Dest. This is how the action built above replaces a
    // destination given by name.
    move_keys(dict, dict, {{"Dest", "OpenAction"}, {"A", "OpenAction"}});
    if (mark.state.pages_before_program > 0)
        dict.erase("OpenAction"); // The file opens as its first program says.
    dist_catalog_obj(mark.state).dict().merge(dict);
    return rip_status::ok;
}

rip_status pdfmark_embed(dist_mark& mark) {
    dist_dict dict;
    if (failed(mark.pairs(dict)))
        return rip_status::rangecheck;
    const dist_value &name = dict.get("Name"), &file = dict.get("FS");
    if (!name.as<dist_string>() || !(file.as<dist_dict>() || file.object()))
        return rip_status::undefined;
    mark.state.part<collected>().files[std::string(name.text())] = file;
    return rip_status::ok;
}

rip_status dist_note_page_space(dist_content& content, dist_object& page) {
    const rip_matrix space = dist_to_stream(content, content.ctx->gs->page_device->default_matrix);
    if (!content.ctx->dom && !dist_is_identity(space))
        content.state.part<page_spaces>().by_page[&page] = space;
    return rip_status::ok;
}

rip_status dist_interactive_finish(dist_state& state) {
    dist_dict& catalog = dist_catalog_obj(state).dict();
    collected* all = state.find_part<collected>();
    if (const page_spaces* spaces = state.find_part<page_spaces>()) {
        // This happens even if nothing was collected, because `pdfmark_docview` writes to the
        // catalog directly.
        if (dist_value* opening = catalog.find("OpenAction"))
            move_destination(*spaces, *opening);
        // The move must come before the trees are written, and only once, since a second pass
        // would shift the same numbers again.
        if (all)
            move_places(state, *spaces, *all);
    }
    if (!all)
        return rip_status::ok;
    if (!all->outline.empty()) {
        dist_object& root = dist_obj_new(state, dist_dict{{"Type", dist_name{"Outlines"}}});
        size_t at = 0;
        const int64_t visible = link_outline_level(all->outline, at, root, std::ssize(all->outline), 0);
        root.dict()["Count"] = visible;
        catalog["Outlines"] = root;
    }
    dist_array threads;
    for (auto& [title, thread, beads] : all->articles) {
        // Beads on pages that are not written go first, so that the ring below joins only those
        // that remain.
        std::erase_if(beads, [&state](const bead& own) { return !state.page_index(own.page); });
        if (beads.empty())
            continue;
        // The beads form a ring in both directions. Of three, the first has the second as N and
        // the third as V; a single bead points to itself.
        for (size_t i = 0, n = beads.size(); i < n; ++i)
            beads[i].object->dict().merge({{"N", beads[(i + 1) % n].object}, {"V", beads[(i + n - 1) % n].object}});
        thread->dict()["F"] = beads.front().object;
        threads.push_back(thread);
    }
    if (!threads.empty())
        catalog["Threads"] = dist_obj_new(state, std::move(threads));
    put_page_arrays(state, all->annotations, "Annots");
    put_page_arrays(state, all->beads, "B");
    RETURN_IF_FAILED(put_name_tree(state, all->destinations, "Dests"));
    return put_name_tree(state, all->files, "EmbeddedFiles");
}

} // namespace rip
