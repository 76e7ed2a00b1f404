// The job ticket that CreateJobTicket asks for: what the job has told the page device, by ranges of pages.
#include "rip/distiller/job/job.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"

#include <cmath>
#include <algorithm>
#include <ctime>

namespace rip {
namespace {

struct page_range {
    int32_t first = 0, last = -1; // The pages count from 0.
    dist_dict device;             // This was the page device's dictionary at the first of them.
};

struct job_ticket {
    std::vector<page_range> ranges;
    float smallest[2] = {HUGE_VALF, HUGE_VALF}, largest[2] = {0, 0}; // Each is a width and a height.
};

// Returns those entries of the page device that have a PDF form.
dist_dict page_device_entries(rip_context* ctx) {
    dist_dict entries;
    for (const dict_entry& entry : *ctx->gs->page_dict) {
        dist_value value;
        if (entry.used() && entry.key.is_name() && !failed(dist_value_from(ctx, entry.value, value)) &&
            !value.is_null())
            entries.append(std::string(ps_name_chars(ctx, entry.key)), std::move(value));
    }
    const page_params& page = *ctx->gs->page_device;
    entries["PageSize"] = dist_numbers(page.page_size);
    return entries;
}

bool same_setup(const dist_dict& a, const dist_dict& b) {
    static constexpr const char* keys[] = {"PageSize", "MediaWeight", "ManualFeed", "MirrorPrint", "NegativePrint",
                                           "Tumble",   "Duplex",      "MediaColor", "MediaType",   "MediaClass"};
    return std::ranges::all_of(keys, [&](const char* key) { return a.get(key) == b.get(key); });
}

rip_status dist_jt_page(dist_content& content, dist_object&) {
    dist_state& state = content.state;
    if (!state.params.create_job_ticket)
        return rip_status::ok;
    if (state.ctx->dom)
        return rip_status::configurationerror;
    job_ticket& ticket = state.part<job_ticket>();
    const auto index = static_cast<int32_t>(state.pages.size());
    dist_dict device = page_device_entries(state.ctx);
    if (ticket.ranges.empty() || !same_setup(ticket.ranges.back().device, device))
        ticket.ranges.push_back({index, 0, std::move(device)});
    ticket.ranges.back().last = index;
    for (int i = 0; i < 2; ++i) {
        const float length = state.ctx->gs->page_device->page_size[i];
        ticket.smallest[i] = std::min(ticket.smallest[i], length);
        ticket.largest[i] = std::max(ticket.largest[i], length);
    }
    return rip_status::ok;
}

// Returns those of the device's entries that are there, under the ticket's keys.
dist_dict renamed(const dist_dict& device, std::initializer_list<std::pair<const char*, const char*>> keys) {
    dist_dict result;
    for (const auto& [device_key, ticket_key] : keys)
        if (const dist_value* value = device.find(device_key))
            result[ticket_key] = *value;
    return result;
}

void put_unless_empty(dist_dict& target, const char* key, dist_dict value) {
    if (!value.empty())
        target[key] = std::move(value);
}

const dist_array& size_of(const dist_dict& device) { return *device.get("PageSize").as<dist_array>(); }

dist_dict range_entry(const page_range& range) {
    const dist_array& size = size_of(range.device);
    dist_dict entry{{"JTF", 0}, {"MB", dist_array{0, 0, size[0], size[1]}}, {"W", dist_array{range.first, range.last}}};
    dist_dict rendering =
        renamed(range.device, {{"HWResolution", "R"}, {"PostRenderingEnhance", "Po"}, {"PreRenderingEnhance", "Pr"}});
    if (const dist_dict* info = range.device.get("DeviceRenderingInfo").as<dist_dict>())
        rendering.merge(renamed(*info, {{"ValuesPerColorComponent", "V"}}));
    put_unless_empty(entry, "R", std::move(rendering));
    return entry;
}

dist_array finishing(const dist_dict& device) {
    dist_array operations;
    for (const char* key : {"Bind", "Fold", "Laminate", "Jog", "Staple", "Trim"})
        if (const dist_value* value = device.find(key)) {
            dist_dict operation{{"O", dist_string{key}}};
            if (value->as<dist_dict>())
                operation["D"] = *value;
            operations.push_back(std::move(operation));
        }
    return operations;
}

dist_dict layout(const dist_dict& device) {
    const auto side = [](dist_array matrix, int order) {
        return dist_dict{{"PO", dist_dict{{"CTM", std::move(matrix)}, {"O", order}}}};
    };
    const dist_array upright = dist_matrix_array({}), turned{-1, 0, 0, -1, size_of(device)[0], size_of(device)[1]};
    dist_dict sheet{{"Fr", side(upright, 0)}};
    if (device.get("Duplex").is_true())
        sheet["B"] = side(device.get("Tumble").is_true() ? turned : upright, 1);
    return {{"Si", dist_dict{{"S", dist_array{sheet}}}}};
}

dist_dict contents(const job_ticket& ticket, const dist_string& product) {
    const dist_dict& device = ticket.ranges.front().device;
    dist_dict result{{"Type", dist_name{"JobTicketContents"}}};
    if (dist_array operations = finishing(device); !operations.empty())
        result["F"] = std::move(operations);
    dist_dict source = renamed(device, {{"ManualFeed", "MF"}, {"MediaClass", "Cl"}, {"MediaPosition", "Po"}});
    dist_dict medium = renamed(device, {{"MediaColor", "MC"}, {"MediaType", "Ct"}, {"MediaWeight", "We"}});
    if (!medium.empty())
        medium["Dm"] = dist_array{ticket.smallest[0], ticket.smallest[1], ticket.largest[0], ticket.largest[1]};
    put_unless_empty(source, "Me", std::move(medium));
    put_unless_empty(result, "MS", std::move(source));
    put_unless_empty(result, "MU", renamed(device, {{"MirrorPrint", "MP"}, {"NegativePrint", "NP"}}));
    if (device.has("Duplex"))
        result["PL"] = layout(device);

    dist_array ranges;
    for (const page_range& range : ticket.ranges)
        ranges.push_back(range_entry(range));
    const dist_dict file{{"CP", product}, {"Fi", dist_name{"This"}}};
    result["D"] = dist_array{dist_dict{{"Fi", dist_array{file}}, {"P", std::move(ranges)}}};
    return result;
}

// In a job ticket every dictionary is an object of its own. They are written with all others that are referred to.
void make_indirect(dist_state& state, dist_value& value) {
    if (dist_array* array = value.as<dist_array>()) {
        for (dist_value& item : *array)
            make_indirect(state, item);
    } else if (dist_dict* dict = value.as<dist_dict>()) {
        for (auto& [key, item] : *dict)
            make_indirect(state, item);
        value = dist_obj_new(state, std::move(value));
    }
}

dist_string local_time() {
    const std::time_t now = std::time(nullptr);
    std::tm parts{};
    localtime_r(&now, &parts);
    char text[32];
    return {std::string(text, std::strftime(text, sizeof text, "D:%Y%m%d%H%M%S", &parts))};
}

rip_status dist_jt_write(dist_state& state) {
    const job_ticket* ticket = state.find_part<job_ticket>();
    if (!ticket || !state.params.create_job_ticket)
        return rip_status::ok;
    const ps_value name = dist_ps_get(state.ctx, state.ctx->systemdict, "product");
    const dist_string product{ps_is_string(name) ? std::string(name.as<ps_string>()->text()) : "(unknown)"};
    dist_value root = dist_dict{{"V", 1.1},
                                {"A", dist_array{dist_dict{{"Dt", local_time()}, {"JTM", product}}}},
                                {"Cn", dist_array{contents(*ticket, product)}}};
    make_indirect(state, root);
    dist_catalog_obj(state).dict()["JT"] = root;
    return rip_status::ok;
}

} // namespace

const dist_area dist_job_ticket_area = {.page_end = dist_jt_page, .job_end = dist_jt_write};

} // namespace rip
