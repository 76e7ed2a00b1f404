// Rendering: a page of the page model goes through the engine into the caller's planes.
#pragma once

#include "drun/druninstance.h"

#include "drunvexa/renderparameters.h"

#include <memory>

namespace DIZ {

class IColorManager;

class CRenderJob : public IRCObject {
public:
    static shared_ptr<CRenderJob> beginRenderJob(const shared_ptr<ISession>& session);
    // Throws errRIP when anything failed during the job.
    void endJob() { m_engine.endJob(); }

    // Draws into the caller's planes, one for each colorant. The page is only read.
    void renderSeparatedPageToFrameBuffers(const shared_ptr<DrunVexa::IProgressMonitor>& monitor,
                                           const shared_ptr<IDOMFixedPage>& page,
                                           const std::vector<CFrameBufferInfo>& planes,
                                           const CRenderParameters& parameters);
    void setTrueTypeNotDef(bool show) { m_engine.setTrueTypeNotDef(show); }

    explicit CRenderJob(const shared_ptr<ISession>& session);
    ~CRenderJob() override;

private:
    struct CProfileFile {
        CEDLString name;
        shared_ptr<IInputStream> stream;
    };

    CProfileFile getProfileFile(const shared_ptr<IDOMICCProfile>& profile);
    CProfileFile getProfileFileForSpace(const shared_ptr<IDOMColorSpace>& space);
    void bind(const CProfileFile& profile) { m_engine.getFiles().setStreamForFile(profile.stream, profile.name); }
    CEDLString bindDeviceLinks();

    IEDLClassFactory* const m_factory;
    const shared_ptr<IColorManager> m_colorManager;
    const std::unique_ptr<CPageContext> m_pageContext; // outlives the engine
    CDrunInstance m_engine;
    CProfileFile m_cmyk, m_rgb, m_gray, m_xyz; // what device spaces stand for
};

} // namespace DIZ
