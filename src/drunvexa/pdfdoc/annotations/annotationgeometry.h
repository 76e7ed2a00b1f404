// These records hold the points and lengths of the kinds of annotations, in the page model's units. Each is read from
// the annotation's dictionary once, and written into the copies that are made for output. Malformed entries throw
// errUndefined.
#pragma once

#include "drunvexa/pdfdoc/annotations/annotationvalues.h"

#include <map>

namespace DrunVexa {

// This is an annotation's dictionary together with what is needed to convert its coordinates.
struct CPlacedDictionary {
    IPDFDictionary& dictionary;
    PDFResolver resolve;
    CPDFPageSpace space;
    DIZ::Point origin; // The annotation's points count from here, the top left corner of its rectangle.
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

// These quadrilaterals lie around text. One that no page could hold is damaged, and left out.
struct CTextQuadGeometry : CQuadGeometry {
    void read(const CPlacedDictionary& from);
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
    void turn(const DIZ::Matrix& matrix);
};

struct CFreeTextGeometry : CInsetGeometry {
    std::vector<DIZ::Point> callout;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix& matrix);
};

// An annotation that breaks the rules of its kind has these. What can be read of its points and lengths follows the
// page, and the rest stays in the dictionary as it is. Nothing throws.
struct CLooseGeometry {
    std::map<CEDLString, std::vector<DIZ::Point>> points;
    std::map<CEDLString, std::vector<double>> lengthLists;
    std::map<CEDLString, double> lengths;
    IInkAnnotation::InkList strokes;

    void read(const CPlacedDictionary& from);
    void write(const CPlacedDictionary& to) const;
    void turn(const DIZ::Matrix& matrix);
};

// ----- what all kinds have

// It throws errInvalidAnnotation if the dictionary has no /Rect.
DIZ::Rect readAnnotationRect(const CPlacedDictionary& from);
CBorderStyle readBorderStyle(const CPlacedDictionary& from);
// It throws errBadArguments for an unknown style, a negative length, or dashes that add up to nothing.
void checkBorderStyle(const CBorderStyle& border);
void writeBorderStyle(DIZ::IEDLClassFactory* factory, const CPlacedDictionary& to, const CBorderStyle& border,
                      IAnnotation::eAnnotationType type);
// Returns the matrix that turns a box of this size clockwise and moves it back to the origin. Angles other than 90, 180
// and 270 throw errBadArguments.
DIZ::Matrix rotationMatrix(uint16_t degrees, double width, double height);

// Takes the arguments of IAnnotation::create, which refuses an annotation whose own points are malformed. Here it only
// offers what all markup annotations or links have.
shared_ptr<IAnnotation> createMalformedAnnotation(DIZ::IEDLClassFactory* factory,
                                                  const shared_ptr<DIZ::IDOMCatalog>& catalog,
                                                  const shared_ptr<IPDFObjectStore>& store, const DIZ::Rect& mediaBox,
                                                  double userUnit);

} // namespace DrunVexa
