// This job has the DOM device but no document. It hands out the fonts that the engine draws with.
#pragma once

#include "drun/druninstance.h"

#include <memory>

namespace DIZ {

class IDOMFontOpenType;

class CDOMDeviceJob : public IRCObject {
public:
    static shared_ptr<CDOMDeviceJob> beginDOMDeviceJob(const shared_ptr<ISession>& session,
                                                       const shared_ptr<DrunVexa::IProgressMonitor>& monitor);

    // Throws errFontProcessing for other names than those of the 35 standard fonts, and for a font that isn't
    // installed.
    shared_ptr<IDOMFontOpenType> findBase35Font(const CEDLString& name);
    // Returns the font in which Chinese, Japanese and Korean text is set when its own font is missing.
    shared_ptr<IDOMFontOpenType> loadCJKFallbackFont();

    explicit CDOMDeviceJob(const shared_ptr<ISession>& session);
    ~CDOMDeviceJob() override;

private:
    // The procedure leaves a font on the operand stack.
    shared_ptr<IDOMFontOpenType> takeFont(const CEDLString& procedure, const CEDLString& name);

    IEDLClassFactory* const m_factory;
    const std::unique_ptr<DrunVexa::CHostRecord> m_hostRecord; // It must outlive the engine's devices.
    CDrunInstance m_engine;
};

} // namespace DIZ
