/*
 * Runs an engine on the DOM device, with no pages to draw, and turns fonts that the engine finds
 * into OpenType fonts of the DOM. Both lookups write a piece of PostScript; takeFont runs it,
 * picks the result from the operand stack and wraps its font program. The engine has to be started
 * and the device selected first, which beginDOMDeviceJob does before it hands out the job.
 */
#include "drun/domdevicejob.h"

#include "drun/domdv/domdvopentype.h"
#include "drun/domdv/hostrecord.h"
#include "drun/pdfaccessor.h"

#include "controller/edlerror.h"
#include "controller/messages/progressmonitor.h"
#include "controller/uniqueid.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfontsource.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"

namespace DIZ {

using rip::operator""_n;

shared_ptr<CDOMDeviceJob> CDOMDeviceJob::beginDOMDeviceJob(const shared_ptr<ISession>& session,
                                                           const shared_ptr<DrunVexa::IProgressMonitor>& monitor) {
    const shared_ptr<CDOMDeviceJob> job(new CRCObjectSingle<CDOMDeviceJob>(session));
    job->m_engine.setProgressMonitor(monitor);
    job->m_engine.startDrun({.hostRecord = job->m_hostRecord.get()});
    job->m_engine.runPostScript("<</OutputDevice(domdv)>> setpagedevice\n");
    return job;
}

CDOMDeviceJob::CDOMDeviceJob(const shared_ptr<ISession>& session)
    : m_factory(session->getFactory()), m_hostRecord(std::make_unique<DrunVexa::CHostRecord>()), m_engine(session) {
    m_hostRecord->factory = m_factory;
    m_hostRecord->objectStoreId = int64_t(dizNewUniqueID());
}

// Members are destroyed in the reverse order of their declaration, so the engine goes before the
// host record.
CDOMDeviceJob::~CDOMDeviceJob() = default;

shared_ptr<IDOMFontOpenType> CDOMDeviceJob::findBase35Font(const CEDLString& name) {
    if (!rip::font_is_base35(name))
        throwError(errFontProcessing);
    return takeFont("<" + hexEncode(name) + "> cvn /Font findresource", name);
}

shared_ptr<IDOMFontOpenType> CDOMDeviceJob::loadCJKFallbackFont() {
    return takeFont("/NimbusSansFallback /CIDFont findresource", {});
}

shared_ptr<IDOMFontOpenType> CDOMDeviceJob::takeFont(const CEDLString& procedure, const CEDLString& name) {
    // One object remains in either case. After an error, cleartomark drops the mark and all that
    // lies above it, and null takes their place. Otherwise the stack holds the mark and the font,
    // and exch pop removes the mark.
    m_engine.runPostScript("mark { " + procedure + " } stopped { cleartomark null } { exch pop } ifelse\n");
    rip::rip_context* context = m_engine.getContext();
    const rip::ps_holder font(context, rip::ps_ref(*context->op));
    rip::ps_pop(context);
    const rip::font_instance* defined =
        rip::ps_is_dict(font.get()) ? rip::font_of_dict(font.get().as<rip::ps_dict>()) : nullptr;
    const auto* program = defined ? dynamic_cast<const rip::face_program*>(defined->record->program) : nullptr;
    const CRCObjectSingle<DrunVexa::CPdfObjectAccessor> accessor(m_factory, context, nullptr, nullptr);
    // findresource may deliver another font in place of a missing one, and its FontName then
    // differs. This runs only once a program was found, so the font is known to be a dictionary.
    // The CJK font has no name to compare.
    const auto isSubstitute = [&] {
        return accessor.getText(rip::ps_dict_get(font.get().as<rip::ps_dict>(), "FontName"_n)) != name;
    };
    if (!program || (!name.empty() && isSubstitute()))
        throwError(errFontProcessing);
    const std::span<const uint8_t> bytes = program->data();
    IDOMFontOpenType::Data data;
    const shared_ptr<IDOMFontSource> bare = IDOMFontSourceFromStream::create(
        m_factory, IInputStream::createFromMemory(m_factory, bytes.data(), int64_t(bytes.size()), true, false));
    // This source makes a whole OpenType file for the outputs that need one.
    DrunVexa::CFontDescription description;
    description.name = program->name() ? program->name() : name;
    description.trueType = program->truetype();
    data.fontSource = new CRCObjectSingle<DrunVexa::CDocumentFontSource>(m_factory, bare, description,
                                                                         [] { return std::map<uint32_t, uint32_t>(); });
    data.name = name;
    return IDOMFontOpenType::createFromData(m_factory, data);
}

} // namespace DIZ
