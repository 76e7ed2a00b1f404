/*
 * Turns a halftone object into the PostScript text that sets it up. getHalftoneSetup finds the
 * concrete type by a chain of casts, checks that most kinds fit the number of colorants, and picks
 * a writer: type 1 dictionaries for spot screens, type 3 for thresholds, and type 5 around one of
 * these for each colorant. install then wraps the dictionary in the operators that store it and
 * make it current. Error diffusion goes another way and sets user parameters without a dictionary.
 */
#include "drun/halftones.h"

#include "drun/druninstance.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"

#include <cmath>
#include <functional>

using namespace DrunVexa;

namespace DIZ {

namespace {

using Colorants = std::vector<CEDLString>;

constexpr size_t longestThresholdArray = 65535; // that of a PostScript string

CEDLString realText(float value) {
    // Infinity and NaN would be printed as words, which PostScript takes for names instead of
    // numbers.
    if (!std::isfinite(value))
        throwError(errBadArguments);
    // The largest float needs 39 digits, a point, six decimals, a sign and the end mark, 48 bytes
    // in all.
    char text[64];
    dizSnprintf(text, sizeof text, "%f", double(value));
    return text;
}

CEDLString spotDictionary(float frequency, float angle) {
    return "<< /HalftoneType 1 /Frequency " + realText(frequency) + " /Angle " + realText(angle) +
           " /SpotFunction { systemdict /defaultspot get exec } bind >>\n";
}

CEDLString thresholdDictionary(uint32_t width, uint32_t height, const std::vector<uint8_t>& thresholds) {
    if (thresholds.size() > longestThresholdArray)
        throwError(errGeneral, "Threshold halftone array size exceeds 65535");
    // The product is taken in 64 bits, because 65536 by 65536 would be 0 in 32. An empty array is
    // refused by itself, since 0 by 0 would match it.
    if (thresholds.empty() || thresholds.size() != uint64_t(width) * height)
        throwError(errGeneral, "Threshold halftone array size does not match its width and height");
    return "<< /HalftoneType 3 /Width " + std::to_string(width) + " /Height " + std::to_string(height) +
           " /Thresholds <" + hexEncode(CEDLString(thresholds.begin(), thresholds.end())) + "> >>\n";
}

// Other colorants are screened like red, or like black.
CEDLString colorDictionary(const Colorants& colorants, size_t screens,
                           const std::function<CEDLString(size_t)>& getScreen) {
    if (colorants.size() == 1)
        throwError(errGeneral, "Color spot halftone provided when rendering to mono");
    if (screens != colorants.size())
        throwError(errGeneral, "Incorrect number of angles in color spot halftone for rendering target");
    CEDLString text = "<< /HalftoneType 5\n";
    for (size_t i = 0; i < screens; ++i)
        text += "/" + colorants[i] + " " + getScreen(i);
    // The default is one more copy of a screen, so three colorants give four dictionaries.
    return text + "/Default " + getScreen(screens == 3 ? 0 : 3) + ">>\n";
}

// The user parameter is written even when it is false, so that it doesn't stay true from an
// earlier halftone.
CEDLString install(const CEDLString& dictionary, bool fullResolutionForImageFlattening = false) {
    return "userdict /TSCHalftone " + dictionary + "put userdict /TSCHalftone get sethalftone\n" +
           "<< /UseFullResolutionForImageFlattening " + (fullResolutionForImageFlattening ? "true" : "false") +
           " >> setuserparams\n";
}

void requireGray(const Colorants& colorants,
                 const char* complaint = "Simple spot halftone provided when rendering to color") {
    if (colorants.size() != 1)
        throwError(errGeneral, complaint);
}

CEDLString errorDiffusionSetup(const CEDSHalftone& halftone) {
    if (halftone.dropSizes < 1 || halftone.dropSizes > 8)
        throwError(errGeneral, "EDS drop sizes out of range");
    CEDLString weights;
    // to_string takes the byte as a number: 65 is written as 65 and not as the letter A.
    for (const uint8_t weight : halftone.weights)
        weights += std::to_string(weight) + " ";
    return "<< /EDSParams << /DropSizes " + std::to_string(halftone.dropSizes) + " /WeightRows " +
           std::to_string(halftone.weightRows) + " /WeightColumns " + std::to_string(halftone.weightColumns) +
           " /PixelColumn " + std::to_string(halftone.pixelColumn) + " /Weights [ " + weights + "] /Denominator " +
           std::to_string(halftone.denominator) + " /UseSerpentine " + (halftone.serpentine ? "1" : "0") +
           " /Perturbation " + realText(halftone.perturbation) + " >> >> setuserparams\n";
}

} // namespace

CEDLString getHalftoneSetup(const IHalftone& halftone, const Colorants& colorants) {
    if (const auto* spot = dynamic_cast<const CSpotHalftone*>(&halftone)) {
        requireGray(colorants);
        // A single screen has a fixed angle of 45 degrees, while colour screens bring their own.
        return install(spotDictionary(spot->frequency, 45), spot->fullResolutionForImageFlattening);
    }
    if (const auto* spots = dynamic_cast<const CColorSpotHalftone*>(&halftone)) {
        const auto getScreen = [spots](size_t i) { return spotDictionary(spots->frequency, spots->angles[i]); };
        return install(colorDictionary(colorants, spots->angles.size(), getScreen),
                       spots->fullResolutionForImageFlattening);
    }
    if (const auto* array = dynamic_cast<const CThresholdArrayHalftone*>(&halftone)) {
        requireGray(colorants);
        return install(thresholdDictionary(array->width, array->height, array->thresholds));
    }
    if (const auto* arrays = dynamic_cast<const CColorThresholdArrayHalftone*>(&halftone)) {
        // Each colorant's array is checked against the common width and height when its screen is
        // written.
        const auto getScreen = [arrays](size_t i) {
            return thresholdDictionary(arrays->width, arrays->height, arrays->thresholds[i]);
        };
        return install(colorDictionary(colorants, arrays->thresholds.size(), getScreen));
    }
    if (const auto* plain = dynamic_cast<const CThresholdHalftone*>(&halftone)) {
        requireGray(colorants, "Threshold halftone provided when rendering to color");
        // The 256 equal values fill a 16 by 16 cell, which passes the size check, so all dots of
        // the cell switch at the same level.
        return install(thresholdDictionary(16, 16, std::vector<uint8_t>(256, plain->threshold))) + "<< /Threshold " +
               std::to_string(plain->threshold) + " >> setuserparams\n";
    }
    if (const auto* diffusion = dynamic_cast<const CEDSHalftone*>(&halftone))
        return errorDiffusionSetup(*diffusion);
    throwError(errGeneral, "Unknown halftone type!");
}

} // namespace DIZ
