// The names that XPS and OpenXPS packages are read and written with. Those of print tickets are in domjobtk.h.
#pragma once

#include "common/support/dizname.h"

namespace DIZ {

// The namespaces and relationship types in which XPS and OpenXPS differ.
struct XPSFlavour {
    // Documents and their sequence declare this as their default namespace.
    DizName documentNamespace;
    // The Key attribute of a resource is in this namespace, not in that of the element around it.
    DizName resourceKeyNamespace;
    DizName documentStructure; // This is both a namespace and a relationship type.
    DizName signatureDefinitions;
    DizName storyFragments;

    // The package's own relationship of this type leads to the document sequence, which is where
    // both a reader and findReachableParts begin.
    DizName startPart;
    // This leads from a page to a font, image or other resource that it uses. It also keeps the
    // resource in the package, since finish drops parts that nothing leads to.
    DizName requiredResource;
    // A sequence, a document and a page can each have a print ticket of their own.
    DizName printTicket;
    // This is the standard's type. Our own part of annotations is found by
    // xpsrelationship::ownAnnotations instead.
    DizName annotations;
};
// While writing, take the flavour from CXPSPackage::getFlavour, so that the names of the two
// flavours don't mix in one package.
const XPSFlavour& xpsFlavour(bool openXps);

namespace xpsnamespace {
// This and the next three come from the packaging rules that both flavours share, so they aren't
// in XPSFlavour.
inline constexpr char contentTypes[] = "http://schemas.openxmlformats.org/package/2006/content-types";
inline constexpr char relationships[] = "http://schemas.openxmlformats.org/package/2006/relationships";
// This is the namespace of the XML in the part. The relationship that leads to the part has a
// longer name, with "relationships" in its path.
inline constexpr char coreProperties[] = "http://schemas.openxmlformats.org/package/2006/metadata/core-properties";
inline constexpr char markupCompatibility[] = "http://schemas.openxmlformats.org/markup-compatibility/2006";
// Core properties such as the title and the creator are in this namespace.
inline constexpr char dublinCoreElements[] = "http://purl.org/dc/elements/1.1/";
// The dates of creation and modification are in this one.
inline constexpr char dublinCoreTerms[] = "http://purl.org/dc/terms/";
inline constexpr char dublinCoreTypes[] = "http://purl.org/dc/dcmitype/";
// These two are our own: one for attributes such as a page's CropBox, and one for the part that holds a document's
// annotations.
inline constexpr char extensions[] = "http://vexa.invalid/xps/2010";
// This is the namespace inside the part, and it differs in its path from the relationship type
// ownAnnotations below.
inline constexpr char annotations[] = "http://vexa.invalid/xps-annotations/2012/01";
} // namespace xpsnamespace

namespace xpsrelationship {
// The package itself has this relationship, not one of its documents.
inline constexpr char coreProperties[] =
    "http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties";
inline constexpr char thumbnail[] = "http://schemas.openxmlformats.org/package/2006/relationships/metadata/thumbnail";
// This leads to an origin part, from which further relationships lead to the signatures.
inline constexpr char signatureOrigin[] =
    "http://schemas.openxmlformats.org/package/2006/relationships/digital-signature/origin";
inline constexpr char ownAnnotations[] = "http://vexa.invalid/relationships/xps-annotations/2012/01";
} // namespace xpsrelationship

namespace xpscontenttype {
// The content types give this by the extension "rels", so relationship parts need no entry of
// their own there.
inline constexpr char relationships[] = "application/vnd.openxmlformats-package.relationships+xml";
inline constexpr char coreProperties[] = "application/vnd.openxmlformats-package.core-properties+xml";
inline constexpr char fixedDocumentSequence[] = "application/vnd.ms-package.xps-fixeddocumentsequence+xml";
inline constexpr char fixedDocument[] = "application/vnd.ms-package.xps-fixeddocument+xml";
inline constexpr char fixedPage[] = "application/vnd.ms-package.xps-fixedpage+xml";
inline constexpr char resourceDictionary[] = "application/vnd.ms-package.xps-resourcedictionary+xml";
inline constexpr char documentStructure[] = "application/vnd.ms-package.xps-documentstructure+xml";
inline constexpr char printTicket[] = "application/vnd.ms-printing.printticket+xml";
// TrueType fonts go by this type too, and createUniquePart names both kinds ".otf".
inline constexpr char font[] = "application/vnd.ms-opentype";
// The type has to be right when the part is created: setContent looks at it to decide whether the
// font's header must be changed with the part's name.
inline constexpr char obfuscatedFont[] = "application/vnd.ms-package.obfuscated-opentype";
inline constexpr char colorProfile[] = "application/vnd.ms-color.iccprofile";
inline constexpr char jpeg[] = "image/jpeg";
inline constexpr char png[] = "image/png";
inline constexpr char tiff[] = "image/tiff";
// This is the name of JPEG XR images in XPS.
inline constexpr char hdPhoto[] = "image/vnd.ms-photo";
inline constexpr char jpegXR[] = "image/jxr"; // This is OpenXPS's name for the same format.
inline constexpr char ownAnnotations[] = "application/vnd.tv-annot.xml";
} // namespace xpscontenttype

// The canvas of this name holds the appearances of a page's annotations.
inline constexpr char xpsAnnotationsCanvasName[] = "tvannotations";

// In our annotations part, this prefix marks a field's value as the name of a part.
inline constexpr char xpsPartUriPrefix[] = "pack://application:,,,";
// The entries of annotations that are in the units of XPS there, as /InkList is. Points count from the box's corner.
namespace xpsannotationkeys {
// These hold x and y in turn, so a conversion must treat even and odd positions differently: both
// are scaled, but each is counted from its own edge of the box.
inline constexpr const char* points[] = {"QuadPoints", "CL", "Vertices", "L"};
// These are lists of distances, which are scaled but not moved, whatever the position of the box.
inline constexpr const char* lengthLists[] = {"RD", "CO"};
// Each of these is a single number, not a list, and is a distance as well.
inline constexpr const char* lengths[] = {"LL", "LLE", "LLO"};
} // namespace xpsannotationkeys

// The local names of elements and attributes, spelled as in the markup with "_" for ".".
struct XPSNames {
    // Content types and relationships.
    DizName Types = dizInternName("Types");
    // This gives the content type for a file extension. An Override for a part's name takes
    // precedence over it.
    DizName Default = dizInternName("Default");
    DizName Override = dizInternName("Override");
    DizName ContentType = dizInternName("ContentType");
    DizName Extension = dizInternName("Extension");
    // The name is absolute and begins with "/", unlike the names of entries in the zip archive.
    DizName PartName = dizInternName("PartName");
    DizName Relationships = dizInternName("Relationships");
    DizName Relationship = dizInternName("Relationship");
    // Ids must differ within one list of relationships, but may recur in the list of another part.
    DizName Id = dizInternName("Id");
    DizName Target = dizInternName("Target");
    // Without this attribute the target is a part of the package. "External" marks a target
    // outside it.
    DizName TargetMode = dizInternName("TargetMode");
    DizName Type = dizInternName("Type");

    // The document sequence and its documents.
    DizName FixedDocumentSequence = dizInternName("FixedDocumentSequence");
    DizName DocumentReference = dizInternName("DocumentReference");
    DizName FixedDocument = dizInternName("FixedDocument");
    // Both DocumentReference and PageContent name their part with this.
    DizName Source = dizInternName("Source");
    DizName PageContent = dizInternName("PageContent");
    // A dot marks a property element: the child gives a property of its parent that would
    // otherwise be an attribute.
    DizName PageContent_LinkTargets = dizInternName("PageContent.LinkTargets");
    // It repeats a name from the page, so that a reader can find the page a link leads to without
    // parsing the pages.
    DizName LinkTarget = dizInternName("LinkTarget");
    DizName Height = dizInternName("Height");
    DizName Width = dizInternName("Width");

    // Pages, canvases and resources.
    DizName FixedPage = dizInternName("FixedPage");
    DizName FixedPage_Resources = dizInternName("FixedPage.Resources");
    // Despite the prefix, this is an attribute of the element that acts as the link, such as a
    // Path, Glyphs or Canvas.
    DizName FixedPage_NavigateUri = dizInternName("FixedPage.NavigateUri");
    // It has x, y, width and height. The origin is zero or negative: on a page of 816 by 1056,
    // "-10,-10,836,1076" leaves 10 units on each side. See isValidBleedBox.
    DizName BleedBox = dizInternName("BleedBox");
    // It has the same form as BleedBox but must stay within the page: with an x of 20 on a page
    // 816 wide, its width can be 796 at most. See isValidContentBox.
    DizName ContentBox = dizInternName("ContentBox");
    DizName Canvas = dizInternName("Canvas");
    DizName Canvas_Resources = dizInternName("Canvas.Resources");
    DizName Canvas_Clip = dizInternName("Canvas.Clip");
    DizName Canvas_OpacityMask = dizInternName("Canvas.OpacityMask");
    DizName Canvas_RenderTransform = dizInternName("Canvas.RenderTransform");
    DizName RenderOptions_EdgeMode = dizInternName("RenderOptions.EdgeMode");
    DizName ResourceDictionary = dizInternName("ResourceDictionary");
    // Resources are referred to by this key, and it is in resourceKeyNamespace.
    DizName Key = dizInternName("Key");
    // Links lead to elements by this name, and LinkTarget has an attribute of the same name.
    DizName Name = dizInternName("Name");
    // This belongs to the namespace of XML itself, as xml:lang.
    DizName lang = dizInternName("lang");

    // Properties of several elements.
    DizName Clip = dizInternName("Clip");
    // The attribute has a geometry in the abbreviated syntax or a reference to a resource. The
    // property element Path.Data has it written out.
    DizName Data = dizInternName("Data");
    // Canvases, paths and glyphs have this one, while brushes and geometries have Transform.
    DizName RenderTransform = dizInternName("RenderTransform");
    DizName Transform = dizInternName("Transform");
    DizName MatrixTransform = dizInternName("MatrixTransform");
    // Six numbers, the last two being the offset. The third column of the full matrix is constant
    // and left out.
    DizName Matrix = dizInternName("Matrix");
    DizName Color = dizInternName("Color");
    DizName Opacity = dizInternName("Opacity");
    // Only the alpha of this brush counts, not its colours.
    DizName OpacityMask = dizInternName("OpacityMask");
    DizName Fill = dizInternName("Fill");
    DizName AutomationProperties_Name = dizInternName("AutomationProperties.Name");
    DizName AutomationProperties_HelpText = dizInternName("AutomationProperties.HelpText");

    // Paths.
    DizName Path = dizInternName("Path");
    DizName Path_Clip = dizInternName("Path.Clip");
    DizName Path_Data = dizInternName("Path.Data");
    DizName Path_Fill = dizInternName("Path.Fill");
    DizName Path_Stroke = dizInternName("Path.Stroke");
    DizName Path_OpacityMask = dizInternName("Path.OpacityMask");
    DizName Path_RenderTransform = dizInternName("Path.RenderTransform");
    DizName SnapsToDevicePixels = dizInternName("SnapsToDevicePixels");
    DizName Stroke = dizInternName("Stroke");
    // Dashes and gaps are in multiples of StrokeThickness: "3 1" at a thickness of 2 gives dashes
    // of 6 units and gaps of 2.
    DizName StrokeDashArray = dizInternName("StrokeDashArray");
    DizName StrokeDashCap = dizInternName("StrokeDashCap");
    // This too is in multiples of StrokeThickness.
    DizName StrokeDashOffset = dizInternName("StrokeDashOffset");
    DizName StrokeEndLineCap = dizInternName("StrokeEndLineCap");
    DizName StrokeLineJoin = dizInternName("StrokeLineJoin");
    // It matters only if StrokeLineJoin is Miter.
    DizName StrokeMiterLimit = dizInternName("StrokeMiterLimit");
    DizName StrokeStartLineCap = dizInternName("StrokeStartLineCap");
    DizName StrokeThickness = dizInternName("StrokeThickness");

    // Geometry.
    DizName PathGeometry = dizInternName("PathGeometry");
    DizName PathGeometry_Transform = dizInternName("PathGeometry.Transform");
    DizName PathFigure = dizInternName("PathFigure");
    // This attribute has the figures in the abbreviated syntax, in place of PathFigure children.
    DizName Figures = dizInternName("Figures");
    DizName PolyLineSegment = dizInternName("PolyLineSegment");
    DizName ArcSegment = dizInternName("ArcSegment");
    // Its points come in threes: two control points and an end point.
    DizName PolyBezierSegment = dizInternName("PolyBezierSegment");
    // Its points come in pairs: one control point and an end point.
    DizName PolyQuadraticBezierSegment = dizInternName("PolyQuadraticBezierSegment");
    // Without it, the rule is EvenOdd. In the abbreviated syntax, F0 and F1 stand for EvenOdd and
    // NonZero.
    DizName FillRule = dizInternName("FillRule");
    DizName IsClosed = dizInternName("IsClosed");
    DizName IsFilled = dizInternName("IsFilled");
    DizName IsStroked = dizInternName("IsStroked");
    DizName IsLargeArc = dizInternName("IsLargeArc");
    DizName Point = dizInternName("Point");
    DizName Points = dizInternName("Points");
    DizName Size = dizInternName("Size");
    DizName StartPoint = dizInternName("StartPoint");
    // In degrees, it turns the ellipse whose two radii are in Size.
    DizName RotationAngle = dizInternName("RotationAngle");
    DizName SweepDirection = dizInternName("SweepDirection");

    // Brushes.
    DizName SolidColorBrush = dizInternName("SolidColorBrush");
    DizName ImageBrush = dizInternName("ImageBrush");
    DizName ImageBrush_Transform = dizInternName("ImageBrush.Transform");
    // Besides a plain URI, this can have the ColorConvertedBitmap form, which names an image and a
    // colour profile.
    DizName ImageSource = dizInternName("ImageSource");
    DizName Stretch = dizInternName("Stretch");
    DizName TileMode = dizInternName("TileMode");
    // This is the area taken from the source, and Viewport is the area of the first tile that it
    // is mapped to.
    DizName Viewbox = dizInternName("Viewbox");
    DizName ViewboxUnits = dizInternName("ViewboxUnits");
    DizName Viewport = dizInternName("Viewport");
    DizName ViewportUnits = dizInternName("ViewportUnits");
    DizName LinearGradientBrush = dizInternName("LinearGradientBrush");
    DizName LinearGradientBrush_Transform = dizInternName("LinearGradientBrush.Transform");
    DizName LinearGradientBrush_GradientStops = dizInternName("LinearGradientBrush.GradientStops");
    DizName RadialGradientBrush = dizInternName("RadialGradientBrush");
    DizName RadialGradientBrush_Transform = dizInternName("RadialGradientBrush.Transform");
    DizName RadialGradientBrush_GradientStops = dizInternName("RadialGradientBrush.GradientStops");
    DizName GradientStop = dizInternName("GradientStop");
    DizName Center = dizInternName("Center");
    DizName ColorInterpolationMode = dizInternName("ColorInterpolationMode");
    DizName EndPoint = dizInternName("EndPoint");
    DizName GradientOrigin = dizInternName("GradientOrigin");
    DizName MappingMode = dizInternName("MappingMode");
    // This is the position along a gradient, from 0 to 1.
    DizName Offset = dizInternName("Offset");
    DizName RadiusX = dizInternName("RadiusX");
    DizName RadiusY = dizInternName("RadiusY");
    DizName SpreadMethod = dizInternName("SpreadMethod");
    // As an attribute it refers to a resource. VisualBrush.Visual contains the content itself.
    DizName Visual = dizInternName("Visual");
    DizName VisualBrush = dizInternName("VisualBrush");
    DizName VisualBrush_Transform = dizInternName("VisualBrush.Transform");
    DizName VisualBrush_Visual = dizInternName("VisualBrush.Visual");

    // Glyphs.
    DizName Glyphs = dizInternName("Glyphs");
    DizName Glyphs_Clip = dizInternName("Glyphs.Clip");
    DizName Glyphs_Fill = dizInternName("Glyphs.Fill");
    DizName Glyphs_OpacityMask = dizInternName("Glyphs.OpacityMask");
    DizName Glyphs_RenderTransform = dizInternName("Glyphs.RenderTransform");
    // Odd levels run from right to left, and OriginX is then the right end of the text.
    DizName BidiLevel = dizInternName("BidiLevel");
    DizName CaretStops = dizInternName("CaretStops");
    DizName DeviceFontName = dizInternName("DeviceFontName");
    DizName FontRenderingEmSize = dizInternName("FontRenderingEmSize");
    // A fragment such as "#1" selects a face in a font collection, counting from 0.
    DizName FontUri = dizInternName("FontUri");
    // Entries are separated by semicolons. Advances are in hundredths of the em size, so 55 at a
    // size of 20 means 11 units.
    DizName Indices = dizInternName("Indices");
    DizName IsSideways = dizInternName("IsSideways");
    DizName OriginX = dizInternName("OriginX");
    DizName OriginY = dizInternName("OriginY");
    // Text that begins with "{" needs "{}" before it, or it would be read as a markup extension.
    DizName UnicodeString = dizInternName("UnicodeString");
    DizName StyleSimulations = dizInternName("StyleSimulations");

    // Markup Compatibility.
    DizName AlternateContent = dizInternName("AlternateContent");
    // A reader takes the first Choice whose Requires it understands, so their order matters.
    DizName Choice = dizInternName("Choice");
    DizName Fallback = dizInternName("Fallback");
    // It lists namespace prefixes, not URIs, so they have to be resolved where the element stands.
    DizName Requires = dizInternName("Requires");

    // Document structure.
    DizName DocumentStructure = dizInternName("DocumentStructure");
    DizName DocumentStructure_Outline = dizInternName("DocumentStructure.Outline");
    DizName DocumentOutline = dizInternName("DocumentOutline");
    DizName OutlineEntry = dizInternName("OutlineEntry");
    // Outline entries are a flat list, and this number, counted from 1, is what makes the tree.
    DizName OutlineLevel = dizInternName("OutlineLevel");
    DizName OutlineTarget = dizInternName("OutlineTarget");
    DizName Description = dizInternName("Description");
};
// Use this shared set, since making another XPSNames interns the whole list again.
const XPSNames& xpsNames();

} // namespace DIZ
