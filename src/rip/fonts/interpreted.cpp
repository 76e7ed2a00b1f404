/*
 * Turns fonts that exist only as PostScript state into face programs that own their bytes. A Type
 * 1 program is run in a throwaway interpreter, the font that it leaves in the font directory there
 * is looked up, and its charstrings are exported one by one into a new CFF font. A font dictionary
 * that is already at hand goes straight to the export, and a TrueType one has its file data
 * copied. Dictionaries found in the throwaway instance are borrowed from it and must not be used
 * after it has ended.
 */
#include "rip/fonts/interpreted.h"

#include "rip/fonts/description.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/entries.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/romfs.h"

namespace rip {
namespace {

// Ends the instance. An interrupt would not do, because a program can catch it and go on.
struct expiry_frame {
    static ps_value run(cont_frame&) { return rip_status::expired; }
};

class sandbox {
public:
    sandbox() : ctx(rip_instance_new(configure, this)) {
        static const fs_device devices[] = {rom_device("%lib%"),
                                            rom_device("%font%"),
                                            rom_device("%resource%"),
                                            {.name = "%ram%", .mount = ram_mount},
                                            {.name = "%temp%", .mount = ram_mount},
                                            {}};
        if (ctx && rip_start(ctx, devices) != 0)
            rip_instance_destroy(&ctx);
    }
    ~sandbox() { rip_instance_destroy(&ctx); }
    // The configuration keeps a pointer to this object as its host, and the poll counts through
    // it, so the object must stay where it was made.
    sandbox(const sandbox&) = delete;
    sandbox& operator=(const sandbox&) = delete;

    // The job stays open afterwards, with all that the program has defined. False: the instance has ended.
    bool run(std::span<const uint8_t> program) {
        // The newline goes first because its result tells whether there is a live instance to
        // store the file in. The program must not be empty, since its first byte is read below.
        if (!feed("\n") || !store(program))
            return false;
        // A first byte of 0x80 marks the segments of a PFB file, whose headers the filter removes.
        // The program runs from a file because Type 1 fonts go on reading from currentfile through
        // eexec. With stopped, a font that was defined before an error can still be found.
        const bool in_segments = program[0] == 0x80;
        return feed(std::string("{ (%ram%font) (r) file ") + (in_segments ? "/PFBDecode filter " : "") +
                    "cvx exec } stopped\n");
    }

    // Measures all glyphs of a font, for which its own OtherSubrs have to run. The program keeps what they return.
    void run_own_procedures(const ps_dict* font) {
        // The null device keeps the glyphs from painting anything. When glyphshow fails it leaves
        // the glyph's name behind, so that is popped and the loop goes on with the next glyph.
        if (font_of_dict(font)->record->program->calls_postscript && !failed(ps_push_ref(ctx, ps_value(font))))
            feed("dup setfont gsave nulldevice /CharStrings get "
                 "{ pop 0 0 moveto { glyphshow } stopped { pop } if } forall grestore\n");
    }

    rip_context* ctx;

private:
    // Some eight million steps: a font of 60,000 glyphs takes fewer. They are counted, not timed, so that a
    // busy machine draws the same page. If each of them fills a long string, they still end within seconds.
    static constexpr int most_polls = 1 << 17;

    static void configure(rip_config& config, void* self) {
        config.host = self;
        config.message = config.error_output = [](rip_context*, const char*, size_t) {};
        config.start_file = [](rip_context*) { return "%lib%init.ps"; };
        config.reserve_size = [] { return uint64_t{128} << 20; };
        config.poll = [](rip_context* running) {
            if (rip_instance_alive(running) && ++static_cast<sandbox*>(running->config->host)->polls > most_polls)
                ps_push_frame<expiry_frame>(running, 0, "@timeout"_n);
        };
    }

    // The result tells only whether the instance still lives, not whether the PostScript ran
    // without an error.
    bool feed(std::string_view text) {
        if (ctx)
            rip_feed(ctx, text.data(), text.size());
        return rip_instance_alive(ctx);
    }

    bool store(std::span<const uint8_t> program) {
        const ps_holder file(ctx, ps_file_open(ctx, "%ram%font", mode_write | mode_create));
        const std::string_view bytes(reinterpret_cast<const char*>(program.data()), program.size());
        return ps_is_file(file.get()) && !failed(ps_file_write(ctx, ps_as_file(file.get()), bytes)) &&
               !failed(ps_file_close(ctx, ps_as_file(file.get()), false));
    }

    // This is never reset, so startup, the font program and the measuring of its glyphs share one
    // allowance.
    int polls = 0;
};

// Takes the job's Type 1 font with the wanted name, or else the first one met in the directory.
// Fonts that didn't come from the job are passed over, or one of the engine's own could be taken
// for the result.
const ps_dict* defined_font(rip_context* ctx, std::string_view name) {
    const ps_dict* found = nullptr;
    for (const dict_entry& entry : *ctx->font_directory) {
        const font_instance* font =
            entry.used() && ps_is_dict(entry.value) ? font_of_dict(entry.value.as<ps_dict>()) : nullptr;
        if (!font || font->record->type != font_type::type1 || !font->record->program->from_job)
            continue;
        if (!found || (entry.key.is_name() && ps_name_chars(ctx, entry.key) == name))
            found = entry.value.as<ps_dict>();
    }
    return found;
}

byte_buffer as_cff(rip_context* ctx, const ps_dict* dict) {
    const font_instance* font = font_of_dict(dict);
    glyph_program& program = *font->record->program;
    const ps_dict* glyphs = font_dict_entry(dict, "CharStrings"_n);
    if (!glyphs)
        return {};
    cff_build result = program.describe(ctx)->font;
    result.top.font_matrix = font->matrix;
    constexpr uint8_t endchar = 14;
    // CFF needs .notdef as glyph 0. This one draws nothing, and stays if the font has none or its
    // own can't be exported.
    result.glyphs = {{".notdef", 0, 0, {endchar}}};
    for (const dict_entry& entry : *glyphs) {
        if (!entry.used() || !entry.key.is_name())
            continue;
        // An integer in CharStrings is itself the glyph number; for other values the number is
        // made from the glyph's name.
        const uint32_t number =
            entry.value.is_int() ? static_cast<uint32_t>(entry.value.integer()) : glyph_of_charstring(entry.key);
        exported_glyph glyph;
        if (!program.export_glyph(ctx, number, glyph))
            continue;
        if (entry.key == ".notdef"_n)
            result.glyphs[0].charstring = std::move(glyph.data);
        else
            result.glyphs.push_back({std::string(ps_name_chars(ctx, entry.key)), 0, 0, std::move(glyph.data)});
    }
    copy_encoding(ctx, *font->record, result);
    // A font with nothing but .notdef counts as empty.
    return result.glyphs.size() > 1 ? cff_assemble(result) : byte_buffer();
}

} // namespace

// The dictionary must belong to a defined font, because its record is used without a test.
face_program* font_of_dictionary(rip_context* ctx, const ps_dict* font) {
    const font_record& record = *font_of_dict(font)->record;
    if (record.type == font_type::type1)
        return face_program::open(as_cff(ctx, font));
    const auto* face = dynamic_cast<const face_program*>(record.program);
    if (!face || record.type != font_type::truetype)
        return nullptr;
    return face_program::open({face->data().begin(), face->data().end()});
}

face_program* font_of_postscript(std::span<const uint8_t> program, std::string_view name) {
    if (program.empty())
        return nullptr;
    sandbox instance;
    const ps_dict* font = instance.run(program) ? defined_font(instance.ctx, name) : nullptr;
    if (!font)
        return nullptr;
    instance.run_own_procedures(font);
    return instance.ctx ? font_of_dictionary(instance.ctx, font) : nullptr;
}

} // namespace rip
