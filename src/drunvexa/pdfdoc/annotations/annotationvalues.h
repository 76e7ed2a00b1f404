// These functions convert the values in annotation dictionaries to plain records, and back. They follow references
// everywhere.
#pragma once

#include "drunvexa/annotation.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfpagespace.h"

#include "dom/paint/domcolor.h"
#include "dom/resources/domresources.h"

#include <span>

namespace DrunVexa {

// These return no value unless the object is a finite number, or an array of nothing else.
std::optional<double> readNumber(const shared_ptr<IPDFObject>& value, const PDFResolver& resolve);
std::optional<std::vector<double>> readNumbers(const shared_ptr<IPDFObject>& value, const PDFResolver& resolve);
shared_ptr<IPDFArray> makeRealArray(std::span<const double> numbers);
// The rectangle is already in the page's user space.
shared_ptr<IPDFArray> makeRectArray(const DIZ::Rect& rect);

// The measures of a plan count from a point on the page, and its scales say what a unit of the page means. Returns a
// copy that says the same where the matrix leads.
shared_ptr<IPDFDictionary> moveMeasure(IPDFDictionary& measure, const DIZ::Matrix& matrix, const PDFResolver& resolve);

// One, three or four components give a grey, RGB or CMYK colour. Any other count gives null.
shared_ptr<DIZ::IDOMColor> createDeviceColor(DIZ::IEDLClassFactory* factory, std::span<const double> components);
shared_ptr<DIZ::IDOMColor> readColor(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                     const PDFResolver& resolve);
bool isDeviceColor(const DIZ::IDOMColor& color);
// It throws errBadArguments unless the colour is in a device space.
shared_ptr<IPDFArray> makeColorArray(const DIZ::IDOMColor& color);

// This is a border as PDF gives it, in the page's user space.
struct CPDFBorder {
    double width = 1;
    CBorderStyle::eBorderStyle style = CBorderStyle::eSolid;
    std::vector<double> dashes; // Only the dashed style has dashes.
    double horizontalCornerRadius = 0, verticalCornerRadius = 0;
};
// Reads /BS, or failing that /Border, and returns no value if the annotation has neither. Malformed dashes give a width
// of 0.
std::optional<CPDFBorder> readBorder(const IPDFDictionary& annotation, const PDFResolver& resolve);
shared_ptr<IPDFDictionary> makeBorderStyleDictionary(DIZ::IEDLClassFactory* factory, const CPDFBorder& border);
shared_ptr<IPDFArray> makeBorderArray(const CPDFBorder& border);

// This is what a widget's /MK dictionary says of its rotation, colours and captions.
struct CPDFWidgetLook {
    int32_t rotation = 0;
    shared_ptr<DIZ::IDOMColor> borderColor, backgroundColor;
    CEDLString normalCaption, rolloverCaption, alternateCaption;
};
CPDFWidgetLook readWidgetLook(DIZ::IEDLClassFactory* factory, const IPDFDictionary& characteristics,
                              const PDFResolver& resolve);
// Entries that have their default values are left out.
shared_ptr<IPDFDictionary> makeWidgetLookDictionary(DIZ::IEDLClassFactory* factory, const CPDFWidgetLook& look);

// Returns the samples and their format, for a file with a header, or no value where a number of the format is missing
// or impossible. An encoding that PDF doesn't know is none.
std::optional<DIZ::IDOMAudioFile::Data> readSoundStream(IPDFStream& sound, const PDFResolver& resolve);

} // namespace DrunVexa
