// The renderer: draws pages, or any part of the page model, into the caller's memory or into images.
#pragma once

#include "drunvexa/halftones.h"
#include "drunvexa/idrunvexa.h"
#include "controller/messages/progressmonitor.h"

#include "drunvexa/renderparameters.h"

namespace DrunVexa {

// Holds an engine of its own, made by the first render: give each thread its own renderer. What it draws stays as it is
// and may be drawn by several renderers at once.
class IDrunRenderer : public DIZ::IRCObject {
public:
    using Images = std::vector<shared_ptr<DIZ::IDOMImage>>;

    static shared_ptr<IDrunRenderer> create(const shared_ptr<IDrunVexa>& root,
                                            const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // One plane for each colorant: the target's, the retained spots, alpha. The three colour flags of the parameters
    // are the renderer's own, see below.
    virtual void renderToFrameBuffers(const shared_ptr<DIZ::IDOMNode>& content,
                                      const DIZ::CRenderParameters& parameters,
                                      const std::vector<DIZ::CFrameBufferInfo>& planes) = 0;

    // The other operations need no colour space in the parameters: it is DeviceRGB, or DeviceGray when they screen.
    // With a resolution, in dots per inch, they ignore width and height.

    // One image with all colorants. Its alpha is a mask that shows where the nodes with nodeFlagMasked have painted
    // last, or all nodes if none has that flag.
    virtual shared_ptr<DIZ::IDOMImage> render(const shared_ptr<DIZ::IDOMNode>& content,
                                              const DIZ::CRenderParameters& parameters, uint32_t resolution) = 0;
    // A gray image for each plane. A width or height of 0 takes a pixel for each unit.
    virtual Images renderSeparations(const shared_ptr<DIZ::IDOMNode>& content,
                                     const DIZ::CRenderParameters& parameters) = 0;
    // Pixels of 1, 3 or 4 bytes. A pixel stride of 0 puts them side by side.
    virtual void renderToBuffer(const shared_ptr<DIZ::IDOMNode>& content, const DIZ::CRenderParameters& parameters,
                                uint8_t* buffer, int32_t rowStride, int32_t pixelStride = 0,
                                bool reverseComponents = false) = 0;
    // In DeviceRGB. Each pixel is the mean of factor + 1 by factor + 1 samples; the factor is at most 15.
    virtual shared_ptr<DIZ::IDOMImage> renderAntiAliased(const shared_ptr<DIZ::IDOMNode>& content, uint32_t resolution,
                                                         uint8_t factor,
                                                         const DIZ::Rect& rectangle = DIZ::emptyRect) = 0;
    // A halftoned image for each process colorant. Without colorConversion, colours aren't managed.
    virtual Images renderScreened(const shared_ptr<DIZ::IDOMNode>& content, const DIZ::CRenderParameters& parameters,
                                  uint32_t resolution, const IHalftone& halftone, bool colorConversion = true) = 0;
    // The same into planes of packed pixels, the leftmost on top.
    virtual void renderScreenedToBuffers(const shared_ptr<DIZ::IDOMNode>& content,
                                         const DIZ::CRenderParameters& parameters,
                                         const std::vector<DIZ::CFrameBufferInfo>& planes, const IHalftone& halftone,
                                         bool colorConversion = true) = 0;

    // Starts the engine, which otherwise the first rendering does. It takes the colour manager's default spaces.
    virtual void prepare() = 0;

    // Whether the samples of images are compressed in the temporary store. True at first.
    virtual void setCompressBandFiles(bool compress) = 0;
    // Whether a glyph that a TrueType font lacks shows its box. True at first.
    virtual void setTrueTypeNotDef(bool show) = 0;
    virtual void setPreserveBlack(bool text, bool graphics) = 0;
    virtual void setProcessColorPassThrough(bool pass) = 0;
};

} // namespace DrunVexa
