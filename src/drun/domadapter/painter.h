// Draws the page model through the engine's graphics state and device chain.
#pragma once

#include "controller/values/geometry.h"
#include "dom/paint/domcolorspace.h"
#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/painttask.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/vm.h"

namespace rip {
enum class show_purpose : uint8_t;
struct dist_form;
} // namespace rip

namespace DIZ {
class CEDLBuffer;
class IDOMSoftMaskBrush;
} // namespace DIZ

namespace DIZ::domadapter {

using namespace rip; // this folder speaks both languages

struct CDictBuilder;
struct CImageParts;
struct CWrittenImage;

// One page or node. The nodes are only read: several engines may draw one page at once. The owner keeps them alive.
class CPainter {
public:
    CPainter(rip_context* ctx, CPageContext& page);

    CPaintTask paintPage(IDOMFixedPage& page);
    // The node and the siblings that follow it.
    CPaintTask paintNodes(IDOMNode* first);
    // In jobs that write documents.
    CPaintTask writePage(IDOMFixedPage& page);
    CPaintTask writeCell(IDOMNode& first); // of a pattern, in a PDF job
    // As a form that no page paints; the numbers are those of the appearance stream in the source document.
    CPaintTask writeAppearance(IDOMForm& form, int32_t number, int32_t generation);

private:
    // What a mark is painted with.
    enum class eBrushUse { paint, nothing };
    // A node's settings.
    struct CColorManagement {
        int32_t intent = eIntentNone, blackPointCompensation = eBPCNone;
        bool asText = false;
    };
    static CColorManagement colorManagementOf(const IDOMPathNode& path);

    CPaintTask paintRun(IDOMNode* first, IDOMNode* end); // siblings, without the last one
    bool isHidden(IDOMGroup& group) const;
    bool isHidden(const DrunVexa::IOptionalContentDetails& layers) const;
    CPaintTask paintGroup(IDOMGroup& group);
    CPaintTask paintTransparencyGroup(IDOMTransparencyGroup& group);
    CPaintTask paintFormInstance(IDOMFormInstance& instance);
    CPaintTask paintPath(IDOMPathNode& path);
    CPaintTask fillPath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry);
    CPaintTask strokePath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry);

    // Along the outline, in device space, with the pen of the path.
    CPaintTask strokeOutline(IDOMPathNode& pen, IDOMBrush& brush, rip_path* outline);

    // ----- text (glyphpainter.cpp)
    CPaintTask paintGlyphs(IDOMGlyphs& run);
    CPaintTask showGlyphs(IDOMGlyphs& run);
    CPaintTask showDrawnGlyphs(IDOMGlyphs& run);
    CPaintTask paintCharPathGroup(IDOMCharPathGroup& group);
    CPaintTask strokeCharPath(IDOMPathNode& pen, rip_path* outline);
    void setBoldPen(double emSize); // in user space
    font_record* findFont(const shared_ptr<IDOMFont>& font, uint32_t face);
    rip_path* outlineOf(const IDOMGlyphs& run); // counted

    // ----- text in jobs that write (outputtext.cpp)
    CPaintTask writeGlyphs(IDOMGlyphs& run);
    CPaintTask writeInvisibleGlyphs(IDOMGlyphs& run);
    CPaintTask appendWrittenOutlines(const IDOMGlyphs& run, rip_path* path);
    CPaintTask domShowText(const IDOMGlyphs& run, show_purpose purpose);

    // ----- images (imagepainter.cpp)
    CPaintTask paintImage(IDOMImageBrush& brush, const CColorManagement& management);
    CPaintTask sendImage(CImageParts& parts, const CColorManagement& management);

    // ----- transfer functions and their kin, on a path or a run of glyphs (devicefunctions.cpp)
    bool hasDeviceFunctions(const IDOMNode& node) const;
    void setTolerances(const IDOMNode& node); // flatness and smoothness
    // With `letters`, the node is the pen that strokes them.
    CPaintTask paintWithDeviceFunctions(IDOMNode& node, rip_path* letters = nullptr);
    void pushProcedure(const shared_ptr<IDOMFunction>& function);

    // ----- transparency (transparency.cpp)
    // A node's own: how what follows is composited. The caller puts the old parameters back.
    CPaintTask setNodeTransparency(float opacity, int32_t blendMode, shared_ptr<IDOMBrush> mask, Rect area,
                                   const IDOMNode* node = nullptr);
    // An opaque brush in place of one that is transparent in parts; its mask joins the parameters.
    // A radial gradient becomes a shading that covers the area.
    CPaintTask splitBrush(shared_ptr<IDOMBrush>& brush, Rect area);
    // Whether the parameters in force make a mark anything but opaque.
    bool isComposited() const;
    void restoreTransparency(const tr_params& before);
    void sendTransparency(bool force = false);
    void resetTransparency();
    void setOverprint(bool on, bool mode);
    // The bounds are those of what will be painted, in user space; empty: unknown.
    void beginGroup(const tr_group_params& params, const Rect& bounds = emptyRect);
    CPaintTask endGroup(bool softMask = false);
    CPaintTask endDrawnGroup(bool softMask);

    // ----- opacity masks (opacitymask.cpp)
    CPaintTask setOpacityMask(shared_ptr<IDOMBrush> mask, Rect area);
    CPaintTask drawSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area);
    CPaintTask dropTransferFunctions();

    // ----- PDF jobs: pages, layers and tags (outputpage.cpp)
    bool isClipToPaper(const rip_path& rectangle) const;
    CPaintTask writePageGroup(shared_ptr<IDOMTransparencyGroup> group);
    CPaintTask writeGroup(IDOMGroup& group);

    // ----- PDF jobs: groups and soft masks as form XObjects (outputcapture.cpp)
    // The marks up to endCapture go into a form with these entries; user space becomes the form's own.
    void beginCapture(ps_dict* entries, const Rect& box, const Matrix& formMatrix, const rip_matrix& toDevice);
    // The same for a form that is painted once, just where its marks lie; user space stays.
    void beginCaptureInPlace(ps_dict* entries, const Rect& deviceArea);
    CPaintTask endCapture(bool place);
    void placeCapture(dist_form* form, const rip_matrix& toDevice);
    // What the clip leaves of bounds in user space (empty: unknown), in device space.
    Rect visibleArea(const Rect& bounds) const;
    ps_value makeGroupAttributes(bool inCurrentSpace, bool isolated, bool knockout) const; // counted
    void beginWrittenGroup(const tr_group_params& params, const Rect& bounds);
    CPaintTask writeSoftMask(shared_ptr<IDOMSoftMaskBrush> mask, Rect area);
    CPaintTask captureSoftMask(IDOMSoftMaskBrush& mask, Rect deviceArea, int32_t id);

    // ----- PDF jobs: forms (outputforms.cpp)
    CPaintTask writeFormInstance(IDOMFormInstance& instance);
    CPaintTask placeForm(IDOMForm& form);
    // `group`: the form's only child, if the XObject is to be that group itself.
    CPaintTask captureForm(IDOMForm& form, Matrix matrix, IDOMTransparencyGroup* group, CDictBuilder& entries,
                           dist_form*& written);
    bool isResourcedGeometry(const IDOMPathNode& path) const;
    CPaintTask writeResourcedGeometry(IDOMPathNode& path);
    bool needsBigForms(IDOMNode* first) const;
    CPaintTask writeInBigForms(IDOMNode* first);

    // ----- PDF jobs: images (outputimages.cpp)
    enum class eImageRole { painted, alternate, softMask };
    // `number` gets the device's for the image; -1: it wasn't written.
    CPaintTask writeImage(shared_ptr<IDOMImageBrush> brush, CColorManagement management,
                          eImageRole role = eImageRole::painted, int32_t* number = nullptr, bool mayCopy = true);
    CPaintTask sendWholeImage(CWrittenImage& image, CColorManagement management, int32_t number, bool& refused);

    // ----- paint (brushes.cpp)
    CPaintTask setBrush(IDOMBrush& brush, const CColorManagement& management, eBrushUse& use);
    CPaintTask setTiling(IDOMTilingPatternBrush& brush, const CColorManagement& management, eBrushUse& use);
    // For an image or visual brush; null when nothing of it can be seen.
    shared_ptr<IDOMTilingPatternBrush> tilesOf(IDOMBrush& brush) const;
    // When rendering, a picture that shows once becomes a pattern for the mark with these bounds. Other brushes stay.
    shared_ptr<IDOMBrush> fitToMark(shared_ptr<IDOMBrush> brush, Rect bounds) const;
    CPaintTask setShading(IDOMShadingPatternBrush& brush, const CColorManagement& management);
    CPaintTask setPattern(ps_dict* dictionary, const Matrix& matrix, ps_value* cached);
    CPaintTask paintVisual(IDOMVisualBrush& brush);
    CPaintTask setColor(const shared_ptr<IDOMColor>& color, const CColorManagement& management);
    // As the engine wants a colour's values.
    std::vector<float> componentsOf(const IDOMColor& color, const IDOMColorSpace& space) const;
    // The space whose own ranges values are scaled from (see functions.h). Null in PDF jobs: PDF has those ranges.
    const IDOMColorSpace* scaledSpace(const IDOMColorSpace* space) const {
        return m_page.writesPDF() ? nullptr : space;
    }
    void keepBlack(shared_ptr<IDOMColor>& color, shared_ptr<IDOMColorSpace>& space) const;
    void setRenderingIntent(const CColorManagement& management, const IDOMColorSpace* space);

    // ----- colour spaces (colorspaces.cpp), kept for the page
    const CEngineColorSpace* findColorSpace(const shared_ptr<IDOMColorSpace>& space); // null: make it first
    CPaintTask makeColorSpace(shared_ptr<IDOMColorSpace> space);
    CPaintTask makeIndexedSpace(const IDOMColorSpaceIndexed& space, CEngineColorSpace& made);
    CPaintTask makeDeviceNSpace(const IDOMColorSpaceDeviceN& space, CEngineColorSpace& made);
    CPaintTask makeLabSpace(const IDOMColorSpaceLAB& space, CEngineColorSpace& made);
    void makeICCSpace(const shared_ptr<IDOMColorSpace>& space, CEngineColorSpace& made);
    // Introduces it to the devices. Its index, or -1, also goes into the dictionary of its space.
    int32_t registerProfile(CEDLBuffer& profile, uint8_t components, CDictBuilder& entries);
    bool isDeviceSpaceInDisguise(const shared_ptr<IDOMColorSpace>& space) const;
    CPaintTask makeCIEBasedSpace(shared_ptr<IDOMColorSpace> space, CEngineColorSpace& made); // outputspaces.cpp
    // Makes it the current one, for groups and masks.
    CPaintTask setColorSpace(const shared_ptr<IDOMColorSpace>& space);

    // ----- geometry (geometry.cpp)
    gstate& state() const { return *m_ctx->gs; }
    // A node's matrix and clip, until leave().
    struct CPlace {
        rip_matrix outside;
        bool saved = false;
    };
    CPlace enter(const Matrix& transform, const shared_ptr<IDOMPathGeometry>& clipGeometry);
    CPaintTask leave(CPlace place);
    // For a DOM matrix in front of the current transformation; the old one comes back with setTransform.
    void concatTransform(const Matrix& matrix);
    void setTransform(const rip_matrix& userToDevice);
    // A new path in device space; null for an empty one. Counted.
    rip_path* makePath(const IDOMPathGeometry& geometry, bool filledOnly);
    // False: the clip stays as it is. Needs a gsave of its own.
    bool clipChanges(const rip_path& path) const;
    void clip(rip_path* path, int32_t fillRule);
    bool clipIsEmpty() const;
    void clipAround(const Rect& bounds);          // to some pixels more than a box in user space
    bool isOutsideClip(const Rect& bounds) const; // in user space
    Rect clipBounds() const;                      // too

    // Tells once for each page what can't be drawn. A job that writes fails instead.
    void reportMissing(const char* kind);

    rip_context* m_ctx;
    CPageContext& m_page;
    int32_t m_defaultCompensation;
    const float m_usualFlatness, m_usualSmoothness;
    bool m_keepsColor = false;         // within a glyph that is drawn in the text's colour
    bool m_onlyNormalBlending = false; // within a canvas that was looked through
    std::optional<Rect> m_paper;       // of the page that is being written, in device space
    std::vector<const char*> m_missing;
    shared_ptr<IDOMColorSpace> m_lastSpace; // asked for
    CEngineColorSpace m_lastEngineSpace;
};

// Image and visual brushes that don't repeat.
bool showsOnce(IDOMBrush& brush);
// Its content is squeezed into a line or a point, and covers nothing.
bool isDegenerate(IDOMBrush& brush);

// Has it parts of different alpha? Then it is painted as an opaque brush through itself as opacity mask.
bool brushNeedsMask(IEDLClassFactory* factory, IDOMBrush& brush);
shared_ptr<IDOMBrush> makeOpaque(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush);

// Whether PDF can paint it as an image with a soft mask, should it have alpha.
bool keepsItsAlpha(IEDLClassFactory* factory, IDOMBrush& brush);
// The further entries of an image or a form, without those that the job's standard forbids; null when none is left.
shared_ptr<DrunVexa::IPDFObject> getPermittedEntries(const shared_ptr<DrunVexa::IPDFObject>& entries,
                                                     uint32_t jobFlags);

blend_mode engineBlendMode(int32_t mode); // of eBlendMode

} // namespace DIZ::domadapter
