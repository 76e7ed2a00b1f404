// The values in the dictionaries of annotations as plain records, and back. References are followed everywhere.
#pragma once

#include "drunvexa/annotation.h"
#include "drunvexa/pdfdoc/filespecreader.h"
#include "drunvexa/pdfpagespace.h"

#include "dom/paint/domcolor.h"

#include <span>

namespace DrunVexa {

// Without a value: it isn't a finite number, or an array of nothing else.
std::optional<double> readNumber(const shared_ptr<IPDFObject>& value, const PDFResolver& resolve);
std::optional<std::vector<double>> readNumbers(const shared_ptr<IPDFObject>& value, const PDFResolver& resolve);
shared_ptr<IPDFArray> makeRealArray(std::span<const double> numbers);
shared_ptr<IPDFArray> makeRectArray(const DIZ::Rect& rect); // of one that is in the page's own space

// Of 1, 3 or 4 components. Null for other counts.
shared_ptr<DIZ::IDOMColor> createDeviceColor(DIZ::IEDLClassFactory* factory, std::span<const double> components);
shared_ptr<DIZ::IDOMColor> readColor(DIZ::IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                     const PDFResolver& resolve);
bool isDeviceColor(const DIZ::IDOMColor& color);
shared_ptr<IPDFArray>
makeColorArray(const DIZ::IDOMColor& color); // throws errBadArguments unless it is a device colour

// In the page's units.
struct CPDFBorder {
    double width = 1;
    CBorderStyle::eBorderStyle style = CBorderStyle::eSolid;
    std::vector<double> dashes; // of the dashed style
    double horizontalCornerRadius = 0, verticalCornerRadius = 0;
};
// From /BS, else /Border; without a value when the annotation has neither. Malformed dashes give a width of 0.
std::optional<CPDFBorder> readBorder(const IPDFDictionary& annotation, const PDFResolver& resolve);
shared_ptr<IPDFDictionary> makeBorderStyleDictionary(DIZ::IEDLClassFactory* factory, const CPDFBorder& border);
shared_ptr<IPDFArray> makeBorderArray(const CPDFBorder& border);

// What a widget's /MK says of its rotation, colours and captions.
struct CPDFWidgetLook {
    int32_t rotation = 0;
    shared_ptr<DIZ::IDOMColor> borderColor, backgroundColor;
    CEDLString normalCaption, rolloverCaption, alternateCaption;
};
CPDFWidgetLook readWidgetLook(DIZ::IEDLClassFactory* factory, const IPDFDictionary& characteristics,
                              const PDFResolver& resolve);
// Without the entries that have their defaults.
shared_ptr<IPDFDictionary> makeWidgetLookDictionary(DIZ::IEDLClassFactory* factory, const CPDFWidgetLook& look);

} // namespace DrunVexa
