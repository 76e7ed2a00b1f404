// Choosing the medium that a page is printed on, and the tray that it goes to.
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/page/pagedevice.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Matches a page against the trays in its record, and gives up what can't be met one request at a
// time, as the policies allow. pd_read_sources has to fill the trays before pd_select_medium
// searches them. That search repeats with fewer demands until a tray matches, an error is
// returned, or no tray of the size is left; then the policy for PageSize decides and the nearest
// medium may be taken. pd_select_output applies the same kind of policy to the output trays.
// Requests given up are set to null in the dictionary if they are attributes, and recorded in
// `report`.
enum mismatch : uint32_t {
    differs_color = 2,
    differs_type = 4,
    differs_class = 8,
    differs_weight = 16,
    differs_insert = 32,
    differs_edge = 64,
    // The sum of the bits above, 2 + 4 + 8 + 16 + 32 + 64. A new bit has to be added here too, or
    // deferred media would still be checked for it.
    differs_all = 126,
};

// Each bit that compare can set needs an entry. Without one, pd_select_medium would find the
// mismatch, have no key to give up, and repeat the same search forever.
constexpr std::pair<mismatch, ps_value> mismatch_keys[] = {
    {differs_color, "MediaColor"_n},   {differs_type, "MediaType"_n},     {differs_class, "MediaClass"_n},
    {differs_weight, "MediaWeight"_n}, {differs_insert, "InsertSheet"_n}, {differs_edge, "LeadingEdge"_n},
};

// A `differs` of 0 means a match only if `source` is set: the default value has 0 as well and
// stands for nothing found.
struct fit {
    const media_source* source = nullptr;
    uint32_t differs = 0;
    bool turned = false;
};

// An attribute that the page asks for has to agree. One that it leaves open counts as a mismatch
// only if the medium has match_all and states a value.
uint32_t compare(const page_params& page, const media_source& medium, uint32_t ignore) {
    uint32_t differs = 0;
    const auto text = [&](const std::string& asked, const std::string& has, mismatch bit) {
        // An empty string means not asked: a tray with "blue" then fits, unless it has match_all.
        if (asked.empty() ? medium.match_all && !has.empty() : asked != has)
            differs |= bit;
    };
    text(page.media_color, medium.media_color, differs_color);
    text(page.media_type, medium.media_type, differs_type);
    text(page.media_class, medium.media_class, differs_class);
    // 0 stands for no weight. The tolerance lets 80 and 80.05 count as equal.
    if (page.media_weight != 0 ? std::fabs(page.media_weight - medium.media_weight) > 0.1F
                               : medium.match_all && medium.media_weight != 0)
        differs |= differs_weight;
    if (page.insert_sheet ? !medium.insert_sheet : medium.match_all && medium.insert_sheet)
        differs |= differs_insert;
    // 255 means that the page asks for no edge, and a negative edge that the medium states none.
    // Asking for edge 1 of a medium with -1 is therefore no mismatch.
    if (page.leading_edge != 255 ? medium.leading_edge >= 0 && page.leading_edge != medium.leading_edge
                                 : medium.match_all && medium.leading_edge >= 0)
        differs |= differs_edge;
    return differs & ~ignore;
}

// The best medium of the page's size: without mismatches, or the one with the fewest. No source: none fits.
fit match_media(const page_params& page, uint32_t ignore) {
    const bool roll = page.pd_flags & PD_ROLL_FED, at_least = page.pd_flags & PD_MEDIA_AT_LEAST;
    // Sheets may differ by 5 in each direction, so a page of 595 by 842 fits a tray of 600 by 845.
    // Rolls have to agree much more closely.
    const float tolerance = roll ? 0.1F : 5.0F;
    const auto fits = [&](float w, float h, const media_source& medium) {
        const float dw = w - medium.size[0], dh = h - medium.size[1];
        // Without the absolute value, a medium larger than the page by any amount passes.
        return at_least ? dw <= tolerance && dh <= tolerance : std::fabs(dw) <= tolerance && std::fabs(dh) <= tolerance;
    };
    float w = page.page_size[0], h = page.page_size[1];
    // An odd leading edge lays the sheet a quarter turn round, so the page's sides are swapped
    // before they are compared.
    if (!roll && page.leading_edge != 255 && page.leading_edge & 1)
        std::swap(w, h);
    fit best;
    for (const media_source& medium : page.sources) {
        // INT32_MIN stands for no requested position, and pd_select_medium sets it when a position
        // is given up.
        if (page.media_position != INT32_MIN && page.media_position != medium.position)
            continue;
        const bool straight = fits(w, h, medium);
        // The turned way is tried only for sheets, and only if the page leaves the leading edge
        // open.
        if (!straight && (roll || page.leading_edge != 255 || !fits(h, w, medium)))
            continue;
        const fit found{&medium, compare(page, medium, ignore), !straight};
        // Fewer mismatches win, then the lower bits, then the sheet that isn't turned. One
        // mismatch in colour (2) thus beats one in type (4). 99 is above any count of bits, so the
        // first medium that fits always replaces the empty start.
        const auto rank = [](const fit& f) {
            return std::tuple(f.source ? std::popcount(f.differs) : 99, f.differs, f.turned);
        };
        // Among media without mismatches, a later one with a listed priority replaces a best that
        // has none or a larger number, even if the later one is turned. 0 means unlisted.
        const bool preferred = best.source && !best.differs && !found.differs && medium.priority > 0 &&
                               (best.source->priority <= 0 || medium.priority < best.source->priority);
        if (preferred || rank(found) < rank(best))
            best = found;
    }
    return best;
}

// For a page that no medium fits. `must_hold`: only media at least as large as the page.
bool take_nearest(page_params& page, bool must_hold, bool shrink) {
    const float w = page.page_size[0], h = page.page_size[1];
    const media_source* best = nullptr;
    float best_difference = 0, size[2] = {0, 0};
    bool best_turned = false;
    for (const media_source& medium : page.sources) {
        // Such a medium is meant for pages that ask for exactly what it has, so it is no
        // substitute.
        if (medium.match_all)
            continue;
        float mw = medium.size[0], mh = medium.size[1];
        // Turned only if one is wide and the other tall. A square on either side gains nothing by
        // it.
        const bool turned = page.leading_edge == 255 && (mw > mh) != (w > h) && mw != mh && w != h;
        if (turned)
            std::swap(mw, mh);
        if (must_hold && (mw < w || mh < h))
            continue;
        // Nearness is the difference in area. For a page of 600 by 800, a sheet of 650 by 850
        // differs by 72500 and one of 500 by 700 by 130000, so the first is taken.
        const float difference = std::fabs(mw * mh - w * h);
        // On equal areas an upright sheet replaces a turned one, and otherwise the earlier one
        // stays.
        if (best && !(difference < best_difference || (difference == best_difference && best_turned && !turned)))
            continue;
        best = &medium;
        best_difference = difference;
        best_turned = turned;
        size[0] = mw; // The page stays upright, and the sheet is turned.
        size[1] = mh;
    }
    if (!best)
        return false;
    if (page.pd_flags & PD_MEDIA_AT_LEAST) {
        // Where larger media are accepted, page_size is the part to be used and not the whole
        // sheet. Shrinking keeps the page's proportions: 800 by 1000 on 400 by 600 gives 400 by
        // 500. Otherwise each side is cut to the medium.
        if (shrink) {
            const float scale = std::min(size[0] / w, size[1] / h);
            size[0] = w * scale;
            size[1] = h * scale;
        } else {
            size[0] = std::min(size[0], w);
            size[1] = std::min(size[1], h);
        }
    }
    if (page.leading_edge != 255 && page.leading_edge & 1)
        std::swap(size[0], size[1]);
    // The page is changed only here, after a medium was found, so the caller can try again with
    // other conditions after a false.
    std::copy_n(size, 2, page.page_size);
    page.media_position = best->position;
    return true;
}

// A type of null asks for a tray that has none.
bool has_output_tray(const ps_dict& trays, ps_value type) {
    for (const dict_entry& entry : trays) {
        // Entries with other keys than integers describe no tray.
        if (!entry.used() || !entry.key.is_int() || !ps_is_dict(entry.value))
            continue;
        const ps_value own = ps_dict_get(entry.value.as<ps_dict>(), "OutputType"_n);
        // `type` must be null or a string, which pd_select_output checks before it calls.
        if (type.is_null() ? !ps_is_string(own)
                           : ps_is_string(own) && own.as<ps_string>()->text() == type.as<ps_string>()->text())
            return true;
    }
    return false;
}

} // namespace

int32_t pd_policy(const ps_dict* dict, ps_value key) {
    const ps_value policies = ps_dict_get(dict, "Policies"_n);
    int32_t policy = 0;
    if (!ps_is_dict(policies))
        return policy;
    const auto* d = policies.as<ps_dict>();
    // The key's own policy comes first, then PolicyNotFound. With neither, the 0 set above stands,
    // which is an error.
    if (!ps_get_int_exact(ps_dict_get(d, key), &policy))
        static_cast<void>(ps_get_int_exact(ps_dict_get(d, "PolicyNotFound"_n), &policy));
    return policy;
}

// Returns the host's answer where a policy is 2, and any other policy as it is.
static int32_t pd_settled_policy(rip_context* ctx, const ps_dict* dict, ps_value key, ps_value value, int32_t policy) {
    if (policy != 2)
        return policy;
    const auto ask = ctx->config->page_device_policy;
    // Without a callback there is nobody to ask, so the request becomes an error.
    return ask ? ask(ctx, dict, key, value) : 0;
}

// Only a settled policy of exactly 1 permits it, so a host that answers with anything else
// refuses.
bool pd_may_ignore(rip_context* ctx, const ps_dict* dict, ps_value key, ps_value value) {
    return pd_settled_policy(ctx, dict, key, value, pd_policy(dict, key)) == 1;
}

// Works on the record and the dictionary together, and may have given up some requests in both by
// the time it returns an error.
rip_status pd_select_medium(rip_context* ctx, ps_dict* dict, page_params* page, const page_params* old,
                            ps_dict* report) {
    const auto tell = [&](ps_value key, int32_t policy) {
        return report ? ps_dict_put(ctx, report, key, ps_value::of_int(policy)) : rip_status::ok;
    };
    // A width of 0 means that there is no sheet to feed by hand. If the policy allows, the flag is
    // dropped and the page goes on to be matched with the trays.
    if (page->pd_flags & PD_MANUAL_FEED && page->manual_source.size[0] == 0) {
        if (!pd_may_ignore(ctx, dict, "ManualFeed"_n, ps_true))
            return page_key_error(ctx, "ManualFeed"_n, ps_true);
        page->pd_flags &= ~PD_MANUAL_FEED;
    }
    // A hand-fed sheet has its own source, so no tray is searched and the record's position stays
    // as it is.
    if (page->pd_flags & PD_MANUAL_FEED)
        return rip_status::ok;

    // With deferred media all attributes are waived from the start, and only size and position
    // have to fit.
    uint32_t ignore = page->pd_flags & PD_DEFERRED_MEDIA ? uint32_t{differs_all} : 0;
    // Each pass returns, adds bits to `ignore`, or clears the position, so the search ends after a
    // few rounds.
    for (;;) {
        const fit found = match_media(*page, ignore);
        if (found.source && !found.differs) {
            page->media_position = found.source->position;
            // The sheet's real size replaces the requested one, within the tolerance and possibly
            // turned: a page of 842 by 595 in a tray of 595 by 842 gets 595 by 842.
            // pd_default_matrix later finds the turn by comparing this with requested_size.
            if (!(page->pd_flags & PD_ROLL_FED))
                std::copy_n(found.source->size, 2, page->page_size);
            return rip_status::ok;
        }
        if (found.source) {
            // The attributes decide: each may be given up if its policy says so.
            for (const auto& [bit, key] : mismatch_keys) {
                if (!(found.differs & bit))
                    continue;
                const ps_value value = ps_dict_get(dict, key);
                if (!pd_may_ignore(ctx, dict, key, value))
                    return page_key_error(ctx, key, value);
                // The record still holds the attribute, so this bit is what keeps the next pass
                // from failing on it again.
                ignore |= bit;
                // A key that is absent stays absent. One with a value becomes null, so the
                // dictionary no longer asks for what was given up.
                if (!page_key_absent(dict, key))
                    RETURN_IF_FAILED(ps_dict_put(ctx, dict, key, ps_null));
                RETURN_IF_FAILED(tell(key, 1));
            }
            // The search starts again, since another medium may rank first now that these
            // attributes don't count.
            continue;
        }
        // Reached when no medium of the size is at the requested position. With the position given
        // up, all trays are searched once more.
        if (page->media_position != INT32_MIN &&
            pd_may_ignore(ctx, dict, "MediaPosition"_n, ps_value::of_int(page->media_position))) {
            page->media_position = INT32_MIN;
            RETURN_IF_FAILED(tell("MediaPosition"_n, 1));
            continue;
        }
        break;
    }

    const ps_value size = ps_dict_get(dict, "PageSize"_n);
    int32_t policy = pd_settled_policy(ctx, dict, "PageSize"_n, size, page->size_policy);
    // Ignoring the size means keeping the previous device's medium. Without a previous device,
    // policy 1 is treated as 3.
    if (policy == 1 && old) {
        std::copy_n(old->page_size, 2, page->page_size);
        page->media_position = old->media_position;
    } else if (policy == 1 || (policy >= 3 && policy <= 6)) {
        policy = policy == 1 ? 3 : policy;
        // 3 and 5 take the nearest medium, 4 and 6 prefer one that holds the page. 3 and 4 also
        // scale the page to it.
        const bool must_hold = policy == 4 || policy == 6, shrink = policy == 3 || policy == 4;
        // If no medium is large enough for 4 or 6, the nearest of any size is accepted before the
        // key becomes an error.
        if (!take_nearest(*page, must_hold, shrink) && !(must_hold && take_nearest(*page, false, shrink)))
            return page_key_error(ctx, "PageSize"_n, size);
    } else {
        return page_key_error(ctx, "PageSize"_n, size);
    }
    // The settled value is stored, not the 2 that asked the host, because pd_default_matrix scales
    // the page if it finds 3 or 4 here.
    page->size_policy = policy;
    return tell("PageSize"_n, policy);
}

rip_status pd_select_output(rip_context* ctx, ps_dict* dict, ps_dict* report) {
    const ps_value wanted = ps_dict_get(dict, "OutputType"_n), trays = ps_dict_get(dict, "OutputAttributes"_n);
    // Absent and null differ: a missing key asks for nothing, while null asks for a tray without a
    // type.
    if (wanted == ps_no_value)
        return rip_status::ok;
    if (!(wanted.is_null() || ps_is_string(wanted)) || !ps_is_dict(trays))
        return rip_status::typecheck;
    if (has_output_tray(*trays.as<ps_dict>(), wanted))
        return rip_status::ok;
    // The type can be given up only if there is a tray without one to fall back on. That is tested
    // first, so the host isn't asked when its answer couldn't help.
    if (!has_output_tray(*trays.as<ps_dict>(), ps_null) || !pd_may_ignore(ctx, dict, "OutputType"_n, wanted))
        return page_key_error(ctx, "OutputType"_n, wanted);
    RETURN_IF_FAILED(ps_dict_put(ctx, dict, "OutputType"_n, ps_null));
    return report ? ps_dict_put(ctx, report, "OutputType"_n, ps_value::of_int(1)) : rip_status::ok;
}

// Collects the trays in a list of its own and replaces the record's only at the end, so a bad
// entry leaves the old ones in place.
rip_status pd_read_sources(rip_context* ctx, const ps_dict* attributes, page_params* page) {
    std::vector<media_source> sources;
    for (const dict_entry& entry : *attributes) {
        if (!entry.used() || !entry.key.is_int() || entry.value.is_null()) // null is an empty tray
            continue;
        if (!ps_is_dict(entry.value))
            return page_key_error(ctx, "InputAttributes"_n, entry.value);
        const auto* d = entry.value.as<ps_dict>();
        media_source source;
        source.position = static_cast<int32_t>(entry.key.integer());
        // Starts from the known tray with the same position, so all that the dictionary can state
        // has to be set again below, also where a key is missing.
        for (const media_source& known : page->sources)
            if (known.position == source.position)
                source = known; // what a dictionary can't say: boxes and resolution
        if (!ps_get_float_array(ps_dict_get(d, "PageSize"_n), source.size, 2))
            return rip_status::typecheck;
        const auto text = [d](ps_value key) {
            const ps_value v = ps_dict_get(d, key);
            // A value that isn't a string reads as empty, which compare takes as not stated.
            return ps_is_string(v) ? std::string(v.as<ps_string>()->text()) : std::string();
        };
        source.media_color = text("MediaColor"_n);
        source.media_type = text("MediaType"_n);
        source.media_class = text("MediaClass"_n);
        // Reset before reading, or a weight copied from the known tray would survive when the key
        // is absent.
        source.media_weight = 0;
        static_cast<void>(ps_get_float(ps_dict_get(d, "MediaWeight"_n), &source.media_weight));
        source.insert_sheet = ps_dict_get(d, "InsertSheet"_n).is_true();
        source.match_all = ps_dict_get(d, "MatchAll"_n).is_true();
        int32_t edge;
        // Edges are reduced to 0 to 3, so 5 becomes 1. -1 marks a medium that states none.
        source.leading_edge =
            ps_get_int_exact(ps_dict_get(d, "LeadingEdge"_n), &edge) ? static_cast<int8_t>(edge & 3) : int8_t{-1};
        source.priority = 0;
        sources.push_back(source);
    }
    if (sources.empty())
        return page_key_error(ctx, "InputAttributes"_n, ps_null);
    // Sorted so that the result doesn't depend on the order of the dictionary's entries:
    // match_media keeps the earlier of two equal media, which is then the one with the lower
    // position.
    std::sort(sources.begin(), sources.end(),
              [](const media_source& a, const media_source& b) { return a.position < b.position; });
    // For [2 0 1], position 2 gets priority 1, position 0 gets 2 and position 1 gets 3. Trays not
    // listed keep 0. If a position is listed twice, the later place counts.
    if (const ps_value order = ps_dict_get(attributes, "Priority"_n); ps_is_array(order)) {
        int32_t priority = 0; // the first listed is preferred to all
        for (ps_value position : *order.as<ps_array>()) {
            ++priority;
            for (media_source& source : sources)
                if (position == ps_value::of_int(source.position))
                    source.priority = priority;
        }
    }
    page->sources = std::move(sources);
    page->pd_flags |= PD_OWN_SOURCES;
    return rip_status::ok;
}

} // namespace rip
