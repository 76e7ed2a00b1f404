/*
 * Prepares the two descriptions of the document, the information dictionary and the XMP packet,
 * from what the assembly supplies. The dictionary has to be finished first, because the packet is
 * then synchronised from it and so takes over its dates and program names. Both work on copies of
 * the assembly's data, and both drop the claims to a standard that came with it.
 */
#include "drunvexa/pdfout/documentinfo.h"

#include "drunvexa/stringconversion.h"

#include "controller/values/edltime.h"
#include "controller/values/pvalue.h"
#include "controller/streams/edlstream.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/documents/dommetadata.h"
#include "dom/xmp/xmp.h"
#include "drun/distillersettings.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Dates are written in full, so one that tells only its year or month stands for their first day. No value: no date.
std::optional<PValue> withDay(IEDLClassFactory* factory, const PValue& date) {
    // Anything that getDateOf can't read as a date ends here, and the caller then puts the current
    // time in its place.
    const shared_ptr<IEDLTime> given = getDateOf(date);
    if (!given)
        return std::nullopt;
    IEDLTime::Data data = given->getData();
    // A month or day of 0 is raised to 1, so month 5 with day 0 becomes 1 May; other values stay.
    data.month = std::max<uint16_t>(data.month, 1);
    data.day = std::max<uint16_t>(data.day, 1);
    data.millisecond = 0;
    return PValue(createFromRecord<IEDLObject>(factory, IEDLTime::classID, data));
}

} // namespace

shared_ptr<IDOMMetadata> makeDocumentInfo(IEDLClassFactory* factory, IDocumentAssembly& assembly,
                                          const CEDLString& producer) {
    assembly.documentExists(0); // so that the header of a print job has been read, which may name a title
    const shared_ptr<IDOMMetadata> given = assembly.getCoreProperties();
    const shared_ptr<IDOMMetadata> information =
        given ? cloneObject(*given, factory) : createInstance<IDOMMetadata>(factory, classid::CDOMMetadata);
    const shared_ptr<IEDLTime> time = createInstance<IEDLTime>(factory, IEDLTime::classID);
    time->setToNow();
    time->toLocalTime();
    // One value serves for both dates, so a document without a creation date gets two that agree
    // exactly.
    const PValue now{shared_ptr<IEDLObject>(time)};
    const PValue program(U8StringToU16String(producer.empty() ? producerName : producer));

    constexpr auto category = IDOMMetadata::ePDFInformation;
    PValue created, creator;
    // The old values must be read before the calls below overwrite them.
    information->getValue(category, "CreationDate", created);
    information->getValue(category, "Creator", creator);
    information->setValue(category, "ModDate", now);
    information->setValue(category, "CreationDate", withDay(factory, created).value_or(now));
    information->setValue(category, "Producer", program);
    // A creator that is missing or isn't text is replaced by the producer's name.
    information->setValue(category, "Creator", creator.kind() == PValue::text ? creator : program);
    // These entries may have come along with the clone and would claim a conformance for the new
    // file that was stated for the old one.
    information->removeValue(category, "GTS_PDFXVersion");
    information->removeValue(category, "GTS_PDFXConformance");
    return information;
}

shared_ptr<IXmp> makeDocumentXmp(const shared_ptr<IDrunVexa>& root, IDocumentAssembly& assembly,
                                 const shared_ptr<IDOMMetadata>& information, const CPDFOutputOptions& options) {
    const shared_ptr<IInputStream> packet = options.ignoreXMP ? nullptr : assembly.getMetadataStream();
    // Without a packet, or when the options ignore it, the XMP starts from nothing and gets its
    // content from the dictionary.
    const shared_ptr<IXmp> xmp = IXmp::create(root, packet ? cloneInputStream(packet, root.get()) : nullptr,
                                              options.version, options.validateXMP);
    xmp->syncFromInfo(information);
    xmp->removePdfAIdentification();
    xmp->removePdfUaIdentification();
    xmp->removePdfXIdentification();
    return xmp;
}

} // namespace DrunVexa
