// The painter draws the page model through the engine's graphics state and device chain.
#pragma once

#include "controller/values/geometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/colors.h"
#include "drun/domadapter/userspace.h"
#include "rip/kernel/vm.h"

namespace rip {
enum class show_purpose : uint8_t;
struct dist_form;
} // namespace rip

namespace DIZ {
class CEDLBuffer;
class IDOMSoftMaskBrush;
class IEDLError;
} // namespace DIZ

namespace DIZ::domadapter {

struct CDictBuilder;
struct CImageParts;
struct CWrittenImage;

// A painter serves one page or node. It only reads the nodes, so several engines may draw one page at once. Its owner
// keeps the nodes alive.
class CPainter : CPainterPart {
public:
    CPainter(rip_context* ctx, CPageContext& page);

    CPaintTask paintPage(IDOMFixedPage& page);
    // Paints the node and the siblings that follow it.
    CPaintTask paintNodes(IDOMNode* first);
    CPaintTask paintCell(IDOMNode& cell);
    // The next three serve jobs that write documents.
    CPaintTask writePage(IDOMFixedPage& page);
    CPaintTask writeCell(IDOMNode& first); // Writes the cell of a pattern in a PDF job.
    // Writes an annotation's appearance as a form that no page paints. The numbers are those of the appearance stream
    // in the source document.
    CPaintTask writeAppearance(IDOMForm& form, int32_t number, int32_t generation);

private:
    // This tells whether a brush that was set paints anything.
    enum class eBrushUse { paint, nothing };
    CPaintTask paintRun(IDOMNode* first, IDOMNode* end); // Paints siblings up to, but without, `end`.
    CPaintTask paintNode(IDOMNode& node);
    CPaintTask paintMark(IDOMNode& node); // Paints a path or a run of glyphs.
    // Counts what is about to be painted, in marks. Returns false if it has to be left out, because the page has drawn
    // too much again and again.
    bool countWork(double work);
    // The engine's state around a node, beside what the surroundings tell.
    struct CEngineState;
    CPaintTask abandonNode(const CEngineState& before);
    bool isHidden(IDOMGroup& group) const;
    bool isHidden(const DrunVexa::IOptionalContentDetails& layers) const;
    CPaintTask paintGroup(IDOMGroup& group);
    CPaintTask paintCanvas(IDOMCanvas& canvas);
    void sendHardEdges();
    // Fills the shape of a path, or of its stroke, with a brush that would leave its edges soft.
    CPaintTask fillHardShape(IDOMPathNode& path, IDOMBrush& brush, rip::rip_path* outline, rip::fill_rule rule);
    CPaintTask paintTransparencyGroup(IDOMTransparencyGroup& group);
    CPaintTask paintComposited(IDOMTransparencyGroup& group, bool knockout);
    bool confinesOverprint(IDOMNode& group);
    CPaintTask paintFormInstance(IDOMFormInstance& instance);
    // Returns what a solid hairline is painted as, or null if that is the path itself.
    shared_ptr<IDOMNode> evenOut(IDOMPathNode& path);
    CPaintTask paintPath(IDOMPathNode& path);
    // Returns the image without its other tiles if the outline shows none of them, or null.
    shared_ptr<IDOMBrush> singleTileOf(const rip_path& outline, IDOMBrush& brush);
    CPaintTask fillPath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry);
    CPaintTask strokePath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry);

    // Strokes an outline in device space with the pen of a path node.
    CPaintTask strokeOutline(IDOMPathNode& pen, IDOMBrush& brush, rip_path* outline);

    // Returns the outline of a path that a group fills and strokes as one object, if one operator of PDF does the same.
    // Otherwise it returns null. The caller owns the reference.
    rip_path* outlineOfObject(IDOMTransparencyGroup& group);
    CPaintTask writeObject(IDOMTransparencyGroup& group, rip_path* outline);

    // ----- text (glyphpainter.cpp)
    std::optional<Rect> boundsOf(const IDOMGlyphs& run);
    CPaintTask paintGlyphs(IDOMGlyphs& run);
    CPaintTask showGlyphs(IDOMGlyphs& run);
    CPaintTask showDrawnGlyphs(IDOMGlyphs& run, bool eachGrouped);
    CPaintTask paintGlyphContent(IDOMGlyph& glyph);
    CPaintTask paintCharPathGroup(IDOMCharPathGroup& group);
    // Does what evenOut does for a pen that follows an outline in device space.
    shared_ptr<IDOMPathNode> evenOutAlong(IDOMPathNode& pen, rip_path* outline);
    CPaintTask strokeCharPath(IDOMPathNode& pen, rip_path* outline);
    font_record* findFont(const shared_ptr<IDOMFont>& font, uint32_t face);
    rip_path* outlineOf(const IDOMGlyphs& run); // The caller owns the reference.

    // ----- text in jobs that write (outputtext.cpp)
    CPaintTask writeGlyphs(IDOMGlyphs& run);
    CPaintTask writeInvisibleGlyphs(IDOMGlyphs& run);
    CPaintTask showInvisibly(const IDOMGlyphs& run);
    CPaintTask appendWrittenOutlines(const IDOMGlyphs& run, rip_path* path);
    CPaintTask domShowText(const IDOMGlyphs& run, show_purpose purpose);

    // ----- images (imagepainter.cpp)
    CPaintTask paintImage(IDOMImageBrush& brush, const CColorManagement& management);
    CPaintTask sendImage(const IDOMImageBrush& brush, CImageParts& parts, const CColorManagement& management);

    // With `letters`, the node is the pen that strokes them.
    CPaintTask paintWithDeviceFunctions(IDOMNode& node, rip_path* letters = nullptr);
    // ----- transparency (transparency.cpp)
    // Tells whether marks with this brush are left out, since they are wholly transparent.
    bool leavesOut(const IDOMBrush& brush) const;
    // Sets how a node's marks are composited. The caller puts the old parameters back.
    CPaintTask setNodeTransparency(float opacity, eBlendMode blendMode, shared_ptr<IDOMBrush> mask, Rect area,
                                   const IDOMNode* node = nullptr);
    // Replaces a brush that is transparent in parts by an opaque one, and adds its mask to the parameters. A radial
    // gradient becomes a shading that covers the area. Images in written PDF files keep their alpha, unless
    // `paintsTwice` tells of marks that would then show through each other.
    CPaintTask splitBrush(shared_ptr<IDOMBrush>& brush, Rect area, bool paintsTwice = false);
    bool hasTranslucentCell(const IDOMBrush& brush) const;
    bool hasMaskedImage(const shared_ptr<IDOMNode>& cell) const;
    // True if the parameters in force make a mark anything but opaque.
    bool isComposited() const;
    // True if a mark in this brush, which is set, must be written as a group to look the same in all readers. They
    // disagree about the opacity of tiles that are translucent themselves, or that paint a stroke or text. The
    // background of a shading may show through the shading itself.
    bool isWrittenAsGroup(IDOMBrush& brush, bool fillsPath) const;
    // True if a mark with this opacity mask, and perhaps nothing but a fill, must be written as a group to look the
    // same in all readers. Some forget soft masks over lines, text and tiles, or apply a colour's own opacity twice.
    // The soft masks of PDF pages stay as they are.
    bool masksGroup(const shared_ptr<IDOMBrush>& mask, const shared_ptr<IDOMBrush>& onlyFill) const;
    // Counts the pixels of a mark or group as work. The bounds are in user space, and unknown if they are empty.
    void countPixels(const Rect& bounds, bool areComposited);
    void countPixels(double pixels, bool areComposited);
    // Counts those that the outline of a path covers. The pen's width is in pixels, and 0 for a fill.
    void countOutline(const rip_path& outline, double penWidth, const IDOMBrush& brush);
    void restoreTransparency(const tr_params& before);
    void sendTransparency(bool force = false);
    void resetTransparency();
    // The bounds are those of what will be painted, in user space. Empty bounds mean that they are unknown.
    void beginGroup(const tr_group_params& params, const Rect& bounds = emptyRect);
    CPaintTask endGroup(bool softMask = false);
    CPaintTask endDrawnGroup(bool softMask);

    // ----- opacity masks (opacitymask.cpp)
    CPaintTask setOpacityMask(shared_ptr<IDOMBrush> mask, Rect area);
    // `isMade` tells masks that were made for this mark from those of the document.
    CPaintTask drawSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area, bool isMade);
    CPaintTask drawMaskGroup(IDOMSoftMaskBrush& mask, Rect area, bool isMade);

    // ----- PDF jobs: pages, layers and tags (outputpage.cpp)
    CPaintTask writePageGroup(shared_ptr<IDOMTransparencyGroup> group);
    CPaintTask writeGroup(IDOMGroup& group);

    // ----- PDF jobs: groups and soft masks as form XObjects (outputcapture.cpp)
    // The marks up to endCapture go into a form with these entries. User space becomes the form's own.
    void beginCapture(ps_dict* entries, const Rect& box, const Matrix& formMatrix, const rip_matrix& toDevice);
    // Does the same for a form that is painted once, just where its marks lie. User space stays as it is.
    void beginCaptureInPlace(ps_dict* entries, const Rect& deviceArea);
    CPaintTask endCapture(bool place);
    CPaintTask placeCapture(dist_form* form, const rip_matrix& toDevice);
    // The caller owns the reference.
    ps_value makeGroupAttributes(bool inCurrentSpace, bool isolated, bool knockout) const;
    void beginWrittenGroup(const tr_group_params& params, const Rect& bounds);
    CPaintTask writeSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area);
    CPaintTask captureSoftMask(IDOMSoftMaskBrush& mask, Rect deviceArea, int32_t id);

    // ----- PDF jobs: forms (outputforms.cpp)
    CPaintTask writeFormInstance(IDOMFormInstance& instance);
    CPaintTask placeForm(IDOMForm& form);
    // `group` is the form's only child if the XObject is to be that group itself, else null.
    CPaintTask captureForm(IDOMForm& form, Matrix matrix, IDOMTransparencyGroup* group, CDictBuilder& entries,
                           dist_form*& written);
    bool isResourcedGeometry(const IDOMPathNode& path) const;
    CPaintTask writeResourcedGeometry(IDOMPathNode& path);
    bool needsBigForms(IDOMNode* first) const;
    CPaintTask writeInBigForms(IDOMNode* first);

    // ----- PDF jobs: images (outputimages.cpp)
    enum class eImageRole { painted, alternate, softMask };
    // `number` gets the device's number for the image, or -1 if it wasn't written.
    CPaintTask writeImage(shared_ptr<IDOMImageBrush> brush, CColorManagement management,
                          eImageRole role = eImageRole::painted, int32_t* number = nullptr, bool mayCopy = true);
    CPaintTask sendWholeImage(CWrittenImage& image, CColorManagement management, int32_t number, bool& refused);

    // ----- paint (brushes.cpp, patternbrushes.cpp)
    CPaintTask setBrush(IDOMBrush& brush, const CColorManagement& management, eBrushUse& use);
    CPageContext::CUncoloredCell& examineUncoloredCell(const shared_ptr<IDOMNode>& cell);
    CPaintTask setTiling(IDOMTilingPatternBrush& brush, const CColorManagement& management, eBrushUse& use);
    struct CTiling;
    // Makes the engine's pattern and leaves it on the operand stack. `made` gets a reference to it, too.
    CPaintTask makeTiling(const CTiling& tiling, ps_value& made);
    // Returns the tiling pattern for an image or visual brush, or null when nothing of it can be seen.
    shared_ptr<IDOMTilingPatternBrush> tilesOf(IDOMBrush& brush) const;
    shared_ptr<IDOMTilingPatternBrush> tilesOfVisual(IDOMVisualBrush& brush) const;
    // When rendering, a picture that shows once becomes a pattern for the mark with these bounds. Other brushes stay.
    shared_ptr<IDOMBrush> fitToMark(shared_ptr<IDOMBrush> brush, Rect bounds) const;
    std::vector<Rect> findVisibleParts(const CDOMBox& cell, const Matrix& toDevice, float xStep, float yStep) const;
    CPaintTask setShading(IDOMShadingPatternBrush& brush, const CColorManagement& management);
    CPaintTask setPattern(ps_dict* dictionary, const Matrix& matrix, ps_value* cached);
    CPaintTask paintVisual(IDOMVisualBrush& brush);
    const CSurroundingsGuard m_outside; // The painter of a pattern's cell begins in the middle of another one's work.
    CUserSpace m_space;
    CColors m_colors;
    // The groups that are being drawn, each with the saved state below it.
    struct COpenGroup {
        const gstate* saved;
        bool isSoftMask;
    };
    std::vector<COpenGroup> m_openGroups;
    // One mask often lies over many marks in a row. This is the last that was drawn, and what it was drawn from.
    struct CDrawnMask {
        shared_ptr<IDOMTransparencyGroup> group; // It is null before the first mask.
        shared_ptr<IDOMFunction> transfer;
        shared_ptr<IDOMColor> backdrop;
        int32_t type = 0;
        Matrix toDevice;
        shared_ptr<IDOMColorSpace> blendingSpace;
        bool hardEdges = false, isInTranslucentGroup = false;
        bool isSame(const CDrawnMask& other) const;

        int32_t id = 0;
        std::optional<Rect> area = {}; // The mask is complete here, in device space.
        int timesDrawn = 0;            // Each time it was for a mark elsewhere.
    };
    CDrawnMask m_drawnMask;
    bool m_hardensShape = false;                     // The edges of the next shape need a clip to be hard.
    IDOMTransparencyGroup* m_strokedGroup = nullptr; // The stroke around letters that is painted next takes its place.
};

// Releases the patterns that are kept for the page.
void releasePatterns(rip_context* ctx);

// True for image and visual brushes that don't repeat.
bool showsOnce(IDOMBrush& brush);
// True if the brush's content is squeezed into a line or a point, and so covers nothing.
bool isDegenerate(IDOMBrush& brush);

// True if the brush has parts of different alpha. It is then painted as an opaque brush, with itself as opacity mask.
bool brushNeedsMask(IEDLClassFactory* factory, IDOMBrush& brush);
shared_ptr<IDOMBrush> makeOpaque(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush);
// True for images with a mask of their own, hard or soft.
bool isMaskedImage(IEDLClassFactory* factory, IDOMBrush& brush);

// True if PDF can paint the brush as an image with a soft mask, should it have alpha.
bool keepsItsAlpha(IEDLClassFactory* factory, IDOMBrush& brush);
// Returns the further entries of an image or a form, without those that the job's standard forbids. It returns null
// when none is left.
shared_ptr<DrunVexa::IPDFObject> getPermittedEntries(const shared_ptr<DrunVexa::IPDFObject>& entries,
                                                     uint32_t jobFlags);

blend_mode engineBlendMode(eBlendMode mode);

} // namespace DIZ::domadapter
