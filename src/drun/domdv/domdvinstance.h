// CDomDvInstance: turns the engine's marks into the nodes of one page. Forms, pattern cells and Type 3 glyphs are
// captured by classes derived from it.
#pragma once

#include "drun/domdv/domdvdevice.h"
#include "drun/domdv/domdvpath.h"
#include "drun/domdv/domdvstate.h"
#include "drun/domdv/markedcontent.h"

#include "dom/nodes/dompath.h"
#include "dom/nodes/contentdetails.h"
#include "rip/graphics/displaylist.h"

#include <memory>
#include <vector>

namespace rip {
class function;
struct appearance_request;
struct drawn_soft_mask;
struct form_record;
struct image_record;
struct pdf_stream;
struct pdf_text_run;
} // namespace rip

namespace DrunVexa {

class CDomDvImageHandler;
class CDomDvTransGroupState;
class CDomDvFont;
class COutlineText;
struct CTextRun;

class CDomDvInstance : public DIZ::IRCObject {
public:
    static constexpr size_t numbersOfShape = 6; // The operator d1 has this many operands, and d0 has two.
    // Begins a page of the size that the page device has. Throws errUndefined if the device's matrix can't be inverted.
    static shared_ptr<CDomDvInstance> createPageInstance(const shared_ptr<CDomDevice>& device);
    explicit CDomDvInstance(const shared_ptr<CDomDevice>& device);
    ~CDomDvInstance() override;

    // Pattern cells and glyphs are paint, not content.
    virtual bool isPaint() const { return false; }
    // Completes the result once all marks have arrived.
    virtual void finish();
    // Ends whatever is open, as an error may have left it.
    void closeAllStates();
    const shared_ptr<DIZ::IDOMFixedPage>& getPage() const { return m_page; }
    const shared_ptr<CDomDevice>& getDevice() const { return m_device; }

    // ----- marks
    void setPath(rip::rip_path* path, rip::fill_rule rule);
    void fillPath();
    void paintPath(); // It strokes the path.
    void clip();
    void setColour(const rip::colour_record& colour);
    // With a null pattern nothing is painted until the next colour is set.
    void setPattern(const rip::pattern_record* pattern);

    // ----- the engine's stack of graphics states
    void gsave();
    // Closes what was opened since the state that is current again.
    void grestore();

    // ----- text
    void beginText();
    void endText();
    // Returns false if the engine has to draw the glyphs itself.
    bool showText(const rip::pdf_text_run& run);
    // These two bracket a glyph of a Type 3 font that the engine draws.
    void beginType3Glyph();
    void endType3Glyph();
    // Takes the operands of the glyph's d0 or d1. Those of d1 mean that it only has a shape, painted in the text's
    // colour.
    virtual void setGlyphMetrics(std::span<const float> numbers);
    // Ends the run that is being collected. This must be called before anything changes that the run is drawn with.
    void flushText();

    // ----- images
    // Places an image XObject without decoding it. Returns false if the stream is no image, so that the engine runs it.
    bool passthroughImage(const rip::pdf_stream& stream);
    // These take the images that the engine decodes: inline ones, and those of PostScript.
    void beginImage(const rip::image_record& image);
    void addImageRow(const rip::image_record& image);
    void endImage();

    // ----- transparency groups
    void beginTransparencyGroup(const rip::tr_group_params& params);
    void endTransparencyGroup(int32_t signature); // The signature is 0 unless the group is a soft mask.
    // Returns the blending space of the innermost group that has one, or else DeviceRGB.
    shared_ptr<DIZ::IDOMColorSpace> getBlendingSpace() const;
    void setGroupColourSpace(const shared_ptr<DIZ::IDOMColorSpace>& space);
    // The node of the group that has just begun gets the XObject's identity as its property "ObjectRef".
    void setGroupObjectNumber(const CPDFReference& object);
    // Returns true if the mask was drawn before in the same place and state, and names it.
    bool reuseSoftMask(rip::drawn_soft_mask& mask);
    void setSoftMaskTransfer(const rip::function& function);
    void setSoftMaskBackdrop(); // The backdrop is the engine's current colour.
    // Gives a group the opacity, blend mode and mask that the graphics state has for the next mark.
    virtual void applyGroupTransparency(DIZ::IDOMTransparencyGroup& group, bool fills);

    // ----- marked content
    void beginMarkedContent(rip::ps_value tag, rip::ps_value properties);
    void endMarkedContent();
    void addMarkedPoint(rip::ps_value tag, rip::ps_value properties);
    // These two bracket the content of a form or an appearance. `hasNode` says that it is drawn into a form node
    // already.
    void beginFormContent(const rip::pdf_stream& stream, bool hasNode);
    void endFormContent(const rip::pdf_stream& stream);
    CDomDvMarks& getMarks() { return m_marks; }
    void countSoftMask(int32_t change) { m_openSoftMasks += change; }

    // ----- appearance streams of annotations
    // Returns false if the job doesn't want this appearance, or has it already.
    bool beginAnnotation(rip::appearance_request& request);
    void endAnnotation();

    // ----- forms
    // Returns true if an earlier capture was placed, so that the engine needn't run the form.
    bool reuseCachedForm(const rip::form_record& form);
    void placeForm(const shared_ptr<DIZ::IDOMForm>& form);
    // Returns the hash of the graphics state under which the last form was looked for.
    uint64_t getStateOfNextForm() const { return m_stateOfNextForm; }
    bool nextFormDependsOnPlace() const { return m_nextFormDependsOnPlace; }

    // ----- captures
    // Makes the list that the engine keeps in place of recorded marks. Playing it places what was captured.
    virtual rip::rip_status takeRecording(rip::display_list*&) { return rip::rip_status::undefined; }
    static shared_ptr<DIZ::IEDLObject> getCaptured(const rip::display_list& list); // It may be null.

    // ----- for states and captures
    // Returns the matrix from the engine's user space to the space of the marks.
    Matrix getCurrentMatrix() const;
    const Matrix& getPageToDeviceMatrix() const { return m_defaultMatrix; }
    DIZ::IDOMNode& getRoot() const { return *m_root; }
    // Returns the node that the next mark goes into, within the marked content that is open.
    DIZ::IDOMNode& getTarget();
    // Makes a group that only keeps its marks together.
    shared_ptr<DIZ::IDOMTransparencyGroup> createPlainGroup(bool knockout) const;
    IDomDvState* getTopState() const { return m_states.empty() ? nullptr : m_states.back().get(); }

protected:
    rip::rip_status makeRecording(const shared_ptr<DIZ::IEDLObject>& captured, decltype(rip::display_list::play) play,
                                  rip::display_list*& list) const;
    void setDefaultMatrix(const rip::rip_matrix& matrix);
    void setBlack();
    // From now on the content is a stencil: its colours are ignored, but not those of its soft masks.
    void ignoreColours();
    bool ignoresColours() const { return m_uncoloured && !isInSoftMask(); }
    void popState();
    CDomDvGState& getTopGState() const;
    CDomDvTransGroupState& getSoftMaskGroup() const;
    bool isInSoftMask() const { return m_openSoftMasks > 0; }
    bool keepsTags() const;
    void endMarksFrom(std::optional<size_t> first);

    // Gives a path the opacities, blend mode and mask of the graphics state.
    virtual void applyPathTransparency(DIZ::IDOMPathNode& node);
    // Gives a node the intent and the device functions of the graphics state. An intent that isn't 0 overrides the
    // state's.
    template<class Node> // Node is IDOMPathNode or IDOMGlyphs.
    void applyGraphicsStateParameters(Node& node, rip::ps_value intent = rip::rip_status::ok);
    template<class F> void layOutText(const rip::pdf_text_run& run, const shared_ptr<CDomDvFont>& font, F&& add);
    void addRun(CTextRun& run);
    bool isClippedAway(const CTextRun& run) const;
    void noteOutlineText(const rip::pdf_text_run& run, const shared_ptr<CDomDvFont>& font);
    // Returns the text whose outlines the current path consists of, or null for an ordinary path.
    shared_ptr<DIZ::IDOMCharPathGroup> takeCharPathGroup(bool clips);
    void placeStrokedText(const shared_ptr<DIZ::IDOMCharPathGroup>& text);
    shared_ptr<DIZ::IDOMGlyphs> createBareGlyphRun(const CTextRun& run, const shared_ptr<DIZ::IDOMBrush>& brush);
    shared_ptr<DIZ::IDOMGlyphs> createGlyphRun(const CTextRun& run);
    // The brush fills the unit square.
    shared_ptr<DIZ::IDOMNode> createImageNode(const shared_ptr<DIZ::IDOMBrush>& brush, const Matrix& matrix,
                                              bool hasOwnMask, rip::ps_value intent);
    void applyOverprint(DIZ::IDOMPathNode& node);
    // Returns the brush itself if it has that opacity, or else a copy that has.
    shared_ptr<DIZ::IDOMBrush> withOpacity(const shared_ptr<DIZ::IDOMBrush>& brush, float opacity);
    shared_ptr<DIZ::IDOMBrush> getAdjustedSoftMask(const Matrix& nodeMatrix) const;
    shared_ptr<DIZ::IDOMBrush> makePatternBrush(const rip::pattern_record& pattern) const;
    shared_ptr<DIZ::IDOMBrush> makeStencil(const rip::pattern_record& shading) const;
    shared_ptr<DIZ::IDOMNode> cutToShading(const shared_ptr<DIZ::IDOMPathNode>& fill,
                                           const shared_ptr<DIZ::IDOMBrush>& shading) const;

    const shared_ptr<CDomDevice> m_device;
    rip::rip_context* const m_context;
    IEDLClassFactory* const m_factory;

    shared_ptr<DIZ::IDOMFixedPage> m_page;
    shared_ptr<DIZ::IDOMNode> m_root; // The lowest level writes into it.
    int32_t m_openSoftMasks = 0; // This many levels are soft masks. This stands before the levels, which count down.
    std::vector<std::unique_ptr<IDomDvState>> m_states;
    Matrix m_defaultMatrix, m_inverseDefaultMatrix;

    CPathConverter m_path;
    shared_ptr<DIZ::IDOMBrush> m_brush;
    bool m_paintsNothing = false; // The current paint is a pattern that marks nothing.
    bool m_uncoloured = false;
    shared_ptr<DIZ::IDOMBrush> m_opaqueBrush, m_translucentBrush; // The last pair of withOpacity.
    shared_ptr<DIZ::IDOMBrush> m_shadingOfStencil; // The next fill is cut to what this paints, unless it is null.
    // This is the node of the last fill, which may be grouped with the stroke of the same path. The pointer is only
    // compared.
    const DIZ::IDOMNode* m_lastFill = nullptr;

    CDomDvMarks m_marks{*m_device};

    std::unique_ptr<CTextRun> m_text; // This run may still grow.
    std::unique_ptr<COutlineText> m_strokedText, m_clippingText;
    std::unique_ptr<CDomDvImageHandler> m_image; // The rows of this image are arriving.

private:
    uint64_t m_stateOfNextForm = 0;
    bool m_nextFormDependsOnPlace = false;
};

// Returns true if the marks that are appended to the node knock each other out. They need no group for that.
bool isInKnockoutGroup(const DIZ::IDOMNode& node);

} // namespace DrunVexa
