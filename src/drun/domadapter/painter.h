// The painter draws the page model through the engine's graphics state and device chain.
#pragma once

#include "controller/values/geometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/brushes.h"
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
    CPaintTask paintRun(IDOMNode* first, IDOMNode* end); // Paints siblings up to, but without, `end`.
    CPaintTask paintNode(IDOMNode& node);
    CPaintTask paintMark(IDOMNode& node); // Paints a path or a run of glyphs.
    // The engine's state around a node, beside what the surroundings tell.
    struct CEngineState;
    CPaintTask abandonNode(const CEngineState& before);
    bool isHidden(IDOMGroup& group) const;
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
    // Sets how a node's marks are composited. The caller puts the old parameters back.
    CPaintTask setNodeTransparency(float opacity, eBlendMode blendMode, shared_ptr<IDOMBrush> mask, Rect area,
                                   const IDOMNode* node = nullptr);
    // Replaces a brush that is transparent in parts by an opaque one, and adds its mask to the parameters. A radial
    // gradient becomes a shading that covers the area. Images in written PDF files keep their alpha, unless
    // `paintsTwice` tells of marks that would then show through each other.
    CPaintTask splitBrush(shared_ptr<IDOMBrush>& brush, Rect area, bool paintsTwice = false);
    // True if a mark in this brush, which is set, must be written as a group to look the same in all readers. They
    // disagree about the opacity of tiles that are translucent themselves, or that paint a stroke or text. The
    // background of a shading may show through the shading itself.
    bool isWrittenAsGroup(IDOMBrush& brush, bool fillsPath) const;
    // True if a mark with this opacity mask, and perhaps nothing but a fill, must be written as a group to look the
    // same in all readers. Some forget soft masks over lines, text and tiles, or apply a colour's own opacity twice.
    // The soft masks of PDF pages stay as they are.
    bool masksGroup(const shared_ptr<IDOMBrush>& mask, const shared_ptr<IDOMBrush>& onlyFill) const;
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

    CPaintTask paintVisual(IDOMVisualBrush& brush);
    const CSurroundingsGuard m_outside; // The painter of a pattern's cell begins in the middle of another one's work.
    CUserSpace m_space;
    CColors m_colors;
    CWork m_work;
    CBrushes m_brushes;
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

// Returns the further entries of an image or a form, without those that the job's standard forbids. It returns null
// when none is left.
shared_ptr<DrunVexa::IPDFObject> getPermittedEntries(const shared_ptr<DrunVexa::IPDFObject>& entries,
                                                     uint32_t jobFlags);

blend_mode engineBlendMode(eBlendMode mode);

} // namespace DIZ::domadapter
