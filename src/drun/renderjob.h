// Rendering: a page of the page model goes through the engine into the caller's memory, or into images.
#pragma once

#include "drun/druninstance.h"
#include "drunvexa/halftones.h"
#include "drunvexa/renderparameters.h"

#include <memory>

namespace DIZ {

class IColorManager;
struct CStoredStreams;

// Every operation only reads its page, and scales the rectangle of the parameters to their width and height. Those that
// draw unscreened into the caller's memory can draw a band.
class CRenderJob : public IRCObject {
public:
    using Monitor = shared_ptr<DrunVexa::IProgressMonitor>;
    using Page = shared_ptr<IDOMFixedPage>;
    using Images = std::vector<shared_ptr<IDOMImage>>;

    static shared_ptr<CRenderJob> beginRenderJob(const shared_ptr<ISession>& session);
    // Throws errRIP when anything failed during the job.
    void endJob() { m_engine.endJob(); }

    // Draws into the caller's planes, one for each colorant.
    void renderSeparatedPageToFrameBuffers(const Monitor& monitor, const Page& page,
                                           const std::vector<CFrameBufferInfo>& planes,
                                           const CRenderParameters& parameters);
    // Draws into the caller's pixels of 1, 3 or 4 bytes, and one more with alpha.
    void renderPageToBuffer(const Monitor& monitor, const Page& page, const CFrameBufferInfo& pixels,
                            bool reverseComponents, const CRenderParameters& parameters);
    // A gray image for each colorant, with the samples that its plane would have.
    Images renderSeparatedPage(const Monitor& monitor, const Page& page, const CRenderParameters& parameters,
                               uint32_t resolution = 96);
    // One image of the type eImageRendered; with retained spots its space is a DeviceN space. The mask is a page of the
    // same size that is black where the image is to show, or null.
    shared_ptr<IDOMImage> renderPageToImage(const Monitor& monitor, const Page& page,
                                            const CRenderParameters& parameters, uint32_t resolution,
                                            const Page& mask = nullptr);
    // In DeviceRGB, from samples * samples points for each pixel.
    shared_ptr<IDOMImage> renderAntiAliasedPage(const Monitor& monitor, const Page& page,
                                                const CRenderParameters& parameters, uint32_t resolution,
                                                uint32_t samples);

    // Process colorants only, with one bit for each pixel, or four for several drop sizes.
    struct CScreening {
        const DrunVexa::IHalftone& halftone;
        bool colorManaged;
    };
    Images renderScreenedPage(const Monitor& monitor, const Page& page, const CRenderParameters& parameters,
                              uint32_t resolution, const CScreening& screening);
    void renderScreenedPageToBuffers(const Monitor& monitor, const Page& page,
                                     const std::vector<CFrameBufferInfo>& planes, const CRenderParameters& parameters,
                                     const CScreening& screening);

    // A job keeps the colour manager's default spaces, and its rule for gray, as they were at its start or at this
    // call.
    void takeColorDefaults();
    void setTrueTypeNotDef(bool show);
    // Whether the samples of images are compressed in the temporary store. True at first.
    void setCompressTemporaryFiles(bool compress) { m_compressTemporaryFiles = compress; }

    explicit CRenderJob(const shared_ptr<ISession>& session);
    ~CRenderJob() override;

private:
    struct CProfileFile {
        CEDLString name;
        shared_ptr<IInputStream> stream;
    };
    struct CPlates;
    struct CDevice;

    void setParameter(const char* key, bool value);
    CPlates choosePlates(const CRenderParameters& parameters);
    Images drawIntoImages(const Monitor& monitor, const Page& page, const CRenderParameters& parameters,
                          const CPlates& plates, CDevice device);
    void draw(const Monitor& monitor, const Page& page, const CRenderParameters& parameters, const CPlates& plates,
              const CDevice& device);
    void setUpContext(IDOMFixedPage& page, const CRenderParameters& parameters, const CPlates& plates,
                      uint32_t resolution);
    CStoredStreams bindOutput(const CEDLString& name);

    CProfileFile getProfileFile(const shared_ptr<IDOMICCProfile>& profile);
    CProfileFile getProfileFileForSpace(const shared_ptr<IDOMColorSpace>& space);
    void bind(const CProfileFile& profile) { m_engine.getFiles().setStreamForFile(profile.stream, profile.name); }
    CEDLString bindDeviceLinks();
    CEDLString bindProfiles(const CRenderParameters& parameters, const CPlates& plates);

    IEDLClassFactory* const m_factory;
    const shared_ptr<IColorManager> m_colorManager;
    const std::unique_ptr<CPageContext> m_pageContext; // outlives the engine
    CDrunInstance m_engine;
    CProfileFile m_cmyk, m_rgb, m_gray, m_xyz; // what device spaces stand for
    bool m_compressTemporaryFiles = true;
    const bool m_wrapRenderedImages;
};

// Gives the parameters the pixels that their rectangle has at a resolution: one at least.
void setSizeForResolution(CRenderParameters& parameters, const IDOMFixedPage& page, uint32_t resolution);

} // namespace DIZ
