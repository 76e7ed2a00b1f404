// A render job draws pages of the page model through the engine, into the caller's memory or into images.
#pragma once

#include "drun/druninstance.h"
#include "drunvexa/halftones.h"
#include "drunvexa/renderparameters.h"

#include <memory>

namespace DIZ {

class IColorManager;
struct CStoredStreams;

// Every operation only reads its page, and scales the parameters' rectangle to their width and height. Only the
// operations that draw unscreened into the caller's memory can draw a single band.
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
    // Returns a gray image for each colorant, with the samples that its plane would have.
    Images renderSeparatedPage(const Monitor& monitor, const Page& page, const CRenderParameters& parameters,
                               uint32_t resolution = 96);
    // Returns one image of the type eImageRendered. With retained spots its colour space is a DeviceN space. The mask
    // is null, or a page of the same size that is black where the image is to show. Without one, the parameters may ask
    // for alpha: the image then shows where the page has any paint.
    shared_ptr<IDOMImage> renderPageToImage(const Monitor& monitor, const Page& page,
                                            const CRenderParameters& parameters, uint32_t resolution,
                                            const Page& mask = nullptr);
    // Returns a DeviceRGB image, each of whose pixels is the mean of samples by samples points.
    shared_ptr<IDOMImage> renderAntiAliasedPage(const Monitor& monitor, const Page& page,
                                                const CRenderParameters& parameters, uint32_t resolution,
                                                uint32_t samples);

    // What all images of this job together have taken in the temporary store.
    uint64_t getStoredBytes() const { return m_storedBytes; }

    // Screened output has process colorants only. A pixel has one bit, or four when there are several drop sizes.
    struct CScreening {
        const DrunVexa::IHalftone& halftone;
        bool colorManaged;
    };
    Images renderScreenedPage(const Monitor& monitor, const Page& page, const CRenderParameters& parameters,
                              uint32_t resolution, const CScreening& screening);
    void renderScreenedPageToBuffers(const Monitor& monitor, const Page& page,
                                     const std::vector<CFrameBufferInfo>& planes, const CRenderParameters& parameters,
                                     const CScreening& screening);

    // A job keeps the colour manager's default spaces and its rule for gray as they were when it started. This reads
    // them again.
    void takeColorDefaults();
    void setTrueTypeNotDef(bool show);
    // Says whether the samples of images are compressed in the temporary store. The default is true.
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
    void setUpContext(IDOMFixedPage& page, const CRenderParameters& parameters, uint32_t resolution);
    CStoredStreams bindOutput(const CEDLString& name);

    CProfileFile getProfileFile(const shared_ptr<IDOMICCProfile>& profile);
    CProfileFile getProfileFileForSpace(const shared_ptr<IDOMColorSpace>& space);
    void bind(const CProfileFile& profile) { m_engine.getFiles().setStreamForFile(profile.stream, profile.name); }
    CEDLString bindDeviceLinks();
    CEDLString bindProfiles(const CRenderParameters& parameters, const CPlates& plates);

    IEDLClassFactory* const m_factory;
    const shared_ptr<IColorManager> m_colorManager;
    const std::unique_ptr<CPageContext> m_pageContext; // It must outlive the engine.
    CDrunInstance m_engine;
    CProfileFile m_cmyk, m_rgb, m_gray, m_xyz; // The device spaces stand for these profiles.
    bool m_compressTemporaryFiles = true;
    uint64_t m_storedBytes = 0;
    const bool m_wrapRenderedImages;
};

// Sets the parameters' width and height to the pixels that their rectangle has at a resolution, but at least to 1.
void setSizeForResolution(CRenderParameters& parameters, const IDOMFixedPage& page, uint32_t resolution);

} // namespace DIZ
