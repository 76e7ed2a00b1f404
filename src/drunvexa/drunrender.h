// The renderer draws pages, or any part of the page model, into the caller's memory or into images.
#pragma once

#include "drunvexa/halftones.h"
#include "drunvexa/idrunvexa.h"
#include "controller/messages/progressmonitor.h"

#include "drunvexa/renderparameters.h"

namespace DrunVexa {

// A renderer holds an engine instance of its own, so give each thread its own renderer. It doesn't change what it
// draws, and several renderers may draw the same content at once.
class IDrunRenderer : public DIZ::IRCObject {
public:
    using Images = std::vector<shared_ptr<DIZ::IDOMImage>>;

    static shared_ptr<IDrunRenderer> create(const shared_ptr<IDrunVexa>& root,
                                            const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // Fills one plane for each colorant: those of the target space, then the retained spots, then alpha. The
    // parameters' flags for black preservation and pass-through are ignored in favour of the renderer's own settings.
    virtual void renderToFrameBuffers(const shared_ptr<DIZ::IDOMNode>& content,
                                      const DIZ::CRenderParameters& parameters,
                                      const std::vector<DIZ::CFrameBufferInfo>& planes) = 0;

    // Operations that return images draw whole pictures only, and refuse bands.
    // The other operations need no colour space in the parameters: it is DeviceRGB, or DeviceGray when they screen.
    // With a resolution, in dots per inch, they ignore width and height.

    // Returns one image with all colorants. Its alpha is a mask that shows where any node has painted. If nodes have
    // nodeFlagMasked, it shows where these have painted last, with all of their transparent parts: the image holds what
    // lies beneath.
    virtual shared_ptr<DIZ::IDOMImage> render(const shared_ptr<DIZ::IDOMNode>& content,
                                              const DIZ::CRenderParameters& parameters, uint32_t resolution) = 0;
    // Returns a gray image for each plane. A width or height of 0 gives one pixel for each 1/96 inch.
    virtual Images renderSeparations(const shared_ptr<DIZ::IDOMNode>& content,
                                     const DIZ::CRenderParameters& parameters) = 0;
    // Fills interleaved pixels of 1, 3 or 4 bytes. A pixel stride of 0 puts them side by side.
    virtual void renderToBuffer(const shared_ptr<DIZ::IDOMNode>& content, const DIZ::CRenderParameters& parameters,
                                uint8_t* buffer, int32_t rowStride, int32_t pixelStride = 0,
                                bool reverseComponents = false) = 0;
    // Returns a DeviceRGB image, each of whose pixels is the mean of factor + 1 by factor + 1 samples. The factor is at
    // most 15.
    virtual shared_ptr<DIZ::IDOMImage> renderAntiAliased(const shared_ptr<DIZ::IDOMNode>& content, uint32_t resolution,
                                                         uint8_t factor,
                                                         const DIZ::Rect& rectangle = DIZ::emptyRect) = 0;
    // Returns a halftoned image for each process colorant. Without colorConversion, colours aren't managed.
    virtual Images renderScreened(const shared_ptr<DIZ::IDOMNode>& content, const DIZ::CRenderParameters& parameters,
                                  uint32_t resolution, const IHalftone& halftone, bool colorConversion = true) = 0;
    // Does the same into planes of packed pixels, with the leftmost pixel in the highest bits of its byte. Error
    // diffusion needs the whole picture, and refuses bands.
    virtual void renderScreenedToBuffers(const shared_ptr<DIZ::IDOMNode>& content,
                                         const DIZ::CRenderParameters& parameters,
                                         const std::vector<DIZ::CFrameBufferInfo>& planes, const IHalftone& halftone,
                                         bool colorConversion = true) = 0;

    // Starts the engine, which the first render does otherwise. The engine takes the colour manager's default spaces as
    // they are then.
    virtual void prepare() = 0;

    // Says whether the samples of images are compressed in the temporary store. The default is true.
    virtual void setCompressBandFiles(bool compress) = 0;
    // Says whether a glyph that a TrueType font lacks shows as its .notdef box. The default is true.
    virtual void setTrueTypeNotDef(bool show) = 0;
    // Keeps pure black pure in the target. The defaults are the colour manager's when the renderer is made.
    virtual void setPreserveBlack(bool text, bool graphics) = 0;
    // Lets device colours of the target's own colour model pass unconverted. The default is false.
    virtual void setProcessColorPassThrough(bool pass) = 0;
};

} // namespace DrunVexa
