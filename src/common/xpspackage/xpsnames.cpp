/*
 * Builds the names that differ between XPS and OpenXPS from one base URI for each flavour, and
 * hands out shared sets of names by reference.
 */
#include "common/xpspackage/xpsnames.h"

namespace DIZ {

namespace {

// The base must not end in a slash, as the suffixes bring their own: "v1.0" at its end gives a
// startPart ending in "v1.0/fixedrepresentation".
XPSFlavour makeFlavour(const CEDLString& base) {
    return {
        .documentNamespace = dizInternName(base),
        .resourceKeyNamespace = dizInternName(base + "/resourcedictionary-key"),
        .documentStructure = dizInternName(base + "/documentstructure"),
        .signatureDefinitions = dizInternName(base + "/signature-definitions"),
        .storyFragments = dizInternName(base + "/story-fragments"),
        .startPart = dizInternName(base + "/fixedrepresentation"),
        .requiredResource = dizInternName(base + "/required-resource"),
        .printTicket = dizInternName(base + "/printticket"),
        .annotations = dizInternName(base + "/annotations"),
    };
}

} // namespace

// The first call makes both sets, whichever is asked for.
const XPSFlavour& xpsFlavour(bool openXps) {
    static const XPSFlavour xps = makeFlavour("http://schemas.microsoft.com/xps/2005/06");
    static const XPSFlavour open = makeFlavour("http://schemas.openxps.org/oxps/v1.0");
    return openXps ? open : xps;
}

const XPSNames& xpsNames() {
    static const XPSNames names;
    return names;
}

} // namespace DIZ
