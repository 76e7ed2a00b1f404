// Each object belongs where its users put it. A user is a page, a thumbnail, or an entry of the catalog or the trailer,
// and uses all that can be reached from it without passing through another page.
#include "rip/distiller/writer/linearorder.h"

#include "rip/distiller/writer/bitwriter.h"
#include "rip/distiller/writer/writer.h"

#include <algorithm>
#include <bit>
#include <set>

namespace rip {
namespace {

constexpr size_t linear_stream_capacity = 100;

struct usage {
    bool opens_document = false, in_outlines = false;
    bool otherwise = false;  // A thumbnail or another entry uses the object.
    int32_t later_pages = 0; // Two stand for any more.

    uint32_t last_walk = 0;
    bool is_placed = false;
    int32_t shared_name = -1; // See dist_lin_order.

    bool knows_references = false;
    dist_lin_run references; // These are the objects that the value refers to, once they have been asked for.
};

class classifier {
public:
    classifier(dist_state& job, const dist_dict& trailer_entries)
        : state(job), trailer(trailer_entries), catalog(dist_catalog_obj(job)), uses(job.writer->objects.size() + 1) {}

    dist_lin_order run() {
        find_users();
        place_group(order.others, "A", thread_information());
        place(order.document, {&catalog});
        place(order.document, opening, [](const usage& u) { return !u.in_outlines; });
        const bool shows_outlines = catalog.dict().get("PageMode").is_name("UseOutlines");
        place_pages(shows_outlines);

        const auto apart_from_outlines = [](const usage& u) { return !u.in_outlines; };
        place(order.others, reach(catalog.dict().get("Pages")), apart_from_outlines);
        place(order.others, thumbnails, apart_from_outlines);
        if (!shows_outlines)
            place_group(order.others, "O", outlines);
        place_group(order.others, "E", reach(named_destinations()));
        place_group(order.others, "I", reach(trailer.get("Info")));
        place_group(order.others, "L", reach(catalog.dict().get("PageLabels")));
        place(order.others, rest);
        for (const dist_lin_run& page : of_pages)
            place(order.others, page);
        return std::move(order);
    }

private:
    usage& use_of(const dist_object* object) { return uses[object->serial]; }

    // Returns the objects that the value leads to, each before those that it refers to, without those that are not
    // wanted and what only they lead to.
    dist_lin_run reach(const dist_value& start, bool (*wanted)(const usage&) = nullptr) {
        ++walks;
        dist_lin_run found;
        const auto add = [&](const dist_lin_run& references) {
            for (dist_object* object : references)
                if (usage& use = use_of(object); use.last_walk != walks) {
                    use.last_walk = walks;
                    if (!wanted || wanted(use))
                        found.push_back(object);
                }
        };
        dist_lin_run first;
        add_references(start, first);
        add(first);
        for (size_t i = 0; i < found.size(); ++i)
            add(references_of(found[i]));
        return found;
    }

    const dist_lin_run& references_of(const dist_object* object) {
        usage& use = use_of(object);
        if (!std::exchange(use.knows_references, true))
            add_references(object->value, use.references);
        return use.references;
    }

    void add_references(const dist_value& value, dist_lin_run& references) {
        if (const dist_array* array = value.as<dist_array>()) {
            for (const dist_value& item : *array)
                add_references(item, references);
        } else if (const dist_dict* dict = value.as<dist_dict>()) {
            for (const auto& [key, item] : *dict)
                add_references(item, references);
        } else if (dist_object* object = value.object(); object && object != &catalog) {
            // What was never defined, like a page that never came, has no value and is not written.
            if (object->kind != dist_object_kind::page && !object->value.is_null())
                references.push_back(object);
        }
    }

    // Returns what a page refers to by itself.
    static dist_dict entries_of_page(dist_object& page) {
        dist_dict own = page.dict();
        own.erase("Thumb");
        own.erase("Parent");
        return own;
    }

    void note(const dist_value& start, bool usage::*flag, dist_lin_run& list) {
        for (dist_object* object : reach(start)) {
            use_of(object).*flag = true;
            list.push_back(object);
        }
    }

    void find_users() {
        static const std::set<std::string_view> opening_keys{"ViewerPreferences", "PageMode", "Threads",
                                                             "OpenAction",        "AcroForm", "Encrypt"};
        for (const dist_dict* entries : {&std::as_const(catalog.dict()), &trailer})
            for (const auto& [key, value] : *entries) {
                if (key == "Outlines")
                    note(value, &usage::in_outlines, outlines);
                else if (opening_keys.contains(key))
                    note(value, &usage::opens_document, opening);
                else
                    note(value, &usage::otherwise, rest);
            }
        for (const int32_t number : state.pages) {
            const bool is_first = number == state.pages.front();
            dist_object& page = dist_page_obj(state, number);
            note(page.dict().get("Thumb"), &usage::otherwise, thumbnails);
            // What two later pages need has been noted for both, with all that it leads to.
            dist_lin_run used = reach(entries_of_page(page), [](const usage& u) { return u.later_pages < 2; });
            used.insert(used.begin(), &page);
            dist_lin_run& news = of_pages.emplace_back();
            for (dist_object* object : used) {
                usage& use = use_of(object);
                if (is_first || use.later_pages == 0)
                    news.push_back(object);
                use.later_pages += !is_first;
            }
        }
    }

    void place_pages(bool with_outlines) {
        order.pages.resize(of_pages.size());
        place(order.pages[0], of_pages[0], [](const usage& u) { return !u.in_outlines; });
        if (with_outlines)
            place_group(order.pages[0], "O", outlines);
        dist_lin_run of_later_pages;
        for (size_t i = 1; i < of_pages.size(); ++i) {
            place(order.pages[i], of_pages[i],
                  [](const usage& u) { return u.later_pages == 1 && !u.otherwise && !u.in_outlines; });
            of_later_pages.insert(of_later_pages.end(), of_pages[i].begin(), of_pages[i].end());
        }
        place(order.shared, of_later_pages, [](const usage& u) { return u.later_pages > 1 && !u.in_outlines; });

        name_shared();
    }

    void name_shared() {
        int32_t names = 0;
        for (const dist_lin_run* run : {&order.pages[0], &order.shared})
            for (const dist_object* object : *run) {
                if (const auto found = order.members.find(object); found == order.members.end())
                    use_of(object).shared_name = names;
                else
                    for (const dist_object* member : found->second)
                        use_of(member).shared_name = names;
                ++names;
            }
        order.shared_name_bits = std::bit_width(static_cast<uint32_t>(names - 1));
        order.shared_counts.resize(of_pages.size());
        std::vector<size_t> last_page(static_cast<size_t>(names)); // that names the object
        dist_bit_writer packed;
        for (size_t i = 1; i < of_pages.size(); ++i)
            for (const dist_object* object : reach(entries_of_page(*of_pages[i][0])))
                if (const int32_t name = use_of(object).shared_name;
                    name >= 0 && std::exchange(last_page[static_cast<size_t>(name)], i) != i) {
                    packed.put(static_cast<uint32_t>(name), order.shared_name_bits);
                    ++order.shared_counts[i];
                }
        packed.align();
        order.shared_names = std::move(packed.bytes);
    }

    // A viewer lists the articles by it before it needs their beads.
    dist_lin_run thread_information() {
        const dist_value& entry = catalog.dict().get("Threads");
        dist_lin_run found;
        if (const dist_array* threads = (entry.object() ? entry.object()->value : entry).as<dist_array>())
            for (const dist_value& thread : *threads) {
                const dist_dict* entries = thread.object() ? thread.object()->value.as<dist_dict>() : nullptr;
                if (dist_object* information = entries ? entries->get("I").object() : nullptr)
                    found.push_back(information);
            }
        return found;
    }

    dist_value named_destinations() {
        const dist_value& entry = catalog.dict().get("Names");
        const dist_dict* names = (entry.object() ? entry.object()->value : entry).as<dist_dict>();
        return names && names->has("Dests") ? names->get("Dests") : catalog.dict().get("Dests");
    }

    void place_group(dist_lin_run& run, const char* key, const dist_lin_run& objects) {
        const auto before = std::ssize(run);
        place(run, objects);
        if (std::ssize(run) > before)
            order.groups.emplace_back(key, dist_lin_run(run.begin() + before, run.end()));
    }

    bool fits_object_stream(const dist_lin_run& run, const dist_object& object) {
        // A stream with members of several pages would count as shared by them, wherever it lies.
        const bool would_be_shared = &run == &order.others && use_of(&object).later_pages > 0;
        return dist_uses_object_streams(state) && !dist_lin_has_data(state, object) && !would_be_shared &&
               object.kind != dist_object_kind::catalog && object.kind != dist_object_kind::page &&
               object.kind != dist_object_kind::encryption;
    }

    // Appends those of the objects that are wanted and not placed yet. They get object streams of their own.
    void place(dist_lin_run& run, const dist_lin_run& objects, bool (*wanted)(const usage&) = nullptr) {
        dist_object* stream = nullptr;
        for (dist_object* object : objects) {
            usage& use = use_of(object);
            if (use.is_placed || (wanted && !wanted(use)))
                continue;
            use.is_placed = true;
            if (!fits_object_stream(run, *object)) {
                run.push_back(object);
                continue;
            }
            if (!stream || order.members[stream].size() == linear_stream_capacity)
                stream = run.emplace_back(&dist_obj_new(state));
            order.members[stream].push_back(object);
        }
    }

    dist_state& state;
    const dist_dict& trailer;
    dist_object& catalog;
    std::vector<usage> uses; // The index is the object's serial number.
    uint32_t walks = 0;
    dist_lin_run opening, outlines, thumbnails, rest;
    // Each page with all that it needs and no earlier one but the first. The first page has all that it needs.
    std::vector<dist_lin_run> of_pages;
    dist_lin_order order;
};

} // namespace

dist_lin_order dist_lin_classify(dist_state& state, const dist_dict& trailer) {
    return classifier(state, trailer).run();
}

} // namespace rip
