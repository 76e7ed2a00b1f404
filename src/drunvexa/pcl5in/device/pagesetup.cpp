/*
 * Works out which sheet a page is printed on and how the printer handles it. A setup begins with
 * the settings of the PJL header, which fromPjl reads, and takeSheetOfRoll can then replace its
 * size by a custom one. From the setup, selectSheet finds the measures in points, by table or by
 * resolver, and buildPageMetadata turns setup and sheet into the page's ticket features. The only
 * shared data are constant tables, whose names must be in lower case because settings are lowered
 * before the search.
 */
#include "drunvexa/pcl5in/device/pagesetup.h"

#include "drunvexa/printjob/jobsettings.h"
#include "drunvexa/printjob/tickets.h"

#include "controller/text/textencoding.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// In dots of 1/300 inch these are 75 and 60, 71 and 59, and 59.
constexpr Pcl5Offsets inchOffset{18, 14.4}, metricOffset{17.04, 14.16}, narrowOffset{14.16, 14.16};

// A code may have several rows, so that a size can have several names, as with executive and exec.
// A search by code takes the first, so such rows should agree on the sheet.
struct PageSizeEntry {
    int32_t code;
    std::string_view pjlName; // It may be empty.
    Pcl5Sheet sheet;
};

// Of two sizes with one length the first is chosen.
constexpr PageSizeEntry pageSizes[] = {
    {2, "letter", {612, 792, inchOffset}},
    {pageSizeA4, "a4", {595.2755905511812, 841.8897637795276, metricOffset}},
    {3, "legal", {612, 1008, inchOffset}},
    {1, "executive", {522, 756, inchOffset}},
    {1, "exec", {522, 756, inchOffset}},
    {27, "a3", {841.68, 1190.4, metricOffset}},
    {102, "tabloid", {792, 1224, inchOffset}},
    {25, "a5", {420.96, 595.2, metricOffset}},
    {24, "a6", {298, 420, metricOffset}},
    {91, "c5", {459.21, 649.13, metricOffset}},
    {90, "dl", {311.81, 623.62, metricOffset}},
    {6, "ledger", {792, 1224, inchOffset}},
    {72, "ofuku", {419.53, 566.93, metricOffset}},
    {46, "jisb4", {727.2, 1029.6, narrowOffset}},
    {45, "jisb5", {518.4, 727.2, narrowOffset}},
};

// Printers differ in these, so they count only where there is no resolver; no page length chooses them.
constexpr PageSizeEntry specialSizes[] = {
    {80, "monarch", {279, 540, inchOffset}},
    {81, "com10", {297, 684, inchOffset}},
    {100, "b5", {498.9, 708.66, metricOffset}},
    {71, "jpost", {283.46, 419.53, metricOffset}},
    {10, "", {612, 936, inchOffset}}, // foolscap
    {15, "", {396, 612, inchOffset}}, // statement
    {78, "", {216, 360, inchOffset}}, // cards and photographs
    {74, "", {288, 432, inchOffset}},
    {122, "", {360, 504, inchOffset}},
    {75, "", {360, 576, inchOffset}},
    {73, "", {298, 420, metricOffset}},
    {65, "", {498.9, 708.66, metricOffset}},
    {92, "", {323.15, 459.21, metricOffset}}, // envelopes C6, Chou 3, Chou 4 and A2
    {110, "", {340.16, 666.14, metricOffset}},
    {111, "", {255.12, 581.1, metricOffset}},
    {109, "", {315, 414, inchOffset}},
};

// Returns the first match, or null. The field is a pointer to a member, so the same search serves
// codes and names. The result points into the table and stays valid as long as that does.
template<class T, class Field> const PageSizeEntry* findSize(std::span<const PageSizeEntry> table, T key, Field field) {
    const auto entry = std::ranges::find(table, key, field);
    return entry == table.end() ? nullptr : &*entry;
}

// The index is the media type's number. The number behind the last stands for every other name.
constexpr std::string_view mediaTypeNames[] = {"plain",    "bond",       "special",   "glossy",   "transparency",
                                               "recycled", "label",      "envelope",  "postcard", "thin",
                                               "thick",    "preprinted", "letterhead"};
// This is 13, one more than the number of letterhead. A new name at the end of the table moves it.
constexpr auto unlistedMediaType = int32_t(std::size(mediaTypeNames));

struct NamedNumber {
    std::string_view name;
    int32_t number;
};
constexpr NamedNumber paperSources[] = {{"autoselect", paperSourceAuto},
                                        {"bypass", 3},
                                        {"manualfeed", paperSourceManual},
                                        {"tray1", 1},
                                        {"tray2", 4},
                                        {"tray3", 5}};
constexpr NamedNumber outputBins[] = {{"auto", 0}, {"upper", 1}, {"lower", 2}, {"extra", 3}};

// A name that the table lacks, such as the empty one of a missing setting, leaves the number
// alone, so the setup's default stays.
void takeNumber(std::span<const NamedNumber> table, std::string_view name, int32_t& number) {
    if (const auto row = std::ranges::find(table, name, &NamedNumber::name); row != table.end())
        number = row->number;
}

// Changes ASCII letters only, so the result doesn't depend on the locale, and the bytes of other
// characters pass unchanged.
CEDLString toLowerCase(CEDLString text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z')
            c = char(c - 'A' + 'a');
    return text;
}

// Manual feed and automatic choice have keywords of their own; another source is named by its
// number and not by its PJL name. The header's tray2 has the number 4 and so becomes Tray4.
CTicketName getInputBinName(int32_t paperSource) {
    if (paperSource == paperSourceManual)
        return CTicketName::keyword("Manual");
    if (paperSource == paperSourceAuto)
        return CTicketName::keyword("AutoSelect");
    return CTicketName::own("Tray" + std::to_string(paperSource));
}

} // namespace

// Number 12 gives letterhead, 13 an empty name, as it stands for no particular one, and 20 the
// name 20. A negative number would index outside the table.
Pcl5MediaType Pcl5MediaType::fromNumber(int32_t number) {
    if (number < unlistedMediaType)
        return {number, CEDLString(mediaTypeNames[number])};
    return {number, number == unlistedMediaType ? CEDLString() : std::to_string(number)};
}

Pcl5MediaType Pcl5MediaType::fromName(const CEDLString& name) {
    // An empty optional compares as less than 0, so text that isn't a number and negative numbers
    // both go on to the search by name.
    if (const std::optional<int32_t> number = parseInteger(name); number >= 0)
        return fromNumber(*number);
    // A search without a match ends at the table's length, which is just unlistedMediaType. The
    // name is kept as it was given: Bond gets the number 1 but not the table's spelling.
    return {int32_t(std::ranges::find(mediaTypeNames, toLowerCase(name)) - std::begin(mediaTypeNames)), name};
}

Pcl5PageSetup Pcl5PageSetup::fromPjl(const CPjlParser& pjl) {
    const auto setting = [&](const char* name) { return toLowerCase(pjl.getSetting(name).value_or("")); };
    Pcl5PageSetup setup;
    setup.tumble = pjl.isSetTo("BINDING", "SHORTEDGE");
    setup.duplex = pjl.isSetTo("DUPLEX", "ON");
    takeNumber(paperSources, setting("MEDIASOURCE"), setup.paperSource);
    // This comes after MEDIASOURCE, so manual feed wins over a tray that the header names as well.
    if (pjl.isSetTo("MANUALFEED", "ON"))
        setup.paperSource = paperSourceManual;
    if (const CEDLString name = setting("MEDIATYPE"); !name.empty())
        setup.mediaType = Pcl5MediaType::fromName(name);
    if (pjl.isSetTo("ORIENTATION", "LANDSCAPE"))
        setup.orientation = eOrientation::landscape;
    takeNumber(outputBins, setting("OUTBIN"), setup.outputBin);

    const CEDLString paper = setting("PAPER");
    // Without a paper name isSizeChosen stays false, which marks A4 as a mere default. The test
    // also keeps an empty name from matching the rows of specialSizes that have none.
    if (paper.empty())
        return setup;
    setup.isSizeChosen = true;
    if (const PageSizeEntry* entry = findSize(pageSizes, paper, &PageSizeEntry::pjlName))
        setup.pageSize = entry->code;
    else if (const PageSizeEntry* special = findSize(specialSizes, paper, &PageSizeEntry::pjlName))
        setup.pageSize = special->code;
    else if (paper == "custom")
        setup.pageSize = pageSizeCustom;
    return setup;
}

void Pcl5PageSetup::takeSheetOfRoll(const CPjlParser& pjl) {
    // A missing setting or one that isn't an integer counts as 0, and the test below then leaves
    // the setup as it was. Both sides must lie between 1 and 1,440,000 decipoints.
    const auto getSide = [&](const char* name) { return parseInteger(pjl.getSetting(name).value_or("")).value_or(0); };
    const int32_t width = getSide("PAPERWIDTH"), height = getSide("PAPERLENGTH");
    if (std::min(width, height) <= 0 || std::max(width, height) > longestCustomSide)
        return;
    pageSize = pageSizeCustom;
    isSizeChosen = true;
    customWidth = width;
    customHeight = height;
}

int32_t findPageSizeByLength(double length, eOrientation orientation) {
    // False sorts before true, so sheets with enough room come first, and among them the one with
    // the least to spare. Upright, a length of 800 passes over letter with its 792 and takes A4.
    // For 1300 no sheet is long enough, and the nearest is tabloid with 1224, which precedes
    // ledger.
    const auto rank = [&](const PageSizeEntry& entry) {
        const double own = isLandscape(orientation) ? entry.sheet.width : entry.sheet.height;
        return std::pair(own < length, std::abs(own - length));
    };
    return std::ranges::min(pageSizes, {}, rank).code;
}

// The order of the steps matters: the common sizes are fixed, and a resolver is asked only about
// codes that pageSizes lacks. If there is one, specialSizes isn't consulted.
Pcl5Sheet selectSheet(const Pcl5PageSetup& setup, const Pcl5Sheet& current, IMediaSizeResolver* resolver) {
    if (setup.pageSize < 0)
        return current;
    if (setup.pageSize == pageSizeCustom)
        return {setup.customWidth / 10.0, setup.customHeight / 10.0, inchOffset};
    if (const PageSizeEntry* entry = findSize(pageSizes, setup.pageSize, &PageSizeEntry::code))
        return entry->sheet;
    if (!resolver) {
        const PageSizeEntry* special = findSize(specialSizes, setup.pageSize, &PageSizeEntry::code);
        return special ? special->sheet : current;
    }
    // The resolver starts from the current size, so the sheet keeps its measures if it changes
    // neither value.
    double width = current.width * pointsToPageUnits, height = current.height * pointsToPageUnits;
    resolver->resolve(PValue(setup.pageSize), width, height);
    constexpr double largestSide = 96 * 10000; // its internal units fit 32 bits with room to spare
    // The condition is put as a negation so that a NaN, which fails every comparison, is turned
    // down too.
    if (!(width > 0 && height > 0 && width <= largestSide && height <= largestSide))
        return current;
    // The resolver gives only width and height, so the offsets of the current sheet carry over.
    return {width / pointsToPageUnits, height / pointsToPageUnits, current.offsets};
}

shared_ptr<CPageLevelMetadata> buildPageMetadata(const shared_ptr<IDrunVexa>& root, const Pcl5PageSetup& setup,
                                                 const Pcl5Sheet& sheet) {
    std::vector<CTicketFeature> features{makePageDuplexFeature(setup.duplex, setup.tumble),
                                         {CTicketName::keyword("PageInputBin"), getInputBinName(setup.paperSource)}};
    // Bin 0 is the header's auto and adds no feature.
    if (setup.outputBin != 0)
        features.push_back({CTicketName::keyword("PageOutputBin"),
                            CTicketName::own("Bin" + std::to_string(uint32_t(setup.outputBin)))});
    // A name that isn't text can only come from a job, so it has no number that could stand for it.
    if (dizIsValidUtf8(setup.mediaType.name))
        features.push_back({CTicketName::own("PagePCLMediaType"), CTicketName::own(setup.mediaType.name)});
    const shared_ptr<CPageLevelMetadata> metadata = makeJobPageMetadata(
        root, sheet.width * pointsToPageUnits, sheet.height * pointsToPageUnits, setup.copies, features);
    // The measures above are those of the upright sheet, so the rotation alone tells that the page
    // is landscape.
    if (isLandscape(setup.orientation))
        metadata->boxes.rotate = 90;
    return metadata;
}

} // namespace DrunVexa::pcl5
