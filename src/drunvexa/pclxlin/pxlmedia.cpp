/*
 * Finds page sizes by media code or name, reads a job's media settings from PJL, and turns media
 * settings into ticket features for a page. One table serves both lookups, and
 * readJobMediaSettings and buildPageMetadata share CPxlMediaSettings as their common form. A media
 * source or destination of zero means that none is set, and buildPageMetadata then leaves the
 * feature out.
 */
#include "drunvexa/pclxlin/pxlmedia.h"

#include "drunvexa/printjob/pjlparser.h"
#include "drunvexa/printjob/tickets.h"

#include "controller/text/numbertext.h"

#include <charconv>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Sizes are in units of 1/96 inch, so letter is 816 by 1056 and A4 about 793.7 by 1122.5.
constexpr CPxlMediaSize inches(double width, double height) { return {width * 96, height * 96}; }
constexpr CPxlMediaSize millimetres(double width, double height) { return inches(width / 25.4, height / 25.4); }

// Each size is upright, with the width as the shorter side. Names must be in lower case, since
// they are compared exactly. Code 13 has no row and so gives no size.
constexpr struct {
    int32_t code;
    std::string_view name, otherName;
    CPxlMediaSize size;
} mediaRows[] = {
    {0, "letter", "letter", inches(8.5, 11)},
    {1, "legal", "legal", inches(8.5, 14)},
    {2, "a4", "a4", millimetres(210, 297)},
    {3, "exec", "executive", inches(7.25, 10.5)},
    {4, "ledger", "ledger", inches(11, 17)},
    {5, "a3", "a3", millimetres(297, 420)},
    {6, "com10envelope", "com10", inches(4.125, 9.5)},
    {7, "monarchenvelope", "monarch", inches(3.875, 7.5)},
    {8, "c5envelope", "c5", millimetres(162, 229)},
    {9, "dlenvelope", "dl", millimetres(110, 220)},
    {10, "b4", "jis b4", millimetres(257, 364)},
    {11, "jb5", "jis b5", millimetres(183, 257)},
    {12, "b5envelope", "b5 env", millimetres(176, 250)},
    {14, "jpostcard", "jpost", millimetres(100, 148)},
    {15, "jdoublepostcard", "jpostd", millimetres(148, 200)},
    {16, "a5", "a5", millimetres(148, 210)},
    {17, "a6", "a6", millimetres(105, 148)},
    {18, "jb6", "jis b6", millimetres(128, 182)},
};

constexpr uint8_t autoSelectSource = 1, manualFeedSource = 2;

// Source 3 is the first named tray, 7 the last, and 8 becomes ExternalTray1. Zero would come out
// as Manual, so the caller must leave it out.
CTicketFeature makeInputBinFeature(uint8_t source) {
    constexpr const char* trays[] = {"MultiPurposeTray", "UpperCassette", "LowerCassette", "EnvelopeTray",
                                     "ThirdCassette"};
    const CTicketName feature = CTicketName::keyword("PageInputBin");
    if (source <= manualFeedSource)
        return {feature, CTicketName::keyword(source == autoSelectSource ? "AutoSelect" : "Manual")};
    const size_t tray = source - manualFeedSource - 1u;
    if (tray < std::size(trays))
        return {feature, CTicketName::own(trays[tray])};
    return {feature, CTicketName::own("ExternalTray" + std::to_string(tray - std::size(trays) + 1))};
}

// The destination must be at least 1, because the index into the bins is one less. Destinations 1
// to 4 have names, and 5 becomes ExternalBin1.
CTicketFeature makeOutputBinFeature(uint8_t destination) {
    constexpr struct {
        const char *name, *feedFace;
    } bins[] = {
        {"FaceDownBin", "FaceDown"}, {"FaceUpBin", "FaceUp"}, {"JobOffsetBin", nullptr}, {"UnspecifiedBin4", nullptr}};
    const CTicketName feature = CTicketName::keyword("PageOutputBin");
    if (destination > std::size(bins))
        return {feature, CTicketName::own("ExternalBin" + std::to_string(destination - std::size(bins)))};
    const auto& bin = bins[destination - 1];
    if (!bin.feedFace)
        return {feature, CTicketName::own(bin.name)};
    return {feature, CTicketName::own(bin.name), CTicketName::keyword(bin.feedFace)};
}

} // namespace

// The code is compared at its full 64 bits, so a large value can't wrap round to that of a row.
std::optional<CPxlMediaSize> mediaSizeForCode(int64_t code) {
    for (const auto& row : mediaRows) {
        if (row.code == code)
            return row.size;
    }
    return std::nullopt;
}

std::optional<CPxlMediaSize> mediaSizeForName(const CEDLString& lowerCaseName) {
    for (const auto& row : mediaRows) {
        if (row.name == lowerCaseName || row.otherName == lowerCaseName)
            return row.size;
    }
    return std::nullopt;
}

CPxlMediaSettings readJobMediaSettings(const CPjlParser& pjl) {
    CPxlMediaSettings media;
    CEDLString paper = pjl.getSetting("PAPER").value_or("");
    stringToLower(paper);
    media.size = mediaSizeForName(paper).value_or(media.size);
    if (pjl.getSetting("ORIENTATION") == "LANDSCAPE")
        media.orientation = ePxlOrientation::landscape;
    const CEDLString copies = pjl.getSetting("COPIES").value_or("");
    // If the text doesn't start with a number, or the number is too large for an int, from_chars
    // leaves the count as it was. Text such as 0 or -3 does parse, and the next line raises it to
    // 1.
    std::from_chars(copies.data(), copies.data() + copies.size(), media.copies);
    media.copies = std::max(media.copies, 1);
    media.duplex = pjl.isSetTo("DUPLEX", "ON");
    media.jobBindsShortEdge = pjl.isSetTo("BINDING", "SHORTEDGE");
    if (pjl.isSetTo("MANUALFEED", "ON"))
        media.mediaSource = manualFeedSource;
    return media;
}

shared_ptr<CPageLevelMetadata> buildPageMetadata(const shared_ptr<IDrunVexa>& root, const CPxlMediaSettings& media) {
    // The page's own binding goes before the job's. Vertical binding follows the long edge of an
    // upright page but the short edge of a landscape one, so the short edge is meant when both
    // flags are equal.
    const bool shortEdge =
        media.verticalBinding ? *media.verticalBinding == media.isLandscape() : media.jobBindsShortEdge;
    std::vector<CTicketFeature> features{makePageDuplexFeature(media.duplex, shortEdge)};
    // An unset forcedBackSide equals neither true nor false, so it adds no feature.
    if (media.duplex && media.forcedBackSide == true)
        features.push_back({CTicketName::own("PageForceBackSide"), CTicketName::own("ForceBackSide")});
    if (media.duplex && media.forcedBackSide == false)
        features.push_back({CTicketName::keyword("PageForceFrontSide"), CTicketName::keyword("ForceFrontSide")});
    if (media.mediaSource)
        features.push_back(makeInputBinFeature(media.mediaSource));
    if (media.mediaDestination)
        features.push_back(makeOutputBinFeature(media.mediaDestination));
    features.push_back({CTicketName::own("PageXLMediaType"), CTicketName::own(media.mediaType)});
    const CPxlMediaSize size = media.getPageSize();
    return makeJobPageMetadata(root, size.width, size.height, media.copies, features);
}

} // namespace DrunVexa
