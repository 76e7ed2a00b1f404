#include "drunvexa/pdfout/documentinfo.h"

#include "drunvexa/stringconversion.h"

#include "controller/edltime.h"
#include "controller/pvalue.h"
#include "controller/sourcestream.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/dommetadata.h"
#include "dom/xmp.h"
#include "drun/distillersettings.h"

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IDOMMetadata> makeDocumentInfo(IEDLClassFactory* factory, IDocumentAssembly& assembly,
                                          const CEDLString& producer) {
    const shared_ptr<IDOMMetadata> given = assembly.getCoreProperties();
    const shared_ptr<IDOMMetadata> information =
        given ? cloneObject(*given, factory) : createInstance<IDOMMetadata>(factory, classid::CDOMMetadata);
    const shared_ptr<IEDLTime> time = createInstance<IEDLTime>(factory, IEDLTime::classID);
    time->setToNow();
    time->toLocalTime();
    const PValue now{shared_ptr<IEDLObject>(time)};
    const PValue program(U8StringToU16String(producer.empty() ? producerName : producer));

    constexpr uint32_t category = IDOMMetadata::ePDFInformation;
    const auto has = [&](const char* key, PValue::Kind kind) {
        PValue value;
        return information->getValue(category, key, value) && value.kind() == kind;
    };
    information->setValue(category, "ModDate", now);
    if (!has("CreationDate", PValue::object) && !has("CreationDate", PValue::counted))
        information->setValue(category, "CreationDate", now);
    information->setValue(category, "Producer", program);
    if (!has("Creator", PValue::text))
        information->setValue(category, "Creator", program);
    information->removeValue(category, "GTS_PDFXVersion");
    information->removeValue(category, "GTS_PDFXConformance");
    return information;
}

shared_ptr<IXmp> makeDocumentXmp(const shared_ptr<IDrunVexa>& root, IDocumentAssembly& assembly,
                                 const shared_ptr<IDOMMetadata>& information, const CPDFOutputOptions& options) {
    const shared_ptr<IInputStream> packet = options.ignoreXMP ? nullptr : assembly.getMetadataStream();
    const shared_ptr<IXmp> xmp =
        IXmp::create(root, packet ? cloneInputStream(packet, root.get()) : nullptr, options.version, options.validateXMP);
    xmp->syncFromInfo(information);
    xmp->removePdfAIdentification();
    xmp->removePdfUaIdentification();
    xmp->removePdfXIdentification();
    return xmp;
}

} // namespace DrunVexa
