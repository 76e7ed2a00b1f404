// Page labels, and the separation info of pages that name their plate.
#include "rip/distiller/document/document.h"

#include "rip/distiller/colour/spaces.h"
#include "rip/distiller/writer/trees.h"

#include <algorithm>

namespace rip {
namespace {

// Remembers the label and plate that a job gives to its pages, and turns them into label ranges
// and separation info when the job ends. `pdfmark_pagelabel` stores the texts by page number.
// `dist_pagelabels_finish` splits a label into prefix, style and number, predicts the labels that
// follow with `numeral`, and opens a new range where the prediction fails. Pages with a plate are
// then grouped.
struct page_label {
    std::string label, plate;
};

struct page_labels {
    std::map<int32_t, page_label> by_page;
};

struct label_range {
    std::string prefix;
    char style = 0; // This is its name in the file, or 0 for labels without a number.
    int32_t first = 1;
};

// Writes the number as a viewer does.
std::string numeral(char style, int32_t value) {
    if (style == 'D')
        return std::to_string(value);
    std::string text;
    // Letters repeat after each 26: 26 is Z, 27 is AA and 28 is BB.
    if (style == 'A' || style == 'a')
        return std::string(static_cast<size_t>((value - 1) / 26 + 1), static_cast<char>(style + (value - 1) % 26));
    static constexpr std::pair<int32_t, const char*> roman[] = {
        {1000, "M"}, {900, "CM"}, {500, "D"}, {400, "CD"}, {100, "C"}, {90, "XC"}, {50, "L"},
        {40, "XL"},  {10, "X"},   {9, "IX"},  {5, "V"},    {4, "IV"},  {1, "I"}};
    for (const auto& [worth, letters] : roman)
        for (; value >= worth; value -= worth)
            text += letters;
    if (style == 'r')
        for (char& c : text)
            c += 'a' - 'A';
    return text;
}

// Returns the range that begins with this text. A suffix is a number only if a viewer would write the number like that.
label_range split_label(const std::string& text) {
    // If all characters match, the search returns `npos`, and adding 1 wraps it to 0, so the
    // suffix is the whole text.
    const auto suffix_at = [&text](const char* characters) { return text.find_last_not_of(characters) + 1; };
    // Leading zeros stay in the prefix, since a viewer writes none: `A-007` splits into `A-00` and
    // 7. The limit of nine digits keeps `stoi` within range.
    if (const size_t at = text.find_first_not_of('0', suffix_at("0123456789"));
        at < text.size() && text.size() - at <= 9)
        return {text.substr(0, at), 'D', std::stoi(text.substr(at))};
    const bool upper = !text.empty() && text.back() < 'a';
    const size_t at = suffix_at(upper ? "ABCDEFGHIJKLMNOPQRSTUVWXYZ" : "abcdefghijklmnopqrstuvwxyz");
    if (at < text.size())
        for (const char style : {upper ? 'R' : 'r', upper ? 'A' : 'a'})
            for (int32_t value = 1; value < 4000; ++value)
                if (numeral(style, value) == std::string_view(text).substr(at))
                    return {text.substr(0, at), style, value};
    return {text};
}

std::string unquoted(std::string_view text) {
    const bool quoted = text.size() > 1 && text.front() == '"' && text.back() == '"';
    return std::string(quoted ? text.substr(1, text.size() - 2) : text);
}

dist_dict range_entry(const label_range& range) {
    dist_dict entry;
    if (range.style)
        entry["S"] = dist_name{std::string(1, range.style)};
    if (!range.prefix.empty())
        entry["P"] = dist_string{range.prefix};
    // A missing St means 1, so it is written only for other starts.
    if (range.first > 1)
        entry["St"] = range.first;
    return entry;
}

// Pages that follow each other with the same label are the plates of one page.
rip_status put_separation_info(dist_state& state, const page_labels& labels) {
    dist_object* group = nullptr;
    const page_label* before = nullptr;
    for (const auto& [number, own] : labels.by_page) {
        if (own.plate.empty())
            continue;
        // Three plates labelled 1, 1 and 2 give one group of two pages and one of a single page.
        // An empty label never joins the group before it. The pages refer to the group's object,
        // so pages added later show up for the earlier ones too.
        if (!before || own.label.empty() || before->label != own.label)
            group = &dist_obj_new(state);
        before = &own;
        dist_object& page = dist_page_obj(state, number);
        group->array().push_back(page);
        dist_dict info{{"Pages", group}, {"DeviceColorant", dist_name{own.plate}}};
        dist_value space;
        RETURN_IF_FAILED(dist_custom_colour_space(state, own.plate, space));
        if (!space.is_null())
            info["ColorSpace"] = std::move(space);
        page.dict()["SeparationInfo"] = std::move(info);
    }
    return rip_status::ok;
}

} // namespace

rip_status pdfmark_pagelabel(dist_mark& mark) {
    dist_dict pairs;
    if (failed(mark.pairs(pairs)))
        return rip_status::rangecheck;
    // All pairs are checked before anything is stored, so a faulty mark leaves the page's entry
    // unchanged.
    for (const auto& [key, value] : pairs) {
        if (!value.as<dist_string>())
            return rip_status::typecheck;
        if (key != "Label" && key != "PlateColor")
            return rip_status::rangecheck;
    }
    const int32_t number = mark.state.current_page();
    page_label& own = mark.state.part<page_labels>().by_page[number];
    if (const dist_value* label = pairs.find("Label"))
        own.label = label->text() == "?" ? std::to_string(number) : unquoted(label->text());
    if (const dist_value* plate = pairs.find("PlateColor"))
        own.plate = unquoted(plate->text());
    return rip_status::ok;
}

rip_status dist_pagelabels_finish(dist_state& state) {
    page_labels* labels = state.find_part<page_labels>();
    if (!labels || state.update || dist_compat_level(state) < 13)
        return rip_status::ok;
    // Until the first label, pages are simply numbered from 1.
    label_range open{"", 'D'};
    int32_t open_page = 1;
    dist_number_tree ranges;
    auto next = labels->by_page.begin();
    for (size_t i = 0; i < state.pages.size(); ++i) {
        const int32_t page = state.pages[i];
        // The tree needs an entry for index 0, and a gap in the page numbers breaks the count of
        // the range that is open.
        bool begins = i == 0 || page != state.pages[i - 1] + 1;
        // Pages that are left out of the file count, too: those after them keep their labels.
        for (; next != labels->by_page.end() && next->first <= page; ++next) {
            const auto& [number, own] = *next;
            const std::string text = own.plate.empty() ? own.label : own.plate + ":" + own.label;
            if (text.empty() ||
                (open.style && text == open.prefix + numeral(open.style, open.first + number - open_page)))
                continue;
            open = split_label(text);
            open_page = number;
            begins = true;
        }
        if (begins) {
            label_range range = open;
            // The range may have been opened on a page that was left out. If it began with 1 on
            // page 3 and page 5 is the next one written, this entry starts at 3.
            if (range.style)
                range.first += page - open_page;
            ranges[static_cast<int32_t>(i)] = range_entry(range);
        }
    }
    // This has to wait until the loop has used the labels of omitted pages, and must precede the
    // separation info, which would otherwise include those pages.
    std::erase_if(labels->by_page, [&state](const auto& own) { return !state.page_index(own.first); });
    dist_object* root = nullptr;
    RETURN_IF_FAILED(dist_tree_write(state, ranges, root));
    dist_catalog_obj(state).dict()["PageLabels"] = root;
    return put_separation_info(state, *labels);
}

} // namespace rip
