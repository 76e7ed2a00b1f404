// Loads fonts: the program in the file or a substitute, then what each code stands for.
#include "rip/pdf/fonts.h"

#include "rip/fonts/cff/reader.h"
#include "rip/fonts/emulation.h"
#include "rip/fonts/fontsets.h"
#include "rip/fonts/installed.h"
#include "rip/fonts/interpreted.h"
#include "rip/fonts/program.h"
#include "rip/fonts/shape.h"
#include "rip/fonts/truetype/sfnt.h"
#include "rip/kernel/domjob.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <string>
#include <utility>

namespace rip {

// The colours kept with each of the font's surroundings are given back one by one through the
// font's own context, so that context must outlive the font data.
pdf_font_data::~pdf_font_data() {
    for (text_surroundings& text : surroundings) {
        colour_release(context, text.fill);
        colour_release(context, text.stroke);
    }
}

// The VM object owns its data through a plain pointer that load() took out of a unique_ptr. This
// delete is the counterpart of that release.
bool pdf_font_release(rip_context*, ps_object* object) {
    delete static_cast<pdf_font*>(object)->data;
    return true;
}

// ----- widths

// Where ranges overlap, the one that the file gives first holds.
void pdf_cid_widths::finish() {
    // Two neighbours are in order when the first ends before the second begins. A list that has
    // this order throughout is ready for find() and returns early, without the work below.
    const auto is_before = [](const range& a, const range& b) { return a.last < b.first; };
    // A range that ends before it begins covers no CID, but would upset both the test of
    // neighbours and the binary search in find().
    std::erase_if(ranges, [](const range& r) { return r.last < r.first; });
    if (std::ranges::adjacent_find(ranges, std::not_fn(is_before)) == ranges.end())
        return;
    // The stretches in this map never overlap, since those that a new range meets are merged into
    // one. With 10 to 20 given first and 5 to 30 second, the second adds the pieces 5 to 9 and 21
    // to 30 with its own widths, and the map then holds the single stretch 5 to 30.
    std::map<uint32_t, uint32_t> covered; // the last CID of each stretch that has its widths, by its first
    std::vector<range> pieces;
    for (const range& given : ranges) {
        // This finds the first stretch that begins behind the start of the range. The one before
        // it matters too if it reaches into the range, hence the step back.
        auto met = covered.upper_bound(given.first);
        if (met != covered.begin() && std::prev(met)->second >= given.first)
            --met;
        uint32_t open = given.first, first = given.first, last = given.last;
        // Adds what lies between the last covered CID and `end`, which itself is excluded. Nothing
        // is added when a covered stretch begins right at `open`.
        const auto add_up_to = [&](uint32_t end) {
            if (open < end)
                pieces.push_back({open, end - 1, {given.values[0], given.values[1], given.values[2]}});
        };
        // Each stretch that the range meets is taken out of the map and widens first and last
        // instead. The widths already given for it stay in `pieces`, so the earlier range wins
        // there.
        for (; met != covered.end() && met->first <= given.last; met = covered.erase(met)) {
            add_up_to(met->first);
            open = met->second + 1;
            first = std::min(first, met->first);
            last = std::max(last, met->second);
        }
        // If an earlier stretch reaches beyond the range, `open` is already past this end and
        // nothing is added. CIDs are clamped to 65535 when they are read, so adding one can't
        // overflow.
        add_up_to(given.last + 1);
        covered.emplace(first, last);
    }
    // The pieces don't overlap, so ordering them by their first CID is all that the search needs.
    std::ranges::sort(pieces, {}, &range::first);
    ranges = std::move(pieces);
}

// Needs the order that finish() establishes. Only the last range that begins at or before the CID
// can contain it. With ranges 5 to 9 and 10 to 20, CID 12 gives the second one, while CID 3 has no
// range before it and gives null.
const pdf_cid_widths::range* pdf_cid_widths::find(uint32_t cid) const {
    auto after =
        std::upper_bound(ranges.begin(), ranges.end(), cid, [](uint32_t c, const range& r) { return c < r.first; });
    return after != ranges.begin() && cid <= (after - 1)->last ? &*(after - 1) : nullptr;
}

// ----- substitutes

// How far a substitute's glyph is widened or narrowed, so that it fills the room that the document gives it.
static float stretch_to(float wanted, float own) {
    // Without a positive width on both sides there is no ratio to take, and a difference below
    // 0.005 isn't worth distorting a glyph. Otherwise 0.6 wanted over 0.5 gives 1.2, while 0.9
    // over 0.5 would be 1.8 and is held at 1.25.
    if (!(own > 0 && wanted > 0) || std::abs(wanted - own) < 0.005F)
        return 1;
    return std::clamp(wanted / own, 0.5F, 1.25F);
}

// Zero is not blank here. It means that no character is known, and callers count a glyph for it as
// missing, while a blank that has no glyph costs nothing.
bool pdf_is_blank(uint32_t character) {
    return (character > 0 && character <= ' ') || character == 0xA0 || character == 0xAD ||
           (character >= 0x2000 && character <= 0x200F) || character == 0x3000 || character == 0xFEFF;
}

// Most TrueType fonts begin with the glyphs of the Macintosh character set. Those that come with Windows have no glyph
// for its no-break space.
static uint32_t character_of_usual_glyph(rip_context* ctx, uint32_t glyph) {
    constexpr uint32_t space = 3, tilde = 97, ellipsis = 171, caron = 224;
    if (glyph < space)
        return ' ';
    // Glyphs 3 to 97 run in step with the ASCII characters from space to tilde: glyph 3 gives 32
    // and glyph 97 gives 126.
    if (glyph <= tilde)
        return glyph - space + ' ';
    const encoding* mac = encoding_named(ctx, "MacRomanEncoding"_n);
    if (!mac || glyph > caron)
        return 0;
    // From glyph 98 on, the numbers follow the Macintosh codes from 128. Code 202 is the no-break
    // space that is left out, so glyph 171 stands for code 201, but glyph 172 for code 203, and
    // glyph 224 for the last code, 255.
    return unicode_of_glyph(ctx, (*mac)[glyph - tilde + 127 + (glyph > ellipsis)]);
}

// The map has two bytes for each CID, the high one first, so CID 3 is read from bytes 6 and 7. An
// empty map means that CIDs are glyph numbers.
uint32_t pdf_glyph_of_cid(std::span<const uint8_t> cid_to_gid, uint32_t cid) {
    if (cid_to_gid.empty())
        return cid;
    const size_t at = size_t{cid} * 2;
    // Behind a map that is too short, CIDs are glyph numbers.
    return at + 1 < cid_to_gid.size() ? static_cast<uint32_t>(cid_to_gid[at] << 8 | cid_to_gid[at + 1]) : cid;
}

// Returns the character that shows the text as one glyph, or 0 if there is none.
static uint32_t character_of_text(const std::u16string& text) {
    static constexpr std::u16string_view ligatures[] = {u"ff", u"fi", u"fl", u"ffi", u"ffl"};
    // The list above has the order of the characters from U+FB00 on, so a ligature's place in it
    // is the offset: "ffi" at index 3 gives U+FB03. Changing the order of the list would change
    // the characters.
    constexpr uint32_t first_ligature = 0xFB00;
    if (text.size() == 1)
        return text[0];
    // A surrogate pair is joined into one character. D83D DE00 gives 3D shifted by ten bits, plus
    // 200, plus 10000, which is 1F600, all in hexadecimal.
    if (text.size() == 2 && text[0] >= 0xD800 && text[0] < 0xDC00)
        return 0x10000 + ((text[0] & 0x3FFU) << 10 | (text[1] & 0x3FFU));
    const auto* found = std::ranges::find(ligatures, text);
    return found == std::end(ligatures) ? 0 : first_ligature + static_cast<uint32_t>(found - ligatures);
}

// Returns 0 when nothing tells which character it is.
uint32_t pdf_font_data::character_of(const mapped_code& code) const {
    // Maps are asked with the bytes of a code, high byte first. The value is spread over four
    // bytes and the last `length` of them are used, so that 41 with two bytes becomes 00 41 and
    // not the single byte 41, which may mean something else.
    const auto mapped = [this](uint32_t value, size_t length) {
        const std::array<uint8_t, 4> bytes{static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16),
                                           static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value)};
        return character_of_text(unicode->text_of(std::span(bytes).last(length)));
    };
    switch (characters) {
    // A collection's map is indexed by CID and always with two bytes, whereas the ToUnicode map of
    // the document is indexed by the code as it stands in the text, with its own length.
    case text_source::collection:
        return mapped(code.cid, 2);
    case text_source::to_unicode:
        return mapped(code.code, code.nbytes);
    case text_source::codes:
        return code.code;
    case text_source::glyph_order:
    case text_source::own_glyphs:
        break;
    }
    // Without a map, the glyph number is the last hint, read as if the font had the usual order of
    // glyphs. Numbers beyond that order give 0.
    return character_of_usual_glyph(context, glyph_of_cid(code.cid));
}

// Tries the glyph's own number, then its character in the substitute, then in the wide font, and
// at last settles for a space. next() stores the result for each code, so this search runs once
// per code and font.
pdf_glyph pdf_font_data::substitute(const mapped_code& code, float advance) const {
    pdf_glyph result{0, advance, 1};
    face_program* face = character_glyphs;
    if (!face)
        return result;
    // The substitute is the very font that the document names, so its glyph numbers hold. A number
    // that it doesn't have goes on to the search by character.
    if (characters == text_source::own_glyphs && glyph_of_cid(code.cid) < face->glyph_count())
        return {glyph_of_cid(code.cid), advance, 1};
    const uint32_t wanted = character_of(code);
    const uint32_t upright = codes->vertical ? vertical_form(wanted) : 0;
    // The upright form comes first where the text runs vertically, and the ordinary character
    // stands in when the font has no such form.
    const auto find = [&](face_program& in) {
        const uint32_t glyph = upright ? in.glyph_of_unicode(context, upright) : 0;
        return glyph ? glyph : in.glyph_of_unicode(context, wanted);
    };
    // The fallback font has the forms for vertical writing as characters, which other fonts seldom do.
    const bool lacks_upright = upright && !face->glyph_of_unicode(context, upright) && face != wide_font(context);
    // When the face lacks a vertical form, it is passed over although it may have the ordinary
    // character, so that the fallback font gets the chance to show the right form.
    result.glyph = wanted && !lacks_upright ? find(*face) : 0;
    if (result.glyph) {
        // Glyphs of a character collection keep their own shape. Others are fitted to the width
        // that the document gives.
        if (characters != text_source::collection)
            result.stretch = stretch_to(advance, face->advance(result.glyph) / face->units_per_em());
        return result;
    }
    // The record for the wide font is made when a character first needs it and serves the later
    // ones, too. It counts as one more user of the program, hence the higher use count.
    if (wanted && !pdf_is_blank(wanted) && !fallback)
        if (face_program* wide = wide_font(context)) {
            fallback = {context, font_record_new(context, font_type::type1)};
            if (fallback) {
                fallback->program = wide;
                ++wide->uses;
                fallback->unit = 1 / wide->units_per_em();
            }
        }
    if (wanted && !pdf_is_blank(wanted) && fallback)
        result.glyph = find(*static_cast<face_program*>(fallback->program));
    // The glyph number now belongs to the fallback's program and not to the font's own. Whoever
    // draws or measures the glyph must look at this mark first.
    result.from_fallback = result.glyph != 0;
    if (!result.glyph) {
        result.glyph = face->glyph_of_unicode(context, ' ');
        // The space is shown silently for blanks and for CID 0. Anything else counts as missing,
        // also a code of which nobody knows the character.
        result.missing = !pdf_is_blank(wanted) && code.cid != 0;
    }
    return result;
}

// ----- characters

bool pdf_font_data::is_damaged(uint32_t glyph) const {
    // This remembers sound glyphs only. False stands both for a glyph not yet looked at and for a
    // damaged one, so a damaged glyph is looked at again each time.
    if (glyph < sound_glyphs.size() && sound_glyphs[glyph])
        return false;
    auto* face = static_cast<face_program*>(record->program);
    if (!embedded || !face)
        return false;
    if (!glyph) // Subsets leave glyphs out on purpose, those of blanks above all.
        return face->is_cut_off();
    // Glyphs beyond the program's count have no outline that could be damaged, and those of
    // CID-keyed programs aren't judged here.
    if (face->is_cid_keyed() || glyph >= face->glyph_count())
        return false;
    sound_glyphs.resize(face->glyph_count());
    sound_glyphs[glyph] = face->outline(glyph) != nullptr;
    return !sound_glyphs[glyph];
}

// Takes one code from the start of the text, which must not be empty, and tells how many bytes it
// used. Simple fonts have a table with all 256 codes that was filled at loading. Composite fonts
// go through their code map, and their glyphs and widths are found here, code by code.
pdf_font_data::character pdf_font_data::next(std::span<const uint8_t> text) const {
    if (!codes) {
        const pdf_glyph& glyph = simple[text[0]];
        return {text[0], text[0], glyph, {glyph.advance, 0}, {}, 1};
    }
    const mapped_code code = codes->next(text);
    const uint32_t cid = code.cid;
    character result{code.code, cid, {cid, default_width, 1}, {}, {}, code.nbytes};
    if (const auto* width = widths.find(cid))
        result.glyph.advance = width->values[0];
    if (embedded) {
        result.glyph.glyph = glyph_of_cid(cid);
    } else {
        // The length of the code is part of the key, because the codes 41 and 0041 have the same
        // value but may stand for different things. The length sits above the lower 32 bits, which
        // the code fills.
        const auto [known, added] = substitutes.try_emplace(uint64_t{code.nbytes} << 32 | code.code);
        if (added)
            known->second = substitute(code, result.glyph.advance);
        result.glyph = known->second;
    }
    // The program's own advance replaces the document's when the document's widths are lost or
    // switched off. A glyph from the fallback is left alone, since its number means another glyph
    // in this program. A negative advance becomes 0, and the stretch goes back to 1, as there is
    // no other width to fit.
    if (auto* face = static_cast<face_program*>(record->program);
        face && (has_own_widths || !context->params.use_pdf_widths) && !result.glyph.from_fallback) {
        result.glyph.advance = std::max(face->advance(result.glyph.glyph), 0.0F) / face->units_per_em();
        result.glyph.stretch = 1;
    }
    if (!codes->vertical) {
        result.advance = {result.glyph.advance, 0};
        return result;
    }
    // Without an entry of its own, a glyph hangs from the middle of its horizontal width.
    // default_vertical has the height of the origin first and the advance second.
    result.advance = {0, default_vertical[1]};
    result.origin = {result.glyph.advance / 2, default_vertical[0]};
    // The three values are the advance, then the two coordinates of the origin, in the order in
    // which load_composite() passes the usual ones to read_widths().
    if (const auto* metrics = vertical.find(cid)) {
        result.advance.y = metrics->values[0];
        result.origin = {metrics->values[1], metrics->values[2]};
    }
    return result;
}

// ----- loading

namespace {

float number(ps_value v, float usual) {
    float f;
    return ps_get_float(v, &f) ? f : usual;
}

// What the dictionaries say of an embedded program.
struct program_declaration {
    std::string type;    // the font's Subtype
    std::string key;     // FontFile, FontFile2 or FontFile3
    std::string subtype; // the stream's

    bool has_cids() const { return type.starts_with("CIDFontType"); }
    bool is_truetype() const { return type == "TrueType" || type == "CIDFontType2"; }
    const char* cff_subtype() const { return has_cids() ? "CIDFontType0C" : "Type1C"; }

    // A descendant must be a CIDFont, and no other font may be one. FontFile3 takes OpenType for
    // all fonts but bare CFF only for those that aren't TrueType, FontFile2 is for TrueType alone,
    // and FontFile for simple fonts with Type 1 outlines.
    bool is_consistent(bool is_descendant) const {
        if (has_cids() != is_descendant)
            return false;
        if (key == "FontFile3")
            return subtype == "OpenType" || (!is_truetype() && subtype == cff_subtype());
        return key == "FontFile2" ? is_truetype() : !is_truetype() && !has_cids();
    }

    // The warning for data of this kind: Type1, TrueType, CFF or OpenType. Empty: they are what was declared.
    std::string mismatch(const std::string& kind) const {
        // A TrueType font with FontFile2 that holds CFF data gets "PDF font type is TrueType, but
        // font data is CFF". A Type1 font with CFF data in FontFile gets "PDF font defines
        // FontFile, but font data is CFF", because there the type fits and just the key is wrong.
        const std::string but = ", but font data is " + kind;
        const std::string wrong_type = "PDF font type is " + type + (subtype.empty() ? "" : "/" + subtype) + but;
        if (is_truetype() != (kind == "TrueType") || (kind == "Type1" && has_cids()))
            return wrong_type;
        // FontFile holds Type 1 and FontFile2 holds TrueType. Type 1 data under FontFile3 also end
        // here and find neither of these true, so they are reported.
        if (key != "FontFile3" || kind == "Type1") {
            const bool usual = key == "FontFile" ? kind == "Type1" : key == "FontFile2" && kind == "TrueType";
            return usual ? "" : "PDF font defines " + key + but;
        }
        if (subtype == (kind == "CFF" ? cff_subtype() : "OpenType"))
            return "";
        return subtype.empty() ? "PDF FontFile3 SubType is not defined" : wrong_type;
    }
};

// Works on one font dictionary and is thrown away afterwards. load() and question() begin with
// find_description(), since nearly all else reads the members that it sets. After that load()
// picks a program, embedded or substitute, and only then gives the codes their glyphs, because
// names and codes are looked up in `face`. Errors end the loading, while flaws that can be lived
// with are gathered in `incomplete` and `damaged`.
class font_loader {
public:
    font_loader(rip_context* c, pdf_document* d, ps_dict* f, ps_value from) : ctx(c), doc(d), font(f), source(from) {}

    // This works without find_description(), as it reads nothing but the font's own dictionary.
    // For a composite font the two Identity names say that codes are characters, so the map that
    // leaves codes unchanged serves. Other names give null.
    std::shared_ptr<const code_map> load_to_unicode() {
        const ps_holder given(ctx, get(font, "ToUnicode"_n));
        const bool has_cids = ps_dict_get(font, "DescendantFonts"_n) != ps_no_value;
        if (has_cids && (given.get() == "Identity-H"_n || given.get() == "Identity-V"_n))
            return code_map_named(ctx, "Identity-H");
        return read_unicode_map(given.get());
    }

    // Returns the dictionary that tells PostScript of a font that it may know (lib/resource/ProcSet/PDFFonts), or
    // ps_no_value if there is no need to ask.
    ps_value question() {
        // There is nothing to ask when the glyphs are procedures, when the font has no name to ask
        // for, when its program is in the file, or when a font of this name is already known.
        if (!find_description() || procedures || name.empty() || has_program() || font_is_known(ctx, name))
            return ps_no_value;
        // PostScript gets the description with its references resolved. An error from this is
        // returned as the value, and pdf_font_ask() turns it into its status.
        const ps_holder whole(ctx, pdf_object_deep_resolve(ctx, doc, described));
        if (whole.get().is_error())
            return whole.get();
        ps_dict* asked = ps_dict_new(ctx, 12, 0);
        ps_holder held(ctx, asked);
        rip_status status = rip_status::ok;
        entry_writer out(ctx, asked, status);
        const int32_t number = number_of_reference(source);
        // The prefix of a subset is cut off: "ABCDEF+Times" becomes "Times". With the object
        // number 12 the second name becomes "Times##12", which keeps fonts apart that share a name
        // but not an object. A font that isn't a separate object gets -1.
        const std::string plain(name.size() > 7 && name[6] == '+' ? name.substr(7) : name);
        out.put("BaseFont"_n, ps_name_intern(ctx, plain));
        out.put("FontName"_n, ps_name_intern(ctx, plain + "##" + std::to_string(number)));
        out.put("CIDFont"_n, ps_value::of_bool(composite));
        out.integer("Index"_n, number);
        out.put("PDFWriter"_n, ps_value::of_bool(doc->flags & pdf_by_pdfwriter));
        out.put("PDFfile"_n, ps_ref(ps_value(doc)));
        out.put("PDFFontDict"_n, ps_ref(whole.get()));
        // Entries that the description doesn't have are left out rather than passed on as null.
        for (ps_value key : {"FontDescriptor"_n, "Widths"_n, "FirstChar"_n, "CIDSystemInfo"_n})
            if (const ps_value value = font_entry(pdf_dict_of(whole.get()), key); value != ps_no_value)
                out.put(key, ps_ref(value));
        // read_encoding() leaves codes without a name where only the program knows them. Code 0 is
        // taken as the sign for that, and then no Encoding is passed on.
        bool named = false;
        encoding names;
        if (!composite)
            read_encoding(names, named);
        if (!composite && names[0].is_name())
            if (ps_array* codes = out.array("Encoding"_n, names.size()))
                std::ranges::copy(names, codes->items);
        return failed(status) ? ps_value(status) : held.release();
    }

    ps_value load() {
        if (!find_description())
            return rip_status::invalidfont;
        font_record* record = font_record_new(ctx, procedures ? font_type::type3 : font_type::type1);
        if (!record)
            return rip_status::VMerror;
        // The data stay with this unique_ptr until the VM object exists, so each early return
        // below frees them.
        auto data = std::make_unique<pdf_font_data>(ctx, record);
        // The collection must be known before a program is chosen: the search for a substitute
        // asks for its ordering.
        if (composite)
            read_collection(*data);
        if (!procedures)
            RETURN_IF_FAILED(choose_program(*data));
        rip_status status = rip_status::ok;
        if (procedures)
            status = load_type3(*data);
        else if (composite)
            status = load_composite(*data);
        else
            status = load_simple(*data);
        if (failed(status))
            return status;
        data->source = ps_share(ctx, source);
        data->name = name;
        data->embedded = embedded;
        // An unreadable program counts only when a substitute had to take its place.
        // open_program() may fail with one of the three keys and still find a good program under
        // the next.
        data->damaged = incomplete || (damaged && !embedded);
        auto* object = vm_new<pdf_font>(ctx, type_pdf_font, 0);
        if (!object)
            return rip_status::VMerror;
        object->data = data.release();
        return object;
    }

private:
    using source_kind = pdf_font_data::text_source;

    // Finds the dictionary that describes the glyphs, and what it says of them. Returns false if there is none.
    bool find_description() {
        const ps_holder subtype(ctx, get(font, "Subtype"_n));
        composite = subtype.get() == "Type0"_n;
        procedures = subtype.get() == "Type3"_n;
        described = font;
        // The first descendant describes the glyphs, and `described` merely borrows it. The holder
        // in the member keeps it alive for as long as the loader works.
        if (composite) {
            const ps_holder descendants(ctx, get(font, "DescendantFonts"_n));
            descendant = {ctx, first_dictionary(descendants.get())};
            described = ps_is_dict(descendant) ? descendant.get().as<ps_dict>() : nullptr;
        }
        if (!described)
            return false;
        held_descriptor = {ctx, get(described, "FontDescriptor"_n)};
        descriptor = ps_is_dict(held_descriptor) ? held_descriptor.get().as<ps_dict>() : nullptr;
        // A font without a descriptor is nothing unusual. It is incomplete only if the entry is
        // there and leads to nothing usable, and Type 3 fonts are exempt.
        incomplete = !descriptor && !procedures && is_lost(described, "FontDescriptor"_n, ps_is_dict);
        flags = descriptor ? static_cast<int32_t>(number_of(descriptor, "Flags"_n, 0)) : 0;
        const ps_holder base(ctx, get(described, "BaseFont"_n));
        name = base.get().is_name() ? ps_name_chars(ctx, base.get()) : "";
        return true;
    }

    // Direct objects have no number and get -1. Callers take a negative number as the sign that
    // the object can't be shared under its number.
    static int32_t number_of_reference(ps_value v) { return pdf_is_ref(v) ? pdf_ref_number(v) : -1; }

    ps_value get(const ps_dict* dict, ps_value key) { return pdf_dict_get_resolved(ctx, doc, dict, key); }
    // Says whether there is an entry, but the object that it leads to is missing from the file, or none of its kind.
    bool is_lost(const ps_dict* dict, ps_value key, bool (*has_kind)(ps_value)) {
        // An absent entry isn't lost. An object of the wrong kind is lost at once, but null only
        // if the reference dangles, since a file may say null on purpose.
        const ps_value given = ps_dict_get(dict, key);
        const ps_holder found(ctx, get(dict, key));
        return given != ps_no_value && !has_kind(found.get()) &&
               (!found.get().is_null() || pdf_is_dangling(doc, given, found.get()));
    }
    float number_of(const ps_dict* dict, ps_value key, float usual) {
        const ps_holder v(ctx, get(dict, key));
        return number(v.get(), usual);
    }
    // An empty array gives ps_no_value. The first item may turn out to be something other than a
    // dictionary, so callers have to check.
    ps_value first_dictionary(ps_value array) {
        return ps_is_array(array) && array.as<ps_array>()->length
                   ? pdf_resolve(ctx, doc, array.as<ps_array>()->items[0])
                   : ps_no_value;
    }
    std::string name_of(const ps_dict* dict, ps_value key) {
        const ps_holder v(ctx, get(dict, key));
        return v.get().is_name() ? std::string(ps_name_chars(ctx, v.get())) : "";
    }

    // Returns no bytes when the entry is no stream, can't be opened or can't be read. Callers
    // can't tell these cases from an empty stream.
    std::vector<uint8_t> stream_bytes(ps_value stream, bool* met_damage = nullptr) {
        const ps_holder file(ctx, pdf_is_stream(stream) ? pdf_stream_open_decoded(ctx, doc, stream.as<pdf_stream>())
                                                        : ps_no_value);
        if (!ps_is_file(file.get()))
            return {};
        const ps_holder data(ctx, pdf_file_read_all(ctx, ps_as_file(file.get()), 0, 0));
        // This must be asked after reading, because the filters meet the damage only while they
        // decode. When the stream doesn't open, the caller's flag keeps its value.
        if (met_damage)
            *met_damage = filter_met_damage(ps_as_file(file.get()));
        if (!ps_is_string(data.get()))
            return {};
        const std::string_view text = data.get().as<ps_string>()->text();
        return {text.begin(), text.end()};
    }

    // ----- the program

    bool has_program() {
        return std::ranges::any_of(std::array{"FontFile"_n, "FontFile2"_n, "FontFile3"_n}, [this](ps_value key) {
            return descriptor && pdf_is_stream(ps_holder(ctx, get(descriptor, key)).get());
        });
    }

    // Tells whether the font has small capitals, by the names of its glyphs, and no small letters beside them.
    bool wants_small_capitals() {
        encoding names;
        bool named = false, found = false;
        read_encoding(names, named);
        const simple_widths widths(*this);
        // Codes without a positive width are skipped, as the document hardly shows them. One
        // ordinary small letter settles the matter with no. Otherwise a single glyph whose plain
        // form is a small letter is enough for yes.
        for (int code = 0; code < 256; ++code) {
            const ps_value name = names[static_cast<size_t>(code)];
            const uint32_t character =
                name.is_name() && widths.of(code) > 0 && name != ".notdef"_n ? unicode_of_glyph(ctx, name) : 0;
            if (character >= 'a' && character <= 'z')
                return false;
            const uint32_t letter = plain_form(character);
            found |= letter >= 'a' && letter <= 'z';
        }
        return found;
    }

    // Leaves the record without one when no font at all is installed.
    rip_status choose_program(pdf_font_data& data) {
        // Two faces matter from here on: `face` tells which glyph belongs to a name or code, and
        // `drawn` is the one that shows it. They differ for emulated fonts, and glyph numbers
        // found in the first are used with the second.
        RETURN_IF_FAILED(open_program());
        face_program* drawn = face;
        embedded = face != nullptr;
        // Once there is a usable program, a lost entry beside it no longer matters.
        incomplete = incomplete && !embedded;
        if (!embedded) {
            // A program that was there but can't be read is replaced only if repairs are on and
            // other fonts are allowed. Otherwise the font fails.
            if (damaged && (!ctx->params.repair_broken_pdf || ctx->params.block_font_fallback))
                return rip_status::invalidfont;
            // This has to come before the search, which treats fonts of a known collection in a
            // way of their own.
            if (composite)
                find_characters(data);
            const substitute_faces found = find_substitute(data);
            if (!found && ctx->params.block_font_fallback)
                return rip_status::invalidfont;
            data.character_glyphs = face = found.known;
            drawn = found.drawn;
            // Small capitals are imitated if the document wants them and the substitute has none
            // itself, which is judged by its glyph for the small A. wants_small_capitals() needs
            // `face` to be set already, since read_encoding() looks at it.
            data.small_capitals = face && !composite && !face->glyph_named("Asmall") && wants_small_capitals();
            if (data.small_capitals)
                drawn = emulated_font(ctx, *drawn, {.letters = letter_case::small_capitals});
            // The record gets a reference of its own to the substitute. An embedded program has
            // brought one from open_program().
            if (drawn)
                ++drawn->uses;
            // Here the installed font is the one that the document was made with, so CIDs are
            // taken as its glyph numbers. That is better than assuming the usual order of glyphs,
            // and it is no longer a guess.
            if (composite && found.itself && face->truetype() && data.characters == source_kind::glyph_order) {
                data.characters = source_kind::own_glyphs;
                data.guessed = false;
            }
        }
        data.record->program = drawn;
        if (drawn)
            data.record->unit = 1 / drawn->units_per_em();
        return rip_status::ok;
    }

    // Sets `face`, with a reference, when the file has a program that can be used.
    rip_status open_program() {
        const bool repairs = ctx->params.repair_broken_pdf;
        // The first key that yields a program wins, and the keys after it aren't read. After a
        // program that failed, the next key still gets its turn.
        for (ps_value key : {"FontFile"_n, "FontFile2"_n, "FontFile3"_n}) {
            const ps_holder file(ctx, descriptor && !face ? get(descriptor, key) : ps_no_value);
            incomplete |= descriptor && !face && is_lost(descriptor, key, pdf_is_stream);
            if (file.get() == ps_no_value || file.get().is_null())
                continue;
            if (!pdf_is_stream(file.get())) {
                if (!repairs)
                    return rip_status::typecheck;
                rip_warn(ctx, std::string(ps_name_chars(ctx, key)) + " has invalid type");
                continue;
            }
            const program_declaration declared{name_of(described, "Subtype"_n), std::string(ps_name_chars(ctx, key)),
                                               name_of(file.get().as<pdf_stream>()->dictionary, "Subtype"_n)};
            // With repairs on, this costs no more than a warning, because read_program() goes by
            // the data themselves.
            if (!declared.is_consistent(composite)) {
                if (!repairs)
                    return rip_status::invalidfont;
                rip_warn(ctx, "PDF Font dictionary Subtype is not consistent with FontFile");
            }
            const int32_t number = number_of_reference(ps_dict_get(descriptor, key));
            // Fonts that share a program stream share the opened program, too. Each takes a
            // reference of its own and learns anew whether the data were damaged. Streams without
            // a number are never stored, so they don't match here.
            if (const auto known = doc->programs.find(key_of_program(number)); known != doc->programs.end()) {
                face = known->second.face.get();
                ++face->uses;
                has_damaged_data = known->second.is_damaged;
            } else {
                read_program(file.get(), number, declared);
            }
            if (face && face->is_sfnt() && !face->truetype() &&
                pdf_is_stream(ps_holder(ctx, get(described, "CIDToGIDMap"_n)).get()))
                rip_warn(ctx, "OpenType/CFF font using CIDToGIDMap");
        }
        return rip_status::ok;
    }

    // The same stream is opened in one way for simple fonts and in another for composite ones, and
    // both may be kept. Object 12 has the key 24 for the first and 25 for the second.
    int64_t key_of_program(int32_t number) const { return int64_t{number} * 2 + composite; }

    // The data decide how a program is read, but the job is told when the dictionaries say otherwise.
    void read_program(ps_value file, int32_t number, const program_declaration& declared) {
        std::vector<uint8_t> bytes = stream_bytes(file, &has_damaged_data);
        // PFB files begin with a segment marked by 0x80 and 1. A plain Type 1 program is text and
        // begins with a percent sign.
        const bool segments = bytes.size() > 1 && bytes[0] == 0x80 && bytes[1] == 1;
        const bool type1 = segments || (!bytes.empty() && bytes[0] == '%');
        // A program of which the file says that it has no trailer must not clear the stack as trailers do.
        constexpr size_t trailer_end = 64;
        // The search covers the last 64 bytes: in 1000 bytes it starts at 936. The minimum makes
        // it start at 0 for shorter data instead of wrapping around below zero.
        if (type1 && ctx->params.repair_broken_pdf &&
            number_of(file.as<pdf_stream>()->dictionary, "Length3"_n, -1) == 0 &&
            as_text(bytes).find("cleartomark", bytes.size() - std::min(bytes.size(), trailer_end)) !=
                std::string_view::npos)
            rip_tell(ctx, "Warning, font executes invalid cleartomark.  Attempting repair...");
        // The bytes are moved away here, which is why the stream is read a second time below if
        // the interpreter has to run the program.
        face = face_program::open(std::move(bytes), composite);
        // The interpreter runs a Type 1 program that can't be read directly or that calls
        // PostScript of its own. If that gives no font, whatever could be read directly stays in
        // use.
        const bool is_run = type1 && (!face || face->calls_postscript);
        if (is_run)
            if (face_program* run = font_of_postscript(stream_bytes(file), name)) {
                program_release(face);
                face = run;
            }
        // Damaged data are used as far as possible, but not when the tables that lead to the
        // glyphs are hit. Then the program is given up, and a substitute shows the text.
        if (face && has_damaged_data && ctx->params.repair_broken_pdf && lacks_sound_tables())
            program_release(std::exchange(face, nullptr));
        if (!face) {
            damaged = true;
            if (ctx->params.block_font_fallback)
                rip_tell(ctx, "Unknown font type.  Rejecting...");
            else if (ctx->params.repair_broken_pdf)
                rip_tell(ctx, "Warning, font has invalid /FontFile stream.  Attempting to load font by name...");
        } else if (segments) {
            rip_warn(ctx, "Invalid PFB font embedded in PDF");
        } else if (const std::string fault = declared.mismatch(type1 ? "Type1" : kind_of(*face)); !fault.empty()) {
            rip_warn(ctx, fault);
        }
        // The document keeps the program for other fonts and holds a reference of its own, which
        // pdf_font_cache_purge() recognises when it is the last one left. Programs that went to
        // the interpreter aren't kept.
        if (face && !is_run && number >= 0) {
            ++face->uses;
            doc->programs.try_emplace(key_of_program(number), held_face(face), has_damaged_data);
        }
    }

    // Damage in a TrueType font's outlines costs some of them, but without these tables none can be found.
    bool lacks_sound_tables() const {
        // Fonts without TrueType outlines pass. The character table matters for simple fonts only,
        // since composite ones reach their glyphs by number.
        const sfnt_file* tables = face->truetype() ? face->tables() : nullptr;
        const auto is_damaged = [tables](uint32_t tag) { return !tables->has_checksum(tag); };
        return tables && (is_damaged(sfnt_tag("loca")) || is_damaged(sfnt_tag("maxp")) ||
                          (!composite && is_damaged(sfnt_tag("cmap"))));
    }

    static std::string kind_of(const face_program& program) {
        if (program.truetype())
            return "TrueType";
        return program.is_sfnt() ? "OpenType" : "CFF";
    }

    // Without a descriptor there are just the name and the flags to go by. Entries that are absent
    // count as 0.
    font_description describe() {
        font_description wanted{name, flags};
        if (descriptor) {
            wanted.stem_v = number_of(descriptor, "StemV"_n, 0);
            wanted.stem_h = number_of(descriptor, "StemH"_n, 0);
            wanted.weight = number_of(descriptor, "FontWeight"_n, 0);
            wanted.italic_angle = number_of(descriptor, "ItalicAngle"_n, 0);
            if (ctx->params.use_faux_fonts)
                read_heights(wanted);
        }
        return wanted;
    }

    // Under BlockFontFallback there is none, unless it is the font itself or one that is known to be as good.
    substitute_faces find_substitute(pdf_font_data& data) {
        // The order goes from the most certain to the least: what PostScript answered, the host's
        // replacement, an installed font of this name, a fixed equal, a font for the collection,
        // and at last one of similar design.
        const font_description wanted = describe();
        // A PostScript job that was distilled to be read has told of its missing fonts itself.
        const bool is_told = descriptor && ps_dict_get(descriptor, ps_name_intern(ctx, "DrunSubstituted")).is_true();
        if (const ps_dict* answer = pdf_font_answer(*doc, source)) {
            // For a simple font the program behind the answer is used directly and counts as the
            // font itself. For a composite one the dictionary is held in the data, and an ordinary
            // substitute goes along with it.
            if (face_program* same = composite ? nullptr : program_of_dictionary(ctx, answer))
                return {same, same, true};
            data.shown_by = ps_share(ctx, ps_value(answer));
            return substitute_font(ctx, wanted, false);
        }
        if (const std::string other = base35_replacement(); !other.empty())
            if (const substitute_faces found = font_by_name(ctx, {other})) {
                data.chosen = true;
                return found;
            }
        if (const substitute_faces found = font_by_name(ctx, wanted))
            return found;
        if (const std::string other = descriptor ? name_of(descriptor, "FontName"_n) : ""; !other.empty())
            if (face_program* equal = fixed_substitute(ctx, other))
                return {equal, equal};
        // All that comes below is merely similar, which this setting forbids. The null result
        // makes choose_program() fail with invalidfont.
        if (ctx->params.block_font_fallback)
            return {};
        if (data.characters == source_kind::collection) {
            // Columns look best in one font, and only the wide one is sure to have their punctuation.
            if (!name_of(font, "Encoding"_n).ends_with('V'))
                if (const substitute_faces found = font_for_collection(ctx, data.ordering, wanted))
                    return found;
            if (face_program* wide = wide_font(ctx)) {
                data.replaced = !is_told;
                return {wide, wide};
            }
        }
        if (ctx->params.use_faux_fonts && descriptor)
            rip_tell(ctx, std::string(name) + " not found, using faux font substitution");
        const substitute_faces found = substitute_font(ctx, wanted, ctx->params.use_faux_fonts || ctx->capture);
        data.replaced = found.other_design && !is_told;
        return found;
    }

    void read_heights(font_description& wanted) {
        const float ascent = number_of(descriptor, "Ascent"_n, 0);
        const auto height = [&](ps_value key) { return wanted.believed_height(number_of(descriptor, key, 0), ascent); };
        // The CapHeight of files that carry this flag is not used. Their XHeight is, provided that
        // it is believable beside the ascent.
        wanted.cap_height = doc->flags & pdf_by_pdfwriter ? 0 : height("CapHeight"_n);
        wanted.x_height = height("XHeight"_n);
    }

    // The host's font for a standard one whose encoding asks for more than the standard Latin glyphs. Empty: none.
    std::string base35_replacement() {
        // A replacement exists only if the host brings fonts. Symbol fonts are left out, as their
        // names aren't Latin ones in any case.
        const host_fonts* host = ctx->capture ? ctx->capture->fonts : nullptr;
        const std::string other = host ? host->base35_replacement(std::string(name)) : "";
        if (other.empty() || is_symbol() || flags & font_description::symbolic)
            return {};
        bool named = false;
        encoding names;
        read_encoding(names, named);
        // One glyph name outside the first 229 standard strings of CFF is enough to ask for the
        // replacement. Codes without a name and the Euro don't count, so a font with the ordinary
        // encodings keeps its usual substitute.
        const auto is_standard = [this](ps_value glyph) {
            constexpr int32_t latin_names = 229;
            if (!glyph.is_name() || glyph == "Euro"_n)
                return true;
            for (int32_t sid = 0; sid < latin_names; ++sid)
                if (cff_sid_text({}, sid) == ps_name_chars(ctx, glyph))
                    return true;
            return false;
        };
        return std::ranges::all_of(names, is_standard) ? "" : other;
    }

    // ----- simple fonts

    // Widths, and MissingWidth for the codes that it leaves out.
    class simple_widths {
    public:
        explicit simple_widths(font_loader& loader)
            : owner(loader), widths(loader.ctx, loader.get(loader.font, "Widths"_n)),
              first(loader.code_of("FirstChar"_n, 0)), last(loader.code_of("LastChar"_n, 255)),
              missing(loader.descriptor ? loader.number_of(loader.descriptor, "MissingWidth"_n, 0) : 0) {}

        bool given() const { return ps_is_array(widths.get()); }
        bool has(int code) const {
            return given() && code >= first && code <= last &&
                   static_cast<uint32_t>(code - first) < widths.get().as<ps_array>()->length;
        }
        float of(int code) const {
            if (!has(code))
                return missing;
            // The items may be references of their own and are resolved one at a time. An item
            // that is no number counts as left out.
            const ps_holder width(owner.ctx,
                                  pdf_resolve(owner.ctx, owner.doc, widths.get().as<ps_array>()->items[code - first]));
            return number(width.get(), missing);
        }

    private:
        font_loader& owner;
        const ps_holder widths;
        const int first, last;
        const float missing;
    };

    int code_of(ps_value key, float usual) {
        // The limits keep the conversion to int and the later subtraction from FirstChar within
        // range, whatever number the file gives.
        return static_cast<int>(std::clamp(number_of(font, key, usual), -65536.0F, 65536.0F));
    }

    // An array is not allowed here. With repairs on, loading continues, and read_encoding() takes
    // the array as a sign for the standard encoding.
    rip_status check_encoding() {
        if (!ps_is_array(ps_holder(ctx, get(font, "Encoding"_n)).get()))
            return rip_status::ok;
        if (!ctx->params.repair_broken_pdf)
            return rip_status::typecheck;
        rip_tell(ctx, "Encoding is an array, not a dictionary or name.  Attempting repair");
        return rip_status::ok;
    }

    rip_status load_simple(pdf_font_data& data) {
        RETURN_IF_FAILED(check_encoding());
        bool named = false;
        encoding& names = data.names;
        read_encoding(names, named);
        const simple_widths widths(*this);
        const bool has_widths = ctx->params.use_pdf_widths && widths.given();
        auto* drawn = static_cast<face_program*>(data.record->program);
        // These are two kinds of loss. In the first the embedded program is in use but some of its
        // glyphs may be gone, in the second a substitute shows all text because the program is
        // unusable or absent. Only these cases read the ToUnicode map.
        const bool has_lost_letters = embedded && (has_damaged_data || (face && face->is_cut_off()));
        const bool has_lost_program = !embedded && (damaged || incomplete);
        // The codes of a subset often mean something to its own program only. Without that, this map knows them.
        std::shared_ptr<const code_map> unicode;
        if (has_lost_letters || has_lost_program)
            unicode = read_unicode_map(ps_holder(ctx, get(font, "ToUnicode"_n)).get());
        for (int code = 0; code < 256; ++code) {
            const ps_value wanted = names[static_cast<size_t>(code)];
            const bool has_name = wanted.is_name() && wanted != ".notdef"_n;
            // The map is asked only where the document gives the code no name that means a
            // character. A name from the document is more reliable than one from the usual
            // encoding.
            const uint32_t told = unicode && !(named && has_name && unicode_of_glyph(ctx, wanted))
                                      ? character_of_text(unicode->text_of(std::array{static_cast<uint8_t>(code)}))
                                      : 0;
            const auto character_of_code = [&] { return told || !has_name ? told : unicode_of_glyph(ctx, wanted); };
            uint32_t shown = 0;
            // Once the program is lost, its codes have lost their meaning as well, so the
            // character from the map finds the glyph. In all other cases name and code decide.
            if (face)
                shown = told && has_lost_program ? face->glyph_of_unicode(ctx, told)
                                                 : glyph_of(static_cast<uint32_t>(code), wanted, named);
            // The space stands for having nothing to complain about: the glyph was found, the
            // program is embedded, or nothing tells what the code means. Being blank, it keeps
            // such codes from being counted as missing.
            const uint32_t character = !embedded && !shown && (told || has_name) ? character_of_code() : ' ';
            // An ordinary figure does as well as one in the old style.
            if (const uint32_t plain = face ? plain_form(character) : 0)
                shown = face->glyph_of_unicode(ctx, plain);
            const bool missing = !shown && !pdf_is_blank(character);
            // An accent that the substitute lacks costs no more than itself.
            if (const uint32_t letter = missing && face ? letter_without_accents(character) : 0)
                shown = face->glyph_of_unicode(ctx, letter);
            pdf_glyph& glyph = data.simple[static_cast<size_t>(code)];
            glyph = {shown, 0, 1};
            // Looking at a glyph takes time, so embedded fonts aren't asked without need.
            const bool known = embedded && has_widths;
            // The program's own width is needed if the document has none, or to fit a substitute's
            // glyph to the document's width.
            const float own = drawn && !known ? drawn->advance(glyph.glyph) / drawn->units_per_em() : 0;
            glyph.advance = own;
            if (has_widths) {
                // Widths are given in thousandths, so 600 becomes 0.6. has_width tells a width
                // that the document really gives from MissingWidth.
                glyph.advance = widths.of(code) / 1000;
                glyph.has_width = widths.has(code);
                if (!embedded && glyph.glyph)
                    glyph.stretch = stretch_to(glyph.advance, own);
            }
            // `missing` was settled before the accent was dropped. A letter that is shown without
            // its accent therefore still counts as missing.
            glyph.missing = missing;
            if (has_lost_letters)
                replace_lost_letter(data, glyph, character_of_code());
        }
        return rip_status::ok;
    }

    // Another font shows the letters that damage has taken from this one.
    void replace_lost_letter(pdf_font_data& data, pdf_glyph& glyph, uint32_t character) {
        // Glyphs whose outline still has points are kept. The others may be empty because of the
        // damage, which is why known blanks are sorted out first.
        const glyph_shape* own = glyph.glyph ? face->outline(glyph.glyph) : nullptr;
        if (!character || pdf_is_blank(character) || (own && !own->points.empty()) || ctx->params.block_font_fallback)
            return;
        // The replacement font is searched for when the first lost letter turns up, then kept for
        // the other codes of this font.
        if (!stand_in)
            stand_in = substitute_font(ctx, describe(), false);
        const uint32_t found = stand_in ? stand_in.known->glyph_of_unicode(ctx, character) : 0;
        if (!found)
            return;
        if (!data.fallback) {
            data.fallback = {ctx, font_record_new(ctx, font_type::type1)};
            if (!data.fallback)
                return;
            // The record counts as a user of the program, so the count goes up along with the
            // assignment.
            data.fallback->program = stand_in.drawn;
            ++stand_in.drawn->uses;
            data.fallback->unit = 1 / stand_in.drawn->units_per_em();
        }
        glyph.glyph = found;
        glyph.stretch = stretch_to(glyph.advance, stand_in.drawn->advance(found) / stand_in.drawn->units_per_em());
        // This number is one of the fallback's program. Without the mark it would pick an
        // unrelated glyph from the embedded font.
        glyph.from_fallback = true;
    }

    // `named`: the document says which names the codes have.
    void read_encoding(encoding& names, bool& named) {
        const ps_holder given(ctx, get(font, "Encoding"_n));
        const encoding* base = nullptr;
        // Files name encodings of letters also for symbol fonts that have no letters. Their own codes are meant.
        const bool has_letters = embedded || !is_symbol() || !face || face->glyph_named("A");
        // Called for the entry itself and, if that is a dictionary, for its BaseEncoding. A name
        // that stands for a known encoding also counts as the document naming its codes.
        const auto standard = [&](ps_value which) {
            if (which.is_name() && has_letters)
                base = encoding_named(ctx, which);
            named |= base != nullptr;
        };
        standard(given.get());
        // An array stands for the usual encoding. What that doesn't find keeps the code that the font itself has for
        // it. The glyphs of Type 3 fonts have nothing but names, so they get that encoding also when theirs is missing.
        const bool is_missing = !given.get().is_name() && !ps_is_dict(given.get());
        if ((ps_is_array(given.get()) || (procedures && is_missing)) && has_letters)
            base = encoding_named(ctx, "StandardEncoding"_n);
        const ps_dict* details = ps_is_dict(given.get()) ? given.get().as<ps_dict>() : nullptr;
        if (details) {
            const ps_holder which(ctx, get(details, "BaseEncoding"_n));
            standard(which.get());
        }
        // Without a named encoding, an embedded or symbolic font goes by its own codes. An
        // ordinary font that is replaced needs names, because its own program can't be asked.
        const bool own_codes = !base && (embedded || flags & font_description::symbolic || is_symbol());
        if (!base && !own_codes)
            base = encoding_named(ctx, "StandardEncoding"_n);
        // For programs that aren't sfnt files the built-in encoding supplies the names. `named`
        // stays false for these, as they come from the font and not from the document.
        if (base)
            names = *base;
        else if (face && !face->is_sfnt())
            names = encoding_of_face(ctx, *face);
        else
            names.fill(ps_no_value); // the program knows
        if (!details)
            return;
        const ps_holder differences(ctx, get(details, "Differences"_n));
        if (!ps_is_array(differences.get()))
            return;
        // Who shows the text finds the budget spent.
        const uint64_t count = differences.get().as<ps_array>()->length;
        static_cast<void>(rip_spend(ctx, count * platform::work_budget::per_mark));
        // A number sets the code, and each name takes the current code and moves on to the next.
        // [65 /A /B 97 /a] names 65, 66 and 97. Names outside 0 to 255 are counted but not stored,
        // and items of other kinds are passed over.
        int64_t code = 0;
        for (ps_value item : *differences.get().as<ps_array>()) {
            const ps_holder v(ctx, pdf_resolve(ctx, doc, item));
            if (!ps_get_integer(v.get(), &code) && v.get().is_name()) {
                if (code >= 0 && code < 256)
                    names[static_cast<size_t>(code)] = v.get();
                ++code;
                named = true;
            }
        }
    }
    bool is_symbol() const {
        return name.find("Symbol") != std::string_view::npos || name.find("Dingbats") != std::string_view::npos;
    }

    // Needs a `face`. In programs that aren't sfnt files names lead to glyphs directly. In sfnt
    // files the character tables differ in what they are indexed by, so the most fitting way is
    // tried first and the other one after it.
    uint32_t glyph_of(uint32_t code, ps_value glyph, bool named) {
        if (!face->is_sfnt()) {
            const uint32_t found = by_name(glyph);
            return found || named ? found : face->glyph_of_builtin_code(code); // glyphs may have no names
        }
        // Subsets with PostScript outlines may still have the character table of the whole font. The names are sure.
        if (embedded && face->cff() && face->has_glyph_names() && glyph != ".notdef"_n)
            if (const uint32_t found = glyph == ps_no_value ? face->glyph_of_builtin_code(code)
                                                            : face->glyph_named(ps_name_chars(ctx, glyph)))
                return found;
        // A table of characters and names for the codes say more than the flag, which many writers always set.
        const bool tells_characters = named && face->has_charmap(3, 1);
        // The flag is overruled when the document names the codes and the font has a table of
        // Unicode characters.
        const bool symbolic = flags & font_description::symbolic && !tells_characters;
        const auto by_symbol = [&](uint32_t map_encoding) -> uint32_t {
            const cmap_entry* symbols = face->tables()->find_cmap(3, map_encoding);
            return symbols ? tt_cmap_symbol_lookup(symbols->table, code) : 0;
        };
        // The table for symbols comes first, then the Macintosh one, each asked with the bare
        // code.
        const auto by_code = [&]() -> uint32_t {
            const uint32_t found = by_symbol(0);
            return found ? found : face->glyph_of_code(1, 0, code);
        };
        const encoding* const usual_names = encoding_named(ctx, "WinAnsiEncoding"_n);
        const ps_value usual_name = usual_names ? (*usual_names)[code] : ".notdef"_n;
        // Falls back to the usual name of a code only if characters can be looked up reliably.
        // Otherwise a code without a name yields 0, and the search goes on by code.
        const auto by_names = [&]() -> uint32_t {
            if (glyph != ps_no_value)
                return by_character(glyph);
            // Differences without a base leave this code out.
            return tells_characters ? by_character(usual_name) : 0;
        };
        uint32_t found = symbolic || !named ? by_code() : by_names();
        // A character that the font's own table of characters lacks isn't there. Its code would find another one.
        if (!found && tells_characters && character_of(glyph == ps_no_value ? usual_name : glyph))
            return 0;
        // Now the way that wasn't taken first gets its turn.
        if (!found)
            found = symbolic || !named ? by_names() : by_code();
        if (!found && (!named || glyph == ps_no_value)) // neither symbols nor names: characters of the usual encoding
            found = by_character(usual_name);
        // At last comes the code itself, in a table that is meant for characters.
        if (!found && glyph == ps_no_value)
            for (const uint32_t candidate :
                 {by_symbol(1), face->glyph_of_code(0, 3, code), face->glyph_of_code(0, 0, code)})
                found = std::max(found, candidate);
        return found;
    }
    // The name itself comes first. Failing that, the character that it means may lead to a glyph
    // that the font has under another name.
    uint32_t by_name(ps_value glyph) {
        if (glyph == ".notdef"_n)
            return 0;
        const std::string_view chars = ps_name_chars(ctx, glyph);
        if (const uint32_t found = face->glyph_named(chars))
            return found;
        const uint32_t character = character_of(glyph);
        return character ? face->glyph_of_unicode(ctx, character) : 0;
    }
    // Returns the character that shows what a glyph's name tells, or 0. A font that lacks a ligature such as f_i by
    // this name may have it as a character, and shows at least its first letter.
    uint32_t character_of(ps_value glyph) {
        if (const uint32_t character = unicode_of_glyph(ctx, glyph))
            return character;
        const std::string_view chars = ps_name_chars(ctx, glyph);
        // A name with joints must give more characters than it has underscores. "f_f_i" has two
        // and gives three characters, which become U+FB03 if the font has it and a plain f
        // otherwise. A name without underscores gives no text here and ends with 0.
        const auto joints = std::ranges::count(chars, '_');
        const std::u16string text = joints ? text_of_glyph_name(ctx, chars) : std::u16string();
        if (std::ssize(text) <= joints) // Not all of its parts are characters.
            return 0;
        const uint32_t ligature = character_of_text(text);
        return ligature && face->glyph_of_unicode(ctx, ligature) ? ligature : text[0];
    }
    uint32_t by_character(ps_value glyph) {
        if (glyph == ".notdef"_n)
            return 0;
        // A name such as a.sc or f_i is a variant or a ligature, and only the font knows which glyph that is.
        if (const std::string_view chars = ps_name_chars(ctx, glyph); chars.find_first_of("._") != chars.npos)
            if (const uint32_t found = face->glyph_named(chars))
                return found;
        const uint32_t character = character_of(glyph);
        if (const uint32_t found = character ? face->glyph_of_code(3, 1, character) : 0)
            return found;
        // The place of a name in the Macintosh encoding is its code in that table: /A stands at
        // 65, so code 65 is looked up. This finds glyphs in fonts that have no table of Unicode
        // characters.
        if (face->has_charmap(1, 0))
            if (const encoding* mac = encoding_named(ctx, "MacRomanEncoding"_n))
                if (const auto at = std::find(mac->begin(), mac->end(), glyph); at != mac->end())
                    if (const uint32_t found = face->glyph_of_code(1, 0, static_cast<uint32_t>(at - mac->begin())))
                        return found;
        return by_name(glyph);
    }

    // ----- Type 0

    rip_status load_composite(pdf_font_data& data) {
        const ps_holder map(ctx, get(font, "Encoding"_n));
        if (map.get().is_name()) {
            data.codes = code_map_named(ctx, ps_name_chars(ctx, map.get()));
            // The name is kept only if the map was really found, so that it never describes the
            // Identity-H that takes its place below.
            data.cmap_name = data.codes ? ps_name_chars(ctx, map.get()) : "";
        } else if (pdf_is_stream(map.get())) {
            data.codes = read_code_map(map.get());
            data.cmap_name = data.codes ? text_of(map.get().as<pdf_stream>()->dictionary, "CMapName"_n) : "";
        }
        if (!data.codes) {
            // An embedded map that can't be read is a loss in the file. An unknown name is not
            // counted as one, though both cases go on with codes taken as CIDs.
            incomplete |= !map.get().is_name() && ps_dict_get(font, "Encoding"_n) != ps_no_value;
            data.codes = code_map_named(ctx, "Identity-H");
        }
        if (!data.codes)
            return rip_status::invalidfont;

        const ps_holder to_glyph(ctx, get(described, "CIDToGIDMap"_n));
        // The name Identity gives no bytes, which pdf_glyph_of_cid() reads as glyph numbers equal
        // to CIDs. Only an entry that should have had bytes makes an embedded font incomplete.
        data.cid_to_gid = stream_bytes(to_glyph.get());
        if (embedded && data.cid_to_gid.empty() && !to_glyph.get().is_name() && !to_glyph.get().is_null())
            incomplete |= ps_dict_get(described, "CIDToGIDMap"_n) != ps_no_value;

        data.default_width = number_of(described, "DW"_n, 1000) / 1000;
        read_widths("W"_n, std::array{data.default_width}, data.widths);
        // The document meant to give widths but they can't be found. The default for all glyphs
        // would spoil the text, so next() takes the advances of the embedded program.
        data.has_own_widths = embedded && data.widths.ranges.empty() && is_lost(described, "W"_n, ps_is_array);
        const ps_holder usual(ctx, get(described, "DW2"_n));
        if (float v[2]; pdf_get_numbers(ctx, doc, usual.get(), v)) {
            data.default_vertical[0] = v[0] / 1000;
            data.default_vertical[1] = v[1] / 1000;
        }
        // The usual values stand in the order advance, origin across, origin up. They replace
        // whatever isn't a number in W2, and next() reads its ranges in the same order.
        if (data.codes->vertical)
            read_widths("W2"_n, std::array{data.default_vertical[1], data.default_width / 2, data.default_vertical[0]},
                        data.vertical);
        return rip_status::ok;
    }

    // Reads an embedded CMap and those that it builds on. Its dictionary tells the next one, which may be a stream,
    // too. The text repeats only the name, which then is that of no usual CMap.
    std::shared_ptr<const code_map> read_code_map(ps_value stream, int depth = 0) {
        constexpr int most_parents = 8; // CMaps may name each other.
        // A parent is sought first as a stream in the dictionary, then by the name in the text,
        // then by the name in the dictionary. If one was asked for but none is found, the font
        // counts as incomplete, and the map goes on without it.
        const auto find_parent = [&](std::string_view named) -> std::shared_ptr<const code_map> {
            if (depth == most_parents)
                return nullptr;
            const ps_holder given(ctx, get(stream.as<pdf_stream>()->dictionary, "UseCMap"_n));
            std::shared_ptr<const code_map> parent;
            if (pdf_is_stream(given.get()))
                parent = read_code_map(given.get(), depth + 1);
            if (!parent)
                parent = code_map_named(ctx, named);
            if (!parent && given.get().is_name())
                parent = code_map_named(ctx, ps_name_chars(ctx, given.get()));
            incomplete |= !parent && (!named.empty() || given.get().is_name() || pdf_is_stream(given.get()));
            return parent;
        };
        const std::vector<uint8_t> text = stream_bytes(stream);
        std::shared_ptr<const code_map> map =
            code_map::read({reinterpret_cast<const char*>(text.data()), text.size()}, find_parent);
        // Each of thousands of fonts may name the same stream.
        const bool fits = !map || mem_keep(ctx, map->cids.size() * sizeof(code_map::range));
        return fits ? map : nullptr;
    }

    // The list has first [w ...] or first last w, where w is as many numbers as are usual. Whatever is no number takes
    // the usual one's place.
    void read_widths(ps_value key, std::span<const float> usual, pdf_cid_widths& widths) {
        const size_t n = usual.size();
        const ps_holder list(ctx, get(described, key));
        if (!ps_is_array(list.get()))
            return;
        // Numbers gather here until an entry is complete. With one width each, [3 [500 600] 10 20
        // 700] gives 0.5 to CID 3 and 0.6 to CID 4, then 0.7 to CIDs 10 to 20. For vertical
        // metrics n is 3, and a full entry of the second form has five numbers.
        std::vector<float> before;
        for (ps_value item : *list.get().as<ps_array>()) {
            const ps_holder v(ctx, pdf_resolve(ctx, doc, item));
            if (ps_is_array(v.get()) && !before.empty()) {
                const auto* values = v.get().as<ps_array>();
                // The number right before the array is its first CID. The limits keep a wild
                // number from leaving the 16 bits of CIDs.
                auto cid = static_cast<uint32_t>(std::clamp(before.back(), 0.0F, 65535.0F));
                // A group at the end that has fewer than n values is ignored.
                for (size_t i = 0; i + n <= values->length; i += n, ++cid) {
                    pdf_cid_widths::range range{cid, cid, {}};
                    for (size_t k = 0; k < n; ++k) {
                        const ps_holder width(ctx, pdf_resolve(ctx, doc, values->items[i + k]));
                        range.values[k] = number(width.get(), usual[k] * 1000) / 1000;
                    }
                    widths.ranges.push_back(range);
                }
                before.clear();
                continue;
            }
            // The first two places are CIDs and get 0 for anything that is no number. The places
            // after them get the usual value, scaled back to thousandths to match the numbers
            // beside it.
            before.push_back(number(v.get(), before.size() < 2 ? 0 : usual[before.size() - 2] * 1000));
            if (before.size() < 2 + n)
                continue;
            const auto cid = [&](size_t i) { return static_cast<uint32_t>(std::clamp(before[i], 0.0F, 65535.0F)); };
            pdf_cid_widths::range range{cid(0), cid(1), {}};
            for (size_t k = 0; k < n; ++k)
                range.values[k] = before[2 + k] / 1000;
            widths.ranges.push_back(range);
            before.clear();
        }
        // find() searches by halves, so the ranges must be sorted and free of overlaps before
        // anybody asks for a width.
        widths.finish();
    }

    // Reads the font's ToUnicode entry, once for all fonts that share it.
    std::shared_ptr<const code_map> read_unicode_map(ps_value given) {
        if (!pdf_is_stream(given))
            return nullptr;
        // The raw entry tells the object number, since the resolved stream no longer does. A
        // stream without a number is read for this font alone.
        const int32_t number = number_of_reference(ps_dict_get(font, "ToUnicode"_n));
        if (const auto known = doc->unicode_maps.find(number); known != doc->unicode_maps.end())
            return known->second;
        const std::vector<uint8_t> text = stream_bytes(given);
        // A ToUnicode map gets no parent here: whatever other map it names is answered with null.
        auto map = code_map::read({reinterpret_cast<const char*>(text.data()), text.size()},
                                  [](std::string_view) { return nullptr; });
        if (!map && !text.empty())
            rip_warn(ctx, "Failed to interpret ToUnicode stream object " + std::to_string(number));
        if (map && number >= 0)
            doc->unicode_maps.emplace(number, map);
        return map;
    }

    // The characters of a string or a name; empty for any other entry.
    std::string text_of(ps_dict* dict, ps_value key) {
        const ps_holder entry(ctx, get(dict, key));
        if (ps_is_string(entry.get()))
            return std::string(entry.get().as<ps_string>()->text());
        return entry.get().is_name() ? std::string(ps_name_chars(ctx, entry.get())) : "";
    }

    void read_collection(pdf_font_data& data) {
        const ps_holder info(ctx, get(described, "CIDSystemInfo"_n));
        if (!ps_is_dict(info.get()))
            return;
        auto* entries = info.get().as<ps_dict>();
        data.registry = text_of(entries, "Registry"_n);
        data.ordering = text_of(entries, "Ordering"_n);
        // The limits keep the conversion to an integer within range for any number in the file.
        data.supplement = static_cast<int32_t>(std::clamp(number_of(entries, "Supplement"_n, 0), 0.0F, 65535.0F));
    }

    // Decides how a substitute learns which characters the codes stand for.
    void find_characters(pdf_font_data& data) {
        // The sources are tried from the surest to the weakest: a known collection, a ToUnicode
        // map that has entries, the Identity names, for which codes are characters, and at last
        // the usual order of glyphs.
        data.unicode = code_map_of_collection(ctx, data.ordering);
        if (data.unicode) {
            data.characters = source_kind::collection;
            return;
        }
        // A host can switch off the use of ToUnicode here. Then the second and third source drop
        // out, and just the order of glyphs is left.
        const bool remaps = !ctx->capture || ctx->capture->remap_identity_fonts;
        const ps_holder given(ctx, remaps ? get(font, "ToUnicode"_n) : ps_no_value);
        data.unicode = read_unicode_map(given.get());
        if (data.unicode && !data.unicode->cids.empty()) {
            data.characters = source_kind::to_unicode;
        } else if (given.get() == "Identity-H"_n || given.get() == "Identity-V"_n) {
            data.characters = source_kind::codes;
        } else {
            const auto says = [this](auto... words) { return ((name.find(words) != std::string_view::npos) || ...); };
            // Fonts of these families are expected to have the usual order of glyphs. For others
            // the characters found this way are marked as guesses.
            data.guessed = !says("Arial", "Times", "Courier", "Verdana", "Tahoma", "Georgia", "Trebuchet");
        }
    }

    // ----- Type 3

    rip_status load_type3(pdf_font_data& data) {
        data.type3 = true;
        const ps_holder matrix(ctx, get(font, "FontMatrix"_n));
        // These values stay when the file gives no usable FontMatrix.
        float m[6] = {0.001F, 0, 0, 0.001F, 0, 0};
        static_cast<void>(pdf_get_numbers(ctx, doc, matrix.get(), m));
        data.matrix = {m[0], m[1], m[2], m[3], m[4], m[5]};
        data.char_procs = {ctx, get(font, "CharProcs"_n)};
        data.resources = {ctx, get(font, "Resources"_n)};
        if (!ps_is_dict(data.char_procs))
            return rip_status::invalidfont;
        RETURN_IF_FAILED(check_encoding());
        bool named = false;
        // The procedures are the font's own glyphs, so it counts as embedded. This must be set
        // before read_encoding(), which treats names differently for embedded fonts.
        embedded = true;
        incomplete =
            is_lost(font, "Encoding"_n, [](ps_value v) { return v.is_name() || ps_is_dict(v) || ps_is_array(v); });
        read_encoding(data.names, named);
        const simple_widths widths(*this);
        // The glyph of a code is the code itself, whose name leads to the procedure. Widths are in
        // the font's own units, so a width of 500 becomes 0.5 with the usual matrix.
        for (int code = 0; code < 256; ++code)
            data.simple[static_cast<size_t>(code)] = {static_cast<uint32_t>(code), widths.of(code) * data.matrix.a, 1};
        return rip_status::ok;
    }

    rip_context* ctx;
    pdf_document* doc;
    ps_dict* font;
    // The font as the page names it, a reference or a dictionary. Answers from PostScript are
    // found by it, and its number goes into the question.
    ps_value source;
    ps_holder descendant, held_descriptor;
    ps_dict *described = nullptr, *descriptor = nullptr; // A composite font is described by its descendant.
    int32_t flags = 0;
    std::string_view name;
    face_program* face = nullptr; // tells the glyphs of names and codes; borrowed
    bool composite = false, procedures = false, embedded = false, damaged = false;
    bool incomplete = false; // An object that the font needs is missing, or is none of its kind.
    bool has_damaged_data = false;
    // The font for letters lost from an embedded program. It stays empty until
    // replace_lost_letter() needs it.
    substitute_faces stand_in;
};

} // namespace

static std::u16string characters_of(rip_context* ctx, pdf_document* doc, const pdf_font_data& font,
                                    std::span<const uint8_t> code) {
    // The map is loaded when text is first asked for. A null result is remembered as well, so a
    // font without a map isn't examined again for each character.
    if (!font.to_unicode) {
        const ps_holder dict(ctx, pdf_resolve(ctx, doc, font.source));
        font.to_unicode = ps_is_dict(dict.get())
                              ? font_loader(ctx, doc, dict.get().as<ps_dict>(), ps_null).load_to_unicode()
                              : nullptr;
    }
    if (const std::shared_ptr<const code_map>& map = *font.to_unicode)
        if (std::u16string text = map->text_of(code); !text.empty())
            return text;
    // Without the map, a simple font has the names of its glyphs to tell the text, and a composite
    // one its CIDs, if they belong to a known collection. If these fail too, the text is empty.
    if (!font.codes) {
        const ps_value name = font.names[code[0]];
        return name.is_name() ? text_of_glyph_name(ctx, ps_name_chars(ctx, name)) : std::u16string();
    }
    const std::shared_ptr<const code_map> collection = code_map_of_collection(ctx, font.ordering);
    const uint32_t cid = collection ? font.codes->next(code).cid : 0;
    // The collection's map takes CIDs as two bytes, the high one first.
    const uint8_t bytes[] = {static_cast<uint8_t>(cid >> 8), static_cast<uint8_t>(cid)};
    return cid ? collection->text_of(bytes) : std::u16string();
}

std::string pdf_text_of(rip_context* ctx, pdf_document* doc, const pdf_font_data& font, std::span<const uint8_t> code) {
    std::string bytes;
    // The result is UTF-16 with the high byte first and no mark at its start, so that A becomes 00
    // 41.
    for (const char16_t unit : characters_of(ctx, doc, font, code))
        bytes += {static_cast<char>(unit >> 8), static_cast<char>(unit)};
    return bytes;
}

// Returns the font if it has been loaded, borrowed, and ps_no_value otherwise.
static ps_value loaded_font(const pdf_document& doc, ps_value font) {
    // Fonts with an object number are shared throughout the document. Those written directly into
    // a page's resources are known by the address of their dictionary.
    if (pdf_is_ref(font)) {
        const auto known = doc.fonts.find(pdf_ref_number(font));
        return known == doc.fonts.end() ? ps_no_value : known->second.get();
    }
    const auto known = font.is_object() ? doc.page_fonts.find(font.object()) : doc.page_fonts.end();
    return known == doc.page_fonts.end() ? ps_no_value : known->second.get();
}

// The caller gets a reference of its own, whether the font was just loaded or known before. Errors
// come back as the value and aren't stored, so a font that failed is tried again next time.
ps_value pdf_font_load(rip_context* ctx, pdf_document* doc, ps_value font) {
    if (const ps_value known = loaded_font(*doc, font); known != ps_no_value)
        return ps_ref(known);
    const ps_holder dict(ctx, pdf_resolve(ctx, doc, font));
    // The entry may already hold a loaded font instead of a dictionary.
    if (dict.get().is_object(type_pdf_font))
        return ps_ref(dict.get());
    if (!ps_is_dict(dict.get()))
        return dict.get().is_error() ? dict.get() : ps_value(rip_status::invalidfont);
    const ps_value loaded = font_loader(ctx, doc, dict.get().as<ps_dict>(), font).load();
    if (loaded.is_error())
        return loaded;
    if (pdf_is_ref(font)) {
        doc->fonts.emplace(pdf_ref_number(font), ps_share(ctx, loaded));
    } else {
        // Each form of a page may bring a large font of its own.
        constexpr size_t most_page_fonts = 50;
        if (doc->page_fonts.size() >= most_page_fonts)
            doc->page_fonts.clear();
        // The loaded font holds this dictionary as its source. The address therefore can't pass to
        // another dictionary while the entry exists.
        doc->page_fonts.emplace(font.object(), ps_share(ctx, loaded));
    }
    return loaded;
}

// A font that is already loaded needs no answer any more, so ps_no_value is returned for it as
// well as for anything that isn't a dictionary.
ps_value pdf_font_question(rip_context* ctx, pdf_document* doc, ps_value font) {
    if (loaded_font(*doc, font) != ps_no_value)
        return ps_no_value;
    const ps_holder dict(ctx, pdf_resolve(ctx, doc, font));
    return ps_is_dict(dict.get()) ? font_loader(ctx, doc, dict.get().as<ps_dict>(), font).question() : ps_no_value;
}

ps_value pdf_font_stand_in(rip_context* ctx, pdf_document* doc, ps_value name) {
    constexpr int32_t number = 0; // of no object
    // Helvetica alone is kept between calls and gets an encoding of its own. Other names are
    // loaded anew each time from a dictionary that has nothing but the name.
    const bool usual = name == "Helvetica"_n;
    if (const auto known = doc->fonts.find(number); usual && known != doc->fonts.end())
        return ps_ref(known->second.get());
    ps_dict* dict = ps_dict_new(ctx, 2, attr_global);
    if (!dict)
        return rip_status::VMerror;
    const ps_holder held(ctx, dict);
    RETURN_IF_FAILED(ps_dict_put(ctx, dict, "BaseFont"_n, name));
    if (usual)
        RETURN_IF_FAILED(ps_dict_put(ctx, dict, "Encoding"_n, "WinAnsiEncoding"_n));
    // The dictionary serves as its own source, since there is no object in the file that it came
    // from.
    const ps_value loaded = font_loader(ctx, doc, dict, dict).load();
    if (usual && !loaded.is_error())
        doc->fonts.emplace(number, ps_share(ctx, loaded));
    return loaded;
}

// After a page: what its end takes from the VM goes, and all fonts when there are many.
void pdf_font_cache_purge(pdf_exec_state& state) {
    constexpr size_t most_fonts = 200;
    auto& fonts = state.document->fonts;
    // This is decided before anything is erased. The count shrinks during the loop, but either all
    // fonts go or just those that can't outlive the page.
    const bool all = fonts.size() > most_fonts;
    std::erase_if(fonts, [&](const auto& item) {
        const pdf_font_data& font = *item.second.get().template as<pdf_font>()->data;
        return all || font.type3 || font.shown_by;
    });
    state.document->page_fonts.clear();
    // Fonts had to go first, as they hold references to programs and maps. A count of 1 now means
    // that nobody but the document is left.
    std::erase_if(state.document->programs, [](const auto& item) { return item.second.face->uses == 1; });
    std::erase_if(state.document->unicode_maps, [](const auto& item) { return item.second.use_count() == 1; });
    // Answers are values from PostScript that don't outlast the page. Fonts that are still to be
    // loaded will be asked for again.
    state.document->font_answers.clear();
}

} // namespace rip
