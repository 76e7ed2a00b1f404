// The points and lengths that the kinds of annotations keep in the page model's units. Each record is read from the
// annotation's dictionary once, and written into the copies that are made for output. Malformed entries throw
// errUndefined.
#pragma once

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"

namespace DrunVexa {

// An annotation's dictionary on a page.
struct CPlacedDictionary {
    IPDFDictionary& dictionary;
    PDFResolver resolve;
    CPDFPageSpace space;
    DIZ::Point origin; // the top left corner of its rectangle
};

struct CNoGeometry {
    void read(const CPlacedDictionary&) {}
    void write(const CPlacedDictionary&) const {}
    void turn(const DIZ::Matrix&) {}
};

struct CQuadGeometry {
    std::vector<CQuadPoint> quads;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix& matrix);
};

struct CLineGeometry {
    DIZ::Point start, end;
    float leaderLength = 0, leaderExtension = 0, leaderOffset = 0;
    DIZ::PointTmpl<float> captionOffset;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix& matrix);
};

struct CPolyGeometry {
    std::vector<DIZ::Point> vertices;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix& matrix);
};

struct CInkGeometry {
    IInkAnnotation::InkList strokes;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix& matrix);
};

struct CInsetGeometry {
    CRectDifferences differences;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix&) {}
};

struct CFreeTextGeometry : CInsetGeometry {
    std::vector<DIZ::Point> callout;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
};

// ----- what all kinds have

// Throws errInvalidAnnotation when there is none.
DIZ::Rect readAnnotationRect(const CPlacedDictionary& from);
CBorderStyle readBorderStyle(const CPlacedDictionary& from);
void checkBorderStyle(const CBorderStyle& border); // throws errBadArguments
void writeBorderStyle(DIZ::IEDLClassFactory* factory, const CPlacedDictionary& to, const CBorderStyle& border,
                      IAnnotation::eAnnotationType type);
// Turns a box of this size clockwise, and moves it back to the origin. Throws errBadArguments for other angles than 90,
// 180 and 270.
DIZ::Matrix rotationMatrix(uint16_t degrees, double width, double height);

} // namespace DrunVexa
