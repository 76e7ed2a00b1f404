// definesfntfontset and readhexsfnt: the fonts of a TrueType or OpenType file become Type 42 fonts or CIDFonts, and
// those with CFF outlines are handed to the CFF font sets.
#include "rip/fonts/cff/opentype.h"
#include "rip/fonts/cff/reader.h"
#include "rip/fonts/fontsets.h"
#include "rip/fonts/sfntfonts.h"
#include "rip/kernel/file.h"

#include <algorithm>

namespace rip {

namespace {

// Turns the bytes of a TrueType or OpenType file into defined fonts, by jobs that can pause while
// PostScript procedures run. The operators check their operand, get the whole file as one string
// and start a job. For each font, the job opens the tables, chooses a character map, decides
// between base font, CIDFont and CFF font, builds the dictionary and defines it, then goes on to
// the next font of a collection. Hexadecimal input is first gathered by a job of its own, which
// then starts the same font job for a single font that is answered without being defined.
enum class sfnt_use : uint8_t {
    postscript,
    pdf,      // BaseFont and BaseEncoding count, and a CFF table is taken as it is
    undefined // the one font is a base font, and is answered without being defined
};

bool is_system_info(ps_value v) {
    const ps_dict* info = ps_is_dict(v) ? v.as<ps_dict>() : nullptr;
    return ps_is_string(font_entry(info, "Registry"_n)) && ps_is_string(font_entry(info, "Ordering"_n)) &&
           font_entry(info, "Supplement"_n).is_int();
}

// A chain of steps, each of which names its follower with then(). A step that needs PostScript
// code returns the call and names a take_ step, which fetches the results when the job resumes.
// What must outlive such a pause has to be a member, not a local variable.
class sfnt_set_job final : public font_set_job {
public:
    // `file` is a string with the bytes of the whole file.
    sfnt_set_job(rip_context* c, ps_value operand, ps_value file, sfnt_use u, bool own)
        : font_set_job(c, operand), data(ps_share(c, file)), use(u), from_job(!own),
          index(static_cast<uint32_t>(font_int_entry(options, "Index"_n, 0))) {}

    // Each step returns ok to go on with `next`, or what has to run before that.
    ps_value resume() override {
        // `next` is cleared before its step runs, so a step that names no follower ends the job. A
        // result other than ok is passed out at once; if it is a call, `next` already points to
        // the step that takes its results.
        while (next)
            if (const ps_value result = (this->*std::exchange(next, nullptr))(); result != rip_status::ok)
                return result;
        return rip_status::ok;
    }

private:
    using step = ps_value (sfnt_set_job::*)();
    ps_value then(step following, ps_value first = rip_status::ok) {
        next = following;
        return first;
    }
    font_bytes bytes() const { return string_bytes(data.get()); }
    bool is_collection() const { return be32_at(bytes(), 0) == sfnt_tag("ttcf"); }
    // A collection starts with the tag ttcf and has its number of fonts at byte 8. Any other file
    // counts as one font.
    uint32_t font_count() const { return is_collection() ? be32_at(bytes(), 8) : 1; }
    bool has_cff() const { return view.file.has(sfnt_tag("CFF ")); }
    bool wants_cid_font() const { return option("CIDFont"_n).is_true(); }

    // ----- each font

    ps_value begin_font() {
        // Only a collection is held to the index. A plain file opens its one font whatever Index
        // says.
        if (is_collection() && index >= font_count())
            return font_count() ? rip_status::rangecheck : rip_status::invalidfont;
        // Nothing of the font before may leak into this one: a stale map or cid_is_index would
        // give the new font the wrong glyphs.
        view = {};
        map = {};
        cid_is_index = false;
        if (!view.file.open(bytes(), is_collection() ? static_cast<int>(index) : 0))
            return rip_status::invalidfont;
        if (option("EnumCMaps"_n) == ps_no_value)
            return then(&sfnt_set_job::choose_kind);
        // The procedure gets a dictionary whose keys stand for the maps of the font and whose
        // values are null.
        ps_dict* maps = ps_dict_new(ctx, 8, ctx->vm_mode);
        const ps_holder held(ctx, maps);
        rip_status status = rip_status::ok;
        entry_writer out(ctx, maps, status);
        for (const cmap_entry& e : view.file.cmaps())
            out.put(ps_value::of_int(key_of(e)), ps_null);
        return failed(status) ? status : then(&sfnt_set_job::take_cmap_answer, call({maps}, option("EnumCMaps"_n)));
    }

    // Platform 3 with encoding 1 gives 3 * 65536 + 1 = 196609. The answer of EnumCMaps is matched
    // against the same keys.
    static int64_t key_of(const cmap_entry& e) { return int64_t{e.platform} << 16 | e.encoding; }

    // The procedure returns the number of the map to be used, or dictionaries that are to become CMaps.
    ps_value take_cmap_answer() {
        const ps_holder answer(ctx, take_result());
        const std::span<const cmap_entry> maps = view.file.cmaps();
        const auto find = [&](ps_value key) { return std::ranges::find(maps, key.integer(), key_of); };
        if (answer.get().is_int()) {
            const auto found = find(answer.get());
            // A number that fits no map chooses the first one. An answer that is neither a number
            // nor a dictionary changes nothing.
            preset_map = found == maps.end() ? 0 : static_cast<size_t>(found - maps.begin());
        } else if (ps_is_dict(answer.get())) {
            for (const dict_entry& e : *answer.get().as<ps_dict>()) {
                // Entries that were left null, or that have other keys or values, are passed over,
                // so the procedure can fill in just the maps it wants.
                if (!e.used() || !e.key.is_int() || !ps_is_dict(e.value))
                    continue;
                if (find(e.key) == maps.end())
                    return rip_status::rangecheck;
                // The answer can't be one of its own values, as extraction would write into the
                // dictionary that this loop walks.
                if (e.value == answer.get())
                    return rip_status::typecheck;
                if (rip_status status = sfnt_cmap_extract(ctx, *find(e.key), e.value.as<ps_dict>()); failed(status))
                    return status;
            }
        }
        return then(&sfnt_set_job::choose_kind);
    }

    // Returns the collection that the font's names or code pages speak of.
    cmap_class choose_cmap(bool for_cids) {
        // In a PDF job the names of the font count only if a CIDToGIDMap is given.
        const bool reads_names = use != sfnt_use::pdf || option("CIDToGIDMap"_n) != ps_no_value;
        const cmap_class named = reads_names ? sfnt_name_class(view.file) : cmap_class::none;
        cmap_choice& choice = view.choice = sfnt_cmap_choose(view.file, for_cids, named);
        // The exchange uses up the preset, so it holds for one font only. A preset whose platform
        // and encoding belong to no known class is passed over, and the automatic choice stays.
        if (const size_t preset = std::exchange(preset_map, SIZE_MAX); preset < view.file.cmaps().size())
            if (const cmap_entry& e = view.file.cmaps()[preset];
                cmap_class_of(e.platform, e.encoding) != cmap_class::none) {
                choice.map = static_cast<int>(preset);
                choice.cls = cmap_class_of(e.platform, e.encoding);
            }
        return named != cmap_class::none ? named : choice.code_page;
    }

    ps_value choose_kind() {
        const ps_value given_map = option("CIDToGIDMap"_n), info = option("CIDSystemInfo"_n);
        // A map given as Identity or as a string settles the glyphs by itself, so these two ways
        // leave before any character map is chosen. An array or a procedure only changes a map,
        // and is looked at in take_remap.
        if (given_map == "Identity"_n)
            return then(&sfnt_set_job::make_identity_map);
        if (ps_is_string(given_map))
            return use_map(given_map);
        if (has_cff() && use == sfnt_use::pdf && given_map == ps_no_value)
            return define_cff(wants_cid_font());
        const bool for_cids = ps_is_dict(info) || wants_cid_font();
        const cmap_class collection = choose_cmap(for_cids);
        // This is a reference, so that the change to mac_roman below also reaches view.choice,
        // which is what list_glyphs and cid_remap_name go by.
        cmap_class& codes = view.choice.cls;
        // Without a usable map only a font that was asked for as a CIDFont can go on, since it can
        // fall back on glyph indices.
        if (codes == cmap_class::none && !wants_cid_font())
            return rip_status::invalidfont;
        if (!for_cids) {
            // A Unicode map makes a base font if neither names nor code pages lead to a
            // collection. With a collection the class stays Unicode, and the font becomes a
            // CIDFont unless one of the conditions below asks for a base font.
            const bool is_unicode = codes == cmap_class::unicode || codes == cmap_class::full_unicode;
            if (is_unicode && collection_of_class(collection).ordering.empty())
                codes = cmap_class::mac_roman;
            if (codes == cmap_class::mac_roman) {
                const int chosen = view.choice.map;
                // A negative choice means that no map was chosen, which counts as Macintosh.
                // Otherwise platform 1 is Macintosh, and a map of another platform sets
                // is_windows_map, which list_glyphs hands on.
                view.is_mac_map = chosen < 0 || view.file.cmaps()[static_cast<size_t>(chosen)].platform == 1;
                view.is_windows_map = !view.is_mac_map;
            }
            // An explicit null as CIDSystemInfo asks for a base font, as does a BaseEncoding in a
            // PDF job.
            if (info.is_null() || use == sfnt_use::undefined || ps_is_array(base_encoding()) ||
                codes == cmap_class::mac_roman || codes == cmap_class::symbol)
                return has_cff() ? define_cff(false) : find_encodings();
        }
        return ps_is_dict(info) ? map_for_collection(info.as<ps_dict>()) : map_for_own_collection();
    }

    // ----- base fonts

    ps_value base_encoding() const { return use == sfnt_use::pdf ? option("BaseEncoding"_n) : ps_no_value; }

    // Builds a small PostScript program that turns the names in the Encoding option into an array
    // of encodings. It keeps their order, which matters because sfnt_post_encoding takes the first
    // one that fits.
    ps_value find_encodings() {
        const ps_value wanted = option("Encoding"_n);
        if (wanted == ps_no_value)
            return then(&sfnt_set_job::define_base_font);
        // The operand is the option's value, and `[ exch` puts a mark under it. An array goes
        // straight to forall, a single name is first wrapped into an array of one, and Auto is
        // dropped for a list that begins with the encoding of the map's platform.
        std::string text = "[ exch";
        if (wanted == "Auto"_n)
            text = view.is_mac_map ? "pop [ [/MacRomanEncoding /StandardEncoding /WinAnsiEncoding]"
                                   : "pop [ [/WinAnsiEncoding /StandardEncoding /MacRomanEncoding]";
        else if (wanted.is_name())
            text = "[ exch 1 array astore";
        // Names without an Encoding resource fall out here, so the result can be shorter than the
        // list, or empty.
        text += " { dup /Encoding resourcestatus { pop pop /Encoding findresource } { pop } ifelse } forall ]";
        ps_string* program = ps_string_from(ctx, text, ctx->vm_mode);
        if (!program)
            return rip_status::VMerror;
        // Without this attribute the string would be data to be pushed, not a program to be run.
        program->attributes |= attr_exec;
        // The member holds the program while it runs, after this step has returned.
        running = {ctx, program};
        return then(&sfnt_set_job::take_encodings, call({wanted}, program));
    }

    ps_value take_encodings() {
        candidates = {ctx, take_result()};
        return then(&sfnt_set_job::define_base_font);
    }

    ps_value define_base_font() {
        rip_status status = begin_dictionary(42);
        if (!failed(status))
            status = sfnt_post_encoding(ctx, view, candidates.get(), base_encoding(), font);
        if (failed(status))
            return status;
        // With `undefined` the dictionary itself is the answer. No following step is set, so the
        // job ends here.
        return use == sfnt_use::undefined ? ps_value(ps_push_ref(ctx, font.get())) : define_font(false);
    }

    // ----- CIDFonts

    ps_value make_identity_map() {
        cid_is_index = true;
        // Two bytes per glyph, big-endian: glyph 300 is stored as 01 2C at bytes 600 and 601. A
        // CFF font gets no map, as cid_is_index in its request says the same.
        map.glyphs.resize(has_cff() ? 0 : size_t{view.glyph_count()} * 2);
        for (uint32_t glyph = 0; glyph < map.count(); ++glyph)
            store_be_n(glyph, map.glyphs.data(), 2, glyph);
        return then(&sfnt_set_job::define_cid_font);
    }

    ps_value use_map(ps_value string) {
        // CIDToGIDMap is known to be a string here, but CIDMap and the result of a procedure may
        // be anything. The width of the map is left as it is, so a changed map must keep the width
        // that the procedure was told.
        if (!ps_is_string(string))
            return rip_status::typecheck;
        map.glyphs.assign(string_bytes(string).begin(), string_bytes(string).end());
        return then(&sfnt_set_job::define_cid_font);
    }

    ps_value map_for_collection(const ps_dict* info) {
        const std::string_view ordering = font_text_entry(ctx, info, "Ordering"_n);
        // The order counts: an Identity ordering needs no map, and a CIDMap of the caller comes
        // before any that could be found. Only then is the CFF font itself asked, and a CIDRemap
        // resource is the last resort.
        if (ordering == "Identity")
            return then(&sfnt_set_job::make_identity_map);
        if (const ps_value own = font_entry(info, "CIDMap"_n); own != ps_no_value)
            return use_map(own);
        if (has_cff() && is_of_collection(ordering))
            return define_cff(true);
        return find_remap(cid_remap_name(font_text_entry(ctx, info, "Registry"_n),
                                         {ordering, font_int_entry(info, "Supplement"_n, 0)}, view.choice.cls));
    }

    // Such a CFF font finds all of its characters by their CIDs. Unicode leads only to some of them.
    bool is_of_collection(std::string_view ordering) const {
        const std::unique_ptr<cff_font> cff = cff_font::open(view.file.table(sfnt_tag("CFF ")));
        return cff && cff->top().cid_keyed && cff->text(cff->top().ordering) == ordering;
    }

    ps_value map_for_own_collection() {
        if (has_cff())
            return define_cff(wants_cid_font());
        // The collection comes from the code pages alone here, not from the names. An empty name
        // lets a wanted CIDFont use glyph indices, while find_remap turns it into invalidfont for
        // the rest.
        const std::string name = cid_remap_name("Adobe", collection_of_class(view.choice.code_page), view.choice.cls);
        return name.empty() && wants_cid_font() ? then(&sfnt_set_job::make_identity_map) : find_remap(name);
    }

    ps_value find_remap(const std::string& name) {
        if (name.empty() || name.size() > 255)
            return name.empty() ? rip_status::invalidfont : rip_status::limitcheck;
        const ps_value key = ps_name_intern(ctx, name);
        // The resource arrives through the operand stack, so the work goes on in take_remap.
        return key.is_error() ? key : then(&sfnt_set_job::take_remap, call({key, "CIDRemap"_n}, "findresource"_xn));
    }

    ps_value take_remap() {
        const ps_holder remap(ctx, take_result());
        if (rip_status status = cid_map_from_remap(ctx, view, remap.get(), map); failed(status))
            return status;
        const ps_value changes = option("CIDToGIDMap"_n);
        // Identity and strings were dealt with in choose_kind. An array is applied in place, and
        // its error, if there is one, is returned in place of ok. A procedure gets the map and its
        // width and has to return a string.
        if (!ps_is_procedure(changes))
            return then(&sfnt_set_job::define_cid_font,
                        ps_is_array(changes) ? change_map(*changes.as<ps_array>()) : rip_status::ok);
        const ps_holder string(ctx, ps_string_from(ctx, as_text(map.glyphs), ctx->vm_mode));
        if (!string.get())
            return rip_status::VMerror;
        return then(&sfnt_set_job::take_changed_map, call({string.get(), ps_value::of_int(map.width)}, changes));
    }

    // Pairs of a CID and its glyph.
    rip_status change_map(const ps_array& pairs) {
        if (pairs.length % 2)
            return rip_status::rangecheck;
        if (!std::ranges::all_of(pairs, &ps_value::is_int))
            return rip_status::typecheck;
        // The array [5 300] makes CID 5 show glyph 300; at width 2 that writes 01 2C to bytes 10
        // and 11. A negative CID becomes a huge number by the cast, so it is skipped like one
        // beyond the end.
        for (uint32_t i = 0; i < pairs.length; i += 2)
            if (const auto cid = static_cast<size_t>(pairs.items[i].integer()); cid < map.count())
                store_be_n(static_cast<uint32_t>(pairs.items[i + 1].integer()), map.glyphs.data(), map.width, cid);
        return rip_status::ok;
    }

    // The holder lives until use_map has copied the bytes, and then gives the string back.
    ps_value take_changed_map() { return use_map(ps_holder(ctx, take_result()).get()); }

    ps_value define_cid_font() {
        // The steps that make a map all end here. For a CFF font the map goes along in the request
        // and no dictionary of type 11 is made.
        if (has_cff())
            return define_cff(true);
        rip_status status = begin_dictionary(11);
        entry_writer out(ctx, font, status);
        const collection_name own = collection_of_class(view.choice.code_page);
        // A given dictionary is shared as it is. Without one, glyph indices as CIDs are called
        // Adobe-Identity, a known collection gets the registry Auto with its own ordering, and the
        // rest become Auto-Identity.
        if (ps_is_dict(option("CIDSystemInfo"_n)))
            out.shared("CIDSystemInfo"_n, option("CIDSystemInfo"_n));
        else if (cid_is_index || own.ordering.empty())
            out.system_info(cid_is_index ? "Adobe" : "Auto", "Identity", 0);
        else
            out.system_info("Auto", own.ordering, own.supplement);
        out.integer("CIDFontType"_n, 2);
        out.put("CIDFontName"_n, name);
        out.text("CIDMap"_n, as_text(map.glyphs));
        out.integer("GDBytes"_n, map.width);
        out.integer("CIDCount"_n, static_cast<int32_t>(map.count()));
        return failed(status) ? status : define_font(true);
    }

    // ----- dictionaries and their definition

    // BaseFont names the first font only.
    ps_value given_name() const { return use == sfnt_use::pdf && is_first ? option("BaseFont"_n) : ps_no_value; }

    // Makes `font` with the entries that types 42 and 11 have in common, and sets `name`, so it
    // has to run before define_font. The font's PostScript name is preferred to its full name, and
    // BaseFont serves if the file has neither.
    rip_status begin_dictionary(int type) {
        std::string own = sfnt_text(view.file, sfnt_text_id::postscript_name);
        if (own.empty())
            own = sfnt_text(view.file, sfnt_text_id::full_name);
        if (own.empty() && !given_name().is_name())
            return rip_status::invalidfont;
        const ps_value own_name = own.empty() ? given_name().literal() : ps_name_intern(ctx, own);
        // The two names can differ: the font is defined under BaseFont if that is given, while
        // FontName keeps the name from the file.
        name = given_name().is_name() ? given_name().literal() : own_name;

        font = {ctx, ps_dict_new(ctx, 24, ctx->vm_mode)};
        rip_status status = rip_status::ok;
        entry_writer out(ctx, font, status);
        out.put("FontName"_n, own_name);
        out.integer("FontType"_n, type);
        out.integer("PaintType"_n, 0);
        out.matrix("FontMatrix"_n, identity_matrix);
        out.shared("sfnts"_n, data.get());
        // The offsets of the fonts follow the 12 bytes of the collection's header, 4 bytes each,
        // so the one of font 2 is at byte 20.
        if (is_collection())
            out.integer("sfntfileoffset"_n, be32_at(bytes(), 12 + size_t{index} * 4));
        const font_bytes head = view.file.table(sfnt_tag("head"));
        const auto edge = [&](size_t at) {
            // FontMatrix is the identity, so the box is in units of the em: -512 at 2048 units per
            // em gives -0.25. The lower bound of 1 prevents a division by zero.
            return static_cast<float>(sbe16_at(head, at)) / static_cast<float>(std::max(be16_at(head, 18), 1U));
        };
        out.reals("FontBBox"_n, std::array{edge(36), edge(38), edge(40), edge(42)});
        entry_writer info(ctx, out.dictionary("FontInfo"_n, 10), status);
        if (const std::string notice = sfnt_text(view.file, sfnt_text_id::notice, false); !notice.empty())
            info.text("Notice"_n, notice);
        return status;
    }

    ps_value define_font(bool is_cid_font) {
        // A font that isn't selected is built but not defined, and leaves no entry in the result.
        return is_selected(name) ? then(&sfnt_set_job::take_font, define(name, font, is_cid_font))
                                 : then(&sfnt_set_job::next_font);
    }

    ps_value take_font() {
        // The font lies above its key on the stack, so it is taken first. The key is taken only to
        // clear it away.
        const ps_holder defined(ctx, take_result());
        const ps_holder key(ctx, take_result());
        if (ps_is_dict(defined.get()))
            fonts.push_back(defined);
        // This looks at the dictionary that the job made, which is why `font` is held until the
        // definition is done.
        if (const font_instance* own = font_of_dict(font); own && own->record->program)
            own->record->program->from_job = from_job;
        return then(&sfnt_set_job::next_font);
    }

    ps_value define_cff(bool as_cid_font) {
        ps_value cff_name = given_name().is_name() ? given_name().literal() : ps_null;
        // The fonts of a collection often share one program, which can have the name of only one of them.
        if (const std::string own = sfnt_text(view.file, sfnt_text_id::postscript_name);
            cff_name.is_null() && is_collection() && !own.empty())
            cff_name = ps_name_intern(ctx, own);
        if (cff_name.is_error())
            return cff_name.status();
        // The request takes the map's bytes by move, so `map` isn't to be read again until
        // begin_font has reset it.
        cff_set_request request{std::make_shared<const byte_buffer>(cff_of_opentype(view.file)),
                                from_job,
                                as_cid_font,
                                cid_is_index,
                                std::move(map.glyphs),
                                map.width,
                                cff_name};
        return then(&sfnt_set_job::take_cff_font,
                    cff_set_define(ctx, options ? ps_value(options) : ps_null, std::move(request)));
    }

    ps_value take_cff_font() {
        const ps_holder set(ctx, take_result());
        // The set is a dictionary of fonts, of which the first used entry is taken. It may have
        // none, and then this font adds nothing to the result.
        for (const dict_entry& e : *set.get().as<ps_dict>())
            if (e.used()) {
                fonts.push_back(ps_share(ctx, e.value));
                break;
            }
        if (use == sfnt_use::undefined)
            return fonts.empty() ? rip_status::invalidfont : ps_push_ref(ctx, fonts[0]);
        return then(&sfnt_set_job::next_font);
    }

    ps_value next_font() {
        is_first = false;
        // Index picks a single font. Without it the count starts at 0 and the steps begin anew for
        // each font of a collection; a plain file stops after its first, as 1 < 1 fails.
        if (option("Index"_n) == ps_no_value && ++index < font_count())
            return then(&sfnt_set_job::begin_font);
        ps_array* result = ps_array_new(ctx, fonts.size(), ctx->vm_mode);
        if (!result)
            return rip_status::VMerror;
        const ps_holder held(ctx, result);
        // Each holder gives its reference to the array, so `fonts` has nothing left to let go of.
        std::ranges::transform(fonts, result->items, &ps_holder::release);
        return ps_push_ref(ctx, result);
    }

    const ps_holder data;
    const sfnt_use use;
    const bool from_job;
    step next = &sfnt_set_job::begin_font;
    std::vector<ps_holder> fonts; // that are defined
    ps_owner<ps_dict*> font;
    ps_holder candidates, running;

    // the font at hand
    uint32_t index;
    bool is_first = true;
    sfnt_view view;
    size_t preset_map = SIZE_MAX; // what EnumCMaps has chosen
    ps_value name = ps_null;
    cid_map map;
    bool cid_is_index = false;
};

// A missing entry passes and a present one has to fit. BaseEncoding and BaseFont are checked just
// for PDF use, the only one that reads them. The job casts Index to an unsigned number, so a
// negative one has to be refused here.
rip_status check_sfnt_options(const ps_dict* options, sfnt_use use) {
    const auto absent_or = [options](ps_value key, auto&& fits) {
        return font_entry(options, key) == ps_no_value || fits(font_entry(options, key));
    };
    const bool is_pdf = use == sfnt_use::pdf;
    if (failed(check_set_options(options)) || !absent_or("Encoding"_n, is_name_or_names) ||
        !absent_or("CIDSystemInfo"_n, [](ps_value v) { return v.is_null() || is_system_info(v); }) ||
        !absent_or("Index"_n, [](ps_value v) { return v.is_int(); }) || !absent_or("EnumCMaps"_n, ps_is_executable) ||
        (is_pdf && !absent_or("BaseEncoding"_n, ps_is_array)) ||
        (is_pdf && !absent_or("BaseFont"_n, [](ps_value v) { return v.is_name(); })))
        return rip_status::typecheck;
    return font_int_entry(options, "Index"_n, 0) < 0 ? rip_status::rangecheck : rip_status::ok;
}

// `file` is a new string with the bytes of the whole file, or null. `own`: it is one of the engine's.
rip_status begin_sfnt_set(rip_context* ctx, ps_value operand, ps_value file, sfnt_use use, bool own) {
    // Takes over the caller's reference and drops it on return; the job has its own by then. The
    // operand is popped only once the job has started, so a failed start doesn't pop it.
    const ps_holder data(ctx, file);
    if (!ps_is_string(file))
        return rip_status::VMerror;
    const rip_status status =
        font_set_job::start(std::make_unique<sfnt_set_job>(ctx, operand, file, use, own), "@definesfntfontset"_n);
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

// Returns a new reference to a string with the bytes of a font file. A file that fonts in use were made from gives the
// string that they have, so that they stay one font under all of its names, also in written documents.
ps_value string_of_file(rip_context* ctx, font_bytes data) {
    // The whole contents are compared, not names, and only global strings are candidates.
    for (const auto& [objects, program] : ctx->fonts->programs)
        if (const ps_value known = ps_value::from_bits(objects.first);
            ps_is_string(known) && known.object()->global() && std::ranges::equal(string_bytes(known), data))
            return ps_ref(known);
    return ps_string_from(ctx, as_text(data), ctx->vm_mode);
}

// file name, file or dictionary definesfntfontset array
rip_status op_definesfntfontset(rip_context* ctx, ps_object* self) {
    const auto use = static_cast<sfnt_use>(operator_variant(self));
    if (use == sfnt_use::pdf && !ctx->in_pdf_job)
        return rip_status::invalidfont;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value operand = *ctx->op;
    const ps_dict* options = ps_is_dict(operand) ? operand.as<ps_dict>() : nullptr;
    if (rip_status status = check_sfnt_options(options, use); failed(status))
        return status;
    const bool own = running_own_resource(ctx);
    const auto begin = [=](std::string_view bytes, bool is_own) {
        return begin_sfnt_set(ctx, operand, ps_string_from(ctx, bytes, ctx->vm_mode), use, own || is_own);
    };

    ps_value source = font_entry(options, "DataSource"_n);
    if (ps_is_string(source)) // Fonts in any VM may hold a global string.
        return source.object()->global() ? begin_sfnt_set(ctx, operand, ps_ref(source), use, own)
                                         : begin(source.as<ps_string>()->text(), false);
    // DataSource comes before File in a dictionary. Any other operand is the source itself, a file
    // name or a file.
    if (source == ps_no_value)
        source = options ? font_entry(options, "File"_n) : operand;
    if (ps_is_string(source)) {
        const std::string_view name = source.as<ps_string>()->text();
        std::vector<uint8_t> data;
        const rip_status status = name.size() > 1022 ? rip_status::limitcheck : read_font_resource(ctx, name, data);
        const bool is_own = own || is_own_resource(name) || name.starts_with("%ttfont%");
        return failed(status) ? status : begin_sfnt_set(ctx, operand, string_of_file(ctx, data), use, is_own);
    }
    if (!ps_is_file(source))
        return source == ps_no_value ? rip_status::rangecheck : rip_status::typecheck;
    ps_file* file = ps_as_file(source);
    // A file that can seek is read from its start, wherever it stands now. Another is read from
    // its present position.
    if (file->body->can_seek)
        if (rip_status status = ps_file_rewind(ctx, file); failed(status))
            return status;
    return use_font_data(ctx, operand, file, "@definesfntfontset"_n, [=](const std::vector<uint8_t>& data) {
        return begin(as_text(data), is_own_resource(file->body->file_name));
    });
}

// Reads a font file in hexadecimal digits: the header tells the length of the directory, and that the file's.
class hex_sfnt_job final : public font_set_job {
public:
    hex_sfnt_job(rip_context* c, ps_value source) : font_set_job(c, source), file(source) {}

    ps_value resume() override {
        if (done)
            return rip_status::ok;
        // readhexstring leaves the piece and, above it, a boolean that is false if the file ended
        // before the string was full.
        if (std::exchange(reading, false)) {
            const ps_holder complete(ctx, take_result());
            const ps_holder piece(ctx, take_result());
            if (!complete.get().is_true())
                return rip_status::invalidfont;
            data.insert(data.end(), string_bytes(piece.get()).begin(), string_bytes(piece.get()).end());
        }
        // The length grows as more is known, and no round reads past it, so this difference can't
        // drop below zero.
        const size_t missing = known_length() - data.size();
        // Longer stretches take several rounds: 100000 missing bytes come as 65532 and then 34468.
        constexpr size_t most_at_once = 65532;
        const ps_holder string(ctx, missing ? ps_string_new(ctx, std::min(missing, most_at_once), ctx->vm_mode)
                                            : ps_string_from(ctx, as_text(data), ctx->vm_mode));
        if (!string.get())
            return rip_status::VMerror;
        reading = missing != 0;
        // `done` is set before the font job starts, so that this job just ends when it is resumed
        // after it.
        done = !reading;
        if (reading)
            return call({file, string.get()}, ps_dict_get(ctx->systemdict, "readhexstring"_n));
        return start(std::make_unique<sfnt_set_job>(ctx, file, string.get(), sfnt_use::undefined, false),
                     "@definesfntfontset"_n);
    }

private:
    size_t known_length() const {
        // The number of tables is at byte 4, and each has a 16-byte entry: 10 tables make 12 + 160
        // = 172 bytes. Once the directory is complete, the table that ends last gives the length.
        // An end of 1050 is rounded up to 1052, a multiple of 4.
        const size_t directory_end = 12 + size_t{be16_at(data, 4)} * 16;
        size_t end = directory_end;
        for (size_t at = 12; at < directory_end && data.size() >= directory_end; at += 16)
            end = std::max(end, size_t{be32_at(data, at + 8)} + be32_at(data, at + 12));
        return (end + 3) & ~size_t{3};
    }

    const ps_value file; // held as the operand
    std::vector<uint8_t> data;
    bool reading = false, done = false;
};

// file readhexsfnt font
rip_status op_readhexsfnt(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_file(*ctx->op))
        return rip_status::typecheck;
    const rip_status status =
        font_set_job::start(std::make_unique<hex_sfnt_job>(ctx, *ctx->op), "@definesfntfontset"_n);
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

} // namespace

// The number in a row is what operator_variant gives back, so one function serves both
// definesfntfontset operators. The empty row ends the table.
const operator_row sfnt_set_operators[] = {
    {"definesfntfontset", op_definesfntfontset, static_cast<int>(sfnt_use::postscript)},
    {"PDFdefinesfntfontset", op_definesfntfontset, static_cast<int>(sfnt_use::pdf)},
    {"readhexsfnt", op_readhexsfnt},
    {},
};

} // namespace rip
