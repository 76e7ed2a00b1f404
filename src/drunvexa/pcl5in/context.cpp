/*
 * Turns the PJL header into a job's configuration and builds the context from it, together with
 * copies of the permanent fonts and macros. Settings that can't be used fall back to defaults
 * instead of stopping the job. An error that doesn't stop the job is stored by pcl5_refuse as an
 * exception, while an abort is thrown at once.
 */
#include "drunvexa/pcl5in/context.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/pcl5in/fontcommands.h"
#include "drunvexa/printjob/pjlparser.h"

#include <charconv>

namespace DrunVexa::pcl5 {

namespace {

struct PjlSymbolSet {
    std::string_view name;
    int32_t value;
};

constexpr PjlSymbolSet pjlSymbolSets[] = {
    {"PC8", symbolSetValue(10, 'U')},     {"ROMAN8", symbolSetValue(8, 'U')},  {"ROMAN9", symbolSetValue(4, 'U')},
    {"ISOL1", symbolSetValue(0, 'N')},    {"ISOL2", symbolSetValue(2, 'N')},   {"ISOL5", symbolSetValue(5, 'N')},
    {"ISOL6", symbolSetValue(6, 'N')},    {"ISOL9", symbolSetValue(9, 'N')},   {"PC775", symbolSetValue(26, 'U')},
    {"PC8DN", symbolSetValue(11, 'U')},   {"PC850", symbolSetValue(12, 'U')},  {"PC852", symbolSetValue(17, 'U')},
    {"PC858", symbolSetValue(13, 'U')},   {"PC8TK", symbolSetValue(9, 'T')},   {"PC1004", symbolSetValue(9, 'J')},
    {"WINL1", symbolSetValue(19, 'U')},   {"WINL2", symbolSetValue(9, 'E')},   {"WINL5", symbolSetValue(5, 'T')},
    {"WINBALT", symbolSetValue(19, 'L')}, {"DESKTOP", symbolSetValue(7, 'J')}, {"PSTEXT", symbolSetValue(10, 'J')},
    {"LEGAL", symbolSetValue(1, 'U')},    {"ISO4", symbolSetValue(1, 'E')},    {"ISO6", symbolSetValue(0, 'U')},
    {"ISO11", symbolSetValue(0, 'S')},    {"ISO15", symbolSetValue(0, 'I')},   {"ISO17", symbolSetValue(2, 'S')},
    {"ISO21", symbolSetValue(1, 'G')},    {"ISO60", symbolSetValue(0, 'D')},   {"ISO69", symbolSetValue(1, 'F')},
    {"WIN30", symbolSetValue(9, 'U')},    {"MCTEXT", symbolSetValue(12, 'J')},
};

// On failure from_chars leaves the number alone, so a missing or unreadable setting gives the
// fallback. Text behind a number is ignored: "12pt" gives 12. The last check is for "inf" and
// "nan", which from_chars accepts.
double getNumber(const CPjlParser& pjl, const CEDLString& name, double fallback) {
    const CEDLString text = pjl.getSetting(name).value_or("");
    double number = fallback;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return std::isfinite(number) ? number : fallback;
}

} // namespace

PCL5Config PCL5Config::fromPjl(const CPjlParser& pjl) {
    PCL5Config config;
    config.pageSetup = Pcl5PageSetup::fromPjl(pjl);
    // "0" and negative numbers count as one copy without an error; "two" gives one copy and the
    // error.
    if (const std::optional<CEDLString> text = pjl.getSetting("COPIES")) {
        const std::optional<int32_t> copies = parseInteger(*text);
        config.pageSetup.copies = std::max(copies.value_or(1), 1);
        if (!copies)
            config.headerError = "Invalid integer in setpagedevice";
    }
    // The range is checked before the cast, because converting a double that doesn't fit the
    // integer type is undefined.
    if (const double number = getNumber(pjl, "FONTNUMBER", 0); number > 0 && number <= UINT16_MAX)
        config.fontNumber = uint32_t(number);
    config.darkCourier = pjl.isSetTo("COURIER", "DARK");
    config.pitch = getNumber(pjl, "PITCH", config.pitch);
    config.pointSize = getNumber(pjl, "PTSIZE", config.pointSize);
    if (const double mode = getNumber(pjl, "LINETERMINATION", 0); mode >= 0 && mode <= LineTermination::lastMode)
        config.lineTermination = LineTermination::fromMode(int32_t(mode));
    // A name that isn't in the table leaves the default symbol set.
    for (const PjlSymbolSet& set : pjlSymbolSets)
        if (pjl.isSetTo("SYMSET", set.name))
            config.symbolSet = set.value;
    return config;
}

// Members are initialised in the order of their declaration, so config must stay declared ahead of
// device and fonts, which are built from it.
PCL5Context::PCL5Context(const shared_ptr<CDrunVexa>& root, CJobReader reader, const PCL5Config& jobConfig,
                         const PermanentResources& resources)
    : config(jobConfig), jobReader(std::move(reader)), device(root, config.pageSetup, config.mediaSizeResolver),
      fonts(root, config.darkCourier ? eCourier::dark : eCourier::regular) {
    pcl5_print_state_create(*this);
    if (!config.headerError.empty())
        pcl5_refuse(*this, config.headerError);
    fonts.restorePermanentFonts(resources.fonts);
    // The callback keeps this context's address, which stays valid as a context can't be copied or
    // moved. Restoring the permanent fonts doesn't call it, since it is set only afterwards.
    fonts.setFontChangeCallback([this](const IPcl5UnderlyingFont* deleted) { pcl5_fonts_changed(*this, deleted); });
    macros.restorePermanent(resources.macros);
    if (config.startsInHpgl2)
        insertHpgl2Start();
}

// ESC %1B enters HP-GL/2 with the pen at the PCL cursor, and IN initialises the plotter.
void PCL5Context::insertHpgl2Start() { jobReader.insert("\x1b%1BIN;"); }

PermanentResources PCL5Context::getPermanentResources() const {
    return {fonts.getPermanentFonts(), macros.getPermanent()};
}

std::string PCL5Context::getLastBytes(size_t count) const {
    // With the data starting at 0 and the reader at 10, a request for 20 bytes gives 10. The
    // position is the job's even while a macro runs.
    const int64_t end = jobReader.tell(), start = std::max(end - int64_t(count), jobReader.getData()->getStart());
    std::string bytes(size_t(end - start), '\0');
    bytes.resize(jobReader.getData()->readAt(start, {reinterpret_cast<uint8_t*>(bytes.data()), bytes.size()}));
    return bytes;
}

void PCL5Context::checkAbort() const {
    if (config.abort && config.abort->isAborted())
        DIZ::throwError(DIZ::errAborted);
}

void pcl5_refuse(PCL5Context& context, std::string_view text, DIZ::ErrorSite site) {
    if (context.refusal)
        return;
    // Throwing and catching at once turns the error into an exception_ptr that carries the job's
    // position, while the caller carries on.
    try {
        DIZ::throwError(site, text, context.jobReader.tell());
    } catch (const DIZ::IEDLError&) {
        context.refusal = std::current_exception();
    }
}

} // namespace DrunVexa::pcl5
