// The pdfmarks that act on the content stream: marked content, forms, named images and transparency.
#include "rip/distiller/document/document.h"

#include "rip/distiller/device/device.h"
#include "rip/distiller/device/forms.h"
#include "rip/distiller/device/groups.h"
#include "rip/distiller/images/images.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/losses.h"

#include <algorithm>

namespace rip {
namespace {

constexpr int deepest_form = 100;

// Each content has these two parts.
struct open_sequences {
    // The innermost sequence is last. Those left out need an entry too, or their EMC would end a
    // sequence that was written.
    std::vector<bool> written; // It is false for those of the logical structure, which are left out.
};
// The depths rise strictly from front to back, because change_transparency adds an entry only for
// a greater depth than the last. dist_transparency_restore relies on this order.
struct earlier_transparency {
    std::vector<std::pair<int, tr_params>> by_depth; // This was in force before a mark at that depth of gsave.
};

// The job counts its own masks. Those of the page model count from 1.
struct mask_numbers {
    // This starts at 1073741824, and the state holds a single counter, so masks set in different
    // contents get different numbers.
    int32_t next = 1 << 30;
};

// The current graphics state counts too, so the depth is 1 when none is saved.
int gsave_depth(const rip_context* ctx) {
    int depth = 0;
    for (const gstate* gs = ctx->gs; gs; gs = gs->saved)
        ++depth;
    return depth;
}

// Sets the parameters until the graphics state is restored.
rip_status change_transparency(dist_content& content, const tr_params& wanted) {
    if (wanted == content.transparency)
        return rip_status::ok;
    // Marks still waiting were made under the old parameters, so they must be written before these
    // change.
    dist_flush_marks(content);
    auto& earlier = content.part<earlier_transparency>().by_depth;
    // Only the first change at a depth is recorded, since a restore must bring back what was in
    // force before it. If the opacity goes from 1 to 0.5 and then to 0.2 at depth 3, the entry
    // keeps 1.
    if (const int depth = gsave_depth(content.ctx); earlier.empty() || earlier.back().first < depth)
        earlier.emplace_back(depth, content.transparency);
    return dist_transparency_params(content, wanted);
}

// Looks through nested arrays and dictionaries, so a reference at any level counts.
bool has_references(const dist_value& value) {
    if (const dist_array* array = value.as<dist_array>())
        return std::ranges::any_of(*array, has_references);
    if (const dist_dict* dict = value.as<dist_dict>())
        return std::ranges::any_of(*dict, [](const dist_dict::entry& entry) { return has_references(entry.second); });
    return value.object() || value.as<dist_old_reference>();
}

// Content streams can't hold references, so properties that have any become a resource.
rip_status write_properties(dist_content& content, const dist_value& properties) {
    if (properties.as<dist_dict>() && !has_references(properties)) {
        dist_emit_value(content, properties);
    } else if (const dist_old_reference* old = properties.as<dist_old_reference>()) {
        // The name follows from the object's number: object 12 becomes MCOld12. Using it again in
        // the same content sets the same entry and adds none.
        const std::string name = "MCOld" + std::to_string(old->number);
        content.resources[static_cast<size_t>(dist_resource::properties)][name] = *old;
        dist_emit(content, "/" + name);
    } else {
        dist_object* object = properties.object();
        // A value that isn't an object yet has to become one before it can be named as a resource.
        if (!object)
            RETURN_IF_FAILED(dist_obj_shared(content.state, properties, object));
        dist_emit_resource(content, dist_resource::properties, *object, "MC");
    }
    return rip_status::ok;
}

rip_status write_marked_content(dist_content& content, const dist_marked_content& marks) {
    dist_emit_value(content, dist_name{marks.tag});
    if (marks.properties.is_null()) {
        dist_emit(content, marks.is_point ? " MP\n" : " BMC\n");
    } else {
        RETURN_IF_FAILED(write_properties(content, marks.properties));
        dist_emit(content, marks.is_point ? " DP\n" : " BDC\n");
    }
    // A point has no end, so only a sequence gets an entry for a later EMC to take off.
    if (!marks.is_point)
        content.part<open_sequences>().written.push_back(true);
    return content.state.error;
}

// The list must not be empty, which the callers check. The entry is taken off whether or not an
// EMC is written for it.
void end_sequence(dist_content& content, std::vector<bool>& open) {
    if (open.back()) {
        dist_close_levels(content);
        dist_emit(content, "EMC\n");
    }
    open.pop_back();
}

// The groups of the page model only narrow the clip. So a sequence may lie within the levels of the clip around it, and
// pdftotext 22.12 needs that: it places the text that a sequence gives in place of its glyphs by the state at its end.
void align_levels(dist_content& content) {
    // Waiting marks go first, so that they end up on the right side of the BMC, BDC or EMC that
    // the caller writes next.
    dist_flush_marks(content);
    dist_end_shift(content);
    dist_clip_sync(content);
}

dist_object& postscript_stream(dist_state& state, std::string_view text) {
    dist_object& object = dist_obj_new_stream(state);
    object.stream->write(text);
    object.stream->write("\n");
    return object;
}

} // namespace

rip_status pdfmark_marked_content(dist_mark& mark) {
    dist_content& content = mark.content;
    const bool has_properties = mark.kind == "DP" || mark.kind == "BDC";
    // DP and BDC take a tag and properties, the other kinds just a tag.
    if (mark.operands.size() != (has_properties ? 2u : 1u))
        return rip_status::rangecheck;
    const dist_value& last = mark.operands.back();
    if (!mark.operands[0].as<dist_name>() || (has_properties && !last.object() && !last.as<dist_dict>()))
        return rip_status::typecheck;
    dist_close_levels(content);
    // The first letter tells the two sorts apart: BMC and BDC begin a sequence, while MP and DP
    // mark a point.
    return write_marked_content(
        content, {std::string(mark.operands[0].text()), has_properties ? last : dist_value(), mark.kind[0] != 'B'});
}

// Begins or ends a sequence as the host wishes. Entries go on the same list that the pdfmarks use,
// so the two must nest properly. An end without a beginning is passed over without a warning,
// unlike in pdfmark_emc.
rip_status dist_adapter_marks(dist_content& content, const adapter_marks& marks) {
    std::vector<bool>& open = content.part<open_sequences>().written;
    if (!marks.begins) {
        if (open.empty())
            return content.state.error;
        if (open.back()) {
            align_levels(content);
            dist_emit(content, "EMC\n");
        }
        open.pop_back();
        return content.state.error;
    }
    dist_marked_content wanted;
    if (content.state.host)
        RETURN_IF_FAILED(content.state.host->marked_content(*marks.details, wanted));
    // An empty tag, which is also what remains without a host, means that nothing is written. The
    // entry is still needed, because the matching end takes one off.
    if (wanted.tag.empty()) {
        open.push_back(false);
        return rip_status::ok;
    }
    align_levels(content);
    RETURN_IF_FAILED(write_marked_content(content, wanted));
    // A point has left no entry on the list, so the caller gets `handled` here to tell it from a
    // sequence that was begun.
    return wanted.is_point ? rip_status::handled : rip_status::ok;
}

// Writes nothing, but records the sequence, so that its EMC isn't taken for the end of an outer
// one.
rip_status pdfmark_struct_mark(dist_mark& mark) {
    mark.content.part<open_sequences>().written.push_back(false);
    return rip_status::ok;
}

rip_status pdfmark_emc(dist_mark& mark) {
    if (!mark.operands.empty())
        return rip_status::rangecheck;
    // A surplus EMC gives only a warning, and the job goes on.
    if (std::vector<bool>& open = mark.content.part<open_sequences>().written; open.empty())
        rip_warn(mark.state.ctx, "ignoring EMC without balancing (St)BMC/(St)BDC");
    else
        end_sequence(mark.content, open);
    return rip_status::ok;
}

// Ends the innermost sequence first. find_part is used so that a content without sequences isn't
// given an empty list.
void dist_emc_all(dist_content& content) {
    if (open_sequences* open = content.find_part<open_sequences>())
        while (!open->written.empty())
            end_sequence(content, open->written);
}

rip_status pdfmark_bp(dist_mark& mark) {
    dist_dict pairs;
    RETURN_IF_FAILED(mark.pairs(pairs));
    if (!pairs.get("BBox").as<dist_array>())
        return rip_status::rangecheck;
    // The outermost content counts as well. A chain of 100 contents may still gain a form, and one
    // of 101 gives a limitcheck.
    int depth = 0;
    for (const dist_content* content = &mark.content; content; content = content->outer)
        if (++depth > deepest_form)
            return rip_status::limitcheck;
    dist_form_begin(mark.content, mark.define(std::move(pairs)));
    return rip_status::ok;
}

// A form is ended through the content around it, so the outer one is passed on. Without an outer
// one, EP does nothing and reports no error.
rip_status pdfmark_ep(dist_mark& mark) {
    // The end of a page has ended the forms that were begun on it.
    return mark.content.outer ? dist_form_end(*mark.content.outer) : rip_status::ok;
}

rip_status pdfmark_sp(dist_mark& mark) {
    if (mark.operands.size() != 1)
        return rip_status::rangecheck;
    dist_object* form = mark.operands[0].object();
    if (!form)
        return rip_status::typecheck;
    // A name may have been mentioned without being defined yet. Only an object that has a stream,
    // or has already been written, can be painted.
    return form->stream || form->written ? dist_named_xobject_do(mark.content, *form) : rip_status::undefined;
}

rip_status pdfmark_ps(dist_mark& mark) {
    dist_state& state = mark.state;
    if (!state.params.allow_ps_xobjects) {
        rip_tell(state.ctx, "/AllowPSXObjects is false in job option settings");
        return rip_status::undefined;
    }
    dist_dict pairs;
    if (failed(mark.pairs(pairs)) || !pairs.has("DataSource"))
        return rip_status::rangecheck;
    const dist_value &source = pairs.get("DataSource"), &level1 = pairs.get("Level1");
    // Level1 may be missing, but if it is given, it must be a string like DataSource.
    if (!source.as<dist_string>() || (!level1.is_null() && !level1.as<dist_string>()))
        return rip_status::typecheck;
    dist_object& object = postscript_stream(state, source.text());
    object.dict().merge({{"Type", dist_name{"XObject"}}, {"Subtype", dist_name{"PS"}}});
    if (!level1.is_null())
        object.dict()["Level1"] = postscript_stream(state, level1.text());
    RETURN_IF_FAILED(dist_mark_begin(mark.content));
    dist_emit_resource(mark.content, dist_resource::xobject, object, "PS");
    dist_emit(mark.content, " Do\n");
    return dist_obj_write(state, object);
}

rip_status pdfmark_ni(dist_mark& mark) {
    dist_dict pairs;
    if (failed(mark.pairs(pairs)))
        return rip_status::rangecheck;
    // An image that is only named, with no further pairs, is accepted even where transparency
    // isn't kept.
    if (mark.object_name().empty() || (!pairs.empty() && !dist_keeps_transparency(mark.state)))
        return rip_status::undefined;
    dist_pending_image image{nullptr, pairs.get("SMask"), pairs.get("Matte"), pairs.get("IsSoftMask").is_true()};
    if ((!image.soft_mask.is_null() && !image.soft_mask.object()) ||
        (!image.matte.is_null() && !image.matte.as<dist_array>()) ||
        (pairs.has("IsSoftMask") && !pairs.get("IsSoftMask").as<bool>()))
        return rip_status::typecheck;
    // A mask can't have a mask of its own, and the one named must already have a value or have
    // been written.
    if (const dist_object* mask = image.soft_mask.object();
        mask && (image.is_soft_mask || (mask->value.is_null() && !mask->written)))
        return rip_status::undefined;
    // Matte is kept only for an image that is itself a soft mask.
    if (!image.is_soft_mask)
        image.matte = {};
    // The pending image carries these three itself, so that only the other pairs go into the
    // object's definition.
    for (const char* key : {"SMask", "Matte", "IsSoftMask"})
        pairs.erase(key);
    image.object = &mark.define(std::move(pairs));
    dist_pending_images(mark.state).push_back(std::move(image));
    return rip_status::ok;
}

// Builds the parameters afresh instead of changing the current ones, so a key left out returns to
// its default: a mark with only BM also sets both opacities back to 1.
rip_status pdfmark_set_transparency(dist_mark& mark) {
    dist_dict pairs;
    RETURN_IF_FAILED(mark.pairs(pairs));
    if (!dist_keeps_transparency(mark.state))
        return rip_status::undefined;
    const auto alpha = [&pairs](const char* key) {
        // Values out of range are brought to the nearest end, so 1.5 counts as 1 and -0.2 as 0.
        return static_cast<float>(std::clamp(pairs.get(key).number(1), 0., 1.));
    };
    tr_params wanted{.alpha_is_shape = pairs.get("AIS").is_true(),
                     .text_knockout = pairs.get("TK") != dist_value(false),
                     .fill_alpha = alpha("ca"),
                     .stroke_alpha = alpha("CA")};
    // Only a name is compared, so an unknown or missing BM leaves the default mode.
    for (size_t i = 0; i < std::size(blend_mode_names); ++i)
        if (pairs.get("BM").is_name(blend_mode_names[i]))
            wanted.mode = static_cast<blend_mode>(i);
    // Anything but an object or a dictionary, such as the name None, leaves the parameters without
    // a new mask.
    if (const dist_value& mask = pairs.get("SMask"); mask.object() || mask.as<dist_dict>()) {
        wanted.soft_mask = mark.state.part<mask_numbers>().next++;
        // The matrix in force at the mark is passed along, because a soft mask is placed by the
        // matrix at the time it is set, and later changes must not move it.
        dist_soft_mask_define(mark.state, wanted.soft_mask,
                              mask.object() ? *mask.object() : dist_obj_new(mark.state, mask),
                              mark.content.ctx->gs->ctm);
    }
    return change_transparency(mark.content, wanted);
}

rip_status dist_set_blend_mode(dist_content& content) {
    const rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_name())
        return rip_status::typecheck;
    const auto* found = std::ranges::find(blend_mode_names, ps_name_chars(ctx, ctx->op->literal()));
    // Starts from the current parameters, so the opacities and the mask stay as they are.
    tr_params wanted = content.transparency;
    // The only other name that programs use is Compatible, which is Normal.
    wanted.mode = found == std::end(blend_mode_names) ? blend_mode::normal
                                                      : static_cast<blend_mode>(found - std::begin(blend_mode_names));
    RETURN_IF_FAILED(change_transparency(content, wanted));
    // The operand is taken off only after success, so that an error leaves the stack as it was.
    ps_pop(content.ctx);
    return rip_status::ok;
}

// Call this once the context has its restored graphics state, as the depth is counted from there.
// It only sets the parameters and writes nothing to the stream.
void dist_transparency_restore(dist_content& content) {
    earlier_transparency* earlier = content.find_part<earlier_transparency>();
    if (!earlier)
        return;
    const int depth = gsave_depth(content.ctx);
    // With changes made at depths 2 and 4, a restore to 3 undoes only the one at 4. A restore to 1
    // takes off both, and the entry for depth 2, being the last, decides what is in force.
    for (auto& list = earlier->by_depth; !list.empty() && list.back().first > depth; list.pop_back())
        content.transparency = list.back().second;
}

} // namespace rip
